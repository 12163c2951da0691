/*
 * Checks the system schema against small files that a fixture writes into a temporary directory,
 * and against the defaults file that is installed. The fixture numbers the lines itself and keeps
 * the schema alive, since the object registers itself for the process and gives up its slot when
 * released. The tests take lines as strings, as settings and as a layer for another schema, then
 * look at how definition files are cut into lines, and end with the installed file's numbers,
 * switches, letters and format places.
 */
#include "schema/fynsystemschema.h"

#include <gtest/gtest.h>
#include <map>
#include <sstream>
#include <string>
#include <vector>

#include "platform/testing/temporarydirectory.h"
#include "schema/fyncharmap.h"
#include "schema/fyndeffile.h"

namespace {

class FynSystemSchemaTest : public testing::Test {
 protected:
  // Line n of the file is `lines[n]`; the others hold just their number.
  VykMsg* load(const std::vector<std::pair<int, std::string>>& lines, int count = 301) {
    std::string text;
    for (int n = 0; n < count; ++n) {
      // The number in front is what loading strips. Without it, a text such as 5000 would itself
      // be taken for the line's number and vanish.
      text += std::to_string(n);
      for (const auto& [number, line] : lines) {
        if (number == n) text += " " + line;
      }
      text += "\n";
    }
    directory_.write("defaults.fyn", text);
    schema_ = VykPointer<FynSystemSchema>(new FynSystemSchema(VykString(directory_.path()), "defaults.fyn"));
    return schema_->load();
  }

