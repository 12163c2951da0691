// Documents as applications get them: through the registered formats and views.
#include <algorithm>
#include <filesystem>
#include <gtest/gtest.h>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "documents/components/testing/readerstest.h"
#include "documents/components/testing/universalrecord.h"
#include "documents/framework/fynabstractrcareader.h"
#include "documents/framework/fynindexermixin.h"

namespace {

using namespace std::string_literals;

// The 14 bytes hold a zero and an \xD7. As field 1 both come out as blanks, while the line end
// stays.
TEST_F(ReadersTest, ReadsATextFileAsOneField) {
  const std::string text = "one\0two\xD7\nthree"s;
  directory_.write("letter.txt", text);
  FynRecordKeys keys = keysOf("letter.txt\0"s);
  ASSERT_NE(FynRecordClass::FindRecordClass(&database_, keys), nullptr);
  EXPECT_EQ(keys.recordClass(), "FynAsciiRecord");
  EXPECT_EQ(keys.app(), "ASCII File");

  const FynView reader = open(keys);
  // The joined text must not depend on the piece size: 1, 2 and 7 cut it in several places, 16 and
  // 100 take it whole.
  for (const int pieceSize : {1, 2, 7, 16, 100}) {
    EXPECT_EQ(fieldsOf(reader, pieceSize), (Fields{{1, "one two \nthree"}})) << pieceSize;
  }
  FynTextBuffer bytes(100);
  // Raw bytes keep what the field text replaces. From offset 2 there are 14 - 2 = 12 of them, and
  // offset 14 is the end, not a failure.
  EXPECT_EQ(reader.as<FynBlobMixin>()->read(bytes, 2), 12);
  EXPECT_EQ(bytes.view(), text.substr(2));
  EXPECT_EQ(reader.as<FynBlobMixin>()->read(bytes, 14), 0);

  ASSERT_TRUE(reader.as<FynRecordMixin>()->getStorageKeys(keys));
  // Two numbers of four bytes each, highest byte first: the beginning, 0, and the length, 14,
  // which the reader has filled in.
  EXPECT_EQ(keys.rec(), "\0\0\0\0\0\0\0\x0E"s);
  EXPECT_EQ(keys.cntnr(), "letter.txt");

  // Byte 4 lies behind "one" and its zero byte, so three bytes from there are "two".
  keys.setRecNumbers({4, 3});
  EXPECT_EQ(fieldsOf(open(keys), 100), (Fields{{1, "two"}})) << "a part of the file";
  // A length of 300 is cut to what the file has behind byte 4, which is 14 - 4 = 10 bytes.
  keys.setRecNumbers({4, 300});
  ASSERT_TRUE(open(keys).as<FynRecordMixin>()->getStorageKeys(keys));
  EXPECT_EQ(keys.recNumber(1), 10U) << "not what the file gets later";
  EXPECT_FALSE(open(keysOf("missing.txt")));

  // Keys taken while the file was empty go on meaning an empty text, although the same file holds
  // 12 bytes when it is opened with them.
  directory_.write("letter.txt", "");
  ASSERT_TRUE(open(keysOf("letter.txt")).as<FynRecordMixin>()->getStorageKeys(keys));
  directory_.write("letter.txt", "another text");
  EXPECT_EQ(fieldsOf(open(keys), 100), Fields()) << "an empty text stays empty";
}

// Readers share files, but none may see what a file held before.
TEST_F(ReadersTest, SeesFilesAsTheyAre) {
  // Each reader is a temporary and gone at the end of its statement. The file is then replaced by
  // a longer one, so both a kept length of 3 and kept bytes would show.
  directory_.write("letter.txt", "old");
  EXPECT_EQ(fieldsOf(open(keysOf("letter.txt")), 100), (Fields{{1, "old"}}));
  directory_.write("letter.txt", "new text");
  EXPECT_EQ(fieldsOf(open(keysOf("letter.txt")), 100), (Fields{{1, "new text"}}));

  // The iterator's own descriptor is counted too, but in both counts, so it drops out of the
  // comparison.
  const auto openFiles = [] {
    return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
  };
  const auto before = openFiles();
  // No reader is alive any more, so the one descriptor that goes away here was held for sharing,
  // not by a view.
  FynRecordClass::Shutdown(handler_, &database_);
  EXPECT_EQ(openFiles(), before - 1) << "a database that is closed leaves no file open";
}

// A width of 256 leaves 255 bytes for a line, so the 600 letters give 255 + 255 + 90, the last
// with the line end. With the 500 short lines that makes 505.
TEST_F(ReadersTest, GivesTextAsLines) {
  std::string text = "ab\n\n" + std::string(600, 'x') + "\n";
  Lines expected = {{1, "ab\n"},
                    {1, "\n"},
                    {1, std::string(255, 'x')},
                    {1, std::string(255, 'x')},
                    {1, std::string(90, 'x') + "\n"}};
  for (int n = 0; n < 500; ++n) {
    expected.emplace_back(1, "line " + std::to_string(n * 7919) + "\n");
    text += expected.back().second;
  }
  directory_.write("long.txt", text);
  const FynView view = lines(open(keysOf("long.txt")), "FYN_ASCII_POL/FYN_DISP_POL");
  ASSERT_TRUE(view);
  auto* shown = view.as<FynTextLinesMixin>();
  const auto count = static_cast<std::int32_t>(expected.size());
  EXPECT_GT(shown->countLines(), 0) << "an estimate";
  EXPECT_EQ(shown->seekLine(2, 1), count - 1) << "which is not good enough for this";
  EXPECT_TRUE(shown->rewind());
  EXPECT_EQ(linesOf(view), expected);
  EXPECT_EQ(shown->countLines(), count);

  // Back and forth, by each way to say where to.
  FynTextBuffer line(256);
  // A fixed seed, so that a failure comes again with the same jumps.
  std::uint32_t random = 1;
  for (int times = 0; times < 2000; ++times) {
    random = random * 1103515245 + 12345;
    // The upper 16 bits are never negative, and the remainder keeps the target within 0 to 504.
    const auto target = static_cast<std::int32_t>(random >> 16) % count;
    const int whence = times % 3;
    const std::int32_t offset = whence == 0   ? target
                                : whence == 1 ? target - shown->tellLine()
                                              : count - target;
    ASSERT_EQ(shown->seekLine(whence, offset), target);
    ASSERT_EQ(shown->nextLine(line), 1);
    ASSERT_EQ(line.view(), expected[static_cast<std::size_t>(target)].second);
    ASSERT_EQ(shown->tellLine(), target + 1);
  }
  // Targets outside the text stop at its ends. At the end itself there is no line to read, and the
  // answer is 0.
  EXPECT_EQ(shown->seekLine(0, -3), 0);
  EXPECT_EQ(shown->seekLine(0, count + 10), count);
  EXPECT_EQ(shown->nextLine(line), 0);

  EXPECT_TRUE(shown->setWidth(100));
  EXPECT_EQ(linesOf(view)[2].second, std::string(99, 'x'));
  EXPECT_EQ(shown->seekLine(0, 3), 3);
  EXPECT_EQ(shown->nextLine(line), 1);
  EXPECT_EQ(line.view(), std::string(99, 'x')) << "the places of the old width are forgotten";
}

class ReaderLibraryTest : public ReadersTest {
 protected:
  ReaderLibraryTest() : ReadersTest(hostWith(FYN_READER)) {}

