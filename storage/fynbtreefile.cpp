/*
 * Keeps sorted key-value pairs in leaf pages, found through the index in nodes_ and fetched
 * through cache_. The current pair is leaf_ plus cursor_, and nodes_ holds a matching position of
 * its own, on which updateIndex, removeCurrent and tell depend. A null leaf_ with cursor_ 0 stands
 * for the first pair, not fetched yet; a negative cursor_ means no position. Modifications run
 * inside change, which marks the file broken if they fail in a write transaction; from then on
 * save refuses until load has read the committed state again.
 */
#include "storage/fynbtreefile.h"

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "resources/iss.h"

namespace {

constexpr std::uint32_t majorVersion = 3;
constexpr std::uint32_t minorVersion = 0;
// Six numbers of 4 bytes, in the order that readState and writeState share.
constexpr std::size_t stateSize = 24;
constexpr std::size_t defaultMemory = std::size_t{16} << 20;

// The size of a page set's pages, where they can hold more than was asked for.
std::uint16_t wholePage(const FynPageManager& pageManager, std::uint16_t size) {
  // If the page set can't tell its size, the size asked for stands. The upper bound comes before
  // the cast to 16 bits.
  std::uint32_t pageSize = 0;
  if (pageManager.pageSetSize(size, pageSize)) return size;
  return static_cast<std::uint16_t>(std::min(pageSize, FynBTreeNodes::maxPageSize));
}

}  // namespace

// broken_ is set before the work and restored after success, so it also stays set when the work is
// left by an exception. Calls may nest, as when replace ends in insert: the inner one finds
// broken_ true and puts true back, and the outer one restores the first value.
template <typename Work>
VykMsg* FynBTreeFile::change(Work work) {
  // Outside a write transaction a change fails before it begins.
  const bool before = std::exchange(broken_, broken_ || pageManager_.transactionMode() == fynWrite);
  VykMsg* failure = work();
  if (failure) {
    leave();
  } else {
    broken_ = before;
  }
  return failure;
}

FynBTreeFile::FynBTreeFile(const VykString& name, FynPageManager* pageManager, std::uint16_t keySize,
                           std::uint16_t valueSize, std::uint16_t blockSize, std::uint16_t nodeSize,
                           std::int32_t memory)
    : name_(name),
      pageManager_(*pageManager),
      cache_(pageManager_),
      nodes_(name, pageManager_, cache_),
      keySize_(keySize),
      valueSize_(valueSize),
      blockSize_(wholePage(pageManager_, blockSize)) {
  // The state record is written at once, so that a later load finds it even if no pair is ever
  // inserted.
  ctError(change([&] {
    VykMsg* failure = nodes_.create(keySize, wholePage(pageManager_, nodeSize));
    return failure ? failure : writeState();
  }));
  limitMemory(memory);
}

FynBTreeFile::FynBTreeFile(const VykString& name, FynPageManager* pageManager, std::int32_t memory)
    : name_(name), pageManager_(*pageManager), cache_(pageManager_), nodes_(name, pageManager_, cache_) {
  ctError(load());
  limitMemory(memory);
}

// Zero asks for the default of 16 MiB; a negative value counts as 0 and is raised to the least
// amount, with a report. For a root of 4096 bytes, leaves of 8192 and smaller nodes, that is 4096
// + 8 * 8192 = 69632. The root lies outside the cache, so its share is taken off before the rest
// becomes the limit.
void FynBTreeFile::limitMemory(std::int32_t memory) {
  if (ctError()) return;
  const std::size_t least =
      nodes_.rootSize() + FynBTreeCache::heldPages * std::max<std::size_t>(blockSize_, nodes_.nodeSize());
  std::size_t bytes = memory ? static_cast<std::size_t>(std::max(memory, 0)) : defaultMemory;
  if (bytes < least) {
    VykReportTrouble(VykError(ISS_NOT_ENOUGH_USRMEM, memory, least, name_));
    bytes = least;
  }
  cache_.limit(bytes - nodes_.rootSize(), std::max<std::uint32_t>(blockSize_, nodes_.nodeSize()));
}

