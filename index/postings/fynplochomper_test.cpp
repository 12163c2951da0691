/*
 * Tests the stored form of postings and their merging into pages, in large part against a model.
 * Random changes go both into a std::set and through chomp, whose new value replaces the old one,
 * and expect then reads the list back posting by posting and document by document. The fixture
 * runs its tests in two forms and starts writing on a temporary page file before a list is made.
 * Other tests check fixed bytes, the cache, the limits of size and count, and damaged data.
 */
#include "index/postings/fynplochomper.h"

#include <gtest/gtest.h>
#include <limits>
#include <map>
#include <set>

#include "platform/testing/randomdata.h"
#include "platform/testing/temporarydirectory.h"
#include "resources/iss.h"
#include "resources/qe2.h"

namespace {

// Gives out the changes in the order of the set, which chomp relies on, and a null pointer at the
// end. The pointers lead into its own set, so they hold as long as it lives.
class Changes : public FynPostingSource {
 public:
  explicit Changes(std::set<posting> postings) : postings_(std::move(postings)), next_(postings_.begin()) {}
  VykMsg* next(const posting*& found) override {
    found = next_ == postings_.end() ? nullptr : &*next_++;
    return nullptr;
  }

 private:
  std::set<posting> postings_;
  std::set<posting>::const_iterator next_;
};

std::string bytesOf(std::initializer_list<int> values) {
  return {values.begin(), values.end()};
}

TEST(Posting, IsStoredAsWhatChanged) {
  const posting whole{9, 1, 1, 40, 1};
  // Steps of 21 and 22 documents stand on both sides of a limit: 30 to 9 takes three bytes, 31 to
  // 9 takes four.
  const struct {
    posting from, to;
    std::string bytes;
  } cases[] = {
      {whole, {7, 1, 2, 0, 1}, bytesOf({0x22, 2, 0})},
      {whole, {7, 1, 40, 3, 2}, bytesOf({0x00, 40, 2, 2, 3})},
      {{30, 1, 1, 0, 1}, {9, 1, 1, 5, 2}, bytesOf({0x55, 2, 5})},
      {{31, 1, 1, 0, 1}, {9, 1, 1, 5, 2}, bytesOf({0x40, 22, 2, 5})},
      {whole, {8, 1, 1, 3, 1}, bytesOf({0x61, 3})},
      {whole, {9, 1, 3, 3, 5}, bytesOf({0x82, 5, 3})},
      {whole, {9, 1, 3, 3, 1}, bytesOf({0xA2, 3})},
      {whole, {9, 1, 1, 41, 4}, bytesOf({0xC3, 1})},
      {whole, {9, 1, 1, 340, 1}, bytesOf({0xE0, 0x81, 0x2C})},
  };
  for (const auto& c : cases) {
    unsigned char bytes[qoPostingMaxSize + qoPostingPadding] = {}, *end = bytes;
    qoPostingPutDelta(end, c.from, c.to);
    EXPECT_EQ(std::string(bytes, end), c.bytes);
    const unsigned char* cursor = bytes;
    posting read = c.from;
    EXPECT_TRUE(qoPostingGetDelta(cursor, read));
    EXPECT_EQ(cursor, end);
    EXPECT_EQ(read, c.to);
    EXPECT_EQ(read.segment, c.to.segment);
  }
}

TEST(PostingsValue, HasAFormForEachSizeOfList) {
  const posting first{9, 1, 1, 0, 1}, last{7, 1, 1, 4, 1};
  const FynPageId page{VykFileOffset(1024), 64};
  const posting only{5, 1, 1, 3, 1};
  const FynPostingsValue small{FynPostingsValue::small, 1, only, only, {}, 0, {}},
      medium{FynPostingsValue::medium, 4, first, last, page, 60, {}},
      large{FynPostingsValue::large, 300, first, last, page, 0, {}};
  const struct {
    const FynPostingsValue& value;
    std::uint32_t form;
    std::string bytes;
  } cases[] = {
      {small, 0, bytesOf({0, 1, 5, 1, 1, 3})},
      {small, 3, bytesOf({1, 5, 1, 1, 3})},
      {medium, 0, bytesOf({1, 4, 9, 1, 1, 0, 0x62, 4, 0x84, 0, 64, 60})},
      {medium, 3, bytesOf({4, 9, 1, 1, 0, 0x62, 4, 0x84, 0, 64, 60})},
      {large, 0, bytesOf({2, 0x81, 0x2C, 9, 1, 1, 0, 0x62, 4, 0x84, 0, 64})},
      {large, 3, bytesOf({0x81, 0x2C, 9, 1, 1, 0, 0x62, 4, 0x84, 0, 64, 0})},
  };
  // Writing must give the expected bytes, and reading them the same parts. read.size shows that
  // parse took in exactly what was written, which is how nextPiece finds the piece that follows.
  for (const auto& c : cases) {
    std::string bytes;
    c.value.appendTo(bytes, c.form);
    EXPECT_EQ(bytes, c.bytes);
    EXPECT_EQ(qoPostingsCount(bytes, c.form), c.value.count);
    FynPostingsValue read;
    ASSERT_EQ(read.parse(FynPaddedBytes(bytes).view(), c.form), nullptr);
    EXPECT_EQ(read.kind, c.value.kind);
    EXPECT_EQ(read.last, c.value.last);
    EXPECT_EQ(read.page.size, c.value.page.size);
    EXPECT_EQ(read.slack, c.value.slack);
    EXPECT_EQ(read.size, bytes.size());
  }
  const std::string damaged[] = {
      bytesOf({0, 0, 5, 1, 1, 3}),                            // no postings
      bytesOf({3, 1, 5, 1, 1, 3}),                            // of no kind
      bytesOf({0, 1, 5, 0, 1, 3}),                            // in no field
      bytesOf({1, 4, 9, 1, 1, 0, 0xE0, 0, 0x84, 0, 64, 60}),  // the last is the first
      bytesOf({1, 4, 9, 1, 1, 0, 0x62, 4, 0x84, 0, 64, 65}),  // more room than page
  };
  for (const std::string& bytes : damaged) {
    FynPostingsValue read;
    EXPECT_EQ(VykResultCode(read.parse(FynPaddedBytes(bytes).view(), 0)), QE2_BAD_DATA);
  }
}

// The parameter is the form of the values. A failed ASSERT in a helper ends just the helper, so a
// test that calls one in a loop has to ask HasFatalFailure.
class PostingLists : public testing::TestWithParam<std::uint32_t> {
 protected:
  PostingLists() { EXPECT_EQ(pages_.start(fynWrite), qoTransSuccess); }

