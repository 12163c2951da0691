/*
 * Keeps item pointers in a singly linked list with a reference-counted core. The qoLinkedList
 * functions work on the core; FynLinkedList is a handle that holds a reference and passes its
 * calls on. Insertions go through link, which takes nodes from blocks, and deletions through
 * unlink, which leaves the node's memory in its block until the nodes are freed together.
 * Positions count from 1. Items are released only by a function that the caller gives.
 */
#include "platform/fynlinkedlist.h"

#include <cstddef>
#include <cstring>
#include <new>
#include <utility>

#include "platform/fynallocator.h"
#include "platform/fynerrorhandler.h"
#include "platform/fynhost.h"
#include "platform/vykerror.h"

struct FynLinkedListNode {
  FynLinkedListNode* next;
  void* item;
};

using Node = FynLinkedListNode;

struct FynLinkedListCore {
  std::int32_t nodesPerBlock;
  std::int32_t references = 1;
  std::int32_t count = 0;
  Node* head = nullptr;
  Node* tail = nullptr;
  // The newest block. The first node of a block leads to the block before it.
  Node* block = nullptr;
  // Nodes handed out of the newest block, without its first. Deleting does not lower it, so the
  // places of deleted nodes are not used again.
  std::int32_t taken = 0;
};

namespace {

// Puts the item behind a node, or to the head when that is null.
bool link(FynLinkedListCore* list, Node* previous, void* item) {
  if (!list->block || list->taken == list->nodesPerBlock) {
    // One node more than the items need, for the link to the block before: with nodesPerBlock 4
    // there are 5, and items take 1 to 4.
    void* memory = qoAlloc((static_cast<std::size_t>(list->nodesPerBlock) + 1) * sizeof(Node));
    if (!memory) {
      VykReportWarning(VykError(VYK_MEMORY));
      return false;
    }
    list->block = new (memory) Node{list->block, nullptr};
    list->taken = 0;
  }
  Node*& way = previous ? previous->next : list->head;
  // The new node reads its next from way before way is overwritten, so the rest of the list stays
  // attached. Incrementing first skips node 0, the link between blocks.
  way = new (list->block + ++list->taken) Node{way, item};
  // This holds for an empty list too, where tail and previous are both null.
  if (list->tail == previous) list->tail = way;
  ++list->count;
  return true;
}

// The node keeps its next and its memory, so a walk whose place stands on it can still go on. The
// item is released last, when the list no longer leads to it.
void unlink(FynLinkedListCore* list, Node* previous, FynItemRelease release) {
  Node*& way = previous ? previous->next : list->head;
  Node* node = way;
  way = node->next;
  if (list->tail == node) list->tail = previous;
  --list->count;
  if (release) release(node->item);
}

// The node before a position from 2 to one behind the end.
Node* nodeBefore(const FynLinkedListCore* list, std::int32_t position) {
  // Position 2 gives the head without a step; position 4 takes two steps, to the third node.
  Node* node = list->head;
  while (--position > 1) node = node->next;
  return node;
}

}  // namespace

FynLinkedListCore* qoLinkedListCreate(std::int32_t nodesPerBlock) {
  if (nodesPerBlock < 1) return nullptr;
  void* memory = qoAlloc(sizeof(FynLinkedListCore));
  return memory ? new (memory) FynLinkedListCore{.nodesPerBlock = nodesPerBlock} : nullptr;
}

void qoLinkedListAddRef(FynLinkedListCore* list) {
  ++list->references;
}

void qoLinkedListFreeWith(FynLinkedListCore* list, FynItemRelease release) {
  if (--list->references > 0) return;
  qoLinkedListFreeNodes(list, release);
  qoFree(list);
}

