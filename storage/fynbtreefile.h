// FynBTreeFile: a dictionary in a storage file, which is read in key order through a cursor.
//
// Keys are unique and ordered by their unsigned bytes, a prefix before what it begins. The pairs lie in
// leaves (`FynBTreePage`), an index of two levels leads to them (`FynBTreeNodes`), and a named record
// keeps the state:
//
//   u32 major version 3, u32 minor version 0, u32 pairs, u32 longest key, u32 longest value, u32 leaf size
//
// A search costs three binary searches and, where the cache misses, the reading of a node and a leaf.
// Pairs that arrive in ascending order fill every leaf, and each page is written once.
//
// Changes belong to the page manager's transaction, which the owner starts first and ends last:
//
//   pages.start(fynWrite); tree.start(fynWrite, reload); ... tree.commit(); pages.readyCommit(); ...
//
// but aborts first, as `abort` reads the stored state again. When a change fails half-way, also by running
// out of memory, nothing can be saved until then. Views that a tree hands out hold until its next operation.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "storage/fynbtreenodes.h"
#include "storage/fynpagemanager.h"
#include "storage/fynroot.h"

class FynBTreeFile : public FynRoot {
 public:
  // Space figures of the root, the nodes and the leaves.
  using Space = std::array<FynBTreeSpace, 3>;

  // Makes an empty tree. Leaves and nodes get at least the size asked for. `memory` bounds the bytes of
  // its pages in memory; 0 leaves that to the tree.
  FynBTreeFile(const VykString& name, FynPageManager* pageManager, std::uint16_t keySize,
               std::uint16_t valueSize, std::uint16_t blockSize, std::uint16_t nodeSize, std::int32_t memory);
  // Opens the tree of that name.
  FynBTreeFile(const VykString& name, FynPageManager* pageManager, std::int32_t memory);
  ~FynBTreeFile() override { static_cast<void>(close()); }
  FynBTreeFile(const FynBTreeFile&) = delete;
  FynBTreeFile& operator=(const FynBTreeFile&) = delete;

  const VykString& name() const { return name_; }
  std::uint32_t numKeys() const { return numKeys_; }
  // The longest key and value that the tree takes.
  std::uint16_t keySize() const { return keySize_; }
  std::uint16_t valueSize() const { return valueSize_; }
  std::uint16_t blockSize() const { return blockSize_; }

  // `reload` reads the stored state again, because another process may have changed it.
  [[nodiscard]] VykMsg* start(FynMode mode, bool reload);
  [[nodiscard]] VykMsg* commit();
  VykMsg* abort();
  bool inTransaction() const { return transactionMode_ != fynNoMode; }
  // Writes all changes into the running transaction.
  [[nodiscard]] VykMsg* save();
  // Saves if a write transaction runs. Without one, the changes are lost, and the file may be another
  // writer's.
  [[nodiscard]] VykMsg* close() { return pageManager_.transactionMode() == fynWrite ? save() : nullptr; }

  // Whether an answer only says that there is no such pair, or none at all.
  static bool isAbsence(const VykMsg* answer);
  // The value of a key. ISS_NO_SUCH_KEY leaves the cursor on the next greater key; an empty tree answers
  // ISS_BTREENODE_EMPTY.
  [[nodiscard]] VykMsg* find(std::string_view key, std::string_view& value);
  // Moves the cursor `offset` pairs: from the first pair (whence 0), from where it is (1), or back from
  // the end (2), where 0 is the place behind the last pair. A cursor that would leave the tree stays at
  // that end, with ISS_BTREENODE_EOT or ISS_BTREENODE_BOT.
  [[nodiscard]] VykMsg* seek(std::int32_t offset, std::uint32_t whence);
  // The number of pairs before the cursor.
  [[nodiscard]] VykMsg* tell(std::uint32_t& position);
  [[nodiscard]] VykMsg* current(std::string_view& key, std::string_view& value);
  // Moves to the next pair; ISS_BTREENODE_EOT behind the last one.
  [[nodiscard]] VykMsg* next(std::string_view& key, std::string_view& value);
  // When one of these can't read a page: the greatest key that is lost with it, behind which a reader may go
  // on; empty when none follows.
  std::string_view lastKeyLost() { return nodes_.lastKeyHere(); }