VykMsg* FynBTreeFile::load() {
  cache_.clear();
  leaf_ = {};
  cursor_ = 0;
  // Stays set if a step below fails, so that a half-loaded file can't be saved.
  broken_ = true;
  if (VykMsg* cause = readState()) return VykError(cause, ISS_DICT_STATUS_READ_FAILURE, name_);
  VykMsg* cause = nodes_.load();
  // An index without entries and a key count of zero must go together; either one alone means that
  // the record and the index disagree.
  if (cause || nodes_.empty() != (numKeys_ == 0)) return VykError(cause, ISS_DICT_INIT_FAILURE, name_);
  broken_ = false;
  return nullptr;
}

VykMsg* FynBTreeFile::readState() {
  unsigned char record[stateSize];
  std::uint32_t length = stateSize;
  // The record's key includes the name's terminating zero, here as in writeState.
  if (VykMsg* cause = pageManager_.getKey({name_.c_str(), name_.length() + 1}, record, length)) return cause;
  FynPackedBuffer buffer(record, length);
  std::uint32_t major = 0, minor = 0, keySize = 0, valueSize = 0, blockSize = 0;
  for (std::uint32_t* number : {&major, &minor, &numKeys_, &keySize, &valueSize, &blockSize}) {
    qoPackGetU32(buffer, *number);
  }
  // The version is judged before the sizes, so a file of another version is reported as such and
  // not as unreadable.
  if (major != majorVersion || minor != minorVersion) {
    return VykError(ISS_DICT_VERSION_MISMATCH, name_, major, majorVersion, minor, minorVersion);
  }
  // The sizes are checked before they are cut to 16 bits below, and a leaf must be able to hold at
  // least a pair with empty key and value.
  if (!buffer.ok() || std::max({keySize, valueSize, blockSize}) > FynBTreePage::maxSize ||
      !FynBTreePage::takes(blockSize, 0, 0)) {
    return VykError(ISS_DICT_STATUS_READ_FAILURE, name_);
  }
  keySize_ = static_cast<std::uint16_t>(keySize);
  valueSize_ = static_cast<std::uint16_t>(valueSize);
  blockSize_ = static_cast<std::uint16_t>(blockSize);
  savedKeys_ = numKeys_;
  return nullptr;
}

VykMsg* FynBTreeFile::writeState() {
  unsigned char record[stateSize];
  FynPackedBuffer buffer(record);
  for (const std::uint32_t number : {majorVersion, minorVersion, numKeys_, std::uint32_t{keySize_},
                                     std::uint32_t{valueSize_}, std::uint32_t{blockSize_}}) {
    qoPackPutU32(buffer, number);
  }
  if (VykMsg* cause = pageManager_.setKey({name_.c_str(), name_.length() + 1}, record, stateSize)) {
    return VykError(cause, ISS_DICT_STATUS_WRITE_FAILURE, name_);
  }
  // Noted after the write succeeded, so that save tries again if it did not.
  savedKeys_ = numKeys_;
  return nullptr;
}

VykMsg* FynBTreeFile::start(FynMode mode, bool reload) {
  if (reload) {
    if (VykMsg* cause = load()) return cause;
  }
  // A failed reload returns before this, and the mode stays what it was.
  transactionMode_ = mode;
  return nullptr;
}

VykMsg* FynBTreeFile::commit() {
  if (transactionMode_ != fynRead) {
    // On failure the mode is kept, so a following abort still reloads the file.
    if (VykMsg* cause = save()) return cause;
  }
  transactionMode_ = fynNoMode;
  return nullptr;
}

VykMsg* FynBTreeFile::abort() {
  const bool reading = transactionMode_ == fynRead;
  transactionMode_ = fynNoMode;
  // A reading transaction has nothing to undo and keeps its cached pages; after others load drops
  // them, changed or not.
  return reading ? nullptr : load();
}

