// Compounds come apart as the words of a dictionary say.
#include "language/components/fyngermancracker.h"

#include <gtest/gtest.h>

#include "platform/testing/temporarydirectory.h"
#include "resources/lss.h"

namespace {

using namespace std::string_literals;

// The first byte holds flags, the second the number of parts. Flags 3 mark a word that is settled
// and has no parts; 2 lacks the bit for settled, so the cracker must find out. The s suffix keeps
// the zero byte in the string.
const std::string whole = "\3\0"s, open = "\2\0"s;

class GermanCracker : public testing::Test {
 protected:
  // Splits words with a dictionary of these ones, which is stored and read back.
  std::string crack(const std::map<std::string, std::string>& words, const std::string& word,
                    int splits = -1) {
    // open() keeps dictionaries by file name, so each call needs a new name to get its own words.
    const VykString file(directory_.path("words" + std::to_string(++files_) + ".dic"));
    EXPECT_EQ(FynGermanDictionary::make(file, words), nullptr);
    const FynGermanDictionary* dictionary = nullptr;
    EXPECT_EQ(FynGermanDictionary::open(file, dictionary), nullptr);
    // The words are in memory by now, and the file is no longer needed.
    std::filesystem::remove(file.c_str());
    FynGermanCracker cracker(*dictionary);
    // Shows that crack() clears what an earlier word left in the list.
    FynGermanCracker::Parts parts{"left over"};
    cracker.crack(word, splits, parts);
    std::string text;
    for (const std::string_view part : parts) text.append(text.empty() ? "" : " ").append(part);
    return text;
  }

