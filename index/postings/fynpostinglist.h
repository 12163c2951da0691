// FynPostingList: the stored postings of one word, read one by one or document by document.
//
// A list of several pieces reads only those in which something is looked for. Memory is taken for one piece
// at a time and for the directory of a large list.
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "index/postings/fynoccurrences.h"
#include "index/postings/fynpostingcache.h"
#include "storage/fynpagemanager.h"

// Something that gives postings in the order of lists.
class FynPostingSource {
 public:
  virtual ~FynPostingSource() = default;
  // The next posting, which stands until the next call; null at the end.
  virtual VykMsg* next(const posting*& found) = 0;
};

// The wish of the application to stop, asked for before each piece of a list. Once it is there, it
// stays.
class FynInterrupt {
 public:
  explicit FynInterrupt(int (*callback)() = nullptr) : callback_(callback) {}
  bool isAsked() { return isAsked_ = isAsked_ || (callback_ && callback_() != 0); }
  auto callback() const { return callback_; }

 private:
  int (*callback_)();
  bool isAsked_ = false;
};

class FynPostingList : public FynOccurrences, public FynPostingSource {
 public:
  // The value is copied; the pages are those of the postings.
  static VykMsg* open(std::string_view value, std::uint32_t form, FynPageManager& pages,
                      FynInterrupt* interrupt, std::unique_ptr<FynPostingList>& list);

  // Takes pages from there that others have read, and leaves its own there. The list must be of the same
  // state of the index.
  void share(FynPostingCache& cache) { cache_ = &cache; }

  // Not both ways on one list.
  VykMsg* next(const posting*& found) override;

  VykMsg* count(const FynFieldSet& fields, std::int32_t enough, std::int32_t& count) override;
  VykMsg* places(const FynFieldSet& fields, FynPlaces& places) override;
  // The last document of a piece may go on in the next one.
  std::uint64_t bits() const override {
    return number_ + 1 < located_->size() ? (*located_)[number_].bits : FynOccurrences::bits();
  }

  const FynPostingsValue& value() const { return value_; }
  // The pieces of a large list, which live as long as it does, and how much of the directory's page is used;
  // none for any other list.
  VykMsg* pieces(std::vector<FynPostingsValue>& pieces, std::uint32_t& used);

 private:
  FynPostingList(std::int32_t count, FynPageManager& pages, std::uint32_t form, FynInterrupt* interrupt)
      : FynOccurrences(count), pages_(pages), form_(form), interrupt_(interrupt) {}

  VykMsg* find(std::int32_t most) override;
  bool isInterrupted() const { return interrupt_ && interrupt_->isAsked(); }
  VykMsg* readPage(const FynPageId& page, std::uint32_t from, FynPaddedBytes& bytes);
  VykMsg* readDirectory();
  VykMsg* parsePiece(std::size_t at, FynPostingsValue& piece) const;
  // Goes on to the next piece, or to the end.
  VykMsg* takePiece();
  // Reads what stands between the first posting of a piece and the last.
  VykMsg* readPiece(const FynPostingsValue& piece, std::string_view& inner);
  // `at` is where its value stands.
  VykMsg* locate(std::size_t at, const FynPostingsValue& piece, FynPostingCache::Piece& located);
  // Calls `use` with each piece that has postings of the document at hand, and its number there.
  template <typename Use>
  VykMsg* forEachPart(Use&& use);

  FynPageManager& pages_;
  const std::uint32_t form_;
  FynInterrupt* const interrupt_;
  FynPostingCache* cache_ = nullptr;

  FynPostingsValue value_;
  FynPaddedBytes pieces_;  // the values of the pieces, one behind the other
  std::size_t piecesEnd_ = 0;
  FynPostingsValue piece_;     // the one at hand; none before the first
  std::size_t nextPiece_ = 0;  // where the next one stands
  std::int64_t counted_ = 0;   // postings in the pieces up to this one
  bool isEnd_ = false;
  FynPaddedBytes data_;  // read last

  FynPostingCache::Piece located_;  // the piece at hand, for who goes through documents
  std::size_t number_ = 0;

  // What was read last: the piece at hand, and the next one when a document goes on there. Their memory
  // serves for those that follow.
  struct Read {
    std::size_t at = 0;
    std::shared_ptr<FynPostingPiece> piece;
  } read_[2];

  posting at_;                                              // for who goes through postings
  const unsigned char *cursor_ = nullptr, *end_ = nullptr;  // of what follows in the piece
  std::int32_t left_ = 0;                                   // how many follow
};
