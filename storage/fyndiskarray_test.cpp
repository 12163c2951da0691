/*
 * Compares the files that the array writes, byte by byte, with ones put together by hand, and
 * feeds it handmade files with good and bad headers. Each test has a temporary directory of its
 * own, so the one file name can be used throughout.
 */
#include "storage/fyndiskarray.h"

#include <gtest/gtest.h>
#include <string>

#include "platform/fynerrorhandler.h"
#include "platform/testing/temporarydirectory.h"

namespace {

using namespace std::string_literals;

class DiskArray : public testing::Test {
 protected:
  static std::string fileOf(const std::string& numbers, const std::string& records) {
    // The banner has 42 characters, and 18 zeros bring it to the 60 at which the numbers begin.
    return "FynDiskArray Class Version 1.00/June, 1991" + std::string(18, '\0') + numbers + records;
  }
  static std::string get(FynDiskArray& array, std::uint32_t n) {
    std::string record(80, '\0');
    auto length = static_cast<std::uint16_t>(record.size());
    // The condition runs first, so length is already what get has set. A failure gives an empty
    // string.
    record.resize(array.get(n, record.data(), length) ? length : 0);
    return record;
  }

  FynErrorHandler handler{nullptr, nullptr, nullptr};
  const TemporaryDirectory directory;
  const std::string file = directory.path("array");
};

TEST_F(DiskArray, StoresRecordsInThisForm) {
  {
    FynDiskArray array(&handler, file.c_str(), 4);
    ASSERT_TRUE(array.created());
    EXPECT_TRUE(array.start(fynWrite, false));
    EXPECT_TRUE(array.put(3, "longer", 6));
    EXPECT_TRUE(array.insert(1, "ab", 2));
    EXPECT_FALSE(array.put(0, "zero", 4));
    EXPECT_TRUE(array.commit());
    EXPECT_EQ(array.count(), 3u);
  }
  // The block above has destroyed the array, and with that closed it. Record 2 was never written
  // and is expected as zeros.
  EXPECT_EQ(directory.read("array"),
            fileOf("       90\n        4\n        3\n", "ab\0\0"s + "\0\0\0\0"s + "long"));

  FynDiskArray array(&handler, file.c_str());
  ASSERT_TRUE(array.created());
  EXPECT_FALSE(array.isOpen());
  ASSERT_TRUE(array.open(fynRead));
  EXPECT_EQ(get(array, 3), "long");
  EXPECT_EQ(get(array, 1), "ab\0\0"s);
  EXPECT_EQ(get(array, 0), "");
  EXPECT_EQ(get(array, 4), "");
  std::uint16_t room = 3;
  char record[3];
  EXPECT_FALSE(array.get(1, record, room));
  // put does not look at the mode; the refusal comes from the file, which is open for reading.
  EXPECT_FALSE(array.put(1, "read", 4));
}

TEST_F(DiskArray, ReadsAllButARecordThatIsCutShort) {
  // Three records of 3 bytes need 9, but there are 8.
  directory.write("array", fileOf("       90\n        3\n        3\n", "12345678"));
  FynDiskArray array(&handler, file.c_str());
  ASSERT_TRUE(array.open(fynRead));
  EXPECT_EQ(get(array, 2), "456");
  EXPECT_EQ(get(array, 3), "");
}

TEST_F(DiskArray, LeavesAFileThatExistsAlone) {
  directory.write("array", "precious");
  EXPECT_FALSE(FynDiskArray(&handler, file.c_str(), 4).created());
  EXPECT_EQ(directory.read("array"), "precious");
}

TEST_F(DiskArray, RefusesAHeaderThatDoesNotFitItsFile) {
  // Behind the header are 8 bytes. From offset 94 only 4 are left, room for one record of 4 but
  // not two. A size of 65540 would become 4 in 16 bits, so it must be refused before it is
  // narrowed.
  const struct {
    const char* numbers;
    bool good;
  } cases[] = {
      {"       90\n        4\n        2\n", true},  {"       94\n        4\n        1\n", true},
      {"       90\n        4\n        3\n", false}, {"       94\n        4\n        2\n", false},
      {"       10\n        4\n        2\n", false}, {"       90\n        0\n        2\n", false},
      {"       90\n    65540\n        0\n", false}, {"       90\n        4\n       -1\n", false},
      {"999999999\n999999999\n999999999\n", false}, {"", false},
  };
  for (const auto& [numbers, good] : cases) {
    directory.write("array", fileOf(numbers, "12345678"));
    EXPECT_EQ(FynDiskArray(&handler, file.c_str()).created(), good) << numbers;
  }
  for (const std::string& content : {""s, "another file"s}) {
    directory.write("array", content);
    EXPECT_FALSE(FynDiskArray(&handler, file.c_str()).created());
  }
}

}  // namespace