  // The list mixes blanks, commas and a tab, with nothing between two of them, and puts two names
  // that cannot be loaded in front of the real one. That one is given without its path and has to
  // be found in the host's directory.
  static ReadersHost hostWith(const std::filesystem::path& library) {
    ReadersHost host;
    host.directory = library.parent_path().c_str();
    host.libraries = VykString("missing.so, ,libc.so.6\t") + library.filename().c_str();
    return host;
  }
};

TEST_F(ReaderLibraryTest, BringsFormats) {
  // Each library that fails is reported by name, and does not keep the next from being loaded. A
  // bare name is joined to the library directory, so libc.so.6 is not found either.
  const std::string reported = messages_.take();
  EXPECT_NE(reported.find("missing.so: cannot open"), std::string::npos) << reported;
  EXPECT_NE(reported.find("libc.so.6"), std::string::npos) << "the system's libraries are none of ours";
  EXPECT_EQ(reported.find("letterreader"), std::string::npos) << reported;

  // The letter's text belongs to field 2, so the database needs two fields. "Dear " is not part of
  // what the reader gives.
  database_.fieldList = {{"TEXT"}, {"LETTER"}};
  directory_.write("letter", "Dear Ishmael");
  const FynView reader = open(keysOf("letter"));
  ASSERT_TRUE(reader);
  EXPECT_EQ(linesOf(lines(reader, "FYN_ASCII_POL/FYN_DISP_POL")), (Lines{{2, "Ishmael"}}));

  directory_.write("records", makeUniversalRecord({{1, "Call me Ishmael"}}));
  directory_.write("books.db.fmp", "1 text\n");
  // The text was stored in mixed case and is expected in capitals, so a reader that just passed it
  // on would fail here.
  EXPECT_EQ(fieldsOf(open(keysOf("records")), 100), (Fields{{1, "CALL ME ISHMAEL"}}));
}

// A record in memory.
class Record : public FynAbstractRCAReader {
 public:
  Record(FynErrorHandler* handler, FynDatabaseInfo* database, std::vector<std::pair<int, std::string>> fields)
      : FynAbstractRCAReader(handler, database, 1), fields_(std::move(fields)) {}

