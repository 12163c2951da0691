/*
 * Puts a stop word list through its public calls. A text is written to a file, createFromDef finds
 * it and bind reads it against the shipped English system; the tests then ask isStopWord, walk the
 * iterator or look at the stored bytes. Expected words stand in capitals because that is the
 * canonical form of the English system. Restoring is also fed with bytes that were cut short or
 * made up, which it must refuse.
 */
#include "language/components/fynstopwordstd8bit.h"

#include <gtest/gtest.h>
#include <set>
#include <string>
#include <vector>

#include "language/components/testing/shippedlanguage.h"
#include "platform/testing/clientmessages.h"
#include "platform/testing/temporarydirectory.h"
#include "resources/lss.h"

namespace {

using namespace std::string_literals;

class StopWordsTest : public testing::Test {
 protected:
  // The file is found by the first call and read by the second, so `bind` has to run while the
  // directory still exists. If the file cannot be found, that message is returned and nothing is
  // bound.
  VykMsg* load(const std::string& file) {
    const TemporaryDirectory directory;
    directory.write("stop.txt", file);
    FynTextBuffer text("StopWordList = ( Standard8Bit stop.txt )");
    FynSchemaElt definition;
    EXPECT_EQ(definition.readText(text), nullptr);
    if (VykMsg* message = words_->createFromDef(VykSearchPath(VykString(directory.path())), definition)) {
      return message;
    }
    return words_->bind(*english_);
  }
  static std::multiset<std::string> wordsOf(const FynStopWordList& list) {
    std::multiset<std::string> words;
    const auto iterator = list.newStopWordIterator();
    for (std::string_view word; iterator->next(word);) words.emplace(word);
    return words;
  }
  static bool contains(const FynStopWordList& list, std::string_view word) {
    return list.isStopWord(FynTextBuffer(word));
  }
  std::vector<unsigned char> stored() const {
    std::vector<unsigned char> bytes(words_->storedSize());
    FynPackedBuffer out(bytes);
    EXPECT_EQ(words_->storeOn(out), nullptr);
    // No room left over means that storedSize foretold exactly what storeOn writes.
    EXPECT_EQ(out.left(), 0U);
    return bytes;
  }

