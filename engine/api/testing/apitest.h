// For tests of the C API: a client with a directory for its databases, and what the library tells it.
#pragma once

#include <gtest/gtest.h>
#include <initializer_list>
#include <map>
#include <string>
#include <utility>

#include "engine/api/fyn24b.h"
#include "engine/api/testing/installeddefaults.h"
#include "platform/testing/temporarydirectory.h"

class ApiDatabaseTest : public testing::Test {
 protected:
  // With other lines in the defaults file, if there are any.
  explicit ApiDatabaseTest(const std::map<int, std::string>& defaults = {}) {
    text_.clear();
    if (!defaults.empty()) installWithDefaults(library_, defaults);
    client_.version = FYN24B_VERSION;
    client_.internalCallback = client_.warningCallback = [](char* text) { text_ += text; };
    environment_ = sInit(defaults.empty() ? FYN_RESOURCES : library_.path().c_str(),
                         directory_.path("databases").c_str(), directory_.path().c_str(), &client_);
    EXPECT_NE(environment_, nullptr) << text_;
  }
  ~ApiDatabaseTest() override {
    if (environment_) sQuit(environment_);
  }

  // Warnings and faults since the last call.
  static std::string messages() { return std::exchange(text_, {}); }
  void write(const std::string& name, const std::string& text) const { directory_.write(name, text); }

  sDatabase* make(const std::string& name, const std::string& definition = "",
                  const char* password = nullptr) const {
    if (!definition.empty()) write(name + ".def", definition);
    sDBSTATtag status{};
    name.copy(status.name, sizeof status.name - 1);
    directory_.path(name).copy(status.path, sizeof status.path - 1);
    EXPECT_EQ(sCreateDB(environment_, password, &status), 1) << messages();
    return status.handle;
  }

  // In one transaction.
  static void add(sDatabase* database, std::initializer_list<const char*> files) {
    int result = 0;
    sTRANStag* transaction = sStartTransDB(database, 1, &result);
    ASSERT_NE(transaction, nullptr) << result << messages();
    for (const char* file : files) EXPECT_EQ(sAddFileDB(transaction, file), 1) << messages();
    EXPECT_EQ(sProcessTransDB(transaction), 1) << messages();
    EXPECT_EQ(sCommitTransDB(transaction, nullptr), 1) << messages();
  }

  // The documents that a query finds, in their order: "1 2 5".
  static std::string find(sDatabase* database, const std::string& query) {
    EXPECT_GE(sSearchDB(database, query.c_str(), 0), 0) << query << messages();
    std::string found;
    for (unsigned docid; sGetHitDocidDB(database, &docid);) {
      found = std::to_string(docid) + (found.empty() ? "" : " ") + found;
    }
    return found;
  }

  TemporaryDirectory directory_, library_;
  sINITtag client_{};
  sEnvironment* environment_ = nullptr;

 private:
  static inline std::string text_;
};
