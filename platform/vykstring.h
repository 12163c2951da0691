// VykString: the string value type of the engine.
//
// The characters may include zero bytes; a zero byte always follows the last one. Copies share one
// representation and cost a counter, not an allocation; a writer gets characters of its own first. The
// counters are plain: strings are not shared between threads.
#pragma once

#include <compare>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <initializer_list>
#include <string_view>
#include <utility>

#include "platform/export.h"

class VykStringTrimmer;

class FYN_EXPORT VykString {
 public:
  enum StripType { leading = 1, trailing = 2, both = 3 };
  static constexpr std::size_t npos = std::string_view::npos;

  VykString() noexcept = default;
  VykString(const char* text);  // null gives the empty string
  VykString(std::string_view text);
  VykString(const char* bytes, std::size_t count);
  VykString(char character, std::size_t count);
  VykString(const char* text, std::initializer_list<std::string_view> parameters);
  VykString(const VykString& other) noexcept : shared_(other.shared_) {
    if (shared_) ++shared_->users;
  }
  VykString(VykString&& other) noexcept : shared_(std::exchange(other.shared_, nullptr)) {}
  VykString& operator=(const VykString& other) noexcept;
  VykString& operator=(VykString&& other) noexcept;
  ~VykString() {
    if (shared_) release();
  }

  std::size_t length() const noexcept { return shared_ ? shared_->length : 0; }
  bool empty() const noexcept { return length() == 0; }
  const char* data() const noexcept { return shared_ ? shared_->text() : ""; }
  const char* c_str() const noexcept { return data(); }
  operator std::string_view() const noexcept { return {data(), length()}; }
  std::string_view view() const noexcept { return *this; }
  char operator[](std::size_t index) const { return data()[index]; }

  // The characters for writing; no other string sees the change.
  char* writable();
  // Cuts the text, or pads it with blanks.
  void resize(std::size_t count);
  VykString& append(std::string_view text);
  VykString& operator+=(std::string_view text) { return append(text); }
  // Replaces `count` characters from `index` on.
  void replace(std::size_t index, std::size_t count, std::string_view text);

  std::size_t find(std::string_view text, std::size_t from = 0) const { return view().find(text, from); }
  // Less than, equal to or greater than 0; with ignoreCase A to Z count as a to z.
  int compareTo(std::string_view other, bool ignoreCase = false) const;

  // Replaces the first "%1" by the first parameter, then the first "%2" of the text as it now stands by the
  // second, and so on to "%9". A marker without a parameter is removed.
  void substituteParameters(std::initializer_list<std::string_view> parameters);
  void substituteParameters(const std::string_view* parameters, std::size_t count);

  // The text without the given characters (null: blank, tab, line end, carriage return) at its ends. It is a
  // part of this string and lives no longer. A zero byte is a member of every set.
  std::string_view strip(StripType type, const char* set = nullptr) const;
  std::string_view strip(StripType type, char character) const;

  // Room for `count` characters to be written in place; the string ends at the first zero byte when the
  // trimmer goes.
  VykStringTrimmer buffer(std::size_t count);

  // Reads one line with its line feed; at the end of the stream, or when it cannot be read, the string is
  // empty.
  std::FILE* fileReadLine(std::FILE* stream);

  static VykString hex(std::uint32_t value, bool prefix);
  static VykString hex(std::int32_t value, bool prefix) {
    return hex(static_cast<std::uint32_t>(value), prefix);
  }

  friend bool operator==(const VykString& a, const VykString& b) { return a.view() == b.view(); }
  friend bool operator==(const VykString& a, std::string_view b) { return a.view() == b; }
  friend bool operator==(const VykString& a, const char* b) { return a.view() == std::string_view(b); }
  friend auto operator<=>(const VykString& a, const VykString& b) { return a.view() <=> b.view(); }

 private:
  struct Shared {
    std::size_t users;
    std::size_t length;
    std::size_t capacity;
    char* text() { return reinterpret_cast<char*>(this + 1); }
  };
  static Shared* allocate(std::size_t capacity);
  void release() noexcept;
  // Makes the text its own, with room for `capacity` characters.
  void reserve(std::size_t capacity);

  Shared* shared_ = nullptr;
};

FYN_EXPORT VykString operator+(const VykString& a, std::string_view b);
FYN_EXPORT VykString operator+(const char* a, const VykString& b);

// Ends the string at its first zero byte when it goes out of scope.
class FYN_EXPORT VykStringTrimmer {
 public:
  VykStringTrimmer(const VykStringTrimmer&) = delete;
  VykStringTrimmer& operator=(const VykStringTrimmer&) = delete;
  ~VykStringTrimmer();
  operator char*() const { return string_.writable(); }

 private:
  friend class VykString;
  explicit VykStringTrimmer(VykString& string) : string_(string) {}
  VykString& string_;
};

FYN_EXPORT VykString vykDecimalText(std::uint64_t magnitude, bool negative);

template <std::integral Number>
VykString decimal(Number value) {
  if constexpr (std::signed_integral<Number>) {
    const auto wide = static_cast<std::uint64_t>(static_cast<std::int64_t>(value));
    return vykDecimalText(value < 0 ? 0 - wide : wide, value < 0);
  } else {
    return vykDecimalText(value, false);
  }
}

template <>
struct std::hash<VykString> {
  std::size_t operator()(const VykString& text) const noexcept { return std::hash<std::string_view>()(text); }
};
