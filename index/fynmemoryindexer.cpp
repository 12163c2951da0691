/*
 * Turns texts into postings that collect in a table in memory, and brings them into the inverted
 * file at `flush`. When the table refuses a posting, it is sorted and written out as a run, and
 * runs of the same level are merged into one of the next. `flush` merges the table, the runs and
 * the removals of stored postings word by word, and joins each word with its stored value. The
 * first failure of `indexText` is kept in `failure_`: later texts are refused with -1, and `flush`
 * returns it without writing.
 */
#include "index/fynmemoryindexer.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "index/fynstoredremovals.h"
#include "index/fynterm.h"
#include "index/postings/fynplochomper.h"
#include "platform/fynerrorhandler.h"
#include "platform/fynhost.h"
#include "resources/qe2.h"

namespace {

std::size_t memoryFor(const FynMemoryIndexer::Options& options) {
  if (options.memory != 0) return options.memory;
  return static_cast<std::size_t>(std::max(FynSystemNumber(indexMemoryLine), 0));
}

// 0 is the list of lengths, and a field must fit into the single byte that ends a list key.
bool isField(int number) {
  return number >= 1 && number <= 255;
}

// At least 2, as merging one run at a time would never leave fewer, and `flush` divides by the
// arity less one.
std::size_t arityOf(FynSystemLine line) {
  return static_cast<std::size_t>(std::clamp(FynSystemNumber(line, 16), 2, 64));
}

// Counts the paragraphs that end between the words of a text.
class ParagraphEnds {
 public:
  // `unbroken_` is the position up to which no paragraph is known to end. When paragraphs aren't
  // wanted it is `npos`, so `before` gives 0 at once and `lookAhead` never scans.
  ParagraphEnds(const FynParagraphScanner& scanner, const FynTextBuffer& text, bool areWanted)
      : scanner_(scanner),
        text_(text),
        shortest_(scanner.paragraphMarker().size()),
        at_(static_cast<std::size_t>(text.position())),
        unbroken_(areWanted ? at_ : std::string_view::npos) {}

  // Behind the last word that was taken.
  std::size_t position() const { return at_; }
  void passWord(const FynToken& word) {
    // Never goes back, even when a word ends before one that was already passed; otherwise the
    // same paragraph end could be counted twice.
    at_ = std::max<std::size_t>(at_, word.sourcePosition() + word.sourceLength());
  }
  std::int32_t before(std::size_t position) const {
    // A gap shorter than the marker can't hold one. With the last word ending at 10 and a marker
    // of 2, position 11 gives 0 without a scan, and 12 is the first that needs one.
    return position <= unbroken_ || position < at_ + shortest_ ? 0 : count(position);
  }
  // Where none ends before that position, the words up to there cost no look at the text.
  void lookAhead(std::size_t position) {
    if (position > unbroken_ && position > at_ && count(position) == 0) unbroken_ = position;
  }

 private:
  std::int32_t count(std::size_t to) const {
    return static_cast<std::int32_t>(scanner_.scanParagraphs(text_.view(), at_, to).count);
  }

  const FynParagraphScanner& scanner_;
  const FynTextBuffer& text_;
  std::size_t shortest_, at_, unbroken_;
};

}  // namespace

FynMemoryIndexer::FynMemoryIndexer(FynInvFile& index, FynLanguageSystem& languageSystem,
                                   const Options& options, FynInterrupt* interrupt)
    : index_(index),
      languageSystem_(languageSystem),
      options_(options),
      interrupt_(interrupt),
      memory_(memoryFor(options)),
      table_(languageSystem, memory_ / 4 * 3) {}