  // An index into `fields_` from 0, not a field number: 2 breaks field 3 of the fixture's record.
  // The 100 lies behind all entries, so nothing is broken at first.
  std::size_t broken = 100;  // the field that cannot be read

  bool getStorageKeys(FynRecordKeys&) override { return false; }
  // Field 0 means the first entry, another number the entry that bears it. The answer is the
  // length of the piece, 0 behind the last entry and -1 for the broken one. A piece never holds
  // text of two fields.
  std::int32_t read(FynTextBuffer& piece, std::int32_t& field, std::uint32_t& position) override {
    piece.clear();
    std::size_t at = 0;
    while (at < fields_.size() && field != 0 && fields_[at].first != field) ++at;
    // A field that was read to its end leads to the next one: field 1 of the fixture has 17 bytes,
    // so field 1 at position 17 goes on with field 2 at position 0.
    if (at < fields_.size() && position >= fields_[at].second.size()) {
      ++at;
      position = 0;
    }
    if (at >= fields_.size()) return 0;
    // Looked at only when the reading has got there, so the fields in front of the broken one
    // still come through.
    if (at == broken) return -1;
    const std::string text = fields_[at].second.substr(position, static_cast<std::size_t>(piece.capacity()));
    piece.put(text);
    field = fields_[at].first;
    position += static_cast<std::uint32_t>(text.size());
    return piece.length();
  }
  std::int32_t size(std::int32_t) override { return -1; }
  // A made-up total, which `read` does not look at.
  std::int32_t size() override { return 1000; }
  std::int32_t read(FynTextBuffer&, std::uint32_t) override { return 0; }
  std::int32_t rawsize() override { return 0; }

 private:
  std::vector<std::pair<int, std::string>> fields_;
};

class FieldLinesTest : public ReadersTest {
 protected:
  FieldLinesTest() {
    // Marks that are left out keep their defaults. The expected lines rest on fields being
    // displayed and indexed unless told otherwise, and being neither title nor hypertext. REMARK
    // is hidden but indexed, which tells those two views apart.
    database_.fieldList = {{.name = "TITLE", .title = true, .hypertext = true},
                           {.name = "SECRET", .display = false, .indexed = false},
                           {.name = "BODY", .title = true},
                           {.name = "REMARK", .display = false}};
  }

