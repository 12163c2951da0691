// A whole index in a storage file, with documents that come and go: crashes at any moment, full disks and
// damage.
#include <gtest/gtest.h>
#include <memory>
#include <string>

#include "index/fynmemoryindexer.h"
#include "language/components/testing/shippedlanguage.h"
#include "platform/fynhost.h"
#include "platform/testing/randomdata.h"
#include "storage/testing/btreepages.h"
#include "storage/testing/crashloop.h"

namespace {

// Lists of all kinds from few postings on.
struct SmallPieces : FynHost {
  // The settings hold as long as this object lives; the destructor takes them back for the tests
  // that follow.
  SmallPieces() { install(this); }
  ~SmallPieces() override { install(nullptr); }
  VykString systemString(FynSystemLine line) const override {
    return line == numberListsLine     ? "1"
           : line == smallPostingsLine ? "8"
           : line == pagePostingsLine  ? "200"
                                       : "";
  }
};

// change() makes one committed step, read() writes what the index holds into a string, and pages()
// gathers the pages it takes up. Each of them opens the index from the file, so no index object
// lives on from one call to the next.
class IndexedDocuments : public StorageWorkload {
 public:
  VykMsg* change(FynPageManager& file, int step) override {
    // Step 0 makes the index in the file; later steps open what the earlier ones left.
    const auto index = step == 0 ? std::make_unique<FynInvFile>("Index", file, file, std::uint16_t{512},
                                                                std::uint16_t{512}, 100'000)
                                 : open(file);
    if (index->ctError()) return index->ctError();
    if (VykMsg* cause = index->start(fynWrite, false)) return cause;
    FynMemoryIndexer indexer(*index, *english_, {.memory = 1 << 20}, nullptr);
    // The step is the seed, so a step that is run again makes the same texts and the same
    // removals.
    RandomData random(static_cast<std::uint32_t>(step));
    for (int i = 0; i < 6; ++i) {
      const int added = 6 * step + i,
                removed = static_cast<int>(random.below(static_cast<std::uint32_t>(added + 1)));
      // Each document has whale at least once, and about a third of the up to 39 further words are
      // whale too. That gives one long list beside the shorter ones of w0 to w29.
      FynTextBuffer text("whale");
      for (std::uint32_t n = random.below(40); n > 0; --n) {
        text.position(text.length());
        text.put(random.below(3) == 0 ? " whale" : " w" + std::to_string(random.below(30)));
      }
      // Appending moved the position towards the end; it goes back to the front before the text is
      // indexed.
      text.position(0);
      const std::int32_t count = indexer.indexText(added, 1, FynIndexerMixin::add, true, text);
      if (VykMsg* cause = indexer.recordIndexed(count, added)) return cause;
      // Only documents of earlier steps are removed. Step 2 adds 12 to 17, so a drawn 14 is passed
      // over and a drawn 5 is removed; step 0 removes nothing. A document may be drawn again after
      // it has gone.
      if (removed >= 6 * step) continue;
      indexer.removeStored(removed);
      if (VykMsg* cause = indexer.recordRemoved(removed)) return cause;
    }
    // The indexer collects postings in memory, so they must be flushed into the index before the
    // commit.
    if (VykMsg* cause = indexer.flush()) return cause;
    return index->commit();
  }

  VykMsg* read(FynPageManager& file, std::string& content) override {
    const auto index = open(file);
    if (index->ctError()) return index->ctError();
    // The total comes first, then each key with its postings as document.position: a key k at
    // positions 1 and 4 of document 7 adds " k 7.1 7.4".
    content = std::to_string(index->total());
    return forEachValue(*index, [&](std::string_view key, std::string_view value) -> VykMsg* {
      content.append(" ").append(key);
      std::unique_ptr<FynPostingList> list;
      if (VykMsg* cause = index->postings(value, nullptr, list)) return cause;
      const posting* p = nullptr;
      VykMsg* cause = list->next(p);
      for (; !cause && p; cause = list->next(p)) {
        content += " " + std::to_string(p->doc) + "." + std::to_string(p->position);
      }
      return cause;
    });
  }

  std::vector<FynPageId> pages(FynPageManager& file) override {
    std::vector<FynPageId> pages = pagesOfBTree(file, "Index FynBTreeFile Ver 3.0");
    unsigned char state[33];
    std::uint32_t length = sizeof state;
    // The key is the name with its closing zero byte, hence 6 for five letters.
    EXPECT_EQ(file.getKey(std::string_view("Index", 6), state, length), nullptr);
    FynPackedBuffer buffer(state);
    buffer.seek(20);
    // The page id at offset 20 is read straight into a new element, which is taken away again when
    // it is null.
    qoPackGetPageId(buffer, pages.emplace_back());
    if (pages.back().isNull()) pages.pop_back();

    const auto index = open(file);
    EXPECT_EQ(forEachValue(*index,
                           [&](std::string_view, std::string_view value) -> VykMsg* {
                             const FynPaddedBytes bytes(value);
                             addPages(file, bytes.view(), pages);
                             return nullptr;
                           }),
              nullptr);
    return pages;
  }

 private:
  static std::unique_ptr<FynInvFile> open(FynPageManager& file) {
    return std::make_unique<FynInvFile>("Index", file, file, 100'000);
  }

  template <typename Visit>
  static VykMsg* forEachValue(FynInvFile& index, Visit&& visit) {
    std::string_view key, value;
    for (int list = 0; list < 256; ++list) {
      const std::string listKey = FynInvFile::listKey(static_cast<std::uint8_t>(list));
      if (VykMsg* cause = index.find(listKey, value)) return cause;
      if (value.empty()) continue;
      if (VykMsg* cause = visit(std::to_string(list), value)) return cause;
    }
    // This search is for the place, not the value: current() and next() go on from there until the
    // key is empty.
    if (VykMsg* cause = index.find("", value)) return cause;
    VykMsg* cause = index.current(key, value);
    for (; !cause && !key.empty(); cause = index.next(key, value)) {
      // The visitor gets copies, so whatever it reads from the index meanwhile can't change the
      // key and value it works on.
      if ((cause = visit(std::string(key), std::string(value)))) break;
    }
    return cause;
  }

  // The page of a value, and those of its pieces.
  static void addPages(FynPageManager& file, std::string_view bytes, std::vector<FynPageId>& pages) {
    FynPostingsValue value;
    // A failed ASSERT_ returns from the function, which is why this one has no result and fills a
    // list of the caller's.
    ASSERT_EQ(value.parse(bytes, 0), nullptr);
    // A small value has its postings in itself and names no page.
    if (value.kind == FynPostingsValue::small) return;
    pages.push_back(value.page);
    if (value.kind == FynPostingsValue::medium) return;
    // For the remaining kind the page is a directory: two varints, the second being the number of
    // pieces, then the pieces one behind the other in the same form as values.
    FynPaddedBytes directory;
    directory.resize(value.page.size);
    ASSERT_EQ(file.get(value.page, 0, directory.data(), value.page.size), nullptr);
    const unsigned char* cursor = directory.begin();
    std::uint64_t length = 0, count = 0;
    ASSERT_TRUE(qoVarintGet(cursor, directory.end(), length) && qoVarintGet(cursor, directory.end(), count));
    std::string_view rest = directory.view().substr(static_cast<std::size_t>(cursor - directory.begin()));
    for (; count > 0; --count) {
      FynPostingsValue piece;
      ASSERT_EQ(piece.parse(rest, 0), nullptr);
      if (piece.kind == FynPostingsValue::medium) pages.push_back(piece.page);
      // parse() found out how many bytes the piece takes; the next one starts right behind them.
      rest.remove_prefix(piece.size);
    }
  }

  // Must stand before the language system: members are made in this order and destroyed in
  // reverse, so the settings are in force for all of its life.
  SmallPieces settings_;
  VykPointer<FynLanguageSystem> english_ = makeShippedLanguage("english");
};

const FynPageManagerLayout layout = {.pageSets = {64, 256, 1024, 4096}, .alignment = 4096};

TEST(IndexedDocuments, SurviveACrashAtAnyMoment) {
  IndexedDocuments documents;
  surviveEveryCrash(documents, layout, 8);
}

TEST(IndexedDocuments, SurviveAFullDisk) {
  IndexedDocuments documents;
  surviveFullDisk(documents, layout, 4);
}

TEST(IndexedDocuments, RefuseDamagedFiles) {
  IndexedDocuments documents;
  surviveDamage(documents, layout, 400);
}

}  // namespace