std::int32_t FynMemoryIndexer::indexText(std::int32_t docid, int field, int mode, bool whole,
                                         FynTextBuffer& text) {
  if (failure_ != 0 || !isField(field) || (mode != add && mode != remove)) return -1;
  // Positions and segments run on while document and mode stay the same, so one document may come
  // in several texts. Its texts have to follow each other: after another document or mode in
  // between, counting begins anew.
  if (docid != docid_ || mode != mode_) {
    docid_ = docid;
    mode_ = mode;
    positions_.fill(0);
    segments_.fill(1);
  }
  std::int32_t added = 0;
  VykMsg* const cause = scanText(field, mode, whole, text, added);
  if (!cause) return added;
  // Only the code is kept for `flush`, and anything but an interrupt becomes `QE2_NO_INDEXER`. So
  // the real cause is reported here, where it is still known.
  failure_ = cause->errorCode() == VYK_INTERRUPT ? VYK_INTERRUPT : QE2_NO_INDEXER;
  if (failure_ != VYK_INTERRUPT) VykReportWarning(cause);
  return -1;
}

// What stands behind the last word stays in the text, so that a paragraph that ends there is seen as a whole.
VykMsg* FynMemoryIndexer::scanText(int field, int mode, bool whole, FynTextBuffer& text,
                                   std::int32_t& added) {
  // To have stop words marked costs less than to have them taken out.
  const unsigned flags = FynLanguageSystem::keepStopWords |
                         (options_.decompound ? FynLanguageSystem::decompoundWords : 0U) |
                         (options_.stem ? FynLanguageSystem::stemWords : 0U);
  ParagraphEnds ends(languageSystem_.paragraphScanner(), text, options_.indexSize == full);
  std::int32_t& segment = segments_[static_cast<std::size_t>(field)];
  bool isCut = false;
  while (!isCut && text.position() < text.length()) {
    std::int32_t firstCut = -1;
    if (VykMsg* cause = languageSystem_.scanTokens(text, tokens_, firstCut, flags)) return cause;
    // When more text is to follow, the words from `firstCut` on are left for the next call, as
    // they may go on there. With `whole` there is nothing to wait for, and all are taken.
    isCut = firstCut >= 0 && !whole;
    const std::size_t count = isCut ? static_cast<std::size_t>(firstCut) : tokens_.count();
    chooseTerms(count);
    table_.expect(hashes_);
    for (std::size_t i = 0; i < terms_.size(); ++i) {
      constexpr std::size_t stretch = 16;
      if (i % stretch == 0) {
        // One scan covers up to 16 terms. With 40 terms the looks reach to terms 15, 31 and 39. If
        // a paragraph does end in a stretch, each gap in it is scanned by `before`.
        ends.lookAhead(tokens_[terms_[std::min(i + stretch, terms_.size()) - 1]].sourcePosition());
      }
      FynToken& token = tokens_[terms_[i]];
      // Must come before `passWord`, which moves the start of the gap behind this word.
      segment += ends.before(token.sourcePosition());
      ends.passWord(token);
      if (VykMsg* cause = addWord(token, hashes_[i], field, mode)) return cause;
      ++added;
    }
  }
  if (whole) segment += ends.before(static_cast<std::size_t>(text.length()));
  // With more text to follow this is behind the last term, not the last token. Stop words behind
  // it are scanned again next time, which does no harm, as they take no position.
  text.position(whole ? text.length() : static_cast<std::int32_t>(ends.position()));
  return nullptr;
}

// Without a branch: about every other word is a stop word, and the processor can't guess which.
void FynMemoryIndexer::chooseTerms(std::size_t count) {
  terms_.resize(count);
  hashes_.resize(count);
  std::size_t chosen = 0;
  for (std::size_t i = 0; i < count; ++i) {
    terms_[chosen] = static_cast<std::uint32_t>(i);
    hashes_[chosen] = FynWordTable::hashOf(tokens_[i].text());
    // A stop word leaves `chosen` where it is, so the next token overwrites it: stop, word, stop,
    // word gives the terms 1 and 3. `chosen` never exceeds `i`, so the writes stay within the
    // arrays.
    chosen += !tokens_[i].is(FynToken::stopWord);
  }
  terms_.resize(chosen);
  hashes_.resize(chosen);
}

