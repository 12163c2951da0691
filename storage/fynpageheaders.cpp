/*
 * Packs the two headers into their stored form, unpacks them again, and judges whether the result
 * can describe a real file. Fields carry no tags, so the order of the calls is the file format:
 * storing and restoring must go through the same fields in the same order. Restoring checks little
 * by itself. A caller has to ask the buffer whether it ran short and then pass both headers to the
 * soundness check before it computes any page from them.
 */
#include "storage/fynpageheaders.h"

#include <algorithm>
#include <bit>

#include "storage/fynfreepagetable.h"

namespace {

// The banner follows the header length, 4 bytes, and ends at 64.
constexpr std::size_t bannerOffset = 4;
constexpr std::size_t bannerRoom = 60;
constexpr std::size_t nameField = 256;
constexpr std::uint32_t largestAlignment = 32768;
// Of those that the page manager keeps for itself.
constexpr std::uint32_t largestPage = 16 * 1024 * 1024;

// The text must not be longer than the room, which isn't checked here; the current banner has 24
// characters for its 60. The zeros behind it end the text for fieldText(). When the buffer has no
// room left, nothing is written.
void putText(FynPackedBuffer& buffer, std::string_view text, std::size_t room) {
  if (unsigned char* field = buffer.take(room)) {
    std::fill(std::copy(text.begin(), text.end(), field), field + room, static_cast<unsigned char>(0));
  }
}

// The text of a field, up to its first zero byte.
std::string_view fieldText(const unsigned char* field, std::size_t room) {
  // Without a zero byte the whole field is the text. The result points into the field and must not
  // outlive it.
  return {reinterpret_cast<const char*>(field),
          static_cast<std::size_t>(std::find(field, field + room, 0) - field)};
}

}  // namespace

void FynPageManagerHeader::storeOn(FynPackedBuffer& buffer) const {
  qoPackPutU32(buffer, headerLength);
  putText(buffer, currentBanner, bannerRoom);
  for (std::uint32_t field :
       {creationTime, lastCommit.time, noPageSets, freeTableCapacity, freeTablePageSize, alignment}) {
    qoPackPutU32(buffer, field);
  }
  qoPackPutOffset5(buffer, initialLength);
  qoPackPutU32(qoPackPutPageId(buffer, interopPage), interopLength);
  qoPackPutU32(qoPackPutPageId(buffer, shadowPage), lastCommit.number);
  // The cursor counts from the start of the buffer, so the header has to be packed at its very
  // beginning. There 119 bytes are written by now, and 315 - 119 = 196 zeros follow.
  putText(buffer, {}, storedSize - buffer.cursor());
}

void FynPageManagerHeader::restoreFrom(FynPackedBuffer& buffer) {
  qoPackGetU32(buffer, headerLength);
  // Skipped, since readFileHeader() compares the banner before it restores anything.
  buffer.take(bannerRoom);
  for (std::uint32_t* field :
       {&creationTime, &lastCommit.time, &noPageSets, &freeTableCapacity, &freeTablePageSize, &alignment}) {
    qoPackGetU32(buffer, *field);
  }
  qoPackGetOffset5(buffer, initialLength);
  qoPackGetU32(qoPackGetPageId(buffer, interopPage), interopLength);
  qoPackGetU32(qoPackGetPageId(buffer, shadowPage), lastCommit.number);
}

std::string_view FynPageManagerHeader::banner(std::span<const unsigned char, storedSize> stored) {
  return fieldText(stored.data() + bannerOffset, bannerRoom);
}

// The state comes as an argument and the member is ignored: the same header is stored as running
// for a shadow and as committed for a new file.
void FynPageManagerInteropHeader::storeOn(FynPackedBuffer& buffer, FynInteropState storedState) const {
  putText(buffer, name, nameField);
  qoPackPutU32(buffer, commit.time);
  qoPackPutU32(buffer, static_cast<std::uint32_t>(storedState));
  qoPackPutU32(buffer, freeBytes);
  qoPackPutU32(buffer, keyCount);
  qoPackPutU32(qoPackPutPageId(buffer, keyPage), 0);
  qoPackPutOffset5(buffer, lostBytes);
  qoPackPutOffset5(buffer, committedLength);
  qoPackPutPageId(buffer, directoryPage);
  qoPackPutU32(qoPackPutPageId(buffer, FynPageId()), commit.number);
  qoPackPutU32(buffer, static_cast<std::uint32_t>(pageSets.size()));
  for (std::uint32_t size : pageSets) qoPackPutU32(buffer, size);
}

