/*
 * Keeps a German word list in memory and finds words, and the words that others begin with, by
 * hash. open() reads a tree file once per name: read() copies the words in key order, then index()
 * links each word to the longest one that begins it and fills the hash table. The order matters,
 * since the links and before() rely on sorted words that no longer move. make() writes such a file
 * from a map of words and records.
 */
#include "language/components/fyngermandictionary.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <memory>

#include "resources/iss.h"
#include "resources/lss.h"
#include "storage/fynbtreefile.h"

namespace {

constexpr const char* treeName = "FynGermanDictionary";
constexpr std::uint32_t extendKB = 5;

// The hash of a text that has one letter more.
std::uint64_t hashOn(std::uint64_t hash, char letter) {
  return (hash + static_cast<unsigned char>(letter) + 1) * 0x9E3779B97F4A7C15U;
}

// Bits 16 to 47, while the place in the table comes from the top bits. Comparing them first saves
// most comparisons of text.
std::uint32_t checkOf(std::uint64_t hash) {
  return static_cast<std::uint32_t>(hash >> 16);
}

// Starts the transaction of a storage file and of the tree in it.
VykMsg* start(FynPageManager& file, FynBTreeFile& tree, FynMode mode) {
  if (tree.ctError()) return VykError(tree.ctError(), LSS_GDICT_BTREE_CTOR, file.fileName());
  VykMsg* cause = tree.start(mode, false);
  return cause ? VykError(cause, LSS_GDICT_BTREE_START, file.fileName()) : nullptr;
}

VykMsg* start(FynPageManager& file, FynMode mode) {
  if (file.ctError()) return VykError(file.ctError(), LSS_GDICT_PGMGR_CTOR, file.fileName());
  if (file.start(mode) == qoTransSuccess) return nullptr;
  return VykError(VykError(LSS_GDICT_qoTransError, file.fileName()), LSS_GDICT_STARTTRANS, file.fileName());
}

}  // namespace

// Accepts a record only if it is sound to its last byte; otherwise the word counts as left open.
// "\1\2\4STAU\3BAU" has 11 bytes: end goes from 2 to 7 to 11 and meets the size.
FynGermanDecomp::FynGermanDecomp(std::string_view record) {
  if (record.size() < 2 || (record[0] & cracked) == 0) return;
  const auto count = static_cast<unsigned char>(record[1]);
  std::size_t end = 2;
  for (unsigned i = 0; i < count; ++i) {
    if (end >= record.size() || record[end] == 0) return;
    end += 1U + static_cast<unsigned char>(record[end]);
  }
  // No bytes may be left over, and the flag for no parts must agree with the count.
  if (end == record.size() && ((record[0] & empty) != 0) == (count == 0)) record_ = record;
}

// The count and each length take one byte, so there may be at most 255 parts, each of 1 to 255
// letters.
std::string FynGermanDecomp::record(std::span<const std::string> parts) {
  std::string record = {static_cast<char>(parts.empty() ? cracked | empty : cracked),
                        static_cast<char>(parts.size())};
  for (const std::string& part : parts) record += static_cast<char>(part.size()) + part;
  return record;
}

// The views point into the record, which must outlive them. Returns false when there are no parts,
// be the word whole or left open.
bool FynGermanDecomp::appendTo(std::vector<std::string_view>& parts) const {
  for (std::size_t at = 2; at < record_.size(); at += parts.back().size() + 1) {
    parts.push_back(record_.substr(at + 1, static_cast<unsigned char>(record_[at])));
  }
  return hasParts();
}

VykMsg* FynGermanDictionary::open(const VykString& fileName, const FynGermanDictionary*& dictionary) {
  static std::map<VykString, std::unique_ptr<const FynGermanDictionary>> all;
  // Looking up a new name makes an empty entry. It stays empty when reading fails, so the next
  // call tries again; once filled, later changes to the file go unnoticed.
  std::unique_ptr<const FynGermanDictionary>& known = all[fileName];
  if (!known) {
    auto made = std::make_unique<FynGermanDictionary>();
    if (VykMsg* cause = made->read(fileName)) return VykError(cause, LSS_GDICT_OPEN);
    made->index();
    known = std::move(made);
  }
  dictionary = known.get();
  return nullptr;
}

