// FynIndexWords: goes through the words of an index in the order of their keys, whoever else moves the cursor
// of its dictionary meanwhile.
//
//   FynIndexWords words(index);
//   for (VykMsg* cause = words.next(); !cause && !words.key().empty(); cause = words.next()) ...
#pragma once

#include <string>

#include "index/fyninvfile.h"

class FynIndexWords {
 public:
  explicit FynIndexWords(FynInvFile& index) : index_(index) {}

  // The key is empty before the first call and behind the last word.
  const std::string& key() const { return key_; }
  const std::string& value() const { return value_; }

  VykMsg* next() {
    std::string_view key, value;
    if (!key_.empty()) key_ += '\0';
    if (VykMsg* cause = index_.find(key_, value)) return cause;
    if (VykMsg* cause = index_.current(key, value)) return cause;
    key_ = key;
    value_ = value;
    return nullptr;
  }

 private:
  FynInvFile& index_;
  std::string key_, value_;
};
