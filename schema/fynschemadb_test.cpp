/*
 * Runs FynSchema_Db against real page files. The fixture creates a database from a definition
 * text, opens it again and wraps changes in a transaction in the order that the schema needs. Two
 * schemas over one page manager play two clients that follow each other's commits; one test uses a
 * forked process instead. db.def is read anew by each open, so tests rewrite or empty it to tell
 * what was stored from what the file adds. ChangingSchema puts the same class through loops of
 * crashes, full disks and damage, in new and old layout.
 */
#include "schema/fynschemadb.h"

#include <cstring>
#include <gtest/gtest.h>
#include <memory>
#include <string>
#include <sys/wait.h>
#include <unistd.h>

#include "platform/fynresourcedictionary.h"
#include "platform/testing/temporarydirectory.h"
#include "resources/iss.h"
#include "schema/fynfieldnames.h"
#include "schema/fynsystemschema.h"
#include "storage/testing/crashloop.h"

namespace {

using namespace std::string_literals;

// Folds case, as the language systems do, and drops hyphens, as one may.
class UpperCase final : public FynNameCanonizer {
 public:
  // short-title becomes SHORTTITLE. Only a to z are changed, whatever the locale, and other bytes
  // stay.
  VykString canonicalName(const VykString& name) override {
    std::string text(name.view());
    std::erase(text, '-');
    for (char& c : text) c = c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c;
    return VykString(text);
  }
};

// As a database of an earlier version holds it.
VykMsg* storeOldRecord(FynPageManager& file, const std::string& record) {
  const auto length = static_cast<std::uint32_t>(record.size());
  FynPageId page;
  if (VykMsg* message = file.allocate(length, page)) return message;
  if (VykMsg* message = file.put(page, 0, record.data(), length)) return message;
  // Nine bytes of page id and four of length, the other way round from the current value, which
  // has the length before the page.
  std::array<unsigned char, 13> value{};
  FynPackedBuffer buffer(value);
  qoPackPutU32(qoPackPutPageId(buffer, page), length);
  return file.setKey(std::string_view("DB Schema File 1.1", 19), value.data(), std::uint32_t{value.size()});
}

class FynSchemaDbTest : public testing::Test {
 protected:
  FynSchemaDbTest() {
    directory_.write("defaults.fyn", "\n");
    system_ = VykPointer<FynSystemSchema>(new FynSystemSchema(VykString(directory_.path()), "defaults.fyn"));
    environment_ = VykPointer<FynEnvironmentSchema>(new FynEnvironmentSchema(system_.get()));
    FynPageManagerLayout layout;
    layout.pageSets = {64, 256, 1024, 4096, 16384, 65536};
    files_ = std::make_unique<FynPageManager>(VykString(directory_.path("main.db")), layout, 64);
    EXPECT_EQ(files_->ctError(), nullptr);
  }

  void define(const std::string& text) { directory_.write("db.def", text); }

  // A schema takes the environment's persistent entries as it is made. Tests must therefore
  // overlay environment_ before they call this or open.
  VykPointer<FynSchema_Db> make(FynPageManager* files) {
    return VykPointer<FynSchema_Db>(
        new FynSchema_Db(VykSearchPath(VykString(directory_.path())), "db.def", environment_.get(), files));
  }

  // A transaction around the change, as the database runs it.
  template <typename Change>
  void commit(FynPageManager& files, FynSchema_Db& schema, Change&& change) {
    // The file's transaction encloses the schema's writes. Changes that waited since the open are
    // stored even if the callback is empty, which several tests rely on. An ASSERT that fails here
    // returns only from this helper, and the test goes on.
    ASSERT_EQ(files.start(fynWrite), qoTransSuccess);
    ASSERT_EQ(schema.beginTransaction(fynWrite), nullptr);
    change();
    ASSERT_EQ(schema.commit(), nullptr);
    ASSERT_EQ(files.readyCommit(), nullptr);
    ASSERT_EQ(files.commit(), nullptr);
    // Only now may the schema take its written bytes for the stored ones; an abort could have
    // dropped them until the file's commit.
    schema.endTransaction();
  }

  void create(const std::string& definition, const FynSchemaElt& extra = {}) {
    define(definition);
    ASSERT_EQ(files_->start(fynWrite), qoTransSuccess);
    const auto schema = make(files_.get());
    // load puts the schema into write mode itself, so there is no beginTransaction, and
    // checkDbFields stores it within the file's transaction.
    ASSERT_EQ(schema->load(extra, FynSchema_Db::creation), nullptr);
    ASSERT_EQ(schema->checkDbFields(upper_), nullptr);
    ASSERT_EQ(files_->readyCommit(), nullptr);
    ASSERT_EQ(files_->commit(), nullptr);
  }

