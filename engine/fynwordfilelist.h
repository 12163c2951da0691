// FynWordFileList: the words of a text file that has one in each line.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/vykstring.h"

class FynWordFileList {
 public:
  // What stands behind these is passed over.
  static constexpr std::size_t mostWords = 350, longestWord = 131;

  // Replaces the words, or reports why not.
  bool load(const VykString& file);
  // With the empty lines.
  std::size_t count() const { return words_.size(); }
  // Empty where there is none.
  std::string_view word(std::size_t index) const {
    return index < words_.size() ? std::string_view(words_[index]) : std::string_view();
  }

 private:
  std::vector<std::string> words_;
};
