/*
 * Keeps four names in fixed arrays, each with its length beside it. A name that fills its array
 * has no zero byte behind it, so the length alone tells where it ends. All setters go through
 * `setField`.
 */
#include "documents/framework/fynrecordkeys.h"

#include <algorithm>
#include <iterator>
#include <span>

#include "platform/fynpackedbuffer.h"

namespace {

bool setField(std::span<char> field, int& length, std::string_view key) {
  // Cleared first, so that a shorter key leaves nothing of the old one behind it.
  std::fill(field.begin(), field.end(), '\0');
  const bool fits = key.size() <= field.size();
  if (fits) std::copy(key.begin(), key.end(), field.begin());
  length = fits ? static_cast<int>(key.size()) : 0;
  return fits;
}

}  // namespace

bool FynRecordKeys::setClass(std::string_view key) {
  return setField(keys_.className, keys_.classLength, key);
}
bool FynRecordKeys::setApp(std::string_view key) {
  return setField(keys_.app, keys_.appLength, key);
}
bool FynRecordKeys::setCntnr(std::string_view key) {
  return setField(keys_.cntnr, keys_.cntnrLength, key);
}
bool FynRecordKeys::setRec(std::string_view key) {
  return setField(keys_.rec, keys_.recLength, key);
}

std::uint32_t FynRecordKeys::recNumber(std::size_t n) const {
  constexpr std::size_t size = sizeof(std::uint32_t);
  std::uint32_t number = 0;
  // Number 1 needs 8 bytes and is read from bytes 4 to 7; one that is cut short counts as missing.
  if (rec().size() >= (n + 1) * size) qoUnpackU32(rec().substr(n * size, size), number);
  return number;
}

void FynRecordKeys::setRecNumbers(std::initializer_list<std::uint32_t> numbers) {
  std::string key;
  for (const std::uint32_t number : numbers) key += qoPackedU32(number);
  setRec(key);
}

bool FynRecordKeys::set(const sSTORAGEKEYtag& keys) {
  const auto inRange = [](int length, std::size_t size) {
    return length >= 0 && static_cast<std::size_t>(length) <= size;
  };
  reset();
  // Checked before any length becomes a size: -1 would turn into a huge one and read far beyond
  // the array.
  if (!inRange(keys.classLength, std::size(keys.className)) ||
      !inRange(keys.appLength, std::size(keys.app)) || !inRange(keys.cntnrLength, std::size(keys.cntnr)) ||
      !inRange(keys.recLength, std::size(keys.rec))) {
    return false;
  }
  return setClass({keys.className, length(keys.classLength)}) && setApp({keys.app, length(keys.appLength)}) &&
         setCntnr({keys.cntnr, length(keys.cntnrLength)}) && setRec({keys.rec, length(keys.recLength)});
}