  VykPointer<FynSchema_Db> open(FynSchema_Db::LoadMode mode = FynSchema_Db::openReadWrite) {
    auto schema = make(files_.get());
    // No transaction is needed to read. Fields that the definition file adds stay in the schema
    // returned until one commits them. EXPECT is used because ASSERT cannot leave a function that
    // returns a value.
    EXPECT_EQ(schema->load({}, mode), nullptr);
    EXPECT_EQ(schema->checkDbFields(upper_), nullptr);
    return schema;
  }

  static std::string names(const FynSchema_Db& schema) {
    std::string text;
    for (const FynSchemaElt& field : FynSchemaEltIterator(schema.fields())) {
      text.append(field.string().view()).append(" ");
    }
    return text;
  }

  TemporaryDirectory directory_;
  VykPointer<FynSystemSchema> system_;
  VykPointer<FynEnvironmentSchema> environment_;
  std::unique_ptr<FynPageManager> files_;
  UpperCase upper_;
};

TEST_F(FynSchemaDbTest, StoresItsSettingsButForFour) {
  FynSchemaElt extra;
  extra.set("IndexSize", 2);
  extra.set("schema", "old");
  create("title (DST)\nbody (S)\nSTEMMING = Y\nHIDE_FIELDS = Y\nFieldList = short title, body\n", extra);

  std::array<unsigned char, 21> key{};
  std::uint32_t length = key.size();
  ASSERT_EQ(files_->getKey(std::string_view("FynSchema_Db", 13), key.data(), length), nullptr);
  // Two big-endian u32: major version 5 and minor version 0.
  EXPECT_EQ(std::string(key.begin(), key.begin() + 8), std::string("\0\0\0\5\0\0\0\0", 8));

  // With the definition file emptied, what the next open shows was stored. STEMMING and the
  // extra's index size must come back, the hidden labels and the field list must not.
  define("");
  const auto schema = open();
  EXPECT_TRUE(schema->isIndexStemming());
  EXPECT_EQ(schema->indexSize(), 2);
  EXPECT_TRUE(schema->value(SCHEMA_KEY_Schema).isNil());
  EXPECT_FALSE(schema->isHideFieldLabels()) << "comes from the definition file at every open";
  EXPECT_TRUE(schema->value(SCHEMA_KEY_FieldList).isNil());
  EXPECT_EQ(names(*schema), "TITLE BODY ");
}

TEST_F(FynSchemaDbTest, DefinitionFileFillsInAndNeverMovesAField) {
  create("title (D)\nbody (N)\nSTEMMING = Y\n");
  // Only the first list keeps the stored fields in their order, so notes joins at the end and
  // title becomes searched. The others swap the fields, leave one out or name one twice; then
  // nothing of the list is taken, and title stays unsearched.
  const struct {
    const char *definition, *fields;
    bool titleSearched;
  } cases[] = {
      {"title (S)\nbody (S)\nnotes (S)\nSTEMMING = N\n", "TITLE BODY NOTES ", true},
      {"body (S)\ntitle (S)\n", "TITLE BODY ", false},
      {"title (S)\n", "TITLE BODY ", false},
      {"title (S)\nbody (S)\ntitle (S)\n", "TITLE BODY ", false},
  };
  for (const auto& c : cases) {
    define(c.definition);
    const auto schema = open();
    EXPECT_EQ(names(*schema), c.fields) << c.definition;
    EXPECT_TRUE(schema->isIndexStemming()) << "what is stored wins";
    EXPECT_TRUE(schema->root().hasFlag(FynSchemaElt::database)) << "as all that the file defined";
    const auto searched = [&](std::size_t i) {
      return !schema->fields().at(i).getProperty("search").isEmpty();
    };
    EXPECT_EQ(searched(1), c.titleSearched) << c.definition;
    EXPECT_FALSE(searched(2)) << "a field that is not indexed cannot be searched";
  }
  // notes is not added, since an opening that only reads could not store it.
  define("title ()\nbody ()\nnotes ()\n");
  EXPECT_EQ(names(*open(FynSchema_Db::openReadOnly)), "TITLE BODY ");
}

TEST_F(FynSchemaDbTest, AddedFieldsWaitForTheNextCommitEvenAfterAnAbort) {
  create("title (D)\n");
  define("title (D)\nnotes (D)\n");
  const auto schema = open();
  ASSERT_EQ(files_->start(fynWrite), qoTransSuccess);
  ASSERT_EQ(schema->beginTransaction(fynWrite), nullptr);
  schema->snapshot();
  ASSERT_EQ(schema->setValue("color", "blue"), nullptr);
  // This commit succeeds and clears differs_. The abort that follows must set it again, or notes
  // would never reach the file.
  ASSERT_EQ(schema->commit(), nullptr);
  schema->abort();
  ASSERT_EQ(files_->abort(), nullptr);
  EXPECT_TRUE(schema->value("color").isNil());
  EXPECT_EQ(names(*schema), "TITLE NOTES ");

  commit(*files_, *schema, [] {});
  define("");
  EXPECT_EQ(names(*open()), "TITLE NOTES ");
}

// Each commit moves the schema to a new page and frees the old one: the file must not grow, and another user
// of the file must follow, in this process or another.
TEST_F(FynSchemaDbTest, FollowsWhatOthersCommit) {
  create("title (D)\n");
  const auto mine = open();
  const pid_t other = ::fork();
  if (other == 0) {
    // The child opens the file anew rather than use the page manager it inherited. It leaves by
    // _exit, which skips the destructors and exit handlers copied from the parent, and reports
    // through its status.
    FynPageManager files(VykString(directory_.path("main.db")), fynWrite, 64);
    const auto theirs = make(&files);
    bool good =
        !files.ctError() && !theirs->load({}, FynSchema_Db::openReadWrite) && !theirs->checkDbFields(upper_);
    for (int i = 1; good && i <= 50; ++i) {
      commit(files, *theirs, [&] {
        theirs->snapshot();
        theirs->setValue("count", i);
      });
      good = !HasFailure();
    }
    ::_exit(good ? 0 : 1);
  }
  int status = 0;
  ASSERT_EQ(::waitpid(other, &status, 0), other);
  ASSERT_EQ(status, 0);

  const VykFileOffset before = files_->length();
  for (int i = 0; i < 50; ++i) {
    commit(*files_, *mine, [&] {
      // The first round takes 50 over from the child, and the later ones must not lose it by
      // writing their own setting.
      EXPECT_EQ(mine->value("count").number(), 50);
      mine->snapshot();
      mine->setValue("mine", i);
    });
  }
  EXPECT_EQ(open()->value("count").number(), 50);
  EXPECT_LT((files_->length() - before).value(), 30000);
}

// The file takes its pages in turn, so an old place may hold a new schema of the same length.
TEST_F(FynSchemaDbTest, SeesEveryCommitOfOthersWhereverItLies) {
  create("title (D)\n");
  const auto theirs = open();
  commit(*files_, *theirs, [&] {
    theirs->snapshot();
    theirs->setValue("count", 1);
  });
  // mine opens before the commits and looks only after them. With 3 commits the values are 31, 32
  // and 33, and 33 is 11 * 3. Runs of 1 to 10 commits are tried, since the schema may be back in
  // its old place after some of them.
  for (int commits = 1; commits <= 10; ++commits) {
    const auto mine = open();
    for (int i = 1; i <= commits; ++i) {
      commit(*files_, *theirs, [&] {
        theirs->snapshot();
        theirs->setValue("count", 10 * commits + i);
      });
    }
    commit(*files_, *mine, [] {});
    EXPECT_EQ(mine->value("count").number(), 11 * commits);
  }
}

// Fields that were added at the open wait for a transaction; what others commit until then is not undone.
TEST_F(FynSchemaDbTest, AnAbortKeepsWhatOthersCommitted) {
  create("title (D)\n");
  const auto theirs = open();
  define("title (D)\nnotes (D)\n");
  const auto mine = open();
  commit(*files_, *theirs, [&] {
    theirs->snapshot();
    theirs->setValue("color", "blue");
  });

  ASSERT_EQ(files_->start(fynWrite), qoTransSuccess);
  // Takes over blue before the snapshot below is made. The abort goes back to that snapshot, so to
  // blue and not to the missing color of the open.
  ASSERT_EQ(mine->beginTransaction(fynWrite), nullptr);
  mine->snapshot();
  mine->setValue("color", "red");
  mine->abort();
  ASSERT_EQ(files_->abort(), nullptr);
  EXPECT_EQ(mine->value("color").string(), "blue");
  EXPECT_EQ(names(*mine), "TITLE NOTES ");
}

// Options may be set outside of a transaction. They belong to who set them, until a commit stores them: no
// search, abort or commit of others drops them.
TEST_F(FynSchemaDbTest, KeepsItsOwnOptionsWhenOthersCommit) {
  create("title (D)\nbody (D)\n");
  const auto mine = open(), theirs = open();
  const auto options = [&] {
    std::string text(mine->value("color").string().view());
    if (mine->isHideFieldLabels()) text += " hidden";
    for (const FynSchemaElt& field : FynSchemaEltIterator(mine->fields())) {
      text += field.getProperty("display").isEmpty() ? " -" : " D";
    }
    return text;
  };
  const auto hide = [](FynSchema_Db& schema, std::size_t number) {
    // The snapshot comes first because the next line writes straight into the field.
    schema.snapshot();
    // The copied element shares its value with the schema's own, so the property lands in the
    // field although fields() is const.
    FynSchemaElt(schema.fields().at(number)).setProperty("display", 0);
  };
  hide(*mine, 2);
  mine->setValue("HideFieldLabels", 1);
  commit(*files_, *theirs, [&] {
    hide(*theirs, 1);
    theirs->setValue("color", "blue");
  });
  // Even a transaction that only reads takes over what theirs committed, and it must leave the
  // options of mine alone.
  ASSERT_EQ(files_->start(fynRead), qoTransSuccess);
  ASSERT_EQ(mine->beginTransaction(fynRead), nullptr);
  mine->endTransaction();
  ASSERT_EQ(files_->abort(), nullptr);
  ASSERT_EQ(files_->start(fynWrite), qoTransSuccess);
  ASSERT_EQ(mine->beginTransaction(fynWrite), nullptr);
  mine->snapshot();
  mine->setValue("color", "red");
  mine->abort();
  ASSERT_EQ(files_->abort(), nullptr);
  // The color and the hidden field 1 come from theirs; the hidden labels and the hidden field 2
  // are options of mine. Red went with the abort.
  EXPECT_EQ(options(), "blue hidden - -");
  commit(*files_, *mine, [] {});
  define("");
  EXPECT_TRUE(open()->fields().at(2).getProperty("display").isEmpty());
}

TEST_F(FynSchemaDbTest, TakesOverAnAttributeThatWasOffInEitherForm) {
  create("title (D)\nbody (D)\n");
  const auto mine = open(), theirs = open();
  mine->snapshot();
  // The stored title has no search attribute, here it is 0. If the two were taken for different,
  // the 1 of theirs would be kept out as a change of mine.
  FynSchemaElt(mine->fields().at(1)).setProperty("search", 0);
  const std::uint32_t before = mine->fieldChanges();
  commit(*files_, *theirs, [&] {
    theirs->snapshot();
    FynSchemaElt(theirs->fields().at(1)).setProperty("search", 1);
  });
  commit(*files_, *mine, [] {});
  EXPECT_TRUE(mine->isMarked(1, SCHEMA_KEY_Search)) << "missing and 0 both say no";
  EXPECT_GT(mine->fieldChanges(), before);
}

TEST_F(FynSchemaDbTest, WithdrawsRightsForOneOpeningOnly) {
  create("title (DST)\nbody (DS)\n");
  const auto mine = open();
  const std::uint32_t before = mine->fieldChanges();
  commit(*files_, *mine, [&] {
    mine->snapshot();
    FynSchemaElt rights;
    rights.set(mine->fields().at(1), FynSchema_Db::displayRight);
    rights.set(mine->fields().at(2), FynSchema_Db::searchRight);
    mine->withdraw(rights);
  });
  const auto marks = [](const FynSchema_Db& schema) {
    std::string text;
    for (const std::size_t field : {1, 2}) {
      for (const auto key : {SCHEMA_KEY_Display, SCHEMA_KEY_Title, SCHEMA_KEY_Search}) {
        text += schema.isMarked(field, key) ? '1' : '0';
      }
    }
    return text;
  };
  // Three marks for each field: display, title, search. DST gives 111, and without the display
  // right title shows neither display nor title, so 001. DS gives 101, without the search right
  // 100. A new opening has the full 111 and 101.
  EXPECT_EQ(marks(*mine), "001100");
  EXPECT_FALSE(mine->isAllowed(2, FynSchema_Db::searchRight));
  EXPECT_GT(mine->fieldChanges(), before);
  std::string bits(3, '?');
  ASSERT_TRUE(FynFieldBitmap(*mine, bits));
  // Each character after the first stands for the field of that number: title can be searched,
  // body no longer.
  EXPECT_EQ(bits, "110");
  EXPECT_EQ(marks(*open()), "111101");
}

// The index holds the words of the stored language system, whatever is the default now.
TEST_F(FynSchemaDbTest, AddsNothingToAStoredLanguageSystem) {
  create("title (D)\nlanguage = german\nCharset = latin1\n");
  FynSchemaElt language, defaults;
  // A default of another key than the two stored ones: if it were laid over them, the count would
  // be 3.
  language.set("Tokenizer", "FynTokenizer");
  defaults.set("LanguageSystem", language, FynSchemaElt::persistent);
  ASSERT_EQ(environment_->overlay(defaults), nullptr);
  EXPECT_EQ(open()->value(SCHEMA_KEY_LanguageSystem).count(), 2u);
}

TEST_F(FynSchemaDbTest, AddsNothingToTheLanguageSystemOfACopy) {
  FynSchemaElt language, copied, english, defaults;
  language.set("Tokenizer", "FynTokenizer");
  copied.set("LanguageSystem", language);
  english.set("language", "english");
  defaults.set("LanguageSystem", english, FynSchemaElt::persistent);
  ASSERT_EQ(environment_->overlay(defaults), nullptr);
  create("title (D)\n", copied);
  EXPECT_EQ(open()->value(SCHEMA_KEY_LanguageSystem).count(), 1u);
}

// What others store takes the place of what was stored, not of what this client's environment insists on.
TEST_F(FynSchemaDbTest, TakesOverRemovalsButKeepsThePreferencesOfItsClient) {
  create("title (D)\n");
  const auto theirs = open();
  commit(*files_, *theirs, [&] {
    theirs->snapshot();
    theirs->setValue("color", "blue");
  });
  FynSchemaElt preferences;
  preferences.set("QueryStemming", 1,
                  FynSchemaElt::preference | FynSchemaElt::persistent | FynSchemaElt::user);
  ASSERT_EQ(environment_->overlay(preferences), nullptr);
  const auto mine = open();
  commit(*files_, *theirs, [&] {
    theirs->snapshot();
    // An empty value removes the entry. In mine color still equals what was stored before, so the
    // removal is taken over; QueryStemming does not, so 1 stays.
    theirs->setValue("color", {});
    theirs->setValue("QueryStemming", 0);
  });
  commit(*files_, *mine, [] {});
  EXPECT_TRUE(mine->value("color").isNil());
  EXPECT_TRUE(mine->isQueryStemming());
}

TEST_F(FynSchemaDbTest, FieldsThatWaitGiveWayToThoseThatOthersStored) {
  create("title (D)\n");
  // Field 3 is date here, but author in what theirs stores. A list that kept the number 3 would
  // then name author.
  define("title (D)\nnotes (D)\ndate (D)\nFieldList = last date\n");
  const auto mine = open();
  define("title (D)\nnotes (N)\nauthor (D)\nplace (D)\n");
  const auto theirs = open();
  commit(*files_, *theirs, [] {});
  commit(*files_, *mine, [] {});
  EXPECT_EQ(names(*mine), "TITLE NOTES AUTHOR PLACE ");
  EXPECT_FALSE(mine->fields().at(2).getProperty("noIndex").isEmpty()) << "both must index the same fields";
  EXPECT_TRUE(mine->value(SCHEMA_KEY_FieldList).isNil()) << "its numbers are those of other fields now";
}

TEST_F(FynSchemaDbTest, CreationFailsOnABadDefinition) {
  FynSchemaElt fieldsAsText;
  fieldsAsText.set("Dbfields", "title");
  // SCHEMA_DBSCHEMA_FILE_FAIL_LOAD comes from load, where the definition file does not parse. The
  // other codes come from checkDbFields: title and TITLE, for one, are the same only in canonical
  // form.
  const struct {
    std::string definition;
    std::int32_t code;
    FynSchemaElt extra = {};
  } cases[] = {
      {"", SCHEMA_DB_NODBFIELDS},
      {"title (D)\n", SCHEMA_DB_NODBFIELDS, fieldsAsText},
      {"title (D)\nTITLE (D)\n", SCHEMA_DB_FIELD_REDEF},
      {std::string(30, 'a') + " (D)\n", SCHEMA_DB_FIELD_TOOLONG},
      {"title (DX)\n", SCHEMA_DBSCHEMA_FILE_FAIL_LOAD},
      {"title (SN)\n", SCHEMA_DBSCHEMA_FILE_FAIL_LOAD},
      {"title (D)\nSTEMMING = yes\n", SCHEMA_DBSCHEMA_FILE_FAIL_LOAD},
      {"title (D)\nSTEMMING = Y\nSTEMMING = N\n", SCHEMA_DBSCHEMA_FILE_FAIL_LOAD},
      {"title (D)\nTokenizer = a b c d\n", SCHEMA_DBSCHEMA_FILE_FAIL_LOAD},
  };
  for (const auto& c : cases) {
    define(c.definition);
    ASSERT_EQ(files_->start(fynWrite), qoTransSuccess);
    const auto schema = make(files_.get());
    VykMsg* message = schema->load(c.extra, FynSchema_Db::creation);
    if (!message) message = schema->checkDbFields(upper_);
    EXPECT_EQ(VykResultCode(message), c.code) << c.definition;
    ASSERT_EQ(files_->abort(), nullptr);
  }
}

// The language of a new database is settled in place, in the values that its environment handed on.
TEST_F(FynSchemaDbTest, CreationLeavesTheEnvironmentAsItWas) {
  FynSchemaElt language, defaults;
  language.set("language", "english");
  defaults.set("LanguageSystem", language, FynSchemaElt::persistent);
  ASSERT_EQ(environment_->overlay(defaults), nullptr);
  const auto schema = make(files_.get());
  ASSERT_EQ(schema->load({}, FynSchema_Db::creation), nullptr);
  // Changes the value in place. If the root shared it with the environment, both lines below would
  // say german.
  ASSERT_EQ(schema->value(SCHEMA_KEY_LanguageSystem).set("language", "german"), nullptr);
  EXPECT_EQ(environment_->value(SCHEMA_KEY_LanguageSystem).lookup("language").string(), "english");
  EXPECT_EQ(environment_->persistentEntries().at(1).value().lookup("language").string(), "english");
}

TEST_F(FynSchemaDbTest, HoldsAtMost255Fields) {
  const auto fields = [](int count) {
    std::string text;
    for (int i = 0; i < count; ++i) text += "f" + std::to_string(i) + " (D)\n";
    return text;
  };
  create(fields(254));
  // 254 fields are stored. A list of 255 adds one; a list of 256 is too long and is dropped whole,
  // which leaves 254. No open commits, so both cases start alike.
  for (const auto& [listed, taken] : {std::pair(255, 255u), std::pair(256, 254u)}) {
    define(fields(listed));
    EXPECT_EQ(open()->fields().count(), taken);
  }
  const auto mine = open(), damaging = open();
  commit(*files_, *damaging, [&] {
    damaging->snapshot();
    // The element shares the schema's list, so appending to it goes past the checks and stores 256
    // fields.
    FynSchemaElt stored = damaging->fields();
    while (stored.count() < 256) stored.append(FynSchemaElt::makeBytes("MORE"));
  });
  EXPECT_EQ(VykResultCode(mine->beginTransaction(fynRead)), SCHEMA_DB_TOOMANY_FIELDS);
  EXPECT_EQ(mine->fields().count(), 254u);
}

TEST_F(FynSchemaDbTest, TakesEverySettingOfADefinitionFile) {
  // Nonsense is rejected and so does not end the fields, but late comes after accepted settings.
  // The backslash joins the Tokenizer line with the next one.
  create(
      "'title (D)'   # quoted\n"
      "Nonsense = 1\n"
      "\"my field\" (S)\n"
      "partition = p1 DIC STORAGE_KEYS\n"
      "thesaurus = main thes.txt\n"
      "HitList = file hits.txt\n"
      "Tokenizer = german de \\\n latin1\n"
      "Index_Size = tiny\n"
      "INDEX_BLOCK_SIZE = 512\n"
      "POSTMAX = 7\n"
      "FieldList = all short, title\n"
      "FieldList = short \"title\"\n"
      "FieldList = loop loop\n"
      "FieldList = - title\n"
      "late (S)\n");
  const auto schema = open();
  EXPECT_EQ(names(*schema), "TITLE MY FIELD ") << "no field may follow a setting";
  EXPECT_EQ(FynSchemaKey(SCHEMA_KEY_DbFields).flags(), 0u) << "the flags of one database are not for all";
  EXPECT_EQ(schema->value(SCHEMA_KEY_Partition).at(1).getProperty(2).number(), 1);
  EXPECT_EQ(schema->value(SCHEMA_KEY_Thesaurus).lookup("main").string(), "thes.txt");
  EXPECT_EQ(schema->value(SCHEMA_KEY_HitList).at(1).number(), 3);
  EXPECT_EQ(schema->value(SCHEMA_KEY_LanguageSystem).lookup("territory").string(), "de");
  EXPECT_EQ(schema->indexSize(), 3);
  EXPECT_EQ(schema->value(SCHEMA_KEY_DictBlockSize).number(), 512);
  EXPECT_EQ(schema->value(SCHEMA_KEY_PostMax).number(), 7);
  EXPECT_EQ(schema->postMax(), 1000) << "the least that searches need";
  // all names short, which is title, and title again: one field. loop names only itself and the
  // last list has no name, so ALL and SHORT remain.
  const FynSchemaElt lists = schema->value(SCHEMA_KEY_FieldList);
  EXPECT_EQ(lists.lookup(FynSchemaElt::makeBytes("ALL")).count(), 1u)
      << "a list may name another, and holds each field once";
  EXPECT_EQ(lists.count(), 2u) << "but not itself, nor go without a name";
}

TEST_F(FynSchemaDbTest, FindsFieldsByAnyFormOfTheirNames) {
  create("title_long (S)\ntitle (D)\nbody_text (S)\n");
  const auto schema = open();
  // An exact name wins: title is field 2 although title_long begins with it. Otherwise the first
  // field that begins so is found, as 1 for TI. Underscores and slashes do not count, and -2 means
  // that no field fits.
  const struct {
    const char* name;
    std::int32_t number;
  } cases[] = {{"title", 2},     {"Title_L", 1}, {"TI", 1}, {"bodytext", 3},
               {"body/text", 3}, {"x", -2},      {"", -2},  {"_", -2}};
  for (const auto& c : cases) EXPECT_EQ(FynFieldIndex(*schema, c.name), c.number) << c.name;

  // Room for two numbers: the function returns a count of 3, for body, title and ti, but only the
  // first two field numbers, 3 and 2, have a place. The word nothing is no field and is passed
  // over.
  std::int32_t numbers[2] = {};
  EXPECT_EQ(FynParseFieldList(*schema, upper_, " ,body, nothing title  ti", numbers), 3);
  EXPECT_EQ(numbers[0], 3);
  EXPECT_EQ(numbers[1], 2);
  std::string bits(4, '?');
  ASSERT_TRUE(FynFieldBitmap(*schema, bits));
  EXPECT_EQ(bits, "1101");
}

// Databases whose settings grow, shrink and change in every transaction, in either layout.
class ChangingSchema : public StorageWorkload {
 public:
  explicit ChangingSchema(bool isOldStyle)
      : isOldStyle_(isOldStyle), key_(isOldStyle ? "DB Schema File 1.1" : "FynSchema_Db") {}