  const VykPointer<FynLanguageSystem> english_ = makeShippedLanguage("english");
  const VykPointer<FynStopWordStd8Bit> words_{new FynStopWordStd8Bit};
};

// Lines that become the same word must not hide the others, nor be stored in their place.
TEST_F(StopWordsTest, AreStoredInCanonicalFormWithTheirRepetitions) {
  const std::multiset<std::string> expected = {"DES", "DU",  "ET", "LA", "LA", "LE",
                                               "LE",  "LES", "OU", "OU", "UN", "UNE"};
  // Lines end in \n, \r\n or a lone \r, the last one in nothing, and the empty line gives no word.
  // \xF9 is a u with a grave accent and folds to U, so the last two lines both become OU.
  ASSERT_EQ(load("la\nLA\nle\r\nLE\rles\n\ndes\ndu\nun\nune\net\nou\no\xF9"), nullptr);
  EXPECT_EQ(words_->count(), expected.size());
  EXPECT_EQ(wordsOf(*words_), expected);

  std::vector<unsigned char> bytes = stored();
  // Every shorter cut of the bytes goes to a fresh list, which must refuse it and then hold no
  // words, not even those that stood before the cut.
  for (std::size_t length = 0; length <= bytes.size(); ++length) {
    const VykPointer<FynStopWordStd8Bit> restored(new FynStopWordStd8Bit);
    FynPackedBuffer in(bytes.data(), length);
    EXPECT_EQ(restored->restoreFrom({}, in) == nullptr, length == bytes.size()) << length;
    EXPECT_EQ(wordsOf(*restored), length == bytes.size() ? expected : std::multiset<std::string>());
  }
}

TEST_F(StopWordsTest, KeepTheOrderOfAHashWalk) {
  ASSERT_EQ(load("the\nand\nof\nto \nin\nthat\nfor\nThat\nwith\nas\n"), nullptr);
  const std::vector<unsigned char> bytes = stored();
  // The count of ten is 0x0A with the high byte first, and "to " has lost its blank. The
  // comparison is made from the end because the component's own header stands before the words.
  const std::string words =
      "\0\0\0\x0A\0\0\0\3AND\0\0\0\4THAT\0\0\0\4THAT\0\0\0\3THE\0\0\0\2OF\0\0\0\2IN\0\0\0\2AS"
      "\0\0\0\2TO\0\0\0\4WITH\0\0\0\3FOR"s;
  EXPECT_EQ(std::string(bytes.end() - static_cast<std::ptrdiff_t>(words.size()), bytes.end()), words);
}

// Words of up to sixteen bytes are compared as two numbers, longer ones as bytes.
TEST_F(StopWordsTest, AreToldApartWhateverTheirLength) {
  std::string file;
  for (const std::size_t length : {1, 7, 8, 9, 15, 16, 17, 31, 32, 33, 255}) {
    file += std::string(length - 1, 'A') + "B\n";
  }
  ASSERT_EQ(load(file), nullptr);
  for (std::size_t length = 1; length < 300; ++length) {
    const std::string word = std::string(length - 1, 'A') + "B";
    // The word of length 1 is the first line of the file, so no line break stands before it for
    // find to match.
    EXPECT_EQ(contains(*words_, word), file.find("\n" + word + "\n") != file.npos || length == 1) << length;
    EXPECT_FALSE(contains(*words_, std::string(length, 'A'))) << length;
    EXPECT_FALSE(contains(*words_, "B" + word)) << length;
    EXPECT_FALSE(contains(*words_, word + '\0')) << length;
  }
  // Entry 0 of the list is an empty word whose head begins with all ones. The empty word and runs
  // of 0xFF come closest to it and must not match.
  for (const std::size_t length : {0, 8, 20}) EXPECT_FALSE(contains(*words_, std::string(length, '\xFF')));
  EXPECT_EQ(VykResultCode(load(std::string(256, 'A'))), LSS_STOPWORD_CANONIZE_ERROR);
}

TEST_F(StopWordsTest, MayBeMany) {
  ClientMessages client;
  std::string file;
  for (int i = 0; i < 5000; ++i) file += "word" + std::to_string(i) + "\n";
  ASSERT_EQ(load(file), nullptr);
  EXPECT_EQ(client.take(), "");
  EXPECT_EQ(words_->count(), 5000U);
  EXPECT_TRUE(contains(*words_, "WORD4999"));
  EXPECT_FALSE(contains(*words_, "WORD5000"));
}

TEST_F(StopWordsTest, MayBeNone) {
  ASSERT_EQ(load(""), nullptr) << "a file without words is a list without words";
  EXPECT_EQ(words_->count(), 0U);
  EXPECT_FALSE(contains(*words_, "A"));
  const std::vector<unsigned char> bytes = stored();
  EXPECT_EQ(std::string(bytes.end() - 4, bytes.end()), "\0\0\0\0"s);
  ASSERT_EQ(words_->addWord("A"), nullptr);
  EXPECT_TRUE(contains(*words_, "A"));
}

// A count that the bytes cannot hold gets no memory; an empty word was never written.
TEST_F(StopWordsTest, RefuseCountsThatCannotBe) {
  std::vector<unsigned char> info = stored();
  // Without its last four bytes, the count of an empty list, this is the header alone; each case
  // puts its own count and words behind it.
  info.erase(info.end() - 4, info.end());
  // In the last case the letter A is written \x41, as a plain A after \xFF would be read as part
  // of that escape.
  for (const std::string& data : {"\xFF\xFF\xFF\xFF"s, "\x7F\xFF\xFF\xFF\0\0\0\1A"s, "\0\0\0\2\0\0\0\1A"s,
                                  "\0\0\0\1\0\0\0\0"s, "\0\0\0\1\xFF\xFF\xFF\xFF\x41"s}) {
    std::vector<unsigned char> bytes = info;
    bytes.insert(bytes.end(), data.begin(), data.end());
    FynPackedBuffer in(bytes);
    EXPECT_EQ(VykResultCode(words_->restoreFrom({}, in)), LSS_STOPWORD_RESTOREFROM)
        << testing::PrintToString(data);
  }
}

}  // namespace