VykMsg* FynBTreeFile::save() {
  // Must be asked before change, which sets broken_ itself during a write transaction.
  if (broken_) return VykError(ISS_DICT_SAVE_FAILURE, name_);
  VykMsg* failure = change([&] {
    VykMsg* cause = cache_.save();
    if (!cause) cause = nodes_.save();
    // Of the numbers in the record only the key count changes after creation, so an equal count
    // makes the write needless.
    return !cause && numKeys_ != savedKeys_ ? writeState() : cause;
  });
  return failure ? VykError(failure, ISS_DICT_SAVE_FAILURE, name_) : nullptr;
}

// Without a position, or in an empty file, the answer is a null page and no error, so callers must
// check both.
VykMsg* FynBTreeFile::leaf(FynBTreePage*& page) {
  page = nullptr;
  if (cursor_ < 0 || nodes_.empty()) return nullptr;
  if (!leaf_.isNull()) return cache_.get(leaf_, blockSize_, page);
  FynBTreeLeafRef first;
  if (VykMsg* cause = nodes_.first(first)) return cause;
  return moveTo(first, page);
}

void FynBTreeFile::leave() {
  leaf_ = {};
  cursor_ = -1;
}

// The position is given up first, so a leaf that fails its checks does not become current. nodes_
// must already stand on this leaf, for verifyKey compares the page's keys with the index there.
VykMsg* FynBTreeFile::moveTo(const FynBTreeLeafRef& leaf, FynBTreePage*& page) {
  leave();
  if (VykMsg* cause = cache_.get(leaf.page, blockSize_, page)) return cause;
  VykMsg* cause = nodes_.verifyKey(page->key(0), page->lastKey());
  if (cause || !page->isSorted() || page->count() != leaf.count) {
    return VykError(cause, ISS_DICT_PAGE_LOAD_FAILURE, qoPageIdText(leaf.page));
  }
  leaf_ = leaf.page;
  cursor_ = 0;
  return nullptr;
}

VykMsg* FynBTreeFile::moveTo(std::string_view key, FynBTreePage*& page) {
  if (!leaf_.isNull()) {
    if (VykMsg* cause = cache_.get(leaf_, blockSize_, page)) return cause;
    // The current leaf serves if the key lies between its first and last keys. With keys d to k, f
    // stays here; m stays only if k is the last key of the whole file, since otherwise the index
    // must decide. The cursor is left to the callers, which search the page next.
    if (page->count() > 0 && key >= page->key(0) &&
        (key <= page->lastKey() || page->lastKey() == nodes_.lastKey())) {
      return nullptr;
    }
  }
  leave();
  FynBTreeLeafRef leaf;
  if (VykMsg* cause = nodes_.find(key, leaf)) return cause;
  return moveTo(leaf, page);
}

// These codes mean that there is no pair to give, as opposed to a failure to read one.
bool FynBTreeFile::isAbsence(const VykMsg* answer) {
  const std::int32_t code = VykResultCode(answer);
  return code == ISS_NO_SUCH_KEY || code == ISS_BTREENODE_EMPTY || code == ISS_DICT_EMPTY ||
         code == ISS_BTREENODE_EOT || code == ISS_DICT_NO_CURRENT;
}

VykMsg* FynBTreeFile::find(std::string_view key, std::string_view& value) {
  FynBTreePage* page;
  if (VykMsg* cause = moveTo(key, page)) return cause;
  std::uint32_t i;
  const bool found = page->search(key, i);
  // Set even on a miss, to the slot where the key would be inserted. The value handed out is a
  // view into the cached page and lasts no longer than that page stays unchanged in memory.
  cursor_ = static_cast<std::int32_t>(i);
  if (!found) return VykError(ISS_NO_SUCH_KEY);
  value = page->value(i);
  return nullptr;
}

