// Random queries over small random databases, held against what they mean by definition.
//
// Several databases are open at once, with indexes of all kinds, and each query goes to all of them. Between
// the queries documents come, change and go. A failure shows the shortest query that failed;
// `--gtest_random_seed=7` tries others than usual.
#include <algorithm>
#include <cctype>
#include <cstdio>
#include <deque>
#include <filesystem>
#include <functional>
#include <gtest/gtest.h>
#include <map>
#include <regex>
#include <set>
#include <string>
#include <tuple>
#include <vector>

#include "engine/api/testing/apitest.h"
#include "engine/api/testing/randomqueries.h"

namespace {

struct TestDatabase : model::Database {
  enum IndexSize { full, standard, fieldOnly, tiny };

  std::string name;
  IndexSize indexSize = full;
  sDatabase* handle = nullptr;
  sHierarchy* hierarchy = nullptr;
  std::map<unsigned, std::string> texts, files;  // those documents that have a file of their own
  unsigned lastDocument = 0;
  std::size_t lastSearch = 0;  // its number in the history
  std::set<unsigned> domain;   // tens of documents that are searched; none for all

  bool isSearched(unsigned document) const { return domain.empty() || domain.contains(document / 10); }
};

class ModelTest : public ApiDatabaseTest {
 protected:
  // A pattern reads few lists at once, and a list has many pages.
  ModelTest()
      : ApiDatabaseTest({{mostListsLine, "10"}, {smallPostingsLine, "8"}, {pagePostingsLine, "64"}}) {}
  ~ModelTest() override {
    for (const TestDatabase& database : databases_) sCloseHeirDB(database.hierarchy);
  }

  int below(int end) { return static_cast<int>(random_.below(static_cast<std::uint32_t>(end))); }

  void open(const std::string& name, TestDatabase::IndexSize indexSize, bool hasStems = false) {
    constexpr const char* sizes[] = {"Full", "Standard", "FieldOnly", "Tiny"};
    TestDatabase& database = databases_.emplace_back();
    database.name = name;
    database.indexSize = indexSize;
    database.hasStems = hasStems;
    database.handle =
        make(name, "text (DS)\nauthor (DS)\nremark (D)\nIndex_Size = " + std::string(sizes[indexSize]) +
                       (hasStems ? "\nStemming = Y\n" : "\n"));
    std::string outline;
    for (int ten = 0; ten < 5; ++ten) {
      char line[200];
      std::snprintf(line, sizeof line, "1%-132s%7d%7d \n", "ten", 10 * ten, 10 * ten + 9);
      outline += line;
    }
    write("outline", outline);
    const std::string file = directory_.path(name + ".tens");
    sHEIRtag hierarchy{};
    ASSERT_EQ(sCreateHeirDB(database.handle, directory_.path("outline").c_str(), file.c_str()), 5)
        << messages();
    ASSERT_EQ(sOpenHeirDB(database.handle, file.c_str(), &hierarchy), 1) << messages();
    database.hierarchy = hierarchy.handle;
  }

  // A file with documents of random words. The model gets what the index keeps of their places.
  std::string writeDocuments(TestDatabase& database, unsigned first, unsigned last) {
    std::string texts;
    for (unsigned id = first; id <= last; ++id) {
      model::Document& document = database.documents[id] = {};
      std::string text;
      for (int field = 1; field <= std::ssize(testFields); ++field) {
        text += "-" + testFields[static_cast<std::size_t>(field) - 1] + "-\n";
        int position = 0;
        for (int paragraph = 1, end = field == 1 ? 2 + below(3) : 2; paragraph < end; ++paragraph) {
          for (int i = field == 1 ? 1 + below(6) : below(3); i > 0; --i) {
            const TestWord& word = randomWord(random_);
            text += word.text + " ";
            if (word.isStopWord()) continue;
            const model::Place place = {database.indexSize == TestDatabase::tiny ? 1 : field,
                                        database.indexSize == TestDatabase::full ? paragraph : 1,
                                        database.indexSize <= TestDatabase::standard ? position : -1};
            document.words[database.hasStems ? word.stem : word.text].insert(place);
            ++position;
            ++document.length;
          }
          text += "\n\n";
        }
      }
      texts += database.texts[id] = text + "-ENDDOC-\n";
    }
    const std::string file = database.name + std::to_string(++files_);
    write(file, texts);
    return file;
  }

  void changeDocuments(TestDatabase& database) {
    int result = 0;
    sTRANStag* transaction = sStartTransDB(database.handle, 1, &result);
    ASSERT_NE(transaction, nullptr) << result << messages();
    for (unsigned id = 1; id <= database.lastDocument; ++id) {
      const int choice = database.documents.contains(id) ? below(8) : 2;
      if (choice == 0) {
        const auto file = database.files.find(id);
        if (file != database.files.end()) std::filesystem::remove(directory_.path(file->second));
        ASSERT_EQ(sDelRecordDB(transaction, static_cast<int>(id)), 1) << messages();
        database.documents.erase(id);
      } else if (choice == 1) {
        const std::string file = database.files[id] = writeDocuments(database, id, id);
        ASSERT_EQ(sUpdRecordFromDB(transaction, static_cast<int>(id), file.c_str(), 0), 1) << messages();
      }
    }
    const unsigned first = database.lastDocument + 1;
    database.lastDocument += 5 + random_.below(10);
    const std::string file = writeDocuments(database, first, database.lastDocument);
    ASSERT_EQ(sAddFileDB(transaction, file.c_str()), 1) << messages();
    ASSERT_EQ(sProcessTransDB(transaction), 1) << messages();
    ASSERT_EQ(sCommitTransDB(transaction, nullptr), 1) << messages();
  }