  // Each text brings a case of its own: a blank line and a leading tab in field 1, no line end
  // behind "nobody", and a zero byte inside field 3.
  FynView reader_ = FynViewOf(
      new Record(handler_, &database_,
                 {{1, " \t\nMoby\n\tDick\nor\n"}, {2, "for\nnobody"}, {3, "Call me\nIsh\0mael"s}, {4, "!"}}));
};

TEST_F(FieldLinesTest, ShowsEachViewItsFields) {
  // The first case shows all lines: a field's end closes "nobody" without a line end, and the zero
  // byte splits "Ish" from "mael". Titles leave out blank lines and leading tabs, and stop after
  // two lines of a field, so "or" and "mael" are missing. References have no such stop here.
  const struct {
    const char* policy;
    Lines expected;
  } cases[] = {
      {"FYN_ASCII_POL",
       {{1, " \t\n"},
        {1, "Moby\n"},
        {1, "\tDick\n"},
        {1, "or\n"},
        {2, "for\n"},
        {2, "nobody"},
        {3, "Call me\n"},
        {3, "Ish"},
        {3, "mael"},
        {4, "!"}}},
      {"FYN_ASCII_POL/FYN_DISP_POL",
       {{1, " \t\n"},
        {1, "Moby\n"},
        {1, "\tDick\n"},
        {1, "or\n"},
        {3, "Call me\n"},
        {3, "Ish"},
        {3, "mael"}}},
      {"FYN_ASCII_POL/FYN_EXPAND_POL",
       {{1, " \t\n"},
        {1, "Moby\n"},
        {1, "\tDick\n"},
        {1, "or\n"},
        {3, "Call me\n"},
        {3, "Ish"},
        {3, "mael"}}},
      {"FYN_ASCII_POL/FYN_INDEX_POL",
       {{1, " \t\n"},
        {1, "Moby\n"},
        {1, "\tDick\n"},
        {1, "or\n"},
        {3, "Call me\n"},
        {3, "Ish"},
        {3, "mael"},
        {4, "!"}}},
      {"FYN_ASCII_POL/FYN_TITLE_POL", {{1, "Moby\n"}, {1, "Dick\n"}, {3, "Call me\n"}, {3, "Ish"}}},
      {"FYN_ASCII_POL/FYN_HYPER_POL", {{1, "Moby\n"}, {1, "Dick\n"}, {1, "or\n"}}},
  };
  for (const auto& c : cases) {
    const FynView view = lines(reader_, c.policy);
    ASSERT_TRUE(view) << c.policy;
    EXPECT_EQ(linesOf(view), c.expected) << c.policy;
    auto* shown = view.as<FynTextLinesMixin>();
    // From the last line to the first, so that each seek has to go back. The number of the field
    // must be right as well, not just the text.
    for (auto line = static_cast<std::int32_t>(c.expected.size()); line-- > 0;) {
      FynTextBuffer text(256);
      ASSERT_EQ(shown->seekLine(0, line), line) << c.policy;
      EXPECT_EQ(shown->nextLine(text), c.expected[static_cast<std::size_t>(line)].first) << c.policy;
      EXPECT_EQ(text.view(), c.expected[static_cast<std::size_t>(line)].second) << c.policy;
    }
  }
}

TEST_F(FieldLinesTest, FindsFields) {
  const FynView view = lines(reader_, "FYN_ASCII_POL/FYN_DISP_POL");
  auto* shown = view.as<FynTextLinesMixin>();
  FynTextBuffer line(256);
  EXPECT_TRUE(shown->seekField(3));
  EXPECT_EQ(shown->tellLine(), 4);
  EXPECT_EQ(shown->nextLine(line), 3);
  EXPECT_EQ(line.view(), "Call me\n");
  // Empties the messages, so that what is found below can only come from the search for the hidden
  // field.
  messages_.take();
  EXPECT_FALSE(shown->seekField(2));
  EXPECT_NE(messages_.take(), "");

  EXPECT_TRUE(shown->rewind());
  // Each call goes to the beginning of the next field shown without taking a line of it, which is
  // why "Call me" can still be read. Field 4 is hidden, so the end follows.
  EXPECT_EQ(shown->nextField(), 1);
  EXPECT_EQ(shown->nextField(), 3);
  EXPECT_EQ(shown->nextLine(line), 3);
  EXPECT_EQ(line.view(), "Call me\n");
  EXPECT_EQ(shown->nextField(), 0);

  database_.fieldList[0].display = false;
  EXPECT_TRUE(shown->rewind());
  EXPECT_EQ(shown->nextLine(line), 3) << "the marks are looked at anew";
}

TEST_F(FieldLinesTest, TellsAFailureFromTheEnd) {
  // Index 2 is field 3. The four lines of field 1 arrive, and the fifth call must say -1, for a 0
  // would pass for the end of the record. A seek across the broken field fails likewise.
  dynamic_cast<Record&>(*reader_.get()).broken = 2;
  const FynView view = lines(reader_, "FYN_ASCII_POL/FYN_DISP_POL");
  FynTextBuffer line(256);
  for (int n = 0; n < 4; ++n) EXPECT_EQ(view.as<FynTextLinesMixin>()->nextLine(line), 1);
  EXPECT_EQ(view.as<FynTextLinesMixin>()->nextLine(line), -1);
  EXPECT_EQ(view.as<FynTextLinesMixin>()->seekLine(0, 10), -1);
}

// Takes whole words, as the real one does, and notes them by field; the end of a field is a '|'.
class WordCollector : public FynIndexerMixin {
 public:
  std::int32_t wordsAdded() const override { return 0; }
  std::int32_t wordsDeleted() const override { return 0; }
  std::int32_t recordsAdded() const override { return 0; }
  std::int32_t recordsDeleted() const override { return 0; }
  // Begins at the text's position and moves it behind what was taken; the caller keeps the rest.
  // Of "to be" it takes "to " while more may follow, and all of it when `whole` is set. Without a
  // blank nothing is taken.
  std::int32_t indexText(std::int32_t, int field, int, bool whole, FynTextBuffer& text) override {
    const std::string_view all = text.view().substr(static_cast<std::size_t>(text.position()));
    const std::string_view taken = whole ? all : all.substr(0, all.rfind(' ') + 1);
    fields[field].append(taken).append(whole ? "|" : "");
    text.position(text.position() + static_cast<std::int32_t>(taken.size()));
    return field == refused ? -1 : 1;
  }
  VykMsg* indexNumber(std::int32_t, std::int32_t, int, int) override { return nullptr; }
  VykMsg* recordIndexed(std::int32_t, std::int32_t) override { return nullptr; }
  VykMsg* recordRemoved(std::int32_t) override { return nullptr; }
  VykMsg* flush() override { return nullptr; }