VykMsg* FynMemoryIndexer::addWord(FynToken& token, std::uint32_t hash, int field, int mode) {
  if (token.is(FynToken::number)) {
    std::uint32_t value = 0;
    // A number is indexed twice: by value in the list of its field, if it can be read and is no
    // larger than `fynMostListed`, and always as a word.
    if (languageSystem_.stringOps().parseUnsigned(token.view(), value) && value <= fynMostListed) {
      if (VykMsg* cause = indexNumber(static_cast<std::int32_t>(value), docid_, field, mode)) return cause;
    }
    if (VykMsg* cause = token.text().assign(FynTermOf(token))) return cause;
    // The hash that was passed in belongs to the text before it was replaced by the term; with it
    // the word would be filed under the wrong hash.
    hash = FynWordTable::hashOf(token.text());
  }
  constexpr std::int32_t wordsBetweenQuestions = 1024;
  if (++words_[static_cast<std::size_t>(mode)] % wordsBetweenQuestions == 0 && interrupt_ &&
      interrupt_->isAsked()) {
    return VykError(VYK_INTERRUPT);
  }

  const auto place = static_cast<std::size_t>(field);
  // Counts on even where the posting gets a 0 for it. Stop words never come here, so they leave no
  // gap in the positions.
  const std::int32_t position = positions_[place]++;
  const posting found{docid_, mode == add ? 1 : -1, options_.indexSize == tiny ? 1 : field,
                      knowsPlaces(options_.indexSize) ? position : 0, segments_[place]};
  return addPosting(found, token.text(), hash);
}

// `place` is either a term with its hash or the byte of a list. A refusal leads to one spill and
// one more try; a second refusal is final.
template <typename... Place>
VykMsg* FynMemoryIndexer::addPosting(const posting& found, const Place&... place) {
  if (table_.add(place..., found)) return nullptr;
  if (VykMsg* cause = spill()) return cause;
  return table_.add(place..., found) ? nullptr : VykError(QE2_NO_INDEXER);
}

VykMsg* FynMemoryIndexer::indexNumber(std::int32_t value, std::int32_t docid, int field, int mode) {
  if (!index_.hasNumbers() || !isField(field)) return nullptr;
  const auto list = static_cast<std::uint8_t>(field);
  // The value stands where a word has its position. At size `tiny` the posting says field 1, but
  // the list is still that of the real field.
  return addPosting({docid, mode == add ? 1 : -1, options_.indexSize == tiny ? 1 : field, value, 1}, list);
}

VykMsg* FynMemoryIndexer::recordIndexed(std::int32_t length, std::int32_t docid) {
  ++records_[add];
  if (!index_.hasLengths()) return nullptr;
  // The total grows at once, while the length reaches list 0 only with `flush`. Until then the two
  // differ.
  index_.addToTotal(length);
  return addPosting({docid, 1, 1, length, 1}, std::uint8_t{0});
}

VykMsg* FynMemoryIndexer::recordRemoved(std::int32_t docid) {
  ++records_[remove];
  // Only `none` is changed, so a file that may have postings left keeps saying so.
  if (index_.deletions() == FynInvFile::none) index_.deletions(FynInvFile::withoutPostings);
  if (index_.hasLengths()) lengths_.push_back(docid);
  return nullptr;
}

std::int32_t FynMemoryIndexer::storedLength(std::int32_t docid) {
  std::string_view value;
  std::unique_ptr<FynPostingList> lengths;
  FynPlaces places;
  VykMsg* cause = index_.find(FynInvFile::listKey(0), value);
  if (!cause && !value.empty()) cause = index_.postings(value, nullptr, lengths);
  if (!cause && lengths) {
    lengths->share(storedLengths_);
    cause = lengths->seek(docid);
    // `seek` may stop at a later document, hence the comparison. A failure, a missing list and a
    // document without a length all end as -1.
    if (!cause && lengths->document() == docid) cause = lengths->places(FynFieldSet().set(), places);
  }
  return cause || places.empty() ? -1 : places.front().position;
}

