/*
 * Stores pairs of key and value in one page image: their bytes are packed from the start up to
 * dataEnd_, slots with lengths and offset grow down towards them, and a trailer at the end holds
 * the count. Changes are made in the image itself, so it can be written to the file as it is; room
 * and then restore take one in. insert, replace and remove work at a place that search has found,
 * and keep the data without gaps but don't check the order of the keys. When a pair finds no room,
 * split spreads all of them over new pages.
 */
#include "storage/fynbtreepage.h"

#include <cstring>
#include <string>
#include <utility>

#include "resources/iss.h"

namespace {

// The order of `std::string_view::compare`, eight bytes at a time: most keys are too short for a call to
// pay.
int compare(std::string_view a, std::string_view b) {
  const std::size_t common = std::min(a.size(), b.size());
  if (common < sizeof(std::uint64_t)) return a.compare(b);
  // The last step is pulled back to end at the common length and may overlap the one before. With
  // 13 common bytes the steps start at 0 and 5; bytes 5 to 7 are read twice, but are known to be
  // equal.
  for (std::size_t i = 0;; i = std::min(i + sizeof(std::uint64_t), common - sizeof(std::uint64_t))) {
    std::uint64_t left, right;
    std::memcpy(&left, a.data() + i, sizeof left);
    std::memcpy(&right, b.data() + i, sizeof right);
    // On a little-endian machine the swap makes the first byte the most significant, so comparing
    // the numbers compares the bytes in order.
    if (left != right) return __builtin_bswap64(left) < __builtin_bswap64(right) ? -1 : 1;
    if (i + sizeof(std::uint64_t) == common) break;
  }
  return a.size() < b.size() ? -1 : a.size() > b.size();
}

}  // namespace

void FynBTreePage::swap(FynBTreePage& other) noexcept {
  std::swap(image_, other.image_);
  std::swap(size_, other.size_);
  std::swap(count_, other.count_);
  std::swap(dataEnd_, other.dataEnd_);
  std::swap(dirty_, other.dirty_);
  std::swap(isSorted_, other.isSorted_);
}

void FynBTreePage::reset(std::uint32_t size) {
  unsigned char* image = room(size);
  std::fill_n(image, size, static_cast<unsigned char>(0));
}

// A buffer of the same size is used again, with its old bytes. The caller fills it and calls
// restore; until then the page counts as empty.
unsigned char* FynBTreePage::room(std::uint32_t size) {
  if (size != size_) image_.reset(size ? new unsigned char[size] : nullptr);
  size_ = size;
  count_ = dataEnd_ = 0;
  dirty_ = false;
  isSorted_ = true;
  return image_.get();
}

bool FynBTreePage::resize(std::uint32_t size) {
  // The slots and data in use must fit. Inserting the pairs one by one then lays their data in the
  // order of the slots.
  if (size < trailer + slotSize * count_ + dataEnd_) return false;
  FynBTreePage other(size);
  for (std::uint32_t i = 0; i < count_; ++i) other.insert(i, key(i), value(i));
  *this = std::move(other);
  dirty_ = true;
  return true;
}

bool FynBTreePage::restore() {
  if (size_ < trailer) return false;
  count_ = static_cast<std::uint32_t>(image_[size_ - 4] << 8 | image_[size_ - 3]);
  dataEnd_ = 0;
  // Checked before any slot is read, so that a damaged count can't lead outside the image.
  if (slotSize * count_ <= size_ - trailer) {
    bool inOrder = true;
    for (std::uint32_t i = 0; i < count_; ++i) {
      const Slot slot = slotAt(i);
      // The quick test: pairs written in slot order begin where the one before ended. After other
      // changes the order differs, and coversData decides.
      inOrder &= slot.offset == (slot.length() ? dataEnd_ : 0);
      dataEnd_ += slot.length();
    }
    if (dataEnd_ <= size_ - trailer - slotSize * count_ && (inOrder || coversData())) {
      // Keys out of order or equal don't fail the page; they only clear the flag, so it can still
      // be dumped and verified.
      for (std::uint32_t i = 1; i < count_; ++i) isSorted_ &= compare(key(i - 1), key(i)) < 0;
      return true;
    }
  }
  count_ = dataEnd_ = 0;
  return false;
}

