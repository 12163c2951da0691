// Who may open a protected database, and what he finds and sees there.
#include <cstring>
#include <filesystem>
#include <gtest/gtest.h>
#include <string>

#include "engine/api/fyn24b.h"
#include "engine/api/testing/apitest.h"

namespace {

// Checks who gets into a database with a rights file, and what that user can search, list and see.
// The constructor writes sea.def and sea.aut before it creates the database, which takes its
// protection from them, and adds one document with an author, notes and a text. Tests log in
// through open, where the password alone says who the user is. Some rewrite the rights or the
// database file in between, to see when rights are looked up again. The last ones make a database
// of their own.
class AccessRights : public ApiDatabaseTest {
 protected:
  AccessRights() {
    write("sea.def", "text (DS)\nnotes (DSH)\nauthor (DST)\n");
    // Keywords come in both cases, and carl's field lines stand on both sides of his database
    // line. fred's field line names a field that sea.def does not define, and hugh's breaks off;
    // neither user gets in.
    write("sea.aut",
          "boss DATABASE ALL FULL\n"
          "carl FIELD notes none\n"
          "carl database all read\n"
          "carl FIELD author SEARCH\n"
          "dora DATABASE ALL WRITE\n"
          "eric DATABASE ALL NONE\n"
          "eric S248\n"
          "fred DATABASE ALL READ\n"
          "fred FIELD note NONE\n"
          "gina DATABASE ALL READ\n"
          "gina FIELD ALL NONE\n"
          "hugh DATABASE ALL READ\n"
          "hugh FIELD\n");
    sDBSTATtag status{};
    std::strcpy(status.name, "sea");
    directory_.path("sea").copy(status.path, sizeof status.path - 1);
    EXPECT_EQ(sCreateDB(environment_, nullptr, &status), 0) << "it needs a password";
    messages();
    EXPECT_EQ(sCreateDB(environment_, "boss", &status), 1) << messages();
    EXPECT_EQ(status.isProtected, 1);
    write("one.txt", "-AUTHOR-Melville\n-NOTES-secret\n-TEXT-whale\n-ENDDOC-\n");
    add(status.handle, {"one.txt"});
    EXPECT_EQ(sSeekToDocDB(status.handle, 1, nullptr), 1);
    EXPECT_EQ(open("boss", 1), status.handle);
    EXPECT_EQ(sTellCurDocid(status.handle), 1) << "he has made it";
    EXPECT_EQ(sCloseDB(status.handle), 1);
  }

