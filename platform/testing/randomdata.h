// For tests: numbers and byte strings that are the same in every run.
#pragma once

#include <cstdint>
#include <random>
#include <string>

class RandomData {
 public:
  explicit RandomData(std::uint32_t seed) : numbers_(seed) {}

  // From 0 to `limit` - 1.
  std::uint32_t below(std::uint32_t limit) { return static_cast<std::uint32_t>(numbers_() % limit); }
  // Any bytes, 0 to `longest` of them.
  std::string text(std::uint32_t longest) {
    std::string text(below(longest + 1), '\0');
    for (char& character : text) character = static_cast<char>(below(256));
    return text;
  }

 private:
  std::mt19937 numbers_;
};
