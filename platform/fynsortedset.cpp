/*
 * Keeps items in the order of `compare` on a linked list, each only once, because adding first
 * looks for an equal item. Holders share the whole set, including its one walk position, so First
 * or Next called by one holder moves the walk for the others.
 */
#include "platform/fynsortedset.h"

#include "platform/fynerrorhandler.h"
#include "platform/vykerror.h"

struct FynSortedSet {
  FynLinkedListCore* items;
  FynItemCompare compare;
  FynItemRelease release;
  std::int32_t otherHolders = 0;
  Opaque place = {};
};

namespace {

void letGo(FynSortedSet* set, FynItemRelease release) {
  // The count leaves out one holder: after one AddRef it is 1, the first call lowers it to 0 and
  // returns, and the second ends the set.
  if (set->otherHolders-- > 0) return;
  qoLinkedListFreeWith(set->items, release);
  delete set;
}

}  // namespace

FynSortedSet* qoSortedSetCreate(FynItemCompare compare, FynItemRelease release, std::int32_t nodesPerBlock) {
  FynLinkedListCore* items = qoLinkedListCreate(nodesPerBlock);
  if (!items) {
    VykReportWarning(VykError(VYK_MEMORY));
    return nullptr;
  }
  return new FynSortedSet{.items = items, .compare = compare, .release = release};
}

void qoSortedSetAddRef(FynSortedSet* set) {
  ++set->otherHolders;
}
void qoSortedSetDestroy(FynSortedSet* set) {
  letGo(set, nullptr);
}
void qoSortedSetDestroyWith(FynSortedSet* set) {
  letGo(set, set->release);
}

void qoSortedSetClear(FynSortedSet* set) {
  qoLinkedListFreeNodes(set->items, set->release);
  // The place points to a node of the emptied list, so the walk has to begin anew.
  set->place = {};
}

int qoSortedSetAdd(FynSortedSet* set, void* item) {
  if (!item || qoSortedSetFind(set, item)) return 0;
  // 0 stands for an item that was not wanted, -1 for one that could not be inserted.
  return qoLinkedListInsertBy(set->items, item, set->compare) ? 1 : -1;
}

bool qoSortedSetRemove(FynSortedSet* set, void* key) {
  if (qoLinkedListDeleteBy(set->items, key, set->compare, set->release)) return true;
  sMessage(fynInternal, 1530);
  return false;
}

bool qoSortedSetMerge(FynSortedSet* set, const FynSortedSet* other, FynItemCopy copy) {
  Opaque place = {};
  while (void* item = qoLinkedListNext(other->items, place)) {
    if (copy && !(item = copy(item))) return false;
    const int added = qoSortedSetAdd(set, item);
    // The copy was made before it was known whether the set needs it, so one that was not added is
    // released here. Without `copy` the item still belongs to the other set and is left alone.
    // What was added before a failure stays in the set.
    if (copy && added != 1 && other->release) other->release(item);
    if (added < 0) return false;
  }
  return true;
}

void* qoSortedSetFirst(FynSortedSet* set) {
  return qoListFirst(set->items, set->place);
}
void* qoSortedSetNext(FynSortedSet* set) {
  return qoLinkedListNext(set->items, set->place);
}
void* qoSortedSetFind(const FynSortedSet* set, void* key) {
  return qoLinkedListFindBy(set->items, key, set->compare);
}
std::int32_t qoSortedSetCount(const FynSortedSet* set) {
  return qoLinkedListSize(set->items);
}
void qoSortedSetApply(const FynSortedSet* set, int (*function)(void* item)) {
  qoLinkedListApply(set->items, function);
}