  std::map<int, std::string> fields;
  // No field has the number 0, so nothing is refused until a test says so.
  int refused = 0;
};

// Text of more than one piece, with a word that is longer than what is kept for the next one.
TEST_F(FieldLinesTest, HandsIndexedFieldsToTheIndexer) {
  std::string text, longWord(150'000, 'x');
  for (int n = 0; n < 20'000; ++n) text += std::to_string(n * 7919) + ' ';
  // The bare pointer is kept to break the record later, while the reader is in use.
  auto* record = new Record(handler_, &database_, {{1, text}, {2, "secret"}, {3, "to be"}, {4, longWord}});
  const FynView reader = FynViewOf(record);
  const FynView view = FynViewClass::CreateViewOn(handler_, FynIndexContentsMixin::PROTOCOL,
                                                  "FYN_ASCII_POL/FYN_INDEX_POL", reader);
  ASSERT_TRUE(view);
  auto* contents = view.as<FynIndexContentsMixin>();
  WordCollector words;
  EXPECT_EQ(contents->indexContents(1, words, FynIndexerMixin::add), 1);
  std::string& cut = words.fields[4];
  // The long word arrives in several parts, and where it is cut is not the point here, only that
  // no letter is lost or doubled.
  cut.erase(std::remove(cut.begin(), cut.end(), '|'), cut.end());
  // Field 1 ends with a blank, so no word is left for a closing call and no '|' appears. The "be"
  // of field 3 is released only by the end of its field. Field 2 is not indexed and must not turn
  // up at all.
  EXPECT_EQ(words.fields, (std::map<int, std::string>{{1, text}, {3, "to be|"}, {4, longWord}}));

  words.refused = 3;
  EXPECT_EQ(contents->indexContents(1, words, FynIndexerMixin::add), -1);
  // Taken back first, so that the next failure can only come from reading.
  words.refused = 0;
  record->broken = 2;
  EXPECT_EQ(contents->indexContents(1, words, FynIndexerMixin::add), -1) << "not just a shorter document";
}

}  // namespace
