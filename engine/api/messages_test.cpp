// What a failure tells: what to do, and with which file.
#include <gtest/gtest.h>
#include <string>

#include "engine/api/testing/apitest.h"

namespace {

// Makes calls that must fail and looks for words in the library's messages that tell what to mend,
// and often in which file. One helper reads the messages right after each failure, so a later
// message can't hide the one meant. The writing transaction on the first database stays open until
// another client has been refused, and ends before the next one begins.
TEST_F(ApiDatabaseTest, SaysWhatToMend) {
  const auto says = [](const std::string& words) {
    const std::string told = messages();
    EXPECT_NE(told.find(words), told.npos) << told;
  };
  const std::string longName(240, 'x');
  write("one.txt", "-TEXT-whale\n-ENDDOC-\n-TEXT-whale\n-ENDDOC-\n");
  write(longName, "whale\n");
  sDatabase *plain = make("plain"), *keyed = make("keyed", "text (DSK)\n");
  int result = 0;
  sTRANStag* transaction = sStartTransDB(plain, 1, &result);
  EXPECT_EQ(sAddFileDB(transaction, longName.c_str()), 0);
  says("too long");
  EXPECT_EQ(sAddFileByKeyDB(transaction, "one.txt"), 0);
  says("no field is marked as the key");

  // A second client in this process plays the other one: it may open the database, but gets no
  // transaction while the first client has its own.
  sINITtag client = client_;
  sEnvironment* other = sInit(FYN_RESOURCES, nullptr, directory_.path().c_str(), &client);
  sDBSTATtag status{};
  EXPECT_EQ(sAddDBL(other, "plain", directory_.path("plain").c_str(), nullptr), 1);
  EXPECT_EQ(sOpenDB(other, "plain", nullptr, 1, &status), 1);
  EXPECT_EQ(sStartTransDB(status.handle, 1, &result), nullptr);
  says("another process writes");
  sQuit(other);
  EXPECT_EQ(sAbortTransDB(transaction), 1);

  transaction = sStartTransDB(keyed, 1, &result);
  EXPECT_EQ(sAddFileByKeyDB(transaction, "one.txt"), 0);
  says("one.txt has it twice");
  EXPECT_EQ(sAbortTransDB(transaction), 1);

  sQuit(environment_);
  environment_ = sInit(library_.path().c_str(), nullptr, directory_.path().c_str(), &client_);
  EXPECT_EQ(environment_, nullptr);
  says(library_.path("defaults.fyn"));
}

}  // namespace
