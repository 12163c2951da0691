// FynPostingList: the stored postings of one word, read one by one or document by document.
//
// A list of several pieces reads only those in which something is looked for. Going through documents costs a
// few nanoseconds a posting: what stands in a document is stepped over, and decoded only when somebody asks
// for places. Memory is taken for one piece at a time and for the directory of a large list.
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "index/postings/fynoccurrences.h"
#include "index/postings/fynpostingsvalue.h"
#include "storage/fynpagemanager.h"

// Something that gives postings in the order of lists.
class FynPostingSource {
 public:
  virtual ~FynPostingSource() = default;
  // The next posting, which stands until the next call; null at the end.
  virtual VykMsg* next(const posting*& found) = 0;
};

// The wish of the application to stop, asked for before each reading from the disk. Once it is there, it
// stays.
class FynInterrupt {
 public:
  explicit FynInterrupt(int (*callback)() = nullptr) : callback_(callback) {}
  bool isAsked() { return isAsked_ = isAsked_ || (callback_ && callback_() != 0); }

 private:
  int (*callback_)();
  bool isAsked_ = false;
};

class FynPostingList : public FynOccurrences, public FynPostingSource {
 public:
  // The value is copied; the pages are those of the postings.
  static VykMsg* open(std::string_view value, std::uint32_t form, FynPageManager& pages,
                      FynInterrupt* interrupt, std::unique_ptr<FynPostingList>& list);

  // Not both ways on one list.
  VykMsg* next(const posting*& found) override;

  VykMsg* count(const FynFieldSet& fields, std::int32_t enough, std::int32_t& count) override;
  VykMsg* places(const FynFieldSet& fields, FynPlaces& places) override;

  const FynPostingsValue& value() const { return value_; }
  // The pieces of a large list, which live as long as it does, and how much of the directory's page is used;
  // none for any other list.
  VykMsg* pieces(std::vector<FynPostingsValue>& pieces, std::uint32_t& used);

 private:
  // A posting and what follows it.
  struct Place {
    posting at;
    std::size_t piece = 0;    // where the value of its piece stands in `pieces_`
    std::size_t behind = 0;   // where the next posting stands in the data of the piece
    std::int32_t left = 0;    // how many follow in the piece; the last of them stands in the value
    std::int64_t before = 0;  // how many stand in the pieces before
    bool isEnd = false;       // behind the last posting of the list
  };

  FynPostingList(std::int32_t count, FynPageManager& pages, std::uint32_t form, FynInterrupt* interrupt)
      : FynOccurrences(count), pages_(pages), form_(form), interrupt_(interrupt) {}

  VykMsg* find(std::int32_t most) override;
  VykMsg* start();
  VykMsg* readPage(const FynPageId& page, std::uint32_t from, FynPaddedBytes& bytes);
  // Makes the piece that begins there the one at hand.
  VykMsg* takePiece(std::size_t begin);
  VykMsg* loadPiece();
  VykMsg* enterNextPiece(Place& place);
  VykMsg* advance(Place& place);
  // Goes from the first posting of a document to that of the next one, and calls `found` with field, position
  // and segment of those in the fields.
  template <typename Found>
  VykMsg* passDocument(Place& place, const FynFieldSet& fields, Found&& found);

  FynPageManager& pages_;
  const std::uint32_t form_;
  FynInterrupt* const interrupt_;

  FynPostingsValue value_;
  FynPaddedBytes pieces_;  // the values of the pieces, one behind the other
  std::size_t piecesBegin_ = 0, piecesEnd_ = 0;

  FynPostingsValue piece_;  // the one at hand
  std::size_t pieceAt_ = 0;
  FynPaddedBytes data_;  // its postings between the first and the last
  bool isLoaded_ = false;

  bool isStarted_ = false;
  Place place_;  // the posting that was handed out last, or the first of the document at hand
  Place next_;   // the first behind that document, once it is known
  bool knowsNext_ = false;
};
