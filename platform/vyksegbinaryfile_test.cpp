/*
 * Checks how the stream is divided into segments, when they vanish and which errors come out, by
 * looking at the real files in a temporary directory. The fixture installs itself as the host, so
 * that new segments land where `segmentSizes` counts them.
 */
#include "platform/vyksegbinaryfile.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <string>
#include <vector>

#include "platform/fynhost.h"
#include "platform/testing/filesizelimit.h"
#include "platform/testing/temporarydirectory.h"
#include "resources/fyn.h"

namespace {

// Puts the segments into a directory of the test's own.
class SegmentedFile : public testing::Test, protected TemporaryDirectory, private FynHost {
 protected:
  SegmentedFile() { FynHost::install(this); }
  ~SegmentedFile() override { FynHost::install(nullptr); }
  VykString temporaryDirectory() const override { return VykString(directory); }

  std::vector<std::size_t> segmentSizes() const {
    std::vector<std::size_t> sizes;
    for (const auto& entry : std::filesystem::directory_iterator(path())) sizes.push_back(entry.file_size());
    // Directory order is unspecified, so the sizes are sorted to make them comparable; expected
    // lists are therefore ascending, not in order of writing.
    std::sort(sizes.begin(), sizes.end());
    return sizes;
  }

  // Kept apart from `path()` so that a test can redirect new segments while the existing ones can
  // still be listed.
  std::string directory = path();
};

using Sizes = std::vector<std::size_t>;

TEST_F(SegmentedFile, GoesWhileItIsRead) {
  VykSegBinaryFile file(100);
  std::string text;
  // 60 and 30 make 90; 20 would exceed 100 and starts a segment; 250 gets its own; 1 and 99 fill
  // the last to exactly 100.
  for (const std::size_t count : {60, 30, 20, 250, 1, 99}) {
    const std::string part(count, static_cast<char>('a' + text.size() % 26));
    ASSERT_EQ(file.write(part.data(), count), nullptr);
    text += part;
  }
  EXPECT_EQ(segmentSizes(), (Sizes{20, 90, 100, 250}));

  std::string found(500, '\0');
  std::size_t got = 0;
  ASSERT_EQ(file.read(found.data(), 90, got), nullptr);
  EXPECT_EQ(segmentSizes().size(), 4u);  // read to its end, but not past it
  // Finishes off the segment of 90, takes all 20 of the next and 80 of the 250, so two files are
  // gone.
  ASSERT_EQ(file.read(found.data() + 90, 100, got), nullptr);
  EXPECT_EQ(got, 100u);
  EXPECT_EQ(segmentSizes(), (Sizes{100, 250}));
  ASSERT_EQ(file.read(found.data() + 190, 310, got), nullptr);
  // What is left is 170 of the large segment and 100 of the last, less than the 310 asked for.
  EXPECT_EQ(got, 270u);
  EXPECT_EQ(found.substr(0, 460), text);
  EXPECT_EQ(segmentSizes(), Sizes{});
  ASSERT_EQ(file.read(found.data(), 1, got), nullptr);
  EXPECT_EQ(got, 0u);
}

TEST_F(SegmentedFile, IsOneWithoutALimit) {
  VykSegBinaryFile file(0);
  for (int i = 0; i < 3; ++i) ASSERT_EQ(file.write("text", 4), nullptr);
  EXPECT_EQ(segmentSizes(), (Sizes{12}));
}

TEST_F(SegmentedFile, LeavesNothingBehind) {
  // Covers a stream that is not read at all, one stopped inside its first segment and one stopped
  // inside its second. `other` is never read, so its destructor has all three files to delete.
  for (const std::size_t read : {0, 5, 15}) {
    VykSegBinaryFile file(10), other(10);
    char bytes[20] = {};
    std::size_t got = 0;
    for (int i = 0; i < 3; ++i) {
      ASSERT_EQ(file.write(bytes, 10), nullptr);
      ASSERT_EQ(other.write(bytes, 10), nullptr);
    }
    EXPECT_EQ(segmentSizes().size(), 6u);
    if (read > 0) {
      EXPECT_EQ(file.read(bytes, read, got), nullptr);
    }
  }
  EXPECT_EQ(segmentSizes(), Sizes{});
}

TEST_F(SegmentedFile, SaysWhatFailed) {
  VykSegBinaryFile file(100);
  char bytes[100] = {};
  VykMsg* result = nullptr;
  {
    // The limit ends with the block, so the next failure has a different cause.
    const FileSizeLimit full(50);
    result = file.write(bytes, 100);
  }
  ASSERT_EQ(VykResultCode(result), FYN_SEGFILE_WRITE);
  EXPECT_EQ(VykResultCode(result->previous()), VYK_FAILED_FILE_WRITE);

  // Part of the first write counts in the position, so another 100 bytes need a new segment, and
  // its directory does not exist.
  directory = path("missing");
  result = file.write(bytes, 100);
  ASSERT_EQ(VykResultCode(result), FYN_SEGFILE_WRITE);
  EXPECT_EQ(VykResultCode(result->previous()), FYN_SEGFILE_CREATE);

  // The segment is taken away behind the stream's back; reading opens it by name and fails.
  for (const auto& entry : std::filesystem::directory_iterator(path())) std::filesystem::remove(entry);
  std::size_t got = 0;
  EXPECT_EQ(VykResultCode(file.read(bytes, 10, got)), FYN_SEGFILE_READ);
}

}  // namespace
