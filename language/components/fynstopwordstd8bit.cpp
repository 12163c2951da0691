/*
 * Keeps a list of stop words and answers whether a word is among them. The words come from a file
 * through bind(), from a packed buffer through restoreWords(), or singly through addWord(). All
 * three collect them in a string hash table and hand it to take(), which copies them in the order
 * of that table and then builds the index. Lookups go through places_, whose numbers point into
 * entries_, so the two must change together. Entry 0 is no word of the list but what an empty
 * place points to.
 */
#include "language/components/fynstopwordstd8bit.h"

#include <bit>
#include <string>

#include "platform/qostream.h"
#include "platform/qostrhash.h"
#include "resources/lss.h"
#include "schema/fyndeffile.h"

namespace {

// Only its order is used: the one in which stop words are stored.
VykMsg* insert(FynStrHash& table, std::string_view word) {
  // The table takes a C string, so the word ends at its first zero byte. An empty word is skipped
  // without an error, which lets blank lines of a file pass.
  const std::string text(word.substr(0, word.find('\0')));
  const bool good = text.empty() || qoStrHashInsert(table, text.c_str(), 0);
  return good ? nullptr : VykError(LSS_STOPWORD_CANONIZE_ERROR, table.count, table.count + 1);
}

template <typename Visit>
VykMsg* eachWord(const FynStrHash& table, Visit&& visit) {
  for (const FynStrHash::Chain& chain : table.buckets) {
    for (const FynStrHash::Entry& entry : chain) {
      if (VykMsg* message = visit(std::string_view(entry.key))) return message;
    }
  }
  return nullptr;
}

}  // namespace

class FynStopWordStd8Bit::Iterator : public FynStopWordIterator {
 public:
  // Borrows the entries, so the list must outlive the iterator.
  explicit Iterator(const std::vector<Entry>& entries) : entries_(entries) {}

  bool next(std::string_view& word) override {
    // Words begin at 1, so a list without words ends at once.
    if (next_ == entries_.size()) return false;
    word = entries_[next_++].word;
    return true;
  }
  void rewind() override { next_ = 1; }

 private:
  const std::vector<Entry>& entries_;
  std::size_t next_ = 1;
};

FynStopWordStd8Bit::FynStopWordStd8Bit()
    : FynStopWordStd8Bit(OLI_SUBPROTO_LSS_Standard8Bit, LSS_Std8Bit_StopWordList_NAME,
                         LSS_Std8Bit_StopWordList_INFO) {}

FynStopWordStd8Bit::FynStopWordStd8Bit(std::int32_t subProtocol, std::int32_t name, std::int32_t info)
    : FynStopWordList(subProtocol, name, info) {
  // Even a list without words needs one place, as contains() reads a place before it can stop.
  index();
}

FynLocale FynStopWordStd8Bit::locale() const {
  return {{}, {}, VykResultString(LSS_ISO_8859_1, true)};
}

// Only finds the file. Its words are read in bind(), as their spelling depends on the language
// system.
VykMsg* FynStopWordStd8Bit::createFromDef(const VykSearchPath& path, const FynSchemaElt& definition) {
  return findFile(path, parameter(definition).string());
}

// A file without words is a list without words.
VykMsg* FynStopWordStd8Bit::findFile(const VykSearchPath& path, const VykString& name) {
  return findDataFile(path, name, fileName_, 0);
}

VykMsg* FynStopWordStd8Bit::bind(FynLanguageSystem& system) {
  FynTextLines file;
  if (VykMsg* cause = file.read(fileName_)) return VykError(cause, VYK_FAILED_FILE_OPEN, fileName_);
  const auto lines = qoStrHashCreate(static_cast<std::uint32_t>(qoFileSize(fileName_.c_str())));
  for (std::string_view line; file.next(line);) {
    // For a line of blanks nothing is found, and adding 1 to npos gives 0, so the line becomes
    // empty.
    line = line.substr(0, line.find_last_not_of(" \t") + 1);
    if (VykMsg* message = insert(*lines, line)) return message;
  }
  const auto words = qoStrHashCreate(static_cast<std::uint32_t>(lines->count));
  // The words enter the second table in the order of the first, not that of the file, and
  // canonical spelling can move them to other chains.
  VykMsg* message = eachWord(*lines, [&](std::string_view line) {
    VykString word(line);
    VykMsg* cause = system.canonize(word);
    return cause ? cause : insert(*words, word);
  });
  // After a failure the list keeps the words it had.
  if (!message) take(*words);
  return message;
}

void FynStopWordStd8Bit::take(const FynStrHash& table) {
  // Keeps entry 0 and drops the rest.
  entries_.resize(1);
  eachWord(table, [&](std::string_view word) {
    entries_.push_back({std::string(word), FynWordHead::of(FynTextBuffer(word))});
    return nullptr;
  });
  index();
}

// Builds the table anew instead of appending, so that the new word lands where the order of the
// table puts it. The word is stored as it is spelled, without the canonize() of bind().
VykMsg* FynStopWordStd8Bit::addWord(std::string_view word) {
  const auto table = qoStrHashCreate(static_cast<std::uint32_t>(count()));
  for (std::size_t i = 1; i < entries_.size(); ++i) insert(*table, entries_[i].word);
  if (VykMsg* message = insert(*table, word)) return message;
  take(*table);
  return nullptr;
}

