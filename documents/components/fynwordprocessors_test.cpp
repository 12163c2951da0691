// Documents of word processors.
#include <gtest/gtest.h>
#include <string>

#include "documents/components/testing/readerstest.h"

namespace {

using namespace std::string_literals;

// Builds documents byte by byte, with filler where the reader has to skip something, so a wrong
// offset shows up as question marks in the text.
class WordProcessorsTest : public ReadersTest {
 protected:
  // As many little-endian bytes.
  static std::string number(std::uint32_t value, int size) {
    std::string bytes;
    for (; size > 0; --size, value >>= 8) bytes += static_cast<char>(value);
    return bytes;
  }
  // A code of any length.
  static std::string code(const std::string& codeAndFunction, const std::string& content) {
    // The length counts the content alone, without itself and the two bytes before it.
    return codeAndFunction + number(static_cast<std::uint32_t>(content.size()), 2) + content;
  }

  std::string textOf(const std::string& file, std::uint32_t start = 0) {
    directory_.write("letter.doc", std::string(start, '?') + file);
    const FynView reader = open(keysOf("letter.doc", start));
    const Fields fields = fieldsOf(reader, 4000);
    // The results must not depend on the piece: 1 stops at each byte of text, 4096 is the size of
    // WordPerfect's window and 5000 needs more than one.
    for (const int pieceSize : {1, 3, 20, 4096, 5000})
      EXPECT_EQ(fieldsOf(reader, pieceSize), fields) << pieceSize;
    std::string text = fields.empty() ? "" : fields[0].second;
    EXPECT_EQ(reader.as<FynVykRecordMixin>()->size(), static_cast<std::int32_t>(text.size()));

    // Asked for after reading, when the length of the text is known. keysOf() gave the document's
    // length as 0, so the second number is what the reader found.
    FynRecordKeys keys;
    EXPECT_TRUE(reader.as<FynRecordMixin>()->getStorageKeys(keys));
    EXPECT_EQ(keys.recNumber(0), start);
    EXPECT_EQ(keys.recNumber(1), file.size());
    EXPECT_EQ(keys.recNumber(2), text.size());
    // Kept for the caller, who can check it after textOf() has returned.
    format_ = keys.recordClass();
    return text;
  }

  // Which class takes the file.
  std::string formatOf(const std::string& file) {
    directory_.write("other.doc", file);
    FynRecordKeys keys = keysOf("other.doc");
    FynRecordClass::FindRecordClass(&database_, keys);
    return std::string(keys.recordClass());
  }

