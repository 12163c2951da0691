/*
 * Reads and writes the value behind a word's key, and counts its postings without taking the whole
 * value apart. parse and appendTo mirror each other field by field, so a change to one needs its
 * match in the other, with and without the kind byte. After parse, chain points into the bytes
 * that were given, which have to outlive it.
 */
#include "index/postings/fynpostingsvalue.h"

#include "resources/qe2.h"

namespace {

const unsigned char* bytesOf(std::string_view text) {
  return reinterpret_cast<const unsigned char*>(text.data());
}

void append(std::string& bytes, std::uint64_t number) {
  unsigned char form[qoVarintMaxSize], *end = form;
  qoVarintPut(end, number);
  bytes.append(reinterpret_cast<char*>(form), static_cast<std::size_t>(end - form));
}

}  // namespace

VykMsg* FynPostingsValue::parse(std::string_view bytes, std::uint32_t form) {
  const unsigned char *cursor = bytesOf(bytes), *const end = cursor + bytes.size();
  const auto bad = [] { return VykError(QE2_BAD_DATA); };
  if (bytes.empty()) return bad();
  const std::uint32_t kindByte = form == 0 ? *cursor++ : 0;
  // Read before any check against end, which the padding allows. A count above INT32_MAX turns
  // negative in the cast and is refused as less than 1.
  count = static_cast<std::int32_t>(qoVarintGet32(cursor));
  if (count < 1 || kindByte > large) return bad();
  kind = static_cast<Kind>(kindByte);
  // With form 4, a count of 3 is small and one of 5 medium, until a slack of 0 below makes it
  // large.
  if (form != 0 && static_cast<std::uint32_t>(count) > form) kind = medium;
  if (!qoPostingGet(cursor, first) || cursor > end) return bad();

  if (kind == small) {
    const unsigned char *const begin = cursor, *lastBegin = cursor;
    last = first;
    // Each change leads from one posting to the next, so last is known only after the whole walk.
    // A count of 1 leaves the chain empty and lastSize 0.
    for (std::int32_t i = 1; i < count; ++i) {
      lastBegin = cursor;
      if (!qoPostingGetDelta(cursor, last) || cursor > end) return bad();
    }
    chain = {reinterpret_cast<const char*>(begin), static_cast<std::size_t>(cursor - begin)};
    lastSize = static_cast<std::size_t>(cursor - lastBegin);
  } else {
    last = first;
    std::uint64_t offset = 0, pageSize = 0, free = 0;
    if (count < 2 || !qoPostingGetDelta(cursor, last) || cursor > end || !qoVarintGet(cursor, end, offset) ||
        !qoVarintGet(cursor, end, pageSize) || pageSize > UINT32_MAX) {
      return bad();
    }
    // More slack than page would make innerSize wrap around.
    if ((kind == medium || form != 0) && (!qoVarintGet(cursor, end, free) || free > pageSize)) return bad();
    if (form != 0 && free == 0) kind = large;
    // The sign bit of a stored offset is never set.
    if (offset >> 47) return bad();
    page = {VykFileOffset(offset), static_cast<std::uint32_t>(pageSize)};
    slack = static_cast<std::uint32_t>(free);
    chain = {};
    lastSize = 0;
  }
  size = static_cast<std::size_t>(cursor - bytesOf(bytes));
  return nullptr;
}

void FynPostingsValue::appendTo(std::string& bytes, std::uint32_t form) const {
  if (form == 0) bytes += static_cast<char>(kind);
  append(bytes, static_cast<std::uint32_t>(count));
  unsigned char ends[2 * qoPostingRoom], *cursor = ends;
  qoPostingPut(cursor, first);
  if (kind != small) qoPostingPutDelta(cursor, first, last);
  bytes.append(reinterpret_cast<char*>(ends), static_cast<std::size_t>(cursor - ends));
  if (kind == small) {
    bytes += chain;
    return;
  }
  append(bytes, page.offset.magnitude());
  append(bytes, page.size);
  // Without a kind byte, the 0 is what tells parse of a large value.
  if (kind == medium || form != 0) append(bytes, kind == medium ? slack : 0);
}

std::int32_t qoPostingsCount(std::string_view value, std::uint32_t form) {
  const unsigned char *cursor = bytesOf(value), *const end = cursor + value.size();
  std::uint64_t count = 0;
  // An empty value has no kind byte to skip, and yields 0.
  if (form == 0 && cursor != end) ++cursor;
  return qoVarintGet(cursor, end, count) && count <= INT32_MAX ? static_cast<std::int32_t>(count) : 0;
}
