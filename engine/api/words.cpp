// The word functions of the C API.
#include <algorithm>
#include <string>
#include <string_view>

#include "engine/api/boundary.h"
#include "engine/api/fyn24b.h"
#include "engine/fynnextword.h"

namespace {

std::string_view viewOf(const char* text, int length) {
  // A negative length becomes an empty view; cast directly, -1 would turn into the largest size
  // there is.
  return {text, static_cast<std::size_t>(std::max(length, 0))};
}

// Whether there is something to scan, and room for what is found.
bool isPlace(const char* text, int length, const int* cursor, const char* output, const int* outputLength) {
  // The cursor must stand on a byte of the text. At 5 in a text of 5 bytes there is nothing left,
  // and an empty text has no valid cursor at all.
  return text && cursor && output && outputLength && *cursor >= 0 && *cursor < length;
}

int scanWord(FynLanguageSystem& languageSystem, std::string_view text, int* cursor, unsigned flags,
             char* output, int outputSize, int* outputLength) {
  *outputLength = 0;
  std::string word;
  // Works on a copy, so the caller's cursor moves only when a word is handed out.
  auto position = static_cast<std::size_t>(*cursor);
  if (!FynSucceeds([&] { return FynNextWord(languageSystem, text, position, flags, word); })) return 0;

  const int length = static_cast<int>(word.size());
  // A word of 12 bytes with room for 8 gives 0 and a length of -12. The cursor stays, so the
  // caller can repeat the call with more room and get the same word.
  if (length > outputSize) {
    *outputLength = -length;
    return 0;
  }
  std::copy(word.begin(), word.end(), output);
  *outputLength = length;
  *cursor = static_cast<int>(position);
  return 1;
}

}  // namespace

int sScanTermDB(sDatabase* handle, const char* text, int textLength, int* cursor, char* output,
                int outputSize, int* outputLength) {
  if (!isPlace(text, textLength, cursor, output, outputLength)) return 0;
  return FynWithWords(handle, 0, [&](FynDatabaseInfo& database) {
    // Unlike sScanWordDB this takes compounds apart and doesn't ask to keep stop words; it stems
    // just when the index of the database does.
    unsigned flags = FynLanguageSystem::decompoundWords;
    if (database.schema().isIndexStemming()) flags |= FynLanguageSystem::stemWords;
    return scanWord(database.languageSystem(), viewOf(text, textLength), cursor, flags, output, outputSize,
                    outputLength);
  });
}

int sScanWordDB(sDatabase* handle, const char* text, int textLength, int* cursor, char* output,
                int outputSize, int* outputLength) {
  // Cleared before the check, so a loop that reaches the end of the text sees 0 as the length, not
  // that of the previous word.
  if (outputLength) *outputLength = 0;
  if (!isPlace(text, textLength, cursor, output, outputLength)) return 0;
  return FynWithWords(handle, 0, [&](FynDatabaseInfo& database) {
    return scanWord(database.languageSystem(), viewOf(text, textLength), cursor,
                    FynLanguageSystem::keepStopWords, output, outputSize, outputLength);
  });
}

int sStopWordDB(sDatabase* handle, const char* word, int length) {
  if (!word) return 0;
  return FynWithWords(handle, 0, [&](FynDatabaseInfo& database) {
    FynTextBuffer buffer;
    buffer.borrow(const_cast<char*>(word), std::max(length, 0));  // to be read only
    return int{database.languageSystem().stopWords().isStopWord(buffer)};
  });
}

// The result is the other way round than in the functions above: 0 is success and 1 is failure.
// `length` brings in the length of the word and takes out that of the canonical one.
int sCanonizeWordDB(sDatabase* handle, char* word, int size, int* length) {
  if (!word || !length) return 1;
  return FynWithWords(handle, 1, [&](FynDatabaseInfo& database) {
    FynTextBuffer canonical;
    if (VykMsg* message = canonical.assign(viewOf(word, *length))) {
      VykReportWarning(message);
      return 1;
    }
    // A length of 0 marks a word that couldn't be canonized, as opposed to the negative one for
    // lack of room.
    if (!FynSucceeds([&] { return database.languageSystem().canonize(canonical); })) {
      *length = 0;
      return 1;
    }
    const bool fits = canonical.length() <= size;
    // Overwrites the word in place and adds no zero byte. If 10 bytes don't fit into 8, the word
    // stays as it was and the length becomes -10.
    if (fits) std::copy_n(canonical.data(), canonical.length(), word);
    *length = fits ? canonical.length() : -canonical.length();
    return int{!fits};
  });
}

int sHighLightDB(sDatabase* handle, const char* text, int* start, int* end) {
  return FynWithDatabase(handle, 0, [&](FynClientDatabase& database) {
    if (!text || !start || !end) return 0;
    // Success alone isn't enough: an empty range, such as 4 to 4, means that no word was found.
    return int{FynSucceeds([&] { return database.searcher().findQueryWord(text, *start, *end); }) &&
               *end > *start};
  });
}