// whence 0 counts from the first pair, 1 from the current one and 2 back from the end, where
// offset 1 is the last pair and 0 the place behind it. A negative offset is allowed for 1 alone.
// Past either end the cursor stops at that end, and the index's message is still returned.
VykMsg* FynBTreeFile::seek(std::int32_t offset, std::uint32_t whence) {
  if (numKeys_ == 0) return VykError(ISS_DICT_EMPTY);
  if (whence > 2 || (whence != 1 && offset < 0)) return VykError(ISS_DICT_INVALID_SEEK, offset, whence);

  FynBTreePage* page;
  // 64 bits, so that adding the cursor to an extreme offset can't overflow.
  std::int64_t place = offset;  // of the pair, as seen from a leaf nearby
  if (whence == 1) {
    if (VykMsg* cause = leaf(page)) return cause;
    if (!page) return VykError(ISS_DICT_NO_CURRENT, name_);
    place += cursor_;
  }
  leave();
  FynBTreeLeafRef leaf;
  VykMsg* end = nullptr;
  if (whence == 0) {
    // Goes in as a position in the whole file and comes back as one within the leaf found.
    auto pair = static_cast<std::uint32_t>(offset);
    end = nodes_.seek(pair, leaf);
    place = pair;
  } else if (whence == 1) {
    end = nodes_.current(leaf);
  } else {
    end = nodes_.last(leaf);
    place = std::int64_t{leaf.count} - offset;
  }

  // From pair 2 of a leaf, offset -5 gives place -3; if the leaf before has 10 pairs, that becomes
  // its pair 7.
  while (!end && place < 0) {
    end = nodes_.prev(leaf);
    if (!end) place += leaf.count;
  }
  // Here place equals the last leaf's count, which the loop below would take for running off the
  // end.
  const bool behindLast = whence == 2 && offset == 0;
  while (!end && place >= leaf.count && !behindLast) {
    // next overwrites leaf, so the count to subtract is kept: place 13 in a leaf of 10 pairs is
    // place 3 in the next one.
    const std::uint16_t passed = leaf.count;
    end = nodes_.next(leaf);
    if (!end) place -= passed;
  }
  const std::int32_t code = VykResultCode(end);
  if (end && code != ISS_BTREENODE_EOT && code != ISS_BTREENODE_BOT) {
    return VykError(end, ISS_DICT_BTREE_GET_FAILURE);
  }
  if (VykMsg* cause = moveTo(leaf, page)) return cause;
  // Clamping covers a walk that ran out of leaves, such as place -4 at the first leaf, which
  // becomes 0. The count itself is allowed and means behind the last pair.
  cursor_ = static_cast<std::int32_t>(std::clamp<std::int64_t>(place, 0, page->count()));
  return end;
}

VykMsg* FynBTreeFile::tell(std::uint32_t& position) {
  position = 0;
  if (numKeys_ == 0) return VykError(ISS_DICT_EMPTY);
  FynBTreePage* page;
  if (VykMsg* cause = leaf(page)) return cause;
  if (!page) return VykError(ISS_DICT_NO_CURRENT, name_);
  const auto cursor = static_cast<std::uint32_t>(cursor_);
  // The cursor may stand behind the last pair, after next or seek reached the end.
  if (cursor >= page->count()) return VykError(ISS_DICT_EOD);
  if (VykMsg* cause = nodes_.pairsBefore(position)) return VykError(cause, ISS_DICT_BTREE_GET_FAILURE);
  position += cursor;
  return nullptr;
}

VykMsg* FynBTreeFile::current(std::string_view& key, std::string_view& value) {
  if (numKeys_ == 0) return VykError(ISS_DICT_EMPTY);
  FynBTreePage* page;
  if (VykMsg* cause = leaf(page)) return cause;
  return pairOf(page, key, value);
}

VykMsg* FynBTreeFile::pairOf(const FynBTreePage* page, std::string_view& key, std::string_view& value) const {
  // A cursor of -1 becomes the largest unsigned number here and fails the same range check.
  const auto cursor = static_cast<std::uint32_t>(cursor_);
  if (!page || cursor >= page->count()) return VykError(ISS_DICT_NO_CURRENT, name_);
  key = page->key(cursor);
  value = page->value(cursor);
  return nullptr;
}