  TemporaryDirectory directory_;
  VykPointer<FynSystemSchema> schema_;
};

TEST_F(FynSystemSchemaTest, ServesLinesByNumberAndAsSettings) {
  // Besides plain values this mixes in a yes in small letters, a text that differs from the null
  // marker just in case, and a word where a number belongs.
  ASSERT_EQ(load({{pageMemoryLine, "5000"},
                  {readBufferLine, "1024, 512"},
                  {domainLeavesLine, "The hits "},
                  {fileLockLine, "Y"},
                  {indexStemmingLine, "y"},
                  {nullMarkerLine, "NULL"},
                  {stopWordFileLine, "null"},
                  {cacheChunkLine, "many"},
                  {fieldsLine, "text (DS)"},
                  {fieldListLine, "short text"},
                  {languageLine, "english latin1"}}),
            nullptr);
  EXPECT_EQ(schema_->string(12), "The hits ") << "blanks at the end belong to a text";
  EXPECT_EQ(schema_->string(500), "");
  EXPECT_EQ(FynGetSystemSchema(), schema_.get());
  const FynSchemaHost host;
  FynHost::install(&host);
  EXPECT_EQ(FynSystemNumber(pageMemoryLine, 1), 5000);
  EXPECT_EQ(FynSystemNumber(readBufferLine, 1), 1) << "a list is no number";
  EXPECT_EQ(FynSystemNumber(poolSizesLine, 1), 1);
  EXPECT_TRUE(FynSystemYes(fileLockLine) && FynSystemYes(indexStemmingLine) && !FynSystemYes(poolSizesLine));
  // The host is a local object, so it has to be taken out before the test ends, or a dangling
  // pointer would remain installed.
  FynHost::install(nullptr);

  EXPECT_EQ(schema_->value(SCHEMA_KEY_DbCacheBytes).number(), 5000);
  EXPECT_EQ(schema_->value(SCHEMA_KEY_StdRecBackReadBytes).at(2).number(), 512);
  EXPECT_EQ(schema_->value(SCHEMA_KEY_FileLock).number(), 1);
  EXPECT_TRUE(schema_->isIndexStemming());
  EXPECT_TRUE(schema_->value(SCHEMA_KEY_StopWordFile).isNil()) << "the null marker stands for nothing";
  EXPECT_TRUE(schema_->value(SCHEMA_KEY_ChunkSizeDCache).isNil()) << "what is no number is left out";
  EXPECT_EQ(schema_->value(SCHEMA_KEY_DbFields).at(1).string(), "text");
  EXPECT_EQ(schema_->value(SCHEMA_KEY_LanguageSystem).lookup("language").string(), "english");
}

TEST_F(FynSystemSchemaTest, KeepsLimitsAndTheDefaultOperator) {
  // The limits run from 1000 to 1000000: an empty setting and 999 both give 1000, and 2000000 is
  // cut to 1000000. The operator word is matched without regard to case, and "what", which no
  // operator line holds, falls back to 1, the number of "or".
  const struct {
    const char *operatorWord, *postMax;
    std::int32_t expectedOperator, expectedPostMax;
  } cases[] = {{"AND", "", 0, 1000},
               {"adj", "999", 2, 1000},
               {"near", "1000000", 3, 1000000},
               {"what", "2000000", 1, 1000000}};
  for (const auto& c : cases) {
    ASSERT_EQ(load({{defaultOperatorLine, c.operatorWord},
                    {orLine, "or"},
                    {andLine, "and"},
                    {adjacentLine, "adj"},
                    {nearLine, "near"},
                    {hitsInMemoryLine, c.postMax}}),
              nullptr);
    EXPECT_EQ(schema_->defSearchOp(), c.expectedOperator) << c.operatorWord;
    EXPECT_EQ(schema_->postMax(), c.expectedPostMax) << c.postMax;
    // Releases the old schema before the next load makes a new one. In the other order the old
    // destructor would free the slot that the new constructor has just taken.
    schema_ = {};
  }
  EXPECT_EQ(FynGetSystemSchema(), nullptr);
}

TEST_F(FynSystemSchemaTest, RefusesAFileThatIsMissingOrTooLong) {
  VykMsg* message = load({}, 302);
  ASSERT_EQ(VykResultCode(message), SCHEMA_SYSSCHEMA_LOAD_FAILED);
  EXPECT_EQ(VykResultCode(message->previous()), SCHEMA_SYSSCHEMA_STRINGID_INVALID);
  schema_ = VykPointer<FynSystemSchema>(new FynSystemSchema(VykString(directory_.path()), "other.fyn"));
  message = schema_->load();
  ASSERT_NE(message, nullptr);
  EXPECT_EQ(VykResultCode(message->previous()), SCHEMA_SYSSCHEMA_FILE_NOTFOUND);
}

TEST_F(FynSystemSchemaTest, LayersFallBackAndHandOnWhatIsPersistent) {
  // Of these two lines, the table of bindings marks just index stemming as persistent, hence the
  // single entry that is handed on.
  ASSERT_EQ(load({{indexStemmingLine, "Y"}, {pageMemoryLine, "5000"}}), nullptr);
  const VykPointer<FynEnvironmentSchema> environment(new FynEnvironmentSchema(schema_.get()));
  EXPECT_TRUE(environment->isIndexStemming());
  EXPECT_EQ(environment->persistentEntries().count(), 1u) << "line 8 is for the system alone";

  FynSchemaElt change;
  change.set("indexstemming", 0, FynSchemaElt::preference | FynSchemaElt::persistent | FynSchemaElt::user);
  ASSERT_EQ(environment->overlay(change), nullptr);
  EXPECT_FALSE(environment->isIndexStemming());
  // The fallback of 1 tells a stored 0 from a missing entry.
  EXPECT_EQ(environment->persistentEntries().lookup("IndexStemming").number(1), 0);
  EXPECT_TRUE(schema_->isIndexStemming());
  // An empty value removes the entry of this layer, which uncovers the Y of the system schema.
  ASSERT_EQ(environment->setValue("IndexStemming", {}), nullptr);
  EXPECT_TRUE(environment->isIndexStemming()) << "the layer above shows again";
}

TEST(FynDefFile, JoinsAndStripsLines) {
  const struct {
    std::string_view text, lines, all;
  } cases[] = {
      {"a\n\n# note\rb", "1:a 4:b ", "ab"},
      {" x = 1 # comment\r\nx = a\\#b\n", "1:x = 1 2:x = a\\#b ", " x = 1x = a\\#b"},
      {"key = a, \\\n b\n", "2:key = a,  b ", "key = a,  b"},
      {"a \\\n# note\nb\n", "2:a 3:b ", "ab"},
      {"a # \\\nb \\", "1:a 2:b  ", "ab "},
      {{"\0a\0b\n", 5}, "1:a b ", " a b"},
  };
  const TemporaryDirectory directory;
  for (const auto& c : cases) {
    FynDefFile byLine(VykString(directory.write("file", std::string(c.text))));
    FynDefFile whole(byLine.name());
    ASSERT_EQ(byLine.open(), nullptr);
    ASSERT_EQ(whole.open(), nullptr);
    std::string lines, line;
    for (int number = 0; byLine.readLogicalLine(line, number);) {
      lines += std::to_string(number) + ":" + line + " ";
    }
    EXPECT_EQ(lines, c.lines) << c.text;
    EXPECT_EQ(whole.readAll(), c.all) << c.text;
  }
}

// The file that the library is installed with: every line stands where it says, and every setting is taken.
TEST(DefaultsFile, HoldsEveryLineThatTheEngineReads) {
  const VykPointer<FynSystemSchema> schema(new FynSystemSchema(FYN_RESOURCES, "defaults.fyn"));
  ASSERT_EQ(schema->load(), nullptr);
  EXPECT_EQ(schema->value(SCHEMA_KEY_SchemaVersion).string(), "24.00.309");
  EXPECT_EQ(schema->defSearchOp(), 0);

  // Read again as plain lines, since the schema has already cut off the numbers that are checked
  // here.
  FynTextLines file;
  ASSERT_EQ(file.read(FYN_RESOURCES "/defaults.fyn"), nullptr);
  int number = 0;
  std::string_view line;
  for (; file.next(line); ++number) {
    char start[16];
    std::snprintf(start, sizeof start, "%03d", number);
    EXPECT_TRUE(line == start || line.starts_with(std::string(start) + " ")) << line;
    EXPECT_FALSE(line.ends_with(' ') || line.ends_with('\\')) << line;
  }
  EXPECT_EQ(number, 301);

  // Outside of these limits the library does not start, makes no database, or loops.
  constexpr int any = 0x7fffffff;
  const struct {
    int least, most;
    std::vector<int> lines;
  } limits[] = {
      {1,
       any,
       {openFilesLine, pageMemoryLine, readBufferLine, extensionLine, lineLengthLine, arrayChunkLine,
        cacheChunkLine, namesChunkLine, historyChunkLine, domainsChunkLine, listChunkLine, alignmentLine,
        initialSizeLine, segmentLine, indexMemoryLine, pagePostingsLine}},
      {2, any, {likeLeastLine, sortBlocksLine, arityWhileAddingLine}},
      {3, any, {arityAtEndLine}},
      {10, any, {mostListsLine}},
      {84, any, {fuzzyChunkLine}},
      {0, 3, {scoringLine}},
      {1, 19, {mostCountedLine}},
      {1, 200, {smallPostingsLine}},
      {1, 999, {fuzzyThresholdLine}},
      {1, 32767, {nameBlocksLine, locationBlocksLine}},
      {1, 64511, {wordBlockLine}},
      {1000, 1000000, {hitsInMemoryLine}},
      {1, 100000000, {queryMemoryLine}},
  };
  for (const auto& limit : limits) {
    for (const int n : limit.lines) {
      std::istringstream values{std::string(schema->string(n).view())};
      int value = -1;
      while (values >> value) EXPECT_TRUE(value >= limit.least && value <= limit.most) << n;
      // value stays -1 for an empty line, and eof is false when reading stopped at something that
      // is no number, so "1024, 512" would fail at the comma while "1024 512" passes.
      EXPECT_TRUE(value != -1 && values.eof()) << n;
    }
  }
  const std::int32_t alignment = schema->value(SCHEMA_KEY_PgMngrAlignSize).number();
  for (const std::int32_t key :
       {SCHEMA_KEY_PgMngrPageSizes, SCHEMA_KEY_PageSetsLoc, SCHEMA_KEY_PageSetsDic}) {
    const FynSchemaElt sizes = schema->value(key);
    EXPECT_LE(sizes.count(), 50u);
    ASSERT_GT(sizes.count(), 0u);
    for (const FynSchemaElt& size : FynSchemaEltIterator(sizes)) {
      // With an alignment of 4096, sizes of 8192 and 1024 pass, while 6000 does not, as neither
      // number divides the other.
      EXPECT_TRUE(size.number() % alignment == 0 || alignment % size.number() == 0) << size.number();
    }
  }
  for (const std::int32_t key :
       {SCHEMA_KEY_TempFileQuery, SCHEMA_KEY_TempFileOverflow, SCHEMA_KEY_TempFileSortHits}) {
    EXPECT_TRUE(schema->value(key).string().view().ends_with("XXXXXX"));
  }

  // Yes or no.
  for (const int n :
       {ownSettingsLine, releasesMemoryLine, leavesDeadLine, fileLockLine, indexStemmingLine, auditingLine,
        encryptedLine, hidesLabelsLine, thesaurusLine, queryStemmingLine, noProgressLine}) {
    EXPECT_TRUE(schema->string(n) == "Y" || schema->string(n) == "N") << n;
  }

  // Fills a table that belongs to the process, so tests that run later in it see the letters too.
  // The bytes below are meant as Latin-1, where DF is the sharp s and D7 and F7 are the signs for
  // times and divided by.
  ASSERT_EQ(FynInitCharMap(), 1);
  EXPECT_EQ(FynCharMap::fold(0xE9), 'E') << "a letter with an accent";
  EXPECT_TRUE(FynCharMap::isLetter(0xDF));
  EXPECT_FALSE(FynCharMap::isLetter(0xD7) || FynCharMap::isLetter(0xF7)) << "signs are no letters";
}

// The places in each text are for what its reader fills in, in that order.
TEST(DefaultsFile, TextsHavePlacesForTheirArguments) {
  const VykPointer<FynSystemSchema> schema(new FynSystemSchema(FYN_RESOURCES, "defaults.fyn"));
  ASSERT_EQ(schema->load(), nullptr);
  const struct {
    std::string places;
    std::vector<int> lines;
  } texts[] = {
      {"%s", {22, 34, 48, 66, 75, 87, 91, 94, 100, 132, 142, 274, 275}},
      {"%s%s", {21, 73, 141, 208}},
      {"%s%ld", {145}},
      {"%s%s%ld", {39}},
      {"%ld", {60, 95, 136, 284}},
      {"%ld%ld", {102, 120}},
      {"%ld%%", {99, 101, 117}},
      {"%ld%ld%%", {96}},
      {"%", {243}},  // the word of an operator
  };
  std::map<int, std::string> expected, found;
  for (const auto& text : texts) {
    for (const int n : text.lines) expected[n] = text.places;
  }
  for (int n = 0; n <= 300; ++n) {
    const std::string text(schema->string(n).view());
    // Going on two characters later keeps the second % of %% from counting as a new place. A form
    // with l takes three characters, so "%ld of %ld%%" gives %ld%ld%%. A % at the very end gives
    // itself alone, as indexing a std::string at its size yields a zero character.
    for (std::size_t at = text.find('%'); at < text.size(); at = text.find('%', at + 2)) {
      found[n] += text.substr(at, text[at + 1] == 'l' ? 3 : 2);
    }
  }
  // Comparing whole maps also fails for a place in a line that is not listed above.
  EXPECT_EQ(found, expected);
}

}  // namespace
