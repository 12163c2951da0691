/*
 * Maintains a two-level index from keys to leaf references: a root page in memory names the nodes
 * by last key and page id, and the nodes are fetched through the cache. Lookups and moves set the
 * shared position, node_ and entry_, and replace, remove and verifyKey work from it, so one of
 * those calls has to come first. Changes fetch their node through changeNode, which records a
 * moved node in the root; renameNode and addNode then keep the root's keys and the pair sums in
 * step. save writes the root to a new page and points the metadata at it.
 */
#include "storage/fynbtreenodes.h"

#include <algorithm>
#include <array>
#include <utility>

#include "resources/iss.h"

namespace {

constexpr std::uint32_t majorVersion = 3;
constexpr std::uint32_t minorVersion = 0;
// Seven u32 numbers and a page id of nine bytes: 7 * 4 + 9 = 37. A new field in writeMetadata
// needs a new size here.
constexpr std::size_t metadataSize = 37;
constexpr std::size_t leafSize = FynPageId::storedSize + 2;

// The view points into the array, which has to outlive it. In view(pack(place)) the temporary
// lasts to the end of the whole expression, and so through the call that uses it.
template <std::size_t size>
std::string_view view(const std::array<char, size>& bytes) {
  return {bytes.data(), size};
}

std::array<char, FynPageId::storedSize> pack(const FynPageId& page) {
  std::array<char, FynPageId::storedSize> bytes;
  FynPackedBuffer buffer(bytes.data(), bytes.size());
  qoPackPutPageId(buffer, page);
  return bytes;
}

std::array<char, leafSize> pack(const FynBTreeLeafRef& leaf) {
  std::array<char, leafSize> bytes;
  FynPackedBuffer buffer(bytes.data(), bytes.size());
  qoPackPutU16(qoPackPutPageId(buffer, leaf.page), leaf.count);
  return bytes;
}

// A value that is too short, in a damaged file, gives the null page, which cannot be read.
FynPageId unpackPage(std::string_view bytes) {
  FynPageId page;
  FynPackedBuffer buffer(const_cast<char*>(bytes.data()), bytes.size());
  qoPackGetPageId(buffer, page);
  return buffer.ok() ? page : FynPageId();
}

// A value that is too short also gives count 0, so it adds nothing to the sums of pairs.
FynBTreeLeafRef unpackLeaf(std::string_view bytes) {
  FynBTreeLeafRef leaf;
  FynPackedBuffer buffer(const_cast<char*>(bytes.data()), bytes.size());
  qoPackGetU16(qoPackGetPageId(buffer, leaf.page), leaf.count);
  return buffer.ok() ? leaf : FynBTreeLeafRef();
}

}  // namespace

// The root starts with the size of a node and grows later. On a new object the metadata gets a
// null root page, from which load makes an empty root.
VykMsg* FynBTreeNodes::create(std::uint32_t longestKey, std::uint32_t nodeSize) {
  longestKey_ = longestKey;
  longestValue_ = leafSize;
  nodeSize_ = nodeSize;
  root_.reset(nodeSize);
  return writeMetadata();
}

VykMsg* FynBTreeNodes::load() {
  unsigned char record[metadataSize];
  std::uint32_t length = metadataSize;
  // The terminating zero is part of the record's name, here as in writeMetadata; both must pass
  // the same length to reach the same record.
  if (VykMsg* cause = pageManager_.getKey({name_.c_str(), name_.length() + 1}, record, length)) {
    return VykError(cause, ISS_BTREENODE_GET_METADATA_FAILURE, name_);
  }
  FynPackedBuffer buffer(record, length);
  std::uint32_t major = 0, minor = 0, rootSize = 0;
  qoPackGetU32(qoPackGetU32(buffer, major), minor);
  // The version is judged before the other fields are read, as they may be laid out differently. A
  // record too short for both numbers falls through to the general failure below.
  if (buffer.ok() && (major != majorVersion || minor != minorVersion)) {
    return VykError(ISS_BTREENODE_VERSION_MISMATCH_FAILURE, major, minor, majorVersion, minorVersion);
  }
  qoPackGetU32(qoPackGetU32(qoPackGetU32(buffer, leaves_), longestKey_), longestValue_);
  qoPackGetU32(qoPackGetU32(qoPackGetPageId(buffer, rootPage_), rootSize), nodeSize_);
  if (!buffer.ok() || std::max(rootSize, nodeSize_) > FynBTreePage::maxSize) {
    return VykError(ISS_BTREENODE_GET_METADATA_FAILURE, name_);
  }

  node_ = entry_ = 0;
  // The root is built aside and moved into root_ after the checks. With a null page id nothing is
  // read, and it stays an empty page of rootSize bytes.
  FynBTreePage root(rootSize);
  if (!rootPage_.isNull()) {
    VykMsg* cause = pageManager_.get(rootPage_, 0, root.room(rootSize), rootSize);
    if (cause || !root.restore()) return VykError(cause, ISS_BTREENODE_ROOT_FAILURE, name_);
  }
  // A tree has leaves exactly when its root has entries, so a disagreement means that record and
  // root don't belong together.
  if ((root.count() == 0) != (leaves_ == 0)) return VykError(ISS_BTREENODE_ROOT_FAILURE, name_);
  pairs_.assign(root.count(), 0);
  root_ = std::move(root);
  return nullptr;
}