void qoLinkedListFreeNodes(FynLinkedListCore* list, FynItemRelease release) {
  // Items come first, since the nodes that lead to them go with the blocks. The core itself stays,
  // empty for its other holders too, and the next insertion takes a new block.
  for (const Node* node = list->head; release && node; node = node->next) release(node->item);
  while (Node* block = list->block) {
    list->block = block->next;
    qoFree(block);
  }
  list->head = list->tail = nullptr;
  list->count = 0;
}

bool qoLinkedListInsertAt(FynLinkedListCore* list, void* item, std::int32_t position) {
  // One behind the end is allowed and appends: with 3 items, positions 1 to 4 are valid.
  if (position < 1 || position - 1 > list->count) return false;
  return link(list, position == 1 ? nullptr : nodeBefore(list, position), item);
}

bool qoLinkedListInsertBy(FynLinkedListCore* list, void* item, FynItemCompare compare) {
  Node* previous = nullptr;
  // Stops at the first item that does not sort before the new one, so an equal one lands in front
  // of the older: into 3, 5, 7 a new 5 goes directly behind 3.
  for (Node* node = list->head; node && compare(item, node->item) > 0; node = node->next) previous = node;
  return link(list, previous, item);
}

bool qoLinkedListAppend(FynLinkedListCore* list, void* item) {
  return link(list, list->tail, item);
}

void* qoLinkedListFindBy(const FynLinkedListCore* list, void* key, FynItemCompare compare) {
  for (const Node* node = list->head; node; node = node->next) {
    if (compare ? compare(key, node->item) == 0 : key == node->item) return node->item;
  }
  return nullptr;
}

void* qoLinkedListAt(const FynLinkedListCore* list, std::int32_t position) {
  // A position past the count gives null, one below 1 the first item. The last is reached through
  // tail, without a walk.
  if (position > list->count || !list->head) return nullptr;
  if (position == list->count) return list->tail->item;
  return position <= 1 ? list->head->item : nodeBefore(list, position)->next->item;
}

void* qoLinkedListNext(const FynLinkedListCore* list, Opaque& place) {
  // The place moves only when there is a node. At the end it stays on the last one, so a later
  // call finds what was appended since.
  const Node* node = place.node ? place.node->next : list->head;
  if (!node) return nullptr;
  place.node = node;
  return node->item;
}

std::int32_t qoLinkedListSize(const FynLinkedListCore* list) {
  return list->count;
}

bool qoLinkedListDeleteAt(FynLinkedListCore* list, std::int32_t position, FynItemRelease release) {
  if (position < 1 || position > list->count) return false;
  unlink(list, position == 1 ? nullptr : nodeBefore(list, position), release);
  return true;
}

bool qoLinkedListDeleteBy(FynLinkedListCore* list, void* key, FynItemCompare compare,
                          FynItemRelease release) {
  Node* previous = nullptr;
  for (Node* node = list->head; node; previous = node, node = node->next) {
    if (compare(key, node->item) != 0) continue;
    unlink(list, previous, release);
    return true;
  }
  return false;
}

// The first 0 from the function ends the walk; an empty list gives true.
bool qoLinkedListApply(const FynLinkedListCore* list, int (*function)(void* item)) {
  for (const Node* node = list->head; node; node = node->next) {
    if (function(node->item) == 0) return false;
  }
  return true;
}

bool qoLinkedListApplyWith(const FynLinkedListCore* list, void* argument,
                           int (*function)(void* item, void* argument)) {
  for (const Node* node = list->head; node; node = node->next) {
    if (function(node->item, argument) == 0) return false;
  }
  return true;
}

FynLinkedListCore* qoLinkedListDeepCopy(const FynLinkedListCore* list, FynItemCopy copy,
                                        FynItemRelease release) {
  FynLinkedListCore* copies = qoLinkedListCreate(list->nodesPerBlock);
  for (const Node* node = list->head; copies && node; node = node->next) {
    void* item = copy(node->item);
    if (item && qoLinkedListAppend(copies, item)) continue;
    // A copy that could not be appended is not in the list, so freeing the list would miss it.
    if (item && release) release(item);
    qoLinkedListFreeWith(copies, release);
    return nullptr;
  }
  return copies;
}

