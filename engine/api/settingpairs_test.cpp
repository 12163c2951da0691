// One script of the API over databases of all kinds: each must answer as a plain one does.
//
// Any two settings meet in one of them. `--gtest_random_seed=7` tries other databases and letters than usual.
#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <gtest/gtest.h>
#include <map>
#include <numeric>
#include <random>
#include <regex>
#include <set>
#include <sstream>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/api/testing/apitest.h"

namespace {

using Settings = std::vector<std::string>;

// What one can choose, the plain one first. What has a "=" is a line of the definition file.
const std::vector<Settings> choices = {
    {"language = english", "language = french", "language = german", "language = italian",
     "language = spanish"},
    {"marked texts", "plain texts", "one file", "own format"},
    {"Index_Size = FULL", "Index_Size = STANDARD", "Index_Size = FIELDONLY", "Index_Size = TINY"},
    {"no copy", "copy", "copy for an archive", "copy to change"},
    {"one partition", "partition = NAME.dic DIC\npartition = NAME.loc STORAGE_KEYS",
     "partition = NAME.all DIC STORAGE_KEYS"},
    {"INDEX_BLOCK_SIZE = 4096", "INDEX_BLOCK_SIZE = 600", "INDEX_BLOCK_SIZE = 65535"},
    {"STEMMING = N", "STEMMING = Y"},
    {"HIDE_FIELDS = N", "HIDE_FIELDS = Y"},
    {"no key", "key"},
    {"no password", "password"},
    {"page sets", "no page sets"}};

// Settings for as few databases as it finds, in which any two meet.
std::vector<Settings> allPairs(std::mt19937& random) {
  // Pairs go in both ways round, so a lookup needn't care about the order. They are told apart by
  // their text alone, so no two choices may share a value.
  std::set<std::pair<std::string, std::string>> missing;
  for (const Settings& some : choices) {
    for (const std::string& one : some) {
      for (const Settings& others : choices) {
        // Two values of one choice can't be in the same database, so a value is paired with itself
        // there. That also makes sure that it is used at least once.
        for (const std::string& other : others) missing.emplace(one, &some == &others ? one : other);
      }
    }
  }
  std::vector<Settings> all;
  std::vector<std::size_t> order(choices.size());
  std::iota(order.begin(), order.end(), 0);
  while (!missing.empty()) {
    // Building each database around a pair that is still missing removes at least that pair, so
    // the loop comes to an end.
    const auto pair = *missing.begin();
    // Begins with empty strings, which are in no pair and so count for nothing until a choice is
    // made.
    Settings& settings = all.emplace_back(choices.size());
    // A choice that comes early has few others to go by, so the order changes from database to
    // database.
    std::ranges::shuffle(order, random);
    for (const std::size_t i : order) {
      // How many of those that are chosen it meets for the first time.
      const auto gain = [&](const std::string& value) {
        // With 11 choices at most 10 others are chosen already, so 11 beats whatever the count
        // below can give, and both values of the pair get in.
        if (value == pair.first || value == pair.second) return std::ssize(choices);
        return std::ranges::count_if(settings, [&](const std::string& other) {
          return missing.contains({value, other});
        });
      };
      // Of equally good values max_element takes the first, so a tie goes to the one that is
      // listed earlier.
      settings[i] = *std::ranges::max_element(choices[i], {}, gain);
    }
    for (const std::string& one : settings) {
      for (const std::string& other : settings) missing.erase({one, other});
    }
  }
  return all;
}

// What a question needs of an index, and which settings leave it out.
enum Needs { nothing = 0, fields = 1, places = 2, paragraphs = 4, words = 8 };

// The strings must be the same as in the choices. Index_Size = TINY gives 4 + 2 + 1 = 7, and with
// STEMMING = Y it is 15, which leaves only the queries that need nothing.
const std::pair<const char*, int> lacks[] = {{"Index_Size = STANDARD", paragraphs},
                                             {"Index_Size = FIELDONLY", paragraphs | places},
                                             {"Index_Size = TINY", paragraphs | places | fields},
                                             {"STEMMING = Y", words}};

// One missing need is enough to leave a group out: places and words are 2 + 8 = 10, and stemming
// alone, with its 8, rules them out. Letters beyond ASCII are in Latin-1, like the databases.
const std::pair<int, std::vector<const char*>> queries[] = {
    {nothing, {"whale", "white whale", "whales or ships", "whale not white", "not whale", "*", "t\xfcr"}},
    {nothing, {"baleine", "00042", "the", "der", "sea#", "Q_2 ship"}},
    {words, {"~whale", "harp*", "sh?ip", "whale%"}},
    {places, {"white adj whale", "white-whale", "whale w/4 ship", "ship near/3 whale"}},
    {places | words, {"\"white whale\"", "sea! whale"}},
    {paragraphs, {"whale same ship", "whale notsame ship"}},
    {fields, {"ahab @author", "ahab @text", "year = 1851", "1840 <= year < 1850 whale", "42 @number"}},
    {fields | words, {"author >= p"}}};

// What stands in its fields.
using Letter = std::array<std::string, 4>;
using Letters = std::map<int, Letter>;

sSTORAGEKEYtag keysOf(int id) {
  // The 7 is the length of "letters", by which canInstantiate below knows its own records.
  sSTORAGEKEYtag keys{"letters", "", "", "", 7, 0, 0, 0};
  // snprintf returns the length without the closing null: letter 12 gives "12" and 2.
  keys.cntnrLength = std::snprintf(keys.cntnr, sizeof keys.cntnr, "%d", id);
  return keys;
}

// A format of the application's own: the letters stand in no file.
constexpr FynHandlerRecordCallbacks ownFormat = {
    [](void* letters, sSTORAGEKEYtag* keys) -> void* {
      // Hands out the address of the map's entry, number and texts together. The entries of a
      // std::map stay where they are until they are erased. The letter must exist, since find()
      // isn't checked.
      return &*static_cast<Letters*>(letters)->find(std::atoi(keys->cntnr));
    },
    [](void* letter, sSTORAGEKEYtag* keys) {
      *keys = keysOf(static_cast<Letters::value_type*>(letter)->first);
      return 1;
    },
    nullptr,
    [](void* letter, char* data, int capacity, int* field, unsigned*) {
      const Letter& texts = static_cast<Letters::value_type*>(letter)->second;
      // The caller's field number says which of the four texts is next, and is moved on below.
      // Once it is 4 the answer is 0, the end of the letter.
      const auto next = static_cast<std::size_t>(*field);
      if (next == texts.size()) return 0;
      ++*field;
      // A text goes out in one piece and must fit into the capacity, because the next call goes on
      // with the next field.
      return static_cast<int>(texts[next].copy(data, static_cast<std::size_t>(capacity)));
    },
    [](void*, int) { return 0; },
    [](void*, char*, int, unsigned) { return 0; },
    [](void*) { return 0; },
    nullptr};

class SettingPairs : public ApiDatabaseTest {
 protected:
  SettingPairs() {
    // The callbacks get this address as their first argument. The map is cleared and refilled
    // between databases, but remains the same object.
    FynHandlerRecordDescriptor format{&letters_, "letters", nullptr, nullptr, nullptr, nullptr, nullptr};
    // The assignment sets the size and is also the positive result.
    format.keySizes = [](void*, sDatabase*, sSTORAGEKEYtag* sizes) { return sizes->cntnrLength = 20; };
    format.canInstantiate = [](void*, sDatabase*, sSTORAGEKEYtag* keys, int) {
      // Whole division gives 0 for names shorter than 7 characters and 1 for "letters".
      return keys->classLength / 7;
    };
    check(sRegisterRecHandler(environment_, &format, &ownFormat));
    // Lies above the directories of the databases, whose definitions name it as ../synonyms.
    write("synonyms", "sea\tsea or whale\n");
  }

