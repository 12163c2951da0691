// FynIndexWords: goes through the words of an index in the order of their keys, whoever else moves the cursor
// of its dictionary meanwhile.
//
//   FynIndexWords words(index);
//   for (VykMsg* cause = words.next(); !cause && !words.key().empty(); cause = words.next()) ...
//
// Reports go on after a failure, behind what can't be read:
//
//   do {
//     if (VykMsg* cause = words.next()) ...
//   } while (!words.key().empty());
#pragma once

#include <string>

#include "index/fyninvfile.h"

class FynIndexWords {
 public:
  // Begins behind a key, or with the first word.
  explicit FynIndexWords(FynInvFile& index, std::string_view key = {}) : index_(index), key_(key) {}
  void goBehind(std::string_view key) { key_ = key; }

  // The key is empty before the first call and behind the last word. After a failure it is the last one that
  // can't be read.
  const std::string& key() const { return key_; }
  const std::string& value() const { return value_; }

  VykMsg* next() {
    std::string_view key, value;
    if (!key_.empty()) key_ += '\0';
    VykMsg* cause = index_.find(key_, value);
    if (!cause) cause = index_.current(key, value);
    if (cause) key = index_.dictionary().lastKeyLost();
    key_ = key < key_ ? std::string_view() : key;  // in a damaged index keys may lead back
    value_ = value;
    return cause;
  }

 private:
  FynInvFile& index_;
  std::string key_, value_;
};
