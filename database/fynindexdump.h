// Tells the application what an index holds, list by list.
#pragma once

#include <cstdint>

#include "database/idb.h"

enum FynDumpLevel : std::int32_t {
  dumpCounts = 0,     // of the postings of each list
  dumpDocuments = 1,  // and its documents
  dumpFields = 2,     // with the fields in them
  dumpPostings = 3,
  dumpPages = 4,  // instead: of each list that takes several pages, how they are filled
};

// In a transaction. Any other number stands for `dumpCounts`. What can't be read is reported and left out.
void FynDumpIndex(iDB& database, std::int32_t level);
