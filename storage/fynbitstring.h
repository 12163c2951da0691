// Sets of numbers, one bit for each.
//
// FynBitString is a fixed run of bits from a first number on, with a count of those that are set. Its lowest
// number is the lowest bit of its first byte. FynVirtualBitStrings covers all 32-bit numbers with such runs
// and holds only those in which a bit was set, so a few flags among millions of records cost a few chunks.
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <vector>

#include "platform/fynobject.h"

// Numbers outside the run are the caller's fault. Operands of `orWith` and `andWith` have the same size and
// first bit.
class FynBitString : public FynObject {
 public:
  static constexpr const char* CLASSNAME = "FynBitString";

  FynBitString(FynErrorHandler* handler, std::uint32_t byteCount, std::uint32_t first)
      : FynObject(handler), first_(first), bytes_(byteCount) {}

  const char* className() const override { return CLASSNAME; }

  std::uint32_t first() const { return first_; }
  std::uint32_t bits() const { return static_cast<std::uint32_t>(8 * bytes_.size()); }
  std::uint32_t count() const { return count_; }

  bool test(std::uint32_t n) const { return (bytes_[(n - first_) / 8] & mask(n)) != 0; }
  void set(std::uint32_t n);
  void clear(std::uint32_t n);
  void setAll();
  void clearAll();
  void orWith(const FynBitString& other);
  void andWith(const FynBitString& other);

 private:
  unsigned char mask(std::uint32_t n) const { return static_cast<unsigned char>(1 << (n - first_) % 8); }
  void countBits();

  std::uint32_t first_;
  std::uint32_t count_ = 0;
  std::vector<unsigned char> bytes_;
};

class FynVirtualBitStrings : public FynObject {
 public:
  static constexpr const char* CLASSNAME = "FynVirtualBitStrings";

  // Chunks have at least one byte.
  FynVirtualBitStrings(FynErrorHandler* handler, std::uint32_t chunkBytes)
      : FynObject(handler), chunkBytes_(chunkBytes) {}
  FynVirtualBitStrings(const FynVirtualBitStrings& other);
  FynVirtualBitStrings& operator=(const FynVirtualBitStrings&) = delete;

  const char* className() const override { return CLASSNAME; }

  bool test(std::uint32_t n) const;
  // False, with an internal message, for a bit that is set already.
  bool set(std::uint32_t n);
  // False, with an internal message, when nothing is set anywhere near the bit.
  bool unset(std::uint32_t n);
  std::uint32_t count() const;

  // These two reach only the chunks that there are.
  void setAll();
  void clearAll();

  void orWith(const FynVirtualBitStrings& other);
  void andWith(const FynVirtualBitStrings& other);
  // The union and the intersection; null when either operand has no chunks.
  std::unique_ptr<FynVirtualBitStrings> orBits(const FynVirtualBitStrings& other) const;
  std::unique_ptr<FynVirtualBitStrings> andBits(const FynVirtualBitStrings& other) const;

 private:
  std::uint32_t chunkStart(std::uint32_t n) const { return n - n % (8 * chunkBytes_); }
  FynBitString* locate(std::uint32_t n) const;

  std::uint32_t chunkBytes_;
  std::map<std::uint32_t, FynBitString> chunks_;  // by their first bits
  mutable FynBitString* current_ = nullptr;       // the chunk found last
};