  void changeDomain(TestDatabase& database) {
    ASSERT_EQ(sSetDomainAllDB(database.handle), 1);
    database.domain.clear();
    for (int i = below(3) == 0 ? 2 : 0; i > 0; --i) {
      const unsigned ten = random_.below(4);
      ASSERT_EQ(sSeekSibHeirDB(database.hierarchy, 1, QOSEEK_SET, static_cast<int>(ten)), 1);
      ASSERT_GE(sAddCurToDomainDB(database.handle, database.hierarchy, 1), 1);
      database.domain.insert(ten);
    }
  }

  void changeSettings(RandomQueries::Joining joining) {
    client_.defSearchOp = queries_.joining = joining;
    client_.queryStemming = queries_.stems = below(2) == 0;
    ASSERT_EQ(sModEnv(environment_, &client_), 1) << messages();
    ASSERT_EQ(sClearHistory(environment_), 1);
    history_.clear();
    queries_.earlier.clear();
    for (TestDatabase& database : databases_) {
      database.lastSearch = 0;
      changeDomain(database);
    }
  }

  struct Hit {
    const TestDatabase* database;
    unsigned document;
    int score;  // 0 where the model doesn't know
    bool operator==(const Hit&) const = default;
  };
  using Hits = std::vector<Hit>;

  // What a database must find, and whether the scores are known.
  bool expect(const TestQuery& query, bool isRanked, TestDatabase& database, Hits& hits) {
    model::Found found = query.find(database);
    if (found.kind == model::Found::passedOver) found.hits.clear();
    std::vector<unsigned> documents;
    for (auto hit = found.hits.rbegin(); hit != found.hits.rend(); ++hit) {
      const auto& [id, fit] = *hit;
      if (!database.isSearched(id)) continue;
      const long length = database.documents.at(id).length;
      hits.push_back({&database, id, found.hasScores() ? model::scoreOf(fit.worth, *found.best, length) : 0});
      documents.push_back(id);
    }
    remember(query, isRanked, database, documents);
    return found.hasScores() || documents.empty();
  }

  // A query can name the search. As long as it is the last one of its database, and its hits lie as they were
  // found, that means these documents, but no places in them; later it is searched again.
  void remember(const TestQuery& query, bool isRanked, TestDatabase& owner,
                const std::vector<unsigned>& documents) {
    history_.push_back(query.text);
    const std::size_t number = owner.lastSearch = history_.size();
    // In parentheses words side by side can be joined in another way, and a chain would go on outside of
    // them.
    if (queries_.joining > RandomQueries::asPhrase || query.links.size() > 1) return;
    const bool keepsHits = !isRanked || documents.empty();
    queries_.earlier.emplace_back("Q_" + std::to_string(number),
                                  [=, &owner](const model::Database& database) {
                                    if (&database != &owner || owner.lastSearch != number || !keepsHits)
                                      return query.find(database);
                                    model::Found found;
                                    for (const unsigned id : documents) {
                                      if (database.documents.contains(id)) found.hits[id];
                                    }
                                    return found;
                                  });
  }

  // What the engine hands out.
  Hits find(const std::string& text, bool isRanked) {
    Hits hits;
    const int count = sSearchDB(all_, text.c_str(), isRanked);
    std::vector<int> scores(static_cast<std::size_t>(std::max(count, 0)));
    EXPECT_EQ(sBarDB(all_, scores.data(), count), count) << text << messages();
    unsigned id = 0;
    for (const int score : scores) {
      const sDatabase* handle = sGetHitDocidDB(all_, &id);
      const auto database = std::ranges::find(databases_, handle, &TestDatabase::handle);
      if (handle) hits.push_back({&*database, id, score});
    }
    EXPECT_EQ(sGetHitDocidDB(all_, &id), nullptr) << text << messages();
    return hits;
  }

