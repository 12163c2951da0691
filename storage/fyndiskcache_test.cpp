/*
 * Exercises FynDiskCache through its static calls and checks the exact offsets it hands out, so
 * the tests depend on first fit, on the joining of free neighbours and on a file that starts
 * empty. The fixture's helpers turn strings into extents and back. The later tests cover the count
 * of users, moving, a full disk and a fork.
 */
#include "storage/fyndiskcache.h"

#include <random>

#include "storage/testing/overflowfile.h"

namespace {

class DiskCache : public OverflowTest {
 protected:
  static std::int64_t write(const std::string& data) { return FynDiskCache::write(data.data(), data.size()); }
  static std::string read(std::int64_t offset) {
    // Holds texts of up to 1000 bytes; the resize cuts to the extent's length, which is 0 after a
    // failure.
    std::string data(1000, '\0');
    data.resize(FynDiskCache::read(offset, data.data(), data.size()));
    return data;
  }
};

TEST_F(DiskCache, ReusesTheFirstFreeExtentThatIsLongEnough) {
  EXPECT_EQ(write("aaaa"), 0);
  EXPECT_EQ(write("bbbb"), 4);
  EXPECT_EQ(write("cccc"), 8);
  EXPECT_EQ(write("dddd"), 12);
  EXPECT_TRUE(FynDiskCache::free(0));
  EXPECT_TRUE(FynDiskCache::free(8));
  EXPECT_EQ(write("eeeee"), 16);       // neither is long enough
  EXPECT_TRUE(FynDiskCache::free(4));  // now they are one
  // Takes ten of the twelve free bytes at 0, which leaves two at 10 for the next text.
  EXPECT_EQ(write("ffffffffff"), 0);
  EXPECT_EQ(write("gg"), 10);
  EXPECT_EQ(read(0), "ffffffffff");
  EXPECT_EQ(read(12), "dddd");
}

TEST_F(DiskCache, KnowsOnlyExtentsInUse) {
  const std::int64_t offset = write("abcdef");
  write("next");
  EXPECT_FALSE(FynDiskCache::rewrite(offset, "1234567", 7));  // would run into the next extent
  EXPECT_TRUE(FynDiskCache::rewrite(offset, "123", 3));
  EXPECT_EQ(read(offset), "123def");
  char part[2];
  EXPECT_EQ(FynDiskCache::read(offset, part, sizeof part), 6u);

  EXPECT_TRUE(FynDiskCache::free(offset));
  // Already given back, inside a former extent, the result of a failed write, and behind the end.
  for (std::int64_t unknown : {offset, offset + 1, std::int64_t{-1}, std::int64_t{1000}}) {
    EXPECT_FALSE(FynDiskCache::free(unknown)) << unknown;
    EXPECT_FALSE(FynDiskCache::rewrite(unknown, "x", 1)) << unknown;
    EXPECT_EQ(FynDiskCache::read(unknown, part, 1), 0u) << unknown;
  }
  EXPECT_EQ(FynDiskCache::write("", 0), -1);
}

TEST_F(DiskCache, LivesAsLongAsItsLastUser) {
  EXPECT_TRUE(FynDiskCache::create("/no/such/directory/file"));
  const std::int64_t offset = write("kept");
  FynDiskCache::release();
  EXPECT_EQ(read(offset), "kept");
}

TEST_F(DiskCache, MovesToANewFileButNotOverAnother) {
  write("free");
  const std::int64_t offset = write("kept");
  FynDiskCache::free(0);
  EXPECT_FALSE(FynDiskCache::reopen(file.c_str()));
  const std::string moved = file + "moved";
  EXPECT_TRUE(FynDiskCache::reopen(moved.c_str()));
  EXPECT_FALSE(std::filesystem::exists(file));
  EXPECT_EQ(read(offset), "kept");
  EXPECT_EQ(write("abc"), 0);
  EXPECT_TRUE(FynDiskCache::reopen(file.c_str()));
  EXPECT_FALSE(std::filesystem::exists(moved));
}

TEST_F(DiskCache, TakesSpaceBackThatAFullDiskDenied) {
  const std::string block(1000, 'x');
  const std::int64_t first = write(block);
  {
    FullDisk disk(1500);
    EXPECT_EQ(write(block), -1);
    EXPECT_TRUE(FynDiskCache::rewrite(first, block.data(), block.size()));
    EXPECT_EQ(write("small"), 1000);
  }
  // The free bytes from 1005 to 2000 are only 995, five too few, so the block goes to the end.
  EXPECT_EQ(write(block), 2000);
}

TEST_F(DiskCache, KeepsWhatParentAndChildStoreApart) {
  const std::int64_t before = write("before");
  const pid_t child = ::fork();
  const std::string mine(900, child == 0 ? 'c' : 'p');
  // Both processes get offset 6, each in its own file; the pause gives the other time to write
  // before the check.
  const std::int64_t after = write(mine);
  ::usleep(10'000);
  const bool isRight = read(before) == "before" && read(after) == mine;
  if (child == 0) {
    // Removes the child's own file, so that only the parent's is left to count.
    FynDiskCache::release();
    ::_exit(isRight ? 0 : 1);
  }
  EXPECT_TRUE(isRight);
  int status = 1;
  ASSERT_EQ(::waitpid(child, &status, 0), child);
  EXPECT_EQ(status, 0);
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(directory.path()), {}), 1);
}

}  // namespace
