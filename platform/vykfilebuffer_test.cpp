/*
 * Checks the window against a file in memory that logs its reads and writes, so the tests see not
 * only which bytes arrive but also when the file is touched. `readable` and `full` make accesses
 * fail on demand, and `taken` empties the log for the next comparison. Steps that share a buffer
 * depend on the window that the step before left behind.
 */
#include "platform/vykfilebuffer.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <string>
#include <vector>

namespace {

// A file in memory that notes each access and can be made to fail.
class NotingFile : public VykAbsBinaryFile {
 public:
  explicit NotingFile(std::string text) : content(std::move(text)) {}

  VykString name() const override { return "file"; }
  VykMsg* getLength(VykFileOffset& length) override {
    return length = VykFileOffset(content.size()), nullptr;
  }
  VykMsg* setLength(const VykFileOffset& length) override {
    return content.resize(length.magnitude()), nullptr;
  }
  VykMsg* modificationTime(std::int32_t&) override { return nullptr; }
  VykMsg* flush() override { return nullptr; }
  VykMsg* readUpTo(const VykFileOffset& at, void* buffer, std::size_t count, std::size_t& got) override {
    accesses.push_back("read " + std::to_string(at.magnitude()) + " " + std::to_string(count));
    // A start behind the end or behind `readable` gives no bytes rather than a wrapped count. With
    // `readable` at 2000, 100 bytes from 1940 give 60 and a failure; with the default value the
    // end of the content is just a short read.
    const std::size_t start = std::min<std::size_t>(at.magnitude(), content.size());
    got = content.copy(static_cast<char*>(buffer), std::min(count, readable - std::min(readable, start)),
                       start);
    return got < count && readable < content.size() ? VykError(VYK_FAILED_FILE_READ, name()) : nullptr;
  }
  VykMsg* write(const VykFileOffset& at, const void* buffer, std::size_t count, std::size_t& done) override {
    accesses.push_back("write " + std::to_string(at.magnitude()) + " " + std::to_string(count));
    done = 0;
    if (full) return VykError(VYK_FAILED_FILE_WRITE, name());
    content.resize(std::max<std::size_t>(content.size(), at.magnitude() + count));
    content.replace(at.magnitude(), count, static_cast<const char*>(buffer), count);
    done = count;
    return nullptr;
  }
  bool tryLock() override { return true; }
  void unlock() override {}

  std::vector<std::string> taken() { return std::exchange(accesses, {}); }

