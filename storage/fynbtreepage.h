// FynBTreePage: pairs of a key and a value in key order, in one block of memory that is their stored
// form.
//
//   0 ................. data end     key bytes, value bytes, key bytes, ... in the order of writing
//   data end .......... S - 4 - 4n   free
//   S - 4 - 4n ........ S - 4        n slots of {u8 key length, u8 value length, u16 offset of the key};
//                                    the first key's slot comes last
//   S - 4                            u16 n, u16 0
//
// All numbers are big-endian. Keys and values have 0 to 255 bytes; keys are unique and ordered by their
// unsigned bytes, a prefix before what it begins. Nothing is allocated per pair, and only slots move when
// one is inserted.
//
// The page does no input or output: its owner writes `image` to a file, or fills `room` from one and
// calls `restore`.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "platform/vykerror.h"

// What the pages of one level of a B-tree amount to.
struct FynBTreeSpace {
  std::uint32_t pageBytes = 0;
  std::uint32_t freeBytes = 0;
  std::uint32_t keys = 0;
  std::uint32_t valueBytes = 0;
  std::uint32_t keyBytes = 0;
};

class FynBTreePage {
 public:
  static constexpr std::size_t maxLength = 255;  // of a key, and of a value
  static constexpr std::uint32_t maxSize = 65535;
  // Whether an empty page of `size` bytes takes a pair of these lengths.
  static bool takes(std::uint32_t size, std::size_t key, std::size_t value) {
    return key <= maxLength && value <= maxLength && trailer + slotSize + key + value <= size;
  }

  // An empty page of `size` bytes, at most `maxSize`; 0 makes one without memory.
  explicit FynBTreePage(std::uint32_t size = 0) { reset(size); }
  // The pages change their contents with each other.
  FynBTreePage(FynBTreePage&& other) noexcept { swap(other); }
  FynBTreePage& operator=(FynBTreePage&& other) noexcept {
    swap(other);
    return *this;
  }
  void swap(FynBTreePage& other) noexcept;

  void reset(std::uint32_t size);
  // Moves the pairs into an image of another size; false, with the page unchanged, when they don't fit.
  bool resize(std::uint32_t size);

  std::span<const unsigned char> image() const { return {image_.get(), size_}; }
  // Room for an image of `size` bytes to be read in, which `restore` then takes over. False, with the
  // page empty, when it is damaged.
  unsigned char* room(std::uint32_t size);
  [[nodiscard]] bool restore();

  std::uint32_t size() const { return size_; }
  std::uint32_t count() const { return count_; }
  // False only for a damaged image: a search may then miss keys.
  bool isSorted() const { return isSorted_; }
  std::uint32_t freeSpace() const { return size_ ? size_ - trailer - slotSize * count_ - dataEnd_ : 0; }

  // Whether the page was changed since its owner last cleared the mark.
  bool dirty() const { return dirty_; }
  void dirty(bool value) { dirty_ = value; }

  // Views into the image, which hold until the page changes; empty at and past the end.
  std::string_view key(std::uint32_t i) const {
    const Slot slot = slotAt(i);
    return {text() + slot.offset, slot.keyLength};
  }
  std::string_view value(std::uint32_t i) const {
    const Slot slot = slotAt(i);
    return {text() + slot.offset + slot.keyLength, slot.valueLength};
  }
  std::string_view lastKey() const { return key(count_ - 1); }

  // Whether the key is there; `i` is its position, or the one where it would be inserted. A key beyond
  // the last one costs one comparison.
  bool search(std::string_view key, std::uint32_t& i) const;

  // These three answer false, with the page unchanged, when a pair is too long or has no room. The caller
  // has the position from `search`, and a replaced key keeps its place in the order. The arguments may be
  // views into this page.
  bool insert(std::uint32_t i, std::string_view key, std::string_view value);
  bool hasRoom(std::string_view key, std::string_view value) const {
    return takes(size_, key.size(), value.size()) && slotSize + key.size() + value.size() <= freeSpace();
  }
  bool replace(std::uint32_t i, std::string_view key, std::string_view value);
  // Sets the value of a key, whether it is there or not.
  bool update(std::string_view key, std::string_view value);
  void remove(std::uint32_t i);

  // This page's pairs and a new one for position `i`, which have no room together, on two pages of the
  // same size: half of the old pairs on each, or where sizes differ much, what comes nearest to equal
  // bytes. A long pair that fits neither with those before it nor with those behind gets a third page
  // between them. None when the pair is too long for any page.
  std::vector<FynBTreePage> split(std::uint32_t i, std::string_view key, std::string_view value) const;

  void spaceStats(FynBTreeSpace& space) const;
  // Reports every pair of neighbours out of order; keys are shown as text or by their first four bytes.
  VykMsg* verify(bool keysAsText) const;
  void dump(bool keysAsText) const;
  VykString keyText(std::uint32_t i, bool asText) const;

 private:
  static constexpr std::uint32_t trailer = 4;
  static constexpr std::uint32_t slotSize = 4;

  struct Slot {
    std::uint8_t keyLength = 0;
    std::uint8_t valueLength = 0;
    std::uint16_t offset = 0;

    std::uint32_t length() const { return std::uint32_t{keyLength} + valueLength; }
    std::uint32_t end() const { return offset + length(); }
  };

  const char* text() const { return reinterpret_cast<const char*>(image_.get()); }
  unsigned char* slotBytes(std::uint32_t i) const {
    return image_.get() + size_ - trailer - slotSize * (i + 1);
  }
  Slot slotAt(std::uint32_t i) const {
    if (i >= count_) return {};
    const unsigned char* bytes = slotBytes(i);
    return {bytes[0], bytes[1], static_cast<std::uint16_t>(bytes[2] << 8 | bytes[3])};
  }
  void setSlot(std::uint32_t i, Slot slot);
  void setCount(std::uint32_t count);
  // Writes a pair at the end of the data and lets slot `i` name it.
  void write(std::uint32_t i, std::string_view key, std::string_view value);
  // Takes the pair of slot `i` out of the data and closes the gap; the slot itself stays.
  void cut(std::uint32_t i);
  bool coversData();

  std::unique_ptr<unsigned char[]> image_;
  std::uint32_t size_ = 0;
  std::uint32_t count_ = 0;
  std::uint32_t dataEnd_ = 0;
  bool dirty_ = false;
  bool isSorted_ = true;
};
