#include "index/fynmemoryindexer.h"

#include <gtest/gtest.h>
#include <map>
#include <memory>
#include <sstream>
#include <string>
#include <string_view>
#include <vector>

#include "language/components/testing/shippedlanguage.h"
#include "platform/testing/randomdata.h"
#include "platform/testing/temporarydirectory.h"

namespace {

class Indexer : public testing::Test {
 protected:
  using Index = std::map<std::string, std::string>;

  Indexer() {
    EXPECT_EQ(files_.start(fynWrite), qoTransSuccess);
    index_ = std::make_unique<FynInvFile>("Index", files_, files_, std::uint16_t{512}, std::uint16_t{512}, 0);
    EXPECT_EQ(index_->ctError(), nullptr);
    restart();
  }
  void restart() {
    indexer_ = std::make_unique<FynMemoryIndexer>(*index_, *english_, options_, nullptr);
    EXPECT_TRUE(indexer_->created());
  }

  // Feeds a field as a view does, in pieces of that size.
  void add(int docid, int field, std::string_view text, std::size_t pieceSize,
           int mode = FynIndexerMixin::add) {
    std::string rest;
    for (std::size_t at = 0; at < text.size(); at += pieceSize) {
      FynTextBuffer piece(rest.append(text.substr(at, pieceSize)));
      ASSERT_GE(indexer_->indexText(docid, field, mode, false, piece), 0);
      rest = piece.view().substr(static_cast<std::size_t>(piece.position()));
    }
    FynTextBuffer last(rest);
    ASSERT_GE(indexer_->indexText(docid, field, mode, true, last), 0);
    EXPECT_EQ(last.position(), last.length());
  }

  // Each word with its postings, "document.field.segment.position".
  Index contents() {
    Index index;
    std::string_view key, value;
    for (int list = 0; list < 256; ++list) {
      EXPECT_EQ(index_->find(FynInvFile::listKey(static_cast<std::uint8_t>(list)), value), nullptr);
      if (!value.empty()) index["list " + std::to_string(list)] = postingsOf(value);
    }
    EXPECT_EQ(index_->seek(0, 0), nullptr);
    for (index_->current(key, value); !key.empty(); index_->next(key, value)) {
      index[std::string(key)] = postingsOf(value);
    }
    return index;
  }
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

  TemporaryDirectory directory_;
  FynPageManager files_{VykString(directory_.path("db")), {{64, 1024, 65536}}, 64};
  VykPointer<FynLanguageSystem> english_ = makeShippedLanguage("english");
  FynMemoryIndexer::Options options_{FynMemoryIndexer::full, false, false, 1 << 20};
  std::unique_ptr<FynInvFile> index_;
  std::unique_ptr<FynMemoryIndexer> indexer_;
};

// However the text is cut into pieces. Stop words take no position; three line feeds are one break.
TEST_F(Indexer, FindsWordsParagraphsAndPositions) {
  for (const std::size_t pieceSize : {1, 2, 3, 5, 7, 1000}) {
    add(1, 3, "Whales swim.\n\nThe whale\n\n\nof 1851, whale\n", pieceSize);
    add(1, 4, "Whale", pieceSize);
    add(1, 3, "\nsinks", pieceSize);
    EXPECT_EQ(indexer_->wordsAdded(), 7);
    ASSERT_EQ(indexer_->recordIndexed(7, 1), nullptr);
    ASSERT_EQ(indexer_->flush(), nullptr);
    EXPECT_EQ(contents(), (Index{{"list 0", "1.1.1.7"},
                                 {"0000001851", "1.3.3.3"},
                                 {"SINKS", "1.3.3.5"},
                                 {"SWIM", "1.3.1.1"},
                                 {"WHALE", "1.3.2.2 1.3.3.4 1.4.1.0"},
                                 {"WHALES", "1.3.1.0"}}))
        << pieceSize;
    restart();
  }
}

}  // namespace
