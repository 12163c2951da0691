// Sorting a file of records that is larger than memory, in place.
//
// Sorted runs of a few blocks are formed in memory and written back to where they came from; then runs are
// merged, as many at a time as blocks fit into memory, until one is left. Every block that is written takes
// the place of one that has been read, so the sort needs no room on the disk.
#pragma once

// Sorts a file of records in place, each record that compares greater before those that compare less; records
// that compare equal keep their order.
//
// The file consists of blocks of 8192 bytes, numbered from 1:
//
//   0 ......     records of `recordSize` bytes, at most 8188 together; unused places at the end are zero
//   8188         u32 number of the block that follows, 0 in the last one, in the machine's byte order
//
// A record must not consist of zeros. The blocks of the input follow each other in the file; those of the
// result are chained by their numbers from block 1 on.
//
// `mergeOrder` blocks are held in memory, and as many sorted runs are merged at a time. `poll` (may be null)
// is asked again and again; when it answers anything but 0, the sort stops and fails. After a failure the
// order of the file is lost. One sort runs at a time in a process. A verbosity of 0 reports the progress, 2
// the counts, any other nothing.
bool qoSortFile(const char* name, unsigned mergeOrder, unsigned recordSize, int verbosity, int (*poll)(),
                void* context, int (*compare)(void* context, const void* a, const void* b));
