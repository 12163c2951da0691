#include "index/fynwordtable.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>
#include <sys/mman.h>

#include "index/fyninvfile.h"

// Behind the word stands its text, if that is longer than the head, and then its first block of noted
// postings. The place of the next block follows each: that one is twice as large.
struct FynWordTable::Word {
  FynTextBuffer::Head head;
  std::uint32_t length;                       // of the text
  std::uint32_t count;                        // of the postings
  std::uint32_t cursor, blockEnd, blockSize;  // in the last block
  FynNotedPosting last;
};

namespace {

constexpr std::uint32_t firstBlockSize = 12, largestBlockSize = 1536;
constexpr std::size_t linkSize = sizeof(std::uint32_t);
constexpr std::size_t longestKey = 255;
// What a new word or a posting can take of the room, without the word's text.
constexpr std::size_t mostOfAddition = 2048;
constexpr std::size_t firstSlots = 1024;

// Of the block that follows one of that size.
constexpr std::uint32_t nextBlockSize(std::uint32_t size) {
  return std::min(2 * size, largestBlockSize);
}

std::uint32_t hashOf(const FynTextBuffer& text) {
  const FynTextBuffer::Head head = text.head();
  const bool isShort = text.length() <= static_cast<std::int32_t>(sizeof head);
  return static_cast<std::uint32_t>(isShort ? head.hash() : std::hash<std::string_view>{}(text.view()));
}

}  // namespace

FynWordTable::FynWordTable(FynLanguageSystem& languageSystem, std::size_t memory)
    : languageSystem_(languageSystem),
      size_(std::min<std::size_t>(memory, 0xFFFFFFFF)),
      mostPostings_(static_cast<std::uint32_t>(size_ / 8 / sizeof(posting))) {
  if (memory < leastMemory) return;
  // Behind the first pages, which is all that a few documents touch, large ones: words lie anywhere.
  constexpr std::size_t largePage = std::size_t{2} << 20;
  const std::size_t rounded = (size_ + largePage - 1) / largePage * largePage;
  memory_.reset(static_cast<unsigned char*>(std::aligned_alloc(largePage, rounded)));
  if (!memory_) return;
  ::madvise(memory_.get() + largePage, rounded - largePage, MADV_HUGEPAGE);
  clear();
}

void FynWordTable::clear() {
  key_ = {};
  used_ = alignof(Word);  // so that no word lies at 0
  wordCount_ = keySizes_ = nextWord_ = 0;
  slots_.assign(firstSlots, Slot{});
  lists_.fill(0);
  keys_.clear();
  sorted_.clear();
}

FynWordTable::Word& FynWordTable::wordAt(std::uint32_t place) const {
  return *std::launder(reinterpret_cast<Word*>(memory_.get() + place));
}

std::uint32_t FynWordTable::placeOf(const Word& word) const {
  return static_cast<std::uint32_t>(reinterpret_cast<const unsigned char*>(&word) - memory_.get());
}

std::string_view FynWordTable::textOf(const Word& word) const {
  const bool isShort = word.length <= sizeof word.head;
  return {reinterpret_cast<const char*>(&word) + (isShort ? 0 : sizeof word), word.length};
}

std::uint32_t FynWordTable::firstBlockOf(const Word& word) const {
  const std::uint32_t textSize = word.length <= sizeof word.head ? 0 : word.length;
  return placeOf(word) + static_cast<std::uint32_t>(sizeof word) + textSize;
}

std::string_view FynWordTable::keyAt(std::uint32_t place) const {
  return {keys_.data() + place + 1, static_cast<unsigned char>(keys_[place])};
}

// Less what `sort` will need.
std::size_t FynWordTable::room() const {
  const std::size_t taken =
      used_ + slots_.size() * sizeof(Slot) + wordCount_ * sizeof(SortedWord) + keySizes_;
  return size_ - std::min(size_, taken);
}

std::uint32_t FynWordTable::take(std::size_t size) {
  const std::size_t place = used_;
  used_ += size;
  return static_cast<std::uint32_t>(place);
}