VykMsg* FynBTreeFile::next(std::string_view& key, std::string_view& value) {
  if (numKeys_ == 0) return VykError(ISS_DICT_EMPTY);
  FynBTreePage* page;
  if (VykMsg* cause = leaf(page)) return cause;
  if (!page) return VykError(ISS_DICT_NO_CURRENT, name_);
  const auto count = static_cast<std::int32_t>(page->count());
  if (cursor_ + 1 < count) {
    ++cursor_;
  } else {
    // nodes_.next may report the end. The position then returns to this leaf, behind its last
    // pair, so that tell answers with the end of data; after other errors there is no position.
    const FynPageId here = leaf_;
    leave();
    FynBTreeLeafRef leaf;
    if (VykMsg* end = nodes_.next(leaf)) {
      if (end->errorCode() != ISS_BTREENODE_EOT) return end;
      leaf_ = here;
      cursor_ = count;
      return end;
    }
    if (VykMsg* cause = moveTo(leaf, page)) return cause;
  }
  return pairOf(page, key, value);
}

// A pair must respect the declared sizes, fit into an empty leaf, and have a key that the index
// can hold too. Checking this first lets insert and replace refuse a pair before they touch a
// page.
bool FynBTreeFile::takes(std::string_view key, std::string_view value) const {
  return key.size() <= keySize_ && value.size() <= valueSize_ &&
         FynBTreePage::takes(blockSize_, key.size(), value.size()) && nodes_.takes(key);
}

VykMsg* FynBTreeFile::insert(std::string_view key, std::string_view value) {
  if (!takes(key, value)) return VykError(ISS_BLOCK_FULL);
  if (nodes_.empty()) return change([&] { return startLeaf(key, value); });
  FynBTreePage* page;
  if (VykMsg* cause = moveTo(key, page)) return cause;
  std::uint32_t i;
  const bool found = page->search(key, i);
  cursor_ = static_cast<std::int32_t>(i);
  if (found) return VykError(ISS_NO_DUPS);
  return change([&] {
    if (page->hasRoom(key, value)) return insertIntoLeaf(key, value);
    // A key behind the leaf's last pair starts a leaf of its own, so keys that arrive in ascending
    // order leave full leaves behind instead of split ones.
    return i == page->count() ? startLeaf(key, value) : splitLeaf(key, value);
  });
}

VykMsg* FynBTreeFile::insertIntoLeaf(std::string_view key, std::string_view value) {
  FynBTreePage* page;
  if (VykMsg* cause = cache_.change(leaf_, blockSize_, page)) return cause;
  page->insert(static_cast<std::uint32_t>(cursor_), key, value);
  ++numKeys_;
  // Needed after every insertion: the count has grown, the last key may be new, and cache_.change
  // may have moved the leaf.
  return updateIndex(*page);
}

VykMsg* FynBTreeFile::startLeaf(std::string_view key, std::string_view value) {
  FynBTreePage page(blockSize_);
  page.insert(0, key, value);
  if (VykMsg* cause = cache_.add(std::move(page), leaf_)) return cause;
  cursor_ = 0;
  ++numKeys_;
  // The only key of the leaf is also its last, under which the index files it.
  return insertIndex(key, {leaf_, 1});
}

VykMsg* FynBTreeFile::splitLeaf(std::string_view key, std::string_view value) {
  FynBTreePage* page;
  if (VykMsg* cause = cache_.change(leaf_, blockSize_, page)) return cause;
  std::vector<FynBTreePage> parts = page->split(static_cast<std::uint32_t>(cursor_), key, value);
  *page = std::move(parts[0]);
  ++numKeys_;
  // The old entry must first shrink to the first part's last key; the entries of the other parts
  // then follow it.
  if (VykMsg* cause = updateIndex(*page)) return cause;
  for (std::size_t i = 1; i < parts.size(); ++i) {
    // Copied, because the page that the view points into is moved to the cache before the index
    // gets the key.
    const std::string lastKey(parts[i].lastKey());
    FynBTreeLeafRef leaf;
    leaf.count = static_cast<std::uint16_t>(parts[i].count());
    if (VykMsg* cause = cache_.add(std::move(parts[i]), leaf.page)) return cause;
    if (VykMsg* cause = insertIndex(lastKey, leaf)) return cause;
    leaf_ = leaf.page;
  }
  // The new pair may have landed in any of the parts, so the cursor is placed by a fresh search.
  return find(key, value);
}

