/*
 * Checks the C interface through the built shared library, through a caller compiled as C, and by
 * direct calls from C++. The library tests run shell tools and a second copy of the engine, and
 * are left out under the address sanitizer. The other tests share two databases through a fixture,
 * and those on texts and tokens add two texts made on the English one. Most are tables of inputs
 * and expected results, where positions, lengths and untouched buffers count as much as return
 * codes.
 */
#include "engine/api/fyn24b.h"

#include <cctype>
#include <cstdio>
#include <cstring>
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <memory>
#include <set>
#include <string>
#include <utility>

#include "documents/components/testing/testdatabase.h"
#include "platform/testing/clientmessages.h"
#include "resources/lss.h"

extern "C" int writeTermsInC(sDatabase* database, const char* string, char* target, int size);

namespace {

using namespace std::string_literals;

#ifndef __SANITIZE_ADDRESS__  // which exports names of its own, and cannot be loaded twice
// The set drops order and duplicates, so results of different commands compare directly. A command
// that prints nothing gives an empty set, not an error.
std::set<std::string> linesOf(const char* command) {
  std::set<std::string> lines;
  const std::unique_ptr<FILE, int (*)(FILE*)> output(popen(command, "r"), pclose);
  for (char line[10000]; std::fgets(line, sizeof line, output.get());) {
    line[std::strcspn(line, "\n")] = '\0';
    lines.insert(line);
  }
  return lines;
}

// An application sees the functions of the public header, a reader library the classes and functions that are
// marked, and nobody anything else.
TEST(SharedLibrary, ExportsWhatIsDeclaredAndNothingElse) {
  // With -z grep takes the whole header as one record, so a declaration that runs over several
  // lines still matches. The lookahead wants a parameter list without inner parentheses and then a
  // semicolon. The zero bytes between matches become line ends.
  const std::set<std::string> declared =
      linesOf(R"(grep -ozP '\w+(?=\([^()]*\);)' ')" FYN_SOURCE R"(/engine/api/fyn24b.h' | tr '\0' '\n')");
  std::set<std::string> marked =
      linesOf(R"(grep -rhozP --include='*.h' 'FYN_EXPORT\K([^;{(:]|::)*' ')" FYN_SOURCE
              R"(' | tr -cs 'A-Za-z0-9_' '\n')");
  marked.erase("std");

  std::set<std::string> exported, inside;
  // nm prints a 16-digit address, a blank, a type letter and a blank, so the name starts in column
  // 20. Cutting at the parenthesis folds overloads into one entry.
  for (const std::string& symbol :
       linesOf("nm -DC --defined-only '" FYN_LIBRARY "' | cut -c 20- | cut -d '(' -f 1")) {
    // A member belongs to its class.
    std::string part;
    bool isMarked = false;
    // The blank added at the end closes the last word, which would otherwise never be looked up.
    for (const char c : symbol + " ") {
      if (std::isalnum(static_cast<unsigned char>(c)) || c == '_') {
        part += c;
      } else {
        isMarked |= marked.contains(std::exchange(part, {}));
      }
    }
    if (declared.contains(symbol)) {
      exported.insert(symbol);
    } else if (!isMarked) {
      inside.insert(symbol);
    }
  }
  // Guards against a pattern or path that finds nothing: two empty sets would be equal below.
  EXPECT_GT(declared.size(), 40U);
  // Since exported takes in declared names alone, this fails only when the library lacks a
  // declared function.
  EXPECT_EQ(exported, declared);
  EXPECT_EQ(inside, std::set<std::string>());
}

TEST(SharedLibrary, Loads) {
  // In a namespace of its own, beside the copy of the engine in this program.
  void* library = dlmopen(LM_ID_NEWLM, FYN_LIBRARY, RTLD_NOW);
  ASSERT_NE(library, nullptr) << dlerror();
  // decltype takes the signature from the header, so the cast follows a changed declaration. The
  // token has to go back to the same copy of the engine, before dlclose.
  const auto makeToken = reinterpret_cast<decltype(&sTokenNew)>(dlsym(library, "sTokenNew"));
  const auto deleteToken = reinterpret_cast<decltype(&sTokenDelete)>(dlsym(library, "sTokenDelete"));
  sToken* token = makeToken();
  EXPECT_NE(token, nullptr);
  EXPECT_EQ(deleteToken(token), 0);
  dlclose(library);
}
#endif

class ApiTest : public testing::Test {
 protected:
  ApiTest() { english_.set(SCHEMA_KEY_IndexStemming, 1); }

