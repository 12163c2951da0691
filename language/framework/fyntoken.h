// FynToken: a piece of scanned text, a word or the delimiters between two words. FynTokenList: the words of a
// scan.
//
// Both are made to be used again: a token that is reset keeps the room for its text, and a list keeps the
// tokens that dropped out of it behind its count. So scanning one buffer after another allocates nothing.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/fyntextbuffer.h"

class FynLanguageSystem;

class FynToken {
 public:
  enum Flag : std::uint16_t {
    indexTerm = 1,       // a word to be indexed and searched
    maybeTruncated = 2,  // ran into the end of the text and may go on in the next one
    stopWord = 4,
    delimiters = 8,
    number = 16,  // an unsigned decimal number
    stemmed = 64,
  };

  FynToken() = default;

  // The language system that made the token; it must outlive the token.
  FynLanguageSystem* owner() const { return owner_; }
  FynTextBuffer& text() { return text_; }
  const FynTextBuffer& text() const { return text_; }
  std::string_view view() const { return {text_.data(), static_cast<std::size_t>(text_.length())}; }
  // What the token covered in the text that was scanned.
  std::uint32_t sourcePosition() const { return sourcePosition_; }
  std::uint32_t sourceLength() const { return sourceLength_; }
  void setSource(std::uint32_t position, std::uint32_t length) {
    sourcePosition_ = position;
    sourceLength_ = length;
  }

  bool is(Flag flag) const { return (flags_ & flag) != 0; }
  // Without a branch: what a word is cannot be predicted.
  void set(Flag flag, bool on) { flags_ = static_cast<std::uint16_t>((flags_ & ~flag) | (-int{on} & flag)); }

  // An empty token of that language system.
  void reset(FynLanguageSystem* owner);
  // A token with these flags for the bytes from `from` to before `to` of a text that the owner scans.
  VykMsg* take(FynLanguageSystem& owner, unsigned flags, std::string_view text, std::size_t from,
               std::size_t to) {
    owner_ = &owner;
    setSource(static_cast<std::uint32_t>(from), static_cast<std::uint32_t>(to - from));
    flags_ = static_cast<std::uint16_t>(flags);
    return text_.assignRange(text, from, to);
  }
  // One of the words that another token is made of.
  VykMsg* takePart(const FynToken& whole, std::string_view text) {
    owner_ = whole.owner_;
    setSource(whole.sourcePosition_, whole.sourceLength_);
    flags_ = whole.flags_;
    return text_.assign(text);
  }

  void swap(FynToken& other) noexcept {
    std::swap(owner_, other.owner_);
    text_.swap(other.text_);
    std::swap(sourcePosition_, other.sourcePosition_);
    std::swap(sourceLength_, other.sourceLength_);
    std::swap(flags_, other.flags_);
  }

 private:
  FynLanguageSystem* owner_ = nullptr;
  FynTextBuffer text_;
  std::uint32_t sourcePosition_ = 0, sourceLength_ = 0;
  std::uint16_t flags_ = 0;
};

class FynTokenList {
 public:
  // A scan ends when it has found that many tokens; 0 stands for 5. Memory is only taken for those that there
  // are. The last word and the parts of compound words may make the list longer.
  explicit FynTokenList(std::size_t capacity = 0) : capacity_(capacity == 0 ? 5 : capacity) {}

  std::size_t count() const { return count_; }
  // How many more tokens a scan may find.
  std::size_t room() const { return capacity_ - std::min(count_, capacity_); }
  FynToken& operator[](std::size_t index) { return tokens_[index]; }
  const FynToken& operator[](std::size_t index) const { return tokens_[index]; }

  // Empties the list; the tokens stay for the next scan.
  void rewind() { count_ = 0; }
  // The next token, to be filled.
  FynToken& next() {
    const auto place = tokens_.begin() + static_cast<std::ptrdiff_t>(count_);
    FynToken& token = place == tokens_.end() ? tokens_.emplace_back() : *place;
    ++count_;
    return token;
  }
  // The tokens change places; each list keeps how many a scan may find.
  void swapTokens(FynTokenList& other) noexcept {
    tokens_.swap(other.tokens_);
    std::swap(count_, other.count_);
  }
  template <typename Condition>
  void removeIf(Condition&& condition) {
    std::size_t kept = 0;
    for (std::size_t i = 0; i < count_; ++i) {
      if (condition(tokens_[i])) continue;
      tokens_[kept].swap(tokens_[i]);
      ++kept;
    }
    count_ = kept;
  }

 private:
  std::vector<FynToken> tokens_;
  std::size_t capacity_, count_ = 0;
};