// Whether the pairs, whose lengths add up to the data, lie side by side: only then does moving them stay
// inside it. When no place but the two ends of the data has an odd number of pairs beginning or ending
// there, an odd number of pairs covers each byte; that is one, as more would add up to more.
bool FynBTreePage::coversData() {
  constexpr std::uint32_t bits = 64;
  std::uint64_t odd[maxSize / bits + 1];
  const std::span<std::uint64_t> used(odd, dataEnd_ / bits + 1);
  std::ranges::fill(used, 0);
  const auto flip = [&](std::uint32_t place) { odd[place / bits] ^= std::uint64_t{1} << place % bits; };
  flip(0);
  flip(dataEnd_);
  // With data of 8 bytes, pairs at 0 to 5 and 5 to 8 flip 0, 5, 5 and 8, which clears all marks.
  // Pairs at 0 to 5 and 3 to 6 leave marks at 3, 5, 6 and 8.
  for (std::uint32_t i = 0; i < count_; ++i) {
    if (slotAt(i).length() == 0) setSlot(i, {});
    const Slot slot = slotAt(i);
    if (slot.end() > dataEnd_) return false;
    flip(slot.offset);
    flip(slot.end());
  }
  return std::ranges::all_of(used, [](std::uint64_t word) { return word == 0; });
}

bool FynBTreePage::search(std::string_view key, std::uint32_t& i) const {
  // The keys must be in order. For b, d, f and the key c the loop tries places 2, 1 and 0 and ends
  // with i = 1, where c belongs; a key above all gives count_. In an empty page middle wraps round
  // but isn't used.
  std::uint32_t low = 0, high = count_;
  // The last key comes first: keys that arrive in ascending order are placed by one comparison.
  for (std::uint32_t middle = count_ - 1; low < high; middle = (low + high) / 2) {
    const int order = compare(key, this->key(middle));
    if (order == 0) {
      i = middle;
      return true;
    }
    if (order < 0) {
      high = middle;
    } else {
      low = middle + 1;
    }
  }
  i = low;
  return false;
}

void FynBTreePage::setSlot(std::uint32_t i, Slot slot) {
  unsigned char* bytes = slotBytes(i);
  bytes[0] = slot.keyLength;
  bytes[1] = slot.valueLength;
  bytes[2] = static_cast<unsigned char>(slot.offset >> 8);
  bytes[3] = static_cast<unsigned char>(slot.offset);
}

void FynBTreePage::setCount(std::uint32_t count) {
  count_ = count;
  image_[size_ - 4] = static_cast<unsigned char>(count >> 8);
  image_[size_ - 3] = static_cast<unsigned char>(count);
}

// Appends the pair's bytes and points slot i at them. The caller has checked the room and that
// both lengths fit into a byte.
void FynBTreePage::write(std::uint32_t i, std::string_view key, std::string_view value) {
  // A pair without any bytes has no place that could move.
  const std::uint32_t offset = key.empty() && value.empty() ? 0 : dataEnd_;
  setSlot(i, {static_cast<std::uint8_t>(key.size()), static_cast<std::uint8_t>(value.size()),
              static_cast<std::uint16_t>(offset)});
  std::copy(key.begin(), key.end(), image_.get() + dataEnd_);
  std::copy(value.begin(), value.end(), image_.get() + dataEnd_ + key.size());
  dataEnd_ += static_cast<std::uint32_t>(key.size() + value.size());
}

void FynBTreePage::cut(std::uint32_t i) {
  const Slot gap = slotAt(i);
  if (gap.length() != 0 && gap.end() != dataEnd_) {
    // Closes the gap: with a pair at 10 to 16 and data up to 30, bytes 16 to 29 move to 10, and
    // offsets behind the gap drop by 6. Slot i itself stays for the caller to rewrite or drop.
    std::memmove(image_.get() + gap.offset, image_.get() + gap.end(), dataEnd_ - gap.end());
    for (std::uint32_t j = 0; j < count_; ++j) {
      Slot slot = slotAt(j);
      if (slot.offset <= gap.offset) continue;
      slot.offset = static_cast<std::uint16_t>(slot.offset - gap.length());
      setSlot(j, slot);
    }
  }
  dataEnd_ -= gap.length();
}

bool FynBTreePage::insert(std::uint32_t i, std::string_view key, std::string_view value) {
  if (!hasRoom(key, value)) return false;
  // Slots lie in falling order, so the block from the last slot to slot i moves down by one slot
  // and frees place i.
  if (i < count_) std::memmove(slotBytes(count_), slotBytes(count_ - 1), slotSize * (count_ - i));
  setCount(count_ + 1);
  write(i, key, value);
  dirty_ = true;
  return true;
}

bool FynBTreePage::replace(std::uint32_t i, std::string_view key, std::string_view value) {
  if (i >= count_ || !takes(size_, key.size(), value.size())) return false;
  const Slot old = slotAt(i);
  // The old pair's bytes count as free, as they are given up.
  if (key.size() + value.size() > freeSpace() + old.length()) return false;
  if (key.size() == old.keyLength && value.size() == old.valueLength) {
    std::copy(value.begin(), value.end(), std::copy(key.begin(), key.end(), image_.get() + old.offset));
  } else {
    // Key and value may point into this very page, whose bytes cut moves.
    const std::string ownKey(key), ownValue(value);
    cut(i);
    write(i, ownKey, ownValue);
  }
  dirty_ = true;
  return true;
}