  VykMsg* change(FynPageManager& file, int step) override {
    if (step == 0 && isOldStyle_) {
      // The literal is split after the hex escape because the D that follows would be read as
      // another hex digit. The s suffix keeps the zero bytes in the string.
      const std::string record =
          "\0\0\0\1\0\0\0\0\0\0\0\xA"
          "DBV. 2.01\0\0\0\0\1\0\0\0\0\1\x19\0\0\0\6TITLE\0\0\0"s;
      if (VykMsg* message = storeOldRecord(file, record)) return message;
    }
    const auto schema = make(file);
    FynSchemaElt fields, extra;
    fields.append("title");
    extra.set("Dbfields", fields);
    // Step 0 creates the schema in the new layout; in the old one the record stored above is
    // opened instead. A creation needs the field list from extra.
    const auto mode = step == 0 && !isOldStyle_ ? FynSchema_Db::creation : FynSchema_Db::openReadWrite;
    if (VykMsg* message = schema->load(extra, mode)) return message;
    if (VykMsg* message = schema->checkDbFields(upper_)) return message;
    if (VykMsg* message = schema->beginTransaction(fynWrite)) return message;
    schema->snapshot();
    // The lengths are 1, 702, 1403, 4, 705 and so on: the schema moves between page sizes, and
    // each step writes another text.
    const std::string text(static_cast<std::size_t>(step % 3 * 700 + step + 1), 'x');
    schema->setValue("AdminPassword", VykString(text));
    return schema->commit();
  }
  VykMsg* read(FynPageManager& file, std::string& content) override {
    const auto schema = make(file);
    if (VykMsg* message = schema->load({}, FynSchema_Db::openReadOnly)) return message;
    if (VykMsg* message = schema->checkDbFields(upper_)) return message;
    content = schema->fields().at(1).string() + schema->value(SCHEMA_KEY_AdminPassword).string();
    return nullptr;
  }
  std::vector<FynPageId> pages(FynPageManager& file) override {
    std::array<unsigned char, 21> value{};
    std::uint32_t length = value.size();
    EXPECT_EQ(file.getKey({key_, std::strlen(key_) + 1}, value.data(), length), nullptr);
    FynPackedBuffer buffer(value);
    // The old value begins with the page id, the new one has 12 bytes of versions and length
    // before it.
    buffer.seek(isOldStyle_ ? 0 : 12);
    FynPageId page;
    qoPackGetPageId(buffer, page);
    return {page};
  }

