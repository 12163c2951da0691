// What a word's key leads to: a few bytes that hold its postings, or say where they are.
//
//   small    u8 0, count, the postings one after the other
//   medium   u8 1, count, first posting, last posting (as a change), page offset, page size, slack
//   large    u8 2, count, first posting, last posting (as a change), directory page offset, its size
//
//   medium page       `slack` free bytes, then the postings between the first and the last
//   directory page    length of the values in bytes, their number, then the values of the pieces of the list,
//                     each small or medium, in the order of the list
//
// All numbers are varints. Stored files may have another form: without the first byte. There a count up to
// the number `form` means small, and of the others a slack of 0 large.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "index/postings/fynposting.h"
#include "platform/vykerror.h"
#include "storage/fynpageid.h"

struct FynPostingsValue {
  enum Kind : std::uint8_t { small = 0, medium = 1, large = 2 };

  Kind kind = small;
  std::int32_t count = 0;
  posting first, last;
  FynPageId page;
  std::uint32_t slack = 0;
  std::string_view chain;    // of a small one: all postings behind the first
  std::size_t lastSize = 0;  // what the last of them takes of it
  std::size_t size = 0;      // of the value in bytes

  // Takes a value from the front of the bytes, which must end in padding that does not count.
  VykMsg* parse(std::string_view bytes, std::uint32_t form);
  void appendTo(std::string& bytes, std::uint32_t form) const;
  // How many bytes the postings between the first and the last take.
  std::size_t innerSize() const { return kind == small ? chain.size() - lastSize : page.size - slack; }
};

// The number of postings that a stored value tells of; 0 for a damaged one.
std::int32_t qoPostingsCount(std::string_view value, std::uint32_t form);

// Bytes with the padding that readers of postings need.
class FynPaddedBytes {
 public:
  FynPaddedBytes() = default;
  explicit FynPaddedBytes(std::string_view bytes) { assign(bytes); }

  void assign(std::string_view bytes) {
    resize(bytes.size());
    bytes.copy(bytes_.data(), bytes.size());
  }
  // For the bytes to be read in.
  void resize(std::size_t size) {
    bytes_.resize(size + qoPostingPadding);
    size_ = size;
  }
  char* data() { return bytes_.data(); }
  std::string_view view() const { return {bytes_.data(), size_}; }
  const unsigned char* begin() const { return reinterpret_cast<const unsigned char*>(bytes_.data()); }
  const unsigned char* end() const { return begin() + size_; }

 private:
  std::string bytes_ = std::string(qoPostingPadding, '\0');
  std::size_t size_ = 0;
};