FynLinkedListCore* qoVirtualDatabaseList(const FynObject* handle) {
  if (!handle || std::strcmp(handle->className(), FynObject::CLASSNAME) != 0) return nullptr;
  return FynHost::current().openDatabases(handle);
}

// The methods below pass core_ on unchecked, so they need a list that was really created.
FynLinkedList::FynLinkedList(FynErrorHandler*, std::int32_t nodesPerBlock)
    : core_(qoLinkedListCreate(nodesPerBlock)), created_(core_ != nullptr) {}
// Has no core yet; deepCopy puts one in.
FynLinkedList::FynLinkedList(FynErrorHandler*) : core_(nullptr), created_(true) {}
FynLinkedList::FynLinkedList(FynLinkedListCore* core) : core_(core), created_(core != nullptr) {
  if (core_) qoLinkedListAddRef(core_);
}
// Shares the core: a change through one handle shows in the other.
FynLinkedList::FynLinkedList(const FynLinkedList& other) : FynLinkedList(other.core_) {}
FynLinkedList::~FynLinkedList() {
  if (core_) qoLinkedListFree(core_);
}

bool FynLinkedList::insertAt(void* item, std::int32_t position) {
  return qoLinkedListInsertAt(core_, item, position);
}
bool FynLinkedList::insertBy(void* item, FynItemCompare compare) {
  return qoLinkedListInsertBy(core_, item, compare);
}
bool FynLinkedList::append(void* item) {
  return qoLinkedListAppend(core_, item);
}

bool FynLinkedList::concat(const FynLinkedList* other, FynItemCopy copy) {
  // Counted before, since both may hold the same list.
  Opaque place;
  // A list of 3 appended to itself stops after 3 copies, though it holds 6 items by then.
  for (std::int32_t left = other->size(); left > 0; --left) {
    void* item = copy(other->next(place));
    if (!item || !append(item)) return false;
  }
  return true;
}

std::unique_ptr<FynLinkedList> FynLinkedList::deepCopy(FynItemCopy copy, FynItemRelease release) const {
  std::unique_ptr<FynLinkedList> list(new FynLinkedList(static_cast<FynErrorHandler*>(nullptr)));
  // The new core comes with one reference, which the handle takes over without adding another.
  list->core_ = qoLinkedListDeepCopy(core_, copy, release);
  return list->core_ ? std::move(list) : nullptr;
}

void* FynLinkedList::findBy(void* key, FynItemCompare compare) const {
  return qoLinkedListFindBy(core_, key, compare);
}
void* FynLinkedList::at(std::int32_t position) const {
  return qoLinkedListAt(core_, position);
}
void* FynLinkedList::first(Opaque& place) const {
  return next(place = {});
}
void* FynLinkedList::next(Opaque& place) const {
  return qoLinkedListNext(core_, place);
}
std::int32_t FynLinkedList::size() const {
  return qoLinkedListSize(core_);
}
bool FynLinkedList::apply(int (*function)(void* item)) const {
  return qoLinkedListApply(core_, function);
}

bool FynLinkedList::deleteAt(std::int32_t position, FynItemRelease release) {
  return qoLinkedListDeleteAt(core_, position, release);
}
bool FynLinkedList::deleteBy(void* key, FynItemCompare compare, FynItemRelease release) {
  return qoLinkedListDeleteBy(core_, key, compare, release);
}
void FynLinkedList::freeNodes(FynItemRelease release) {
  qoLinkedListFreeNodes(core_, release);
}

// Only reports internal message 1937; core_ is not touched.
bool FynLinkedList::lock() const {
  sMessage(fynInternal, 1937);
  return true;
}
bool FynLinkedList::unlock() const {
  sMessage(fynInternal, 1938);
  return true;
}