VykMsg* FynBTreeNodes::save() {
  // Every change of a node moves it first, and so changes the root.
  if (!root_.dirty()) return nullptr;
  FynPageId page;
  if (VykMsg* cause = pageManager_.allocate(root_.size(), page)) {
    return VykError(cause, ISS_BTREENODE_ROOT_ALLOC_FAILURE, name_);
  }
  // The old page is given back only after the new image was written, so a failed write leaves the
  // old root in its place.
  if (VykMsg* cause = pageManager_.put(page, 0, root_.image().data(), root_.size())) {
    return VykError(cause, ISS_BTREENODE_ROOT_SAVE_FAILURE, name_);
  }
  if (!rootPage_.isNull()) {
    if (VykMsg* cause = pageManager_.deallocate(rootPage_)) {
      return VykError(cause, ISS_BTREENODE_SET_METADATA_FAILURE, name_);
    }
  }
  rootPage_ = page;
  root_.dirty(false);
  return writeMetadata();
}

VykMsg* FynBTreeNodes::writeMetadata() {
  unsigned char record[metadataSize];
  FynPackedBuffer buffer(record);
  for (const std::uint32_t number : {majorVersion, minorVersion, leaves_, longestKey_, longestValue_}) {
    qoPackPutU32(buffer, number);
  }
  qoPackPutU32(qoPackPutU32(qoPackPutPageId(buffer, rootPage_), root_.size()), nodeSize_);
  VykMsg* cause = pageManager_.setKey({name_.c_str(), name_.length() + 1}, record, metadataSize);
  return cause ? VykError(cause, ISS_BTREENODE_SET_METADATA_FAILURE, name_) : nullptr;
}

// The page id is looked up in the root at each call, because a change can move a node. The page
// stays the cache's, and a later call to the cache may drop it.
VykMsg* FynBTreeNodes::node(std::uint32_t i, FynBTreePage*& page) {
  if (empty()) return VykError(ISS_BTREENODE_EMPTY);
  VykMsg* cause = cache_.get(unpackPage(root_.value(i)), nodeSize_, page);
  return cause ? VykError(cause, ISS_BTREENODE_NODE_FAILURE, name_) : nullptr;
}

VykMsg* FynBTreeNodes::soundNode(FynBTreePage*& page) {
  if (VykMsg* cause = node(node_, page)) return cause;
  // The binary searches need both pages in order, and the equal last keys let find expect a key
  // inside the node that the root chose.
  const bool isSound = root_.isSorted() && page->isSorted() && page->lastKey() == root_.key(node_);
  return isSound ? nullptr : VykError(ISS_BTREENODE_NODE_FAILURE, name_);
}

VykMsg* FynBTreeNodes::changeNode(FynBTreePage*& page) {
  if (empty()) return VykError(ISS_BTREENODE_EMPTY);
  pairs_[node_] = 0;
  const FynPageId old = unpackPage(root_.value(node_));
  FynPageId place = old;
  if (VykMsg* cause = cache_.change(place, nodeSize_, page)) return cause;
  // The key stays and a page id has a fixed length, so the entry is overwritten in place and needs
  // no room. It makes the root dirty, which save looks for.
  if (place != old) root_.replace(node_, root_.key(node_), view(pack(place)));
  return nullptr;
}

VykMsg* FynBTreeNodes::find(std::string_view key, FynBTreeLeafRef& leaf) {
  // The search gives the first node whose last key is not below the key. With last keys 10, 20 and
  // 30, key 15 gives node 1; key 35 gives 3, past the end, and is taken back to node 2.
  if (!root_.search(key, node_) && node_ == root_.count() && !empty()) --node_;
  FynBTreePage* page;
  if (VykMsg* cause = soundNode(page)) return cause;
  if (!page->search(key, entry_) && entry_ == page->count() && entry_ > 0) --entry_;
  leaf = unpackLeaf(page->value(entry_));
  return nullptr;
}

