#include "storage/fynpagemanager.h"

#include <gtest/gtest.h>
#include <map>
#include <random>
#include <string>

#include "resources/iss.h"
#include "storage/testing/fynpageaccounting.h"
#include "storage/testing/simulateddisk.h"

namespace {

using namespace std::string_literals;

// The codes from a message down to its first cause.
std::vector<std::int32_t> codes(VykMsg* message) {
  std::vector<std::int32_t> result;
  for (; message; message = message->previous()) result.push_back(message->errorCode());
  return result;
}
using Codes = std::vector<std::int32_t>;

class PageManager : public testing::Test {
 protected:
  static constexpr const char* name = "storage.db";

  std::unique_ptr<FynPageManager> make(const FynPageManagerLayout& layout, std::uint32_t extendKB = 0) {
    auto file = std::make_unique<FynPageManager>(name, layout, extendKB);
    EXPECT_EQ(codes(file->ctError()), Codes());
    return file;
  }
  std::unique_ptr<FynPageManager> open(FynMode mode = fynWrite) {
    auto file = std::make_unique<FynPageManager>(name, mode, 0);
    EXPECT_EQ(codes(file->ctError()), Codes());
    return file;
  }
  static void commit(FynPageManager& file) {
    EXPECT_EQ(codes(file.readyCommit()), Codes());
    EXPECT_EQ(codes(file.commit()), Codes());
  }
  static FynPageId put(FynPageManager& file, const std::string& content) {
    FynPageId page;
    EXPECT_EQ(codes(file.allocate(static_cast<std::uint32_t>(content.size()), page)), Codes());
    EXPECT_EQ(codes(file.put(page, 0, content.data(), static_cast<std::uint32_t>(content.size()))), Codes());
    return page;
  }
  static std::string get(FynPageManager& file, const FynPageId& page, std::uint32_t length) {
    std::string content(length, '\0');
    EXPECT_EQ(codes(file.get(page, 0, content.data(), length)), Codes());
    return content;
  }

  SimulatedDisk disk;
};

TEST_F(PageManager, Smoke) {
  auto file = make({.pageSets = {512, 1024, 4096}, .alignment = 512});
  ASSERT_EQ(file->start(fynWrite), qoTransSuccess);
  const FynPageId page = put(*file, "hello");
  EXPECT_EQ(codes(file->setKey("root"s, "12345", 5)), Codes());
  commit(*file);
  EXPECT_EQ(get(*file, page, 5), "hello");
  EXPECT_EQ(accountForPages(disk[name], {page}), "");
}

TEST_F(PageManager, RandomRunsKeepEveryPageAccountedFor) {
  const FynPageManagerLayout layouts[] = {
      {.pageSets = {512, 1024, 2048, 4096}, .freeTableCapacity = 22, .alignment = 0},
      {.pageSets = {512, 1024, 2048, 4096, 8192}, .freeTableCapacity = 3, .alignment = 4096},
      {.pageSets = {64, 128, 512, 2048}, .freeTableCapacity = 2, .alignment = 512},
      {.pageSets = {512, 8192}, .freeTableCapacity = 4, .alignment = 4096},
  };
  for (const FynPageManagerLayout& layout : layouts) {
    SCOPED_TRACE(layout.alignment);
    disk.replaceFiles({});
    auto file = make(layout, 16);
    std::mt19937 random(1);
    std::map<std::uint64_t, std::pair<FynPageId, char>> committed, pages;
    for (int transaction = 0; transaction < 200; ++transaction) {
      ASSERT_EQ(file->start(fynWrite), qoTransSuccess);
      for (auto changes = random() % 40; changes > 0; --changes) {
        if (pages.empty() || random() % 100 < (transaction % 40 < 20 ? 65 : 35)) {
          const auto fill = static_cast<char>(random());
          const FynPageId page = put(*file, std::string(1 + random() % layout.pageSets.back(), fill));
          ASSERT_TRUE(pages.emplace(page.offset.magnitude(), std::pair(page, fill)).second);
        } else {
          auto victim = pages.lower_bound(random() % file->length().magnitude());
          if (victim == pages.end()) victim = pages.begin();
          ASSERT_EQ(codes(file->deallocate(victim->second.first)), Codes());
          pages.erase(victim);
        }
      }
      if (random() % 4 == 0) {
        ASSERT_EQ(codes(file->abort()), Codes());
        pages = committed;
      } else {
        commit(*file);
        committed = pages;
      }
      std::vector<FynPageId> used;
      for (const auto& [offset, page] : pages) {
        used.push_back(page.first);
        EXPECT_EQ(get(*file, page.first, 1), std::string(1, page.second));
      }
      ASSERT_EQ(accountForPages(disk[name], used), "") << "transaction " << transaction;
    }
  }
}

}  // namespace
