// Documents in the standard format.
#include <gtest/gtest.h>
#include <string>

#include "documents/components/fynencrypters.h"
#include "documents/components/testing/readerstest.h"

namespace {

using namespace std::string_literals;

class StddocTest : public ReadersTest {
 protected:
  StddocTest() {
    // A field's number is its place in this list: TEXT 1, TITLE 2, PRENOM 3. Text before the first
    // tag goes to field 1.
    database_.fieldList = {{"TEXT"}, {.name = "TITLE", .title = true}, {.name = "PRENOM", .display = false}};
  }

  // Each call writes books.txt anew, so a view from an earlier call no longer has its own text
  // behind it.
  FynView openText(const std::string& text, std::uint32_t start = 0) {
    directory_.write("books.txt", text);
    return open(keysOf("books.txt", start));
  }
  // Checks that the fields are the same whatever pieces they are read in.
  Fields fieldsIn(const std::string& text) {
    const FynView reader = openText(text);
    // One large piece sets the measure for the small ones. All passes share one reader, so reading
    // must also be able to start over.
    const Fields fields = fieldsOf(reader, 100000);
    for (const int pieceSize : {1, 2, 7, 255, 256, 4096}) {
      EXPECT_EQ(fieldsOf(reader, pieceSize), fields) << pieceSize;
    }
    return fields;
  }
};

TEST_F(StddocTest, FindsTheFields) {
  const std::string longText(10000, 'x');
  // A tag turns into as many blanks as it has characters: 7 for -title-, 6 for -Text-, 8 for
  // -prenom-. Line ends of \r and \r\n come out as \n. After 255 and 4095 x a piece may begin with
  // -title- in mid-line, and there it must stay text.
  const struct {
    std::string text;
    Fields expected;
  } cases[] = {
      {"none\n-title-Moby\nDick\n-Text-\rIshmael\r\n",
       {{1, "none\n"}, {2, "       Moby\nDick\n"}, {1, "      \nIshmael\n"}}},
      {"-pr\xE9nom-200\n", {{3, "        200\n"}}},
      {"-prenom-200\n", {{3, "        200\n"}}},
      {"-title-a\n-title-b\n", {{2, "       a\n       b\n"}}},
      {"-nothing-a\n--\n-\n- title -\n -title-\n", {{1, "-nothing-a\n--\n-\n- title -\n -title-\n"}}},
      {"-title-" + longText + "-text-\nb\n", {{2, "       " + longText + "-text-\nb\n"}}},
      {std::string(255, 'x') + "-title-" + std::string(4095, 'x') + "-title-\n",
       {{1, std::string(255, 'x') + "-title-" + std::string(4095, 'x') + "-title-\n"}}},
      {"", {}},
      // No text is taken for an encrypted one.
      {"L'Ha\xFF\n", {{1, "L'Ha\xFF\n"}}},
      {"-title-\xB7\xCE\xCC\xDA\xBE\xAE\xC5\xC4\xB7\xCE\xCC\xDA\xBE\xAE\xC5\xC4\n",
       {{2, "       \xB7\xCE\xCC\xDA\xBE\xAE\xC5\xC4\xB7\xCE\xCC\xDA\xBE\xAE\xC5\xC4\n"}}},
  };
  for (const auto& c : cases) {
    // Neither the end tag nor the line behind it, which belongs to another document, may show up
    // in a field.
    EXPECT_EQ(fieldsIn(c.text + "-ENDDOC-\nnext\n"), c.expected);
    EXPECT_EQ(fieldsIn(c.text + "-enddoc- and more\r\n"), c.expected);
  }
}

TEST_F(StddocTest, FindsTheDocumentsOfAFile) {
  const std::string gap(70000, 'g');
  // Among these are a document that is nothing but its end tag, end tags with a blank or 1000
  // dashes behind them, and one that ends with the file.
  const std::vector<std::string> documents = {"-title-one\n-ENDDOC-\n",
                                              "-ENDDOC- \r\n",
                                              gap + "\n-ENDDOC-" + std::string(1000, '-') + "\n",
                                              std::string(4090, 'x') + "\n-ENDDOC-\r\n",
                                              std::string(69626, 'x') + "\n-ENDDOC-\r",
                                              "last"};
  std::string file;
  for (const std::string& document : documents) file += document;
  directory_.write("books.txt", file);

  FynRecordKeys keys = keysOf("books.txt\0"s);
  ASSERT_NE(FynRecordClass::FindRecordClass(&database_, keys), nullptr);
  for (const std::string& document : documents) {
    const FynView reader = FynRecordClass::MakeInstance(keys, &database_, 1, nullptr);
    // Where the keys give 0 for the length, the reader has to find the end itself. The length it
    // returns here includes the end tag and its line end.
    ASSERT_TRUE(reader.as<FynRecordMixin>()->getStorageKeys(keys));
    EXPECT_EQ(keys.recNumber(1), document.size());
    EXPECT_EQ(keys.recordClass(), "FynStddoc\0"s);
    EXPECT_EQ(keys.cntnr(), "books.txt\0"s);
    FynTextBuffer bytes(100000);
    EXPECT_EQ(reader.as<FynBlobMixin>()->read(bytes, 0), static_cast<std::int32_t>(document.size()));
    EXPECT_EQ(bytes.view(), document);
    // The next document starts right behind this one, its length unknown again. The first has 11 +
    // 9 = 20 bytes, so the second starts at 20 and, being 11 long, puts the third at 31.
    keys.setRecNumbers({keys.recNumber(0) + keys.recNumber(1), 0});
  }
  keys.setRecNumbers({keys.recNumber(0), 10});  // there is nothing
  const FynView empty = FynRecordClass::MakeInstance(keys, &database_, 1, nullptr);
  // These keys are taken while nothing stands at the start, and used again once text was added
  // just there.
  ASSERT_TRUE(empty.as<FynRecordMixin>()->getStorageKeys(keys));
  directory_.write("books.txt", file + "\n-title-new\n");
  EXPECT_EQ(fieldsOf(FynRecordClass::MakeInstance(keys, &database_, 1, nullptr), 100), Fields())
      << "it stays empty";

  // One that was added behind a last line without an end begins in that line.
  directory_.write("books.txt", "-title-one-title-two\n-ENDDOC-\n");
  FynRecordKeys first = keysOf("books.txt");
  ASSERT_NE(FynRecordClass::FindRecordClass(&database_, first), nullptr);
  // The 10 bytes are -title-one, 7 + 3, so the document stops in mid-line and its field has no
  // line end.
  first.setRecNumbers({0, 10});
  const FynView cut = open(first);
  EXPECT_EQ(fieldsOf(cut, 100), (Fields{{2, "       one"}}));
  EXPECT_EQ(linesOf(cut), (Lines{{2, "       one"}}));
  EXPECT_EQ(cut.as<FynTextLinesMixin>()->tellByte(), 10) << "no further than the document";

  const FynView reader = openText("no tag\n");
  ASSERT_TRUE(reader.as<FynRecordMixin>()->getStorageKeys(keys));
  EXPECT_EQ(keys.recordClass(), "FynAsciiRecord") << "a file without tags is plain text";
  keys.setClass("FynStddoc");
  keys.setApp("QO Standard Format");
  EXPECT_EQ(fieldsOf(open(keys), 100), (Fields{{1, "no tag\n"}})) << "unless somebody knows better";
}

TEST_F(StddocTest, GivesLines) {
  const FynView reader =
      openText("one\n-title-two\n" + std::string(300, 'x') + "\n-prenom-3\n-text-four\n-ENDDOC-\n");
  // PRENOM has display off, so its line is not counted and the last line is number 4. The 300 x
  // come as 255 and 45, as a buffer of 256 takes 255 of them.
  const Lines expected = {{1, "one\n"},
                          {2, "       two\n"},
                          {2, std::string(255, 'x')},
                          {2, std::string(45, 'x') + "\n"},
                          {1, "      four\n"}};
  const FynView view = lines(reader, "FYN_ASCII_POL/FYN_DISP_POL");
  EXPECT_EQ(linesOf(view), expected);
  auto* shown = view.as<FynTextLinesMixin>();
  FynTextBuffer line(256);
  // Counting down makes each seek after the first go back behind the line just read.
  for (std::int32_t n = 4; n >= 0; --n) {
    ASSERT_EQ(shown->seekLine(0, n), n);
    EXPECT_EQ(shown->nextLine(line), expected[static_cast<std::size_t>(n)].first);
    EXPECT_EQ(line.view(), expected[static_cast<std::size_t>(n)].second);
  }
  EXPECT_EQ(linesOf(lines(reader, "FYN_ASCII_POL/FYN_TITLE_POL"))[0], (std::pair(2, "two\n"s)));

  shown->keepTags(true);
  shown->rewind();
  EXPECT_EQ(linesOf(view)[4].second, "-text-four\n");
  shown->keepTags(false);

  // However little room there is, no line goes to the wrong field.
  for (const int room : {2, 5, 9, 20, 1000}) {
    shown->rewind();
    std::string text;
    for (const auto& [field, part] : linesOf(view, room)) text += part;
    // The blanks here stand only for tags. Without them the parts must join to the plain text, and
    // a 3 in it would mean that a piece of the -prenom- line had gone to a displayed field.
    std::erase(text, ' ');
    EXPECT_EQ(text, "one\ntwo\n" + std::string(300, 'x') + "\nfour\n") << room;
  }
}

TEST_F(StddocTest, DecryptsWhatIsEncrypted) {
  FynDbEncrypter encrypter;
  for (const std::string title : {"The whale is white", "1851"}) {
    const std::string text = "-title-" + title + "\n-text-Ishmael\n-ENDDOC-\n";
    std::string encrypted = text;
    qoTransformBytes(encrypted);
    // The encrypter is passed for the plain text too, so the reader must tell from the text
    // whether it is needed.
    for (const std::string& stored : {text, encrypted}) {
      // What follows the end tag is not encrypted, and the size checked below must leave it out.
      directory_.write("books.txt", stored + "next");
      FynRecordKeys keys = keysOf("books.txt");
      ASSERT_NE(FynRecordClass::FindRecordClass(&database_, keys), nullptr);
      EXPECT_EQ(keys.recordClass(), "FynStddoc");
      const FynView reader = FynRecordClass::MakeInstance(keys, &database_, 1, &encrypter);
      EXPECT_EQ(fieldsOf(reader, 100), (Fields{{2, "       " + title + "\n"}, {1, "      Ishmael\n"}}));
      EXPECT_EQ(reader.as<FynVykRecordMixin>()->size(), static_cast<std::int32_t>(text.size()));
    }
  }
}

}  // namespace
