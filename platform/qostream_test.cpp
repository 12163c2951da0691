/*
 * Checks the stream readers against small texts and the file functions in a temporary directory.
 * The readers run over tables of cases, where the buffer size decides how a line is cut into
 * pieces. The file tests provoke failures with missing files and with FileSizeLimit, then look at
 * what is left on disk.
 */
#include "platform/qostream.h"

#include <gtest/gtest.h>
#include <memory>
#include <string>
#include <vector>

#include "platform/testing/clientmessages.h"
#include "platform/testing/filesizelimit.h"
#include "platform/testing/temporarydirectory.h"

namespace {

using namespace std::string_literals;

// A stream over a text, at its start.
using Stream = std::unique_ptr<std::FILE, int (*)(std::FILE*)>;
// The text is written by its size, so zero bytes within it reach the stream. The rewind is needed
// between writing and reading, and tmpfile removes the file when it is closed.
Stream streamOf(const std::string& text) {
  Stream stream(std::tmpfile(), &std::fclose);
  std::fwrite(text.data(), 1, text.size(), stream.get());
  std::rewind(stream.get());
  return stream;
}

using Texts = std::vector<std::string>;

TEST(Stream, ReadsLinesWithAnyLineEnd) {
  // The suffix s on the first text keeps its zero byte, which a plain literal would end at. Size 5
  // has room for four characters, just enough for "abc\n", as CR LF counts as one; with size 4 the
  // LF comes as a piece of its own.
  const struct {
    std::string text;
    std::size_t size;
    Texts expected;
  } cases[] = {
      {"a\r\nb\rc\n\0\n"s, 100, {"a\n", "b\n", "c\n", " \n"}},
      {"abc\r\nx", 5, {"abc\n", "x"}},
      {"abc\n", 4, {"abc", "\n"}},
      {"a\r", 100, {"a\n"}},
      {"", 100, {}},
  };
  for (const auto& c : cases) {
    const Stream stream = streamOf(c.text);
    char line[100];
    Texts found;
    while (qoReadLine(line, c.size, stream.get())) found.push_back(line);
    EXPECT_EQ(found, c.expected) << c.text;
  }
  // A directory opens as a stream, and every read of it fails.
  const Stream directory(std::fopen("/", "r"), &std::fclose);
  char line[10];
  ASSERT_TRUE(directory);
  // A failed read looks like the end of the stream, so the loop above would end here too.
  EXPECT_EQ(qoReadLine(line, sizeof line, directory.get()), nullptr);
}

TEST(Stream, FindsNumbersAndWordsAcrossLines) {
  // The empty line makes the first call read from the stream.
  char line[100] = "";
  std::size_t offset = 0;
  Stream stream = streamOf("x12y-7\n\nnone\n99999999999 3");
  std::vector<std::int32_t> numbers;
  for (std::int32_t value = 0; qoNextNumber(stream.get(), line, sizeof line, offset, value);) {
    numbers.push_back(value);
  }
  EXPECT_EQ(numbers, (std::vector<std::int32_t>{12, 7, 2147483647, 3}));

  // Line and offset are used again without a reset, since the search that failed last left them
  // empty and at 0.
  stream = streamOf("alpha beta\n \t\n\xE4\xF6 z");
  char word[4];
  Texts words;
  while (qoNextWord(stream.get(), line, sizeof line, offset, word, 3)) words.push_back(word);
  // Words longer than three bytes are cut, and the line of blanks gives none. Bytes above 127
  // belong to a word.
  EXPECT_EQ(words, (Texts{"alp", "ha", "bet", "a", "\xE4\xF6", "z"}));
}

TEST(Stream, ReadsBackwards) {
  // The third case allows four bytes at a time: "abcdefgh\n" comes as "fgh\n", "bcde" and "a", its
  // end first. In the fourth, limit 0 leaves only the buffer size to count; "abcd" fills the
  // buffer from 0, so the next call begins with nothing kept.
  const struct {
    std::string text;
    std::size_t size, limit;
    Texts expected;
  } cases[] = {
      {"one\ntwo\n\nlast", 100, 100, {"last", "\n", "two\n", "one\n"}},
      {"\none\n", 6, 6, {"one\n", "\n"}},
      {"one\nabcdefgh\ntwo\n", 7, 5, {"two\n", "fgh\n", "bcde", "a", "one\n"}},
      {"one\nabcd", 5, 0, {"abcd", "one\n"}},
      {"", 10, 10, {}},
  };
  for (const auto& c : cases) {
    const Stream stream = streamOf(c.text);
    // Reading backwards begins where the stream stands, here behind the last byte.
    std::fseek(stream.get(), 0, SEEK_END);
    std::string buffer(c.size, '\0');
    std::size_t index = 0;
    Texts found;
    while (qoReadLineBackward(stream.get(), buffer.data(), c.size, c.limit, index)) {
      found.push_back(buffer.c_str() + index);
    }
    EXPECT_EQ(found, c.expected) << c.text;
  }
}

TEST(Stream, KeepsItsBufferWhereASeekWouldNotMove) {
  const Stream stream = streamOf("0123456789");
  std::getc(stream.get());
  std::ungetc('x', stream.get());  // a real seek would drop it
  EXPECT_EQ(qoFSeek(stream.get(), 0, SEEK_CUR), 0);
  // One character was read and one pushed back, so the stream tells its place as 0 and this seek
  // has nothing to do either.
  EXPECT_EQ(qoFSeek(stream.get(), 0, SEEK_SET), 0);
  EXPECT_EQ(std::getc(stream.get()), 'x');
  EXPECT_EQ(qoFSeek(stream.get(), 7, SEEK_SET), 0);
  EXPECT_EQ(std::getc(stream.get()), '7');
  // The place is 8 by now, and 20 back from there lies before the start.
  EXPECT_NE(qoFSeek(stream.get(), -20, SEEK_CUR), 0);
}

TEST(Stream, AppendsFilesWholeOrNotAtAll) {
  const TemporaryDirectory files;
  ClientMessages client;
  const std::string source = files.write("source", std::string(300'000, 's'));
  const std::string target = files.path("target");
  EXPECT_FALSE(qoCopyFile(files.path("missing").c_str(), target.c_str()));
  EXPECT_NE(client.take().find("[ERR 4103]"), std::string::npos);
  // The missing source was noticed before a target was made.
  EXPECT_EQ(qoFileSize(target.c_str()), -1);
  ASSERT_TRUE(qoCopyFile(source.c_str(), target.c_str()));
  EXPECT_EQ(files.read("target"), files.read("source"));
  {
    // The target holds 300,000 bytes and would grow to 600,000, so the copy fails on its way and
    // has to be taken back.
    const FileSizeLimit full(599'000);
    EXPECT_FALSE(qoCopyFile(source.c_str(), target.c_str()));
  }
  EXPECT_NE(client.take().find("[ERR 4104]"), std::string::npos);
  EXPECT_EQ(qoFileSize(target.c_str()), 300'000);

  ASSERT_EQ(qoSetFileLength(target.c_str(), 2), 0);
  // Source and target are the same file: its two bytes are added once, and the copy does not run
  // after its own output.
  ASSERT_TRUE(qoCopyFile(target.c_str(), target.c_str()));
  EXPECT_EQ(files.read("target"), "ssss");
  EXPECT_EQ(qoSetFileLength(files.path("missing").c_str(), 2), -1);
}

TEST(Stream, ReplacesFilesWholeOrNotAtAll) {
  const TemporaryDirectory files;
  const std::string name = files.path("file"), first(300'000, '1');
  std::string bytes;
  EXPECT_NE(qoReadFile(name.c_str(), bytes), nullptr);
  ASSERT_EQ(qoReplaceFile(name.c_str(), first), nullptr);
  {
    // One byte less than the new content needs, so the write fails before the rename and the old
    // file stays.
    const FileSizeLimit full(299'999);
    EXPECT_NE(qoReplaceFile(name.c_str(), std::string(300'000, '2')), nullptr);
  }
  ASSERT_EQ(qoReadFile(name.c_str(), bytes), nullptr);
  EXPECT_EQ(bytes, first);
  ASSERT_EQ(qoReplaceFile(name.c_str(), "short"), nullptr);
  EXPECT_EQ(files.read("file"), "short");
  // The one entry is the file itself; the failed attempt has removed its temporary file.
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(files.path()), {}), 1) << "nothing stays aside";
}

TEST(Stream, ReplacesWhatALinkLeadsToAndKeepsItsRights) {
  namespace fs = std::filesystem;
  const TemporaryDirectory files;
  fs::create_directory(files.path("there"));
  // Two relative links in a row: the second lies in "there", so its "file" means there/file and
  // not a file beside the first link.
  fs::create_symlink("there/next", files.path("link"));
  fs::create_symlink("file", files.path("there/next"));
  // In the first round the links lead to a file that does not exist yet, in the second they lead
  // to the one just made.
  for (const char* bytes : {"made", "replaced"}) {
    ASSERT_EQ(qoReplaceFile(files.path("link").c_str(), bytes), nullptr);
    EXPECT_TRUE(fs::is_symlink(files.path("link")) && fs::is_symlink(files.path("there/next")));
    EXPECT_EQ(files.read("there/file"), bytes);
    fs::permissions(files.path("there/file"), fs::perms{0640});
  }
  // Each replacement is a new file, so 0640 can only be there afterwards if it was taken over from
  // the old one.
  ASSERT_EQ(qoReplaceFile(files.path("link").c_str(), "again"), nullptr);
  EXPECT_EQ(fs::status(files.path("there/file")).permissions(), fs::perms{0640});
}

TEST(Stream, PrintsHits) {
  ClientMessages client;
  // The first two bytes are 0x3039 = 12345 with the low byte first. The flag is 1, and the score
  // of two 0xFF bytes is 65535 in either byte order.
  const unsigned char hit[] = {0x39, 0x30, 0, 0, 1, 0xFF, 0xFF};
  qoPrintHit(hit);
  EXPECT_EQ(client.take(), "  12345\t  1\t65535\n");
}

}  // namespace
