/*
 * Edits key, flag and data in place within one buffer. Both other setters first call setFlag with
 * the present flag, which creates the flag byte if it is missing.
 */
#include "language/framework/fynkeyedrecord.h"

#include <algorithm>

VykMsg* FynKeyedRecord::setKey(std::string_view key) {
  if (key.size() > 0xFFFF) return VykError(VYK_MEMORY);
  if (VykMsg* message = setFlag(getFlag())) return message;
  // Going from a 3-byte key to 1 byte gives -2: flag and data move down by two before the new key
  // is written.
  const auto more = static_cast<std::ptrdiff_t>(key.size()) - keyLength_;
  if (more != 0 && bytes_.shift(more) == 0) return VykError(VYK_MEMORY);
  keyLength_ = static_cast<std::uint16_t>(key.size());
  std::copy(key.begin(), key.end(), bytes_.data());
  return nullptr;
}

VykMsg* FynKeyedRecord::setData(std::string_view data) {
  if (VykMsg* message = setFlag(getFlag())) return message;
  const std::size_t length = dataOffset() + data.size();
  if (length > bytes_.capacity() && bytes_.reserve(length) < length) return VykError(VYK_MEMORY);
  bytes_.length(length);
  std::copy(data.begin(), data.end(), bytes_.data() + dataOffset());
  return nullptr;
}

VykMsg* FynKeyedRecord::setFlag(std::uint8_t flag) {
  if (bytes_.length() < dataOffset() && !bytes_.append(std::string_view("", 1))) return VykError(VYK_MEMORY);
  bytes_.data()[keyLength_] = flag;
  return nullptr;
}