  // Takes any positive result as success. Messages are fetched only after a failure; run() makes
  // sure that successful calls left none.
  static void check(int result) { EXPECT_GT(result, 0) << messages(); }
  // Compares the whole text, so a misspelt setting is simply not there.
  bool is(const std::string& setting) const { return std::ranges::count(settings_, setting) > 0; }

  // Documents.

  void writeLetter(int id) {
    static const std::vector<std::string> vocabulary = {
        "whale",    "whales",      "white",  "ship",    "ships",    "sea",      "the",
        "der",      "la",          "swims",  "42",      "harpoon",  "harpoons", "baleine",
        "baleines", "balena",      "balene", "ballena", "ballenas", "Ahab",     "Haust\xfcr",
        "T\xfcr",   "white-whale", "1851",   "e-mail",  ".\n\n\n",  ".\n\n\n"};
    // A letter takes 20 random numbers whatever the settings are: one here, 18 for the words and
    // one for the author. Databases that start from the same seed therefore get the same letters,
    // without which their answers couldn't be compared.
    std::string text = "w" + std::to_string(random_() % 1000) + "x\n";
    for (int i = 0; i < 18; ++i) text += vocabulary[random_() % vocabulary.size()] + " ";
    // The order is that of the fields in the definition and of the marks in put(). The years
    // follow the numbers: letter 11 has 1851, for which one of the queries asks, and letters 1 to
    // 9 lie between 1840 and 1850.
    letters_[id] = {text + "\n", "The " + std::to_string(id) + " A\n",
                    random_() % 2 ? "Ahab\n" : "Queequeg Pip\n", std::to_string(1840 + id) + "\n"};
  }
  // Those that there are, into a file whose name comes back.
  const char* put(const char* file, int first, int last) {
    // In the order of the texts in a Letter.
    static const char* const marks[] = {"-TEXT-", "-NUMBER-", "-AUTHOR-", "-YEAR-"};
    std::string text;
    for (int id = first; id <= last; ++id) {
      if (!letters_.contains(id)) continue;
      // Plain texts have neither marks nor an end, so such a file can hold only one letter.
      for (std::size_t i = 0; i < 4; ++i) text += (is("plain texts") ? "" : marks[i]) + letters_[id][i];
      if (!is("plain texts")) text += "-ENDDOC-\n";
    }
    write(name_ + "/" + file, text);
    return file;
  }
  void add(int first, int last) {
    for (int id = first; id <= last; ++id) writeLetter(id);
    if (is("one file")) {
      // The new letters stand in a file of their own, from which they are put into "all".
      const auto addInto = is("key") ? sAddFileIntoByKeyDB : sAddIntoFileDB;
      return check(addInto(transaction_, "all", put("new", first, last)));
    }
    for (int id = first; id <= last; ++id) {
      sSTORAGEKEYtag keys = keysOf(id);
      // An own format reads from letters_ and not from this file, which is written all the same.
      const char* file = put(keys.cntnr, id, id);
      check(is("own format") ? sAddRecordDB(transaction_, &keys) : sAddFileDB(transaction_, file));
    }
  }
  void change(int first, int last) {
    for (int id = first; id <= last; ++id) writeLetter(id);
    // The smallest index can't tell the key of a letter whose file has changed.
    const bool hasKeys = is("key") && !is("Index_Size = TINY");
    // The whole collection is written again, and the keys tell which letter is which. 99 is beyond
    // the highest number of the script, and put() skips those that aren't there.
    if (is("one file") && hasKeys) return check(sAddFileByKeyDB(transaction_, put("all", 1, 99)));
    for (int id = first; id <= last; ++id) {
      sSTORAGEKEYtag keys = keysOf(id);
      const char* file = put(is("one file") ? "new" : keys.cntnr, id, id);
      // Where no key helps, the letter's number serves as the document's number. That holds
      // because the script adds the letters in rising order from 1.
      check(is("own format")                ? sUpdRecordDB(transaction_, id, &keys)
            : is("marked texts") && hasKeys ? sAddFileByKeyDB(transaction_, file)
                                            : sUpdRecordFromDB(transaction_, id, file, is("one file")));
    }
  }
  void remove(int id) {
    // Only where a letter has a file to itself can it be removed by the file's name; otherwise its
    // number is used.
    const bool hasFile = is("marked texts") || is("plain texts");
    check(hasFile ? sDelFileDB(transaction_, keysOf(id).cntnr) : sDelRecordDB(transaction_, id));
    letters_.erase(id);
  }

