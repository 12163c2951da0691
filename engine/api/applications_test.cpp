// The functions of APPLICATIONS.md, as they stand there, do what it says.
#include <crypt.h>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <pthread.h>
#include <sstream>
#include <sys/wait.h>
#include <unistd.h>

#include "engine/api/testing/apitest.h"
#include "engine/api/testing/guide.h"

namespace {

static pthread_mutex_t lock = PTHREAD_MUTEX_INITIALIZER;

/* Gives the ids of the best documents for a query: their number, at most so many. */
int search(sDatabase* database, const char* query, unsigned* docids, int most) {
  int count = 0;
  pthread_mutex_lock(&lock);
  if (sSearchDB(database, query, 1) > 0) {
    while (count < most && sGetHitDocidDB(database, &docids[count])) ++count;
  }
  pthread_mutex_unlock(&lock);
  return count;
}

/* Begins to write; null when others have written for ten seconds, or for a failure. */
sTRANStag* startToWrite(sDatabase* database) {
  int result = 3;
  sTRANStag* transaction = NULL;
  for (int tries = 0; result == 3 && tries < 100; ++tries) {
    if (tries > 0) usleep(100000);
    transaction = sStartTransDB(database, 1, &result);
  }
  return transaction;
}

/* For a file that is new, has changed or has gone. Its documents get new ids. */
int update(sTRANStag* transaction, const char* file) {
  if (sDelFileDB(transaction, file) != 1) return 0;
  return access(file, F_OK) != 0 || sAddFileDB(transaction, file) == 1;
}

/* For a file that has another name now. Its documents keep their ids. */
int follow(sTRANStag* transaction, const char* before, const char* now) {
  sCNTNRtag file;
  for (int number = 1, left = sNumCntnrDB(transaction->db); left > 0; ++number) {
    if (!sFindCntnrDB(transaction->db, number, &file)) continue;
    --left;
    if (strncmp(file.name, before, sizeof file.name) == 0) return sUpdCntnrDB(transaction, number, now);
  }
  return 0;
}

/* Loads a new export: documents keep their ids, and those that it lacks are taken out. */
int replace(sTRANStag* transaction, const char* before, const char* now) {
  return sAddFileByKeyDB(transaction, now) == 1 && sDelFileDB(transaction, before) == 1;
}

/* What stands for a password in the file; the program is linked with -lcrypt. */
const char* hashOf(const char* password, const char* salt) {
  const char* hash = crypt(password, salt);
  return hash && strrchr(hash, '$') ? strrchr(hash, '$') + 1 : NULL;
}

/* Runs a command that copies the files of a database. */
int backUp(sDatabase* database, const char* command) {
  sTRANStag* transaction = startToWrite(database); /* others wait */
  const int isDone = transaction && system(command) == 0;
  sAbortTransDB(transaction);
  return isDone;
}

/* Brings back what backUp(letters, "cp -p letters.db letters.bak") has copied. */
int bringBack(sDatabase* letters) {
  return backUp(letters, "cp -p letters.bak letters.new && mv letters.new letters.db");
}

class ApplicationsTest : public ApiDatabaseTest {
 protected:
  template <typename Change>
  static void commit(sDatabase* database, Change change) {
    sTRANStag* transaction = startToWrite(database);
    ASSERT_NE(transaction, nullptr) << messages();
    EXPECT_EQ(change(transaction), 1) << messages();
    EXPECT_EQ(sProcessTransDB(transaction) && sCommitTransDB(transaction, nullptr), 1) << messages();
  }
};

TEST_F(ApplicationsTest, AreShownWhatIsRunHere) {
  std::ifstream file(FYN_SOURCE "/engine/api/applications_test.cpp");
  const std::string code((std::istreambuf_iterator<char>(file)), {});
  int examples = 0;
  for (const GuideExample& example : readGuide(FYN_SOURCE "/APPLICATIONS.md")) {
    EXPECT_NE(code.find(example.text), code.npos) << example.text;
    examples += !example.text.empty();
  }
  EXPECT_GT(examples, 5);
}

TEST_F(ApplicationsTest, FollowTheirFiles) {
  const std::string one = directory_.path("one.txt"), two = directory_.path("two.txt");
  sDatabase* sea = make("sea");
  const auto updateBoth = [&](sTRANStag* transaction) {
    return int{update(transaction, one.c_str()) && update(transaction, two.c_str())};
  };
  write("one.txt", "white whale\n");
  commit(sea, updateBoth);
  EXPECT_EQ(find(sea, "whale"), "1");
  write("one.txt", "white shark\n");
  write("two.txt", "blue whale\n");
  commit(sea, updateBoth);
  EXPECT_EQ(find(sea, "white"), "2");
  EXPECT_EQ(find(sea, "whale"), "3");
  std::filesystem::rename(two, directory_.path("three.txt"));
  commit(sea, [&](sTRANStag* transaction) {
    return follow(transaction, two.c_str(), directory_.path("three.txt").c_str());
  });
  EXPECT_EQ(sSeekToDocDB(sea, 3, nullptr), 1);
  EXPECT_EQ(messages(), "");
  std::filesystem::remove(one);
  commit(sea, updateBoth);
  unsigned docids[9];
  EXPECT_EQ(search(sea, "white or whale", docids, 9), 1);
  EXPECT_EQ(docids[0], 3U);
  write("one.txt", "white shark\n");
  write("two.txt", "red herring\n");
  commit(sea, updateBoth);
  std::filesystem::rename(one, two);
  commit(sea, [&](sTRANStag* transaction) {
    return int{follow(transaction, one.c_str(), two.c_str()) == 0 && updateBoth(transaction)};
  });
  EXPECT_EQ(find(sea, "shark"), "6");
  EXPECT_EQ(find(sea, "herring"), "");
}

// Of the sizes of a shirt, the index doesn't know S and M apart.
TEST_F(ApplicationsTest, ReplaceAnExport) {
  sDatabase* shop = make("shop", "text (DS)\nnumber (DSK)\n");
  write("monday.txt", "-NUMBER-12-S\n-TEXT-\nwhite\n-ENDDOC-\n-NUMBER-12-M\n-TEXT-\nred\n-ENDDOC-\n");
  write("tuesday.txt", "-NUMBER-12-M\n-TEXT-\nblue\n-ENDDOC-\n-NUMBER-12-L\n-TEXT-\ngrey\n-ENDDOC-\n");
  const auto replaceBy = [](const char* before, const char* now) {
    return [=](sTRANStag* transaction) { return replace(transaction, before, now); };
  };
  commit(shop, replaceBy("", "monday.txt"));
  commit(shop, replaceBy("monday.txt", "tuesday.txt"));
  std::filesystem::remove(directory_.path("monday.txt"));
  EXPECT_EQ(find(shop, "white or red"), "");
  EXPECT_EQ(find(shop, "blue"), "2");
  EXPECT_EQ(find(shop, "grey"), "3");
  EXPECT_EQ(messages(), "");
}

TEST_F(ApplicationsTest, HaveUsersThatCameLater) {
  write("sea.aut", "ann DATABASE ALL WRITE\n");
  ASSERT_EQ(sCloseDB(make("sea", "", "ann")), 1);
  sDBSTATtag status{};
  EXPECT_EQ(sOpenDB(environment_, "sea", "bob", 0, &status), 0);
  const std::string rights = directory_.read("sea.aut");
  std::istringstream words(rights);
  std::string mark, salt;
  words >> mark >> salt;
  write("sea.aut", rights + hashOf("BOB", salt.c_str()) + " DATABASE ALL READ\n");
  EXPECT_EQ(sOpenDB(environment_, "sea", "bob", 0, &status), 1) << messages();
}

TEST_F(ApplicationsTest, GoBackToABackup) {
  write("one.txt", "white whale\n");
  sDatabase* sea = make("sea", "text (DS)\npartition = sea.dic DIC\n");
  add(sea, {"one.txt"});
  const std::string in = "cd " + directory_.path() + " && ";
  std::filesystem::create_directory(directory_.path("backup"));
  EXPECT_EQ(backUp(sea, (in + "cp sea.* backup").c_str()), 1);
  add(sea, {"one.txt"});
  EXPECT_EQ(find(sea, "whale"), "1 2");
  EXPECT_EQ(std::system((in + "cp backup/* .").c_str()), 0);
  EXPECT_EQ(find(sea, "whale"), "1");
  add(sea, {"one.txt"});
  EXPECT_EQ(backUp(sea, (in + "cp backup/* .").c_str()), 1);
  EXPECT_EQ(find(sea, "whale"), "1");
  add(sea, {"one.txt"});
  EXPECT_EQ(find(sea, "whale"), "1 2");
  EXPECT_EQ(sVerifyDB(sea, sVerifyPostings, nullptr, 0, 1), 0) << messages();
}

TEST_F(ApplicationsTest, GoBackWhileOthersRead) {
  const std::filesystem::path before = std::filesystem::current_path();
  std::filesystem::current_path(directory_.path());
  write("one.txt", "white whale\n");
  sDatabase* letters = make("letters");
  add(letters, {"one.txt"});
  EXPECT_EQ(backUp(letters, "cp -p letters.db letters.bak"), 1);
  const pid_t reader = ::fork();
  if (reader == 0) {
    ::alarm(60);  // a test that fails leaves nobody behind
    sEnvironment* environment = sInit(FYN_RESOURCES, nullptr, directory_.path().c_str(), &client_);
    sDBSTATtag status{};
    EXPECT_EQ(sAddDBL(environment, "letters", directory_.path("letters").c_str(), nullptr), 1);
    EXPECT_EQ(sOpenDB(environment, "letters", nullptr, 1, &status), 1);
    while (!HasFailure() && access("end", F_OK) != 0) {
      EXPECT_GE(sSearchDB(status.handle, "whale", 1), 1) << messages();
    }
    if (!HasFailure()) add(status.handle, {"one.txt"});
    ::_exit(HasFailure());
  }
  for (int i = 0; i < 20; ++i) {
    add(letters, {"one.txt"});
    EXPECT_EQ(find(letters, "whale"), "1 2");
    EXPECT_EQ(bringBack(letters), 1);
    EXPECT_EQ(find(letters, "whale"), "1");
  }
  write("end", "");
  int status = 0;
  EXPECT_EQ(::waitpid(reader, &status, 0), reader);
  EXPECT_EQ(status, 0);
  EXPECT_EQ(find(letters, "whale"), "1 2");
  std::filesystem::current_path(before);
}

}  // namespace
