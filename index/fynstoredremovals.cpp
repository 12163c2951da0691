/*
 * Makes a word source out of documents that must go: `nextWord` finds the next key whose list has
 * one of them, and `next` gives their postings there as removals, from the highest document down.
 * First come the lists, then the expected words, then the dictionary. `missing_` counts the
 * postings still to be found and ends the walk through the dictionary at 0; with -1 the number is
 * unknown, and the walk goes on to the end.
 */
#include "index/fynstoredremovals.h"

#include <algorithm>
#include <functional>

namespace {

// The searches below need falling order, and a document named twice would upset the count in
// `knowsLengths`.
std::vector<std::int32_t> newestFirst(std::vector<std::int32_t> documents) {
  std::sort(documents.begin(), documents.end(), std::greater<>());
  documents.erase(std::unique(documents.begin(), documents.end()), documents.end());
  return documents;
}

}  // namespace

FynStoredRemovals::FynStoredRemovals(FynInvFile& index, FynInterrupt* interrupt,
                                     std::vector<std::int32_t> lengths, std::vector<std::int32_t> documents)
    : index_(index),
      interrupt_(interrupt),
      documents_(newestFirst(std::move(documents))),
      dictionary_(index) {
  lengths.insert(lengths.end(), documents_.begin(), documents_.end());
  lengths_ = newestFirst(std::move(lengths));
  isAtEnd_ = lengths_.empty();
}

// Must come before the first `nextWord`: list 0 then adds the length of each document to
// `missing_`, and the words found are taken off. `words` must be sorted for the binary search in
// `nextValue`.
void FynStoredRemovals::expect(std::vector<std::string> words) {
  words_ = std::move(words);
  areOthersLeft_ = true;
  missing_ = 0;
}

bool FynStoredRemovals::goOn() {
  // A single length that is 1 or not found makes the sum unreliable, so the whole dictionary is
  // searched.
  if (!knowsLengths()) missing_ = -1;
  isAtEnd_ = !areOthersLeft_ || documents_.empty() || missing_ == 0;
  areOthersLeft_ = false;
  beginNear(start_);
  return !isAtEnd_;
}

void FynStoredRemovals::lookFor(std::int64_t missing, std::vector<std::string> words,
                                const std::string& similar) {
  missing_ = missing;
  words_ = std::move(words);
  beginNear(similar);
}

void FynStoredRemovals::beginNear(const std::string& word) {
  // For "RECEIVED" the walk starts behind "RE", soon meets "RECIEVED", and after the last word
  // goes on from the first one up to "RE".
  start_ = word.substr(0, 2);
  dictionary_.goBehind(start_);
  isStartLeft_ = !start_.empty();
}

VykMsg* FynStoredRemovals::nextWord() {
  places_.clear();
  nextPlace_ = 0;
  while (places_.empty() && !isAtEnd_) {
    std::string_view value;
    if (VykMsg* message = nextValue(value)) return message;
    if (!value.empty()) {
      if (VykMsg* message = enter(value)) return message;
    }
    // In the old texts another word stood in the place of this one.
    if (places_.empty() && areOthersLeft_ && nextWord_ > 0 && start_.empty()) start_ = word_;
  }
  key_ = isAtEnd_ ? std::string_view() : word_;
  return nullptr;
}

// First the lists of no word, then the words that are expected, and the dictionary.
VykMsg* FynStoredRemovals::nextValue(std::string_view& value) {
  const std::string lastList = FynInvFile::listKey(255);
  if (word_ < lastList) {
    word_ = FynInvFile::listKey(word_.empty() ? 0 : static_cast<std::uint8_t>(word_.back() + 1));
    return index_.find(word_, value);
  }
  const bool hasWords = nextWord_ < words_.size();
  isAtEnd_ = documents_.empty() || (areOthersLeft_ ? !hasWords : missing_ == 0);
  if (isAtEnd_) return nullptr;
  if (hasWords) {
    word_ = words_[nextWord_++];
    return index_.find(word_, value);
  }
  VykMsg* message = dictionary_.next();
  if (!message && dictionary_.key().empty() && isStartLeft_) {
    isStartLeft_ = false;
    message = dictionary_.next();
  }
  word_ = dictionary_.key();
  // An expected word has been looked up already; its value would give the same removals twice.
  value = std::ranges::binary_search(words_, word_) ? std::string_view() : dictionary_.value();
  isAtEnd_ = word_.empty() || (!isStartLeft_ && !start_.empty() && word_ > start_);
  return message;
}

VykMsg* FynStoredRemovals::enter(std::string_view value) {
  const std::vector<std::int32_t>& documents = word_ == FynInvFile::listKey(0) ? lengths_ : documents_;
  wantedEnd_ = documents.end();
  const FynPaddedBytes bytes(value);
  FynPostingsValue list;
  if (VykMsg* message = list.parse(bytes.view(), index_.form())) return message;
  wanted_ = std::lower_bound(documents.begin(), documents.end(), list.first.doc, std::greater<>());
  // Lists fall too. With 40, 12 and 3 wanted, a list from 30 down to 20 stays unread: the first
  // wanted one not above 30 is 12, which is below 20.
  if (wanted_ == wantedEnd_ || *wanted_ < list.last.doc) return nullptr;
  if (VykMsg* message = index_.postings(bytes.view(), interrupt_, list_)) return message;
  return nextDocument();
}

VykMsg* FynStoredRemovals::nextDocument() {
  places_.clear();
  nextPlace_ = 0;
  while (places_.empty() && wanted_ != wantedEnd_) {
    if (VykMsg* message = list_->seek(*wanted_)) return message;
    found_.doc = list_->document();
    if (found_.doc == 0) break;
    // With 40, 30 and 12 wanted and 35 and 12 in the list, the search for 40 lands on 35, so 40 is
    // dropped; the one for 30 lands on 12, which then matches.
    if (found_.doc != *wanted_) {
      // Those before it have no such word.
      wanted_ = std::lower_bound(wanted_, wantedEnd_, found_.doc, std::greater<>());
      continue;
    }
    ++wanted_;
    if (VykMsg* message = list_->places(FynFieldSet().set(), places_)) return message;
    if (word_ == FynInvFile::listKey(0)) {
      const std::int32_t length = places_.front().position;
      removedLength_ += length;
      knownLengths_ += length != 1;
      if (areOthersLeft_ && std::ranges::binary_search(documents_, found_.doc, std::greater<>())) {
        missing_ += length;
      }
    }
    // Postings in the lists don't count, as the length is one of words. The minimum stops at 0,
    // since -1 would mean unknown.
    if (missing_ > 0 && word_ > FynInvFile::listKey(255)) {
      missing_ -= std::min(missing_, static_cast<std::int64_t>(places_.size()));
    }
  }
  return nullptr;
}

VykMsg* FynStoredRemovals::next(const posting*& found) {
  found = nullptr;
  if (nextPlace_ == places_.size()) {
    if (places_.empty()) return nullptr;
    if (VykMsg* message = nextDocument()) return message;
    if (places_.empty()) return nullptr;
  }
  const FynPlace& place = places_[nextPlace_++];
  // The score -1 marks a removal. The caller gets a pointer to this member, so the next posting
  // overwrites it.
  found_ = {found_.doc, -1, place.field, place.position, place.segment};
  found = &found_;
  return nullptr;
}