  // All that the database answers to what can be asked under these settings.
  std::string answers(const Settings& asked) {
    // These are the settings of the database that is compared, while is() looks at those of the
    // present one. A plain database must leave out what the other can't answer, and change its
    // output to look like the other's.
    const auto asks = [&](const char* setting) { return std::ranges::count(asked, setting) > 0; };
    int lack = nothing;
    for (const auto& [setting, needs] : lacks) lack |= asks(setting) ? needs : nothing;
    start(0);
    // An index of stems finds what a plain one finds with them.
    check(sSetOptDB(database_, asks("STEMMING = Y") ? "AUTOSTEM:1" : "AUTOSTEM:0"));
    std::ostringstream out;

    sDICTtag word{};
    sSeekDictDB(database_, QOSEEK_SET, 0);
    // Stems are other words than those of a plain index, so with stemming the dictionary isn't
    // listed at all.
    while (!(lack & words) && sGetDictDB(database_, &word)) {
      // Without places the counts may differ, so both sides print 0.
      out << word.word << ' ' << (lack & places ? 0 : word.count) << '\n';
    }

    // The numbers of hits and the highlighted words below belong to this search, and so does the
    // sorting by author.
    sSearchDB(database_, "whale", 0);
    sSeekDLDB(database_, QOSEEK_SET, 0);
    char line[256];
    // Reading a number moves on in the list, so the loop has no step of its own.
    for (int id = 0; sGetDLDB(database_, &id);) {
      out << id << ", " << sNumDocHitsDB(database_, id) << " whales, ";
      check(sSeekToDocHdrDB(database_, id));
      while (sGetDocHdrLineDB(database_, 0, line, sizeof line) >= 0) out << line;
      check(sSeekToDocDB(database_, id, nullptr));
      for (int field = 0; (field = sGetDocLineDB(database_, 0, line, sizeof line)) >= 0;) {
        int start = 0, end = 0;
        if (sHighLightDB(database_, line, &start, &end))
          out << std::string(line + start, line + end) << " in ";
        // An own format shows no names of fields, and HIDE_FIELDS blanks in their place.
        const std::string_view text = line;
        // The length of a mark at the start of the line: in "-TEXT-whale" the second hyphen is at
        // 5, which makes 6. Without a second one, npos + 1 wraps round to 0.
        const std::size_t name = text[0] == '-' ? text.find('-', 1) + 1 : 0;
        // Changes the line itself, which text only views, so the blanks appear in what is printed
        // below.
        if (asks("HIDE_FIELDS = Y")) std::fill_n(line, name, ' ');
        out << field << text.substr(asks("own format") ? name : 0);
      }
      out << '\n';
    }

    const int falling = 1;
    const auto tellHits = [&](int count) {
      out << count;
      // Goes on from the current hit to the last, so it needs a list that nobody has read from
      // yet.
      for (unsigned id = 0; sGetHitDocidDB(database_, &id);) out << ' ' << id;
      out << '\n';
    };
    out << "whale, by author: ";
    tellHits(sSortHitsByFieldsDB(database_, "author", &falling, 1));
    sClearHistory(environment_);
    for (const auto& [needs, texts] : queries) {
      // An empty list stands in for the queries that this index can't answer.
      for (const char* query : needs& lack ? std::vector<const char*>() : texts) {
        out << query << ": ";
        tellHits(sSearchDB(database_, query, 0));
        // How often a word stands in a letter decides about its place.
        int score = 0;
        if (lack & places || sSearchDB(database_, query, 1) < 1) continue;
        // Gets the score of the first hit and puts the position back, so that tellHits() still
        // begins with that hit. The score is printed where the count stood before.
        sBarDB(database_, &score, 1);
        out << query << ", ranked from ";
        tellHits(score);
      }
    }
    check(sCommitTransDB(transaction_, nullptr));
    return out.str();
  }

