// For the tests of what stands on the overflow file.
#pragma once

#include <csignal>
#include <filesystem>
#include <gtest/gtest.h>
#include <string>
#include <sys/resource.h>

#include "platform/testing/temporarydirectory.h"
#include "storage/fyndiskcache.h"

// Gives each test an overflow file of its own.
class OverflowTest : public testing::Test {
 protected:
  OverflowTest() { EXPECT_TRUE(FynDiskCache::create(file.c_str())); }
  ~OverflowTest() override {
    FynDiskCache::release();
    EXPECT_FALSE(std::filesystem::exists(file));
  }

  const TemporaryDirectory directory;
  const std::string file = directory.path("overflow");
};

// While it lives, no file of this process grows beyond `bytes`.
class FullDisk {
 public:
  explicit FullDisk(rlim_t bytes) : handler_(std::signal(SIGXFSZ, SIG_IGN)) {
    ::getrlimit(RLIMIT_FSIZE, &before_);
    const rlimit full = {bytes, before_.rlim_max};
    ::setrlimit(RLIMIT_FSIZE, &full);
  }
  ~FullDisk() {
    ::setrlimit(RLIMIT_FSIZE, &before_);
    std::signal(SIGXFSZ, handler_);
  }
  FullDisk(const FullDisk&) = delete;
  FullDisk& operator=(const FullDisk&) = delete;

 private:
  void (*handler_)(int);
  rlimit before_;
};
