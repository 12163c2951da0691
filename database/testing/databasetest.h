// For tests: a client as the engine makes one, and a directory for its databases.
#pragma once

#include <gtest/gtest.h>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "database/idb.h"
#include "documents/components/fynregisterreaders.h"
#include "documents/framework/fynrecordclass.h"
#include "language/components/fyncomponents.h"
#include "platform/testing/clientmessages.h"
#include "platform/testing/temporarydirectory.h"
#include "schema/fyncharmap.h"
#include "schema/fynsystemschema.h"

// Lets tests run the engine without an application. TestClient installs itself as the host and
// collects the messages; DatabaseTest makes, finds and opens databases in a temporary directory
// and adds the messages to a failed expectation. To compare an index, indexOf gathers its postings
// under their words and contentOf turns them into text. A test that writes ends with
// DatabaseTest::commit, which takes the steps in the order that iDB needs.
class TestClient final : public FynClient, private FynSchemaHost {
 public:
  // The members exist by now, but the host must be installed before the schema loads and the
  // readers register. The destructor goes the other way: readers first, host last.
  explicit TestClient(const std::string& directory) : directory_(directory) {
    FynHost::install(this);
    EXPECT_EQ(system_->load(), nullptr);
    FynInitCharMap();
    FynRegisterComponents();
    FynRegisterReaders(&environment_);
  }
  ~TestClient() {
    FynUnregisterReaders(&environment_);
    FynHost::install(nullptr);
  }

  FynErrorHandler& handler() const override { return *messages.handler(); }
  FynEnvironmentSchema& settings() const override { return *settings_; }
  FynInterrupt interrupt() const override {
    return FynInterrupt([] { return int{wantsToStop}; });
  }

  // Stands before `environment_`, whose initialiser already asks it for the handler.
  mutable ClientMessages messages;
  // Static, because the function given to FynInterrupt captures nothing. It outlasts the client,
  // so a test that sets it has to clear it again.
  static inline bool wantsToStop = false;
  std::map<int, std::string> systemLines;  // in place of those of the defaults file

 private:
  class Environment : public sEnvironment {
   public:
    explicit Environment(FynErrorHandler* handler) : sEnvironment(handler) {}
  };

  VykString systemString(FynSystemLine line) const override {
    const auto found = systemLines.find(line);
    // An entry counts even when its text is empty, so a test can blank a line too.
    return found == systemLines.end() ? FynSchemaHost::systemString(line) : VykString(found->second);
  }
  VykString libraryDirectory() const override { return FYN_RESOURCES; }
  VykString temporaryDirectory() const override { return directory_; }

  VykString directory_;
  VykPointer<FynSystemSchema> system_{new FynSystemSchema(FYN_RESOURCES, "defaults.fyn")};
  // Made from `system_`, so it has to be declared after it.
  VykPointer<FynEnvironmentSchema> settings_{new FynEnvironmentSchema(system_.get())};
  Environment environment_{messages.handler()};
};

// What an index holds, word by word.
inline std::map<std::string, std::vector<posting>> indexOf(iDB& database) {
  std::map<std::string, std::vector<posting>> words;
  const FynReading reading(database);
  // A lambda without a result, because ASSERT_EQ returns from the function it stands in and
  // indexOf has to return a map. A failure leaves out this word and the walk goes on.
  const auto add = [&](const std::string& key, std::string_view value) {
    std::unique_ptr<FynPostingList> list;
    ASSERT_EQ(database.index().postings(value, nullptr, list), nullptr);
    const posting* found = nullptr;
    while (!list->next(found) && found) words[key].push_back(*found);
  };
  // The 256 lists are looked up by their own keys, and the empty ones leave no entry.
  for (int list = 0; list < 256; ++list) {
    const std::string key = FynInvFile::listKey(list);
    std::string_view value;
    EXPECT_EQ(database.index().find(key, value), nullptr);
    if (!value.empty()) add(key, value);
  }
  std::string_view key, value;
  // Looking for the empty key puts the index at its beginning; the value isn't used. From there
  // the walk goes on until a key comes back empty.
  EXPECT_EQ(database.index().find("", value), nullptr);
  for (VykMsg* cause = database.index().current(key, value); !cause && !key.empty();
       cause = database.index().next(key, value)) {
    // Copies, since the views belong to the index, and add reads from that index again.
    add(std::string(key), std::string(value));
  }
  return words;
}

// "word document.field.segment.position ...".
inline std::string contentOf(iDB& database) {
  std::string content;
  for (const auto& [word, postings] : indexOf(database)) {
    content += word;
    for (const posting& p : postings) {
      content += " " + std::to_string(p.doc) + "." + std::to_string(p.field) + "." +
                 std::to_string(p.segment) + "." + std::to_string(p.position);
    }
    content += "\n";
  }
  return content;
}

class DatabaseTest : public testing::Test {
 protected:
  // The creation is already committed when the database is returned. Without a definition no .def
  // file is written, so a test can put its own there first.
  std::unique_ptr<iDB> make(const std::string& name, const std::string& definition = "") {
    if (!definition.empty()) directory_.write(name + ".def", definition);
    auto database = find(name);
    EXPECT_TRUE(database->create({}, nullptr, false) && database->readyCommit() && database->commit())
        << client_.messages.take();
    return database;
  }
  std::unique_ptr<iDB> find(const std::string& name) {
    return std::make_unique<iDB>(client_, VykString(name), VykString(directory_.path(name)), VykString());
  }
  std::unique_ptr<iDB> open(const std::string& name, FynMode mode = fynWrite) {
    auto database = find(name);
    EXPECT_TRUE(database->open(mode, nullptr)) << client_.messages.take();
    return database;
  }

  // A reader of a file in the directory.
  FynView reader(iDB& database, const std::string& file, std::int32_t docid = 0) {
    FynRecordKeys keys(&client_.handler());
    EXPECT_TRUE(keys.setCntnr(directory_.path(file)));
    // The keys hold no more than the file name so far; a format has to recognise the file before a
    // reader can be opened.
    EXPECT_NE(FynRecordClass::FindRecordClass(&database, keys), nullptr) << client_.messages.take();
    return database.openReader(keys, docid);
  }
  static bool commit(iDB& database) {
    // Stops at the first step that fails, so nothing is committed that wasn't flushed and made
    // ready.
    return database.flushIndexer() && database.readyCommit() && database.commit();
  }

  // Declared before the client, which needs its path, and therefore destroyed after it.
  TemporaryDirectory directory_;
  TestClient client_{directory_.path()};
};
