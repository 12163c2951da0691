// For tests: pages in a storage file that show whether anybody else has written to them.
#pragma once

#include <algorithm>
#include <cstdint>
#include <random>
#include <string>
#include <string_view>
#include <vector>

#include "storage/testing/crashloop.h"

// Pages of all sizes, each filled with one byte, and a page that lists them in any order.
class FilledPages : public StorageWorkload {
 public:
  // The largest size to ask for; it must not be 0, as change() divides by it.
  explicit FilledPages(std::uint32_t largest) : largest_(largest) {}

  VykMsg* change(FynPageManager& file, int step) override {
    FynPageId list;
    std::vector<Entry> entries;
    if (step > 0) {
      if (VykMsg* cause = read(file, list, entries)) return cause;
      // The entries are in memory by now, so the old list can go. Its space may serve the pages
      // allocated below, and write() puts the new list on a page of its own.
      if (VykMsg* cause = file.deallocate(list)) return cause;
    }
    std::mt19937 random(static_cast<unsigned>(step));
    for (int i = 0; i < 10; ++i) {
      // With no entry left to free, the round allocates one instead.
      if (random() % 2 == 0 && !entries.empty()) {
        if (VykMsg* cause = file.deallocate(entries.back().page)) return cause;
        entries.pop_back();
      } else {
        Entry entry{{}, static_cast<std::uint8_t>(random())};
        const auto size = static_cast<std::uint32_t>(1 + random() % largest_);
        if (VykMsg* cause = file.allocate(size, entry.page)) return cause;
        // Fills the size that allocate() reports, not the one asked for, so that the whole page is
        // covered.
        const std::string content(entry.page.size, static_cast<char>(entry.fill));
        if (VykMsg* cause = file.put(entry.page, 0, content.data(), entry.page.size)) return cause;
        // Any place from the front to the end, and the + 1 keeps the divisor above 0 for an empty
        // list. As pages are freed from the back, they go in another order than they came.
        entries.insert(entries.begin() + static_cast<std::ptrdiff_t>(random() % (entries.size() + 1)), entry);
      }
    }
    // At most 32 names, so that later steps overwrite records: step 33 writes to "step 1" again.
    const std::string name = "step " + std::to_string(step % 32);
    if (VykMsg* cause = file.setKey(name, &step, sizeof step)) return cause;
    return write(file, entries);
  }

  VykMsg* read(FynPageManager& file, std::string& content) override {
    FynPageId list;
    std::vector<Entry> entries;
    if (VykMsg* cause = read(file, list, entries)) return cause;
    VykString key;
    std::vector<unsigned char> data;
    for (std::uint32_t n = 0; !file.getKeyAt(n, key, data); ++n) {
      content.append(key.view()).append(data.begin(), data.end());
    }
    for (const Entry& entry : entries) {
      // The size comes from the stored list, which may be damaged; the limit keeps a wrong one
      // from asking for huge memory.
      std::string bytes(std::min(entry.page.size, largest_), '\0');
      if (VykMsg* cause = file.get(entry.page, 0, bytes.data(), static_cast<std::uint32_t>(bytes.size()))) {
        return cause;
      }
      // A page with foreign bytes is no failure here, but the text changes and the comparison
      // shows it.
      const bool whole = bytes == std::string(bytes.size(), static_cast<char>(entry.fill));
      content +=
          (whole ? " " : " damaged ") + std::to_string(bytes.size()) + "x" + std::to_string(entry.fill);
    }
    return nullptr;
  }

  std::vector<FynPageId> pages(FynPageManager& file) override {
    // The first place is for the list itself, which read() fills in; it takes up a page like the
    // others.
    std::vector<FynPageId> result(1);
    std::vector<Entry> entries;
    EXPECT_EQ(read(file, result[0], entries), nullptr);
    for (const Entry& entry : entries) result.push_back(entry.page);
    return result;
  }

 private:
  struct Entry {
    FynPageId page;
    std::uint8_t fill;
  };
  // The length is given because the key ends in a null character, which would be lost if the
  // literal were measured as a C string.
  static constexpr std::string_view rootKey{"list\0", 5};
  static constexpr std::size_t entrySize = FynPageId::storedSize + 1;

  // The list has its length in the named record beside its page.
  static VykMsg* read(FynPageManager& file, FynPageId& list, std::vector<Entry>& entries) {
    unsigned char root[FynPageId::storedSize + 4];
    std::uint32_t length = sizeof root, count = 0;
    if (VykMsg* cause = file.getKey(rootKey, root, length)) return cause;
    FynPackedBuffer buffer(root);
    qoPackGetU32(qoPackGetPageId(buffer, list), count);
    // Checked before memory is taken for the entries, as a damaged count could be anything.
    // Dividing the page size avoids a product that might overflow.
    if (count > list.size / entrySize) return VykError(VYK_EOF, file.fileName());
    std::vector<unsigned char> bytes(count * entrySize);
    if (VykMsg* cause = file.get(list, 0, bytes.data(), static_cast<std::uint32_t>(bytes.size())))
      return cause;
    entries.resize(count);
    FynPackedBuffer stored(bytes);
    // The inner call runs first and hands on the buffer, so each entry is its page id and then its
    // fill byte, the order in which write() stores them.
    for (Entry& entry : entries) qoPackGetU8(qoPackGetPageId(stored, entry.page), entry.fill);
    return nullptr;
  }
  static VykMsg* write(FynPageManager& file, const std::vector<Entry>& entries) {
    std::vector<unsigned char> bytes(entries.size() * entrySize);
    FynPackedBuffer stored(bytes);
    for (const Entry& entry : entries) qoPackPutU8(qoPackPutPageId(stored, entry.page), entry.fill);
    const auto size = static_cast<std::uint32_t>(bytes.size());
    FynPageId list;
    if (VykMsg* cause = file.allocate(size, list)) return cause;
    if (VykMsg* cause = file.put(list, 0, bytes.data(), size)) return cause;
    unsigned char root[FynPageId::storedSize + 4];
    FynPackedBuffer buffer(root);
    qoPackPutU32(qoPackPutPageId(buffer, list), static_cast<std::uint32_t>(entries.size()));
    // Set last, so the record names the new list only once its page has been written.
    return file.setKey(rootKey, root, sizeof root);
  }

  std::uint32_t largest_;
};

// Pages that begin anywhere in a sector; pages that share blocks, with lists of free pages on many pages and
// on one.
inline const FynPageManagerLayout pageLayouts[] = {
    {.pageSets = {360, 1000, 3000}, .freeTableCapacity = 22, .alignment = 0},
    {.pageSets = {256, 512, 1024, 2048, 4096}, .freeTableCapacity = 3, .alignment = 1024},
    {.pageSets = {512, 1024, 4096}, .freeTableCapacity = 22, .alignment = 4096},
};
