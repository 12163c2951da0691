// FynHistoryList: the searches of one client, in the order in which they were made.
//
// An entry keeps the query and the number of hits; the hits themselves go when another search takes the place
// of the entry as the current one of its database, unless they were saved.
//
// The history can be saved to a file and read back, without the hits:
//
//   0 ... 64    "FYN_HIST 4\n", zeros
//   64 ... 68   u32 number of entries
//   68 ...      the records of the hit lists
#pragma once

#include <cstdint>
#include <vector>

#include "platform/fynerrorhandler.h"
#include "query/results/fynhitlist.h"

class FynHistoryList {
 public:
  FynHistoryList(const FynErrorHandler& client, VykPointer<FynQueryFile> queries)
      : client_(client), queries_(std::move(queries)) {}

  // The entry that the application reads next, counted from 0.
  std::int32_t cursor = 0;

  // For a new hit list; those that are there keep theirs when the history starts anew.
  const VykPointer<FynQueryFile>& queries() const { return queries_; }

  std::int32_t count() const { return static_cast<std::int32_t>(entries_.size()); }
  // Entry n, counted from 1. Null, and a message, when there is none.
  FynHitList* entry(std::int32_t n) const;
  void append(VykPointer<FynHitList> hits) { entries_.push_back(std::move(hits)); }
  bool clear();
  // No entry has hits of this database any more.
  void releaseHits(const sDatabase* database);
  // Nor does one name it.
  void forget(const sDatabase* database);

  // The file is replaced only by a whole one.
  bool save(const VykString& file) const;
  // Appends what the file holds, up to a record that is cut short.
  bool restore(const VykString& file);

 private:
  const FynErrorHandler& client_;
  VykPointer<FynQueryFile> queries_;
  std::vector<VykPointer<FynHitList>> entries_;
};