  std::unique_ptr<FynPostingList> open(const std::string& value) {
    std::unique_ptr<FynPostingList> list;
    EXPECT_EQ(FynPostingList::open(value, GetParam(), pages_, nullptr, list), nullptr);
    return list;
  }
  void expect(const std::string& value, const std::set<posting>& model) {
    if (model.empty()) {
      EXPECT_EQ(value, "");
      return;
    }
    ASSERT_EQ(qoPostingsCount(value, GetParam()), static_cast<std::int32_t>(model.size()));
    const auto list = open(value);
    for (const posting& expected : model) {
      const posting* found = nullptr;
      ASSERT_EQ(list->next(found), nullptr);
      ASSERT_NE(found, nullptr);
      ASSERT_EQ(*found, expected);
      ASSERT_EQ(found->segment, expected.segment);
    }
    const posting* found = nullptr;
    ASSERT_EQ(list->next(found), nullptr);
    ASSERT_EQ(found, nullptr);
    expectDocuments(value, model);
  }
  // Goes through the documents, with gaps between them.
  void expectDocuments(const std::string& value, const std::set<posting>& model) {
    std::map<std::int32_t, std::vector<posting>, std::greater<>> documents;
    for (const posting& p : model) documents[p.doc].push_back(p);
    FynFieldSet fields = FynFieldSet().set();
    if (random_.below(2) == 0) fields.reset(2);
    const auto list = open(value);
    // The cache finds pieces by page, and chomp may since have put more postings into the same
    // page, so what it held is dropped.
    cache_.forget();
    if (random_.below(2) == 0) list->share(cache_);
    std::int32_t most = FynDocumentWalk::highest;
    for (;;) {
      ASSERT_EQ(list->seek(most), nullptr);
      const auto expected = documents.lower_bound(most);
      ASSERT_EQ(list->document(), expected == documents.end() ? 0 : expected->first);
      if (expected == documents.end()) return;
      FynPlaces inFields;
      for (const posting& p : expected->second) {
        if (fields[static_cast<std::size_t>(p.field)]) inFields.push_back({p.field, p.position, p.segment});
      }
      // 0 asks for nothing, 1 for the count, 2 for the places and 3 for both, so some documents
      // are passed over and others are asked twice.
      const std::uint32_t asked = random_.below(4);
      if (asked & 1) {
        std::int32_t count = 0;
        ASSERT_EQ(list->count(fields, 1000, count), nullptr);
        ASSERT_EQ(count, static_cast<std::int32_t>(inFields.size()));
      }
      if (asked & 2) {
        FynPlaces places;
        ASSERT_EQ(list->places(fields, places), nullptr);
        ASSERT_EQ(places, inFields);
      }
      // The gap is 0 to 29 documents: from document 50 the next search starts between 49 and 20.
      most = expected->first - 1 - static_cast<std::int32_t>(random_.below(random_.below(30) + 1));
    }
  }