  void search(const TestQuery& query) {
    const bool isRanked = below(2) == 0;
    bool knowsScores = true;
    Hits expected;
    for (TestDatabase& database : databases_) knowsScores &= expect(query, isRanked, database, expected);
    std::string text = query.text;
    if (below(8) == 0) std::ranges::transform(text, text.begin(), [](char c) { return std::toupper(c); });
    Hits found = find(text, isRanked);
    if (!knowsScores) {
      for (Hits* hits : {&expected, &found}) {
        for (Hit& hit : *hits) hit.score = 0;
        const auto placeOf = [](const Hit& hit) { return std::tuple(hit.database, hit.document); };
        if (isRanked) std::ranges::sort(*hits, {}, placeOf);
      }
    } else if (isRanked) {
      std::ranges::stable_sort(expected, std::greater(), &Hit::score);
    }

    const auto one = random_.below(static_cast<std::uint32_t>(expected.size() + 1));
    const std::string places = one < expected.size() ? comparePlaces(query, expected[one]) : "";
    if (found == expected && places.empty()) return;
    if (failures_++ > 0 && shortest_ <= text.size()) return;
    shortest_ = text.size();
    report_ = text + (isRanked ? "\nranked" : "\nthe newest first") + report(expected, found) + places;
    for (std::size_t i = history_.size(); i > 0; --i) {
      const std::string name = "Q_" + std::to_string(i);
      if (std::regex_search(report_, std::regex(name + "\\b")))
        report_ += "\n" + name + ": " + history_[i - 1];
    }
  }

  // The words that made a document fit are found in its text too; what is wrong there, or nothing. An earlier
  // search and a * stand for no places there, a word that no document has is nothing special.
  std::string comparePlaces(const TestQuery& query, const Hit& hit) {
    static const std::regex noPlaces("Q_|(^|[ ({])\\*($|[ )}])");
    if (hit.database->indexSize != TestDatabase::full || std::regex_search(query.text, noPlaces)) return "";
    queries_.hasMissed = false;
    std::string expected, found;
    const model::Found fitting = query.find(*hit.database);
    for (const model::Place& place : fitting.hits.at(hit.document).places) {
      expected += " " + std::to_string(place.field) + "." + std::to_string(place.word + 1);
    }
    std::vector<sDOCHITtag> places(100);
    places.resize(static_cast<std::size_t>(std::max(
        0, sGetDocHitsDB(hit.database->handle, static_cast<int>(hit.document), places.data(), 0, 100))));
    for (const sDOCHITtag& place : places) {
      found += " " + std::to_string(place.field) + "." + std::to_string(place.position);
    }
    if (found == expected || queries_.hasMissed) return "";
    return "\nplaces in " + hit.database->name + "." + std::to_string(hit.document) +
           ", expected:" + expected + "\nfound:" + found + "\n" + hit.database->texts.at(hit.document);
  }

  // What one needs to act on a failure: both answers, and the first document that only one of them has.
  std::string report(const Hits& expected, const Hits& found) const {
    std::string text = ", DefSearchOp " + std::to_string(client_.defSearchOp) + ", queryStemming " +
                       std::to_string(client_.queryStemming);
    std::string documents;
    for (const auto& [title, hits, others] :
         {std::tuple("\nexpected:", &expected, &found), std::tuple("\nfound:", &found, &expected)}) {
      text += title;
      const Hit* extra = nullptr;
      for (const Hit& hit : *hits) {
        text += " " + hit.database->name + "." + std::to_string(hit.document) + "(" +
                std::to_string(hit.score) + ")";
        const auto isSame = [&hit](const Hit& other) {
          return other.database == hit.database && other.document == hit.document;
        };
        if (!extra && std::ranges::none_of(*others, isSame)) extra = &hit;
      }
      if (extra)
        documents +=
            title + (" only " + extra->database->name) + "\n" + extra->database->texts.at(extra->document);
    }
    return text + documents + "\n" + messages();
  }

  void searchAll(int queries) {
    sDBSTATtag status{};
    ASSERT_EQ(sOpenDB(environment_, nullptr, nullptr, 0, &status), 1) << messages();
    all_ = status.handle;
    for (int joining = RandomQueries::byAnd; joining <= RandomQueries::inParagraph; ++joining) {
      changeSettings(static_cast<RandomQueries::Joining>(joining));
      for (int round = 0; round < 2; ++round) {
        for (TestDatabase& database : databases_) changeDocuments(database);
        if (HasFatalFailure()) return;
        for (int i = 0; i < queries; ++i) search(queries_.next());
      }
    }
    EXPECT_EQ(failures_, 0) << "With --gtest_random_seed=" << seed_ << ", the shortest:\n" << report_;
  }

  const std::uint32_t seed_ = static_cast<std::uint32_t>(GTEST_FLAG_GET(random_seed));
  RandomData random_{seed_};
  RandomQueries queries_{random_};
  std::deque<TestDatabase> databases_;
  sDatabase* all_ = nullptr;  // at once
  std::vector<std::string> history_;
  int files_ = 0, failures_ = 0;
  std::size_t shortest_ = 0;  // of the queries that failed
  std::string report_;        // of that one
};

TEST_F(ModelTest, FindsWhatQueriesMean) {
  open("full", TestDatabase::full);
  open("standard", TestDatabase::standard);
  open("fields", TestDatabase::fieldOnly);
  open("stems", TestDatabase::full, true);
  searchAll(400);
}

// An index that only knows in which documents a word stands has no answer where a query names a field.
TEST_F(ModelTest, FindsDocumentsInTheSmallestIndex) {
  open("tiny", TestDatabase::tiny);
  queries_.namesFields = false;
  searchAll(100);
}

}  // namespace
