/*
 * Runs VykTextFile, and the cache that hands out such files, against real files in a temporary
 * directory. A typical test puts content in place with make, opens it and compares what `lines`
 * collects up to the end. The position after each line is checked along with its text, which shows
 * that bytes folded into one LF were passed over exactly once.
 */
#include "platform/vyktextfile.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <string>
#include <vector>

#include "platform/fyntextfilecache.h"
#include "platform/testing/temporarydirectory.h"

namespace fs = std::filesystem;

namespace {

class TextFiles : public testing::Test, protected TemporaryDirectory {
 protected:
  VykString path(std::string_view name = "file") const { return VykString(TemporaryDirectory::path(name)); }
  void make(std::string_view content, std::string_view name = "file") const { write(name, content); }
};

struct Line {
  std::string text;
  int position;  // after it
  bool operator==(const Line&) const = default;
};

// Any message ends the loop, so the check for VYK_EOF afterwards is what tells the end from a
// failure. The position stays at the end, and a second call gives only what has been added since.
std::vector<Line> lines(VykTextFile& file, std::size_t size) {
  std::vector<Line> result;
  std::string buffer(size, '?');
  std::size_t length = 0;
  VykMsg* end = nullptr;
  while (!(end = file.getLine(buffer.data(), size, length))) {
    EXPECT_EQ(buffer[length], '\0');
    result.push_back({buffer.substr(0, length), std::int32_t(file.tell())});
  }
  EXPECT_EQ(VykResultCode(end), VYK_EOF);
  return result;
}

TEST_F(TextFiles, GivesEveryLineEndAsOneLineFeed) {
  using namespace std::string_literals;
  const std::string longLine(50, 'x');
  // Positions count bytes of the file, not of the text: "a\r\n" is delivered as two characters but
  // ends at 3. With size 4, "abcdef\n" comes as "abc", "def" and a lone "\n", ending at 3, 6 and
  // 7.
  const struct {
    std::string content;
    std::size_t size;
    std::vector<Line> expected;
  } cases[] = {
      {"a\r\nb\rc\n\nd", 100, {{"a\n", 3}, {"b\n", 5}, {"c\n", 7}, {"\n", 8}, {"d", 9}}},
      {"a\0b\r"s, 100, {{"a b\n", 4}}},
      {"abcdef\n", 4, {{"abc", 3}, {"def", 6}, {"\n", 7}}},
      {"abc\r\nd", 5, {{"abc\n", 5}, {"d", 6}}},
      {"abcd\r\n", 5, {{"abcd", 4}, {"\n", 6}}},
      {longLine + "\r\n" + longLine + "\0\n"s, 100, {{longLine + "\n", 52}, {longLine + " \n", 104}}},
      {"", 100, {}},
  };
  for (const auto& c : cases) {
    make(c.content);
    // Small buffers put the end of the window at every place of a line.
    for (const std::size_t bufferSize : {0u, 1u, 2u, 3u, 4u, 5u, 7u, 16u, 51u, 52u, 1024u}) {
      for (const std::size_t lookBehind : {0u, 3u, 2000u}) {
        // Opened anew for each pair of sizes, so that reading starts at 0 and no position is left
        // from the pair before.
        VykPointer<VykTextFile> file;
        ASSERT_EQ(VykTextFileOpenRead(path().c_str(), file, bufferSize, lookBehind), nullptr);
        EXPECT_EQ(lines(*file, c.size), c.expected) << c.content << " with " << bufferSize;
      }
    }
  }
}

TEST_F(TextFiles, SeesWhatIsAppendedWhenReadingComesToTheEnd) {
  make("one\ntw");
  VykPointer<VykTextFile> file;
  ASSERT_EQ(VykTextFileOpenRead(path().c_str(), file, 1024, 512), nullptr);
  EXPECT_EQ(lines(*file, 100).size(), 2u);
  // The "tw" was delivered already, so the rest of its line comes as a line of its own: reading
  // goes on at 6, and "o\n" ends at 8.
  std::ofstream(path().c_str(), std::ios::app) << "o\nthree\n";
  EXPECT_EQ(lines(*file, 100), (std::vector<Line>{{"o\n", 8}, {"three\n", 14}}));
}

TEST_F(TextFiles, SeeksWithinWhatCanBeRead) {
  make("0123456789");
  VykPointer<VykTextFile> reading, writing;
  ASSERT_EQ(VykTextFileOpenRead(path().c_str(), reading, 16, 4), nullptr);
  ASSERT_EQ(VykTextFileOpenReadWrite(path().c_str(), writing, 16, 4), nullptr);
  const struct {
    int whence, offset, read, written;
  } cases[] = {{2, -3, 7, 7}, {1, 1, 8, 8}, {1, -50, 0, 0}, {0, 20, 10, 20}, {3, 5, 10, 20}, {2, 5, 10, 15}};
  // Positions carry over from case to case, so the order matters: 7, then 8, then 0. At 20 the
  // file being read stops at its length of 10, the writable one doesn't, and whence 3 moves
  // neither.
  for (const auto& c : cases) {
    reading->seek(c.whence, c.offset);
    writing->seek(c.whence, c.offset);
    EXPECT_EQ(reading->tell(), VykFileOffset(c.read)) << c.whence << " " << c.offset;
    EXPECT_EQ(writing->tell(), VykFileOffset(c.written)) << c.whence << " " << c.offset;
  }
}

TEST_F(TextFiles, WritesLines) {
  VykPointer<VykTextFile> file;
  make("what was there before");
  ASSERT_EQ(VykTextFileCreate(path().c_str(), file, 64, 16), nullptr);
  std::size_t done = 0;
  ASSERT_EQ(file->putLine("abc", 100, done), nullptr);
  EXPECT_EQ(done, 4u);
  ASSERT_EQ(file->putLine("ab\ncd", 100, done), nullptr);
  // Size 3 leaves room for two bytes, "ab", and the added LF makes three.
  ASSERT_EQ(file->putLine("abcdef", 3, done), nullptr);
  EXPECT_EQ(done, 3u);

  // Bytes that are still in the buffer belong to the length.
  file->seek(2, -1);
  ASSERT_EQ(file->putLine("!", 100, done), nullptr);
  VykFileOffset length;
  ASSERT_EQ(file->getLength(length), nullptr);
  EXPECT_EQ(length, VykFileOffset(13));
  EXPECT_EQ(read("file"), "abc\nab\ncdab!\n");

  ASSERT_EQ(file->setLength(5), nullptr);
  // The position is still 13, past the new length of 5.
  EXPECT_TRUE(file->atEOF());
  file->seekSet(0);
  EXPECT_EQ(lines(*file, 100), (std::vector<Line>{{"abc\n", 4}, {"a", 5}}));
}

TEST_F(TextFiles, SaysWhyAFileDoesNotOpen) {
  VykPointer<VykTextFile> file;
  VykMsg* result = VykTextFileOpenRead(path("missing").c_str(), file, 64, 16);
  ASSERT_EQ(VykResultCode(result), VYK_FAILED_FILE_CTOR);
  EXPECT_EQ(VykResultCode(result->previous()), VYK_FAILED_FILE_OPEN);
  EXPECT_FALSE(file);
  EXPECT_EQ(VykResultCode(VykTextFileCreate(path("missing/file").c_str(), file, 64, 16)),
            VYK_FAILED_FILE_CREATE);
  make("text");
  ASSERT_EQ(VykTextFileOpenRead(path().c_str(), file, 64, 16), nullptr);
  EXPECT_EQ(VykResultCode(file->setLength(0)), VYK_FAILED_FILE_TRUNCATE);
  std::size_t done = 0;
  // The byte only goes into the buffer here; the system refuses it when flush hands it to a handle
  // opened for reading.
  EXPECT_EQ(file->write("x", 1, done), nullptr);
  EXPECT_EQ(VykResultCode(file->flush()), VYK_FAILED_FILE_WRITE) << "a file that was opened for reading";
}

TEST_F(TextFiles, KeepsIdleFilesOpenUpToALimit) {
  make("a", "a");
  make("b", "b");
  FynTextFileCache cache(1);
  VykPointer<VykTextFile> a, sameA, b, missing;
  ASSERT_EQ(cache.open(path("a"), a, 64, 16), nullptr);
  ASSERT_EQ(cache.open(path("a"), sameA, 1024, 16), nullptr);
  EXPECT_EQ(a.get(), sameA.get());
  // Held by a, by sameA and by the cache itself.
  EXPECT_EQ(a->references(), 3u);
  // The file was open already, so the size asked for the second time has no effect.
  EXPECT_EQ(a->bufferSize(), 64u);
  EXPECT_EQ(VykResultCode(cache.open(path("missing"), missing, 64, 16)), VYK_FAILED_FILE_CTOR);

  cache.release(a, true);
  EXPECT_FALSE(a);
  // sameA still uses the file, so it isn't idle yet.
  EXPECT_EQ(cache.idleCount(), 0u);
  cache.release(sameA, false);
  EXPECT_EQ(cache.idleCount(), 1u);
  ASSERT_EQ(cache.open(path("b"), b, 64, 16), nullptr);
  cache.release(b, false);  // one too many: both go
  EXPECT_EQ(cache.idleCount(), 0u);
  EXPECT_EQ(cache.find(path("a")), nullptr);

  ASSERT_EQ(cache.open(path("a"), a, 64, 16), nullptr);
  cache.release(a, true);
  EXPECT_EQ(cache.find(path("a")), nullptr);
}

TEST_F(TextFiles, OpensAFileAgainThatIsNotTheSameAnyMore) {
  make("old\n");
  FynTextFileCache cache(10);
  VykPointer<VykTextFile> first, second;
  ASSERT_EQ(cache.open(path(), first, 64, 16), nullptr);
  EXPECT_EQ(lines(*first, 100), (std::vector<Line>{{"old\n", 4}}));

  make("new\n", "other");
  // The name leads to another inode now, so unchanged() is false for the first file, while its
  // handle still reads the old content.
  fs::rename(path("other").c_str(), path().c_str());
  ASSERT_EQ(cache.open(path(), second, 64, 16), nullptr);
  EXPECT_EQ(lines(*second, 100), (std::vector<Line>{{"new\n", 4}}));
  first->seekSet(0);
  EXPECT_EQ(lines(*first, 100), (std::vector<Line>{{"old\n", 4}}));
  cache.release(first, false);
  cache.release(second, false);
  EXPECT_EQ(cache.idleCount(), 1u);

  // A length of 17 bytes instead of 4 is enough for unchanged() to say no, even where the inode is
  // the same.
  make("changed in place\n");
  ASSERT_EQ(cache.open(path(), second, 64, 16), nullptr);
  EXPECT_EQ(lines(*second, 100), (std::vector<Line>{{"changed in place\n", 17}}));
}

}  // namespace
