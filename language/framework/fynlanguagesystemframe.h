// FynLanguageSystemFrame: the standard language system. It holds one component for each job and runs them in
// a fixed order:
//
//   canonize the whole text -> find the words -> canonize each -> stop words -> split compounds -> numbers ->
//   stems
//
// Stored: the identification, language, territory and character set (u32 length, bytes), then ten components,
// each as u32 size and that many bytes; a size of 0 stands for a component that the system does not have.
#pragma once

#include "language/framework/fynlanguagesystem.h"
#include "language/framework/fynwordhead.h"

class FynLanguageSystemFrame : public FynLanguageSystem {
 public:
  FynLanguageSystemFrame();

  FynLocale locale() const override { return locale_; }
  std::uint16_t minBytesPerChar() const override { return minBytesPerChar_; }
  std::uint16_t maxBytesPerChar() const override { return maxBytesPerChar_; }
  VykMsg* createFromDef(const VykSearchPath& path, const FynSchemaElt& definition) override;

  bool hasStemmer() const override { return bool(stemmer_); }
  bool hasDecompounder() const override { return bool(decompounder_); }
  bool hasCognateGenerator() const override { return bool(cognateGenerator_); }
  VykMsg* scanTokens(FynTextBuffer& text, FynTokenList& tokens, std::int32_t& firstTruncated,
                     unsigned flags) override;
  using FynLanguageSystem::canonize;
  VykMsg* canonize(FynTextBuffer& text) override;
  VykMsg* sortableKey(std::string_view text, std::string& key, std::size_t maximum) override;
  VykMsg* textFromKey(std::string_view key, FynTextBuffer& text) override;
  VykMsg* tokenFromKey(std::string_view key, bool stemmed, FynToken& token) override;
  bool isStemmable(std::string_view text) const override;
  VykMsg* stemToken(FynToken& token) override;
  VykMsg* decompound(const FynToken& word, FynTokenList& parts) override;
  VykMsg* makeCognateIterator(const FynToken& word, bool keysStemmed, FynDictionary& dictionary,
                              std::unique_ptr<FynCognateIterator>& iterator) override;
  const FynStringOps& stringOps() const override { return *stringOps_; }
  const FynParagraphScanner& paragraphScanner() const override { return *paragraphScanner_; }
  const FynStopWordList& stopWords() const override { return *stopWordList_; }

 protected:
  std::size_t dataSize() const override;
  VykMsg* storeData(FynPackedBuffer& out) const override;
  VykMsg* restoreData(const VykSearchPath& path, FynPackedBuffer& in) override;

  // For a system that puts its components together itself.
  FynLanguageSystemFrame(std::int32_t subProtocol, std::int32_t name, std::int32_t info);

  FynLocale locale_;
  std::uint16_t minBytesPerChar_ = 0, maxBytesPerChar_ = 0;  // those of the first component
  VykPointer<FynStringOps> stringOps_;
  VykPointer<FynCanonizer> preCanonizer_, postCanonizer_;
  VykPointer<FynWordScannerProtocol> wordScanner_;
  VykPointer<FynStemmerProtocol> stemmer_;
  VykPointer<FynDecompounder> decompounder_;
  VykPointer<FynCognateGenerator> cognateGenerator_;
  VykPointer<FynCollator> collator_;
  VykPointer<FynStopWordList> stopWordList_;
  VykPointer<FynParagraphScanner> paragraphScanner_;

 private:
  enum Need { required, optional };

  template <typename Component>
  VykMsg* create(VykPointer<Component>& component, const VykSearchPath& path, const FynSchemaElt& settings,
                 std::int32_t key, Need need);
  template <typename Component>
  VykMsg* restore(VykPointer<Component>& component, const VykSearchPath& path, FynPackedBuffer& in,
                  std::int32_t name, Need need);
  // Calls visit(component, its key in a definition, its name in messages, need) for each in the order in
  // which they are stored, until one returns a message.
  template <typename Self, typename Visit>
  static VykMsg* eachComponent(Self& self, Visit&& visit);
  VykMsg* adopt(const FynLangSysRTTI& component);

  VykMsg* precanonize(FynTextBuffer& text);
  VykMsg* processTokens(FynTokenList& tokens, unsigned flags);
  // Takes them out, too, where they are not to be kept.
  void markStopWords(FynTokenList& tokens, unsigned flags) const;
  VykMsg* splitCompounds(FynTokenList& tokens, unsigned flags);
  // Adds a word to `split_`, or the parts that it comes apart into.
  VykMsg* addSplit(FynToken& word, unsigned flags);
  VykMsg* stem(FynToken& token);

  FynTokenList parts_;  // of one compound word
  FynTokenList split_;  // a scan's words with such parts in their places
  // Short words and their stems, at a place that the word decides: most words of a text have been there
  // before, and to compare one costs a fraction of stemming it.
  struct KnownStem {
    FynWordHead word, stem;
    std::int32_t wordLength, stemLength;
    bool isStemmed;
  };
  std::vector<KnownStem> stems_;
};
