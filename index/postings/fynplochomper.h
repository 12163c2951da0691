// FynPloChomper: writes the postings of one word after another into their pages.
//
// A list consists of pieces. What changes in a list is merged into the pieces that it falls into; all others
// stay where they are, unread. New documents have the highest ids, so they come before the first piece: they
// go into the free room in front of its page, or else make a new piece, together with its neighbours where
// these are small. So a list that grows by a few documents at a time costs little, and its pieces stay large.
//
// A list has no more pieces than the largest page of the file can name: with the usual sizes some 600,000,
// which hold 10 GB, and no more than 2^31 - 1 postings. What would go beyond is refused.
//
// The free room in front of a page may belong to a committed state: whoever reads that state looks only
// behind it.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "index/postings/fynpostinglist.h"

class FynPloChomper {
 public:
  struct Limits {
    std::uint32_t small;   // a piece whose postings but the first and the last take no more needs no page
    std::uint32_t medium;  // and this is the most that they take in one page
  };
  // As the defaults file asks, for the pages of this file.
  static VykMsg* limitsFor(const FynPageManager& pages, Limits& limits);

  FynPloChomper(FynPageManager& pages, std::uint32_t form, const Limits& limits)
      : pages_(pages), form_(form), limits_(limits), chain_(limits.medium + 2 * qoPostingRoom) {}

  // Merges the changes into a list, given by its value (empty: a new word), and gives its new value, which is
  // empty when nothing is left. A change comes once for each place: with a score above 0 it is added, or
  // stays with the paragraph that is given; with one below 0 it is taken out.
  VykMsg* chomp(std::string_view oldValue, FynPostingSource& changes, std::string& newValue);
  // The documents that didn't have all that was taken out of them, each with how much they lacked.
  std::map<std::int32_t, std::int64_t>& lacking() { return lacking_; }

 private:
  // The pieces that there were.
  VykMsg* takeOver(std::string_view value);
  VykMsg* nextPiece();
  std::string_view oldBytes() const { return oldPieces_.view().substr(oldNext_ - old_.size, old_.size); }
  // Puts one back that nothing changes, with the new postings in front of it.
  VykMsg* keepPiece();
  // Adds all of it behind the new postings, as the bytes that it has.
  VykMsg* appendOld();
  bool fitsInPage() const;
  VykMsg* prependInPage();
  // Merges one with the changes that fall into it.
  VykMsg* mergePiece(FynPostingSource& changes, const posting*& change);
  void freePage(const FynPostingsValue& piece);

  // The piece that is being made.
  VykMsg* add(const posting& p);
  // A change at a place that the old list doesn't have.
  VykMsg* addNew(const posting& change);
  // The piece may get too long for a page by one posting, and by the one that joins it to the next piece.
  void putDelta(const posting& p);
  std::string_view chain() const { return {reinterpret_cast<const char*>(chain_.data()), chainSize_}; }
  std::size_t innerSize() const { return chainSize_ - lastSize_; }
  bool fitsWith(const FynPostingsValue& piece) const;
  VykMsg* joinPieceBefore();
  VykMsg* writePiece();

  // The new list.
  void appendPiece(const FynPostingsValue& piece);
  VykMsg* writeDirectory(std::string& value);

  FynPageManager& pages_;
  const std::uint32_t form_;
  const Limits limits_;

  FynPaddedBytes oldPieces_;  // their values, one behind the other
  std::size_t oldNext_ = 0, oldEnd_ = 0;
  FynPostingsValue old_;  // the one at hand
  bool hasOld_ = false;

  std::int32_t count_ = 0;
  posting first_, last_;
  std::vector<unsigned char> chain_;  // the postings behind the first, and room
  std::size_t chainSize_ = 0;
  std::size_t lastSize_ = 0;  // what the last of them takes of it

  std::string pieces_;  // their values
  std::size_t lastPiece_ = 0;
  std::uint32_t pieceCount_ = 0;
  std::int64_t total_ = 0;  // of the postings in them
  FynPostingsValue list_;

  std::map<std::int32_t, std::int64_t> lacking_;
};
