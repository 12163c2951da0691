// FynStoredRemovals: takes documents out of an index by what the index holds of them, where their text can't
// tell: as the removal of each of their postings.
//
// The dictionary is gone through once for all documents together, until all their words are found. A list
// whose first and last document say that it can't have any of them is not read.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "index/fynindexwords.h"
#include "index/fyninvfile.h"
#include "index/fynwordsource.h"

class FynStoredRemovals final : public FynWordSource {
 public:
  // Of the documents in `lengths` only the stored length is taken out; the other ones go as a whole.
  FynStoredRemovals(FynInvFile& index, FynInterrupt* interrupt, std::vector<std::int32_t> lengths,
                    std::vector<std::int32_t> documents);

  // Looks only for these words at first, which are in order, such as those of the new text.
  void expect(std::vector<std::string> words);
  // Behind them: whether the documents may have had others. Then these follow.
  bool goOn();
  // Just so many postings of the documents are left, most likely of these words, or of one that begins as
  // `similar` does. So the words don't come in their order, and only up to the last posting.
  void lookFor(std::int64_t missing, std::vector<std::string> words, const std::string& similar);
  // All lengths that have been taken out, together.
  std::int64_t removedLength() const { return removedLength_; }
  // Whether all of them were true: a copy of an old index gives each document the length 1.
  bool knowsLengths() const { return knownLengths_ == lengths_.size(); }

  VykMsg* nextWord() override;
  VykMsg* next(const posting*& found) override;

 private:
  // Goes to the next of the documents that stand in the list at hand, if there is one.
  VykMsg* nextDocument();
  VykMsg* enter(std::string_view value);
  VykMsg* nextValue(std::string_view& value);
  // A word that was corrected mostly begins as the new one does.
  void beginNear(const std::string& word);

  FynInvFile& index_;
  FynInterrupt* const interrupt_;
  std::vector<std::int32_t> lengths_, documents_;  // the newest first
  std::string word_;
  bool isAtEnd_ = false;
  std::int64_t removedLength_ = 0;
  std::size_t knownLengths_ = 0;
  std::int64_t missing_ = -1;       // postings of `documents_` that were not found yet; -1: who knows
  std::vector<std::string> words_;  // these come before the dictionary
  std::vector<std::string>::size_type nextWord_ = 0;
  FynIndexWords dictionary_;
  std::string start_;           // behind it the way through the dictionary begins, and there it ends
  bool isStartLeft_ = false;    // that part comes last
  bool areOthersLeft_ = false;  // until `goOn`

  std::unique_ptr<FynPostingList> list_;
  std::vector<std::int32_t>::const_iterator wanted_, wantedEnd_;
  FynPlaces places_;  // in the document at hand
  std::size_t nextPlace_ = 0;
  posting found_;
};