bool FynWordTable::growSlots() {
  // Old and new lie side by side for a moment.
  if (room() < 2 * slots_.size() * sizeof(Slot)) return false;
  std::vector<Slot> grown(2 * slots_.size());
  const std::size_t mask = grown.size() - 1;
  for (const Slot& slot : slots_) {
    if (slot.word == 0) continue;
    std::size_t at = slot.hash & mask;
    while (grown[at].word != 0) at = (at + 1) & mask;
    grown[at] = slot;
  }
  slots_.swap(grown);
  return true;
}

void FynWordTable::expect(const FynTokenList& tokens) {
  constexpr std::size_t most = 128;
  std::array<const Slot*, most> slots;
  const std::size_t count = std::min(tokens.count(), most), mask = slots_.size() - 1;
  for (std::size_t i = 0; i < count; ++i) {
    slots[i] = &slots_[hashOf(tokens[i].text()) & mask];
    __builtin_prefetch(slots[i]);
  }
  for (std::size_t i = 0; i < count; ++i) __builtin_prefetch(memory_.get() + slots[i]->word);
  for (std::size_t i = 0; i < count; ++i) {
    if (slots[i]->word) __builtin_prefetch(memory_.get() + wordAt(slots[i]->word).cursor, 1);
  }
}

FynWordTable::Word* FynWordTable::find(const FynTextBuffer& text) {
  const FynTextBuffer::Head head = text.head();
  const auto length = static_cast<std::uint32_t>(text.length());
  const bool isShort = length <= sizeof head;
  const std::uint32_t hash = hashOf(text);
  const std::size_t mask = slots_.size() - 1;
  std::size_t at = hash & mask;
  for (; slots_[at].word != 0; at = (at + 1) & mask) {
    if (slots_[at].hash != hash) continue;
    Word& word = wordAt(slots_[at].word);
    if (word.head == head && word.length == length && (isShort || textOf(word) == text.view())) return &word;
  }
  if (2 * wordCount_ >= slots_.size()) return growSlots() ? find(text) : nullptr;
  Word& word = newWord(head, text.view());
  slots_[at] = {hash, placeOf(word)};
  return &word;
}

FynWordTable::Word& FynWordTable::newWord(const FynTextBuffer::Head& head, std::string_view text) {
  used_ = (used_ + alignof(Word) - 1) / alignof(Word) * alignof(Word);
  Word& word = *new (memory_.get() + take(sizeof(Word))) Word{};
  word.head = head;
  word.length = static_cast<std::uint32_t>(text.size());
  if (text.size() > sizeof head) std::memcpy(memory_.get() + take(text.size()), text.data(), text.size());
  word.cursor = take(firstBlockSize + linkSize);
  word.blockEnd = word.cursor + firstBlockSize;
  word.blockSize = firstBlockSize;
  ++wordCount_;
  keySizes_ += 1 + std::min(text.size(), longestKey);
  return word;
}

bool FynWordTable::add(const FynTextBuffer& text, const posting& found) {
  if (room() < static_cast<std::size_t>(text.length()) + mostOfAddition) return false;
  Word* word = find(text);
  return word && append(*word, found);
}

bool FynWordTable::add(std::uint8_t list, const posting& found) {
  if (room() < mostOfAddition) return false;
  if (lists_[list] == 0) lists_[list] = placeOf(newWord({}, {}));
  return append(wordAt(lists_[list]), found);
}

bool FynWordTable::append(Word& word, const posting& found) {
  if (word.last.is(found)) return true;
  if (word.count == mostPostings_) return false;
  ++word.count;
  if (word.blockEnd - word.cursor >= FynNotedPosting::room) {
    unsigned char* end = memory_.get() + word.cursor;
    word.last.put(end, found);
    word.cursor = static_cast<std::uint32_t>(end - memory_.get());
  } else {
    unsigned char bytes[FynNotedPosting::room], *end = bytes;
    word.last.put(end, found);
    copyBehind(word, {bytes, end});
  }
  return true;
}

void FynWordTable::copyBehind(Word& word, std::span<const unsigned char> bytes) {
  for (const unsigned char byte : bytes) {
    if (word.cursor == word.blockEnd) {
      word.blockSize = nextBlockSize(word.blockSize);
      const std::uint32_t next = take(word.blockSize + linkSize);
      std::memcpy(memory_.get() + word.blockEnd, &next, linkSize);
      word.cursor = next;
      word.blockEnd = next + word.blockSize;
    }
    memory_[word.cursor++] = byte;
  }
}

