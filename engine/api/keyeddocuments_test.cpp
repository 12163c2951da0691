// Files that are exported again and again, and loaded by the keys of their documents.
#include <algorithm>
#include <ctime>
#include <filesystem>
#include <gtest/gtest.h>
#include <map>
#include <random>
#include <set>
#include <string>
#include <vector>

#include "engine/api/testing/apitest.h"

namespace {

// Loads files by key, writes them again with documents moved, changed or left out, loads them once
// more and asks under which ids their words are found. Ids count up from 1 in the order of adding,
// so an old id for a new text shows that a document was replaced, and a higher one that it was
// added. The number of documents then tells whether one was stored twice or lost. Searches don't
// see what an open transaction has added, so they come after the commit.
class KeyedDocuments : public ApiDatabaseTest {
 protected:
  // A refused file ends the transaction here, so that the database is free for the next one, and
  // the 0 fails the assertion of the caller.
  static int load(sDatabase* database, const char* file) {
    int result = 0;
    sTRANStag* transaction = sStartTransDB(database, 1, &result);
    if (!sAddFileByKeyDB(transaction, file)) return sAbortTransDB(transaction), 0;
    return sProcessTransDB(transaction) * sCommitTransDB(transaction, nullptr);
  }
  // Takes 26 characters and those of key and text: 32 for "7" and "whale", 33 for "12" and
  // "shark". These lengths decide what stands at the place of an old document once a file is
  // written anew.
  static std::string document(const std::string& key, const std::string& text) {
    return "-NUMBER-" + key + "\n-TEXT-\n" + text + "\n-ENDDOC-\n";
  }
  // Puts a blank behind each id, so that the results of several searches can be joined, as "1 "
  // and "2 " to "1 2 ".
  static std::string find(sDatabase* database, const char* query) {
    std::string ids;
    sSearchDB(database, query, 0);
    for (unsigned docid; sGetHitDocidDB(database, &docid);) ids += std::to_string(docid) + " ";
    return ids;
  }
};

TEST_F(KeyedDocuments, KeepTheirIdsWhenTheirFileIsWrittenAnew) {
  // Tiny has a test of its own below, since ids change there when a document moves.
  for (const std::string size : {"Full", "Standard", "FieldOnly"}) {
    SCOPED_TRACE(size);
    sDatabase* sea = make(size, "text (DS)\nnumber (DSK)\nIndex_Size = " + size + "\n");
    write("one.txt", document("7", "whale") + document("12", "shark") + document("13", "squid"));
    ASSERT_EQ(load(sea, "one.txt"), 1) << messages();
    // At the places of the old documents stand others, or parts of them.
    write("one.txt", document("12", "eagle") + document("7", "finch") + document("13", "raven"));
    // By another name it must still count as the file that is read again.
    ASSERT_EQ(load(sea, "./one.txt"), 1) << messages();
    write("one.txt", document("12", "an eagle and more") + document("7", "finch") + document("13", "heron"));
    ASSERT_EQ(load(sea, "one.txt"), 1) << messages();
    // Eagle and egret are equally long, so all three stay where they were, and the file no longer
    // has the old text. Its words have to leave the index all the same.
    write("one.txt", document("12", "an egret and more") + document("7", "finch") + document("13", "heron"));
    ASSERT_EQ(load(sea, "./one.txt"), 1) << messages();
    EXPECT_EQ(sNumDLDB(sea), 3);
    for (const char* gone : {"whale", "shark", "squid", "raven", "eagle"})
      EXPECT_EQ(find(sea, gone), "") << gone;
    EXPECT_EQ(find(sea, "finch"), "1 ");
    EXPECT_EQ(find(sea, "egret"), "2 ");
    EXPECT_EQ(find(sea, "heron"), "3 ");
  }
}

TEST_F(KeyedDocuments, KeepTheirIdsInAnotherFile) {
  sDatabase* sea = make("sea", "text (DS)\nnumber (DSK)\n");
  write("one.txt", document("7", "whale") + document("7 12", "shark") + document("13", "squid"));
  ASSERT_EQ(load(sea, "one.txt"), 1) << messages();
  // The documents of 7 and 7 12 lose their text but stay in the index, with the ids 1 and 2.
  write("one.txt", document("13", "squid"));
  ASSERT_EQ(load(sea, "one.txt"), 1) << messages();
  // A search for 7 finds both of them, for 7 12 has that word too. The number of words in the
  // stored keys tells which is which.
  write("two.txt", document("7 12", "eagle") + document("7", "finch"));
  ASSERT_EQ(load(sea, "two.txt"), 1) << messages();
  EXPECT_EQ(sNumDLDB(sea), 3);
  EXPECT_EQ(find(sea, "finch") + find(sea, "eagle") + find(sea, "squid"), "1 2 3 ");
  EXPECT_EQ(find(sea, "whale or shark"), "");
}

// As an export by night leaves them.
TEST_F(KeyedDocuments, MoveBetweenFilesThatWereAllWrittenAnew) {
  for (const std::string size : {"Full", "FieldOnly"}) {
    SCOPED_TRACE(size);
    sDatabase* sea = make(size, "number (DSK)\ntext (DS)\nIndex_Size = " + size + "\n");
    write("one.txt", document("Moby", "whale") + document("Old Moby Dick", "shark"));
    write("two.txt", document("12", "squid") + document("13", "heron"));
    for (const char* file : {"one.txt", "two.txt"}) ASSERT_EQ(load(sea, file), 1) << messages();
    // At the place of one stands a key with its word, and at that of the other one the end of a line.
    write("one.txt", document("Old Moby Dick", "shark") + document("13", "robin"));
    // Key 13 is in both files now. Loading one.txt gives document 4 the text robin, and two.txt,
    // which comes second, gives it heron again.
    write("two.txt", document("12", "squids!") + document("13", "heron") + document("Moby", "finch"));
    for (const char* file : {"one.txt", "two.txt"}) ASSERT_EQ(load(sea, file), 1) << messages();
    EXPECT_EQ(sNumDLDB(sea), 4);
    EXPECT_EQ(find(sea, "finch") + find(sea, "shark") + find(sea, "squids") + find(sea, "heron"), "1 2 3 4 ");
    EXPECT_EQ(find(sea, "whale or robin"), "");
  }
}

// An application that deletes what has left the file, by the id that it knows, would take out a new document.
TEST_F(KeyedDocuments, LeaveTheIdsOfThoseThatAreGone) {
  sDatabase* sea = make("sea", "number (DSK)\ntext (DS)\n");
  write("one.txt", document("4711-B", "whale") + document("13", "shark"));
  ASSERT_EQ(load(sea, "one.txt"), 1) << messages();
  // The search for 4711 also finds the document of 4711-B, whose key has more to it. So finch gets
  // the new id 3, and whale stays under 1 although the file no longer has it.
  write("one.txt", document("13", "shark") + document("4711", "finch"));
  ASSERT_EQ(load(sea, "one.txt"), 1) << messages();
  EXPECT_EQ(find(sea, "whale") + find(sea, "shark") + find(sea, "finch"), "1 2 3 ");
}

// Night after night each key stands in one file or the other, or in none, with its old text or a new one. A
// file without any has gone. All are there from the first night on: a new one is taken for another at whose
// place it stands, if that has its words.
TEST_F(KeyedDocuments, StandOnceWhateverAnExportDoes) {
  std::vector<std::string> keys = {
      "Moby", "Moby Dick", "Old Moby Dick", "4711",           "4711-B",
      "B-12", "12",        "12 13",         "The Lighthouse", "New York, New York"};
  // A run can be repeated with the same --gtest_random_seed.
  std::mt19937 random(static_cast<unsigned>(GTEST_FLAG_GET(random_seed)));
  for (const std::string size : {"Full", "Standard", "FieldOnly"}) {
    SCOPED_TRACE(size);
    sDatabase* sea = make(size, "number (DSK)\ntext (DS)\nIndex_Size = " + size + "\n");
    std::map<std::string, std::string> texts, ids;
    // Three digits for the night and one for i make texts such as bird1003, which are equally long
    // and never come twice.
    for (int night = 100; night < 130; ++night) {
      std::string files[3];
      std::set<std::string> exported;
      std::ranges::shuffle(keys, random);
      // File 2 is none: its keys are left out that night. The first night closes it, so all ten
      // are exported. Later a 0 or 1 empties that file, and 3 closes none.
      const std::size_t gone = night == 100 ? 2 : random() % 4;
      for (std::size_t i = 0; i < keys.size(); ++i) {
        std::string& text = texts[keys[i]];
        if (text.empty() || random() % 2 == 0) text = "bird" + std::to_string(night) + std::to_string(i);
        std::size_t file = night == 100 ? i % 2 : random() % 3;
        if (file == gone) file = (file + 1) % 3;
        files[file] += document(keys[i], text);
        if (file < 2) exported.insert(keys[i]);
      }
      const char* names[] = {random() % 2 == 0 ? "one.txt" : "./one.txt", "two.txt"};
      // Both are written before either is loaded, so while the first is loaded, other documents
      // may already stand at the old places in the second.
      for (int i = 0; i < 2; ++i) {
        write(names[i], files[i]);
        if (files[i].empty()) std::filesystem::remove(directory_.path(names[i]));
      }
      for (int i = 0; i < 2; ++i) {
        if (!files[i].empty()) {
          ASSERT_EQ(load(sea, names[i]), 1) << messages();
        }
      }
      for (const std::string& key : exported) {
        const std::string found = find(sea, texts[key].c_str());
        // The first night sets the id of each key, and the later ones are compared with it. A key
        // that is stored twice with this text gives two ids and fails.
        ASSERT_EQ(found, ids.try_emplace(key, found).first->second) << key << " in night " << night;
      }
      // Ten from the first night on, for documents that are in no file at the moment remain and
      // count too.
      ASSERT_EQ(sNumDLDB(sea), std::ssize(ids)) << "in night " << night;
    }
  }
}

// Which doesn't know in what field a word stands.
TEST_F(KeyedDocuments, StandOnceInTheSmallestIndex) {
  sDatabase* sea = make("sea", "text (DS)\nnumber (DSK)\nIndex_Size = Tiny\n");
  write("one.txt", document("7", "whale") + document("12", "shark"));
  write("two.txt", document("13", "squid"));
  for (const char* file : {"one.txt", "two.txt"}) ASSERT_EQ(load(sea, file), 1) << messages();
  // The longer text moves key 12 from 32 to 44. Key 7 is still read at 0 and keeps id 1. The text
  // at 32 no longer tells 12, so that is added as 4, and document 2 is taken out.
  write("one.txt", document("7", "whales are larger") + document("12", "shark"));
  ASSERT_EQ(load(sea, "one.txt"), 1) << messages();
  EXPECT_EQ(sNumDLDB(sea), 3);
  EXPECT_EQ(find(sea, "larger"), "1 ");
  EXPECT_EQ(find(sea, "shark"), "4 ");
  // Now 12 stands at 0, where 7 was, and 7 at 33. Neither is found at its old place, so both are
  // added anew and their old documents go. With squid in the other file that leaves three.
  write("one.txt", document("12", "shark") + document("7", "whale"));
  ASSERT_EQ(load(sea, "./one.txt"), 1) << messages();
  EXPECT_EQ(sNumDLDB(sea), 3);
}

TEST_F(KeyedDocuments, MayHaveKeysInsideOthers) {
  sDatabase* sea = make("sea", "text (DS)\nnumber (DSK)\n");
  const std::string others = document("Moby", "whale") + document("Dick", "bird");
  write("one.txt", others + document("Moby Dick", "shark") + document("Old Moby Dick", "squid"));
  ASSERT_EQ(load(sea, "one.txt"), 1) << messages();
  // Moby is a word in the keys of 1, 3 and 4, but just 1 has no other word.
  ASSERT_EQ(load(sea, "one.txt"), 1) << messages();
  write("one.txt", document("Ahab", "captain") + others + document("Old Moby Dick", "heron") +
                       document("Moby Dick", "eagle"));
  ASSERT_EQ(load(sea, "one.txt"), 1) << messages();
  EXPECT_EQ(find(sea, "whale"), "1 ");
  EXPECT_EQ(find(sea, "bird"), "2 ");
  EXPECT_EQ(find(sea, "eagle"), "3 ");
  EXPECT_EQ(find(sea, "heron"), "4 ");
  EXPECT_EQ(find(sea, "captain"), "5 ");
  EXPECT_EQ(sNumDLDB(sea), 5);

  write("two.txt", document("12", "whale") + document("12 A", "bird"));
  ASSERT_EQ(load(sea, "two.txt"), 1) << messages();
  ASSERT_EQ(load(sea, "two.txt"), 1) << "which differ by a stop word" << messages();
  EXPECT_EQ(sNumDLDB(sea), 7);
  // The new first document has 26 + 2 + 18 = 46 characters. The old places, 0 and 33, both lie
  // inside it, so neither of the old keys is read there.
  write("two.txt",
        document("11", "robins on the mast") + document("12", "whale") + document("12 A", "raven"));
  ASSERT_EQ(load(sea, "two.txt"), 1) << messages();
  EXPECT_EQ(sNumDLDB(sea), 8);
  // Documents 6 and 7 are in equal doubt for both keys. 12 comes first and takes the lower id, 6.
  // That one is touched then, which leaves 7 for 12 A.
  EXPECT_EQ(find(sea, "raven"), "7 ");
}

TEST_F(KeyedDocuments, MayHaveKeysThatIndexesTakeApartOrStem) {
  for (const char* settings : {"Index_Size = FieldOnly", "Index_Size = Tiny", "STEMMING = Y"}) {
    SCOPED_TRACE(settings);
    sDatabase* sea = make(settings, std::string("text (DS)\nnumber (DSK)\n") + settings + "\n");
    // The first two keys have the same words, and an index without places doesn't know their
    // order. There the text has to tell them apart.
    const std::string others =
        document("Moby Dick", "whale") + document("Dick Moby", "shark") + document("90s", "squid");
    write("one.txt", others + document("New York, New York", "gull"));
    ASSERT_EQ(load(sea, "one.txt"), 1) << messages();
    // Heron now stands where New York, New York began. In Tiny the latter is added anew and its
    // old document taken out, otherwise it is replaced: five in either case.
    write("one.txt", others + document("12", "heron") + document("New York, New York", "gulls"));
    ASSERT_EQ(load(sea, "one.txt"), 1) << messages();
    EXPECT_EQ(sNumDLDB(sea), 5);
    EXPECT_EQ(find(sea, "90s"), "3 ");
  }
}

// A search for one of them finds the other.
TEST_F(KeyedDocuments, MayDifferInZerosOrAtTheEndOfALongWord) {
  sDatabase* sea = make("sea", "text (DS)\nnumber (DSK)\n");
  // With y or z behind it, the words differ in letter 256 alone.
  const std::string word(255, 'x');
  write("one.txt", document("7", "whale") + document("B-12", "shark") + document(word + "y", "heron"));
  write("two.txt", document("007", "squid") + document("B-012", "ray") + document(word + "z", "finch"));
  // The last pass shows that one.txt still finds its own documents when others have the same words
  // in the index.
  for (const char* file : {"one.txt", "two.txt", "one.txt"}) {
    ASSERT_EQ(load(sea, file), 1) << messages();
  }
  EXPECT_EQ(sNumDLDB(sea), 6);
  for (const char* text : {"whale", "shark", "heron", "squid", "ray", "finch"})
    EXPECT_NE(find(sea, text), "") << text;
}

TEST_F(KeyedDocuments, StandInKeysThatTheTransactionHasLoaded) {
  sDatabase* sea = make("sea", "text (DS)\nnumber (DSK)\n");
  write("one.txt", document("4711-B", "whale"));
  write("two.txt", document("4711", "shark"));
  ASSERT_EQ(load(sea, "one.txt"), 1) << messages();
  int result = 0;
  sTRANStag* transaction = sStartTransDB(sea, 1, &result);
  // Loading one.txt again touches the document of 4711-B. The search for 4711 finds it too but
  // must pass it over, so shark is added as a second document.
  for (const char* file : {"one.txt", "two.txt"}) EXPECT_EQ(sAddFileByKeyDB(transaction, file), 1);
  EXPECT_EQ(sProcessTransDB(transaction) * sCommitTransDB(transaction, nullptr), 1);
  EXPECT_EQ(messages(), "");
  EXPECT_EQ(sNumDLDB(sea), 2);
}

// No search finds them.
TEST_F(KeyedDocuments, MayHaveKeysOfStopWords) {
  for (const std::string size : {"Full", "Tiny"}) {
    SCOPED_TRACE(size);
    sDatabase* sea = make(size, "text (DS)\nnumber (DSK)\nIndex_Size = " + size + "\n");
    write("other.txt", "-TEXT-\nno key\n-ENDDOC-\n");
    add(sea, {"other.txt"});
    // Document 1 has no key, and now its text is away. To the index it looks like one whose key
    // has stop words alone, yet none of those keys may replace it.
    std::filesystem::remove(directory_.path("other.txt"));
    write("one.txt",
          document("To be or not to be", "shark") + document("Whale", "it") + document("It", "squid"));
    ASSERT_EQ(load(sea, "one.txt"), 1) << messages();
    // It replaces document 4, whose old text can still be read in one.txt, and The Who becomes 5.
    write("two.txt", document("It", "heron") + document("The Who", "finch"));
    ASSERT_EQ(load(sea, "two.txt"), 1) << messages();
    ASSERT_EQ(load(sea, "two.txt"), 1) << messages();
    EXPECT_EQ(sNumDLDB(sea), 5);
    EXPECT_EQ(find(sea, "heron"), "4 ");
    EXPECT_EQ(find(sea, "squid"), "");
    EXPECT_EQ(find(sea, "finch"), "5 ");
    if (size == "Tiny") continue;
    // At the places of the old documents stand others, or parts of them.
    write("two.txt", document("Whale", "robin") + document("The Who", "raven") + document("It", "eagle"));
    ASSERT_EQ(load(sea, "two.txt"), 1) << messages();
    EXPECT_EQ(sNumDLDB(sea), 5);
    EXPECT_EQ(find(sea, "finch") + find(sea, "heron"), "");
    // The index has no word of either key, so the test leaves open which id each one gets and
    // counts the new texts.
    EXPECT_EQ(sSearchDB(sea, "raven or eagle", 0), 2);
  }
}

// Each may be that of any document without a word in its key.
TEST_F(KeyedDocuments, MayHaveManyKeysOfStopWords) {
  sDatabase* sea = make("sea", "text (DS)\nnumber (DSK)\n");
  std::string others, many;
  for (int i = 0; i < 3'000; ++i) others += "-TEXT-\nwhale\n-ENDDOC-\n";
  write("others.txt", others);
  add(sea, {"others.txt"});
  // Seven by seven gives 49 different keys, and for each of them more than 3'000 documents have no
  // word in their key.
  for (const std::string first : {"the", "of", "and", "to", "in", "is", "it"}) {
    for (const char* second : {" the", " of", " and", " to", " in", " is", " it"})
      many += document(first + second, "ship");
  }
  write("one.txt", document("that", "ship"));
  write("many.txt", many);
  // Processor time, so that other programs don't count.
  std::clock_t times[2];
  for (int i = 0; i < 2; ++i) {
    const std::clock_t begin = std::clock();
    ASSERT_EQ(load(sea, i == 0 ? "one.txt" : "many.txt"), 1) << messages();
    times[i] = std::clock() - begin;
  }
  // Going through those documents anew for each of 49 keys would take far longer. What the search
  // for wordless keys found and what was read at each place is kept for the whole file.
  EXPECT_LT(times[1], 8 * times[0]);
  EXPECT_EQ(sNumDLDB(sea), 3'050);
}

// Whatever else there is: other letters stand at their places each time.
TEST_F(KeyedDocuments, MoveInASmallFileInTime) {
  sDatabase* sea = make("sea", "text (DS)\nnumber (DSK)\n");
  std::string text, many, few = document("Moby", "whale");
  for (int word = 0; word < 200; ++word) text += "word" + std::to_string(word) + " ";
  for (int i = 0; i < 5'000; ++i) many += document("key" + std::to_string(i), text);
  write("many.txt", many);
  write("few.txt", few);
  // EXPECT, because ASSERT returns without a value, and this lambda has to give one.
  const auto measure = [sea](const char* file) {
    const std::clock_t begin = std::clock();
    EXPECT_EQ(load(sea, file), 1) << messages();
    return std::clock() - begin;
  };
  const std::clock_t loaded = measure("many.txt");
  std::clock_t moved = measure("few.txt");
  for (int i = 0; i < 20; ++i) {
    // With new0 to new9 a document is as long as that of Moby, 26 + 4 + 5 = 35 characters. So
    // where one stood, a whole document with another key stands next time.
    few = document("new" + std::to_string(i), "squid") + few;
    write("few.txt", few);
    moved += measure(i % 2 == 0 ? "./few.txt" : "few.txt");
  }
  // Twenty-one loads of the small file together have to stay below one of the large file.
  EXPECT_LT(moved, loaded);
  EXPECT_EQ(sNumDLDB(sea), 5'021);
}

TEST_F(KeyedDocuments, JoinAContainer) {
  sDatabase* sea = make("sea", "text (DS)\nnumber (DSK)\n");
  write("all.txt", document("7", "whale") + document("12", "shark"));
  write("new.txt", document("12", "squid") + document("13", "heron"));
  // The second 14 is refused, since the same transaction has just stored the first.
  write("wrong.txt", document("14", "robin") + document("14", "raven"));
  ASSERT_EQ(load(sea, "all.txt"), 1) << messages();
  int result = 0;
  sTRANStag* transaction = sStartTransDB(sea, 1, &result);
  EXPECT_EQ(sAddFileIntoByKeyDB(transaction, "all.txt", "new.txt"), 1) << messages();
  EXPECT_EQ(sProcessTransDB(transaction), 1);
  EXPECT_EQ(sCommitTransDB(transaction, nullptr), 1);
  EXPECT_EQ(find(sea, "shark"), "");
  EXPECT_EQ(find(sea, "squid"), "2 ");
  EXPECT_EQ(find(sea, "heron"), "3 ");

  // Kept to show that the abort also takes back what was appended to the container.
  const std::string container = directory_.read("all.txt");
  transaction = sStartTransDB(sea, 1, &result);
  EXPECT_EQ(sAddFileIntoByKeyDB(transaction, "all.txt", "wrong.txt"), 0);
  EXPECT_EQ(transaction->state, 2) << "the first of the two was added";
  EXPECT_EQ(sAbortTransDB(transaction), 1);
  EXPECT_EQ(directory_.read("all.txt"), container);
}

// Where the old document stood, another one ends and the new one begins.
TEST_F(KeyedDocuments, ReplaceWhatEndedInsideAContainer) {
  sDatabase* sea = make("sea", "number (DSK)\ntext (DS)\n");
  write("one.txt", document("12", "shark") + document("7", "whale"));
  ASSERT_EQ(load(sea, "one.txt"), 1) << messages();
  // This document has 35 characters instead of 33, so the old place of key 7, at 33, lies two
  // before its end. Document 2 stays in the index although the file has lost it.
  write("one.txt", document("12", "sharks."));
  ASSERT_EQ(load(sea, "one.txt"), 1) << messages();
  write("more.txt", document("7", "finch"));
  int result = 0;
  sTRANStag* transaction = sStartTransDB(sea, 1, &result);
  ASSERT_EQ(sAddFileIntoByKeyDB(transaction, "one.txt", "more.txt"), 1) << messages();
  ASSERT_EQ(sProcessTransDB(transaction) * sCommitTransDB(transaction, nullptr), 1) << messages();
  EXPECT_EQ(sNumDLDB(sea), 2);
  EXPECT_EQ(find(sea, "finch"), "2 ");
  EXPECT_EQ(find(sea, "whale"), "");
}

TEST_F(KeyedDocuments, AreNotAddedTwice) {
  sDatabase *sea = make("sea", "text (DS)\nnumber (DSK)\n"),
            *tiny = make("tiny", "text (DS)\nnumber (DSK)\nIndex_Size = Tiny\n");
  // Each text has the number of the other document. Where the index knows fields, the search
  // leaves that out; in Tiny it finds both, and the text at their places decides.
  write("one.txt", document("7", "whale 12") + document("12", "shark 7"));
  for (sDatabase* database : {sea, tiny}) {
    EXPECT_EQ(load(database, "one.txt"), 1) << messages();
    EXPECT_EQ(load(database, "one.txt"), 1) << messages();
    EXPECT_EQ(sNumDLDB(database), 2);
  }
  // Nor when the transaction has added them, and a second one was refused in between.
  write("two.txt", document("8", "squid"));
  int result = 0;
  sTRANStag* transaction = sStartTransDB(sea, 1, &result);
  EXPECT_EQ(sAddFileByKeyDB(transaction, "two.txt"), 1) << messages();
  // A database has one open transaction at a time. The refused start must not clear the keys that
  // the open one has stored, or the next line would add 8 again.
  EXPECT_EQ(sStartTransDB(sea, 1, &result), nullptr);
  EXPECT_EQ(sAddFileByKeyDB(transaction, "two.txt"), 0);
  EXPECT_EQ(sAbortTransDB(transaction), 1);
}

}  // namespace