VykMsg* FynBTreeNodes::first(FynBTreeLeafRef& leaf) {
  node_ = entry_ = 0;
  return current(leaf);
}

VykMsg* FynBTreeNodes::last(FynBTreeLeafRef& leaf) {
  // An empty root gives 0 here instead of wrapping round, and node then answers that the tree is
  // empty.
  node_ = std::max(root_.count(), 1u) - 1;
  FynBTreePage* page;
  if (VykMsg* cause = node(node_, page)) return cause;
  entry_ = std::max(page->count(), 1u) - 1;
  return current(leaf);
}

VykMsg* FynBTreeNodes::next(FynBTreeLeafRef& leaf) {
  FynBTreePage* page;
  if (VykMsg* cause = node(node_, page)) return cause;
  if (entry_ + 1 < page->count()) {
    ++entry_;
  } else if (node_ + 1 < root_.count()) {
    ++node_;
    entry_ = 0;
  } else {
    return VykError(ISS_BTREENODE_EOT);
  }
  return current(leaf);
}

VykMsg* FynBTreeNodes::prev(FynBTreeLeafRef& leaf) {
  if (entry_ > 0) {
    --entry_;
  } else if (node_ > 0) {
    FynBTreePage* page;
    // Fetched before node_ changes, so a failed read leaves the position as it was.
    if (VykMsg* cause = node(node_ - 1, page)) return cause;
    --node_;
    entry_ = std::max(page->count(), 1u) - 1;
  } else {
    return VykError(empty() ? ISS_BTREENODE_EMPTY : ISS_BTREENODE_BOT);
  }
  return current(leaf);
}

VykMsg* FynBTreeNodes::current(FynBTreeLeafRef& leaf) {
  FynBTreePage* page;
  if (VykMsg* cause = node(node_, page)) return cause;
  leaf = unpackLeaf(page->value(entry_));
  return nullptr;
}

std::string_view FynBTreeNodes::lastKeyHere() {
  FynBTreePage* page;
  // The result points into the page or the root, so it must be used or copied before either
  // changes.
  const std::string_view key = soundNode(page) ? root_.key(node_) : page->key(entry_);
  return key == lastKey() ? std::string_view() : key;
}

VykMsg* FynBTreeNodes::pairsIn(std::uint32_t i, std::uint32_t& pairs) {
  if (pairs_[i] == 0) {
    FynBTreePage* page;
    if (VykMsg* cause = node(i, page)) return cause;
    for (std::uint32_t j = 0; j < page->count(); ++j) pairs_[i] += unpackLeaf(page->value(j)).count;
  }
  pairs = pairs_[i];
  return nullptr;
}

VykMsg* FynBTreeNodes::pairsBefore(std::uint32_t& pairs) {
  pairs = 0;
  // Whole nodes count by their sums, the current one by its entries before entry_. With 100 pairs
  // in node 0, and leaves of 30 and 25 before entry 2 of node 1, the answer is 155.
  for (std::uint32_t i = 0; i < node_; ++i) {
    std::uint32_t more;
    if (VykMsg* cause = pairsIn(i, more)) return cause;
    pairs += more;
  }
  FynBTreePage* page;
  if (VykMsg* cause = node(node_, page)) return cause;
  for (std::uint32_t j = 0; j < entry_; ++j) pairs += unpackLeaf(page->value(j)).count;
  return nullptr;
}

VykMsg* FynBTreeNodes::seek(std::uint32_t& pair, FynBTreeLeafRef& leaf) {
  // Each node passed takes its pairs off the number: with sums 100, 80 and 50, pair 130 becomes 30
  // and stops at node 1. The last node is not added up, so a number beyond the end arrives there
  // with what remains.
  for (node_ = entry_ = 0; node_ + 1 < root_.count(); ++node_) {
    std::uint32_t pairs;
    if (VykMsg* cause = pairsIn(node_, pairs)) return cause;
    if (pair < pairs) break;
    pair -= pairs;
  }
  return current(leaf);
}

bool FynBTreeNodes::takes(std::string_view key) const {
  return FynBTreePage::takes(nodeSize_, key.size(), leafSize);
}