  // The script.

  void start(int mode) {
    int result = 0;
    transaction_ = sStartTransDB(database_, mode, &result);
    check(result);
  }
  void make() {
    std::filesystem::create_directory(directory_.path(name_));
    // An empty file for the letters to be put into when all share one.
    write(name_ + "/all", "");
    if (is("password")) write(name_ + "/sea.aut", "boss DATABASE ALL FULL\n");
    std::string definition =
        "text (DS)\nauthor (DST)\nyear (D)\nCharset = latin1\nthesaurus = sea ../synonyms\n";
    // "text (DS)" and its line break are 10 characters, so the number becomes the second field, as
    // in a Letter. With a key its type has a K more.
    definition.insert(10, is("key") ? "number (DSK)\n" : "number (DS)\n");
    for (const std::string& setting : settings_) {
      // The others are no lines of a definition; they steer this test.
      if (setting.find('=') != setting.npos) definition += setting + "\n";
    }
    // The copy lies in the same directory, so its partitions need other names: NAME.dic becomes
    // sea.dic and copy.dic.
    for (const std::string file : {"sea", "copy"}) {
      write(name_ + "/" + file + ".def", std::regex_replace(definition, std::regex("NAME"), file));
    }
    sDBSTATtag status{};
    // string::copy writes no closing null. The cleared status has it, as long as the last byte is
    // left alone.
    name_.copy(status.name, sizeof status.name - 1);
    directory_.path(name_ + "/sea").copy(status.path, sizeof status.path - 1);
    status.noPageSets = is("no page sets");
    check(sCreateDB(environment_, is("password") ? "boss" : nullptr, &status));
    database_ = status.handle;
  }
  // Goes on with a copy, or opens the database again.
  void reopen() {
    // Only the name for opening changes, to "3 copy" for instance. name_ still names the directory
    // where the letters are written.
    std::string name = name_;
    if (is("no copy")) {
      check(sCloseDB(database_));
    } else {
      name += " copy";
      const std::string path = directory_.path(name_ + "/copy");
      start(0);
      check((is("copy")             ? sCopyIndexDB
             : is("copy to change") ? sUnArchiveCopyIndexDB
                                    : sArchiveCopyIndexDB)(transaction_, path.c_str()));
      check(sCommitTransDB(transaction_, nullptr));
      // With the first index gone, all later answers must come from the copy.
      check(sDelIndexDB(environment_, name_.c_str()));
      check(sAddDBL(environment_, name.c_str(), path.c_str(), nullptr));
      messages();  // that it was copied
    }
    sDBSTATtag status{};
    check(sOpenDB(environment_, name.c_str(), is("password") ? "boss" : nullptr, 1, &status));
    database_ = status.handle;
  }

