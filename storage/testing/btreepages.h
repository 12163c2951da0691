// For tests: the pages that a B-tree file uses, found from its named record on.
#pragma once

#include <gtest/gtest.h>
#include <string>
#include <vector>

#include "storage/fynbtreepage.h"
#include "storage/fynpagemanager.h"

// Walks a B-tree from its named record to the root, on to the nodes and to the leaves that these
// name, and returns the page ids with the root first; leaves are listed but not read, and a null
// root gives an empty list.
inline std::vector<FynPageId> pagesOfBTree(FynPageManager& pageManager, const std::string& name) {
  unsigned char metadata[37];
  std::uint32_t length = sizeof metadata, rootSize = 0, nodeSize = 0;
  const std::string record = name + " FynBTreeNodes Ver 3.0" + '\0';
  EXPECT_EQ(pageManager.getKey(record, metadata, length), nullptr);
  FynPackedBuffer stored(metadata);
  stored.seek(20);
  FynPageId rootPage;
  qoPackGetU32(qoPackGetU32(qoPackGetPageId(stored, rootPage), rootSize), nodeSize);
  if (rootPage.isNull()) return {};

  std::vector<FynPageId> pages = {rootPage};
  // Adds the pages that the entries of a page name.
  const auto follow = [&](const FynPageId& id, std::uint32_t size) {
    FynBTreePage page;
    EXPECT_EQ(pageManager.get(id, 0, page.room(size), size), nullptr);
    EXPECT_TRUE(page.restore());
    for (std::uint32_t i = 0; i < page.count(); ++i) {
      std::string value(page.value(i));
      FynPackedBuffer entry(value.data(), value.size());
      qoPackGetPageId(entry, pages.emplace_back());
    }
  };
  follow(rootPage, rootSize);
  // The bound is taken before leaves are added: with 3 entries in the root, only pages 1 to 3 are
  // followed.
  for (std::size_t node = 1, nodes = pages.size(); node < nodes; ++node) {
    // A copy, because follow() appends to pages and may move its elements.
    const FynPageId id = pages[node];
    follow(id, nodeSize);
  }
  return pages;
}
