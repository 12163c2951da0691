/*
 * Keeps numbered records in a B-tree and caches the lowest and highest number, so that a change
 * seldom has to seek them. The cache ties the methods together: insert and remove keep it up to
 * date, while open, abort and copyInto mark it unknown, and numbers() then reads it anew from the
 * tree. Without an open tree, reading and writing give false.
 */
#include "storage/fynrelativefile.h"

#include <algorithm>

#include "resources/iss.h"

FynRelativeFile::FynRelativeFile(FynErrorHandler* handler, FynPageManager* pageManager, const VykString& name,
                                 std::uint16_t recordSize, std::uint16_t blockSize, std::uint16_t nodeSize,
                                 std::int32_t memory)
    : FynFixedRecordCollection(handler, pageManager, name, recordSize),
      tree_(std::in_place, name, pageManager, std::uint16_t{sizeof(std::uint32_t)}, recordSize, blockSize,
            nodeSize, memory),
      memory_(memory) {
  created(check(tree_->ctError(), 2406, recordSize, name));
}

bool FynRelativeFile::open(FynMode) {
  // An open file, such as one just made, may hold changes that are about to be read.
  if (!close()) return false;
  tree_.emplace(name(), pageManager(), memory_);
  if (!check(tree_->ctError(), 2401, name())) {
    // Otherwise isOpen would say true for a tree that failed to open.
    tree_.reset();
    return false;
  }
  setRecordSize(tree_->valueSize());
  numbers_ = unknown;
  return true;
}

bool FynRelativeFile::close() {
  // A tree that fails to close is kept, so isOpen stays true; with no tree there is nothing to do,
  // and the result is true.
  if (tree_ && !check(tree_->close(), 2413, name())) return false;
  tree_.reset();
  return true;
}

bool FynRelativeFile::start(FynMode mode, bool reload) {
  if (!tree_ || !check(tree_->start(mode, reload), 4014, name())) return false;
  deletedFlags().reset();  // an abort may have left them, for want of memory
  if (mode == fynWrite) deletedFlags().emplace(errHandler(), tree_->blockSize());
  if (reload) numbers_ = unknown;
  // The highest number counts within one transaction. With records 1 to 5, removing 5 leaves last
  // 4 and highest 5; the next start brings highest down to 4.
  numbers_.highest = numbers_.last;
  if (mode == fynWrite) numbers();
  return true;
}

bool FynRelativeFile::commit() {
  if (!tree_ || !check(tree_->commit(), 2413, name())) return false;
  deletedFlags().reset();
  return true;
}

bool FynRelativeFile::abort() {
  deletedFlags().reset();
  // The cached numbers may reflect inserts and removals that are now undone.
  numbers_ = unknown;
  return tree_ && check(tree_->abort(), 4014, name());
}

bool FynRelativeFile::copyInto(FynCollection& other) {
  auto* target = dynamic_cast<FynRelativeFile*>(&other);
  if (!tree_ || !target || !target->tree_) return false;
  if (!check(tree_->copyInto(*target->tree_), 2413, target->name())) return false;
  target->numbers_ = unknown;
  return true;
}

bool FynRelativeFile::find(std::uint32_t n, std::string_view& record) {
  if (!tree_) return false;
  VykMsg* failure = tree_->find(qoPackedU32(n), record);
  const std::int32_t code = VykResultCode(failure);
  // A missing record is an ordinary answer: false, without a report.
  if (failure && code != ISS_NO_SUCH_KEY && code != ISS_BTREENODE_EMPTY) VykReportTrouble(failure);
  return !failure;
}

bool FynRelativeFile::get(std::uint32_t n, void* record, std::uint16_t& length) {
  std::string_view stored;
  // On entry length is the room in the buffer. A record of 10 bytes with room for 8 gives false,
  // with buffer and length untouched.
  if (!find(n, stored) || stored.size() > length) return false;
  std::copy(stored.begin(), stored.end(), static_cast<char*>(record));
  length = static_cast<std::uint16_t>(stored.size());
  return true;
}

bool FynRelativeFile::insert(std::uint32_t n, const void* record, std::uint16_t length) {
  if (!tree_) return false;
  Numbers& known = numbers();
  VykMsg* failure = tree_->insert(qoPackedU32(n), {static_cast<const char*>(record), length});
  if (VykResultCode(failure) == ISS_NO_DUPS) {
    errHandler()->internal(2405, n, name());
    return false;
  }
  if (failure) {
    VykReportTrouble(failure);
    return false;
  }
  const auto number = static_cast<std::int32_t>(n);
  // First is 0 for an empty file, so the new number replaces it: inserting 7 gives first 7 and
  // last 7, and then 3 gives first 3.
  if (number < known.first || known.first == 0) known.first = number;
  known.last = std::max(known.last, number);
  known.highest = std::max(known.highest, number);
  return true;
}

bool FynRelativeFile::put(std::uint32_t n, const void* record, std::uint16_t length) {
  return tree_ &&
         check(tree_->replace(qoPackedU32(n), {static_cast<const char*>(record), length}), 2411, n, name());
}

bool FynRelativeFile::remove(std::uint32_t n) {
  Numbers& known = numbers();
  if (!tree_ || !check(tree_->remove(qoPackedU32(n)), 2415, n, name())) return false;
  const auto number = static_cast<std::int32_t>(n);
  // Only the loss of an end needs a look into the tree: of 3, 7 and 9, removing 9 makes last 7,
  // while removing 7 leaves both ends alone.
  if (number == known.first) known.first = numberAt(0, 0);
  if (number == known.last) known.last = numberAt(1, 2);
  return true;
}

bool FynRelativeFile::removeFrom(std::uint32_t n) {
  std::string_view record;
  if (!find(n, record)) {
    errHandler()->internal(2412, name());
    return false;
  }
  std::int32_t last = 0;
  // Works down from the end, so a failure leaves no gap: of 2, 5 and 9, n = 5 takes 9, then 5, and
  // stops at 2.
  while ((last = numberAt(1, 2)) >= static_cast<std::int32_t>(n)) {
    if (!remove(static_cast<std::uint32_t>(last))) return false;
  }
  // A last of 0 means that the file is now empty, which is success; -1 is a failed read.
  return last >= 0;
}

bool FynRelativeFile::spaceStats(FynBTreeFile::Space& space) {
  if (!tree_) return false;
  VykMsg* failure = tree_->spaceStats(space);
  VykReportTrouble(failure);
  return !failure;
}

FynRelativeFile::Numbers& FynRelativeFile::numbers() {
  // A failed read leaves -1, so the next call tries again.
  if (tree_ && std::min(numbers_.first, numbers_.last) < 0) {
    numbers_.first = numberAt(0, 0);
    numbers_.last = numberAt(1, 2);
    numbers_.highest = std::max(numbers_.highest, numbers_.last);
  }
  return numbers_;
}

std::int32_t FynRelativeFile::numberAt(std::int32_t offset, std::uint32_t whence) {
  if (tree_->numKeys() == 0) return 0;
  std::string_view key, record;
  VykMsg* failure = tree_->seek(offset, whence);
  if (!failure) failure = tree_->current(key, record);
  std::uint32_t n = 0;
  if (!failure && qoUnpackU32(key, n)) return static_cast<std::int32_t>(n);
  VykReportTrouble(failure);
  return -1;
}
