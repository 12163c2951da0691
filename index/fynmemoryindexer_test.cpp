/*
 * Runs the indexer against a real index in a temporary directory and compares what the index then
 * holds, read back as text. A TestIndex keeps a transaction open: each commit or abort starts the
 * next one with a new indexer. Text goes in by `feed` or `add`, reaches the index by `flush` or
 * `commit`, and `contents` returns it as a map. Most history tests change one index over several
 * transactions and expect the same map from one that got only the documents that are left.
 */
#include "index/fynmemoryindexer.h"

#include <ctime>
#include <gtest/gtest.h>
#include <map>
#include <memory>
#include <sstream>
#include <string>
#include <string_view>
#include <vector>

#include "language/components/testing/shippedlanguage.h"
#include "platform/fynhost.h"
#include "platform/testing/filesizelimit.h"
#include "platform/testing/randomdata.h"
#include "platform/testing/silence.h"
#include "platform/testing/temporarydirectory.h"

namespace {

using Document = std::map<int, std::string>;  // text by field
using Index = std::map<std::string, std::string>;

// An index in a file of its own, always in a transaction.
class TestIndex {
 public:
  explicit TestIndex(const FynMemoryIndexer::Options& options = {.memory = 1 << 20},
                     int (*interrupt)() = nullptr)
      : options_(options), interrupt_(interrupt) {
    EXPECT_EQ(files_.start(fynWrite), qoTransSuccess);
    index_ = std::make_unique<FynInvFile>("Index", files_, files_, std::uint16_t{512}, std::uint16_t{512}, 0);
    EXPECT_EQ(index_->ctError(), nullptr);
    // There is no indexer yet, so `flush` does nothing here; the call commits the new, empty index
    // and starts the first transaction.
    commit();
  }

  FynInvFile& index() { return *index_; }
  FynMemoryIndexer& indexer() { return *indexer_; }

  // Feeds a field as a view does, in pieces of that size.
  void feed(int docid, int field, std::string_view text, std::size_t pieceSize,
            int mode = FynIndexerMixin::add) {
    // Holds what the indexer left unread. It goes in front of the next piece, so that a word cut
    // in two is seen whole: if "Wha" stays unread, the next buffer begins with "Whales".
    std::string rest;
    for (std::size_t at = 0; at < text.size(); at += pieceSize) {
      FynTextBuffer piece(rest.append(text.substr(at, pieceSize)));
      ASSERT_GE(indexer_->indexText(docid, field, mode, false, piece), 0);
      rest = piece.view().substr(static_cast<std::size_t>(piece.position()));
    }
    // Made even when nothing is left, since only `whole` says that this text ends here.
    FynTextBuffer last(rest);
    ASSERT_GE(indexer_->indexText(docid, field, mode, true, last), 0);
    EXPECT_EQ(last.position(), last.length());
  }
  void feed(int docid, const Document& document, int mode) {
    for (const auto& [field, text] : document) feed(docid, field, text, 1000, mode);
  }
  void add(int docid, const Document& document) {
    // The count runs over all documents of the transaction, so the length of this one is the
    // difference: 120 before and 127 after make 7.
    const std::int32_t before = indexer_->wordsAdded();
    feed(docid, document, FynIndexerMixin::add);
    EXPECT_EQ(indexer_->recordIndexed(indexer_->wordsAdded() - before, docid), nullptr);
  }

  void flush() {
    VykMsg* const message = indexer_ ? indexer_->flush() : nullptr;
    EXPECT_EQ(message, nullptr) << VykResultMessage(message, "", ": ", "").view();
  }
  // The order goes from the inside out: the words must be in the index before it is committed, and
  // the index is committed before the files under it.
  void commit() {
    flush();
    EXPECT_EQ(index_->commit(), nullptr);
    EXPECT_EQ(files_.readyCommit(), nullptr);
    EXPECT_EQ(files_.commit(), nullptr);
    start();
  }
  void abort() {
    EXPECT_EQ(index_->abort(), nullptr);
    EXPECT_EQ(files_.abort(), nullptr);
    start();
  }

  // Each word with its postings, "document.field.segment.position".
  Index contents() {
    Index index;
    std::string_view key, value;
    for (int list = 0; list < 256; ++list) {
      EXPECT_EQ(index_->find(FynInvFile::listKey(static_cast<std::uint8_t>(list)), value), nullptr);
      if (!value.empty()) index["list " + std::to_string(list)] = postingsOf(value);
    }
    EXPECT_EQ(index_->find("", value), nullptr);
    for (index_->current(key, value); !key.empty(); index_->next(key, value)) {
      index[std::string(key)] = postingsOf(value);
    }
    return index;
  }

