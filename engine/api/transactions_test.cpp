// What a transaction stores and what it refuses.
#include <filesystem>
#include <functional>
#include <gtest/gtest.h>

#include "engine/api/testing/apitest.h"

namespace {

// sProcessTransDB makes the database ready, and FynWithTransaction then refuses changes with 0.
// Such a refusal doesn't set the state to 2, so the commit still goes through.
TEST_F(ApiDatabaseTest, RefusesChangesWhenOnlyTheCommitIsLeft) {
  write("one.txt", "whale\n");
  write("two.txt", "ship\n");
  sDatabase* sea = make("sea");
  int result = 0;
  sTRANStag* transaction = sStartTransDB(sea, 1, &result);
  EXPECT_EQ(sAddFileDB(transaction, "one.txt"), 1);
  EXPECT_EQ(sProcessTransDB(transaction), 1);
  EXPECT_EQ(sUpdCntnrDB(transaction, 1, "two.txt"), 0);
  EXPECT_EQ(sAddIntoFileDB(transaction, "one.txt", "two.txt"), 0);
  EXPECT_EQ(sCopyIndexDB(transaction, directory_.path("copy").c_str()), 0);
  // This is transactionFailed, which is put into the handle before the check for readiness and
  // stays there when the change is refused.
  EXPECT_EQ(transaction->code, 1001);
  EXPECT_EQ(sCommitTransDB(transaction, nullptr), 1) << messages();

  // The replacement that was refused above works in a new transaction, where it comes before the
  // processing.
  transaction = sStartTransDB(sea, 1, &result);
  EXPECT_EQ(sUpdCntnrDB(transaction, 1, "two.txt"), 1) << messages();
  EXPECT_EQ(sProcessTransDB(transaction), 1) << messages();
  EXPECT_EQ(sCommitTransDB(transaction, nullptr), 1) << messages();
  sCNTNRtag container{};
  EXPECT_EQ(sFindCntnrDB(sea, 1, &container), 1);
  EXPECT_STREQ(container.name, "two.txt");
}

TEST_F(ApiDatabaseTest, SaysWhenItsChangesWentWithTheFiles) {
  write("one.txt", "white whale\n");
  sDatabase* sea = make("sea");
  add(sea, {"one.txt"});
  // Holds the one document that each round expects to find again.
  const std::string backup = directory_.read("sea.db");
  const std::function<void()> replacements[] = {
      [&] { write("sea.db", backup); },
      [&] {
        write("new", backup);
        std::filesystem::rename(directory_.path("new"), directory_.path("sea.db"));
      },
      [&] { std::filesystem::remove(directory_.path("sea.db")); },
  };
  // The file is overwritten in place, replaced by renaming another over it, and removed. Removal
  // comes last because each round begins with a search that needs the file.
  for (const auto& replace : replacements) {
    SCOPED_TRACE(&replace - replacements);
    EXPECT_EQ(find(sea, "whale"), "1");
    int result = 0;
    sTRANStag* transaction = sStartTransDB(sea, 1, &result);
    ASSERT_NE(transaction, nullptr) << messages();
    EXPECT_EQ(sAddFileDB(transaction, "one.txt"), 1);
    EXPECT_EQ(sProcessTransDB(transaction), 1);
    replace();
    // A failed commit doesn't free the handle, so the abort below may still use it.
    EXPECT_EQ(sCommitTransDB(transaction, nullptr), 0);
    EXPECT_EQ(sAbortTransDB(transaction), 1);
  }
}

// Many pages that the backup uses have become free for the transaction.
TEST_F(ApiDatabaseTest, WritesNothingIntoABackupThatWasCopiedOverTheFile) {
  std::string words;
  for (int i = 0; i < 10000; ++i) words += "w" + std::to_string(i) + (i % 10 == 0 ? "\n" : " ");
  write("one.txt", words);
  sDatabase* sea = make("sea");
  std::string backup;
  for (int i = 0; i < 6; ++i) {
    // Taken before the fifth add, so the backup has documents 1 to 4 and knows nothing of the two
    // that follow.
    if (i == 4) backup = directory_.read("sea.db");
    add(sea, {"one.txt"});
  }
  int result = 0;
  sTRANStag* transaction = sStartTransDB(sea, 1, &result);
  EXPECT_EQ(sAddFileDB(transaction, "one.txt"), 1);
  write("sea.db", backup);
  // The exchange is noticed while processing already, before any commit, and leaves only the
  // abort.
  EXPECT_EQ(sProcessTransDB(transaction), 0);
  EXPECT_EQ(sAbortTransDB(transaction), 1);
  // Neither the processing nor the abort may have changed a byte. Comparing inside EXPECT_TRUE
  // keeps a failure from printing both files in full.
  EXPECT_TRUE(directory_.read("sea.db") == backup);
  EXPECT_EQ(find(sea, "w9"), "1 2 3 4");
}

// What a client chooses for itself ends with it. Options are stored by the commit that follows them.
TEST_F(ApiDatabaseTest, StoresOptionsAndNoPreferencesOfClients) {
  write("one.txt", "white whales\n");
  const auto stems = [](sDatabase* database) {
    sDBSTATtag status{};
    EXPECT_EQ(sGetStatDB(database, &status), 1);
    return status.queryStemming != 0;
  };
  // Starts a new client on the same files, so the preferences of the old one are gone and only
  // what was stored can show. Whoever goes on must use the handle it gives, not the earlier one.
  const auto reopen = [&](bool stemming) {
    sQuit(environment_);
    environment_ = sInit(FYN_RESOURCES, nullptr, directory_.path().c_str(), &client_);
    EXPECT_EQ(sAddDBL(environment_, "sea", directory_.path("sea").c_str(), nullptr), 1);
    sDBSTATtag status{};
    EXPECT_EQ(sOpenDB(environment_, "sea", nullptr, 1, &status), 1) << messages();
    EXPECT_EQ(stems(status.handle), stemming);
    EXPECT_EQ(find(status.handle, "white ship"), "") << "every word is looked for";
    return status.handle;
  };
  sDatabase* sea = make("sea");
  EXPECT_EQ(sSetOptDB(sea, "AUTOSTEM:1"), 1);
  add(sea, {"one.txt"});
  sea = reopen(true);

  sINITtag mine = client_;
  mine.defSearchOp = 1;
  // The preference of the client goes before the stored option: the database was stored with
  // stemming on, yet reports it as off until the client ends.
  mine.queryStemming = 0;
  ASSERT_EQ(sModEnv(environment_, &mine), 1);
  EXPECT_FALSE(stems(sea));
  EXPECT_EQ(find(sea, "white ship"), "1") << "any word will do";
  EXPECT_EQ(sSetOptDB(sea, "NOTITLE:ALL"), 1);
  // This commit stores NOTITLE while the client has stemming off. Reopening must show stemming on
  // again, or the preference was stored along with the option.
  add(sea, {"one.txt"});
  EXPECT_FALSE(stems(sea));
  sea = reopen(true);

  int result = 0;
  sTRANStag* transaction = sStartTransDB(sea, 1, &result);
  EXPECT_EQ(sProcessTransDB(transaction), 1);
  // Set when the transaction is already processed. It has to hold right after the commit, and
  // still be there for a new client once another add has been committed.
  EXPECT_EQ(sSetOptDB(sea, "AUTOSTEM:0"), 1);
  EXPECT_EQ(sCommitTransDB(transaction, nullptr), 1);
  EXPECT_FALSE(stems(sea));
  add(sea, {"one.txt"});
  reopen(false);
}

}  // namespace