VykMsg* FynMemoryIndexer::spill() {
  if (VykMsg* cause = table_.sort()) return cause;
  if (VykMsg* cause = addRun(table_, 1)) return cause;
  const std::size_t arity = arityOf(arityWhileAddingLine);
  // Levels never rise towards the end, so if the first and last of these runs agree, those between
  // do too. With an arity of 4 the fourth run of level 1 makes one of level 2, and the sixteenth
  // spill one of level 3.
  while (runs_.size() >= arity && runs_[runs_.size() - arity].level == runs_.back().level) {
    if (VykMsg* cause = mergeRuns(arity)) return cause;
  }
  return nullptr;
}

VykMsg* FynMemoryIndexer::addRun(FynWordSource& words, int level) {
  const auto segmentSize = static_cast<std::uint64_t>(std::max(FynSystemNumber(segmentLine), 1 << 20));
  auto run = std::make_unique<FynIndexRun>(segmentSize, memory_ / 64);
  if (VykMsg* cause = run->write(words, interrupt_)) return cause;
  // Added only when it was written in full, so a failure leaves `runs_` as it was.
  runs_.push_back({std::move(run), level});
  return nullptr;
}

std::vector<FynWordSource*> FynMemoryIndexer::lastRuns(std::size_t count) const {
  std::vector<FynWordSource*> newestFirst;
  for (auto run = runs_.rbegin(); count > 0; ++run, --count) newestFirst.push_back(run->words.get());
  return newestFirst;
}

VykMsg* FynMemoryIndexer::mergeRuns(std::size_t count) {
  FynWordMerge merge(lastRuns(count));
  const int level = runs_.back().level;
  if (VykMsg* cause = addRun(merge, level + 1)) return cause;
  // The new run already stands at the end, so the range stops before it. From A B C D, merging 2
  // gives A B C D E and then A B E, which keeps the runs in order of age.
  runs_.erase(runs_.end() - 1 - static_cast<std::ptrdiff_t>(count), runs_.end() - 1);
  return nullptr;
}

VykMsg* FynMemoryIndexer::flush() {
  if (failure_ != 0) return VykError(failure_);
  // What `storedLength` has kept belongs to the old list 0, which is about to be rewritten.
  storedLengths_.forget();
  // So many that full merges are left, and just one that is not.
  const std::size_t arity = arityOf(arityAtEndLine);
  while (runs_.size() > arity) {
    // With an arity of 4 and 9 runs, (9 - 4 - 1) % 3 + 2 = 3 are merged first, which leaves 7;
    // then 4, which leaves 4.
    if (VykMsg* cause = mergeRuns((runs_.size() - arity - 1) % (arity - 1) + 2)) return cause;
  }
  if (VykMsg* cause = table_.sort()) return cause;

  std::size_t wordCount = table_.wordCount();
  // A word in several runs counts several times. The sum serves only for the progress shown.
  for (const Run& run : runs_) wordCount += run.words->wordCount();
  // Has to be found out now: `lengths_` is moved away below, and the total changes at the end.
  const bool sumsLengths = !lengths_.empty() && index_.total() == std::numeric_limits<std::int32_t>::max();
  Missing missing;
  if (runs_.empty() && lengths_.empty() && removed_.empty()) return writeIndex(table_, wordCount, missing);
  const std::vector<std::int32_t> removed = removed_;
  FynStoredRemovals removals(index_, interrupt_, std::move(lengths_), std::move(removed_));
  std::vector<std::string> fed;
  // A look at the lists of few words takes less time than the way through the dictionary.
  if (runs_.empty() && table_.wordCount() < index_.numWords() / 16) {
    fed = table_.keys();
    removals.expect(fed);
  }
  std::vector<FynWordSource*> sources = lastRuns(runs_.size());
  // The table is the newest source and goes before the runs, which come newest first; the removals
  // from the index are last.
  sources.insert(sources.begin(), &table_);
  sources.push_back(&removals);
  FynWordMerge words(std::move(sources));
  if (VykMsg* cause = writeIndex(words, wordCount, missing)) return cause;
  // Texts that were edited to as many words are known only now. Those that have been replaced stay.
  for (const std::int32_t docid : removed) missing.words.erase(docid);
  // `storedLength` now reads list 0 as the pass above has left it. Documents without a length
  // there keep their entry and go through a second pass.
  std::erase_if(missing.words, [this](const auto& document) { return storedLength(document.first) >= 0; });
  if (!missing.words.empty()) {
    std::vector<std::int32_t> edited;
    std::int64_t left = 0;
    for (const auto& [docid, count] : missing.words) {
      edited.push_back(docid);
      left += count;
    }
    FynStoredRemovals rest(index_, interrupt_, {}, std::move(edited));
    // Each place has one word, so as many old ones are left as new ones were missing.
    if (knowsPlaces(options_.indexSize) && removals.knowsLengths()) {
      rest.lookFor(left, std::move(fed), missing.first);
    }
    if (VykMsg* cause = writeIndex(rest, wordCount, missing)) return cause;
  }
  // Old texts may have had words that were not fed.
  if (removals.goOn()) {
    if (VykMsg* cause = writeIndex(removals, wordCount, missing)) return cause;
  }
  runs_.clear();
  index_.addToTotal(-removals.removedLength());
  // Where lengths are kept, their sum replaces the count of words that were passed in to be
  // removed.
  if (index_.hasLengths()) words_[remove] = static_cast<std::int32_t>(removals.removedLength());
  return sumsLengths ? sumLengths() : nullptr;
}

