// What each kind of language component does, beside what all of them do (fyncomponent.h).
//
// Text passes in text buffers, "from the position" meaning the bytes from the buffer's position to its end.
// Components work on bytes of the character set that they serve, and allocate nothing per word.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "language/framework/fyncomponent.h"
#include "language/framework/fyntoken.h"
#include "resources/oli.h"
#include "storage/fyncursor.h"

class FynLanguageSystem;

// What depends on how characters are encoded.
class FynStringOps : public FynLangSysRTTI {
 public:
  // Digits only, and at most 2147483647.
  virtual bool parseUnsigned(std::string_view text, std::uint32_t& value) const = 0;
  virtual bool containsDigit(std::string_view text) const = 0;
  virtual std::size_t countChars(std::string_view text) const = 0;
  // The byte offset of every character.
  virtual void characterOffsets(std::string_view text, std::vector<std::size_t>& offsets) const = 0;

 protected:
  FynStringOps(std::int32_t subProtocol, std::int32_t name, std::int32_t info)
      : FynLangSysRTTI(OLI_PROTO_LSS_StringOps, subProtocol, name, info) {}
};

// Brings text into the form in which it is indexed and compared. Doing it twice changes nothing more.
class FynCanonizer : public FynLangSysRTTI {
 public:
  // Whether the number of bytes can change; such a canonizer cannot serve before the words are found.
  virtual bool changesSize() const = 0;
  // In place, from the position, which stays.
  virtual VykMsg* canonize(FynTextBuffer& text) = 0;

 protected:
  FynCanonizer(std::int32_t subProtocol, std::int32_t name, std::int32_t info)
      : FynLangSysRTTI(OLI_PROTO_LSS_Canonizer, subProtocol, name, info) {}
};

class FynWordScannerProtocol : public FynLangSysRTTI {
 public:
  struct Word {
    std::size_t start, end;
    bool maybeTruncated;  // it runs into the end of the text
  };
  // Finds the words from `position` on, which moves behind the last of them, until `words` is full or the
  // text ends. Gives their number; one that is empty only says how far the scan came.
  virtual std::size_t nextWords(std::string_view text, std::size_t& position,
                                std::span<Word> words) const = 0;

 protected:
  FynWordScannerProtocol(std::int32_t subProtocol, std::int32_t name, std::int32_t info)
      : FynLangSysRTTI(OLI_PROTO_LSS_WordScanner, subProtocol, name, info) {}
};

class FynStemmerProtocol : public FynLangSysRTTI {
 public:
  // The system whose canonical form the words have; it outlives the stemmer.
  virtual VykMsg* setLanguageSystem(FynLanguageSystem& system) = 0;
  // The shortest word that is stemmed, in characters.
  virtual std::size_t minimumLength() const = 0;
  // In place; the token is marked stemmed, also when it was too short. A stemmed one stays as it is. A word
  // always has the same stem, so the caller may keep it.
  virtual VykMsg* stem(FynToken& token) = 0;

 protected:
  FynStemmerProtocol(std::int32_t subProtocol, std::int32_t name, std::int32_t info,
                     std::int32_t otherVendor = 0)
      : FynLangSysRTTI(OLI_PROTO_LSS_Stemmer, subProtocol, name, info, otherVendor) {}
};

class FynDecompounder : public FynLangSysRTTI {
 public:
  // The parts of a compound word, each with the source of the whole; fewer than two when it is none.
  virtual VykMsg* decompound(const FynToken& word, FynTokenList& parts) = 0;

 protected:
  FynDecompounder(std::int32_t subProtocol, std::int32_t name, std::int32_t info)
      : FynLangSysRTTI(OLI_PROTO_LSS_Decompounder, subProtocol, name, info) {}
};

class FynDictionary;

// Walks words of a dictionary; the generators that make one say which.
class FynCognateIterator : public FynCursor {
 public:
  // The word at the position; OLI_ITERATOR_ATEND behind the last one.
  virtual VykMsg* current(FynToken& token) = 0;
};

class FynCognateGenerator : public FynLangSysRTTI {
 public:
  // Walks the words of the dictionary that are related to this one. Where `keysStemmed`, they are stems
  // already.
  virtual VykMsg* makeIterator(const FynToken& word, bool keysStemmed, FynDictionary& dictionary,
                               std::unique_ptr<FynCognateIterator>& iterator) = 0;

 protected:
  FynCognateGenerator(std::int32_t subProtocol, std::int32_t name, std::int32_t info)
      : FynLangSysRTTI(OLI_PROTO_LSS_CognateGenerator, subProtocol, name, info) {}
};

// Turns words into keys whose byte order is the order of the index, and back.
class FynCollator : public FynLangSysRTTI {
 public:
  // A maximum above 0 cuts the key to that many bytes.
  virtual VykMsg* sortableKey(std::string_view text, std::string& key, std::size_t maximum) = 0;
  virtual VykMsg* textFromKey(std::string_view key, FynTextBuffer& text) = 0;

 protected:
  FynCollator(std::int32_t subProtocol, std::int32_t name, std::int32_t info)
      : FynLangSysRTTI(OLI_PROTO_LSS_Collator, subProtocol, name, info) {}
};

// Walks a stop-word list, from word 0.
class FynStopWordIterator {
 public:
  virtual ~FynStopWordIterator() = default;
  // The next word; false at the end.
  virtual bool next(std::string_view& word) = 0;
  virtual void rewind() = 0;
};

class FynStopWordList : public FynLangSysRTTI {
 public:
  // Reads the words that the definition names, in the canonical form of that system. Not needed after a
  // restore.
  virtual VykMsg* bind(FynLanguageSystem& system) = 0;
  virtual bool isStopWord(const FynTextBuffer& word) const = 0;
  virtual std::size_t count() const = 0;
  virtual VykMsg* addWord(std::string_view word) = 0;
  virtual std::unique_ptr<FynStopWordIterator> newStopWordIterator() const = 0;

 protected:
  FynStopWordList(std::int32_t subProtocol, std::int32_t name, std::int32_t info)
      : FynLangSysRTTI(OLI_PROTO_LSS_StopWordList, subProtocol, name, info) {}
};

class FynParagraphScanner : public FynLangSysRTTI {
 public:
  struct Markers {
    std::size_t count;
    std::size_t lastEnd;  // the offset of the last byte of the last marker, when there is one
    bool pending;         // the range ends inside what may become a marker
  };
  virtual Markers scanParagraphs(std::string_view text, std::size_t from, std::size_t to) const = 0;
  virtual std::string_view paragraphMarker() const = 0;

 protected:
  FynParagraphScanner(std::int32_t subProtocol, std::int32_t name, std::int32_t info)
      : FynLangSysRTTI(OLI_PROTO_LSS_ParagraphScan, subProtocol, name, info) {}
};
