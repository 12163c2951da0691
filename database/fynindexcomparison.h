// FynIndexComparison: tells the application what distinguishes two indexes, word by word and posting by
// posting. Lines begin with "<" for what only the first has, and with ">" for what only the second has:
//
//   < whale (12, 1, 3, 40)      the posting's document, field, segment and position
#pragma once

#include <cstdint>
#include <string_view>

#include "database/idb.h"

class FynIndexComparison {
 public:
  // Both in a transaction; they may be the same.
  FynIndexComparison(iDB& first, iDB& second) : first_(first), second_(second) {}

  // With `listsWords` it doesn't compare words, but lists those of both. A failure is that of a word whose
  // postings can't be read.
  VykMsg* compare(bool listsWords);
  std::int32_t differences() const { return differences_; }

 private:
  template <typename... Arguments>
  void tell(std::string_view format, const Arguments&... arguments);
  VykMsg* compareWords(bool listsWords);
  VykMsg* compareLengths();
  VykMsg* compareNumbers();
  // `Order` says which of two postings comes first.
  template <typename Order>
  VykMsg* compareLists(FynPostingList& first, FynPostingList& second, std::string_view label, Order order);

  iDB &first_, &second_;
  std::int32_t differences_ = 0;
};