  // What a database with these settings answers for each of those.
  std::vector<std::string> run(const Settings& settings, const std::vector<Settings>& asked) {
    settings_ = settings;
    // A new number gives each run a directory of its own.
    name_ = std::to_string(++databases_);
    letters_.clear();
    // The same start for all runs, so that they write the same letters.
    random_.seed(seed_);
    make();
    std::vector<std::string> all(asked.size());
    // Leaves letters 1 to 12, then 1 to 14 without 5, the same again after the aborted step, and
    // at last 2 to 14 without 5.
    const std::function<void()> steps[] = {[&] { add(1, 12); }, [&] { remove(5), change(7, 9), add(13, 14); },
                                           [&] { remove(6), add(15, 16); },  // is aborted
                                           [&] { remove(1), change(2, 4); }};
    for (const auto& step : steps) {
      const Letters before = letters_;
      start(1);
      step();
      check(sProcessTransDB(transaction_));
      // The steps are told apart by their address, so the one to abort must stay third.
      if (&step == &steps[2]) {
        check(sAbortTransDB(transaction_));
        // An own format reads the letters from here, so they must be as before when the database
        // is asked again.
        letters_ = before;
        reopen();
      } else {
        check(sCommitTransDB(transaction_, nullptr));
      }
      // The answers after all four steps are joined, so a difference shows at the step where it
      // arises.
      for (std::size_t i = 0; i < all.size(); ++i) all[i] += answers(asked[i]);
    }
    EXPECT_EQ(sVerifyDB(database_, sVerifyWords | sVerifyPostings | sVerifyDocuments, nullptr, 0, 1), 0);
    check(sCloseDB(database_));
    // A warning that no result showed fails the test here.
    EXPECT_EQ(messages(), "");
    return all;
  }

  // Must be declared before random_, which is initialized from it.
  const unsigned seed_ = static_cast<unsigned>(GTEST_FLAG_GET(random_seed));
  std::mt19937 random_{seed_};
  Settings settings_;
  std::string name_;  // of the database, and of its directory
  int databases_ = 0;
  sDatabase* database_ = nullptr;
  sTRANStag* transaction_ = nullptr;
  Letters letters_;
};

TEST_F(SettingPairs, AnswerAsPlainOnes) {
  // Other languages, and texts without fields, have other answers.
  std::map<Settings, std::vector<Settings>> compared;
  for (const Settings& settings : allPairs(random_)) {
    Settings plain;
    for (const Settings& values : choices) plain.push_back(values[0]);
    // What remains different in the plain settings is the key of the map, so databases with the
    // same language and kind of text share one plain run.
    plain[0] = settings[0];
    if (settings[1] == "plain texts") plain[1] = settings[1];
    compared[plain].push_back(settings);
  }
  for (const auto& [plain, all] : compared) {
    // The plain database is built once and answers once for the settings of each of the others.
    const std::vector<std::string> expected = run(plain, all);
    for (std::size_t i = 0; i < all.size(); ++i) {
      std::string about;
      for (const std::string& setting : all[i]) about += setting + "\n";
      SCOPED_TRACE(about);
      std::istringstream found(run(all[i], {all[i]})[0]), wanted(expected[i]);
      // Stops after the first line that differs, as those after it would mostly repeat the same
      // failure.
      for (std::string answer, plainAnswer; answer == plainAnswer && std::getline(wanted, plainAnswer);) {
        std::getline(found, answer);
        EXPECT_EQ(answer, plainAnswer);
      }
    }
  }
}

}  // namespace