VykMsg* FynBTreeFile::insertIndex(std::string_view key, const FynBTreeLeafRef& leaf) {
  VykMsg* cause = nodes_.insert(key, leaf);
  return cause ? VykError(cause, ISS_DICT_BTNODES_INSERT, name_) : nullptr;
}

VykMsg* FynBTreeFile::updateIndex(const FynBTreePage& page) {
  return nodes_.replace(page.lastKey(), {leaf_, static_cast<std::uint16_t>(page.count())});
}

VykMsg* FynBTreeFile::replace(std::string_view key, std::string_view value) {
  if (!takes(key, value)) return VykError(ISS_BLOCK_FULL);
  if (nodes_.empty()) return insert(key, value);
  FynBTreePage* page;
  if (VykMsg* cause = moveTo(key, page)) return cause;
  std::uint32_t i;
  // An absent key is inserted, so replace also serves to store a pair whether or not it exists.
  if (!page->search(key, i)) return insert(key, value);
  cursor_ = static_cast<std::int32_t>(i);

  return change([&]() -> VykMsg* {
    const FynPageId before = leaf_;
    if (VykMsg* cause = cache_.change(leaf_, blockSize_, page)) return cause;
    // The key and the count stay the same, so the index needs an update only if the leaf moved. If
    // the new value does not fit, the pair is removed and inserted again, which may split the
    // leaf.
    if (page->replace(i, key, value)) return leaf_ == before ? nullptr : updateIndex(*page);
    const std::string ownKey(key), ownValue(value);  // the arguments may be views into the page
    if (VykMsg* cause = removeCurrent()) return cause;
    return insert(ownKey, ownValue);
  });
}

VykMsg* FynBTreeFile::remove(std::string_view key) {
  FynBTreePage* page;
  if (VykMsg* cause = moveTo(key, page)) return cause;
  std::uint32_t i;
  const bool found = page->search(key, i);
  cursor_ = static_cast<std::int32_t>(i);
  return found ? change([&] { return removeCurrent(); }) : VykError(ISS_NO_SUCH_KEY);
}

VykMsg* FynBTreeFile::removeCurrent() {
  FynBTreePage* page;
  if (VykMsg* cause = cache_.change(leaf_, blockSize_, page)) return cause;
  page->remove(static_cast<std::uint32_t>(cursor_));
  --numKeys_;
  if (page->count() > 0) {
    // The cursor now stands on the successor, or on the new last pair if the last was removed: of
    // 5 pairs, removing number 4 leaves 4 and sets the cursor to 3.
    cursor_ = std::min(cursor_, static_cast<std::int32_t>(page->count()) - 1);
    return updateIndex(*page);
  }
  // An empty leaf is not kept. Its place in the file and its index entry go, and the position
  // moves to the leaf that the index then stands on.
  if (VykMsg* cause = cache_.remove(leaf_)) return cause;
  if (VykMsg* cause = nodes_.remove()) return VykError(cause, ISS_DICT_BTNODES_REMOVE, name_);
  leave();
  if (nodes_.empty()) return nullptr;
  FynBTreeLeafRef successor;
  if (VykMsg* cause = nodes_.current(successor)) return cause;
  return moveTo(successor, page);
}

// Walks this file from its start, which moves its position. Pairs arrive at the destination in key
// order, and the first refusal, such as a duplicate key there, ends the copy with the pairs before
// it inserted.
VykMsg* FynBTreeFile::copyInto(FynBTreeFile& destination) {
  if (numKeys_ == 0) return nullptr;
  std::string_view key, value;
  VykMsg* end = seek(0, 0);
  if (!end) end = current(key, value);
  for (; !end; end = next(key, value)) {
    if (VykMsg* cause = destination.insert(key, value)) return cause;
  }
  return end->errorCode() == ISS_BTREENODE_EOT ? nullptr : end;
}

