// FynBTreeNodes: the index of a B-tree file, an ordered map from the last key of each leaf to the leaf.
//
// It has two levels. The root page holds one entry for each node: the node's last key, and its page id as
// value. The nodes hold the entries for the leaves. The root never splits, it grows up to 64511 bytes, and
// then the nodes get twice their size, up to the same; a full node splits, except that a key beyond all
// others starts a new one, so that ascending keys fill every node. Nodes are in the file's cache and fetched
// when they are needed; only the root stays in memory.
//
//   leaf entry   5 offset, u32 size of the leaf's page, u16 pairs in the leaf
//   metadata     u32 major version 3, u32 minor version 0, u32 leaves, u32 longest key, u32 longest value,
//                9 id of the root's page, u32 size of the root's image, u32 size of a node's image
//
// The metadata is a named record of the storage file. There is always a current entry while there are
// any.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "storage/fynbtreecache.h"

struct FynBTreeLeafRef {
  FynPageId page;
  std::uint16_t count = 0;  // of its pairs
};

class FynBTreeNodes {
 public:
  // The greatest image that the pages of a tree are given.
  static constexpr std::uint32_t maxPageSize = 64511;

  FynBTreeNodes(const VykString& fileName, FynPageManager& pageManager, FynBTreeCache& cache)
      : name_(fileName + " FynBTreeNodes Ver 3.0"), pageManager_(pageManager), cache_(cache) {}

  [[nodiscard]] VykMsg* create(std::uint32_t longestKey, std::uint32_t nodeSize);
  // Reads the metadata and the root; `clear` the cache before, when they may have changed.
  [[nodiscard]] VykMsg* load();
  // Writes the root and the metadata, when anything changed; the nodes are written by the cache, which
  // comes first.
  [[nodiscard]] VykMsg* save();

  bool empty() const { return root_.count() == 0; }
  // The greatest key of the tree.
  std::string_view lastKey() const { return root_.lastKey(); }
  std::uint32_t rootSize() const { return root_.size(); }
  std::uint32_t nodeSize() const { return nodeSize_; }

  // These move to a leaf: to the one that holds the key or would take it, and so on. At the ends `next`
  // and `prev` answer ISS_BTREENODE_EOT and ISS_BTREENODE_BOT and stay where they are; without leaves,
  // ISS_BTREENODE_EMPTY.
  [[nodiscard]] VykMsg* find(std::string_view key, FynBTreeLeafRef& leaf);
  [[nodiscard]] VykMsg* first(FynBTreeLeafRef& leaf);
  [[nodiscard]] VykMsg* last(FynBTreeLeafRef& leaf);
  [[nodiscard]] VykMsg* next(FynBTreeLeafRef& leaf);
  [[nodiscard]] VykMsg* prev(FynBTreeLeafRef& leaf);
  [[nodiscard]] VykMsg* current(FynBTreeLeafRef& leaf);
  // The greatest key of the current leaf, or of its node where that can't be read; empty when none follows.
  std::string_view lastKeyHere();

  // Pairs are counted over all leaves in key order, from 0. One sum per node is kept in memory.
  [[nodiscard]] VykMsg* pairsBefore(std::uint32_t& pairs);
  // Moves to the first leaf of the node that holds a pair, or of the last node; the pair is then counted
  // from there on.
  [[nodiscard]] VykMsg* seek(std::uint32_t& pair, FynBTreeLeafRef& leaf);

  // Whether the key is short enough for the index.
  bool takes(std::string_view key) const;
  // Adds an entry and moves to it.
  [[nodiscard]] VykMsg* insert(std::string_view key, const FynBTreeLeafRef& leaf);
  // Gives the current entry another key, which keeps its place in the order, and another leaf.
  [[nodiscard]] VykMsg* replace(std::string_view key, const FynBTreeLeafRef& leaf);
  // Removes the current entry; the next one becomes current, or the last.
  [[nodiscard]] VykMsg* remove();

  [[nodiscard]] VykMsg* spaceStats(FynBTreeSpace& root, FynBTreeSpace& nodes);
  // Checks the keys of the current leaf against its entry and the one before.
  [[nodiscard]] VykMsg* verifyKey(std::string_view firstKey, std::string_view lastKey);
  [[nodiscard]] VykMsg* verify(bool keysAsText);
  // Number 0 is the root, n the node n - 1.
  bool dump(std::uint32_t number, bool keysAsText);
  VykString header() const;

 private:
  [[nodiscard]] VykMsg* writeMetadata();
  // Fetches node i.
  [[nodiscard]] VykMsg* node(std::uint32_t i, FynBTreePage*& page);
  // Fetches the current node to search it: its keys are in order, and end where the root says.
  [[nodiscard]] VykMsg* soundNode(FynBTreePage*& page);
  // Fetches the current node to change it.
  [[nodiscard]] VykMsg* changeNode(FynBTreePage*& page);
  // Lets the root show the current node's last key.
  [[nodiscard]] VykMsg* renameNode(std::string_view lastKey);
  // Makes a page node i.
  [[nodiscard]] VykMsg* addNode(std::uint32_t i, FynBTreePage&& page);
  // Doubles the root; fails when it has its full size.
  [[nodiscard]] VykMsg* growRoot();
  // Joins the nodes to larger ones when the root is nearly full, unless the file has no larger pages.
  [[nodiscard]] VykMsg* growNodes();
  [[nodiscard]] VykMsg* pairsIn(std::uint32_t i, std::uint32_t& pairs);

  VykString name_;
  FynPageManager& pageManager_;
  FynBTreeCache& cache_;

  std::uint32_t leaves_ = 0;
  std::uint32_t longestKey_ = 0;
  std::uint32_t longestValue_ = 0;
  FynPageId rootPage_;
  std::uint32_t nodeSize_ = 0;

  FynBTreePage root_;
  std::vector<std::uint32_t> pairs_;  // of each node's leaves; 0 where they were not added up yet
  std::uint32_t node_ = 0;            // the current entry's node,
  std::uint32_t entry_ = 0;           // and its place there
};
