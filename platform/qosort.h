// Sorting records of one fixed size in memory.
#pragma once

#include "platform/export.h"

// Sorts `count` records of `size` bytes into ascending order of `compare`, whose answer is below, at or above
// 0.
//
// Only the records at the indexes 0 to `limit` need to come out in their final places; the others follow them
// in any order. With a limit of count - 1 or more, records that compare equal keep their order.
//
// Takes about count + limit x log limit comparisons whatever the order of the input, no more than count when
// it is sorted or the other way round, and memory for half the records that are wanted.
FYN_EXPORT void quickSortRecords(void* base, unsigned count, unsigned size,
                                 int (*compare)(const void*, const void*), unsigned limit);
