/*
 * Collects postings word by word in one growing block of memory, then gives them back in the order
 * of the keys. add finds or makes a word through the slots and appends the posting to that word's
 * chain of blocks. Words, slots and blocks are reached by offset, so the memory can move when it
 * grows. What sort will need is reserved as words join. sort must come before nextWord, and the
 * nextWord that finds nothing more clears the table for the next run.
 */
#include "index/fynwordtable.h"

#include <algorithm>
#include <cstddef>
#include <cstdlib>
#include <cstring>
#include <new>
#include <sys/mman.h>

#include "index/fyninvfile.h"
#include "index/fynterm.h"

namespace {

// A word takes one line of the processor's cache, and everything else whole lines.
constexpr std::uint32_t lineSize = 64;
// Noted postings stand in blocks, with the place of the next block behind each.
constexpr std::uint16_t firstBlockSize = 12, secondBlockSize = 60, largestBlockSize = 1020;
constexpr std::uint32_t linkSize = sizeof(std::uint32_t);

// What a new word or a posting can take of the room, without the word's text.
constexpr std::size_t mostOfAddition = 2048;
constexpr std::size_t firstSlots = 1024;

// Of the block that follows one of that size.
constexpr std::uint16_t nextBlockSize(std::uint16_t size) {
  // Sizes run 12, 60, 124, 252, 508, 1020 and then stay at 1020. With the 4 bytes of its link, a
  // block after the first fills whole lines: 124 + 4 = 128.
  if (size == firstBlockSize) return secondBlockSize;
  return std::min(static_cast<std::uint16_t>(2 * size + linkSize), largestBlockSize);
}

}  // namespace

// Behind it stands its text, if that is longer than the head.
struct alignas(lineSize) FynWordTable::Word {
  FynWordHead head;
  std::uint32_t length;            // of the text
  std::uint32_t count;             // of the postings
  std::uint32_t cursor, blockEnd;  // in the last block
  [[no_unique_address]] FynNotedPosting last;
  std::uint16_t blockSize;
  unsigned char firstBlock[firstBlockSize + linkSize];
};

// The limit is cut to what 32 bits can hold, because slots, links and cursors keep places as
// 32-bit offsets. With too little memory nothing is allocated, and `created` answers false.
FynWordTable::FynWordTable(FynLanguageSystem& languageSystem, std::size_t memory)
    : languageSystem_(languageSystem),
      limit_(std::min<std::size_t>(memory, 0xFFFFFFFF)),
      mostPostings_(static_cast<std::uint32_t>(limit_ / 8 / sizeof(posting))) {
  if (memory >= leastMemory && growMemory()) clear();
}

// In two or three steps to the limit, so that a few documents cost little, and what must move is little too.
bool FynWordTable::growMemory() {
  constexpr std::size_t firstSize = 256 * 1024, factor = 16, largePage = std::size_t{2} << 20;
  // With a limit of 32 MiB the sizes are 256 KiB, 4 MiB and 32 MiB. At the limit the size no
  // longer changes, and the false below ends the loop in hasRoom.
  const std::size_t size = std::min(limit_, std::max(firstSize, factor * size_));
  if (size == size_) return false;
  // Words lie anywhere: large pages make that faster.
  const std::size_t page = size < largePage ? lineSize : largePage;
  const std::size_t rounded = (size + page - 1) / page * page;
  std::unique_ptr<unsigned char[], Free> grown(
      static_cast<unsigned char*>(std::aligned_alloc(page, rounded)));
  if (!grown) return false;
  if (page == largePage) ::madvise(grown.get(), rounded, MADV_HUGEPAGE);
  // Offsets stay right after the move, but a Word& from before it does not; so add asks for room
  // before it looks for the word.
  std::copy_n(memory_.get(), used_, grown.get());
  memory_ = std::move(grown);
  size_ = size;
  return true;
}

bool FynWordTable::hasRoom(std::size_t size) {
  while (size_ - used_ - reserved_ < size) {
    if (!growMemory()) return false;
  }
  return true;
}

