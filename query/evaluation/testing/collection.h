// For tests: a small collection of documents in memory, and the places of its words as an index would give
// them.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "index/postings/fynoccurrences.h"

// Places by document.
using TestPostings = std::map<std::int32_t, FynPlaces, std::greater<>>;

// The map sorts its keys from the highest document down, and `at_` stands on the current one.
// Places can be asked for only after find has come to a document, because `at_` is followed
// without a look at the end.
class TestOccurrences : public FynOccurrences {
 public:
  // The base counts the places before the map is moved away. postings_ is declared ahead of at_,
  // so end() already belongs to the map that stays here.
  explicit TestOccurrences(TestPostings postings)
      : FynOccurrences(totalOf(postings)), postings_(std::move(postings)), at_(postings_.end()) {}

  VykMsg* count(const FynFieldSet& fields, std::int32_t enough, std::int32_t& count) override {
    FynPlaces found;
    places(fields, found);
    count = std::min(static_cast<std::int32_t>(found.size()), enough);
    return nullptr;
  }
  VykMsg* places(const FynFieldSet& fields, FynPlaces& places) override {
    for (const FynPlace& place : at_->second) {
      if (fields[static_cast<std::size_t>(place.field)]) places.push_back(place);
    }
    return nullptr;
  }

 private:
  static std::int32_t totalOf(const TestPostings& postings) {
    std::size_t total = 0;
    for (const auto& [document, places] : postings) total += places.size();
    return static_cast<std::int32_t>(total);
  }
  VykMsg* find(std::int32_t most) override {
    // In descending order this is the highest document that is not above `most`: with documents 5,
    // 2 and 1, most = 4 leads to 2.
    at_ = postings_.lower_bound(most);
    // 0 says that nothing is left, so documents need numbers from 1 on.
    document_ = at_ == postings_.end() ? 0 : at_->first;
    return nullptr;
  }

  TestPostings postings_;
  TestPostings::const_iterator at_;
};

// A document: for each field its paragraphs, each a list of words.
using TestDocument = std::vector<std::vector<std::vector<std::string>>>;

class TestCollection {
 public:
  void add(std::int32_t id, const TestDocument& document) {
    for (std::size_t field = 0; field < document.size(); ++field) {
      std::int32_t position = 0, segment = 0;
      for (const auto& paragraph : document[field]) {
        ++segment;
        for (const std::string& word : paragraph) {
          // Positions run on across the paragraphs of a field. The last word of one paragraph and
          // the first of the next are neighbours by position, but differ in their segment.
          index_[word][id].push_back({static_cast<std::int32_t>(field + 1), position++, segment});
        }
      }
    }
    // One place for the document as a whole, so that it is listed even when it has no words.
    documents_[id] = {{1, 0, 1}};
  }

  const std::map<std::string, TestPostings>& index() const { return index_; }
  const TestPostings& documents() const { return documents_; }
  FynOccurrences::Owner find(const std::string& word) const {
    const auto found = index_.find(word);
    return std::make_unique<TestOccurrences>(found == index_.end() ? TestPostings() : found->second);
  }

 private:
  std::map<std::string, TestPostings> index_;
  TestPostings documents_;
};