VykMsg* FynBTreeNodes::insert(std::string_view newKey, const FynBTreeLeafRef& leaf) {
  const std::string key(newKey);  // the page in which it lies may leave the cache
  const auto stored = pack(leaf);
  const auto newNode = [&](std::uint32_t i) {
    FynBTreePage page(nodeSize_);
    if (!page.insert(0, key, view(stored))) return VykError(ISS_BLOCK_FULL);
    entry_ = 0;
    ++leaves_;
    return addNode(i, std::move(page));
  };
  if (empty()) return newNode(0);
  // This comes before find, because joining renumbers the nodes and leaves node_ past the end of
  // the old root.
  if (VykMsg* cause = growNodes()) return cause;

  FynBTreeLeafRef found;
  FynBTreePage* page;
  if (VykMsg* cause = find(key, found)) return cause;
  if (VykMsg* cause = changeNode(page)) return cause;
  // Searched again, since find steps back from the end: behind three entries it leaves entry_ at
  // 2, but the place to insert is 3.
  if (page->search(key, entry_)) return VykError(ISS_NO_DUPS);
  // A key behind all entries of its node is greater than the whole tree, as find would otherwise
  // have chosen a later node.
  const bool isLast = entry_ == page->count();
  if (page->insert(entry_, key, view(stored))) {
    ++leaves_;
    return isLast ? renameNode(key) : nullptr;
  }
  if (isLast) return newNode(node_ + 1);

  // split works on copies, so the node keeps its entries when no parts come back.
  std::vector<FynBTreePage> parts = page->split(entry_, key, view(stored));
  if (parts.empty()) return VykError(ISS_BLOCK_FULL);
  ++leaves_;
  *page = std::move(parts[0]);
  // The first part stays in this node and ends at a lower key. The root learns it before addNode,
  // whose call to the cache may drop the page.
  if (VykMsg* cause = renameNode(page->lastKey())) return cause;
  for (std::size_t i = 1; i < parts.size(); ++i) {
    if (VykMsg* cause = addNode(node_ + 1, std::move(parts[i]))) return cause;
  }
  // node_ is at the last part now and entry_ still counts in the undivided node; find sets both to
  // the new entry.
  return find(key, found);
}

VykMsg* FynBTreeNodes::replace(std::string_view key, const FynBTreeLeafRef& leaf) {
  FynBTreePage* page;
  if (VykMsg* cause = changeNode(page)) return cause;
  if (page->replace(entry_, key, view(pack(leaf)))) {
    return entry_ + 1 == page->count() ? renameNode(key) : nullptr;
  }
  // The node has no room for the longer key, so the entry goes out and comes in anew, which may
  // split the node.
  if (VykMsg* cause = remove()) return cause;
  return insert(key, leaf);
}

VykMsg* FynBTreeNodes::remove() {
  FynBTreePage* page;
  if (VykMsg* cause = changeNode(page)) return cause;
  page->remove(entry_);
  --leaves_;
  if (page->count() == 0) {
    // Read after changeNode, which may have moved the node, and before its root entry is gone.
    const FynPageId place = unpackPage(root_.value(node_));
    root_.remove(node_);
    pairs_.erase(pairs_.begin() + node_);
    entry_ = 0;
    if (VykMsg* cause = cache_.remove(place)) return cause;
  } else if (entry_ == page->count()) {
    if (VykMsg* cause = renameNode(page->lastKey())) return cause;
    // The next entry is the first of the following node. After a removal further forward, entry_
    // already names it.
    ++node_;
    entry_ = 0;
  }
  if (node_ < root_.count() || empty()) return nullptr;
  FynBTreeLeafRef leaf;
  return last(leaf);
}

VykMsg* FynBTreeNodes::renameNode(std::string_view lastKey) {
  if (lastKey == root_.key(node_)) return nullptr;
  // The value is read anew in each round, because growRoot gives the root another image.
  while (!root_.replace(node_, lastKey, root_.value(node_))) {
    if (VykMsg* cause = growRoot()) return cause;
  }
  return nullptr;
}

VykMsg* FynBTreeNodes::addNode(std::uint32_t i, FynBTreePage&& page) {
  // Copied, because the page moves into the cache before the root gets its key.
  const std::string lastKey(page.lastKey());
  FynPageId place;
  if (VykMsg* cause = cache_.add(std::move(page), place)) return cause;
  pairs_.insert(pairs_.begin() + i, 0);
  while (!root_.insert(i, lastKey, view(pack(place)))) {
    if (VykMsg* cause = growRoot()) return cause;
  }
  node_ = i;
  return nullptr;
}

// Ends the loops in renameNode and addNode, which try again after each growth: a root that can't
// get larger gives a message instead.
VykMsg* FynBTreeNodes::growRoot() {
  const std::uint32_t twice = 2 * root_.size();
  const std::uint32_t size = twice < FynBTreePage::maxSize ? twice : maxPageSize;
  if (size > root_.size() && root_.resize(size)) return nullptr;
  return VykError(ISS_BTREENODE_FULL, name_, root_.size(), nodeSize_);
}

