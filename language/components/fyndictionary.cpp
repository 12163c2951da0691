/*
 * Moves over the keys of a tree by number and reads the entry at the current place. The place is
 * kept in the cursor's base class, while locate() takes it from the tree after a search by key.
 */
#include "language/components/fyndictionary.h"

#include "platform/varint.h"
#include "resources/iss.h"
#include "resources/oli.h"

VykMsg* FynDictionary::count(std::int32_t& n) {
  n = static_cast<std::int32_t>(tree_.numKeys());
  return nullptr;
}

VykMsg* FynDictionary::current(Entry& entry) {
  entry = {};
  if (atEnd()) return VykError(OLI_ITERATOR_ATEND);
  // Other readers may have moved the tree's cursor since the last call.
  if (VykMsg* message = tree_.seek(position(), 0)) return message;
  std::string_view key, value;
  if (VykMsg* message = tree_.current(key, value)) return message;
  entry.key = key;
  std::uint64_t number = 0;
  const auto* bytes = reinterpret_cast<const unsigned char*>(value.data());
  // A value that does not start with a readable number leaves the entry's value at 0.
  if (qoVarintGet(bytes, bytes + value.size(), number)) entry.value = static_cast<std::uint32_t>(number);
  return nullptr;
}

VykMsg* FynDictionary::locate(std::string_view key, bool& found) {
  found = false;
  first();
  if (atEnd()) return nullptr;
  std::string_view value;
  VykMsg* const message = tree_.find(key, value);
  // A missing key is no error here: the search has still set the tree's cursor, and tell() gives
  // the place where the key would stand.
  if (message && VykResultCode(message) != ISS_NO_SUCH_KEY) return message;
  found = !message;
  std::uint32_t place = 0;
  if (VykMsg* cause = tree_.tell(place)) {
    // Behind the last key the tree's cursor stands nowhere.
    const std::int32_t code = VykResultCode(cause);
    if (code != ISS_DICT_EOD && code != ISS_DICT_NO_CURRENT) return cause;
    place = tree_.numKeys();
  }
  return move(place);
}