void FynPageManagerInteropHeader::restoreFrom(FynPackedBuffer& buffer) {
  std::uint32_t storedState = 0, count = 0, unused = 0;
  FynPageId unusedPage;
  if (const unsigned char* field = buffer.take(nameField)) name = fieldText(field, nameField);
  qoPackGetU32(buffer, commit.time);
  qoPackGetU32(buffer, storedState);
  // Any number is taken over here; refreshHeaders() refuses all but the committed state.
  state = static_cast<FynInteropState>(storedState);
  qoPackGetU32(buffer, freeBytes);
  qoPackGetU32(buffer, keyCount);
  qoPackGetU32(qoPackGetPageId(buffer, keyPage), unused);
  qoPackGetOffset5(buffer, lostBytes);
  qoPackGetOffset5(buffer, committedLength);
  qoPackGetPageId(buffer, directoryPage);
  qoPackGetU32(qoPackGetPageId(buffer, unusedPage), commit.number);
  qoPackGetU32(buffer, count);
  // The count must agree with the bytes that are there before memory is taken for it: a header of
  // 329 bytes leaves 8 behind the fixed part, so only 2 passes. One of 331 bytes would pass with 2
  // as well, and is refused later because its length isn't storedSize().
  if (!buffer.ok() || count != buffer.left() / 4) return buffer.fail();
  pageSets.resize(count);
  for (std::uint32_t& size : pageSets) qoPackGetU32(buffer, size);
}

std::optional<std::uint32_t> qoMisalignedPageSet(std::span<const std::uint32_t> pageSets,
                                                 std::uint32_t alignment) {
  for (std::uint32_t size : pageSets) {
    // Comes first, as a zero would be the divisor below.
    if (size == 0) return size;
    // With an alignment of 512, sizes 256 and 1536 pass, while 768 leaves 256 and is returned.
    if (alignment != 0 && std::max(size, alignment) % std::min(size, alignment) != 0) return size;
  }
  return {};
}

bool qoPageHeadersAreSound(const FynPageManagerHeader& header, const FynPageId& page,
                           const FynPageManagerInteropHeader& interop, const VykFileOffset& fileLength) {
  const std::uint32_t alignment = header.alignment;
  const std::vector<std::uint32_t>& sets = interop.pageSets;
  if (alignment > largestAlignment || (alignment != 0 && !std::has_single_bit(alignment))) return false;
  if (header.headerLength != qoAlignUp(FynPageManagerHeader::storedSize, alignment)) return false;
  if (header.initialLength.negative()) return false;

  // The length must match the number of page sets exactly, and the page may not reach into the
  // file header.
  if (header.interopLength != interop.storedSize() || header.interopLength > page.size ||
      page.size > largestPage || page.offset < header.headerLength) {
    return false;
  }
  // The page of a running transaction may lie above the committed length, and a file that was made and never
  // written may end within its first page.
  if (interop.state == FynInteropState::committed && interop.committedLength < page.end()) return false;
  if (interop.committedLength > std::max(fileLength, page.end())) return false;
  // The page sets and free-table fields don't matter to a file without page sets.
  if (header.noPageSets) return true;
  // Ascending order is what the binary search in pageSetSize() relies on. A free table must also
  // fit a page of the largest set, or none could be allocated for it.
  return !sets.empty() && std::is_sorted(sets.begin(), sets.end()) && !qoMisalignedPageSet(sets, alignment) &&
         header.freeTableCapacity >= 2 &&
         header.freeTablePageSize >= FynFreePageTable::storedSize(header.freeTableCapacity) &&
         header.freeTablePageSize >= alignment && header.freeTablePageSize <= largestPage &&
         header.freeTablePageSize <= sets.back();
}