 private:
  void start() {
    EXPECT_EQ(files_.start(fynWrite), qoTransSuccess);
    EXPECT_EQ(index_->start(fynWrite, false), nullptr);
    indexer_ = std::make_unique<FynMemoryIndexer>(*index_, *english(), options_, &interrupt_);
    EXPECT_TRUE(indexer_->created());
  }
  static FynLanguageSystem* english() {
    static const VykPointer<FynLanguageSystem> system = makeShippedLanguage("english");
    return system.get();
  }
  // The value must have at least one posting: `substr(1)` drops the space before the first one and
  // throws on an empty text.
  std::string postingsOf(std::string_view value) {
    std::unique_ptr<FynPostingList> list;
    EXPECT_EQ(index_->postings(value, nullptr, list), nullptr);
    std::ostringstream text;
    const posting* p = nullptr;
    for (list->next(p); p; list->next(p)) {
      text << ' ' << p->doc << '.' << p->field << '.' << p->segment << '.' << p->position;
    }
    return text.str().substr(1);
  }

  const FynMemoryIndexer::Options options_;
  FynInterrupt interrupt_;
  // The order of these members matters. They are destroyed from the last to the first, so the
  // indexer goes before its index, and the directory after the files in it.
  TemporaryDirectory directory_;
  FynPageManager files_{VykString(directory_.path("db")), {{64, 1024, 65536}}, 64};
  std::unique_ptr<FynInvFile> index_;
  std::unique_ptr<FynMemoryIndexer> indexer_;
};

// Lines of the defaults file.
struct Settings : FynHost {
  Settings() { install(this); }
  ~Settings() override { install(nullptr); }
  VykString systemString(FynSystemLine line) const override {
    const auto found = lines.find(line);
    return found == lines.end() ? "" : VykString(found->second);
  }
  std::map<int, std::string> lines;
};

std::string makeText(RandomData& random) {
  std::string text;
  for (std::uint32_t n = random.below(120); n > 0; --n) {
    // The inner draw limits the outer one, so low numbers come more often than high ones, and many
    // words repeat within a text and between documents.
    const std::uint32_t word = random.below(1 + random.below(400));
    text += (word % 7 == 0 ? std::to_string(word) : "word" + std::to_string(word));
    text += random.below(10) == 0 ? "\n\n" : " ";
  }
  return text;
}

Document makeDocument(RandomData& random) {
  Document document;
  for (std::uint32_t n = random.below(4); n > 0; --n)
    document[1 + static_cast<int>(random.below(5))] = makeText(random);
  return document;
}

// Another paragraph in front of a field, or one field less.
Document edit(Document document, RandomData& random) {
  if (!document.empty() && random.below(3) == 0) document.erase(document.begin());
  if (!document.empty()) document.begin()->second.insert(0, random.below(2) == 0 ? "\n\n" : "new ");
  return document;
}

// Other words and numbers, but as many.
Document correct(Document document, RandomData& random) {
  // Digits change only to digits: word12 may become word72, but the text keeps its number of words
  // and each word its place.
  for (auto& [field, text] : document) {
    for (char& letter : text) {
      if (letter >= '0' && letter <= '9' && random.below(9) == 0)
        letter = static_cast<char>('0' + random.below(10));
    }
  }
  return document;
}

// However the text is cut into pieces. Stop words take no position; three line feeds are one break.
TEST(Indexer, FindsWordsParagraphsAndPositions) {
  for (const std::size_t pieceSize : {1, 2, 3, 5, 7, 1000}) {
    TestIndex index;
    // In field 3, whales is 0 and swim 1 in segment 1, whale is 2 in segment 2, 1851 is 3 and
    // whale 4 in segment 3. The line feed at the end and the one before "sinks" are fed apart and
    // make no break, so sinks is 5 in segment 3.
    index.feed(1, 3, "Whales swim.\n\nThe whale\n\n\nof 1851, whale\n", pieceSize);
    index.feed(1, 4, "Whale", pieceSize);
    index.feed(1, 3, "\nsinks", pieceSize);
    EXPECT_EQ(index.indexer().wordsAdded(), 7);
    ASSERT_EQ(index.indexer().recordIndexed(7, 1), nullptr);
    index.commit();
    EXPECT_EQ(index.contents(), (Index{{"list 0", "1.1.1.7"},
                                       {"0000001851", "1.3.3.3"},
                                       {"SINKS", "1.3.3.5"},
                                       {"SWIM", "1.3.1.1"},
                                       {"WHALE", "1.3.2.2 1.3.3.4 1.4.1.0"},
                                       {"WHALES", "1.3.1.0"}}))
        << pieceSize;
  }
}

// What was indexed only in part must not be written.
TEST(Indexer, WritesNothingAfterAFailure) {
  const Silence silence;
  std::string text;
  for (int n = 0; n < 5000; ++n) text += "word" + std::to_string(n) + " ";
  const auto feed = [&](TestIndex& index, int field) {
    FynTextBuffer buffer(text);
    return index.indexer().indexText(1, field, FynIndexerMixin::add, true, buffer);
  };
  TestIndex stopped({.memory = 1 << 20}, [] { return 1; });
  EXPECT_EQ(feed(stopped, 1), -1) << "the application stops it";
  EXPECT_EQ(VykResultCode(stopped.indexer().flush()), VYK_INTERRUPT);

  // The table can't hold 5000 different words in 48 KiB, so it must go to a run while the text is
  // still being fed, and there the file size limit strikes.
  TestIndex full({.memory = 48 << 10});
  {
    const FileSizeLimit limit(10000);
    EXPECT_EQ(feed(full, 1), -1) << "the disk has no room for runs";
  }
  // The limit is gone by now. The flush has to fail all the same, because of what happened during
  // the feed.
  EXPECT_NE(full.indexer().flush(), nullptr);

  // Field numbers go from 1 to 255. A refused one is no lasting failure: the same indexer takes
  // field 255 right after.
  TestIndex index;
  EXPECT_EQ(feed(index, 0), -1);
  EXPECT_EQ(feed(index, 256), -1);
  EXPECT_EQ(feed(index, 255), 5000);
}

// Documents come, change and go, in transactions that are committed or aborted; some were edited before the
// engine heard of it, and are taken out by what the index has of them. Then the index is the one that is made
// of those that are left. Memory for few words, so that there are runs; small pages; all that an index can
// tell of places.
TEST(IndexHistory, LeavesWhatAFreshIndexHas) {
  for (std::uint32_t seed = 0; seed < 24; ++seed) {
    SCOPED_TRACE(seed);
    RandomData random(seed);
    Settings settings;
    // With the index size from `seed % 4`, the 24 seeds go three times through all eight pairs of
    // size and this setting: seed 6 has `fieldOnly` and 1.
    settings.lines[numberListsLine] = std::to_string(seed / 4 % 2);
    settings.lines[arityWhileAddingLine] = std::to_string(random.below(5));
    settings.lines[arityAtEndLine] = std::to_string(random.below(5));
    settings.lines[smallPostingsLine] = std::to_string(1 + random.below(100));
    settings.lines[pagePostingsLine] = std::to_string(64 << random.below(6));
    const FynMemoryIndexer::Options options{static_cast<std::int32_t>(seed % 4), false, false,
                                            random.below(3) == 0 ? 1U << 20 : 48U << 10};
    TestIndex history(options), fresh(options);
    std::map<int, Document> documents;
    for (int transaction = 0; transaction < 6; ++transaction) {
      std::map<int, Document> changed = documents;
      for (int doc = 1 + static_cast<int>(random.below(5)); doc < 60;
           doc += 1 + static_cast<int>(random.below(9))) {
        const auto old = changed.find(doc);
        const bool isRemoved = old != changed.end() && random.below(3) == 0;
        if (old != changed.end()) {
          // Without places, a word that occurs twice in a field makes one posting, so a corrected
          // text could have another number of postings than the old one.
          const bool isCorrected = FynMemoryIndexer::knowsPlaces(options.indexSize) && random.below(3) == 0;
          if (isCorrected) {
            // This may name words that the index doesn't have for the document. If the document
            // goes for good, the flush must find the old ones unaided.
            history.feed(doc, correct(old->second, random), FynIndexerMixin::remove);
          } else if (random.below(4) > 0) {
            history.feed(doc, old->second, FynIndexerMixin::remove);
          } else {
            history.indexer().removeStored(doc);
          }
          // Nobody can tell the old words from the new ones later.
          if (isCorrected && !isRemoved) history.indexer().removeStored(doc);
          ASSERT_EQ(history.indexer().recordRemoved(doc), nullptr);
        }
        if (isRemoved) {
          changed.erase(old);
        } else {
          const bool isEdited = old != changed.end() && random.below(2) == 0;
          changed[doc] = isEdited ? edit(old->second, random) : makeDocument(random);
          history.add(doc, changed[doc]);
        }
      }
      if (random.below(4) == 0) {
        // Some aborts come after the words have gone into the index, the others while the indexer
        // still has them; both must leave `documents` as it was.
        if (random.below(2) == 0) history.flush();
        history.abort();
      } else {
        history.commit();
        documents = changed;
      }
    }
    for (const auto& [doc, document] : documents) fresh.add(doc, document);
    fresh.commit();
    ASSERT_EQ(history.contents(), fresh.contents());
    EXPECT_EQ(history.index().total(), fresh.index().total());
  }
}

// One document that was edited, in a dictionary with many other words. Where its new text has all of the old
// words, no others need to be looked at; but it may have lost some.
TEST(IndexHistory, FindsWhatASmallEditLeavesBehind) {
  RandomData random(1);
  TestIndex history;
  Document others = {{1, makeText(random) + makeText(random) + makeText(random)}};
  // Document 5 will lie between 1 and 9, so in the lists of their words the first and last
  // document can't rule it out.
  history.add(1, others);
  history.add(9, others);
  for (const char* text :
       {"first word7 last", "first word7 last more", "first last more", "word7", "", "first"}) {
    SCOPED_TRACE(text);
    // In the first round the index has no document 5, and taking it out must change nothing. In
    // the third, word7 is gone from the text and has to be found outside the new words.
    history.indexer().removeStored(5);
    ASSERT_EQ(history.indexer().recordRemoved(5), nullptr);
    history.add(5, {{1, text}});
    history.commit();
    TestIndex fresh;
    fresh.add(1, others);
    fresh.add(5, {{1, text}});
    fresh.add(9, others);
    fresh.commit();
    ASSERT_EQ(history.contents(), fresh.contents());
  }
}

// Texts that were edited to as many words before they are taken out or replaced, in a dictionary with many
// others: those are left alone as soon as all is found.
TEST(IndexHistory, FindsTheWordsThatWereCorrected) {
  // `before` is indexed and `after` is fed as its removal, so some postings are named that don't
  // exist, and others exist but aren't named. The last case stores the length 1 for two words, so
  // its length can't tell how many are missing.
  const struct {
    const char *before, *after;
    int length;  // as it is stored
  } cases[] = {
      {"white whale", "whale white", 2},
      {"word1 recieved", "word1 received", 2},
      {"word1 word2 word1", "word1 word2 word2", 3},
      {"year 1851", "year 1815", 2},
      {"zebra", "shark", 1},
      {"white whale", "squid", 1},  // in a copy of an old index
  };
  std::string words;
  for (int word = 0; word < 50'000; ++word) words += "word" + std::to_string(word) + " ";
  TestIndex history, fresh;
  const auto commit = [&history] {
    const std::clock_t begin = std::clock();
    history.commit();
    return std::clock() - begin;
  };
  for (TestIndex* index : {&history, &fresh}) index->add(1, {{1, words}});
  int doc = 2;
  for (const auto& c : cases) {
    history.feed(doc, {{1, c.before}}, FynIndexerMixin::add);
    ASSERT_EQ(history.indexer().recordIndexed(c.length, doc++), nullptr);
  }
  // These stay in both indexes. Documents 1 and 100 put the 50,000 words on both sides of the
  // corrected documents, so that no list of these words can be skipped by its range.
  for (TestIndex* index : {&history, &fresh}) {
    index->add(50, {{1, "zebra word1 word2"}});
    index->add(100, {{1, words}});
  }
  fresh.commit();
  const std::clock_t added = commit();
  std::clock_t corrected = 0;
  doc = 2;
  for (const auto& c : cases) {
    history.feed(doc, {{1, c.after}}, FynIndexerMixin::remove);
    ASSERT_EQ(history.indexer().recordRemoved(doc++), nullptr);
    const std::clock_t time = commit();
    // The last two cases are not timed: shark doesn't begin as zebra does, and a length of 1 is
    // not relied on, so the search may pass through the whole dictionary.
    if (c.length > 1) corrected += time;
  }
  EXPECT_LT(corrected, added);
  std::clock_t replaced = 0;
  // Each begins with "ze" like the word it replaces, and the search starts there. The last round
  // puts zebra back, so that the index equals `fresh` again.
  for (const std::string word : {"zerba", "zebr", "zebras", "zeb", "zebra"}) {
    history.indexer().removeStored(50);
    ASSERT_EQ(history.indexer().recordRemoved(50), nullptr);
    history.add(50, {{1, word + " word1 word2"}});
    replaced += commit();
  }
  EXPECT_LT(replaced, added);
  EXPECT_EQ(history.contents(), fresh.contents());
}

// Each word stands in two documents, with many others between them.
TEST(IndexHistory, TakesManyDocumentsOutInTime) {
  constexpr int documents = 60'000;
  TestIndex history;
  const auto commit = [&history] {
    const std::clock_t begin = std::clock();
    history.commit();
    return std::clock() - begin;
  };
  for (int doc = 1; doc <= documents; ++doc) {
    // word1 stands in documents 1 and 30001. Its list spans half of all documents but has only
    // two, so one step for each document in the span would make about 900 million steps for the
    // 30,000 words.
    history.add(doc, {{1, "word" + std::to_string(doc % (documents / 2))}});
  }
  const std::clock_t added = commit();
  for (int doc = 1; doc <= documents; ++doc) {
    history.indexer().removeStored(doc);
    ASSERT_EQ(history.indexer().recordRemoved(doc), nullptr);
  }
  EXPECT_LT(commit(), 40 * added);
  // This covers list 0 too, so the lengths must be gone as well as the words.
  EXPECT_TRUE(history.contents().empty());
}

}  // namespace
