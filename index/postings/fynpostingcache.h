// FynPostingCache: the pieces of lists that searches read again and again. A piece that is asked for only
// once takes no memory here. They hold as long as the index stays as it is; whoever keeps a cache forgets
// them when it changes.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <unordered_map>
#include <utility>

#include "index/postings/fynpostingpiece.h"

class FynPostingCache {
 public:
  using Piece = std::shared_ptr<const FynPostingPiece>;

  // So many bytes at most, not counting what is still in use.
  explicit FynPostingCache(std::size_t limit) : limit_(limit) {}

  // Null for one that isn't there.
  Piece find(const FynPageId& page) {
    const std::uint64_t key = page.offset.magnitude();
    if (const auto found = recent_.find(key); found != recent_.end()) return found->second;
    const auto found = older_.find(key);
    if (found == older_.end() || !found->second) return nullptr;
    Piece piece = std::move(found->second);
    older_.erase(found);
    add(key, piece);
    return piece;
  }

  // For one that wasn't found.
  void keep(const FynPageId& page, const FynPostingPiece& piece) {
    const std::uint64_t key = page.offset.magnitude();
    const bool isFirst = !recent_.contains(key) && !older_.contains(key);
    add(key, isFirst ? nullptr : std::make_shared<FynPostingPiece>(piece));
  }

  // For a list to read its pieces into: with memory that has served others.
  std::shared_ptr<FynPostingPiece> room() {
    for (std::shared_ptr<FynPostingPiece>& room : rooms_) {
      if (!room) room = std::make_shared<FynPostingPiece>();
      if (room.use_count() == 1) return room;
    }
    return std::make_shared<FynPostingPiece>();
  }

  void forget() {
    recent_.clear();
    older_.clear();
    size_ = 0;
  }

 private:
  // By the offset of the page; null for one that was asked for once.
  using Pieces = std::unordered_map<std::uint64_t, Piece>;

  void add(std::uint64_t key, Piece piece) {
    // What nobody has asked for since the last time goes.
    if (size_ > limit_ / 2) {
      older_ = std::exchange(recent_, {});
      size_ = 0;
    }
    size_ += sizeof(Pieces::value_type) + (piece ? piece->memory() : 0);
    recent_[key] = std::move(piece);
  }

  const std::size_t limit_;
  std::array<std::shared_ptr<FynPostingPiece>, 8> rooms_;
  Pieces recent_, older_;
  std::size_t size_ = 0;  // of the recent ones
};