// Visits the leaves in key order with nodes_ standing on the visited one, as verifyKey in verify
// requires. An unreadable leaf is remembered as a failure but does not stop the walk. The position
// is kept as a pair number and sought again afterwards; without one, the file ends up behind its
// last pair.
template <typename Visit>
VykMsg* FynBTreeFile::forEachLeaf(Visit visit) {
  if (nodes_.empty()) return nullptr;
  std::uint32_t position;
  if (tell(position)) position = numKeys_;
  leave();
  FynBTreeLeafRef leaf;
  VykMsg *failure = nullptr, *end = nodes_.first(leaf);
  for (; !end; end = nodes_.next(leaf)) {
    FynBTreePage* page;
    if (VykMsg* cause = cache_.get(leaf.page, blockSize_, page)) {
      failure = cause;
    } else {
      visit(leaf, *page);
    }
  }
  if (end->errorCode() != ISS_BTREENODE_EOT) failure = end;
  static_cast<void>(seek(static_cast<std::int32_t>(position), 0));
  return failure;
}

VykMsg* FynBTreeFile::spaceStats(Space& space) {
  if (VykMsg* cause = nodes_.spaceStats(space[0], space[1])) return cause;
  // The index fills the first two entries, and the leaves add up in the third.
  return forEachLeaf([&](const FynBTreeLeafRef&, const FynBTreePage& page) { page.spaceStats(space[2]); });
}

// Carries on after a finding, so that one run can warn of several; a later finding replaces the
// code of an earlier one. Unless full is set, the order within a leaf is left unchecked.
VykMsg* FynBTreeFile::verify(bool full, bool keysAsText) {
  std::int32_t wrong = 0;
  if (VykMsg* cause = nodes_.verify(keysAsText)) {
    VykReportWarning(cause);
    wrong = ISS_BTFILE_ROOT_VERIFY_FAILED;
  }
  std::uint32_t pairs = 0, leaves = 0, unordered = 0;
  VykMsg* failure = forEachLeaf([&](const FynBTreeLeafRef& leaf, const FynBTreePage& page) {
    if (VykMsg* cause = nodes_.verifyKey(page.key(0), page.lastKey())) {
      VykReportWarning(cause);
      wrong = ISS_BTFILE_KEY_VERIFY_FAILED;
    }
    if (leaf.count != page.count()) wrong = ISS_BTFILE_KEY_VERIFY_FAILED;
    if (VykMsg* cause = full ? page.verify(keysAsText) : nullptr) {
      VykReportWarning(VykError(cause, ISS_BTFILE_OUTOF_ORDER, leaves, name_));
      wrong = ISS_BTFILE_OUTOF_ORDER;
      unordered = leaves;
    }
    pairs += page.count();
    ++leaves;
  });
  if (failure) return failure;
  // The total is compared last and counts only if nothing more specific was found.
  if (pairs != numKeys_ && wrong == 0) wrong = ISS_BTFILE_KEY_VERIFY_FAILED;
  if (wrong == ISS_BTFILE_OUTOF_ORDER) return VykError(wrong, unordered, name_);
  return wrong ? VykError(wrong, name_) : nullptr;
}

bool FynBTreeFile::dump(std::uint32_t level, std::uint32_t index, bool keysAsText) {
  // The index numbers its pages in one row, so level 0 with index 0 asks for page 0, and level 1
  // with index 3 for page 4.
  if (level < 2) return nodes_.dump(level + index, keysAsText);
  bool found = false;
  VykMsg* failure = forEachLeaf([&](const FynBTreeLeafRef&, const FynBTreePage& page) {
    // Counts down to the wanted leaf: index 2 passes 2 and 1 and matches at the third leaf. The
    // walk then goes on, and a leaf that can't be read makes the result false.
    if (index-- != 0) return;
    page.dump(keysAsText);
    found = true;
  });
  return !failure && found;
}

VykString FynBTreeFile::header() const {
  // No failure: the message is made only for its text.
  VykMsg* header =
      VykError(ISS_BTFILE_HEADER, majorVersion, minorVersion, numKeys_, keySize_, valueSize_, blockSize_);
  return VykResultMessage(header, "% ", "\n- ", "\n") + nodes_.header() + "\n";
}
