/*
 * Runs qoSortFile on real files and compares the outcome with std::stable_sort, then checks
 * refusals, stopping, nested calls and the messages sent. The fixture's write() lays records out
 * in blocks as the sort expects them, and its read() follows the chain that the sort leaves
 * behind. Both use the file `work`, so each write() replaces the result of the sort before.
 */
#include "platform/qosortfile.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <gtest/gtest.h>
#include <random>
#include <string>
#include <vector>

#include "platform/fynhost.h"
#include "platform/testing/clientmessages.h"
#include "platform/testing/temporarydirectory.h"

namespace {

constexpr std::size_t blockSize = 8192, blockRoom = 8188;

int byFirstByte(void*, const void* a, const void* b) {
  return *static_cast<const unsigned char*>(a) - *static_cast<const unsigned char*>(b);
}

class SortFile : public testing::Test {
 protected:
  // Writes records as the input of a sort; `count` may end in the middle of a block, or leave an empty last
  // one.
  void write(const std::vector<std::string>& records, std::size_t recordSize, bool emptyLastBlock = false) {
    const std::size_t perBlock = blockRoom / recordSize;
    std::string content;
    for (std::size_t i = 0; i < records.size(); ++i) {
      // Before the first record of a block the content is filled with zeros up to the boundary: 81
      // records of 100 bytes end at 8100, and the next one starts at 8192.
      if (i % perBlock == 0) content.resize((content.size() + blockSize - 1) / blockSize * blockSize);
      content += records[i];
    }
    content.resize((content.size() + blockSize - 1) / blockSize * blockSize +
                   (emptyLastBlock ? blockSize : 0));
    // Makes the follower number of every block but the last nonzero. It names no real block, which
    // suffices for input that is read in sequence; read() succeeds only if the sort has put real
    // numbers there.
    for (std::size_t end = blockSize; end < content.size(); end += blockSize) content[end - 1] = '\x7F';
    name = directory.write("work", content);
  }

  // Follows the chain of blocks from the first one.
  std::vector<std::string> read(std::size_t recordSize) {
    const std::string content = directory.read("work");
    std::vector<std::string> records;
    std::uint32_t number = 1;
    // The bound on `blocks` ends the loop even if the chain runs in a circle.
    for (std::size_t blocks = 0; number != 0 && blocks <= content.size() / blockSize; ++blocks) {
      const std::string block = content.substr((number - 1) * blockSize, blockSize);
      for (std::size_t at = 0; at + recordSize <= blockRoom; at += recordSize) {
        const std::string record = block.substr(at, recordSize);
        if (record != std::string(recordSize, '\0')) records.push_back(record);
      }
      std::memcpy(&number, block.data() + blockRoom, sizeof number);
    }
    return records;
  }

