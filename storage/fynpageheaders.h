// The two headers of a storage file.
//
// The file header, 315 bytes at the start of the file, never moves and fits one disk sector. Zeros follow it
// up to the header length, which is 315 rounded up to the alignment. It says where the current interop header
// is: to write it is to commit.
//
//     0  u32      header length              84  u32      alignment
//     4  char 60  banner                     88  offset5  initial length
//    64  u32      creation time              93  page id  interop header page
//    68  u32      last commit: time         102  u32      interop length
//    72  u32      no page sets              106  page id  shadow page
//    76  u32      free-table capacity       115  u32      last commit: number
//    80  u32      free-table page size      119  196 zeros
//
// The interop header, 321 + 4n bytes, lies in a page of its own.
//
//     0  char 256 name                      290  offset5  committed length
//   256  u32      commit: time              295  page id  directory of the free tables
//   260  u32      state                     304  9 zeros
//   264  u32      free bytes                313  u32      commit: number
//   268  u32      key count                 317  u32      n
//   272  page id  key page                  321  n x u32  page-set sizes, ascending
//   281  u32      0
//   285  offset5  lost bytes
//
// All numbers are big-endian; a page id is an offset5 and a u32 size; times are seconds since 1970-01-01.
#pragma once

#include <compare>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "platform/fynpackedbuffer.h"
#include "platform/vykfileoffset.h"
#include "platform/vykstring.h"
#include "storage/fynpageid.h"

// What a committed state is known by. Each commit of a file has a later time than those before it. But when a
// backup is copied over the file the same times come again, and only the number tells one from the other.
// A new file has 0 there, and so has what earlier versions commit.
struct FynCommit {
  std::uint32_t time = 0;
  std::uint32_t number = 0;

  friend auto operator<=>(const FynCommit&, const FynCommit&) = default;
};

struct FynPageManagerHeader {
  static constexpr std::uint32_t storedSize = 315;
  static constexpr std::string_view currentBanner = "VYK Storage Manager V2.0";

  std::uint32_t headerLength = storedSize;  // no page lies below it
  std::uint32_t creationTime = 0;
  FynCommit lastCommit;  // that made the interop header the current one
  std::uint32_t noPageSets = 0;
  std::uint32_t freeTableCapacity = 0;
  std::uint32_t freeTablePageSize = 0;
  std::uint32_t alignment = 0;
  VykFileOffset initialLength;
  FynPageId interopPage;
  std::uint32_t interopLength = 0;
  FynPageId shadowPage;  // the next interop header, while a write transaction runs

  friend bool operator==(const FynPageManagerHeader&, const FynPageManagerHeader&) = default;

  void storeOn(FynPackedBuffer& buffer) const;
  void restoreFrom(FynPackedBuffer& buffer);
  // The banner of a stored header, which may be another one.
  static std::string_view banner(std::span<const unsigned char, storedSize> stored);
};

// The state of an interop header. Only that of a transaction that isn't ready is `running`.
enum class FynInteropState : std::uint32_t { committed = 1, running = 2 };

struct FynPageManagerInteropHeader {
  static constexpr std::uint32_t fixedSize = 321;
  static constexpr std::size_t stateOffset = 260;
  static constexpr std::size_t nameRoom = 240;  // with its terminating zero
  // More page sets than anybody uses: what a damaged file says is not allocated.
  static constexpr std::uint32_t mostPageSets = 1000;
  static constexpr std::uint32_t largestSize = fixedSize + 4 * mostPageSets;

  VykString name;
  FynCommit commit;
  FynInteropState state = FynInteropState::committed;
  std::uint32_t freeBytes = 0;
  std::uint32_t keyCount = 0;
  FynPageId keyPage;
  VykFileOffset lostBytes;
  VykFileOffset committedLength;
  FynPageId directoryPage;
  std::vector<std::uint32_t> pageSets;

  std::uint32_t storedSize() const { return fixedSize + 4 * static_cast<std::uint32_t>(pageSets.size()); }
  void storeOn(FynPackedBuffer& buffer, FynInteropState storedState) const;
  void restoreFrom(FynPackedBuffer& buffer);
};

// Whether the file header and an interop header on this page can belong to a file of this length: every size
// and place that pages are computed from. A file is made and opened only when this holds.
bool qoPageHeadersAreSound(const FynPageManagerHeader& header, const FynPageId& page,
                           const FynPageManagerInteropHeader& interop, const VykFileOffset& fileLength);
// The first page set that neither divides the alignment nor is a multiple of it, if any.
std::optional<std::uint32_t> qoMisalignedPageSet(std::span<const std::uint32_t> pageSets,
                                                 std::uint32_t alignment);
// `value` rounded up to the alignment, if there is one.
constexpr std::uint64_t qoAlignUp(std::uint64_t value, std::uint32_t alignment) {
  return alignment == 0 ? value : (value + alignment - 1) / alignment * alignment;
}
