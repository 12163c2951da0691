// FynLanguageSystem: the one interface through which the engine handles language.
//
// Each database has one. Indexing and search turn text into tokens with it, bring words into canonical form,
// and turn them into the keys of the dictionary and back.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "language/framework/fyncomponent.h"
#include "language/framework/fynprotocols.h"
#include "language/framework/fyntoken.h"
#include "schema/fynschemadb.h"

class FynLanguageSystem : public FynLangSysRTTI, public FynNameCanonizer {
 public:
  // What a scan does beside finding words.
  enum ScanFlag : unsigned {
    decompoundWords = 1,
    stemWords = 2,
    keepDelimiters = 4,  // tokens for what stands between the words
    keepStopWords = 8,   // marked, in place of taken out
  };

  virtual bool hasStemmer() const = 0;
  virtual bool hasDecompounder() const = 0;
  virtual bool hasCognateGenerator() const = 0;

  // Scans the text from its position into the list, which is emptied first, until the list is full or the
  // text is used up: call again while the position is below the length. A text whose position is 0 is brought
  // into canonical form as a whole before.
  //
  // A stop word at the end of the text stays in the list, marked, as it may go on in the next text;
  // `firstTruncated` is the first token that may, or -1. A message stops the scan; the tokens made so far
  // stay.
  virtual VykMsg* scanTokens(FynTextBuffer& text, FynTokenList& tokens, std::int32_t& firstTruncated,
                             unsigned flags) = 0;

  // From the position, in place.
  virtual VykMsg* canonize(FynTextBuffer& text) = 0;
  VykMsg* canonize(VykString& text);
  VykString canonicalName(const VykString& name) override;

  virtual VykMsg* sortableKey(std::string_view text, std::string& key, std::size_t maximum = 0) = 0;
  virtual VykMsg* textFromKey(std::string_view key, FynTextBuffer& text) = 0;
  // The word behind a key, as an index term.
  virtual VykMsg* tokenFromKey(std::string_view key, bool stemmed, FynToken& token) = 0;

  // Whether stemming is worth while: long enough, and no digit.
  virtual bool isStemmable(std::string_view text) const = 0;
  virtual VykMsg* stemToken(FynToken& token) = 0;
  // What a stem and all its words begin with, `word` among them: behind it they may have other letters, as
  // RELIABLE and RELIABILITY do.
  static std::string_view beginningOf(std::string_view stem, std::string_view word);
  virtual VykMsg* decompound(const FynToken& word, FynTokenList& parts) = 0;
  virtual VykMsg* makeCognateIterator(const FynToken& word, bool keysStemmed, FynDictionary& dictionary,
                                      std::unique_ptr<FynCognateIterator>& iterator) = 0;

  virtual const FynStringOps& stringOps() const = 0;
  virtual const FynParagraphScanner& paragraphScanner() const = 0;
  virtual const FynStopWordList& stopWords() const = 0;

 protected:
  FynLanguageSystem(std::int32_t subProtocol, std::int32_t name, std::int32_t info)
      : FynLangSysRTTI(OLI_PROTO_LSS_LanguageSystem, subProtocol, name, info) {}
};
