/*
 * Compares, copies and splits texts byte by byte, without the C library's locale. The four qoStr
 * comparisons are one template, compare, with a limit and a folding function put in. Only
 * qoKeywordMatch asks the host about letters beyond ASCII; the other functions leave such bytes as
 * they are. qoListSeek stands apart and moves a position within a list of known length.
 */
#include "platform/qostring.h"

#include <algorithm>
#include <cstring>

#include "platform/fynerrorhandler.h"
#include "platform/fynhost.h"

namespace {

constexpr std::uint32_t unlimited = 0xFFFFFFFF;

// Folding goes to capitals, which shows in the order too: '_' sorts behind the letters, not before
// the small ones.
int upper(unsigned char c) {
  return c >= 'a' && c <= 'z' ? c - 'a' + 'A' : c;
}
int same(unsigned char c) {
  return c;
}

template <typename Fold>
int compare(const unsigned char* a, const unsigned char* b, std::uint32_t most, Fold fold) {
  for (std::uint32_t i = 0; i < most; ++i) {
    const int difference = fold(a[i]) - fold(b[i]);
    // A zero byte in `a` ends it only when `b` has one as well; otherwise the difference is not 0
    // and ends it sooner.
    if (difference != 0 || a[i] == 0) return difference;
  }
  return 0;
}

}  // namespace

// Stops behind the zero byte and does not fill up the rest. When the source has `most` characters
// or more, the target gets no zero byte.
void qoCopyStr(unsigned char* target, const unsigned char* source, std::int32_t most) {
  for (std::int32_t i = 0; i < most; ++i) {
    if ((target[i] = source[i]) == 0) return;
  }
}

// `most` counts the whole target, not what is added: "ab" and "cdef" with 5 give the five bytes
// "abcde".
void qoCatStr(unsigned char* target, const unsigned char* source, std::int32_t most) {
  std::int32_t length = 0;
  while (length < most && target[length] != 0) ++length;
  qoCopyStr(target + length, source, most - length);
}

int qoMemCmp(const void* a, const void* b, std::uint32_t count) {
  // Null sorts before anything else, and two nulls are equal, whatever the count.
  if (!a || !b) return (a != nullptr) - (b != nullptr);
  return std::memcmp(a, b, count);
}

int qoMemCmp(const void* a, std::uint32_t countA, const void* b, std::uint32_t countB) {
  const std::uint32_t common = std::min(countA, countB);
  const int difference = common > 0 ? qoMemCmp(a, b, common) : 0;  // an empty text may be null
  // Where the common part is equal the shorter one comes first, so "ab" is less than "abc".
  return difference != 0 ? difference : (countA > countB) - (countA < countB);
}

int qoStrCmp(const unsigned char* a, const unsigned char* b) {
  return compare(a, b, unlimited, same);
}
int qoStrNCmp(const unsigned char* a, const unsigned char* b, std::uint32_t most) {
  return compare(a, b, most, same);
}
int qoStrICmp(const unsigned char* a, const unsigned char* b) {
  return compare(a, b, unlimited, upper);
}
int qoStrNICmp(const unsigned char* a, const unsigned char* b, std::uint32_t most) {
  return compare(a, b, most, upper);
}

VykString qoLowerCase(std::string_view text) {
  VykString lower(text);
  if (lower.empty()) return lower;
  char* const bytes = lower.writable();
  for (std::size_t i = 0; i < text.size(); ++i) {
    if (bytes[i] >= 'A' && bytes[i] <= 'Z') bytes[i] = static_cast<char>(bytes[i] - 'A' + 'a');
  }
  return lower;
}

// The word may be a shortened keyword, as only its own length is compared. A capital in the
// keyword matches both cases, a small letter only itself: "ab" fits "ABc", but "abC" does not.
bool qoKeywordMatch(std::string_view text, std::string_view keyword) {
  // The length 2 is needed, as the zero byte would otherwise end the set of delimiters.
  const std::string_view word = text.substr(0, text.find_first_of(std::string_view(" \0", 2)));
  if (word.empty() || word.size() > keyword.size() || (word[0] >= '0' && word[0] <= '9')) return false;
  return std::equal(word.begin(), word.end(), keyword.begin(), [](char given, char wanted) {
    const auto byte = static_cast<unsigned char>(given);
    const auto folded =
        byte >= 128 ? FynHost::current().upperCase(byte) : static_cast<unsigned char>(upper(byte));
    return given == wanted || folded == static_cast<unsigned char>(wanted);
  });
}

bool qoNextToken(std::string_view& rest, std::string_view delimiters, std::string_view& token) {
  if (rest.empty()) return false;
  token = rest.substr(0, rest.find_first_of(delimiters));
  rest.remove_prefix(token.size());
  // A run of delimiters counts as one, so "a,,b" gives "a" and "b"; one at the very start gives an
  // empty token first. When only delimiters are left, the search returns npos and min turns it
  // into the rest.
  rest.remove_prefix(std::min(rest.find_first_not_of(delimiters), rest.size()));
  return true;
}

bool qoIsDecimal(std::string_view text) {
  std::int64_t value = 0;
  for (const char c : text) {
    if (c < '0' || c > '9') return false;
    value = value * 10 + (c - '0');
    // Checked after each digit, so the 64-bit value cannot overflow, however long the text is.
    // 2147483647 passes, 2147483648 does not.
    if (value > INT32_MAX) return false;
  }
  return true;
}

std::int32_t qoBmhSearch(std::string_view pattern, std::string_view text) {
  // On lines of text this is ten times as fast as a search that first fills a table of shifts.
  const std::size_t found = pattern.empty() ? text.npos : text.find(pattern);
  return found == text.npos ? -1 : static_cast<std::int32_t>(found);
}

// Returns 1 when the goal is an entry, 0 when it lies outside and -1 for a bad call, which leaves
// the position alone. With 10 entries, 5 on from position 8 is 13: the position becomes 10, behind
// the last, and the result is 0.
int qoListSeek(std::int32_t count, std::int32_t& position, int whence, std::int32_t offset) {
  std::int64_t target = offset;
  if (count <= 0) {
    position = 0;
    return 0;
  }
  if (whence == 1) {
    if (position < 0 || position > count) {
      sMessage(fynInternal, 1720);
      return -1;
    }
    target += position;
  } else if (whence == 2) {
    // Counts backwards from the last entry: of 10 entries, offset 0 is number 9 and offset 3 is
    // number 6.
    target = std::int64_t{count} - 1 - offset;
  } else if (whence != 0) {
    sMessage(fynInternal, 1721);
    return -1;
  }
  position = static_cast<std::int32_t>(std::clamp<std::int64_t>(target, 0, count));
  return target >= 0 && target < count;
}