void FynWordTable::clear() {
  key_ = {};
  used_ = lineSize;  // so that no word lies at 0
  wordCount_ = nextWord_ = 0;
  slots_.assign(firstSlots, Slot{});
  reserved_ = firstSlots * sizeof(Slot);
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

std::string_view FynWordTable::keyAt(std::uint32_t place) const {
  return {keys_.data() + place + 1, static_cast<unsigned char>(keys_[place])};
}

std::uint32_t FynWordTable::take(std::size_t size) {
  // Checks nothing, so hasRoom must have been asked. 65 bytes take 128.
  const std::size_t place = used_;
  used_ += (size + lineSize - 1) / lineSize * lineSize;
  return static_cast<std::uint32_t>(place);
}

bool FynWordTable::growSlots() {
  // Old and new lie side by side for a moment.
  if (!hasRoom(2 * slots_.size() * sizeof(Slot))) return false;
  std::vector<Slot> grown(2 * slots_.size());
  const std::size_t mask = grown.size() - 1;
  for (const Slot& slot : slots_) {
    if (slot.word == 0) continue;
    std::size_t at = slot.hash & mask;
    while (grown[at].word != 0) at = (at + 1) & mask;
    grown[at] = slot;
  }
  // reserved_ already held the old slots; the same amount again makes it right for twice as many.
  reserved_ += slots_.size() * sizeof(Slot);
  slots_.swap(grown);
  return true;
}

std::uint32_t FynWordTable::hashOf(const FynTextBuffer& text) {
  const FynWordHead head = FynWordHead::of(text);
  const bool isShort = text.length() <= static_cast<std::int32_t>(sizeof head);
  return static_cast<std::uint32_t>(isShort ? head.hash() : std::hash<std::string_view>{}(text.view()));
}

void FynWordTable::expect(std::span<const std::uint32_t> hashes) const {
  const std::size_t mask = slots_.size() - 1;
  for (const std::uint32_t hash : hashes) __builtin_prefetch(&slots_[hash & mask]);
  // The first loop has set the slots on their way, so reading them here waits less. A free slot
  // gives place 0, the unused first line, and fetching that does no harm.
  for (const std::uint32_t hash : hashes) __builtin_prefetch(memory_.get() + slots_[hash & mask].word, 1);
}

FynWordTable::Word* FynWordTable::find(const FynTextBuffer& text, std::uint32_t hash) {
  const FynWordHead head = FynWordHead::of(text);
  const auto length = static_cast<std::uint32_t>(text.length());
  const bool isShort = length <= sizeof head;
  const std::size_t mask = slots_.size() - 1;
  std::size_t at = hash & mask;
  // No more than half of the slots are taken, so the search meets a free one at the latest, and
  // `at` is then where the new word goes.
  for (; slots_[at].word != 0; at = (at + 1) & mask) {
    if (slots_[at].hash != hash) continue;
    Word& word = wordAt(slots_[at].word);
    if (word.head == head && word.length == length && (isShort || textOf(word) == text.view())) return &word;
  }
  // Doubling the slots changes the mask, so `at` is worthless afterwards and the search starts
  // again, this time with slots to spare.
  if (2 * wordCount_ >= slots_.size()) {
    // The new slots take of the room that the word was to have.
    return growSlots() && hasRoom(length + mostOfAddition) ? find(text, hash) : nullptr;
  }
  Word& word = newWord(head, text.view());
  slots_[at] = {hash, placeOf(word)};
  return &word;
}

FynWordTable::Word& FynWordTable::newWord(const FynWordHead& head, std::string_view text) {
  Word& word = *new (memory_.get() + take(sizeof(Word))) Word{};
  word.head = head;
  word.length = static_cast<std::uint32_t>(text.size());
  // sizeof(Word) is a multiple of the line, so this second take begins right where the Word ends,
  // which is where textOf looks. Nothing may be taken between the two.
  if (text.size() > sizeof head) std::memcpy(memory_.get() + take(text.size()), text.data(), text.size());
  word.cursor = placeOf(word) + static_cast<std::uint32_t>(offsetof(Word, firstBlock));
  word.blockEnd = word.cursor + firstBlockSize;
  word.blockSize = firstBlockSize;
  ++wordCount_;
  // What sort will add for this word: its SortedWord, a length byte and a key of at most 255
  // bytes, 272 bytes in all.
  reserved_ += sizeof(SortedWord) + 1 + std::min(text.size(), fynLongestKey);
  return word;
}

bool FynWordTable::add(const FynTextBuffer& text, std::uint32_t hash, const posting& found) {
  // Beyond the text's length a new word needs a line for itself, up to 63 bytes of rounding, up to
  // 272 reserved for sort, and a posting may need a block of up to 1024 with its link.
  // mostOfAddition covers them together, so append needs no check of its own.
  if (!hasRoom(static_cast<std::size_t>(text.length()) + mostOfAddition)) return false;
  Word* word = find(text, hash);
  return word && append(*word, found);
}

bool FynWordTable::add(std::uint8_t list, const posting& found) {
  if (!hasRoom(mostOfAddition)) return false;
  // 0 can stand for a list that isn't there yet because clear leaves the first line unused. A list
  // gets no slot, so find can't meet it.
  if (lists_[list] == 0) lists_[list] = placeOf(newWord({}, {}));
  return append(wordAt(lists_[list]), found);
}

bool FynWordTable::append(Word& word, const posting& found) {
  if (word.count == mostPostings_) return false;
  // A posting is written straight into the block when the longest one would fit; otherwise it is
  // written aside, as its bytes may have to be split between two blocks.
  if (word.blockEnd - word.cursor >= FynNotedPosting::room) {
    unsigned char *const start = memory_.get() + word.cursor, *end = start;
    word.last.put(end, found);
    word.cursor += static_cast<std::uint32_t>(end - start);
    // When put writes nothing, the posting isn't counted, so that count agrees with the bytes.
    word.count += end != start;
  } else {
    unsigned char bytes[FynNotedPosting::room], *end = bytes;
    word.last.put(end, found);
    copyBehind(word, {bytes, end});
    word.count += end != bytes;
  }
  return true;
}

void FynWordTable::copyBehind(Word& word, std::span<const unsigned char> bytes) {
  for (const unsigned char byte : bytes) {
    // The next block is taken when a byte needs it, not before, so a block that is just full has
    // no link yet and handOn must not follow one there.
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

void FynWordTable::handOn(const Word& word) {
  constexpr std::size_t padding = FynArrivedPostings::padding;
  std::uint32_t place = placeOf(word) + static_cast<std::uint32_t>(offsetof(Word, firstBlock));
  const unsigned char *cursor = memory_.get() + place, *end = memory_.get() + word.cursor;
  if (word.blockSize != firstBlockSize) {
    bytes_.clear();
    // Follows the links up to the block that ends at blockEnd, leaving them out of the copy. Of
    // 100 noted bytes, 12 and 60 are copied here and the last 28 below.
    for (std::uint16_t size = firstBlockSize; place + size != word.blockEnd; size = nextBlockSize(size)) {
      const unsigned char* const block = memory_.get() + place;
      bytes_.insert(bytes_.end(), block, block + size);
      std::memcpy(&place, block + size, linkSize);
    }
    const unsigned char* const lastBlock = memory_.get() + place;
    bytes_.insert(bytes_.end(), lastBlock, end + padding);
    cursor = bytes_.data();
    end = cursor + bytes_.size() - padding;
  }
  arrived_.add(cursor, end, word.count);
}

VykMsg* FynWordTable::sort() {
  sorted_.reserve(wordCount_);
  keys_.reserve(reserved_);  // more than they take
  const auto add = [&](std::string_view key, std::uint32_t word) {
    std::uint64_t keyHead = 0;
    for (std::size_t i = 0; i < sizeof keyHead; ++i) {
      // The first byte counts highest and zeros fill up a short key, so comparing the numbers
      // compares the bytes: "ab" gives 0x6162000000000000. Keys with equal heads still need the
      // full comparison.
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
    if (VykMsg* cause = languageSystem_.sortableKey(textOf(wordAt(slot.word)), key, fynLongestKey))
      return cause;
    if (!key.empty()) add(key, slot.word);
  }
  std::sort(sorted_.begin(), sorted_.end(), [&](const SortedWord& a, const SortedWord& b) {
    return a.keyHead != b.keyHead ? a.keyHead < b.keyHead : keyAt(a.key) < keyAt(b.key);
  });
  return nullptr;
}

std::vector<std::string> FynWordTable::keys() const {
  const std::string lastList = FynInvFile::listKey(255);
  std::vector<std::string> keys;
  for (const SortedWord& word : sorted_) {
    const std::string_view key = keyAt(word.key);
    // Equal keys are neighbours after sort, so a look at the last one taken is enough to drop
    // repeats. Once nextWord has cleared the table, nothing is left to list.
    if (key > lastList && (keys.empty() || key != keys.back())) keys.emplace_back(key);
  }
  return keys;
}

VykMsg* FynWordTable::nextWord() {
  arrived_.clear();
  constexpr std::size_t ahead = 8;
  while (arrived_.isEmpty() && nextWord_ < sorted_.size()) {
    __builtin_prefetch(memory_.get() + sorted_[std::min(nextWord_ + ahead, sorted_.size() - 1)].word);
    key_ = keyAt(sorted_[nextWord_].key);
    // Long words can have the same key.
    do {
      handOn(wordAt(sorted_[nextWord_].word));
    } while (++nextWord_ < sorted_.size() && keyAt(sorted_[nextWord_].key) == key_);
  }
  // No postings came, so the words are at their end: clear makes key_ empty, which tells the
  // caller, and readies the table for new words.
  if (arrived_.isEmpty()) clear();
  arrived_.sort();
  return nullptr;
}

VykMsg* FynWordTable::next(const posting*& found) {
  found = arrived_.next();
  return nullptr;
}
