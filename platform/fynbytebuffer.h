// FynByteBuffer: a growable array of bytes with a length.
//
// Its capacity is what was asked for, without rounding; what grows by itself grows by half. The memory comes
// from the library's allocator; when there is none, an operation changes nothing and says so by its result.
#pragma once

#include <cstddef>
#include <cstdio>
#include <memory>
#include <string_view>

#include "platform/export.h"
#include "platform/fynallocator.h"
#include "platform/vykstring.h"

class FynByteBuffer {
 public:
  // Room for `capacity` bytes, but at least 1024, all of them `fill`; the length is 0.
  explicit FynByteBuffer(std::size_t capacity = 0, unsigned char fill = 0);
  explicit FynByteBuffer(std::string_view bytes);
  FynByteBuffer(const FynByteBuffer& other);
  FynByteBuffer& operator=(const FynByteBuffer& other);

  unsigned char* data() { return data_.get(); }
  const unsigned char* data() const { return data_.get(); }
  std::size_t length() const { return length_; }
  std::size_t capacity() const { return capacity_; }
  std::string_view view() const { return {reinterpret_cast<const char*>(data_.get()), length_}; }
  // Stays within the capacity.
  void length(std::size_t length);

  // Makes the capacity exactly n, unless the bytes need more; gives the capacity as it is then.
  std::size_t reserve(std::size_t n);
  // The bytes must not stand in this buffer.
  bool append(std::string_view bytes);
  // Copies what there is room for and says how much.
  std::size_t copyOut(void* target, std::size_t most) const;
  // Opens n bytes at the front, or drops -n of them; gives their number.
  std::size_t shift(std::ptrdiff_t n);
  // Drops the bytes of the set at the ends and says how many; null stands for white space. The zero byte
  // belongs to every set that is given.
  std::size_t strip(VykString::StripType type, const char* set = nullptr);

  // These replace the bytes, by the next of the stream or by a line with its line feed, and give the length.
  std::size_t readFrom(std::FILE* stream, std::size_t most);
  std::size_t readLine(std::FILE* stream);
  // Gives the number of bytes written.
  std::size_t writeTo(std::FILE* stream) const;

 private:
  struct Free {
    void operator()(unsigned char* block) const { qoFree(block); }
  };
  bool grow(std::size_t length);

  std::unique_ptr<unsigned char, Free> data_;
  std::size_t capacity_ = 0, length_ = 0;
};
