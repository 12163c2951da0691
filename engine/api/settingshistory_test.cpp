// Options, commits, backups and new definition files in any order. When others put files in the place of
// those of an open database, its settings are as another program finds them now, but for what this one has
// changed since it opened the database.
#include <filesystem>
#include <map>
#include <string>

#include "engine/api/testing/apitest.h"
#include "platform/testing/randomdata.h"

namespace {

using Settings = std::map<std::string, int>;  // by the options that set them

class SettingsHistoryTest : public ApiDatabaseTest {
 protected:
  // Steps through the fields from the first until sGetFldDB gives 0. The keys are spelled as
  // options, so that change() can hand them back to sSetOptDB.
  static Settings settingsOf(sDatabase* database) {
    sDBSTATtag status{};
    EXPECT_EQ(sGetStatDB(database, &status), 1);
    Settings settings{{"AUTOSTEM:", status.queryStemming}};
    sSeekFldDB(database, QOSEEK_SET, 0);
    for (sFLDtag field{}; sGetFldDB(database, &field);) {
      settings[std::string("DISPLAY:") + field.name] = field.display;
      settings[std::string("SEARCH:") + field.name] = field.search;
    }
    return settings;
  }
  // A new environment reads the files as they are now. It gets no list of databases, so sAddDBL
  // must first say where sea is.
  Settings settingsElsewhere() {
    sEnvironment* other = sInit(FYN_RESOURCES, nullptr, directory_.path().c_str(), &client_);
    sDBSTATtag status{};
    EXPECT_EQ(sAddDBL(other, "sea", directory_.path("sea").c_str(), nullptr), 1);
    EXPECT_EQ(sOpenDB(other, "sea", nullptr, 1, &status), 1) << messages();
    const Settings settings = settingsOf(status.handle);
    EXPECT_EQ(sQuit(other), 1);
    return settings;
  }

  // Turns one random setting over, which presumes values of 0 and 1. AUTOSTEM: takes the new value
  // behind it, while SEARCH:text going to 0 becomes NOSEARCH:text.
  void change(sDatabase* database, Settings& changed) {
    const Settings settings = settingsOf(database);
    const auto& [option, before] =
        *std::next(settings.begin(), random_.below(std::uint32_t(settings.size())));
    const int after = 1 - before;
    const std::string text =
        option == "AUTOSTEM:" ? option + std::to_string(after) : (after ? "" : "NO") + option;
    EXPECT_EQ(sSetOptDB(database, text.c_str()), 1) << text << messages();
    changed[option] = after;
  }
  void define() {
    const std::string marks[] = {" ()\n", " (D)\n", " (S)\n", " (DS)\n"};
    std::string text;
    for (const char* field : {"text", "author", "year"}) {
      // text is in each definition, as nothing precedes it; author and year are each left out
      // about one time in three.
      if (text.empty() || random_.below(3) != 0) text += field + marks[random_.below(4)];
    }
    write("sea.def", text);
  }

  RandomData random_{static_cast<std::uint32_t>(GTEST_FLAG_GET(random_seed))};
};

TEST_F(SettingsHistoryTest, AgreesWithWhoeverOpensNewFiles) {
  define();
  sDatabase* sea = make("sea");
  Settings changed;
  for (int round = 0; round < 100; ++round) {
    // Round 0 writes the first backup, so there is one whenever it is put back, at most four
    // rounds old.
    if (round % 5 == 0) write("backup", directory_.read("sea.db"));
    for (std::uint32_t n = random_.below(3); n > 0; --n) change(sea, changed);
    if (random_.below(3) == 0) add(sea, {});
    if (random_.below(6) == 0) {
      sDBSTATtag status{};
      ASSERT_EQ(sCloseDB(sea), 1);
      ASSERT_EQ(sOpenDB(environment_, "sea", nullptr, 1, &status), 1) << messages();
      sea = status.handle;
      // A reopened database starts from its files, so earlier changes no longer outweigh them.
      changed.clear();
    }
    int result = 0;
    sTRANStag* transaction = sStartTransDB(sea, 1, &result);
    // Kept apart and dropped, as an aborted change must not show in what is expected.
    Settings aborted;
    change(sea, aborted);
    EXPECT_EQ(sAbortTransDB(transaction), 1);

    define();
    write("new", directory_.read(random_.below(2) == 0 ? "backup" : "sea.db"));
    std::filesystem::rename(directory_.path("new"), directory_.path("sea.db"));
    Settings expected = settingsElsewhere();
    for (const auto& [option, value] : changed) {
      // A field that is gone has no setting to expect. Its change stays in the map and counts
      // again once a later definition brings the field back, unless sea is reopened first.
      if (expected.contains(option)) expected[option] = value;
    }
    EXPECT_EQ(find(sea, "whale"), "");
    ASSERT_EQ(settingsOf(sea), expected) << round;
  }
}

}  // namespace