  // Adds a pair, on which the cursor then stands; ISS_NO_DUPS when the key is there, ISS_BLOCK_FULL when
  // the key or the value is longer than the tree takes.
  [[nodiscard]] VykMsg* insert(std::string_view key, std::string_view value);
  // Sets the value of a key, whether it is there or not.
  [[nodiscard]] VykMsg* replace(std::string_view key, std::string_view value);
  // Removes a pair; the cursor stands on the next one of its leaf, or on the leaf's last.
  [[nodiscard]] VykMsg* remove(std::string_view key);
  // Adds every pair to another tree.
  [[nodiscard]] VykMsg* copyInto(FynBTreeFile& destination);

  // Adds to the figures, also where it fails: those of all leaves that can be read.
  [[nodiscard]] VykMsg* spaceStats(Space& space);
  // Checks that index and leaves agree, with `full` also the order within the leaves. Details are
  // reported as warnings, which show keys as text or as numbers.
  [[nodiscard]] VykMsg* verify(bool full, bool keysAsText);
  // Reports the entries of a page: level 0 is the root, 1 the nodes, 2 the leaves.
  bool dump(std::uint32_t level, std::uint32_t index, bool keysAsText);
  VykString header() const;

 private:
  [[nodiscard]] VykMsg* load();
  [[nodiscard]] VykMsg* readState();
  [[nodiscard]] VykMsg* writeState();
  void limitMemory(std::int32_t memory);

  // The leaf in which the cursor stands; null when it stands nowhere.
  [[nodiscard]] VykMsg* leaf(FynBTreePage*& page);
  // The pair at the cursor, which is in this leaf.
  [[nodiscard]] VykMsg* pairOf(const FynBTreePage* page, std::string_view& key,
                               std::string_view& value) const;
  // Moves to a leaf that the index has found.
  [[nodiscard]] VykMsg* moveTo(const FynBTreeLeafRef& leaf, FynBTreePage*& page);
  // Moves to the leaf that holds the key or would take it.
  [[nodiscard]] VykMsg* moveTo(std::string_view key, FynBTreePage*& page);
  // Calls `visit` with the index entry and the page of each leaf in order, and puts the cursor back. Leaves
  // that can't be read are left out, and are a failure.
  template <typename Visit>
  [[nodiscard]] VykMsg* forEachLeaf(Visit visit);

  bool takes(std::string_view key, std::string_view value) const;
  // Puts the cursor nowhere: it stays there when the way to another leaf fails.
  void leave();
  // Makes a change: unless it comes to a good end, nothing can be saved.
  template <typename Work>
  [[nodiscard]] VykMsg* change(Work work);
  // Three ways to add a pair: to the current leaf, in a leaf of its own behind all others, by splitting
  // the current one.
  [[nodiscard]] VykMsg* insertIntoLeaf(std::string_view key, std::string_view value);
  [[nodiscard]] VykMsg* startLeaf(std::string_view key, std::string_view value);
  [[nodiscard]] VykMsg* splitLeaf(std::string_view key, std::string_view value);
  [[nodiscard]] VykMsg* removeCurrent();
  [[nodiscard]] VykMsg* insertIndex(std::string_view key, const FynBTreeLeafRef& leaf);
  // Lets the index show what the current leaf has become.
  [[nodiscard]] VykMsg* updateIndex(const FynBTreePage& page);

  VykString name_;
  FynPageManager& pageManager_;
  FynBTreeCache cache_;
  FynBTreeNodes nodes_;
  FynMode transactionMode_ = fynNoMode;

  std::uint32_t numKeys_ = 0;
  std::uint32_t savedKeys_ = 0;  // what the named record says
  std::uint16_t keySize_ = 0;
  std::uint16_t valueSize_ = 0;
  std::uint16_t blockSize_ = 0;
  bool broken_ = false;  // by a change that runs or did not come to a good end

  // The current entry of the index is always that of the current leaf.
  FynPageId leaf_;
  std::int32_t cursor_ = -1;  // -1: nowhere
};
