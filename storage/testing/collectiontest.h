// For the tests of record collections: one of them in a storage file, in a write transaction.
#pragma once

#include <gtest/gtest.h>
#include <optional>

#include "platform/testing/clientmessages.h"
#include "storage/fynpagemanager.h"
#include "storage/testing/simulateddisk.h"

template <typename Collection>
class CollectionTest : public testing::Test {
 protected:
  CollectionTest() : pages("storage.db", {.pageSets = {512, 1024, 4096}, .alignment = 4096}, 0) {
    EXPECT_EQ(pages.start(fynWrite), qoTransSuccess);
  }
  void begin() {
    EXPECT_EQ(pages.start(fynWrite), qoTransSuccess);
    EXPECT_TRUE(file->start(fynWrite, false));
  }
  void commit() {
    EXPECT_TRUE(file->commit());
    EXPECT_EQ(pages.readyCommit(), nullptr);
    EXPECT_EQ(pages.commit(), nullptr);
  }

  SimulatedDisk disk;
  ClientMessages client;
  FynPageManager pages;
  std::optional<Collection> file;
};