  TemporaryDirectory directory;
  std::string name;
};

TEST_F(SortFile, SortsAnyNumberOfRuns) {
  std::mt19937 random(1);
  // With a merge order of 4, 64 full blocks give 16 runs, a power of 4, while 65 and one record
  // give 17, one too many. Records of 8188 bytes fill a block each, merge orders 0 and 1 are below
  // the least usable one, and 1000 takes the whole file in one run.
  const struct {
    unsigned recordSize, mergeOrder;
    std::size_t blocks;   // full ones
    std::size_t further;  // records in the last block
  } cases[] = {
      {100, 4, 0, 3},   {100, 4, 1, 0},  {100, 4, 4, 0},   {100, 4, 4, 1},    {100, 4, 11, 5},
      {100, 4, 37, 0},  {100, 4, 64, 0}, {100, 4, 64, 80}, {100, 4, 65, 1},   {4000, 2, 23, 1},
      {8188, 3, 30, 0}, {12, 0, 9, 7},   {12, 1, 9, 600},  {7, 1000, 12, 11}, {4095, 5, 126, 0},
  };
  for (const auto& c : cases) {
    for (const bool emptyLastBlock : {false, true}) {
      std::vector<std::string> records(c.blocks * (blockRoom / c.recordSize) + c.further);
      for (std::size_t i = 0; i < records.size(); ++i) {
        // The key, then the place in the input, which tells equal keys apart.
        records[i] = std::string(c.recordSize, '\1');
        records[i][0] = static_cast<char>(random() % 100);
        // The place goes into bytes 1 to 4, highest byte first, which fits even the shortest
        // record of 7 bytes.
        for (std::size_t k = 1; k < 5; ++k) records[i][k] = static_cast<char>(i >> (32 - 8 * k));
      }
      write(records, c.recordSize, emptyLastBlock);
      ASSERT_TRUE(qoSortFile(name.c_str(), c.mergeOrder, c.recordSize, 1, nullptr, nullptr, byFirstByte));
      std::stable_sort(records.begin(), records.end(), [](const std::string& a, const std::string& b) {
        return byFirstByte(nullptr, a.data(), b.data()) > 0;
      });
      EXPECT_TRUE(read(c.recordSize) == records) << c.recordSize << " " << c.mergeOrder << " " << c.blocks
                                                 << " " << c.further << " " << emptyLastBlock;
    }
  }
}

TEST_F(SortFile, RefusesWhatItCannotSort) {
  const auto sort = [&](const std::string& file, unsigned recordSize) {
    return qoSortFile(file.c_str(), 5, recordSize, 1, nullptr, nullptr, byFirstByte);
  };
  ClientMessages messages;
  write({"ab", "cd"}, 2);
  EXPECT_FALSE(sort(name, 0));
  EXPECT_FALSE(sort(name, 8189));
  EXPECT_FALSE(sort(directory.path("missing"), 2));
  EXPECT_FALSE(sort(directory.write("empty", ""), 2));
  EXPECT_FALSE(sort(directory.write("short", "abcd"), 2));
  // All three blocks name a follower, so a fourth is looked for at 3 x 8192 = 24576, where the
  // file ends.
  EXPECT_FALSE(sort(directory.write("no last block", std::string(3 * blockSize, 'x')), 2));
  EXPECT_EQ(messages.take(),
            "[ERR 1638] \n[ERR 1637] \n"
            "Merger/GetBlock: fseek to (0) or fread 8192 failed\n"
            "Merger/GetBlock: fseek to (24576) or fread 8192 failed\n");
  // The refusals before this must not have left the mark of a running sort behind.
  EXPECT_TRUE(sort(name, 2));
}

TEST_F(SortFile, StopsWhenAskedAndRunsOneAtATime) {
  // Static, since the lambdas have to become plain function pointers and so cannot capture.
  static int polls;
  static std::string nested;
  write(std::vector<std::string>(3000, "abcdefgh"), 8);
  nested = name;
  polls = 0;
  const auto stop = [] { return ++polls == 100 ? 1 : 0; };
  EXPECT_FALSE(qoSortFile(name.c_str(), 2, 8, 1, stop, nullptr, byFirstByte));
  // No further poll follows the one that asked to stop.
  EXPECT_EQ(polls, 100);

  write(std::vector<std::string>(10, "abcdefgh"), 8);
  const auto sortMeanwhile = [] {
    EXPECT_FALSE(qoSortFile(nested.c_str(), 2, 8, 1, nullptr, nullptr, byFirstByte));
    return 0;
  };
  ClientMessages messages;
  EXPECT_TRUE(qoSortFile(name.c_str(), 2, 8, 1, sortMeanwhile, nullptr, byFirstByte));
  // Each poll of the outer sort starts a nested one, so the message repeats; only its first
  // occurrence is checked.
  EXPECT_TRUE(messages.take().starts_with("[ERR 4333] \n"));
}

TEST_F(SortFile, TellsHowFarItIs) {
  struct Host : FynHost {
    VykString systemString(FynSystemLine line) const override { return line == sortingLine ? "%ld%% " : ""; }
  } const host;
  FynHost::install(&host);
  ClientMessages messages;
  const std::vector<std::string> records(3500, "abcdefgh");  // 4 blocks: 2 runs, so 2 passes
  write(records, 8);
  EXPECT_TRUE(qoSortFile(name.c_str(), 2, 8, 2, nullptr, nullptr, byFirstByte));
  // The counts are taken before merging: 3500 records, each written once so far.
  EXPECT_EQ(messages.take(), "After sort phase, numfiles 2\nnumread 4 written 3500 comp 0\n");
  write(records, 8);
  EXPECT_TRUE(qoSortFile(name.c_str(), 3, 8, 0, nullptr, nullptr, byFirstByte));
  // Two passes over 4 blocks of 1023 places make 8184 expected records. The runs end at 3069 and
  // 3500, giving 37% and 42%; merging then reports every 500 records, from 4000 (48%) to 7000
  // (85%), and the end is reported as 100%.
  EXPECT_EQ(messages.take(), "0% 37% 42% 48% 54% 61% 67% 73% 79% 85% 100% ");
  // `host` lives only in this test, so it must not stay installed.
  FynHost::install(nullptr);
}

}  // namespace
