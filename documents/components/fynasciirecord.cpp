/*
 * Delivers a stretch of a file as a document whose text is all in field 1. The constructor opens
 * the container and cuts the length to what the file holds; offsets in both reads count from the
 * start of the stretch. The read for text takes its bytes from the raw one, blanks what can't be
 * shown and moves the position on.
 */
#include "documents/components/fynasciirecord.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "platform/fynerrorhandler.h"
#include "schema/fyncharmap.h"

namespace {

// Most of a text needs no change: eight bytes at a time are passed that are neither zero nor above 127.
void blankOthers(std::span<char> text) {
  const auto change = [](char& byte) {
    const auto value = static_cast<unsigned char>(byte);
    if (value == 0 || (value >= 128 && !FynCharMap::isShown(value))) byte = ' ';
  };
  constexpr std::uint64_t ones = 0x0101010101010101, highBits = 0x8080808080808080;
  std::size_t at = 0;
  for (std::uint64_t eight; at + sizeof eight <= text.size(); at += sizeof eight) {
    std::memcpy(&eight, &text[at], sizeof eight);
    // Taking 1 from a zero byte borrows and sets its high bit, and a byte from 128 up has that bit
    // already; 0x41 gives 0x40 and passes. A hit only means looking closer, for some bytes above
    // 127 are shown.
    if (((eight - ones) | eight) & highBits) std::for_each_n(&text[at], sizeof eight, change);
  }
  std::for_each(text.begin() + static_cast<std::ptrdiff_t>(at), text.end(), change);
}

}  // namespace

FynAsciiRecord::FynAsciiRecord(FynErrorHandler* handler, const FynRecordKeys& keys, FynDatabaseInfo* database,
                               std::int32_t docid, FynEncrypter*, bool report)
    : FynAbstractRCAReader(handler, database, docid, "FYN_RECORD_POLICY"),
      name_(FynRecordKeys::nameIn(keys.cntnr())),
      start_(keys.recNumber(0)),
      length_(keys.recNumber(1)) {
  if (container_.open(*database, name_)) {
    if (report) handler->internal(4185, FynContainer::resolve(*database, name_));
    created(false);
    return;
  }
  // In a file of 1000 bytes, start 900 and length 300 leave 100. A start of 1200 is taken as 1000
  // and leaves 0, where a plain subtraction would wrap around.
  const std::uint32_t behind = container_.length() - std::min(start_, container_.length());
  length_ = length_ == 0 ? behind : std::min(length_, behind);
}

bool FynAsciiRecord::getStorageKeys(FynRecordKeys& keys) {
  keys.reset();
  keys.setPart(start_, length_);
  return keys.setClass(NAME) && keys.setApp(APP) && keys.setCntnr(name_);
}

std::int32_t FynAsciiRecord::size() {
  return static_cast<std::int32_t>(std::min<std::uint32_t>(length_, FynTextBuffer::unlimited));
}

std::int32_t FynAsciiRecord::read(FynTextBuffer& piece, std::int32_t& field, std::uint32_t& position) {
  const std::int32_t count = read(piece, position);
  // At the end or after a failure, field and position stay untouched.
  if (count <= 0) return count;
  blankOthers({piece.data(), static_cast<std::size_t>(count)});
  position += static_cast<std::uint32_t>(count);
  field = 1;
  return count;
}

std::int32_t FynAsciiRecord::read(FynTextBuffer& bytes, std::uint32_t offset) {
  bytes.clear();
  if (offset >= length_) return 0;
  std::size_t got = 0;
  const auto room = static_cast<std::uint32_t>(bytes.capacity());
  if (VykMsg* cause = container_.read(std::uint64_t{start_} + offset, bytes.data(),
                                      std::min(room, length_ - offset), got)) {
    VykReportTrouble(cause);
    errHandler()->internal(4189, offset);
    return -1;
  }
  // Can be less than was asked for, when the file has become shorter since it was opened.
  bytes.length(static_cast<std::int32_t>(got));
  return bytes.length();
}
