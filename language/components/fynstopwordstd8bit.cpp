#include "language/components/fynstopwordstd8bit.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <string>

#include "platform/qostream.h"
#include "resources/lss.h"
#include "schema/fyndeffile.h"

namespace {

template <typename Number>
std::uint64_t numberAt(const char* bytes) {
  Number number;
  std::memcpy(&number, bytes, sizeof number);
  return number;
}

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
  VykMsg* message = load(fileName_);
  if (!message) message = canonize(system);
  index();
  return message;
}

VykMsg* FynStopWordStd8Bit::load(const VykString& fileName) {
  FynTextLines file;
  if (VykMsg* cause = file.read(fileName)) return VykError(cause, VYK_FAILED_FILE_OPEN, fileName);
  words_ = qoStrHashCreate(
      static_cast<std::uint32_t>(std::clamp<std::int64_t>(qoFileSize(fileName.c_str()), 1, 10000)));
  std::string_view line;
  for (bool ended = false; file.next(line, ended);) {
    if (VykMsg* message = insert(line)) return message;
  }
  return nullptr;
}

VykMsg* FynStopWordStd8Bit::canonize(FynLanguageSystem& system) {
  auto canonical = qoStrHashCreate(static_cast<std::uint32_t>(words_->count));
  WordIterator words(*words_);
  for (std::string_view word; words.next(word);) {
    VykString text(word);
    if (VykMsg* message = system.canonize(text)) return message;
    if (!qoStrHashInsert(*canonical, text.c_str(), 0)) {
      return VykError(LSS_STOPWORD_CANONIZE_ERROR, canonical->count, words_->count);
    }
  }
  words_ = std::move(canonical);
  return nullptr;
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

FynStopWordStd8Bit::Entry::Entry(std::string_view text) : word(text) {
  const char *const begin = word.data(), *const end = begin + word.size();
  if (word.size() >= 8) {
    first = numberAt<std::uint64_t>(begin);
    last = numberAt<std::uint64_t>(end - 8);
  } else if (word.size() >= 4) {
    first = numberAt<std::uint32_t>(begin);
    last = numberAt<std::uint32_t>(end - 4);
  } else if (!word.empty()) {
    first = numberAt<std::uint8_t>(begin) << 8 | numberAt<std::uint8_t>(begin + word.size() / 2);
    last = numberAt<std::uint8_t>(end - 1);
  }
}

bool FynStopWordStd8Bit::Entry::operator==(const Entry& other) const {
  return first == other.first && last == other.last && word.size() == other.word.size() &&
         (word.size() <= 16 || word == other.word);
}

std::size_t FynStopWordStd8Bit::Entry::hash() const {
  return static_cast<std::size_t>(((first ^ std::rotl(last, 29)) + word.size()) * 0x9E3779B97F4A7C15U >> 32);
}

void FynStopWordStd8Bit::index() {
  entries_.clear();
  places_.assign(std::bit_ceil(8 * words_->count + 1), 0);
  WordIterator words(*words_);
  for (std::string_view word; words.next(word);) {
    const Entry entry(word);
    std::size_t i = entry.hash();
    while (places_[i & (places_.size() - 1)] != 0) ++i;
    entries_.push_back(entry);
    places_[i & (places_.size() - 1)] = static_cast<std::uint32_t>(entries_.size());
  }
}

bool FynStopWordStd8Bit::isStopWord(std::string_view word) const {
  const Entry entry(word);
  for (std::size_t i = entry.hash();; ++i) {
    const std::uint32_t place = places_[i & (places_.size() - 1)];
    if (place == 0) return false;
    if (entries_[place - 1] == entry) return true;
  }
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
  words_ = qoStrHashCreate(count);
  for (std::uint32_t i = 0; i < count; ++i) {
    VykString word;
    qoPackGetString(in, word);
    if (!in.ok() || word.empty() || !qoStrHashInsert(*words_, word.c_str(), 0)) {
      return VykError(LSS_STOPWORD_RESTOREFROM, i, count);
    }
  }
  index();
  return nullptr;
}