  // A few documents with some postings each.
  std::set<posting> somePostings(std::int32_t highest, std::uint32_t documents) {
    // Positions rise within one turn, but the same document may come up twice, and then the set
    // drops places that repeat. A turn may also draw no postings, so fewer documents can come out
    // than were asked for.
    std::set<posting> postings;
    for (std::uint32_t i = 0; i < documents; ++i) {
      const auto doc = static_cast<std::int32_t>(1 + random_.below(static_cast<std::uint32_t>(highest)));
      std::int32_t position = 0;
      for (std::uint32_t n = random_.below(20); n > 0; --n) {
        position += static_cast<std::int32_t>(1 + random_.below(random_.below(10) == 0 ? 1000 : 20));
        // A position that 9 divides gets 40 on top: 90 has segment 42 and 91 has 2, so segments
        // also go back.
        const auto field = static_cast<std::int32_t>(1 + random_.below(3));
        // Mostly rising, as paragraphs do.
        postings.insert({doc, 1, field, position, 1 + position / 50 + (position % 9 == 0 ? 40 : 0)});
      }
    }
    return postings;
  }

  TemporaryDirectory directory_;
  FynPageManager pages_{VykString(directory_.path("db")), {{64, 256, 1024, 4096, 65536}}, 64};
  RandomData random_{3};
  FynPostingCache cache_{4000};  // soon full
};

TEST_P(PostingLists, EqualAModelThroughAllChanges) {
  for (int history = 0; history < 60; ++history) {
    const FynPloChomper::Limits limits{1 + random_.below(40), 60 + random_.below(400)};
    FynPloChomper chomper(pages_, GetParam(), limits);
    std::set<posting> model;
    std::string value;
    std::int32_t highest = 20;
    for (int round = 0; round < 25; ++round) {
      std::set<posting> changes;
      const bool areNew = random_.below(2) == 0;
      for (posting p : somePostings(areNew ? 10 : highest, 1 + random_.below(12))) {
        // As highest starts at 20, new documents are 21 to 30, then 31 to 40, and so they come in
        // front of the whole list.
        if (areNew) p.doc += highest;
        changes.insert(p);
      }
      if (areNew) highest += 10;
      if (random_.below(3) == 0) {
        for (posting p : model) {
          p.score = -1;
          // In rounds 9 and 19 everything goes, if this branch is taken. A place that is already
          // among the changes stays there with its score above 0, as the set holds it once.
          if (random_.below(4) == 0 || round % 10 == 9) changes.insert(p);
        }
      }
      for (const posting& p : changes) {
        if (p.score > 0) {
          // insert leaves a place alone that is there already, while the chomper takes the change;
          // both agree because somePostings derives segment from the position.
          model.insert(p);
        } else {
          model.erase(p);
        }
      }
      Changes source(changes);
      std::string newValue;
      ASSERT_EQ(chomper.chomp(value, source, newValue), nullptr);
      value = newValue;
      // A list of several pieces is named by its directory page, so its value stays short.
      ASSERT_LE(value.size(), 255U);
      expect(value, model);
      if (HasFatalFailure()) return;
    }
  }
}
// The chomper tells small pieces by their bytes in form 0, and in form 3 by having up to three
// postings.
INSTANTIATE_TEST_SUITE_P(Forms, PostingLists, testing::Values(0, 3));

// So it is where postings of an older text stayed in a document, which was edited before anybody was told.
TEST_P(PostingLists, KeepPlacesWhoseParagraphsGoBack) {
  // The high limit keeps all postings in one piece, where the segments of document 5 finally run
  // 9, 40, 2, 70, 1, so up and down.
  FynPloChomper chomper(pages_, GetParam(), {1, 4000});
  std::string value, next;
  std::set<posting> all;
  for (const std::set<posting>& postings : {std::set<posting>{{5, 1, 1, 10, 9}, {5, 1, 1, 300, 70}},
                                            std::set<posting>{{5, 1, 1, 12, 2}, {5, 1, 1, 301, 1}},
                                            std::set<posting>{{5, 1, 1, 11, 40}, {4, 1, 1, 3, 1}}}) {
    all.insert(postings.begin(), postings.end());
    Changes source(postings);
    ASSERT_EQ(chomper.chomp(value, source, next), nullptr);
    std::swap(value, next);
    expect(value, all);
  }
}

TEST(PostingCache, KeepsWhatIsUsedAgain) {
  const posting first{9, 1, 1, 0, 1}, last{7, 1, 1, 4, 1};
  FynPostingPiece piece;
  ASSERT_EQ(piece.locate({FynPostingsValue::medium, 2, first, last, {}, 0, {}}, {}), nullptr);
  const auto page = [](int n) { return FynPageId{VykFileOffset(1024 * n), 1024}; };
  FynPostingCache cache(20 * piece.memory());
  cache.keep(page(1), piece);
  EXPECT_EQ(cache.find(page(1)), nullptr) << "once is not enough";
  // There is room for about 20 pieces. Page 1 is looked up in each turn and has to outlast the
  // others, while page 900 has to be gone after 100 newer ones.
  for (int n = 1; n <= 1000; ++n) {
    cache.keep(page(n), piece);
    cache.keep(page(n), piece);
    EXPECT_NE(cache.find(page(1)), nullptr);
  }
  EXPECT_NE(cache.find(page(1000)), nullptr);
  EXPECT_EQ(cache.find(page(900)), nullptr);
  cache.forget();
  EXPECT_EQ(cache.find(page(1)), nullptr);
}

// New documents go in front, without a look at what is there.
TEST_P(PostingLists, GrowInPlace) {
  FynPloChomper chomper(pages_, GetParam(), {10, 4000});
  std::string value, next;
  std::set<posting> all;
  VykFileOffset page;
  int moves = 0;
  for (std::int32_t doc = 1; doc <= 2000; ++doc) {
    const posting p{doc, 1, 1, doc % 7, 1};
    all.insert(p);
    Changes source({p});
    ASSERT_EQ(chomper.chomp(value, source, next), nullptr);
    std::swap(value, next);
    const auto list = open(value);
    // Counts how often the value names another page than before. Fewer than 300 times in 2000
    // rounds shows that the list mostly grows without a new one.
    moves += list->value().page.offset != page;
    page = list->value().page.offset;
  }
  EXPECT_LT(moves, 300);
  expect(value, all);
}

TEST_P(PostingLists, StayAsTheyAreWhereTheyCantGrowWithoutLargerPieces) {
  FynPageManager pages(VykString(directory_.path("small")), {{64, 1024}}, 64);
  std::string value, next;
  std::set<posting> all;
  // Adds 500 newer documents in a transaction of its own. value and all change only after the
  // commit, so a failed attempt leaves them as they were and the next one uses the same numbers
  // again.
  const auto grow = [&](std::uint32_t largestPiece) {
    EXPECT_EQ(pages.start(fynWrite), qoTransSuccess);
    std::set<posting> postings;
    const auto newest = static_cast<std::int32_t>(all.size());
    for (std::int32_t i = 1; i <= 500; ++i) postings.insert({newest + i, 1, 1, 1000 * (i % 7), 1});
    Changes source(postings);
    VykMsg* message = FynPloChomper(pages, GetParam(), {10, largestPiece}).chomp(value, source, next);
    if (message) {
      EXPECT_EQ(pages.abort(), nullptr);
      return message;
    }
    EXPECT_EQ(pages.readyCommit(), nullptr);
    EXPECT_EQ(pages.commit(), nullptr);
    value = next;
    all.merge(postings);
    return message;
  };
  // The largest page has 1024 bytes. Pieces of up to 60 bytes make the directory grow until no
  // page can hold it. The same postings then succeed with 1000, as they need fewer pieces and take
  // in small ones behind them.
  VykMsg* message = nullptr;
  while (!message && all.size() < 10000) message = grow(60);
  EXPECT_EQ(VykResultCode(message), ISS_PGMNGR_NOT_IN_PAGESET);
  EXPECT_EQ(grow(1000), nullptr);

  std::unique_ptr<FynPostingList> list;
  ASSERT_EQ(FynPostingList::open(value, GetParam(), pages, nullptr, list), nullptr);
  const posting* found = nullptr;
  for (const posting& expected : all) {
    ASSERT_EQ(list->next(found), nullptr);
    ASSERT_TRUE(found && *found == expected);
  }
  ASSERT_EQ(list->next(found), nullptr);
  EXPECT_EQ(found, nullptr);
}

// Two pieces, which are not read, and a new posting.
TEST_P(PostingLists, RefuseMorePostingsThanCanBeCounted) {
  constexpr std::int32_t most = std::numeric_limits<std::int32_t>::max();
  const posting all[] = {{9, 1, 1, 0, 1}, {7, 1, 1, 4, 1}, {6, 1, 1, 0, 1}, {5, 1, 1, 4, 1}};
  FynPageId page;
  std::string pieces, value, next;
  // The counts are 1073741823 and 1073741824, together exactly the largest 32-bit number, so one
  // posting more is too many.
  for (int i = 0; i < 2; ++i) {
    ASSERT_EQ(pages_.allocate(64, page), nullptr);
    FynPostingsValue{FynPostingsValue::medium, most / 2 + i, all[2 * i], all[2 * i + 1], page, 1, {}}
        .appendTo(pieces, GetParam());
  }
  const std::string directory = bytesOf({static_cast<int>(pieces.size()), 2}) + pieces;
  ASSERT_EQ(pages_.allocate(64, page), nullptr);
  ASSERT_EQ(pages_.put(page, 0, directory.data(), static_cast<std::uint32_t>(directory.size())), nullptr);
  FynPostingsValue{FynPostingsValue::large, most, all[0], all[3], page, 0, {}}.appendTo(value, GetParam());
  Changes source({{10, 1, 1, 0, 1}});
  // A slack of 1 leaves no room in front for document 10, and 63 bytes are over the limit of 60,
  // so chomp keeps both pieces without looking into their pages, which were never filled.
  VykMsg* message = FynPloChomper(pages_, GetParam(), {1, 60}).chomp(value, source, next);
  EXPECT_EQ(VykResultCode(message), QE2_TOO_MANY_POSTINGS);
}

TEST_P(PostingLists, AnswerDamageWithAFailure) {
  FynPloChomper chomper(pages_, GetParam(), {10, 300});
  std::set<posting> postings = somePostings(300, 200);
  Changes source(postings);
  std::string value;
  ASSERT_EQ(chomper.chomp({}, source, value), nullptr);
  ASSERT_EQ(open(value)->value().kind, FynPostingsValue::large);

  // Both ways; each ends, and none gives more than there can be.
  const auto read = [&](const std::string& damaged) {
    std::unique_ptr<FynPostingList> list;
    if (FynPostingList::open(damaged, GetParam(), pages_, nullptr, list)) return false;
    std::size_t count = 0;
    const posting* found = nullptr;
    VykMsg* message = list->next(found);
    for (; !message && found; message = list->next(found)) ++count;
    EXPECT_LE(count, 20 * postings.size());

    if (FynPostingList::open(damaged, GetParam(), pages_, nullptr, list)) return false;
    FynPlaces places;
    VykMsg* failure = list->seek(FynDocumentWalk::highest);
    for (; !failure && list->document() > 0; failure = list->seek(list->document() - 1)) {
      if ((failure = list->places(FynFieldSet().set(), places))) break;
    }
    EXPECT_LE(places.size(), 20 * postings.size());
    return !message && !failure;
  };
  // A turned bit may leave a value that can still be read, so here it matters only that reading
  // ends within its bounds. Each shorter beginning, down to the empty one, has to fail.
  for (std::size_t i = 0; i < value.size(); ++i) {
    for (int bit = 0; bit < 8; ++bit) {
      std::string damaged = value;
      damaged[i] = static_cast<char>(damaged[i] ^ 1 << bit);
      read(damaged);
    }
    EXPECT_FALSE(read(value.substr(0, i)));
  }
  // The same in the directory and in the page of a piece.
  std::vector<FynPostingsValue> pieces;
  std::uint32_t used = 0;
  const auto list = open(value);
  ASSERT_EQ(list->pieces(pieces, used), nullptr);
  // The directory is damaged up to used, the piece from slack on: the free room in front of its
  // postings isn't read, so damage there would show nothing.
  const struct {
    FynPageId page;
    std::uint32_t begin, end;
  } places[] = {{list->value().page, 0, used}, {pieces[1].page, pieces[1].slack, pieces[1].page.size}};
  for (const auto& [page, begin, end] : places) {
    std::string bytes(page.size, '\0');
    ASSERT_EQ(pages_.get(page, 0, bytes.data(), page.size), nullptr);
    int failures = 0;
    for (std::size_t i = 0; i < 400; ++i) {
      std::string damaged = bytes;
      // The new byte may equal the old one or still make sense, so not each of the 400 turns has
      // to fail.
      damaged[begin + random_.below(end - begin)] = static_cast<char>(random_.below(256));
      ASSERT_EQ(pages_.put(page, 0, damaged.data(), page.size), nullptr);
      failures += !read(value);
    }
    // Puts the whole page back, so the read that follows shows that the failures came from the
    // damage alone.
    ASSERT_EQ(pages_.put(page, 0, bytes.data(), page.size), nullptr);
    EXPECT_GT(failures, 100);
    EXPECT_TRUE(read(value));
  }
}

}  // namespace