VykMsg* FynMemoryIndexer::writeIndex(FynWordSource& words, std::size_t wordCount, Missing& missing) {
  FynPloChomper::Limits limits;
  if (VykMsg* cause = FynPloChomper::limitsFor(index_.postingsFile(), limits)) return cause;
  FynPloChomper writer(index_.postingsFile(), index_.form(), limits);
  const bool showsProgress = !FynSystemYes(noProgressLine);
  // The largest key of a list. Strings compare their bytes as unsigned, so 255 sorts last and not
  // before 0.
  const std::string lastList = FynInvFile::listKey(255);
  std::string value;
  for (std::size_t done = 0;; ++done) {
    if (VykMsg* cause = words.nextWord()) return cause;
    if (words.key().empty()) {
      missing.words.swap(writer.lacking());
      return nullptr;
    }
    if (done % 256 == 0) {
      if (interrupt_ && interrupt_->isAsked()) return VykError(VYK_INTERRUPT);
      // For 1000 words, 256 done give 25 + 1 = 26. The lower bound of 1 avoids a division by zero,
      // and the upper bound of 100 holds when more words come than were counted.
      const std::size_t percent =
          std::min<std::size_t>(done * 100 / std::max<std::size_t>(wordCount, 1) + 1, 100);
      if (showsProgress) sMessage(fynInformation, FynSystemString(writingIndexLine).view(), percent);
    }
    std::string_view stored;
    if (VykMsg* cause = index_.find(words.key(), stored)) return cause;
    if (VykMsg* cause = writer.chomp(stored, words, value)) return cause;
    // Only words tell how many places are missing: a list has each number once.
    if (words.key() <= lastList) writer.lacking().clear();
    if (missing.first.empty() && !writer.lacking().empty()) missing.first = words.key();
    // Stored word by word, so a failure or an interrupt leaves the earlier words changed in the
    // open transaction. An empty value takes the word out.
    if (VykMsg* cause = index_.store(words.key(), value)) return cause;
  }
}

// The total has stopped at the largest number, so it can't tell what is left.
VykMsg* FynMemoryIndexer::sumLengths() {
  std::string_view value;
  if (VykMsg* cause = index_.find(FynInvFile::listKey(0), value)) return cause;
  // Brings the total to 0, from where each length is added again; if they still exceed the limit,
  // it stops there as before.
  index_.addToTotal(-index_.total());
  if (value.empty()) return nullptr;
  std::unique_ptr<FynPostingList> list;
  if (VykMsg* cause = index_.postings(value, interrupt_, list)) return cause;
  const posting* length;
  VykMsg* cause = list->next(length);
  for (; !cause && length; cause = list->next(length)) index_.addToTotal(length->position);
  return cause;
}
