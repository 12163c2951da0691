// FynStoredRemovals: takes documents out of an index by what the index holds of them, where their text can't
// tell: as the removal of each of their postings.
//
// The dictionary is gone through once for all documents together. A list whose first and last document say
// that it can't have any of them is not read.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "index/fyninvfile.h"
#include "index/fynwordsource.h"

class FynStoredRemovals final : public FynWordSource {
 public:
  // Of the documents in `lengths` only the stored length is taken out; the other ones go as a whole. The
  // removed lengths leave the index's total.
  FynStoredRemovals(FynInvFile& index, FynInterrupt* interrupt, std::vector<std::int32_t> lengths,
                    std::vector<std::int32_t> documents);

  VykMsg* nextWord() override;
  VykMsg* next(const posting*& found) override;

 private:
  // Goes to the next of the documents that stand in the list at hand, if there is one.
  VykMsg* nextDocument();
  VykMsg* enter(std::string_view value);
  VykMsg* nextValue(std::string_view& value);

  FynInvFile& index_;
  FynInterrupt* const interrupt_;
  std::vector<std::int32_t> lengths_, documents_;  // the newest first
  std::string word_;
  bool isAtEnd_ = false;

  std::unique_ptr<FynPostingList> list_;
  std::vector<std::int32_t>::const_iterator wanted_, wantedEnd_;
  FynPlaces places_;  // in the document at hand
  std::size_t nextPlace_ = 0;
  posting found_;
};
