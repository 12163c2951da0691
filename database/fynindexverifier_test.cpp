/*
 * Runs the verifier over a small database of two documents, first as it was indexed and then after
 * damage of a known kind. Each test starts from the index that the fixture commits. The helpers
 * put raw values under a word's key, and `verify` joins the result number and the client's
 * messages into one string, so that a test can compare both at once.
 */
#include "database/fynindexverifier.h"

#include "database/testing/databasetest.h"

namespace {

using Verifier = FynIndexVerifier;

class VerifierTest : public DatabaseTest {
 protected:
  VerifierTest() {
    directory_.write("one", "bread honey salt water whale 12");
    directory_.write("two", "bread water");
    EXPECT_EQ(database_->beginTransaction(fynWrite), qoTransSuccess);
    for (const char* file : {"one", "two"}) EXPECT_GT(database_->indexRecord(reader(*database_, file), 0), 0);
    EXPECT_TRUE(commit(*database_));
  }

  std::string keyOf(const std::string& word) {
    std::string key;
    const VykString name = database_->languageSystem().canonicalName(VykString(word));
    EXPECT_EQ(database_->languageSystem().sortableKey(name, key, 255), nullptr);
    return key;
  }
  void store(const std::string& word, const std::string& value) {
    ASSERT_EQ(database_->beginTransaction(fynWrite), qoTransSuccess);
    ASSERT_EQ(database_->index().store(keyOf(word), value), nullptr);
    ASSERT_TRUE(commit(*database_));
  }
  // The value is encoded by the index's own writer, so that it can be read and what is wrong lies
  // in what p names.
  static std::string valueOf(const posting& p) {
    std::string value;
    FynPostingsValue{FynPostingsValue::small, 1, p, p, {}, 0, {}, 0}.appendTo(value, 0);
    return value;
  }

  // The result, and what the client was told.
  std::string verify(std::uint32_t options, const std::string& word = "", std::int32_t step = 1,
                     std::int32_t most = 0) {
    // Drops what earlier steps have told, or it would be taken for messages of this run.
    client_.messages.take();
    // The verifier wants a transaction; this one lasts until the function returns.
    const FynReading reading(*database_);
    const Verifier::Result result = Verifier(*database_, options).verify(word, step, most);
    return std::to_string(result) + client_.messages.take();
  }

  std::unique_ptr<iDB> database_ = make("sea");
};

TEST_F(VerifierTest, FindsNothingInASoundIndex) {
  for (const std::int32_t step : {0, 1, 3, 100}) {
    EXPECT_EQ(verify(Verifier::words, "", step), "0");
    EXPECT_EQ(verify(Verifier::documents, "honey", step), "0");
  }
}

TEST_F(VerifierTest, FindsWhatIsWrong) {
  const struct {
    std::string value, told;
  } cases[] = {
      {valueOf({9, 1, 1, 0, 1}), "names no possible document"},
      {valueOf({1, 1, 200, 0, 1}), "Field 200 in posting 0 of word HONEY does not exist"},
      {std::string("\0\0", 2), "A word has no postings"},
      {std::string("\0\2\1\1\1\1\xE0\0", 8), "Error on word <HONEY>"},  // the same place twice
      {std::string("\0\2\1\1\2\1\xC0\xF0\xFF\xFF\xFF\xFF\1", 13), "is not in order after"},
  };
  for (const auto& [value, told] : cases) {
    store("honey", value);
    const std::string result = verify(Verifier::postings);
    EXPECT_NE(result.find(told), result.npos) << result;
    // The value of two bytes is the word without postings, which counts as a warning.
    EXPECT_EQ(result[0], value.size() == 2 ? '1' : '2') << told;
    EXPECT_EQ(verify(Verifier::postings, "salt"), "0") << "it begins behind";
    EXPECT_EQ(verify(Verifier::postings, "honey", 1, 1)[0], result[0]) << "the first word counts";
  }
}

TEST_F(VerifierTest, FindsDocumentsThatAreGone) {
  ASSERT_EQ(database_->beginTransaction(fynWrite), qoTransSuccess);
  ASSERT_TRUE(database_->locations().remove(2));
  ASSERT_TRUE(commit(*database_));
  // This option doesn't open the documents that the postings name, so that a removal goes
  // unnoticed.
  EXPECT_EQ(verify(Verifier::postings), "0") << "their postings may stay";
  EXPECT_EQ(verify(Verifier::documents)[0], '2');
}

TEST_F(VerifierTest, FindsWordsThatAreNotInOrder) {
  database_->close();
  // The bytes are read while the database is closed. It is opened again just to form the key, and
  // closed before the changed file is written.
  std::string file = directory_.read("sea.db");
  database_ = open("sea");
  const std::string key = keyOf("honey");
  database_->close();
  const std::size_t at = file.find(key);
  ASSERT_NE(at, file.npos);
  // A first byte of 0xF0 sorts the word behind those that follow it.
  file[at] = '\xF0';
  directory_.write("sea.db", file);
  database_ = open("sea");
  EXPECT_EQ(verify(Verifier::words)[0], '2');
}

}  // namespace