  std::string format_;
};

TEST_F(WordProcessorsTest, TurnsWordPerfectCodesIntoText) {
  // The text starts at 16, behind 12 bytes of header and 4 of filler.
  const std::string header = "\xFFWPC\x10\0\0\0\x01\x0A\0\x01????"s;
  const auto footnote = [&](const std::string& head, const std::string& text) {
    // The 1 makes the text begin at 13 + 2 * (1 + 1) = 17, which is three bytes of head, this one
    // and 13 of filler. Four more bytes close the note.
    return code("\xD6\0"s, head + "\1" + std::string(13, '?') + text + "????");
  };
  // Seven bytes come before the text of an endnote: flags, the number 7 in two bytes, and four of
  // filler.
  const std::string endnote = code("\xD6\1", "\0\7\0????last????"s);
  // Longer than two windows, so a note made of it begins, goes on and ends in different ones.
  const std::string big(9000, 'b');
  std::string many;
  // These 10000 bytes of text come from 25000 bytes of codes, so places in the text and in the
  // file drift apart and each window has to record both.
  for (int i = 0; i < 5000; ++i) many += "\xFC.";
  // Characters of one of the format's sets, with a point behind each.
  const auto letters = [](char set, const std::string& numbers) {
    std::string codes;
    for (const char number : numbers) codes += "\xC0"s + number + set + "\xC0.";
    return codes;
  };
  const struct {
    std::string codes, text;
  } cases[] = {
      {"A\rB\xAA"
       "C\x02\x8C",
       "A\nB-C\n"},
      {"\xC0???a\xC1\0???????b\xC1\x02???????c\xC2??????????d\xC3??e\xC4??f\xC5????g\xC6?????h\xC7??????i\xC9j"s,
       "a\tb\tc\tdefghij"},
      {"one" + footnote("\0\3\0"s, "two") + "three", "one\n<FOOTNOTE 3>\ntwo\n<END FOOTNOTE>\nthree"},
      {footnote("\1*\0"s, "x"), "\n<FOOTNOTE *>\nx\n<END FOOTNOTE>\n"},
      {footnote("\2\3\0"s, "x"), "\n<FOOTNOTE>\nx\n<END FOOTNOTE>\n"},
      {endnote, "\n<ENDNOTE 7>\nlast\n<END ENDNOTE>\n"},
      {code("\xD9\2", "???remark????") + ".", "\n<START COMMENT>\nremark\n<END COMMENT>\n."},
      {footnote("\0\3\0"s, "a" + endnote + "b") + "c", "\n<FOOTNOTE 3>\nab\n<END FOOTNOTE>\nc"},
      {big + footnote("\0\1\0"s, big) + big, big + "\n<FOOTNOTE 1>\n" + big + "\n<END FOOTNOTE>\n" + big},
      {"a" + code("\xD0\0"s, "page") + "b", "ab"},
      {"Gr" + letters(1, "\x3F\x17") + "e, d" + letters(1, "\x29") + "j" + letters(1, "\x21"),
       "Gr\xF6.\xDF.e, d\xE9.j\xE0."},
      {letters(1, std::string(5000, 71)), many},
      // The first and the last of those that follow one another, and their neighbours.
      {letters(1, "\x08\x09\x0B\x0C\x16\x17\x18\x19\x1A\x49\x4A\x4B\x4D\x4E\x4F\x50\x59\x5A"),
       ".'.'...\xDF...\xC1.\xF9..\xFF.\xE3...\xD8.\xFE.."},
      {letters(4, "\x04\x05\x0C\x0D\x10\x11\x13\x14\x15\x16\x17\x18\x19\x1A\x1B\x1E\x22\x23"),
       ".\xB6.\xA5...\xBD.\xA2...\xAE.\xA9..\xBE..'.\".-.."},
      {letters(2, "\x17\x1A") + "a\xC0\x47\1", "..a\xFC"},
      {"a\xC0\x47", "a"},
      // Lengths that cannot be.
      {"a" + code("\xD6\0"s, "\0\1\0\xFF text"s) + "b", "ab"},
      {"a\xD9\2\xFF\xFF???b", "a\n<START COMMENT>\n\n<END COMMENT>\n"},
      {"a\xD9\2\x01", "a"},
      {"", ""},
  };
  for (const auto& c : cases) {
    // A start of 5000 lies behind the first block of the file, and offsets not counted from the
    // document's start would miss the text.
    for (const std::uint32_t start : {0U, 5000U}) EXPECT_EQ(textOf(header + c.codes, start), c.text);
    EXPECT_EQ(format_, "FynWordPerfect5_1");
  }
  // The 1 stands in byte 10, where the reader accepts only 0; it is the byte behind that may be 0
  // or 1.
  EXPECT_EQ(formatOf("\xFFWPC\x10\0\0\0\x01\x0A\1\0????"s), "FynAsciiRecord") << "a newer version";
}

TEST_F(WordProcessorsTest, TakesTheTextOfWordDocuments) {
  const auto document = [](std::uint32_t version, const std::string& text, std::uint32_t length) {
    // The 60 is where the text begins: 2 + 2 + 20 + 4 + 24 + 4 bytes and 4 of filler. The trailer
    // shows up in the result if the text is read too far.
    return number(42459, 2) + number(version, 2) + std::string(20, '\0') + number(60, 4) +
           std::string(24, '\0') + number(length, 4) + "????" + text + "trailer";
  };
  // Without a blank a line is not broken, however long. In the last two cases a blank behind 70 or
  // 69 characters becomes a line break, while the one behind 68 stays.
  const std::string seventy(70, 'x');
  const struct {
    std::string text, expected;
  } cases[] = {{"one\vtwo\tthree\r", "one\ntwo\tthree\r"},
               {seventy + seventy, seventy + seventy},
               {seventy + " y z\n" + "a b", seventy + "\ny z\na b"},
               {std::string(68, 'x') + " " + " y", std::string(68, 'x') + " \ny"}};
  for (const auto& c : cases) {
    EXPECT_EQ(textOf(document(45, c.text, static_cast<std::uint32_t>(c.text.size())), 3), c.expected);
    EXPECT_EQ(format_, "FynMSWord");
  }
  // The length is cut to what the file holds, so the trailer counts as text here.
  EXPECT_EQ(textOf(document(45, "all", 0xFFFFFFFF)), "alltrailer") << "no further than the file";
  EXPECT_EQ(formatOf(document(46, "", 0)), "FynAsciiRecord") << "no accepted version";
}

}  // namespace
