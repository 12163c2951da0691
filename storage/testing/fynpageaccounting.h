// For tests: whether every byte of a storage file has exactly one use.
//
// It reads the bytes of a file between transactions, without the page manager. Whoever keeps structures in
// the file says which pages they use; the rest is found here: headers, named records, lists of free pages and
// what they list.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "platform/fynpackedbuffer.h"
#include "storage/fynfreepagetable.h"
#include "storage/fynpageheaders.h"

// Empty when all is well, else what is wrong.
inline std::string accountForPages(const std::string& file, const std::vector<FynPageId>& used) {
  struct Use {
    FynPageId page;
    std::string what;
  };
  std::vector<Use> uses;
  for (const FynPageId& page : used) uses.push_back({page, "used"});

  const auto at = [&](const VykFileOffset& offset) {
    FynPackedBuffer buffer(const_cast<char*>(file.data()), file.size());
    buffer.seek(offset.magnitude());
    return buffer;
  };
  FynPageManagerHeader header;
  FynPackedBuffer stored = at(0);
  header.restoreFrom(stored);
  FynPageManagerInteropHeader interop;
  FynPackedBuffer storedInterop(const_cast<char*>(file.data()) + header.interopPage.offset.magnitude(),
                                header.interopLength);
  interop.restoreFrom(storedInterop);
  if (!stored.ok() || !storedInterop.ok()) return "the headers cannot be read";
  if (!header.shadowPage.isNull()) return "a transaction runs";

  uses.push_back({header.interopPage, "interop header"});
  if (interop.keyCount > 0) uses.push_back({interop.keyPage, "named records"});
  std::uint64_t freeBytes = 0;
  if (!interop.directoryPage.isNull()) {
    uses.push_back({interop.directoryPage, "directory"});
    const std::uint32_t tablePageSize = *std::ranges::lower_bound(interop.pageSets, header.freeTablePageSize);
    FynPackedBuffer directory = at(interop.directoryPage.offset);
    for (std::uint32_t size : interop.pageSets) {
      const std::string set = std::to_string(size);
      FynFreePageTable table;
      table.restoreEntryFrom(directory);
      std::uint32_t listed = 0;
      for (VykFileOffset page = table.first, next; page.magnitude() != 0; page = next) {
        std::uint32_t count = 0;
        FynPackedBuffer entries = at(page);
        qoPackGetOffset5(qoPackGetU32(entries, count), next);
        if (count == 0 || count > header.freeTableCapacity)
          return "a list of free pages of " + set + " is damaged";
        uses.push_back({{page, tablePageSize}, "list of free pages of " + set});
        for (std::uint32_t i = 0; i < count; ++i) {
          VykFileOffset free;
          qoPackGetOffset5(entries, free);
          uses.push_back({{free, size}, "free"});
        }
        listed += count;
        if (listed > table.total) return "more free pages of " + set + " than the directory says";
        if (next.magnitude() == 0 && page != table.last)
          return "the last list of free pages of " + set + " is another";
      }
      if (listed != table.total) return "fewer free pages of " + set + " than the directory says";
      freeBytes += std::uint64_t{size} * listed;
    }
  }
  if (freeBytes != interop.freeBytes) return "the free bytes are not those of the free pages";

  std::ranges::sort(uses, {}, [](const Use& use) { return use.page.offset; });
  uses.push_back({{interop.committedLength, 0}, "end of the file"});
  VykFileOffset end = header.headerLength;
  std::string before = "file header";
  VykFileOffset lost;
  for (const Use& use : uses) {
    const std::string here = use.what + " at " + qoPageIdText(use.page).c_str();
    if (use.page.offset < end) return before + " overlaps " + here;
    lost += use.page.offset - end;
    // A file without page sets does not count the headers that it gave up.
    if (lost > interop.lostBytes && !header.noPageSets)
      return "nothing uses the bytes between " + before + " and " + here;
    end = use.page.end();
    before = here;
  }
  return {};
}