  TestDatabase english_, german_{"test.db", {}, "german"};
};

TEST_F(ApiTest, ServesAnApplicationInC) {
  char terms[100];
  EXPECT_EQ(writeTermsInC(&english_, "The running dogs of 1995", terms, sizeof terms), 0);
  EXPECT_STREQ(terms, "RUN DOG 1995 ");
}

// Texts

class TextTest : public ApiTest {
 protected:
  // Runs before the databases of the base class are destroyed, so the texts go while their
  // database is still there.
  ~TextTest() override {
    sTextDelete(text_);
    sTextDelete(other_);
  }

  // Replaces the whole content, whatever was there before. The size is passed along, so zero bytes
  // inside are kept.
  void put(const std::string& bytes) {
    EXPECT_EQ(sTextPutBuffer(text_, bytes.data(), static_cast<int>(bytes.size())), 0);
  }
  static std::string bytes(sText* text) {
    return {sTextGetMemPtr(text), static_cast<std::size_t>(sTextLength(text))};
  }

  sText* text_ = sTextNew(&english_, 0);
  sText* other_ = sTextNew(&english_, 0);
};

// Results are clamped to 0 and the length. From the current position or the end the sign of the
// offset is ignored: QOSEEK_CUR with -5 goes forward from 4 to 9, QOSEEK_END with -3 goes back
// from 10 to 7. INT32_MIN has no positive counterpart in an int, hence its own cases. An unknown
// whence leads to 0.
TEST_F(TextTest, KeepsThePositionInside) {
  const struct {
    int whence, offset, position;  // from position 4 of 10
  } cases[] = {
      {QOSEEK_SET, 7, 7},          {QOSEEK_SET, 11, 10},       {QOSEEK_SET, -1, 0}, {QOSEEK_CUR, 5, 9},
      {QOSEEK_CUR, -5, 9},         {QOSEEK_CUR, 7, 10},        {QOSEEK_END, 3, 7},  {QOSEEK_END, -3, 7},
      {QOSEEK_CUR, INT32_MIN, 10}, {QOSEEK_END, INT32_MIN, 0}, {7, 10, 0},
  };
  put("0123456789");
  for (const auto& c : cases) {
    sTextSeek(text_, QOSEEK_SET, 4);
    EXPECT_EQ(sTextSeek(text_, c.whence, c.offset), c.position) << c.whence << " " << c.offset;
    EXPECT_EQ(sTextTell(text_), c.position);
  }
}

TEST_F(TextTest, KeepsTheLengthInsideTheCapacity) {
  EXPECT_EQ(sTextSize(text_), 0);
  put("0123456789");
  // Read back rather than fixed, as the room may exceed the ten bytes stored. A longer length is
  // cut to it, a negative one becomes 0.
  const int capacity = sTextSize(text_);
  sTextNewLength(text_, 4);
  EXPECT_EQ(bytes(text_), "0123");
  sTextNewLength(text_, 1000000);
  EXPECT_EQ(sTextLength(text_), capacity);
  sTextNewLength(text_, -1);
  EXPECT_EQ(sTextLength(text_), 0);

  put("0123456789");
  // Shrinking below the content succeeds but loses nothing, and a failed request leaves the text
  // as it was.
  EXPECT_EQ(sTextResize(text_, 2), 0);
  EXPECT_EQ(bytes(text_), "0123456789");
  EXPECT_EQ(sTextResize(text_, INT32_MAX), VYK_MEMORY);
  EXPECT_EQ(bytes(text_), "0123456789");
}

// sTextPut overwrites from the target's position and extends the text where needed: at 8 of 10,
// three bytes replace "89" and make the length 11. The position then stands behind the copied
// bytes. The source is read from its start, wherever its own position is.
TEST_F(TextTest, CopiesNoMoreThanThereIs) {
  put("abc");
  EXPECT_EQ(sTextPutZString(other_, "0123456789"), 0);
  sTextSeek(other_, QOSEEK_SET, 8);
  EXPECT_EQ(sTextPut(other_, text_, 100), 0);
  EXPECT_EQ(bytes(other_), "01234567abc");
  sTextSeek(other_, QOSEEK_SET, 2);
  EXPECT_EQ(sTextPut(other_, text_, 2), 0);
  EXPECT_EQ(bytes(other_), "01ab4567abc");
  EXPECT_EQ(sTextTell(other_), 4);

  // A text into itself, past its room.
  put("0123456789ABCDEF");
  // Source and target share one buffer that has to grow from 16 to 32 bytes, so a source pointer
  // taken before the growth could be stale. Here -1 copies the whole text.
  sTextSeek(text_, QOSEEK_END, 0);
  EXPECT_EQ(sTextPut(text_, text_, -1), 0);
  EXPECT_EQ(bytes(text_), "0123456789ABCDEF0123456789ABCDEF");

  EXPECT_EQ(sTextToSchemaString(text_, other_), 0);
  EXPECT_EQ(bytes(other_), bytes(text_));
  put("x\0y"s);
  EXPECT_EQ(sTextFromSchemaString(other_, text_), 0);
  EXPECT_EQ(bytes(other_), "x\0y"s);
}

// The position ends up at the new end, 6, and not at the start of what is kept.
TEST_F(TextTest, DropsWhatStandsBeforeThePosition) {
  put("0123456789");
  sTextSeek(text_, QOSEEK_SET, 4);
  EXPECT_EQ(sTextDelBeginOfBuff(text_), 0);
  EXPECT_EQ(bytes(text_), "456789");
  EXPECT_EQ(sTextTell(text_), 6);
}

// A size of n takes at most n - 1 bytes and the zero byte: 3 gives "ab", 4 just holds "abc". At 0
// or below nothing is written. The length reported is the room needed, 4, even when the copy is
// cut and the call returns 0, so a caller must compare it with its size.
TEST_F(TextTest, EndsCopiesWithAZeroByte) {
  char target[] = "##########";
  int length = 0;
  put("abc");
  const struct {
    int size;
    std::string content;
  } cases[] = {{INT32_MIN, "##########"}, {0, "##########"},   {1, "\0#########"s},
               {3, "ab\0#######"s},       {4, "abc\0######"s}, {10, "abc\0######"s}};
  for (const auto& c : cases) {
    std::memset(target, '#', 10);
    EXPECT_EQ(sContentsAsZString(text_, target, c.size, &length), 0);
    EXPECT_EQ(std::string(target, 10), c.content) << c.size;
    EXPECT_EQ(length, 4);
  }
  EXPECT_EQ(sTextLength(text_), 3);

  sTextSeek(text_, QOSEEK_SET, 1);
  // Unlike the copy above, this changes the text itself: the zero byte goes to the end, not to the
  // position, and counts in the length.
  EXPECT_EQ(sTextNullTerminate(text_), 0);
  EXPECT_EQ(bytes(text_), "abc\0"s);
  EXPECT_EQ(sTextTell(text_), 1);
}

// Tokens

TEST_F(TextTest, GivesTokensWithTheirSource) {
  sTokenList* list = sTokenListNew(INT32_MAX);
  sToken* token = sTokenNew();
  int firstTruncated = 0;
  put("The dogs, 42 run");
  ASSERT_EQ(sTextScanTokens(text_, list, &firstTruncated, sScanKeepDelimiters | sScanKeepStopWords), 0);
  // Index of the token that touches the end of the text, "run", which more input might continue.
  EXPECT_EQ(firstTruncated, 6);

  // With delimiters and stop words kept, the source ranges join without a hole and cover all 16
  // bytes.
  const struct {
    std::string text;
    int source, sourceLength;
    std::string kind;
  } tokens[] = {{"THE", 0, 3, "stop"},   {" ", 3, 1, "gap"},  {"DOGS", 4, 4, "term"},    {", ", 8, 2, "gap"},
                {"42", 10, 2, "number"}, {" ", 12, 1, "gap"}, {"RUN", 13, 3, "term cut"}};
  ASSERT_EQ(sTokenListLength(list), 7);
  for (int i = 0; i < 7; ++i) {
    ASSERT_EQ(sTokenListGetToken(list, i, token), 0);
    ASSERT_EQ(sTokenGetText(token, other_), 0);
    unsigned value = 0;
    // The number is asked first because numbers can be index terms too, as 1995 is in the C test.
    // The value must stay 0 for the other tokens.
    std::string kind = sTokenIsNumber(token, &value) ? "number" : sTokenIsIndexTerm(token) ? "term" : "";
    if (sTokenIsStopword(token)) kind += "stop";
    if (sTokenIsDelimiters(token)) kind += "gap";
    if (sTokenIsMaybeTruncated(token)) kind += " cut";
    EXPECT_EQ(kind, tokens[i].kind) << i;
    EXPECT_EQ(value, tokens[i].kind == "number" ? 42U : 0U);
    EXPECT_EQ(bytes(other_), tokens[i].text);
    EXPECT_EQ(sTokenLength(token), static_cast<int>(tokens[i].text.size()));
    EXPECT_EQ(sTokenSourcePosition(token), tokens[i].source);
    EXPECT_EQ(sTokenSourceLength(token), tokens[i].sourceLength);
  }

  // A wrong index must leave token and text untouched, so both still hold "RUN" from the last
  // round.
  for (const int wrong : {-1, 7, INT32_MAX}) {
    EXPECT_EQ(sTokenListGetToken(list, wrong, token), LSS_RANGE_ERROR);
    EXPECT_EQ(sTokenListGetText(list, wrong, other_), LSS_RANGE_ERROR);
  }
  EXPECT_EQ(bytes(other_), "RUN");
  EXPECT_EQ(sTokenLength(token), 3);
  sTokenDelete(token);
  sTokenListDelete(list);
}

// The scan without flags leaves "dogs" as token 0 and 42 as token 1. A token fetched from the list
// stays usable, and can still be stemmed, after database, text and list are gone.
TEST_F(TextTest, LetsTokensOutliveTheDatabase) {
  sTokenList* list = sTokenListNew(0);
  sToken* token = sTokenNew();
  EXPECT_EQ(sTokenStem(token), 0);  // one that no scan made
  EXPECT_EQ(sTokenIsNumber(token, nullptr), 0);
  {
    TestDatabase closed;
    sText* text = sTextNew(&closed, 0);
    int firstTruncated = 0;
    sTextPutZString(text, "dogs 42");
    ASSERT_EQ(sTextScanTokens(text, list, &firstTruncated, 0), 0);
    sTextDelete(text);
  }
  sTokenListGetToken(list, 1, token);
  unsigned value = 0;
  EXPECT_EQ(sTokenIsNumber(token, &value), 1);
  EXPECT_EQ(value, 42U);
  sTokenListGetToken(list, 0, token);
  sTokenListDelete(list);
  EXPECT_EQ(sTokenIsStemmed(token), 0);
  EXPECT_EQ(sTokenStem(token), 0);
  EXPECT_EQ(sTokenIsStemmed(token), 1);
  sTokenGetText(token, other_);
  EXPECT_EQ(bytes(other_), "DOG");
  sTokenDelete(token);
}

// Words

using ScanFunction = decltype(sScanWordDB);

// Every word that the function gives, with the place of the cursor behind it.
std::string words(ScanFunction scan, sDatabase& database, const std::string& text) {
  // Builds "DOG 3 CAT 7 " from "dog cat". The scan moves the cursor itself and ends the loop by
  // returning something other than 1.
  std::string all;
  int cursor = 0, length = 0;
  char word[1000];
  while (scan(&database, text.data(), static_cast<int>(text.size()), &cursor, word, sizeof word, &length) ==
         1) {
    // The length includes the closing zero byte, which becomes the blank behind the word. A length
    // of 0 adds nothing, so only the cursor shows.
    for (char* c = word; c < word + length; ++c) all += *c ? *c : ' ';
    all += std::to_string(cursor) + " ";
  }
  return all;
}

// When only delimiters, or for terms only stop words, remain, the scan still returns 1 with length
// 0 and the cursor at the end: "sea of" gives "SEA 3 6 ". The cursor follows the source word, so
// DOG ends at 8.
TEST_F(ApiTest, TakesTheNextWordOutOfAText) {
  const struct {
    std::string text, words, terms;
  } cases[] = {
      {"dog cat", "DOG 3 CAT 7 ", "DOG 3 CAT 7 "},
      {"the dogs of the sea", "THE 3 DOGS 8 OF 11 THE 15 SEA 19 ", "DOG 8 SEA 19 "},
      {"sea of", "SEA 3 OF 6 ", "SEA 3 6 "},
      {" ,;", "3 ", "3 "},
      {"", "", ""},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(words(sScanWordDB, english_, c.text), c.words) << c.text;
    EXPECT_EQ(words(sScanTermDB, english_, c.text), c.terms) << c.text;
  }
  // The setting takes effect on a database already in use.
  english_.set(SCHEMA_KEY_IndexStemming, 0);
  EXPECT_EQ(words(sScanTermDB, english_, "the dogs"), "DOGS 8 ");
}

// Whatever stands between, and however long a word is.
TEST_F(ApiTest, FindsWordsFarBehindTheCursor) {
  std::string stopWords;
  for (int i = 0; i < 1000; ++i) stopWords += "of the ";
  const std::string longWord(900, 'x');
  // Shifting 7000 bytes of stop words one by one would make any fixed window of the scan cut them
  // at different places.
  for (std::size_t offset = 0; offset < 200; ++offset) {
    const std::string text = std::string(offset, ' ') + stopWords + longWord + " end";
    std::string expected(900, 'X');
    expected += " " + std::to_string(text.size() - 4) + " END " + std::to_string(text.size()) + " ";
    ASSERT_EQ(words(sScanTermDB, english_, text), expected) << offset;
  }
}

TEST_F(ApiTest, SaysHowMuchRoomAWordNeeds) {
  char word[] = "####";
  int cursor = 0, length = 0;
  // "DOG" and its zero byte need 4 bytes. The negative length says so, and cursor and buffer stay
  // as they were, so the call can be repeated with more room.
  EXPECT_EQ(sScanWordDB(&english_, "dog", 3, &cursor, word, 3, &length), 0);
  EXPECT_EQ(length, -4);
  EXPECT_EQ(cursor, 0);
  EXPECT_STREQ(word, "####");
  // The end of the text, 3, counts as outside. The two functions differ here: sScanTermDB leaves
  // the length alone, sScanWordDB sets it to 0.
  for (const int outside : {-1, 3, 4}) {
    length = 5;
    EXPECT_EQ(sScanTermDB(&english_, "dog", 3, &(cursor = outside), word, 4, &length), 0);
    EXPECT_EQ(length, 5);
    EXPECT_EQ(sScanWordDB(&english_, "dog", 3, &cursor, word, 4, &length), 0);
    EXPECT_EQ(length, 0);
  }
}

TEST_F(ApiTest, CanonizesWordsAndKnowsStopWords) {
  // No zero byte is counted here: "the" fits a size of 3. German umlauts grow, so "T\xFCr" needs 4
  // bytes, and the call returns 1 with -4 and leaves the word alone. The literal of the fourth
  // case is split because b and e would be read as further hex digits.
  const struct {
    TestDatabase& database;
    std::string word, canonical;
    int size, result, length;
    int isStopWord;
  } cases[] = {
      {english_, "Caf\xE9", "CAFE", 10, 0, 4, 0},
      {english_, "the", "THE", 3, 0, 3, 1},
      {english_, "dog", "dog", 2, 1, -3, 0},
      {german_,
       "\xFC"
       "ber",
       "UEBER", 10, 0, 5, 1},
      {german_, "T\xFCr", "T\xFCr", 3, 1, -4, 0},
  };
  for (const auto& c : cases) {
    // Zeros behind the at most ten copied bytes let the buffer be compared as a string.
    char buffer[11] = {};
    int length = static_cast<int>(c.word.copy(buffer, 10));
    EXPECT_EQ(sCanonizeWordDB(&c.database, buffer, c.size, &length), c.result) << c.word;
    EXPECT_EQ(length, c.length);
    EXPECT_EQ(buffer, c.canonical);
    EXPECT_EQ(sStopWordDB(&c.database, buffer, static_cast<int>(c.canonical.size())), c.isStopWord);
  }
}

}  // namespace