  std::string content;
  std::vector<std::string> accesses;
  std::size_t readable = std::string::npos;  // reading any further fails
  bool full = false;
};

using Accesses = std::vector<std::string>;

std::string numbered(std::size_t count) {
  std::string text;
  // Running numbers make a block from a wrong position differ from the expected one.
  for (std::size_t i = 0; text.size() < count; ++i) text += std::to_string(i) + ' ';
  text.resize(count);
  return text;
}

TEST(FileBuffer, ReadsTheFileOnlyWhereTheWindowEnds) {
  NotingFile file(numbered(6000));
  VykFileBuffer buffer(file, 1024, 512);
  // The order matters. The first read loads 0 to 1023 without look-behind, which still covers
  // 1014. At 5000 the window starts 512 earlier, at 4488; at 100 it can step back only to 0. The
  // 1024 bytes at 500 are as many as the window holds, so they bypass it, and the next case finds
  // it in place.
  const struct {
    int at;
    std::size_t count;
    Accesses accesses;
  } cases[] = {
      {0, 10, {"read 0 1024"}},
      {1014, 10, {}},
      {5000, 10, {"read 4488 1024"}},
      {4488, 1024, {}},
      {100, 10, {"read 0 1024"}},
      {500, 1024, {"read 500 1024"}},  // past the window, which stays
      {0, 1024, {}},
      {1020, 900, {"read 896 1024"}},
      {100, 3000, {"read 100 3000"}},
  };
  for (const auto& c : cases) {
    std::string bytes(c.count, '\0');
    std::size_t got = 0;
    EXPECT_EQ(buffer.read(c.at, bytes.data(), c.count, got), nullptr);
    EXPECT_EQ(got, c.count);
    EXPECT_EQ(bytes, file.content.substr(static_cast<std::size_t>(c.at), c.count)) << c.at;
    EXPECT_EQ(file.taken(), c.accesses) << c.at;
  }

  char end[20];
  std::size_t got = 0;
  // Only 5 of the 20 bytes exist; they arrive together with VYK_EOF.
  EXPECT_EQ(VykResultCode(buffer.read(5995, end, 20, got)), VYK_EOF);
  EXPECT_EQ(std::string(end, got), file.content.substr(5995));
  EXPECT_EQ(VykResultCode(buffer.read(6000, end, 20, got)), VYK_EOF);
  EXPECT_EQ(got, 0u);
}

TEST(FileBuffer, PassesOnAReadErrorAndKeepsNoWrongBytes) {
  NotingFile file(numbered(4000));
  VykFileBuffer buffer(file, 100, 50);
  char bytes[40];
  std::size_t got = 0;
  ASSERT_EQ(buffer.read(0, bytes, 40, got), nullptr);
  file.readable = 2000;
  // With the look-behind of 50, the read at 1990 loads from 1940 and gets 60 bytes, 10 of them
  // wanted; the one at 2000 gets 50, none of them wanted.
  for (const int at : {1990, 2000, 3000}) {
    EXPECT_EQ(VykResultCode(buffer.read(at, bytes, 40, got)), VYK_FAILED_FILE_READ) << at;
    EXPECT_EQ(std::string(bytes, got),
              file.content.substr(static_cast<std::size_t>(at), at == 1990 ? 10 : 0));
  }
  EXPECT_EQ(buffer.read(1980, bytes, 20, got), nullptr);  // the error lies behind what was asked
  file.readable = std::string::npos;
  ASSERT_EQ(buffer.read(2990, bytes, 40, got), nullptr);
  EXPECT_EQ(std::string(bytes, got), file.content.substr(2990, 40));
}

TEST(FileBuffer, GathersWrites) {
  NotingFile file("");
  std::string expected = numbered(1200);
  {
    VykFileBuffer buffer(file, 1024, 512);
    std::size_t done = 0;
    for (std::size_t at = 0; at < 1200; at += 100) {
      ASSERT_EQ(buffer.write(at, expected.data() + at, 100, done), nullptr);
      EXPECT_EQ(done, 100u);
    }
    // Ten writes fill 1000 bytes. The eleventh needs 100 where 24 are left, so the window is
    // written and a new one starts at 1000.
    EXPECT_EQ(file.taken(), (Accesses{"write 0 1000"}));
    ASSERT_EQ(buffer.write(1150, "window", 6, done), nullptr);  // inside
    std::string large(1056, '\0');
    ASSERT_EQ(buffer.read(100, large.data(), large.size(), done), nullptr);
    EXPECT_EQ(large.substr(1050), "window") << "read from the file, past the buffer";
    // The window ends at 1200 and cannot take twelve bytes from 1195, so a new one starts there.
    // The old one is already in the file and causes no second write.
    ASSERT_EQ(buffer.write(1195, "past its end", 12, done), nullptr);
    EXPECT_EQ(file.taken(), (Accesses{"write 1000 200", "read 100 1056"}));

    // A write that is larger than the buffer leaves no stale bytes in the window.
    large.assign(2000, 'L');
    ASSERT_EQ(buffer.write(1100, large.data(), large.size(), done), nullptr);
    char byte = '\0';
    // A window kept from 1195 would answer with the 'a' of "past".
    ASSERT_EQ(buffer.read(1196, &byte, 1, done), nullptr);
    EXPECT_EQ(byte, 'L');
    // Stays pending until the destructor writes it at the end of this block.
    ASSERT_EQ(buffer.write(10, "unwritten", 9, done), nullptr);
    expected.replace(1100, 100, large).replace(10, 9, "unwritten");
  }
  EXPECT_EQ(file.content, expected);
}

TEST(CopyBytes, FailsWhereTheSourceCannotBeRead) {
  NotingFile source(numbered(4000)), target("");
  source.readable = 2000;
  EXPECT_EQ(VykResultCode(VykCopyBytes(source, target, 0)), VYK_FAILED_FILE_READ);
}

TEST(FileBuffer, KeepsWhatAFullDiskRefused) {
  NotingFile file("0123456789");
  VykFileBuffer buffer(file, 100, 0);
  char bytes[10];
  std::size_t count = 0;
  ASSERT_EQ(buffer.write(2, "ab", 2, count), nullptr);
  file.full = true;
  // Each of these calls has to write the window at 2 first, so each returns the write failure and
  // leaves the pending "ab" as it is. The size stays 100 because the flush comes before the new
  // block.
  EXPECT_EQ(VykResultCode(buffer.flush()), VYK_FAILED_FILE_WRITE);
  EXPECT_EQ(VykResultCode(buffer.read(0, bytes, 10, count)), VYK_FAILED_FILE_WRITE);
  EXPECT_EQ(VykResultCode(buffer.write(50, "c", 1, count)), VYK_FAILED_FILE_WRITE);
  EXPECT_EQ(VykResultCode(buffer.size(200, 0)), VYK_FAILED_FILE_WRITE);
  EXPECT_EQ(buffer.size(), 100u);
  file.full = false;
  // The retry succeeds before the block is replaced. Ten bytes exceed the new window of 5, so they
  // come straight from the file.
  ASSERT_EQ(buffer.size(5, 0), nullptr);
  ASSERT_EQ(buffer.read(0, bytes, 10, count), nullptr);
  EXPECT_EQ(std::string(bytes, 10), "01ab456789");
}

}  // namespace