void FynWordTable::decode(const Word& word) {
  bytes_.clear();
  std::uint32_t place = firstBlockOf(word);
  for (std::uint32_t size = firstBlockSize; place + size != word.blockEnd; size = nextBlockSize(size)) {
    const unsigned char* const block = memory_.get() + place;
    bytes_.insert(bytes_.end(), block, block + size);
    std::memcpy(&place, block + size, linkSize);
  }
  bytes_.insert(bytes_.end(), memory_.get() + place, memory_.get() + word.cursor);

  const unsigned char* cursor = bytes_.data();
  const unsigned char* const end = cursor + bytes_.size();
  for (posting next; FynNotedPosting::get(cursor, end, next);) arrived_.push_back(next);
}

VykMsg* FynWordTable::sort(bool pairsCancel) {
  pairsCancel_ = pairsCancel;
  sorted_.reserve(wordCount_);
  keys_.reserve(keySizes_);
  const auto add = [&](std::string_view key, std::uint32_t word) {
    std::uint64_t keyHead = 0;
    for (std::size_t i = 0; i < sizeof keyHead; ++i) {
      keyHead = keyHead << 8 | (i < key.size() ? static_cast<unsigned char>(key[i]) : 0);
    }
    sorted_.push_back({keyHead, static_cast<std::uint32_t>(keys_.size()), word});
    keys_.append(1, static_cast<char>(key.size())).append(key);
  };
  for (std::size_t list = 0; list < lists_.size(); ++list) {
    if (lists_[list] != 0) add(FynInvFile::listKey(static_cast<std::uint8_t>(list)), lists_[list]);
  }
  std::string key;
  for (const Slot& slot : slots_) {
    if (slot.word == 0) continue;
    if (VykMsg* cause = languageSystem_.sortableKey(textOf(wordAt(slot.word)), key, longestKey)) return cause;
    if (!key.empty()) add(key, slot.word);
  }
  std::sort(sorted_.begin(), sorted_.end(), [&](const SortedWord& a, const SortedWord& b) {
    return a.keyHead != b.keyHead ? a.keyHead < b.keyHead : keyAt(a.key) < keyAt(b.key);
  });
  return nullptr;
}

VykMsg* FynWordTable::nextWord() {
  arrived_.clear();
  while (arrived_.empty() && nextWord_ < sorted_.size()) {
    key_ = keyAt(sorted_[nextWord_].key);
    // Long words can have the same key.
    do {
      decode(wordAt(sorted_[nextWord_].word));
    } while (++nextWord_ < sorted_.size() && keyAt(sorted_[nextWord_].key) == key_);
    orderArrived();
  }
  if (arrived_.empty()) clear();
  documentStart_ = documentEnd_ = next_ = arrived_.size();
  return nullptr;
}

// Texts come in order, as a rule: the newest document last, each from front to back.
void FynWordTable::orderArrived() {
  const auto isBefore = [](const posting& a, const posting& b) {
    return a.doc == b.doc ? a < b : a.doc < b.doc;
  };
  const auto isWrong = [&](const posting& a, const posting& b) { return !isBefore(a, b); };
  if (std::adjacent_find(arrived_.begin(), arrived_.end(), isWrong) == arrived_.end()) return;

  std::stable_sort(arrived_.begin(), arrived_.end(), isBefore);
  auto kept = arrived_.begin();
  for (auto start = arrived_.begin(), end = start; start != arrived_.end(); start = end) {
    const posting *addition = nullptr, *removal = nullptr;
    for (; end != arrived_.end() && *end == *start; ++end) (end->score > 0 ? addition : removal) = &*end;
    const bool cancel = pairsCancel_ && addition && removal && addition->segment == removal->segment;
    if (!cancel) *kept++ = addition ? *addition : *removal;
  }
  arrived_.erase(kept, arrived_.end());
}

VykMsg* FynWordTable::next(const posting*& found) {
  if (next_ == documentEnd_) {
    documentEnd_ = documentStart_;
    if (documentEnd_ == 0) {
      found = nullptr;
      return nullptr;
    }
    do {
      --documentStart_;
    } while (documentStart_ > 0 && arrived_[documentStart_ - 1].doc == arrived_[documentStart_].doc);
    next_ = documentStart_;
  }
  found = &arrived_[next_++];
  return nullptr;
}
