/*
 * Replaces each byte of a text by its own sequence of one to four, in place, and moves the table
 * of sequences to and from a packed buffer. The canonizer hands this work to its expander, which
 * keeps two tables in step: the sequences and their lengths. Whatever changes a sequence has to
 * count the lengths again before the next expansion, which takes both the new size and the copying
 * from them.
 */
#include "language/framework/fyncanonizer1tomult8.h"

#include <algorithm>
#include <cstring>
#include <limits>

#include "language/framework/fynrulefile.h"
#include "resources/lss.h"

FynCanonizerOneByteToMany::FynCanonizerOneByteToMany() {
  for (std::size_t byte = 0; byte < entries_.size(); ++byte) {
    entries_[byte][0] = static_cast<unsigned char>(byte);
  }
  countLengths();
}

// The search starts at the second byte, so a length is at least 1 and the byte 0 can stand for
// itself. An entry of 1 0 3 0 has length 1: what follows the zero is not used.
void FynCanonizerOneByteToMany::countLengths() {
  for (std::size_t byte = 0; byte < entries_.size(); ++byte) {
    const auto& entry = entries_[byte];
    lengths_[byte] = static_cast<std::uint8_t>(std::find(entry.begin() + 1, entry.end(), 0) - entry.begin());
  }
}

VykMsg* FynCanonizerOneByteToMany::load(const VykString& fileName) {
  VykMsg* message = FynReadRules(fileName, 1, 1 + most, [this](auto values) {
    std::copy(values.begin() + 1, values.end(), entries_[values[0]].begin());
  });
  // Also after an error, since rules read before it may have changed entries already.
  countLengths();
  return message;
}

// Bytes past the fourth are dropped.
void FynCanonizerOneByteToMany::set(unsigned char byte, std::string_view becomes) {
  std::copy_n(becomes.begin(), std::min<std::size_t>(becomes.size(), most), entries_[byte].begin());
  countLengths();
}

VykMsg* FynCanonizerOneByteToMany::expand(FynTextBuffer& text) const {
  const std::int32_t start = text.position(), length = text.length();
  const auto at = [&](std::int32_t i) { return static_cast<unsigned char>(text.data()[i]); };
  // In 64 bits, because up to four bytes for each one of the text may exceed 32.
  std::int64_t expanded = start;
  for (std::int32_t i = start; i < length; ++i) expanded += lengths_[at(i)];
  if (expanded > std::numeric_limits<std::int32_t>::max()) return VykError(VYK_MEMORY);
  const auto target = static_cast<std::int32_t>(expanded);
  // No length is below 1, so an equal total means that each is exactly 1 and the first bytes are
  // enough.
  if (target == length) {  // most words: one byte for each
    for (std::int32_t i = start; i < length; ++i) text.data()[i] = static_cast<char>(entries_[at(i)][0]);
    return nullptr;
  }
  // Memory is obtained before the text is touched, so a failure leaves it whole.
  if (target > text.capacity()) {
    if (VykMsg* message = text.reserve(target)) return message;
  }
  text.length(target);

  // From the end, so that no byte is overwritten before it has been read.
  char* write = text.data() + target;
  // Where 0xDF becomes "ss", the two bytes 0xDF 'r' have the target 3: 'r' goes to index 2, then
  // "ss" to 0 and 1.
  for (std::int32_t i = length; i-- > start;) {
    const unsigned char byte = at(i);
    write -= lengths_[byte];
    std::memcpy(write, entries_[byte].data(), lengths_[byte]);
  }
  return nullptr;
}

void FynCanonizerOneByteToMany::storeOn(FynPackedBuffer& out) const {
  qoPackPutU32(out, static_cast<std::uint32_t>(entries_.size()));
  qoPackPutU32(out, most);
  for (const auto& entry : entries_) qoPackPutBytes(out, entry.data(), entry.size());
}

VykMsg* FynCanonizerOneByteToMany::restoreFrom(FynPackedBuffer& in) {
  std::uint32_t count = 0, size = 0;
  qoPackGetU32(in, count);
  qoPackGetU32(in, size);
  if (!in.ok()) return VykError(LSS_INBUFF_EMPTY);
  // Both sizes are compared before an entry is overwritten, so a table of another shape leaves
  // this one as it was.
  if (count != entries_.size()) return VykError(LSS_STOREDTABLESIZE, count, entries_.size());
  if (size != most) return VykError(LSS_STOREDENTRYSIZE, size, most);
  for (auto& entry : entries_) qoPackGetBytes(in, entry.data(), entry.size());
  countLengths();
  return nullptr;
}

FynCanonizer1ToMult8::FynCanonizer1ToMult8(const FynCanonizerOneByteToMany& expander)
    : FynCanonizer(OLI_SUBPROTO_LSS_OneToMult_8, LSS_1ToMult8_Canonizer_NAME, LSS_1ToMult8_Canonizer_INFO),
      expander_(expander) {}

FynLocale FynCanonizer1ToMult8::locale() const {
  return {{}, {}, VykResultString(LSS_ISO_8859_1, true)};
}

VykMsg* FynCanonizer1ToMult8::createFromDef(const VykSearchPath& path, const FynSchemaElt& definition) {
  VykString fileName;
  if (VykMsg* message = findDataFile(path, parameter(definition).string(), fileName)) return message;
  // The rules go straight into the expander's table, on top of what earlier ones left there.
  return expander_.load(fileName);
}

VykMsg* FynCanonizer1ToMult8::storeData(FynPackedBuffer& out) const {
  expander_.storeOn(out);
  return nullptr;
}

VykMsg* FynCanonizer1ToMult8::restoreData(const VykSearchPath&, FynPackedBuffer& in) {
  return expander_.restoreFrom(in);
}