 private:
  VykPointer<FynSchema_Db> make(FynPageManager& file) {
    return VykPointer<FynSchema_Db>(new FynSchema_Db({}, "db.def", environment_.get(), &file));
  }
  bool isOldStyle_;
  const char* key_;
  UpperCase upper_;
  VykPointer<FynEnvironmentSchema> environment_{
      new FynEnvironmentSchema(VykPointer<FynSchema>(new FynSchema(nullptr)).get())};
};

TEST(FynSchemaDb, SurvivesCrashesFullDisksAndDamage) {
  const Silence silence;
  const FynPageManagerLayout layout = {.pageSets = {64, 256, 1024, 4096}, .alignment = 1024};
  for (const bool isOldStyle : {false, true}) {
    ChangingSchema schema(isOldStyle);
    surviveEveryCrash(schema, layout, 6);
    surviveFullDisk(schema, layout, 4);
    surviveDamage(schema, layout, 500);
  }
}

// A database of an earlier version: its record is read, and written back in the same layout.
TEST_F(FynSchemaDbTest, KeepsTheLayoutOfOldDatabases) {
  const std::string record =
      "\0\0\0\1\0\0\0\1\0\0\0\x0A"
      "dbv. 2.01\0\0\0\0\x08"
      "FynOld \0"
      "\0\0\0\2\x19\0\0\0\6"
      "TITLE\0\x00\0\0\0\5"
      "BODY\0"
      "\1\0"
      "\0\0\0\0"
      "\0\0\0\x5"
      "TINY\0"s;
  ASSERT_EQ(files_->start(fynWrite), qoTransSuccess);
  ASSERT_EQ(storeOldRecord(*files_, record), nullptr);
  ASSERT_EQ(files_->readyCommit(), nullptr);
  ASSERT_EQ(files_->commit(), nullptr);

  // The words of its index are those of its tokenizer, whatever is the default now.
  FynSchemaElt language, defaults;
  // Two defaults that must not join the old tokenizer, nor may the territory of the definition
  // file: the count below stays 1.
  language.set("Language", "english");
  language.set("Charset", "latin1");
  defaults.set("LanguageSystem", language, FynSchemaElt::persistent);
  ASSERT_EQ(environment_->overlay(defaults), nullptr);
  define("title (S)\nbody (N)\nterritory = de\n");

  // The second round reads back what the first one wrote, which must be the old layout again.
  for (int round = 0; round < 2; ++round) {
    const auto schema = open();
    EXPECT_TRUE(schema->isOldStyle());
    EXPECT_EQ(schema->value(SCHEMA_KEY_LanguageSystem).count(), 1u);
    EXPECT_EQ(names(*schema), "TITLE BODY ");
    EXPECT_TRUE(schema->fields().at(2).getProperty("noIndex").number() == 1);
    EXPECT_EQ(schema->value(SCHEMA_KEY_LanguageSystem).lookup("Tokenizer").string(), "FynOld");
    EXPECT_TRUE(schema->isIndexStemming());
    EXPECT_EQ(schema->indexSize(), 3);
    const auto other = open();
    commit(*files_, *schema, [&] {
      schema->snapshot();
      schema->setValue("Encrypted", round + 1);
    });
    commit(*files_, *other, [&] { EXPECT_TRUE(other->value("Encrypted").number() == 1) << "follows, too"; });
  }
  const auto earlier = open(), schema = open();
  // Not committed, so schema can only have it from continueFrom.
  ASSERT_EQ(earlier->change(SCHEMA_KEY_HideFieldLabels, 1), nullptr);
  ASSERT_EQ(schema->continueFrom(*earlier), nullptr);
  EXPECT_EQ(schema->value("HideFieldLabels").number(), 1) << "as the application wants it";
  ASSERT_EQ(files_->start(fynWrite), qoTransSuccess);
  ASSERT_EQ(schema->beginTransaction(fynWrite), nullptr);
  schema->snapshot();
  schema->setValue("IndexSize", 4);
  EXPECT_EQ(VykResultCode(schema->commit()), SCHEMA_TRCOMMIT_NOT) << "the layout has no word for it";
  ASSERT_EQ(files_->abort(), nullptr);

  std::uint32_t length = 0;
  // No commit above may have changed the file to the current layout. No buffer is given, as the
  // key must not exist.
  EXPECT_EQ(VykResultCode(files_->getKey(std::string_view("FynSchema_Db", 13), nullptr, length)),
            ISS_PGMNGR_KEY_NOT_FOUND);
}

TEST_F(FynSchemaDbTest, RefusesAStoredSchemaThatIsDamaged) {
  create("title (D)\n");
  std::array<unsigned char, 21> good{};
  std::uint32_t length = good.size();
  ASSERT_EQ(files_->getKey(std::string_view("FynSchema_Db", 13), good.data(), length), nullptr);
  // Byte 3 is the low end of the major version, so 4 is read instead of 5. Byte 8 is the top of
  // the length, which becomes more than two billion, and byte 17 lies in the page id.
  const struct {
    std::size_t at;
    unsigned char byte;
    std::int32_t code;
  } cases[] = {{3, 4, SCHEMA_PGHD_VERMAJOR}, {8, 0x7F, SCHEMA_READ_NOT}, {17, 0xFF, SCHEMA_READ_NOT}};
  for (const auto& c : cases) {
    auto bad = good;
    bad[c.at] = c.byte;
    ASSERT_EQ(files_->start(fynWrite), qoTransSuccess);
    ASSERT_EQ(files_->setKey(std::string_view("FynSchema_Db", 13), bad.data(), 21), nullptr);
    EXPECT_EQ(VykResultCode(make(files_.get())->load({}, FynSchema_Db::openReadWrite)), c.code) << c.at;
    ASSERT_EQ(files_->abort(), nullptr);
  }

  FynPackedBuffer value(good);
  FynPageId page;
  value.seek(12);
  qoPackGetPageId(value, page);
  ASSERT_EQ(files_->start(fynWrite), qoTransSuccess);
  // Here the key is right and only the start of the data is overwritten, so the refusal has to
  // come from restore.
  ASSERT_EQ(files_->put(page, 0, "\0\0\0\1", 4), nullptr);
  EXPECT_EQ(VykResultCode(make(files_.get())->load({}, FynSchema_Db::openReadWrite)), SCHEMA_READ_NOT)
      << "no settings: defaults would take the place of the fields";
}

}  // namespace
