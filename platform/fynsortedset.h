// FynSortedSet: items without equals, in the order of a comparison.
//
// Built on a linked list: adding and finding walk through the set, so it is for short ones.
#pragma once

#include <cstdint>

#include "platform/fynlinkedlist.h"

struct FynSortedSet;

// Null, after a warning, when there is no memory. `release` gets the items that the set lets go of.
FynSortedSet* qoSortedSetCreate(FynItemCompare compare, FynItemRelease release, std::int32_t nodesPerBlock);
void qoSortedSetAddRef(FynSortedSet* set);
// Lets go of the set; the last holder ends it. The items stay, or with `DestroyWith` are released.
void qoSortedSetDestroy(FynSortedSet* set);
void qoSortedSetDestroyWith(FynSortedSet* set);
// Releases all items.
void qoSortedSetClear(FynSortedSet* set);

// 1; 0 for null and for an item that is present already; -1 when there is no memory.
int qoSortedSetAdd(FynSortedSet* set, void* item);
// Releases the item that is equal to the key; false when there is none.
bool qoSortedSetRemove(FynSortedSet* set, void* key);
// Adds the items of another set, or copies of them. Copies that are present already are released. False when
// one could not be made or added.
bool qoSortedSetMerge(FynSortedSet* set, const FynSortedSet* other, FynItemCopy copy);

// A walk through the set, one at a time; null at the end.
void* qoSortedSetFirst(FynSortedSet* set);
void* qoSortedSetNext(FynSortedSet* set);
void* qoSortedSetFind(const FynSortedSet* set, void* key);
std::int32_t qoSortedSetCount(const FynSortedSet* set);
// Calls the function with the items in order until it returns 0.
void qoSortedSetApply(const FynSortedSet* set, int (*function)(void* item));
