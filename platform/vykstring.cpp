/*
 * Implements a string whose copies point to one counted block holding the header, the characters
 * and a closing zero byte. Changes go through `reserve`, which gives the string a block of its
 * own, or through `replace`, which builds its result in the old block or a new one. An empty
 * string may have no block at all, so code that writes through `shared_` must obtain one first.
 * `append`, the operators and the parameter substitution all end in `replace`.
 */
#include "platform/vykstring.h"

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <new>
#include <utility>

namespace {

constexpr std::size_t growthStep = 16;

char lower(char c) {
  return c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
}

}  // namespace

VykString::VykString(const char* text) : VykString(text ? std::string_view(text) : std::string_view()) {}

VykString::VykString(std::string_view text) : VykString(text.data(), text.size()) {}

VykString::VykString(const char* bytes, std::size_t count) {
  // Nothing is allocated or read for an empty text, so `bytes` may be null then.
  if (count == 0) return;
  shared_ = allocate(count);
  std::memcpy(shared_->text(), bytes, count);
  shared_->text()[count] = '\0';
  shared_->length = count;
}

VykString::VykString(char character, std::size_t count) {
  resize(count);
  if (count > 0) std::memset(shared_->text(), character, count);
}

VykString::VykString(const char* text, std::initializer_list<std::string_view> parameters) : VykString(text) {
  substituteParameters(parameters);
}

VykString& VykString::operator=(const VykString& other) noexcept {
  // The old block is released when `copy` goes, after the new one has been counted, so assigning a
  // string to itself does no harm.
  VykString copy(other);
  std::swap(shared_, copy.shared_);
  return *this;
}

VykString& VykString::operator=(VykString&& other) noexcept {
  // The old text passes to `other` and is released with it.
  std::swap(shared_, other.shared_);
  return *this;
}

VykString::Shared* VykString::allocate(std::size_t capacity) {
  // The block starts with one user and length 0; the caller still has to fill in the text, its
  // zero byte and the length.
  return new (::operator new(sizeof(Shared) + capacity + 1)) Shared{1, 0, capacity};
}

void VykString::release() noexcept {
  if (shared_ && --shared_->users == 0) ::operator delete(shared_);
  shared_ = nullptr;
}

void VykString::reserve(std::size_t capacity) {
  if (shared_ && shared_->users == 1 && shared_->capacity >= capacity) return;
  const std::size_t used = length();
  // Never less than the present text, so a small request does not cut it.
  Shared* own = allocate(std::max(capacity, used));
  std::memcpy(own->text(), data(), used + 1);
  own->length = used;
  release();
  shared_ = own;
}

char* VykString::writable() {
  // Even an empty string without a block gets one here, so the pointer can be used.
  reserve(length());
  return shared_->text();
}

void VykString::resize(std::size_t count) {
  const std::size_t used = length();
  if (count == used) return;
  reserve(count);
  if (count > used) std::memset(shared_->text() + used, ' ', count - used);
  shared_->text()[count] = '\0';
  shared_->length = count;
}

VykString& VykString::append(std::string_view text) {
  replace(length(), 0, text);
  return *this;
}

void VykString::replace(std::size_t index, std::size_t count, std::string_view text) {
  const VykString keep(*this);  // `text` may be a part of this string
  const std::size_t used = length();
  index = std::min(index, used);
  count = std::min(count, used - index);
  const std::size_t result = used - count + text.size();
  if (result == used && text.empty()) return;

  // `keep` counts as a user, so 2 means that no other string shares the block. A text that lies
  // inside it needs a new block, since moving the tail could overwrite it.
  const bool ownIsEnough = shared_ && shared_->users == 2 && shared_->capacity >= result &&
                           (text.data() < data() || text.data() > data() + used);
  // Growing by half and 16 more makes repeated appends cheap: adding one character to a full 100
  // takes room for 166.
  Shared* target = ownIsEnough ? shared_ : allocate(std::max(result, used + used / 2 + growthStep));
  // The tail moves before the text is written, as both may touch the same bytes. In place, the
  // head already stands where it belongs.
  std::memmove(target->text() + index + text.size(), data() + index + count, used - index - count);
  if (!text.empty()) std::memcpy(target->text() + index, text.data(), text.size());
  if (target != shared_) {
    std::memcpy(target->text(), data(), index);
    release();
    shared_ = target;
  }
  target->text()[result] = '\0';
  target->length = result;
}

