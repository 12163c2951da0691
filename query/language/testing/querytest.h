// For tests of queries: an English database with the fields TITLE, AUTHOR, DATE and PEOPLE, of which DATE is
// searched only when it is named, and what queries refer to.
#pragma once

#include <gtest/gtest.h>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "language/components/testing/shippedlanguage.h"
#include "platform/testing/temporarydirectory.h"
#include "query/language/fynquerytokenstream.h"
#include "schema/fynsystemschema.h"

// Answers from two containers that a test fills directly. Search n is the element n - 1 of the
// vector, and the keys of the thesaurus are in capitals, because the stream asks with words in
// canonical form.
class TestReferences final : public FynQueryReferences {
 public:
  bool earlierSearch(std::int32_t number, Search& search) override {
    // Testing for less than 1 first keeps a zero or negative number from becoming a huge index in
    // the cast.
    if (number < 1 || static_cast<std::size_t>(number) > searches.size()) return false;
    search = searches[static_cast<std::size_t>(number - 1)];
    return true;
  }
  bool synonyms(std::string_view word, std::string& query) override {
    const auto found = thesaurus.find(std::string(word));
    if (found != thesaurus.end()) query = found->second;
    return found != thesaurus.end();
  }

  std::vector<Search> searches;
  std::map<std::string, std::string> thesaurus;
};

// Builds a whole database schema for each test, so a test may change it freely. The members' order
// matters: each is made from those above it and destroyed before them. The schema and the parser
// are made in the constructor's body, as db.def must be written and the system schema loaded
// first.
class QueryTest : public testing::Test {
 protected:
  QueryTest() {
    FynHost::install(&host_);
    EXPECT_EQ(system_->load(), nullptr);
    directory_.write("db.def",
                     "title (S)\nauthor (S)\ndate (N)\npeople (S)\nFieldList = who author, people\n");
    schema_ = VykPointer(
        new FynSchema_Db(VykSearchPath(VykString(directory_.path())), "db.def", environment_.get(), &file_));
    EXPECT_EQ(file_.start(fynWrite), qoTransSuccess);
    EXPECT_EQ(schema_->load({}, FynSchema_Db::creation), nullptr);
    EXPECT_EQ(schema_->checkDbFields(*english_), nullptr);
    parser_ = std::make_unique<FynQueryParser>(*english_, *schema_);
  }
  // Runs before the members are destroyed, so the installed pointer never outlives host_.
  ~QueryTest() override { FynHost::install(nullptr); }

  FynSchemaHost host_;
  TemporaryDirectory directory_;
  FynPageManager file_{VykString(directory_.path("db")), {{64, 256, 1024, 4096}}, 64};
  VykPointer<FynSystemSchema> system_{new FynSystemSchema(FYN_RESOURCES, "defaults.fyn")};
  VykPointer<FynEnvironmentSchema> environment_{new FynEnvironmentSchema(system_.get())};
  VykPointer<FynLanguageSystem> english_ = makeShippedLanguage("english");
  VykPointer<FynSchema_Db> schema_;
  std::unique_ptr<FynQueryParser> parser_;
  TestReferences references_;
};