void FynStopWordStd8Bit::index() {
  // A power of two lets a mask replace the division, and at most one place in eight is taken: 100
  // words get 1024 places. So there are always empty places, which end the search in contains().
  places_.assign(std::bit_ceil(8 * count() + 1), 0);
  for (std::size_t entry = 1; entry < entries_.size(); ++entry) {
    std::size_t i = entries_[entry].head.hash();
    while (places_[i & (places_.size() - 1)] != 0) ++i;
    places_[i & (places_.size() - 1)] = static_cast<std::uint32_t>(entry);
  }
}

template <typename Equals>
bool FynStopWordStd8Bit::contains(const FynWordHead& head, Equals&& equals) const {
  for (std::size_t i = head.hash();; ++i) {
    const std::uint32_t place = places_[i & (places_.size() - 1)];
    const bool isFound = equals(entries_[place]);
    // Stops at an empty place or at a match. Otherwise the word sits further on, where index()
    // moved it because its place was taken.
    if (place * !isFound == 0) return isFound;
  }
}

// Every other word of a text is a stop word, so nothing here branches on the answer: the processor would
// guess wrong as often as not.
bool FynStopWordStd8Bit::isStopWord(const FynTextBuffer& word) const {
  const FynWordHead head = FynWordHead::of(word);
  const std::size_t size = word.view().size();
  // A head holds sixteen bytes. Longer words can share one, so they are compared in full; for the
  // others the two halves and the length decide.
  if (size > sizeof head)
    return contains(head, [&](const Entry& entry) { return entry.word == word.view(); });
  return contains(head, [&](const Entry& entry) {
    return ((entry.head.first ^ head.first) | (entry.head.second ^ head.second) |
            (entry.word.size() ^ size)) == 0;
  });
}

std::unique_ptr<FynStopWordIterator> FynStopWordStd8Bit::newStopWordIterator() const {
  return std::make_unique<Iterator>(entries_);
}

// Must agree with storeData() to the byte: four for the count, then the packed words.
std::size_t FynStopWordStd8Bit::dataSize() const {
  std::size_t size = 4;
  for (std::size_t i = 1; i < entries_.size(); ++i) size += qoPackStringSize(entries_[i].word);
  return size;
}

VykMsg* FynStopWordStd8Bit::storeData(FynPackedBuffer& out) const {
  qoPackPutU32(out, static_cast<std::uint32_t>(count()));
  for (std::size_t i = 1; i < entries_.size(); ++i) qoPackPutString(out, entries_[i].word);
  return nullptr;
}

VykMsg* FynStopWordStd8Bit::restoreData(const VykSearchPath&, FynPackedBuffer& in) {
  std::uint32_t good = 0, count = 0;
  return restoreWords(in, good, count) ? nullptr : VykError(LSS_STOPWORD_RESTOREFROM, good, count);
}

bool FynStopWordStd8Bit::restoreWords(FynPackedBuffer& in, std::uint32_t& good, std::uint32_t& count) {
  good = 0;
  qoPackGetU32(in, count);
  // Each word needs at least four bytes, so with 40 left a count of 11 fails before a table is
  // made for it.
  if (count > in.left() / 4) in.fail();
  if (!in.ok()) return false;
  const auto words = qoStrHashCreate(count);
  for (; good < count; ++good) {
    VykString word;
    qoPackGetString(in, word);
    // By now `good` is the number of words read before this one, which the callers put in their
    // messages.
    if (!in.ok() || word.empty() || insert(*words, word)) return false;
  }
  take(*words);
  return true;
}

FynStopWordMultiByte::FynStopWordMultiByte()
    : FynStopWordStd8Bit(OLI_SUBPROTO_LSS_MultiByte, LSS_MultiByte_StopWordList_NAME,
                         LSS_MultiByte_StopWordList_INFO) {}

VykMsg* FynStopWordMultiByte::createFromDef(const VykSearchPath& path, const FynSchemaElt& definition) {
  const FynSchemaElt& settings = parameter(definition);
  const auto width = [&](std::int32_t key) {
    return static_cast<std::uint16_t>(settings.lookup(FynSchemaKey(key)).number());
  };
  minCharBytes_ = width(SCHEMA_KEY_MinCharBytes);
  maxCharBytes_ = width(SCHEMA_KEY_MaxCharBytes);
  VykMsg* message = findFile(path, settings.lookup(FynSchemaKey(SCHEMA_KEY_File)).string());
  // Each message takes the one before as its cause, so one call reports several errors: widths of
  // 1 and 0 give both the second and the third.
  if (minCharBytes_ == 0) message = VykError(message, LSS_MBSTOP_MINCHARSIZE_UNDER, minCharBytes_);
  if (maxCharBytes_ == 0) message = VykError(message, LSS_MBSTOP_MAXCHARSIZE_UNDER, maxCharBytes_);
  if (minCharBytes_ > maxCharBytes_) {
    message = VykError(message, LSS_MBSTOP_RELCHARSIZE, minCharBytes_, maxCharBytes_);
  }
  return message;
}

VykMsg* FynStopWordMultiByte::restoreData(const VykSearchPath&, FynPackedBuffer& in) {
  std::uint32_t good = 0, count = 0;
  if (restoreWords(in, good, count)) return nullptr;
  // If the buffer is still good, a word was refused; otherwise the data ended too early or the
  // count was too high.
  VykMsg* const cause = in.ok() ? VykError(LSS_MBHASHTAB_WORDSIZE, 0) : VykError(LSS_MBHASHTAB_RESTORE_EOB);
  return VykError(cause, LSS_MBHASHTAB_RESTORE_COUNT, good, count);
}
