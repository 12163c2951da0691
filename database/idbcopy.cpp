// How the index of a database goes into a new one.
#include "database/idb.h"
#include "index/fynindexcopy.h"
#include "platform/fynhost.h"
#include "platform/qostream.h"

namespace {

constexpr std::uint32_t chunkBytes = 1024;

}  // namespace

// Nothing may be pending in the source, as the words are read from its stored index. Each later
// step runs only if the ones before it worked, so the copy is not committed after a failure.
bool iDB::copyIndex(iDB& copy) {
  if (indexer()) {
    handler().warning("An index can be copied when the changes of %s are committed.\n", name_);
    handler().internal(60, path_, copy.path_);
    return false;
  }
  FynVirtualBitStrings documents(&handler(), chunkBytes);
  bool isDone = liveDocuments(documents) && copy.startStructures(fynWrite, false);
  // A cause found here makes `isDone` false on the next line, so `setName` can't overwrite it.
  VykMsg* cause = isDone ? copyWords(copy, documents) : nullptr;
  isDone = isDone && !cause && locations().copyInto(copy.locations()) && copy.flushIndexer() &&
           copy.readyCommit() && copy.commit();
  // Outside of a write transaction this leaves the file as it is.
  if (isDone) cause = open_->main->setName(copy.path_ + FynSystemString(mainSuffixLine));
  VykReportTrouble(cause);
  // A failing `setName` lands here too, though the commit is done by then: the copy still counts
  // as failed.
  if (!isDone || cause) {
    // `createFor` has let no other one be there.
    if (copy.hasAccessFile()) VykFileRemove(copy.accessFile().c_str());
    handler().internal(60, path_, copy.path_);
    return false;
  }
  handler().warning(FynSystemString(copiedLine).view(), copy.path_, path_);
  return true;
}

VykMsg* iDB::copyWords(iDB& copy, const FynVirtualBitStrings& documents) {
  if (hasAccessFile()) {
    if (VykMsg* cause = qoReadFile(accessFile().c_str(), copy.open_->accessRights)) return cause;
  }
  // The indexer must be there before the next line dereferences it.
  if (!copy.makeIndexer()) return VykError(VYK_MEMORY);
  FynMemoryIndexer& indexer = *copy.open_->indexer;
  FynInterrupt interrupt = client_.interrupt();
  FynIndexCopy words(index(), copy.index(), languageSystem(), indexer);
  const bool leavesDead = FynSystemYes(leavesDeadLine);
  if (VykMsg* cause = words.copy(leavesDead ? &documents : nullptr, interrupt)) return cause;
  if (index().hasLengths()) return nullptr;
  // An index of earlier versions doesn't know how long documents are.
  for (std::int32_t docid = locations().first(); docid > 0; docid = locations().step(docid, 1)) {
    if (VykMsg* cause = indexer.recordIndexed(1, docid)) return cause;
  }
  return nullptr;
}

// Collects the ids and counts them. A `set` that fails ends the walk early, so the comparison with
// `numDocuments()` catches that as well: with documents 2 and 3, a failure at 3 leaves a count of
// 1 against 2, and the message names 2 as the last good id. An empty database passes with 0 on
// both sides.
bool iDB::liveDocuments(FynVirtualBitStrings& documents) {
  std::uint32_t count = 0;
  std::int32_t last = 0;
  for (std::int32_t docid = locations().first(); docid > 0; docid = locations().step(docid, 1)) {
    if (!documents.set(static_cast<std::uint32_t>(docid))) break;
    last = docid;
    ++count;
  }
  if (count == numDocuments()) return true;
  handler().internal(4601, last, name_);
  return false;
}
