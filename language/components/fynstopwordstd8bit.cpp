#include "language/components/fynstopwordstd8bit.h"

#include <bit>
#include <string>

#include "resources/lss.h"
#include "schema/fyndeffile.h"

namespace {

class WordIterator : public FynStopWordIterator {
 public:
  explicit WordIterator(const FynStrHash& words) : words_(words) { rewind(); }

  bool next(std::string_view& word) override {
    while (bucket_ < words_.buckets.size() && entry_ == words_.buckets[bucket_].end()) {
      if (++bucket_ < words_.buckets.size()) entry_ = words_.buckets[bucket_].begin();
    }
    if (bucket_ >= words_.buckets.size()) return false;
    word = entry_->key;
    ++entry_;
    return true;
  }
  void rewind() override {
    bucket_ = 0;
    if (!words_.buckets.empty()) entry_ = words_.buckets[0].begin();
  }

 private:
  const FynStrHash& words_;
  std::size_t bucket_ = 0;
  FynStrHash::Chain::const_iterator entry_;
};

}  // namespace

FynStopWordStd8Bit::FynStopWordStd8Bit()
    : FynStopWordList(OLI_SUBPROTO_LSS_Standard8Bit, LSS_Std8Bit_StopWordList_NAME,
                      LSS_Std8Bit_StopWordList_INFO),
      words_(qoStrHashCreate(1)) {
  index();
}

FynLocale FynStopWordStd8Bit::locale() const {
  return {{}, {}, VykResultString(LSS_ISO_8859_1, true)};
}

VykMsg* FynStopWordStd8Bit::createFromDef(const VykSearchPath& path, const FynSchemaElt& definition) {
  return findDataFile(path, definition, fileName_);
}

VykMsg* FynStopWordStd8Bit::bind(FynLanguageSystem& system) {
  FynTextLines file;
  if (VykMsg* cause = file.read(fileName_)) return VykError(cause, VYK_FAILED_FILE_OPEN, fileName_);
  words_ = qoStrHashCreate(1);
  VykMsg* message = nullptr;
  std::string_view line;
  while (!message && file.next(line)) {
    VykString word(line);
    message = system.canonize(word);
    if (!message) message = insert(word);
  }
  index();
  return message;
}

VykMsg* FynStopWordStd8Bit::addWord(std::string_view word) {
  VykMsg* message = insert(word);
  index();
  return message;
}

// An empty word is passed over, one that is too long refused.
VykMsg* FynStopWordStd8Bit::insert(std::string_view word) {
  const std::string text(word.substr(0, word.find('\0')));
  const bool good = text.empty() || qoStrHashInsert(*words_, text.c_str(), 0);
  return good ? nullptr : VykError(LSS_STOPWORD_CANONIZE_ERROR, words_->count, words_->count + 1);
}

void FynStopWordStd8Bit::index() {
  entries_.assign(1, {{}, {~std::uint64_t{0}, 0}});
  places_.assign(std::bit_ceil(8 * words_->count + 1), 0);
  WordIterator words(*words_);
  for (std::string_view word; words.next(word);) {
    const FynTextBuffer::Head head = FynTextBuffer(word).head();
    std::size_t i = head.hash();
    while (places_[i & (places_.size() - 1)] != 0) ++i;
    places_[i & (places_.size() - 1)] = static_cast<std::uint32_t>(entries_.size());
    entries_.push_back({word, head});
  }
}

template <typename Equals>
bool FynStopWordStd8Bit::contains(const FynTextBuffer::Head& head, Equals&& equals) const {
  for (std::size_t i = head.hash();; ++i) {
    const std::uint32_t place = places_[i & (places_.size() - 1)];
    const bool isFound = equals(entries_[place]);
    if (place * !isFound == 0) return isFound;
  }
}

// Every other word of a text is a stop word, so nothing here branches on the answer: the processor would
// guess wrong as often as not.
bool FynStopWordStd8Bit::isStopWord(const FynTextBuffer& word) const {
  const FynTextBuffer::Head head = word.head();
  const std::size_t size = word.view().size();
  if (size > sizeof head)
    return contains(head, [&](const Entry& entry) { return entry.word == word.view(); });
  return contains(head, [&](const Entry& entry) {
    return ((entry.head.first ^ head.first) | (entry.head.second ^ head.second) |
            (entry.word.size() ^ size)) == 0;
  });
}

std::unique_ptr<FynStopWordIterator> FynStopWordStd8Bit::newStopWordIterator() const {
  return std::make_unique<WordIterator>(*words_);
}

std::size_t FynStopWordStd8Bit::dataSize() const {
  std::size_t size = 4;
  WordIterator words(*words_);
  for (std::string_view word; words.next(word);) size += qoPackStringSize(word);
  return size;
}

VykMsg* FynStopWordStd8Bit::storeData(FynPackedBuffer& out) const {
  qoPackPutU32(out, static_cast<std::uint32_t>(words_->count));
  WordIterator words(*words_);
  for (std::string_view word; words.next(word);) qoPackPutString(out, word);
  return nullptr;
}

VykMsg* FynStopWordStd8Bit::restoreData(const VykSearchPath&, FynPackedBuffer& in) {
  std::uint32_t count = 0;
  qoPackGetU32(in, count);
  if (count > in.left() / 4) return VykError(LSS_STOPWORD_RESTOREFROM, 0, count);
  auto words = qoStrHashCreate(count);
  for (std::uint32_t i = 0; i < count; ++i) {
    VykString word;
    qoPackGetString(in, word);
    if (!in.ok() || word.empty() || !qoStrHashInsert(*words, word.c_str(), 0)) {
      return VykError(LSS_STOPWORD_RESTOREFROM, i, count);
    }
  }
  words_ = std::move(words);
  index();
  return nullptr;
}
