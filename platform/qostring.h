// Small functions on bytes and texts. All compare bytes as unsigned values and depend on no locale.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "platform/export.h"
#include "platform/vykstring.h"

// For reader libraries. A count is the room at `target`; without room for it there is no zero byte.
FYN_EXPORT void qoCopyStr(unsigned char* target, const unsigned char* source, std::int32_t most);
FYN_EXPORT void qoCatStr(unsigned char* target, const unsigned char* source, std::int32_t most);
// The first difference of the bytes; where one text ends before, it sorts first.
FYN_EXPORT int qoMemCmp(const void* a, const void* b, std::uint32_t count);
FYN_EXPORT int qoMemCmp(const void* a, std::uint32_t countA, const void* b, std::uint32_t countB);
FYN_EXPORT int qoStrCmp(const unsigned char* a, const unsigned char* b);
FYN_EXPORT int qoStrNCmp(const unsigned char* a, const unsigned char* b, std::uint32_t most);
// a to z count as A to Z, so '_' sorts before the letters.
FYN_EXPORT int qoStrICmp(const unsigned char* a, const unsigned char* b);
FYN_EXPORT int qoStrNICmp(const unsigned char* a, const unsigned char* b, std::uint32_t most);

// With a to z for A to Z.
VykString qoLowerCase(std::string_view text);

// Whether the word at the start of the text is the upper-case keyword or a beginning of it, in any case.
bool qoKeywordMatch(std::string_view text, std::string_view keyword);

// Takes the text up to the next delimiter off the front of `rest`, with all the delimiters behind it; false
// when nothing is left. Where a delimiter comes first, the token is empty.
bool qoNextToken(std::string_view& rest, std::string_view delimiters, std::string_view& token);

// Digits only, and at most 2147483647; the empty text counts.
bool qoIsDecimal(std::string_view text);

// The place of a pattern of any length in a text, or -1; the empty pattern is nowhere. Case counts.
std::int32_t qoBmhSearch(std::string_view pattern, std::string_view text);

// Moves a position in a list as every seek of the API does: whence 0 from the start, 1 from where it is, 2
// back from the last item. 1 when it is on an item, 0 when it was stopped at an end, -1 for a move that makes
// no sense.
int qoListSeek(std::int32_t count, std::int32_t& position, int whence, std::int32_t offset);
