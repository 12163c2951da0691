/*
 * Copies an index list by list: postings are read from the source, filtered by document, packed by
 * one writer and stored under the same key in the target. The words come first, then the lists
 * that have a number for a key. Numbers that are made out of words on the way go to the indexer
 * instead. The first failure ends the copy.
 */
#include "index/fynindexcopy.h"

#include <algorithm>
#include <charconv>

#include "index/fynindexwords.h"
#include "index/fynterm.h"
#include "platform/fynerrorhandler.h"
#include "platform/fynhost.h"
#include "resources/qe2.h"

namespace {

// The postings of a list that are copied.
template <typename IsCopied>
class CopiedPostings final : public FynPostingSource {
 public:
  CopiedPostings(FynPostingSource& list, IsCopied isCopied) : list_(list), isCopied_(isCopied) {}

  VykMsg* next(const posting*& found) override {
    VykMsg* message = list_.next(found);
    while (!message && found && !isCopied_(*found)) message = list_.next(found);
    return message;
  }

 private:
  FynPostingSource& list_;
  IsCopied isCopied_;
};

}  // namespace

VykMsg* FynIndexCopy::copy(const FynVirtualBitStrings* documents, FynInterrupt& interrupt) {
  documents_ = documents;
  // When nothing is left out, the source's deletions still apply to the copied lists, so they go
  // along.
  if (!documents) target_.deletions(source_.deletions());
  FynPloChomper::Limits limits;
  if (VykMsg* cause = FynPloChomper::limitsFor(target_.postingsFile(), limits)) return cause;
  FynPloChomper writer(target_.postingsFile(), target_.form(), limits);
  if (VykMsg* cause = copyWords(writer, interrupt)) return cause;
  for (int list = 0; list < (target_.hasNumbers() ? 256 : 1); ++list) {
    const std::string key = FynInvFile::listKey(list);
    std::string_view value;
    if (VykMsg* cause = source_.find(key, value)) return cause;
    if (value.empty()) continue;
    if (VykMsg* cause = copyList(key, value, writer)) return cause;
  }
  return nullptr;
}

VykMsg* FynIndexCopy::copyWords(FynPloChomper& writer, FynInterrupt& interrupt) {
  // If the source has lists of numbers, copy() takes them over after the words, and none need to
  // be made here.
  const bool showsProgress = !FynSystemYes(noProgressLine),
             makesNumbers = target_.hasNumbers() && !source_.hasNumbers();
  // At least 1, since the percentage is divided by it.
  const std::uint64_t count = std::max(source_.numWords(), 1U);
  FynIndexWords words(source_);
  if (VykMsg* cause = words.next()) return VykError(cause, QE2_INVFILE_1386);
  for (std::uint64_t done = 1; !words.key().empty(); ++done) {
    if (VykMsg* cause = copyList(words.key(), words.value(), writer)) return cause;
    if (VykMsg* cause = makesNumbers ? addNumbers(words.key(), words.value()) : nullptr) return cause;
    if (interrupt.isAsked()) return VykError(QE2_INVFILE_USER_ABORTED);
    if (showsProgress && (done % 1024 == 0 || done == count)) {
      sMessage(fynInformation, FynSystemString(copyingIndexLine).view(), done * 100 / count);
    }
    if (VykMsg* cause = words.next()) return cause;
  }
  return nullptr;
}

VykMsg* FynIndexCopy::copyList(std::string_view key, std::string_view value, FynPloChomper& writer) {
  std::unique_ptr<FynPostingList> list;
  if (VykMsg* cause = source_.postings(value, nullptr, list)) return cause;
  // Grows while chomp() draws the postings, so the sum is complete only after that call.
  std::int64_t lengths = 0;
  CopiedPostings postings(*list, [&](const posting& p) {
    const bool isCopied = this->isCopied(p.doc);
    if (isCopied) lengths += p.position;
    return isCopied;
  });
  std::string copy;
  if (VykMsg* cause = writer.chomp({}, postings, copy)) return cause;
  // For other lists than 0 the sum is dropped. If list 0 keeps two postings with positions 120 and
  // 80, the total grows by 200.
  if (key == FynInvFile::listKey(0)) target_.addToTotal(lengths);
  return copy.empty() ? nullptr : target_.store(key, copy);
}

VykMsg* FynIndexCopy::addNumbers(std::string_view word, std::string_view value) {
  FynTextBuffer text;
  if (VykMsg* cause = languageSystem_.textFromKey(word, text)) return cause;
  const char* const end = text.data() + text.length();
  std::int32_t number = -1;
  const auto [behind, error] = std::from_chars(text.data(), end, number);
  // The whole word must be a number in range: 12a fails as the parse stops before its end, -7 as
  // it is negative, 3000000000 as it doesn't fit into 32 bits. Such a word is no error, it just
  // gets no list.
  if (error != std::errc() || behind != end || number < 0 || number > fynMostListed) return nullptr;

  std::unique_ptr<FynPostingList> list;
  if (VykMsg* cause = source_.postings(value, nullptr, list)) return cause;
  const posting* p = nullptr;
  VykMsg* cause = list->next(p);
  for (; !cause && p; cause = list->next(p)) {
    // This reads the source's list directly, not through CopiedPostings, so the documents must be
    // filtered here as well.
    if (!isCopied(p->doc)) continue;
    cause = indexer_.indexNumber(number, p->doc, p->field, FynIndexerMixin::add);
    if (cause) break;
  }
  return cause;
}
