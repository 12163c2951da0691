/*
 * Tests the allocator through its public functions, and the resource dictionary that holds its
 * state. The fixture releases the pools before and after each of its tests, so that the settings
 * of one do not reach the next; this matters because the pools can be set only once per state. The
 * room that qoMemSize reports tells which pool served a request, and the totals show whether every
 * block came back.
 */
#include "platform/fynallocator.h"

#include <cstdint>
#include <cstring>
#include <gtest/gtest.h>
#include <limits>
#include <string>
#include <vector>

#include "platform/fynresourcedictionary.h"
#include "platform/testing/clientmessages.h"

namespace {

// Each test is the only client of a fresh allocator.
class Allocator : public testing::Test {
 protected:
  Allocator() {
    // Drops a state that an earlier allocation may have left without a client: its count goes from
    // 0 to -1, which still releases it.
    qoAllocStop(true);
    qoAllocStart();
  }
  ~Allocator() override { qoAllocStop(true); }

  std::size_t blocksInUse() const {
    std::size_t bytes, blocks;
    qoHeapTotals(bytes, blocks);
    return blocks;
  }
};

TEST_F(Allocator, TakesTheFirstPoolWithLargerBlocks) {
  // Mixes the separators and adds an empty entry, a word and a zero, none of which may become a
  // pool.
  ASSERT_TRUE(qoAllocSetPools("16, 32\t64 ,, x 0\n"));
  const struct {
    std::size_t request, room;
  } cases[] = {{0, 16}, {1, 16}, {15, 16}, {16, 32}, {32, 64}, {63, 64}, {64, 64}, {65, 65}, {5000, 5000}};
  for (const auto& [request, room] : cases) {
    void* block = qoAlloc(request);
    ASSERT_TRUE(block);
    EXPECT_EQ(reinterpret_cast<std::uintptr_t>(block) % 16, 0u);
    EXPECT_EQ(qoMemSize(block), room) << request;
    qoFree(block);
  }
  EXPECT_EQ(blocksInUse(), 0u);
}

TEST_F(Allocator, AsksThePoolsInTheOrderOfTheSettings) {
  ASSERT_TRUE(qoAllocSetPools("64 16"));
  // Both pools could take 8 bytes; the one named first wins although its blocks are larger.
  void* block = qoAlloc(8);
  EXPECT_EQ(qoMemSize(block), 64u);
  qoFree(block);
  EXPECT_TRUE(qoAllocSetPools("1024"));  // the pools of a process are made once
  block = qoAlloc(100);
  // A pool of 1024 would have shown that room; 100 comes from the pool of any size.
  EXPECT_EQ(qoMemSize(block), 100u);
  qoFree(block);
}

TEST_F(Allocator, MakesAtMostTwentyPools) {
  std::string sizes;
  // The sizes run from 16 to 336, and the twentieth is 320. A request for 325 would only fit the
  // dropped last one, so its room is 325 and not 336.
  for (int i = 1; i <= 21; ++i) sizes += std::to_string(i * 16) + " ";
  ASSERT_TRUE(qoAllocSetPools(sizes));
  void* block = qoAlloc(325);
  EXPECT_EQ(qoMemSize(block), 325u);
  qoFree(block);
}

// Blocks do not overlap, keep what is written, and are used again.
TEST_F(Allocator, KeepsBlocksApart) {
  ASSERT_TRUE(qoAllocSetPools("24 100 2000"));
  std::vector<std::pair<unsigned char*, std::size_t>> blocks;
  for (std::size_t i = 0; i < 5000; ++i) {
    // Scatters the sizes from 0 to 2499 over the three fixed pools and the pool of any size.
    const std::size_t size = i * 7919 % 2500;
    blocks.emplace_back(static_cast<unsigned char*>(qoAlloc(size)), size);
    std::memset(blocks.back().first, static_cast<int>(i % 251), size);
    if (i % 3 == 0) {
      // Halving multiples of three gives 0, 1, 3, 4, 6 and so on, so no block is chosen twice and
      // each one exists already.
      const std::size_t victim = i / 2;
      qoFree(std::exchange(blocks[victim].first, nullptr));
    }
  }
  for (std::size_t i = 0; i < blocks.size(); ++i) {
    const auto [block, size] = blocks[i];
    if (!block) continue;
    for (std::size_t at = 0; at < size; ++at) ASSERT_EQ(block[at], i % 251);
    // Only every 500th index is checked, because qoMemCheck walks all blocks in use.
    EXPECT_TRUE(i % 500 != 0 || qoMemCheck(block));
    qoFree(block);
  }
  EXPECT_EQ(blocksInUse(), 0u);
}

TEST_F(Allocator, ClearsResizesAndRefuses) {
  ASSERT_TRUE(qoAllocSetPools("16 64"));
  auto* block = static_cast<char*>(qoAlloc(12));
  // Leaves dirt in the block, which the pool hands out again for the 12 bytes of qoCalloc below.
  std::memset(block, 'x', 12);
  qoFree(block);
  block = static_cast<char*>(qoCalloc(4, 3));
  EXPECT_EQ(std::string(block, 12), std::string(12, '\0'));
  std::memcpy(block, "eleven char", 12);
  // Does not fit the 16 bytes of the first pool, so the contents have to move.
  block = static_cast<char*>(qoRealloc(block, 1000));
  EXPECT_STREQ(block, "eleven char");
  EXPECT_EQ(qoMemSize(block), 1000u);
  block = static_cast<char*>(qoRealloc(block, 7));
  EXPECT_EQ(std::string(block, 6), "eleven");

  constexpr std::size_t most = std::numeric_limits<std::size_t>::max();
  EXPECT_EQ(qoCalloc(most / 2, 3), nullptr);
  EXPECT_EQ(qoAlloc(most), nullptr);
  // The refused request must leave the old block in use, as the next line confirms.
  EXPECT_EQ(qoRealloc(block, most), nullptr);
  EXPECT_TRUE(qoMemCheck(block));
  qoFree(block);
  qoFree(nullptr);
}

// Blocks of any size change it among their neighbours; the others stay where they have room.
TEST_F(Allocator, LetsBlocksGrow) {
  ASSERT_TRUE(qoAllocSetPools("64"));
  void* small = qoAlloc(8);
  // A new request for 64 would pass this pool by, but a block that is already there may use its
  // full room.
  EXPECT_EQ(qoRealloc(small, 64), small);
  // Three blocks, so that one of them has list neighbours on both sides when it moves.
  void* blocks[] = {qoAlloc(100), qoAlloc(100), qoAlloc(100)};
  for (std::size_t size = 200; size < 500'000; size *= 3) {
    for (void*& block : blocks) {
      // Fills no more than the block has: 66 of 100 bytes in the first round, then exactly the
      // size of the round before.
      std::memset(block, 'x', size / 3);
      block = qoRealloc(block, size);
      EXPECT_EQ(std::string_view(static_cast<char*>(block), size / 3).find_first_not_of('x'),
                std::string::npos);
      EXPECT_TRUE(qoMemCheck(block));
      EXPECT_EQ(blocksInUse(), 4u);
    }
  }
  for (void* block : blocks) qoFree(block);
  qoFree(small);
  std::size_t bytes, count;
  qoHeapTotals(bytes, count);
  EXPECT_EQ(bytes + count, 0u);
}

TEST_F(Allocator, ReleasesThePoolsWithTheLastClientAndTheLastBlock) {
  ASSERT_TRUE(qoAllocSetPools("16 64"));
  ASSERT_TRUE(qoAllocStart());
  auto* small = static_cast<char*>(qoAlloc(8));
  auto* large = static_cast<char*>(qoAlloc(800));
  // The first call leaves one client, the second leaves none but does not ask for release, so the
  // pools survive both.
  qoAllocStop(true);
  qoAllocStop(false);
  EXPECT_EQ(blocksInUse(), 2u) << "another client is there, or the pools are to stay";
  qoAllocStop(true);
  EXPECT_EQ(qoResourceLookup(fynAllocatorSlot), nullptr);
  // The state is gone, but the pools of these two blocks must last until the blocks are freed
  // below.
  std::memset(small, 1, 8);
  std::memset(large, 1, 800);

  ASSERT_TRUE(qoAllocStart());
  EXPECT_EQ(blocksInUse(), 0u);
  void* block = qoAlloc(8);
  EXPECT_EQ(qoMemSize(block), 8u);  // no pools yet
  qoFree(block);
  qoFree(small);
  qoFree(large);
}

TEST_F(Allocator, ReportsThePools) {
  ASSERT_TRUE(qoAllocSetPools("16 64"));
  // The first two requests share the pool of 16, the third is too large for the fixed pools and
  // also counts as a handle.
  void* blocks[] = {qoAlloc(1), qoAlloc(2), qoHandleAlloc(500)};
  ClientMessages messages;
  // The command is compared with its case, so this prints nothing.
  sHeapCommand(stderr, "Report", 0, 0);
  sHeapCheck();
  EXPECT_EQ(messages.take(), "");
  sHeapReport();
  const std::string report = messages.take();
  for (const char* part :
       {"size                 alloc_count          inUse                poolSize            \n",
        "16                   2                    32                   ",
        "64                   0                    0                    0  ",
        "variable             1                    500                  ",
        "default              0                    0                    ",
        "Total                3                    532                  ",
        "myallocBuffer's current number of allocations are: 1"}) {
    EXPECT_NE(report.find(part), std::string::npos) << part << "\nis not in\n" << report;
  }

  // Static, because a lambda without captures is needed for the plain function pointer.
  static std::string walk;
  walk.clear();
  qoHeapWalkReport([](char* line) { walk += line; });
  EXPECT_EQ(walk.find("\n****Memory Reports Begins ****\n\n****Pool Size is : 16 ****\n16     "), 0u) << walk;
  EXPECT_NE(walk.find("\n****Pool Size is :  VARIABLE ****\n500    "), std::string::npos) << walk;
  EXPECT_EQ(walk.find("Size is : 64"), std::string::npos);
  qoFree(blocks[0]);
  qoFree(blocks[1]);
  qoHandleFree(blocks[2]);
  qoHandleFree(nullptr);
}

TEST_F(Allocator, KeepsAPoolWholeWhenABlockIsFreedTwice) {
  ASSERT_TRUE(qoAllocSetPools("16"));
  void* block = qoAlloc(8);
  qoFree(block);
  ClientMessages messages;
  qoFree(block);
  EXPECT_EQ(messages.take().find("Smartheap returned <1> errorCode in <"), 0u);
  // Had the second free put the block on the list again, both requests would get the same address.
  void *first = qoAlloc(8), *second = qoAlloc(8);
  EXPECT_NE(first, second);
  qoFree(first);
  qoFree(second);
}

TEST(ResourceDictionary, KeepsOneObjectInASlot) {
  int first = 0, second = 0;
  EXPECT_EQ(qoResourceLookup(fynSystemSchemaSlot), nullptr);
  EXPECT_FALSE(qoResourceUnregister(fynSystemSchemaSlot));
  EXPECT_TRUE(qoResourceRegister(fynSystemSchemaSlot, &first));
  // A second registration succeeds and replaces the first object.
  EXPECT_TRUE(qoResourceRegister(fynSystemSchemaSlot, &second));
  EXPECT_EQ(qoResourceLookup(fynSystemSchemaSlot), &second);
  EXPECT_TRUE(qoResourceUnregister(fynSystemSchemaSlot));
  EXPECT_EQ(qoResourceLookup(fynSystemSchemaSlot), nullptr);
  // The slots run from 1 to 100.
  for (const std::int32_t outside : {-1, 0, 101}) {
    EXPECT_FALSE(qoResourceRegister(outside, &first));
    EXPECT_EQ(qoResourceLookup(outside), nullptr);
  }

  // Kept aside and put back at the end, since emptying the dictionary may take the allocator's
  // slot with it.
  void* allocator = qoResourceLookup(fynAllocatorSlot);
  qoResourceRegister(1, &first);
  qoResourceRegister(100, &second);
  qoResourceUnregisterTask();
  EXPECT_EQ(qoResourceLookup(1), nullptr);
  EXPECT_EQ(qoResourceLookup(100), nullptr);
  qoResourceRegister(fynAllocatorSlot, allocator);
}

}  // namespace