VykMsg* FynBTreeNodes::growNodes() {
  constexpr std::uint32_t enough = 1024;  // for a longer key and two new ones
  std::uint32_t size = 0;
  if (root_.size() < maxPageSize || root_.freeSpace() >= enough) return nullptr;
  // A failure is not passed on: the nodes keep their size, and insert goes on with the room that
  // is left.
  if (pageManager_.pageSetSize(2 * nodeSize_, size)) return nullptr;
  size = std::min(size, maxPageSize);
  if (size <= nodeSize_) return nullptr;

  FynBTreePage root(root_.size()), joined(size);
  const auto store = [&]() -> VykMsg* {
    const std::string lastKey(joined.lastKey());
    FynPageId place;
    if (VykMsg* cause = cache_.add(std::exchange(joined, FynBTreePage(size)), place)) return cause;
    root.insert(root.count(), lastKey, view(pack(place)));
    return nullptr;
  };
  for (node_ = 0; node_ < root_.count(); ++node_) {
    FynBTreePage* page;
    if (VykMsg* cause = soundNode(page)) return cause;
    for (std::uint32_t j = 0; j < page->count(); ++j) {
      // A refused entry means that the joined page is full; it is stored, and the entry begins the
      // next one.
      if (joined.insert(joined.count(), page->key(j), page->value(j))) continue;
      if (VykMsg* cause = store()) return cause;
      joined.insert(0, page->key(j), page->value(j));
    }
    if (VykMsg* cause = cache_.remove(unpackPage(root_.value(node_)))) return cause;
  }
  if (VykMsg* cause = store()) return cause;
  root_ = std::move(root);
  // Set after the loop, since node asks the cache for images of nodeSize_ bytes while the old
  // nodes are read.
  nodeSize_ = size;
  pairs_.assign(root_.count(), 0);
  return nullptr;
}

VykMsg* FynBTreeNodes::spaceStats(FynBTreeSpace& root, FynBTreeSpace& nodes) {
  root_.spaceStats(root);
  for (std::uint32_t i = 0; i < root_.count(); ++i) {
    FynBTreePage* page;
    if (VykMsg* cause = node(i, page)) return cause;
    page->spaceStats(nodes);
  }
  return nullptr;
}

VykMsg* FynBTreeNodes::verifyKey(std::string_view firstKey, std::string_view lastKey) {
  FynBTreePage* page;
  if (VykMsg* cause = node(node_, page)) return cause;
  // The entry before is looked for in the same node, so at entry 0 firstKey is not compared.
  if (lastKey == page->key(entry_) && (entry_ == 0 || firstKey > page->key(entry_ - 1))) return nullptr;
  return VykError(ISS_VERIFY_LEAF_NODES, node_, entry_, name_);
}

VykMsg* FynBTreeNodes::verify(bool keysAsText) {
  std::uint32_t wrong = 0;
  for (std::uint32_t i = 0; i < root_.count(); ++i) {
    FynBTreePage* page;
    // Not soundNode, so that a node with keys out of order is still fetched and reported.
    if (VykMsg* cause = node(i, page)) return cause;
    if (page->lastKey() != root_.key(i)) {
      ++wrong;
      VykReportWarning(VykError(ISS_VERIFY_ROOT_NODES_MSG, i, root_.keyText(i, keysAsText),
                                page->keyText(page->count() - 1, keysAsText), name_));
    }
    if (VykMsg* disorder = page->verify(keysAsText)) VykReportWarning(disorder);
  }
  return wrong ? VykError(ISS_VERIFY_ROOT_NODES, wrong) : nullptr;
}

bool FynBTreeNodes::dump(std::uint32_t number, bool keysAsText) {
  if (number == 0) {
    VykReportInfo(VykError(ISS_BTNODES_ROOT_DUMP, name_));
    root_.dump(keysAsText);
    return true;
  }
  FynBTreePage* page;
  if (number > root_.count() || node(number - 1, page)) return false;
  VykReportInfo(VykError(ISS_BTNODES_NODE_DUMP, number));
  page->dump(keysAsText);
  return true;
}

VykString FynBTreeNodes::header() const {
  return VykResultMessage(VykError(ISS_BTNODES_HEADER, majorVersion, minorVersion, leaves_, longestKey_,
                                   longestValue_, qoPageIdText(rootPage_), root_.size(), nodeSize_),
                          "% ", "\n- ", "\n");
}
