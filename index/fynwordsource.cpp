/*
 * Merges sources that are sorted by key, word by word, and for each word the postings of those
 * sources that have it. nextWord must come before next, as it sets up the heads that next
 * compares.
 */
#include "index/fynwordsource.h"

VykMsg* FynWordMerge::nextWord() {
  for (FynWordSource* source : sources_) {
    if (isStarted_ && (source->key() != key_ || key_.empty())) continue;
    if (VykMsg* message = source->nextWord()) return message;
  }
  isStarted_ = true;
  std::string_view first;
  for (const FynWordSource* source : sources_) {
    if (!source->key().empty() && (first.empty() || source->key() < first)) first = source->key();
  }
  word_ = first;
  key_ = word_;
  heads_.clear();
  current_ = nullptr;
  for (FynWordSource* source : sources_) {
    if (key_.empty() || source->key() != key_) continue;
    heads_.push_back({source, nullptr});
    if (VykMsg* message = source->next(heads_.back().at)) return message;
  }
  return nullptr;
}

VykMsg* FynWordMerge::next(const posting*& found) {
  if (current_) {
    if (VykMsg* message = current_->source->next(current_->at)) return message;
    found = current_->at;
    // While the current source stays strictly before others_, no other head is looked at; an equal
    // posting falls through to be joined.
    if (!others_ || (found && *found < *others_)) return nullptr;
  }
  current_ = nullptr;
  others_ = nullptr;
  for (Head& head : heads_) {
    if (!head.at) continue;
    if (!current_ || *head.at < *current_->at) {
      if (current_) others_ = current_->at;
      current_ = &head;
    } else if (!others_ || *head.at < *others_) {
      others_ = head.at;
    }
  }
  found = current_ ? current_->at : nullptr;
  return others_ && *others_ == *found ? joinEqual(found) : nullptr;
}

VykMsg* FynWordMerge::joinEqual(const posting*& found) {
  joined_ = *found;
  found = &joined_;
  // The heads that match are moved on below, so the following next must compare all of them anew
  // and not move one twice.
  current_ = nullptr;
  for (Head& head : heads_) {
    if (!head.at || !(*head.at == joined_)) continue;
    if (joined_.score < 0) joined_ = *head.at;
    if (VykMsg* message = head.source->next(head.at)) return message;
  }
  return nullptr;
}
