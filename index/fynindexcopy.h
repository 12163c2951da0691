// FynIndexCopy: writes an index anew into an empty one, with each list packed into fresh pages.
//
// Where the new index keeps lists of numbers and the old one has none, they are made of its words. They go
// through the indexer of the new index, which must be flushed afterwards.
#pragma once

#include <string_view>

#include "index/fynmemoryindexer.h"
#include "index/postings/fynplochomper.h"
#include "storage/fynbitstring.h"

class FynIndexCopy {
 public:
  FynIndexCopy(FynInvFile& source, FynInvFile& target, FynLanguageSystem& languageSystem,
               FynMemoryIndexer& indexer)
      : source_(source), target_(target), languageSystem_(languageSystem), indexer_(indexer) {}

  // Leaves out what the source still holds of other documents than these; null: nothing. After a failure, as
  // when the application wants to stop, the target's transaction can only be aborted.
  VykMsg* copy(const FynVirtualBitStrings* documents, FynInterrupt& interrupt);

 private:
  VykMsg* copyWords(FynPloChomper& writer, FynInterrupt& interrupt);
  VykMsg* copyList(std::string_view key, std::string_view value, FynPloChomper& writer);
  // Files the postings of a word that is a number.
  VykMsg* addNumbers(std::string_view word, std::string_view value);
  bool isCopied(std::int32_t docid) const {
    return !documents_ || documents_->test(static_cast<std::uint32_t>(docid));
  }

  FynInvFile& source_;
  FynInvFile& target_;
  FynLanguageSystem& languageSystem_;
  FynMemoryIndexer& indexer_;
  const FynVirtualBitStrings* documents_ = nullptr;
};