  // Mode 0 asks to read, mode 1 to write. A refusal gives null.
  sDatabase* open(const char* password, int mode) {
    sDBSTATtag status{};
    return sOpenDB(environment_, "sea", password, mode, &status) ? status.handle : nullptr;
  }
};

TEST_F(AccessRights, LetInOnlyWhoHasThem) {
  // Passwords match in either case. A password followed by another word of its rights line is
  // refused, as is an empty or missing one.
  const struct {
    const char* password;
    bool reads, writes;
  } cases[] = {{"boss", true, true},
               {"BOSS", true, true},
               {"carl", true, false},
               {"dora", true, true},
               {"eric", false, false},
               {"fred", false, false},
               {"gina", false, false},
               {"hugh", false, false},
               {"nobody", false, false},
               {"", false, false},
               {nullptr, false, false},
               {"carl DATABASE", false, false},
               {"eric S248 S249", false, false}};
  for (const auto& [password, reads, writes] : cases) {
    for (const int mode : {0, 1}) {
      SCOPED_TRACE((password ? password : "none") + std::to_string(mode));
      sDatabase* database = open(password, mode);
      EXPECT_EQ(database != nullptr, mode == 0 ? reads : writes);
      if (database) sCloseDB(database);
    }
  }
  // sea.aut is read back as well: creating the database has rewritten it, and the passwords may
  // not be legible there, in the database or in a message.
  const std::string told = messages(), stored = directory_.read("sea.aut") + directory_.read("sea.db");
  for (const char* password : {"boss", "carl", "dora", "nobody", "BOSS", "CARL"}) {
    EXPECT_EQ(told.find(password), told.npos) << password;
    EXPECT_EQ(stored.find(password), stored.npos) << password;
  }
}

TEST_F(AccessRights, LetNobodyInWithoutTheirFile) {
  std::filesystem::remove(directory_.path("sea.aut"));
  // The cast gives both entries one type; a list of a string and nullptr would not compile. A
  // missing rights file must not pass for a database without protection.
  for (const char* password : {"boss", static_cast<const char*>(nullptr)}) {
    for (const int mode : {0, 1}) EXPECT_EQ(open(password, mode), nullptr) << mode;
  }
  EXPECT_NE(messages(), "");
}

// Others put new files in the place of an open database's, and then nobody is asked for a password.
TEST_F(AccessRights, HoldForTheFilesThatFollow) {
  sDatabase* sea = open("carl", 0);
  ASSERT_NE(sea, nullptr) << messages();
  // Renaming a copy puts another file with the same contents under the old name.
  const auto replace = [this] {
    std::filesystem::copy_file(directory_.path("sea.db"), directory_.path("new"));
    std::filesystem::rename(directory_.path("new"), directory_.path("sea.db"));
  };
  replace();
  EXPECT_EQ(sSearchDB(sea, "whale", 0), 1) << messages();
  EXPECT_EQ(sSearchDB(sea, "secret", 0), 0);
  const std::string rights = directory_.read("sea.aut");
  // Only the first line stays, so carl's is gone. After the database file is replaced, the open
  // handle goes by the new rights, and his search fails with -1 instead of finding nothing.
  write("sea.aut", rights.substr(0, rights.find('\n') + 1));
  replace();
  EXPECT_EQ(sSearchDB(sea, "whale", 0), -1) << "he has none any more";
  write("sea.aut", rights);
  EXPECT_EQ(sSearchDB(sea, "whale", 0), 1) << messages();
}

// A program that runs for long hides them like one that begins now.
TEST_F(AccessRights, HoldForFieldsThatOthersAdd) {
  sDatabase* sea = open("dora", 0);
  ASSERT_NE(sea, nullptr) << messages();
  const std::string rights = directory_.read("sea.aut"), line = rights.substr(0, rights.find(" ALL WRITE"));
  // Cuts out how dora's line begins, with the blank behind it: from a last line "X DATABASE" it
  // takes "X ". New lines for her can then start the same way, though her password is no longer
  // legible in the file.
  const std::string dora = line.substr(line.rfind('\n') + 1, line.rfind(' ') - line.rfind('\n'));
  std::string definition = directory_.read("sea.def"), hidden = rights;
  for (const std::string field : {"wages", "bonus"}) {
    // The first field must be hidden without dora's opening again, the second after she has. Both
    // searches go through her old handle.
    const bool opensAgain = field == "bonus";
    write("sea.def", definition += field + " (DS)\n");
    write("sea.aut", hidden += dora + "FIELD " + field + " NONE\n");
    write("new.txt", "-" + field + "-" + field + "\n-TEXT-whale\n-ENDDOC-\n");
    sEnvironment* other = sInit(FYN_RESOURCES, nullptr, directory_.path().c_str(), &client_);
    sDBSTATtag status{};
    EXPECT_EQ(sAddDBL(other, "sea", directory_.path("sea").c_str(), nullptr), 1);
    ASSERT_EQ(sOpenDB(other, "sea", "boss", 1, &status), 1) << messages();
    add(status.handle, {"new.txt"});
    EXPECT_EQ(find(status.handle, field), opensAgain ? "3" : "2");
    EXPECT_EQ(sQuit(other), 1);
    EXPECT_TRUE(!opensAgain || open("dora", 0)) << messages();
    EXPECT_EQ(find(sea, field), "") << messages();
  }
}

TEST_F(AccessRights, HideFieldsWhereverTheyShow) {
  sDatabase* sea = open("carl", 0);
  ASSERT_NE(sea, nullptr) << messages();
  EXPECT_EQ(sSearchDB(sea, "whale", 0), 1);
  EXPECT_EQ(sSearchDB(sea, "secret", 0), 0);
  EXPECT_EQ(sSearchDB(sea, "secret @notes", 0), 0) << "also when it is named";
  EXPECT_EQ(sSearchDB(sea, "melville", 0), 1) << "this one may be searched";
  ASSERT_EQ(sSeekToDocDB(sea, 1, nullptr), 1);
  char line[100];
  std::string shown;
  while (sGetDocLineDB(sea, 0, line, sizeof line) > 0) shown += line;
  EXPECT_NE(shown.find("whale"), shown.npos);
  EXPECT_EQ(shown.find("secret"), shown.npos);
  EXPECT_EQ(shown.find("Melville"), shown.npos);
  EXPECT_EQ(sWriteDoc(sea, 1, stderr), 0) << "the file has all fields";
  EXPECT_EQ(sSetOptDB(sea, "DISPLAY:notes"), 0) << "nobody gives himself a right";
  const int rising = 0;
  EXPECT_EQ(sSortHitsByFieldsDB(sea, "notes", &rising, 1), 0);
  EXPECT_EQ(sCloseDB(sea), 1);

  sea = open("boss", 1);
  EXPECT_EQ(sSearchDB(sea, "secret", 0), 1) << "what was withdrawn is not stored";
  write("two.txt", "-TEXT-another whale\n-ENDDOC-\n");
  add(sea, {"two.txt"});
  EXPECT_EQ(sCloseDB(sea), 1);
  sea = open("carl", 0);
  EXPECT_EQ(sSearchDB(sea, "whale", 0), 2);
  // notes is withdrawn from carl and must take its order 0 along. text then sorts falling, and
  // "whale" of document 1 comes before "another whale". If the 0 went to text, document 2 would be
  // first.
  const int orders[] = {0, 1};
  EXPECT_EQ(sSortHitsByFieldsDB(sea, "notes, text", orders, 2), 2);
  unsigned docid = 0;
  EXPECT_EQ(sGetHitDocidDB(sea, &docid), sea);
  EXPECT_EQ(docid, 1U) << "each order belongs to its field";
}

TEST_F(AccessRights, HideWhatOtherListsSayOfAField) {
  const struct {
    const char *password, *query, *words;
    bool seesAll;
  } users[] = {{"boss", "secret", "MELVILLE SECRET WHALE ", true},
               {"carl", "Q_1", "MELVILLE WHALE ", false}};  // what the other one has found
  for (const auto& [password, query, words, seesAll] : users) {
    SCOPED_TRACE(password);
    sDatabase* sea = open(password, 0);
    ASSERT_NE(sea, nullptr) << messages();
    EXPECT_EQ(sSearchDB(sea, query, 0), int{seesAll});
    EXPECT_EQ(sSaveAsHitsDB(sea), 1);

    std::string found;
    for (sDICTtag word{}; sGetDictDB(sea, &word);) found.append(word.word).append(" ");
    EXPECT_EQ(found, words);
    sDICTtag word{};
    EXPECT_EQ(sFindDictDB(sea, "secret", &word) != nullptr, seesAll);
    int count = -1;
    sFuzzyList* similar = sFindFuzzyWordsDB(sea, "secrets", 0, 10);
    sNumFuzzyListDB(similar, &count);
    EXPECT_EQ(count, int{seesAll});
    sCloseFuzzyListDB(similar);

    char reference[100];
    sSeekDocRefLstDB(sea, 1, QOSEEK_SET, 0);
    EXPECT_EQ(sGetRawRefDB(sea, 0, reference, sizeof reference) > 0, seesAll);
    EXPECT_EQ(sDumpDB(sea, 0), int{seesAll});
    // SECRECY is no key, so a permitted check goes on at SECRET and would name it. The 2 is the
    // refusal.
    EXPECT_EQ(sVerifyDB(sea, sVerifyProgress, "secrecy", 0, 1), seesAll ? 0 : 2);
    EXPECT_EQ(sCompareDB(sea, sea, 2), int{!seesAll});
    EXPECT_EQ(sCloseDB(sea), 1);
  }
}

// Of an open database, too, and nothing that the user before has found.
TEST_F(AccessRights, ChangeWithTheUser) {
  sDatabase* sea = open("boss", 0);
  ASSERT_NE(sea, nullptr) << messages();
  // Leaves hits, a saved search, a current document and a highlighter behind, made with boss's
  // rights, for the change of user to clear.
  EXPECT_EQ(sSearchDB(sea, "secret", 0), 1);
  EXPECT_EQ(sSaveAsHitsDB(sea), 1);
  EXPECT_EQ(sSeekToDocDB(sea, 1, nullptr), 1);
  sHighlighter* highlighter = sCreateHighlighterDB(sea, "secret", 0);
  sHIGHLIGHTtag place{};
  EXPECT_EQ(sGetDocHighlights(highlighter, 1, 0, &place, 0, 1), 1);
  EXPECT_EQ(open("BOSS", 0), sea);
  EXPECT_EQ(sGetNumHitsDB(sea), 1) << "he is still the same";

  int result = 0;
  // While a transaction runs, another user is refused, and the refusal leaves boss's hits as they
  // were.
  sTRANStag* transaction = sStartTransDB(sea, 0, &result);
  EXPECT_EQ(open("carl", 0), nullptr) << "not in a transaction";
  EXPECT_EQ(sCommitTransDB(transaction, nullptr), 1);
  EXPECT_EQ(sGetNumHitsDB(sea), 1);

  sDBSTATtag status{};
  status.hideFieldLabels = 1;
  EXPECT_EQ(sModDB(sea, &status), 1);
  ASSERT_EQ(open("carl", 0), sea) << messages();
  EXPECT_EQ(sGetStatDB(sea, &status), 1);
  EXPECT_EQ(status.hideFieldLabels, 1) << "the application stays the same";
  char line[100];
  // The handle is the same, but hits, current document and saved search are gone. The old
  // highlighter gives -1 and must still be freed.
  EXPECT_EQ(sGetNumHitsDB(sea), 0);
  EXPECT_EQ(sGetDocLineDB(sea, 0, line, sizeof line), -1) << line;
  EXPECT_EQ(sGetDocHighlights(highlighter, 1, 0, &place, 0, 1), -1);
  EXPECT_EQ(sFreeHighlighter(highlighter), 0);
  EXPECT_EQ(sSearchDB(sea, "Q_1", 0), 0);
  EXPECT_EQ(open("fred", 0), nullptr);
  EXPECT_EQ(sSearchDB(sea, "secret", 0), 0) << "who is refused changes nothing";
}

// They go with the database that they were made with, whatever becomes of their lines.
TEST_F(AccessRights, AreThoseOfTheirDatabase) {
  const std::string rights = directory_.read("sea.aut");
  // These are the places where the second and third lines begin; joining the text around them
  // drops the second, which is boss's. dora's line is untouched and still lets her in.
  const std::size_t second = rights.find('\n') + 1, third = rights.find('\n', second) + 1;
  write("sea.aut", rights.substr(0, second) + rights.substr(third));
  EXPECT_EQ(open("boss", 0), nullptr) << "his line is gone";
  sDatabase* sea = open("dora", 1);
  EXPECT_NE(sea, nullptr) << messages();
  EXPECT_EQ(sCloseDB(sea), 1);

  // land has a boss with the same password and rights, but its file in the place of sea's does not
  // open sea.
  write("land.aut", "boss DATABASE ALL FULL\n");
  make("land", "", "boss");
  write("sea.aut", directory_.read("land.aut"));
  EXPECT_EQ(open("boss", 0), nullptr);

  // Earlier versions stored something else, with other first digits than 00.
  std::string file = directory_.read("sea.db");
  // Two characters take the place of two, so nothing behind them in the file moves. With this mark
  // the rights file from land, refused above, is accepted.
  file.replace(file.find("AdminPassword") + 29, 2, "41");
  write("sea.db", file);
  EXPECT_NE(open("boss", 0), nullptr) << messages();
}

TEST_F(AccessRights, AreTakenOnlyFromAProtectedFile) {
  // Plain text written into the rights file after the database was made gives nobody a right.
  write("sea.aut", "eve DATABASE ALL FULL\n");
  EXPECT_EQ(open("eve", 0), nullptr);
}

TEST_F(ApiDatabaseTest, MakesNoDatabaseThatAMistakeLocks) {
  sDBSTATtag status{};
  std::strcpy(status.name, "crew");
  directory_.path("crew").copy(status.path, sizeof status.path - 1);
  // In turn: no line, no right, no ALL, a misspelt DATABASE, NONE for ann, and a good line for ann
  // with a misspelt one for bob. One bad line is enough for a refusal.
  for (const std::string rights :
       {"", "ann DATABASE ALL\n", "ann DATABASE FULL\n", "ann DATABSE ALL FULL\n", "ann DATABASE ALL NONE\n",
        "ann DATABASE ALL FULL\nbob DATABASE ALL REED\n"}) {
    write("crew.aut", rights);
    EXPECT_EQ(sCreateDB(environment_, "ann", &status), 0) << rights;
    EXPECT_NE(messages().find("1312"), std::string::npos);
    EXPECT_EQ(directory_.read("crew.aut"), rights) << "for the next time";
    EXPECT_EQ(directory_.read("crew.db"), "");
  }
}

// A name with blanks stands in quotes. Nobody sees a field because the line that hides it has a mistake.
TEST_F(ApiDatabaseTest, WithdrawsFieldsOfAnyName) {
  // Field names here, in the document and in the definition differ in case and must still match.
  // The escape \xFC ends by itself, as g is no hexadecimal digit.
  write("crew.aut", "carl DATABASE ALL WRITE\ncarl FIELD \"date of birth\" NONE\ncarl FIELD R\xFCge NONE\n");
  write("one.txt", "-DATE OF ARRIVAL-\n1851\n-DATE OF BIRTH-\nsecret\n-R\xFCGE-\nsecret\n-ENDDOC-\n");
  sDatabase* crew = make("crew",
                         "text (DS)\n\"date of arrival\" (DS)\n\"date of birth\" (DS)\n\"r\xFCge\" (DS)\n"
                         "language = german\nCharset = latin1\n",
                         "carl");
  add(crew, {"one.txt"});
  ASSERT_EQ(sCloseDB(crew), 1);
  sDBSTATtag status{};
  ASSERT_EQ(sOpenDB(environment_, "crew", "carl", 0, &status), 1) << messages();
  // This field begins with the same words as the hidden one but stays visible, so the whole name
  // counts.
  EXPECT_EQ(find(status.handle, "1851"), "1");
  EXPECT_EQ(find(status.handle, "secret"), "");
  ASSERT_EQ(sCloseDB(status.handle), 1);

  std::string rights = directory_.read("crew.aut");
  // Without quotes the name falls into several words. carl is then refused altogether; passing
  // over the line would show him the field.
  std::erase(rights, '"');
  write("crew.aut", rights);
  EXPECT_EQ(sOpenDB(environment_, "crew", "carl", 0, &status), 0);
}

}  // namespace