VykMsg* FynGermanDictionary::read(const VykString& fileName) {
  FynPageManager file(fileName, fynRead, extendKB);
  if (VykMsg* cause = start(file, fynRead)) return cause;
  FynBTreeFile tree(treeName, &file, 0);
  if (VykMsg* cause = start(file, tree, fynRead)) return cause;
  // The number of keys comes from the file; the file's length bounds it, so that a damaged count
  // cannot ask for huge memory.
  words_.reserve(std::min<std::size_t>(tree.numKeys(), file.length().magnitude() / 4));
  // There is nothing to seek in an empty tree, and an empty dictionary is no error.
  VykMsg* cause = tree.numKeys() == 0 ? nullptr : tree.seek(0, 0);
  for (std::uint32_t i = 0; !cause && i < tree.numKeys(); ++i) {
    std::string_view text, record;
    cause = i == 0 ? tree.current(text, record) : tree.next(text, record);
    // The tree's views do not last beyond this function, so both texts are copied.
    if (!cause) words_.push_back({keep(text), FynGermanDecomp(keep(record))});
  }
  if (!cause) cause = tree.commit();
  if (!cause) cause = file.commit();
  return cause ? VykError(cause, LSS_GDICT_FETCH) : nullptr;
}

std::string_view FynGermanDictionary::keep(std::string_view text) {
  if (text.empty()) return {};
  void* const copy = texts_.allocate(text.size(), 1);
  std::memcpy(copy, text.data(), text.size());
  return {static_cast<const char*>(copy), text.size()};
}

void FynGermanDictionary::index() {
  // More than twice as many places as words: 3 words give 8 places, and none give 2. A free place
  // therefore remains to end each lookup, and the shift below stays under 64.
  const auto bits = static_cast<int>(std::bit_width(2 * words_.size() + 1));
  places_.resize(std::size_t{1} << bits);
  hashBits_ = 64 - bits;
  for (Word& word : words_) {
    // Every word with which this one begins stands among those with which the word before it begins.
    word.head = before(word);
    while (word.head && !word.text.starts_with(word.head->text)) word.head = word.head->head;

    std::uint64_t hash = 0;
    for (const char letter : word.text) hash = hashOn(hash, letter);
    std::size_t i = hash >> hashBits_;
    while (places_[i].word != 0) i = (i + 1) & (places_.size() - 1);
    // Words are numbered from 1, because 0 marks a free place.
    places_[i] = {checkOf(hash), static_cast<std::uint32_t>(&word - words_.data() + 1)};
  }
}

// The hash must be that of the text. Words that share a place stand one after another, so the
// first free place proves that the text is missing.
const FynGermanDictionary::Word* FynGermanDictionary::find(std::string_view text, std::uint64_t hash) const {
  for (std::size_t i = hash >> hashBits_; places_[i].word != 0; i = (i + 1) & (places_.size() - 1)) {
    if (places_[i].check != checkOf(hash)) continue;
    const Word& word = words_[places_[i].word - 1];
    if (word.text == text) return &word;
  }
  return nullptr;
}

const FynGermanDictionary::Word* FynGermanDictionary::find(std::string_view text) const {
  std::uint64_t hash = 0;
  for (const char letter : text) hash = hashOn(hash, letter);
  return find(text, hash);
}

// Finds the longest word that begins the text within `mostLetters`, which must not exceed its
// size. Shorter ones follow through the head links, without another lookup.
const FynGermanDictionary::Word* FynGermanDictionary::findHead(std::string_view text,
                                                               std::size_t mostLetters) const {
  const Word* longest = nullptr;
  std::uint64_t hash = 0;
  for (std::size_t i = 0; i < mostLetters; ++i) {
    hash = hashOn(hash, text[i]);
    // Beginnings too short to be a part are hashed but not looked up.
    if (i + 1 < shortestPart) continue;
    if (const Word* const word = find(text.substr(0, i + 1), hash)) longest = word;
  }
  return longest;
}

VykMsg* FynGermanDictionary::make(const VykString& fileName,
                                  const std::map<std::string, std::string>& words) {
  FynPageManager file(
      fileName,
      {.pageSets = {8,    16,   32,   64,    128,   256,   512,   1024,  1536,  2048,    3072,
                    4096, 6144, 8192, 12288, 16384, 24576, 32768, 49152, 65536, 1048576, 16777216},
       .freeTableCapacity = 10,
       .initialKB = 200},
      extendKB);
  if (VykMsg* cause = start(file, fynWrite)) return cause;
  FynBTreeFile tree(treeName, &file, longestWord, 255, 8192, 1024, 0);
  VykMsg* cause = start(file, tree, fynWrite);
  for (const auto& [word, record] : words) {
    // After an error the loop runs on without inserting, and the first cause is the one reported.
    if (!cause) cause = tree.insert(word, record);
  }
  // The tree is committed before the file that holds it, and readyCommit() comes before the file's
  // commit().
  if (!cause) cause = tree.commit();
  if (!cause) cause = file.readyCommit();
  if (!cause) cause = file.commit();
  return cause ? VykError(cause, LSS_GDICT_UPDATE) : nullptr;
}