int VykString::compareTo(std::string_view other, bool ignoreCase) const {
  if (!ignoreCase) return view().compare(other);
  const std::size_t common = std::min(length(), other.size());
  for (std::size_t i = 0; i < common; ++i) {
    // Compared as unsigned bytes, so those above 127 come after ASCII. If one text begins the
    // other, the shorter is less: "ab" against "ABC" gives -1.
    const int difference =
        static_cast<unsigned char>(lower(data()[i])) - static_cast<unsigned char>(lower(other[i]));
    if (difference != 0) return difference;
  }
  return length() < other.size() ? -1 : length() > other.size();
}

void VykString::substituteParameters(std::initializer_list<std::string_view> parameters) {
  substituteParameters(parameters.begin(), parameters.size());
}

void VykString::substituteParameters(const std::string_view* parameters, std::size_t count) {
  // Inserted text is searched too: "%1 %2" with "%2" and "x" becomes "%2 %2", then "x %2".
  for (std::size_t k = 1; k <= 9 && !empty(); ++k) {
    const char marker[] = {'%', static_cast<char>('0' + k)};
    const std::size_t at = find({marker, 2});
    if (at != npos) replace(at, 2, k <= count ? parameters[k - 1] : std::string_view());
  }
}

std::string_view VykString::strip(StripType type, const char* set) const {
  const char* members = set ? set : " \t\n\r";
  // The extra one takes the closing zero byte of the set into the view, which makes it a member.
  const std::string_view withZero(members, std::strlen(members) + 1);
  std::string_view rest = *this;
  if (type & leading) rest.remove_prefix(std::min(rest.find_first_not_of(withZero), rest.size()));
  // When nothing else is left, `npos` plus 1 is 0 and the whole rest is removed. For "ab " the
  // last hit is 1, so 3 - 2 = 1 character goes.
  if (type & trailing) rest.remove_suffix(rest.size() - (rest.find_last_not_of(withZero) + 1));
  return rest;
}

std::string_view VykString::strip(StripType type, char character) const {
  std::string_view rest = *this;
  if (type & leading) rest.remove_prefix(std::min(rest.find_first_not_of(character), rest.size()));
  if (type & trailing) rest.remove_suffix(rest.size() - (rest.find_last_not_of(character) + 1));
  return rest;
}

VykStringTrimmer VykString::buffer(std::size_t count) {
  resize(count);
  return VykStringTrimmer(*this);
}

VykStringTrimmer::~VykStringTrimmer() {
  // The zero byte behind the last character bounds the search, so a buffer filled completely keeps
  // its full length.
  string_.resize(std::strlen(string_.c_str()));
}

std::FILE* VykString::fileReadLine(std::FILE* stream) {
  if (!stream) return nullptr;
  char* line = nullptr;
  std::size_t room = 0;
  const ssize_t length = ::getline(&line, &room, stream);
  // `getline` may allocate even when it fails, so the line is owned before the length is looked
  // at. The stream is returned at its end too; callers must test for an empty string.
  const std::unique_ptr<char, void (*)(void*)> owner(line, &std::free);
  *this = length > 0 ? VykString(line, static_cast<std::size_t>(length)) : VykString();
  return stream;
}

VykString VykString::hex(std::uint32_t value, bool prefix) {
  // Room for "0x", eight digits and the zero byte.
  char digits[11];
  const int count = std::snprintf(digits, sizeof digits, prefix ? "0x%X" : "%X", value);
  return {digits, static_cast<std::size_t>(count)};
}

VykString vykDecimalText(std::uint64_t magnitude, bool negative) {
  char digits[21] = "-";
  // The digits start behind the minus sign, or on top of it when the number is not negative. 21
  // places hold the sign and the 20 digits of the largest magnitude.
  const auto end = std::to_chars(digits + negative, std::end(digits), magnitude).ptr;
  return {digits, static_cast<std::size_t>(end - digits)};
}

VykString operator+(const VykString& a, std::string_view b) {
  VykString result(a);
  result += b;
  return result;
}

VykString operator+(const char* a, const VykString& b) {
  return VykString(a) + b.view();
}