bool FynBTreePage::update(std::string_view key, std::string_view value) {
  std::uint32_t i = 0;
  return search(key, i) ? replace(i, key, value) : insert(i, key, value);
}

void FynBTreePage::remove(std::uint32_t i) {
  if (i >= count_) return;
  // The data goes first, as cut still needs slot i; then the later slots close up over it.
  cut(i);
  std::memmove(slotBytes(count_ - 2), slotBytes(count_ - 1), slotSize * (count_ - 1 - i));
  setCount(count_ - 1);
  dirty_ = true;
}

std::vector<FynBTreePage> FynBTreePage::split(std::uint32_t i, std::string_view key,
                                              std::string_view value) const {
  struct Pair {
    std::string_view key, value;
  };
  std::vector<Pair> pairs;
  for (std::uint32_t j = 0; j < count_; ++j) pairs.push_back({this->key(j), this->value(j)});
  pairs.insert(pairs.begin() + i, {key, value});

  std::vector<std::size_t> used = {0};  // by the first n pairs
  for (const Pair& pair : pairs) used.push_back(used.back() + pair.key.size() + pair.value.size() + slotSize);
  const std::size_t room = size_ - trailer;
  const auto fits = [&](std::size_t at) { return used[at] <= room && used.back() - used[at] <= room; };
  const auto imbalance = [&](std::size_t at) {
    const std::size_t rest = used.back() - used[at];
    return std::max(used[at], rest) - std::min(used[at], rest);
  };

  // Half of the old pairs go to each side, and the cut moves by one when the new pair lands in
  // front. Of 10 pairs, a new one at 3 gives 6 and 5, one at 7 gives 5 and 6.
  std::vector<std::size_t> cuts = {count_ / 2 + (i < count_ / 2 ? 1u : 0u)};
  if (cuts[0] == 0 || !fits(cuts[0])) {
    cuts.clear();
    // Long pairs can overfill a half, so the place with the most even bytes is taken among those
    // where both sides fit.
    for (std::size_t at = 1; at < pairs.size(); ++at) {
      if (fits(at) && (cuts.empty() || imbalance(at) < imbalance(cuts[0]))) cuts = {at};
    }
    // No single cut fits: the pairs before, the new pair and the pairs after get a page each.
    if (cuts.empty()) cuts = {i, i + 1};
  }
  cuts.push_back(pairs.size());

  std::vector<FynBTreePage> pages;
  std::size_t next = 0;
  for (const std::size_t end : cuts) {
    FynBTreePage& page = pages.emplace_back(size_);
    for (; next < end; ++next) {
      // Fails when the new pair is too long for a page; the caller then gets no pages at all.
      if (!page.insert(page.count_, pairs[next].key, pairs[next].value)) return {};
    }
  }
  return pages;
}

void FynBTreePage::spaceStats(FynBTreeSpace& space) const {
  // Adds to what is there, so one record can sum up many pages.
  space.pageBytes += size_;
  space.freeBytes += freeSpace();
  space.keys += count_;
  for (std::uint32_t i = 0; i < count_; ++i) {
    space.valueBytes += slotAt(i).valueLength;
    space.keyBytes += slotAt(i).keyLength;
  }
}

VykString FynBTreePage::keyText(std::uint32_t i, bool asText) const {
  if (asText || i >= count_) return key(i);
  // There are four bytes behind every offset: the count, at least.
  const unsigned char* bytes = image_.get() + slotAt(i).offset;
  // Reads the first four bytes as a signed number, lowest byte first: 42, 1, 0, 0 gives 298.
  return decimal(
      static_cast<std::int32_t>(bytes[0] | bytes[1] << 8 | bytes[2] << 16 | std::uint32_t{bytes[3]} << 24));
}

VykMsg* FynBTreePage::verify(bool keysAsText) const {
  std::uint32_t wrong = 0;
  for (std::uint32_t i = 1; i < count_; ++i) {
    // Equal neighbours count as wrong too, since a key may occur once.
    if (key(i) > key(i - 1)) continue;
    ++wrong;
    VykReportWarning(
        VykError(ISS_BTPAGE_OUTOF_ORDER_MSG, i - 1, keyText(i - 1, keysAsText), i, keyText(i, keysAsText)));
  }
  return wrong ? VykError(ISS_BTPAGE_OUTOF_ORDER, wrong) : nullptr;
}

void FynBTreePage::dump(bool keysAsText) const {
  for (std::uint32_t i = 0; i < count_; ++i) {
    const Slot slot = slotAt(i);
    VykReportInfo(
        VykError(ISS_BTPAGE_DUMP, i, keyText(i, keysAsText), slot.offset, slot.keyLength, slot.valueLength));
  }
}