  TemporaryDirectory directory_;
  int files_ = 0;
};

TEST_F(GermanCracker, SplitsWhatIsMadeOfWords) {
  // In "\1\1\6ARBEIT" the bytes say settled, one part, six letters: ARBEITS stands for ARBEIT.
  // SCHUL stands for SCHULE in the same way, and STAUBECKEN has two parts.
  const std::map<std::string, std::string> words = {
      {"AMT", whole},        {"ARBEIT", whole},         {"ARBEITS", "\1\1\6ARBEIT"},
      {"BAHN", whole},       {"BAHNHOF", whole},        {"BECKEN", whole},
      {"BILD", whole},       {"HAUS", whole},           {"HOF", whole},
      {"BILDSCHIRM", whole}, {"KERN", whole},           {"SCHIRM", whole},
      {"PROBLEM", whole},    {"SCHUL", "\1\1\6SCHULE"}, {"STAU", whole},
      {"STAUB", whole},      {"TISCH", whole},          {"STAUBECKEN", "\1\2\4STAU\6BECKEN"},
      {"TUER", whole},       {"VERSION", whole},        {"ZIMMER", whole},
  };
  // HAUSSCHUL stays whole because a short form such as SCHUL may only begin a compound. BILDSCHIRM
  // is marked as whole, so it stays together also inside HAUSBILDSCHIRM, although BILD and SCHIRM
  // are words.
  const struct {
    std::string word, parts;
  } cases[] = {
      {"HAUSTUER", "HAUS TUER"},
      {"HAUSTUERSCHIRM", "HAUS TUER SCHIRM"},
      {"HAUS", ""},
      {"TUERGRIFF", ""},
      {"HAUSTUERGRIFF", ""},
      {"BILDSCHIRM", ""},
      {"HAUSBILDSCHIRM", "HAUS BILDSCHIRM"},
      {"STAUBECKEN", "STAU BECKEN"},
      {"STAUBECKENHAUS", "STAU BECKEN HAUS"},
      {"SCHULHOF", "SCHULE HOF"},
      {"ARBEITSAMT", "ARBEIT AMT"},
      {"HAUSARBEITS", "HAUS ARBEIT"},
      {"HAUSSCHUL", ""},
      // S and N may link two words, where the second one is not short, and no other letter may.
      {"BILDSZIMMER", "BILD ZIMMER"},
      {"BILDSAMT", ""},
      {"BILDNSCHIRM", "BILD SCHIRM"},
      {"KERNELVERSION", ""},
      {"PROBLEMATISCH", ""},
      {"", ""},
      {std::string(255, 'A'), ""},
  };
  for (const auto& c : cases) EXPECT_EQ(crack(words, c.word), c.parts) << c.word;
  // 63 times HAUS are 252 letters, which still fit; once more makes 256, beyond the longest word
  // that is split.
  std::string longest;
  while (longest.size() < 252) longest += "HAUS";
  EXPECT_NE(crack(words, longest), "");
  EXPECT_EQ(crack(words, longest + "HAUS"), "");
}

TEST_F(GermanCracker, SplitsOnlySoDeep) {
  const std::map<std::string, std::string> words = {{"BAUM", whole},
                                                    {"HAUS", whole},
                                                    {"KERZE", whole},
                                                    {"SCHULHAUS", "\1\2\6SCHULE\4HAUS"},
                                                    {"TUER", whole}};
  // Each tail uses up one split. BAUMHAUSTUERKERZE passes HAUSTUERKERZE on with one less, then
  // TUERKERZE with two less, which must still be split: 3 are enough and 2 are not. SCHULHAUS
  // comes apart even with 0, as its record gives the parts.
  const struct {
    std::string word;
    int splits;
    std::string parts;
  } cases[] = {
      {"HAUSTUER", 0, ""},
      {"SCHULHAUS", 0, "SCHULE HAUS"},
      {"SCHULHAUSTUER", 1, "SCHULE HAUS TUER"},
      {"BAUMHAUSTUER", 1, ""},
      {"BAUMHAUSTUER", 2, "BAUM HAUS TUER"},
      {"BAUMHAUSTUERKERZE", 2, ""},
      {"BAUMHAUSTUERKERZE", 3, "BAUM HAUS TUER KERZE"},
  };
  for (const auto& c : cases) EXPECT_EQ(crack(words, c.word, c.splits), c.parts) << c.word << c.splits;
}

// What a dictionary may leave open is found out from the word before it, or else by searching.
TEST_F(GermanCracker, FindsOutWhatTheDictionaryLeavesOpen) {
  const std::map<std::string, std::string> words = {
      {"BECKEN", open},      {"ECKEN", open}, {"HAUS", open}, {"HAUSTUER", open},
      {"HAUSTUERHOF", open}, {"HOF", open},   {"STAU", open}, {"STAUBAU", "\1\2\4STAU\3BAU"},
      {"STAUBECKEN", open},  {"STAUB", open}, {"TUER", open}, {"STAUTUERHOF", open},
  };
  // HAUSTUERHOF follows HAUSTUER, which is open and so is taken as one part. STAUTUERHOF follows
  // STAUBECKEN, which does not begin it, so the search splits it. BECKEN is the first word and has
  // no neighbour to ask.
  const struct {
    std::string word, parts;
  } cases[] = {{"HAUSTUER", "HAUS TUER"},
               {"HAUSTUERHOF", "HAUSTUER HOF"},
               {"STAUBECKEN", "STAU BECKEN"},
               {"STAUTUERHOF", "STAU TUER HOF"},
               {"BECKEN", ""},
               {"HOFHAUSTUER", "HOF HAUS TUER"}};
  for (const auto& c : cases) EXPECT_EQ(crack(words, c.word), c.parts) << c.word;
}

TEST_F(GermanCracker, TakesNothingFromDamagedRecords) {
  // Among these are records that are too short, flags that disagree with the number of parts,
  // lengths beyond the end, letters left over and a part without letters.
  for (const std::string& record : {""s, "\1"s, "\1\1"s, "\1\0"s, "\3\1\4HAUS"s, "\1\1\5HAUS"s, "\1\1\3HAUS"s,
                                    "\1\2\4HAUS"s, "\1\1\0"s, "\1\xFF\4HAUS"s, "\1\1\xFFHAUS"s}) {
    // Such a record counts as one left open. HAUS is no word here, so nothing comes of HAUSBOOT.
    EXPECT_EQ(crack({{"BOOT", whole}, {"HAUSBOOT", record}}, "HAUSBOOT"), "")
        << testing::PrintToString(record);
    // As a head, HAUS needs only its text, so its damaged record does no harm.
    EXPECT_EQ(crack({{"BOOT", whole}, {"HAUS", record}}, "HAUSBOOT"), "HAUS BOOT");
  }
}

// Each ending is tried once, however many ways lead to it.
TEST_F(GermanCracker, EndsSoonWithAnyWord) {
  // The X at the end fits no word, so each way to divide the A's fails at last. With heads of 3 to
  // 7 letters their number grows exponentially with the length, unless failures are remembered.
  for (const std::string& record : {whole, open}) {
    std::map<std::string, std::string> words;
    for (std::size_t length = 3; length < 8; ++length) words[std::string(length, 'A')] = record;
    EXPECT_EQ(crack(words, std::string(254, 'A') + "X"), "");
    // Failures are kept for each number of splits left, so a limit multiplies the work by no more
    // than that number.
    EXPECT_EQ(crack(words, std::string(254, 'A') + "X", 50), "");
    EXPECT_NE(crack(words, std::string(255, 'A')), "");
  }
}

TEST_F(GermanCracker, NeedsADictionary) {
  EXPECT_EQ(crack({}, "HAUSTUER"), "") << "an empty one";
  const FynGermanDictionary* dictionary = nullptr;
  // The same file name serves twice, because a dictionary that failed to open is not kept and the
  // next call reads the file anew.
  for (const std::string& text : {""s, std::string(1000, 'x')}) {
    const VykString file(directory_.write("other.dic", text));
    EXPECT_EQ(VykResultCode(FynGermanDictionary::open(file, dictionary)), LSS_GDICT_OPEN);
    EXPECT_FALSE(dictionary);
  }
}

}  // namespace
