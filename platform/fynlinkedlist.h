// Linked lists of pointers to items that belong to somebody else.
//
// FynLinkedListCore is the list itself, which several holders can share; FynLinkedList is such a holder.
// Positions count from 1 and are reached by walking from the head; appending takes the same time however long
// the list is.
//
// A node that is removed keeps its place and its way on until the list is emptied: a walk may remove the item
// that it stands on. Nodes come in blocks, whose size the maker of the list chooses.
#pragma once

#include <cstdint>
#include <memory>

#include "platform/export.h"
#include "platform/fynobject.h"

struct FynLinkedListCore;

// The place of a walk: before the first item at the beginning, then on the item that was last returned.
struct Opaque {
  const struct FynLinkedListNode* node = nullptr;
};

using FynItemRelease = void (*)(void* item);
using FynItemCopy = void* (*)(void* item);
// Below, at or above 0 as `item` belongs before, beside or behind `other`.
using FynItemCompare = int (*)(void* item, void* other);

// Null for less than one node per block, or without memory.
FynLinkedListCore* qoLinkedListCreate(std::int32_t nodesPerBlock);
void qoLinkedListAddRef(FynLinkedListCore* list);
// Lets go of the list. The last holder ends it, and only then `release` (may be null) gets the items.
void qoLinkedListFreeWith(FynLinkedListCore* list, FynItemRelease release);
inline void qoLinkedListFree(FynLinkedListCore* list) {
  qoLinkedListFreeWith(list, nullptr);
}
// Empties the list for all its holders; walks begin anew.
void qoLinkedListFreeNodes(FynLinkedListCore* list, FynItemRelease release = nullptr);

// These return false when there is no such position, or after a warning when there is no memory.
bool qoLinkedListInsertAt(FynLinkedListCore* list, void* item, std::int32_t position);
// Before the first item that does not belong before the new one, so also before its equals.
bool qoLinkedListInsertBy(FynLinkedListCore* list, void* item, FynItemCompare compare);
bool qoLinkedListAppend(FynLinkedListCore* list, void* item);

// The first item that compares equal to the key; without a comparison, the key itself if it is in the list.
void* qoLinkedListFindBy(const FynLinkedListCore* list, void* key, FynItemCompare compare);
// Null behind the end; a position below 1 is the first.
void* qoLinkedListAt(const FynLinkedListCore* list, std::int32_t position);
// Null at the end, where the place stays on the last item.
void* qoLinkedListNext(const FynLinkedListCore* list, Opaque& place);
std::int32_t qoLinkedListSize(const FynLinkedListCore* list);

// `release` (may be null) gets the item that was removed.
bool qoLinkedListDeleteAt(FynLinkedListCore* list, std::int32_t position, FynItemRelease release);
bool qoLinkedListDeleteBy(FynLinkedListCore* list, void* key, FynItemCompare compare, FynItemRelease release);

// Calls the function with every item until it returns 0, and then returns false.
bool qoLinkedListApply(const FynLinkedListCore* list, int (*function)(void* item));
bool qoLinkedListApplyWith(const FynLinkedListCore* list, void* argument,
                           int (*function)(void* item, void* argument));
// A list of copies; when one cannot be made, null, and `release` has got the others.
FynLinkedListCore* qoLinkedListDeepCopy(const FynLinkedListCore* list, FynItemCopy copy,
                                        FynItemRelease release);

// For an object that stands for all databases of its client: the list of those that are open. Null for any
// other.
FynLinkedListCore* qoVirtualDatabaseList(const FynObject* handle);
inline std::int32_t qoListCount(const FynLinkedListCore* list) {
  return qoLinkedListSize(list);
}
// Counts from 0.
inline void* qoListItemAt(const FynLinkedListCore* list, std::int32_t index) {
  return index < qoLinkedListSize(list) ? qoLinkedListAt(list, index + 1) : nullptr;
}
inline void* qoListNext(const FynLinkedListCore* list, Opaque& place) {
  return qoLinkedListNext(list, place);
}
inline void* qoListFirst(const FynLinkedListCore* list, Opaque& place) {
  return qoListNext(list, place = {});
}

// A holder of a list. Copies share it.
class FYN_EXPORT FynLinkedList {
 public:
  FynLinkedList(FynErrorHandler* handler, std::int32_t nodesPerBlock);
  explicit FynLinkedList(FynLinkedListCore* core);
  FynLinkedList(const FynLinkedList& other);
  FynLinkedList& operator=(const FynLinkedList&) = delete;
  virtual ~FynLinkedList();

  // False when there was no memory for the list.
  bool created() const { return created_; }

  bool insertAt(void* item, std::int32_t position);
  bool insertBy(void* item, FynItemCompare compare);
  bool append(void* item);
  // Appends copies of the other list's items until one cannot be made; false then.
  bool concat(const FynLinkedList* other, FynItemCopy copy);
  std::unique_ptr<FynLinkedList> deepCopy(FynItemCopy copy, FynItemRelease release) const;

  void* findBy(void* key, FynItemCompare compare) const;
  void* at(std::int32_t position) const;
  void* first(Opaque& place) const;
  void* next(Opaque& place) const;
  std::int32_t size() const;
  bool apply(int (*function)(void* item)) const;

  bool deleteAt(std::int32_t position, FynItemRelease release);
  bool deleteBy(void* key, FynItemCompare compare, FynItemRelease release);
  void freeNodes(FynItemRelease release = nullptr);

  // There are no locks; these only say so.
  bool lock() const;
  bool unlock() const;

 protected:
  // For a class that brings its list later.
  explicit FynLinkedList(FynErrorHandler* handler);
  void created(bool value) { created_ = value; }

  FynLinkedListCore* core_;

 private:
  bool created_;
};
