// FynStemCircleNoetics: the French and the Spanish stemmer. Both follow rules that a file gives when a
// database is created.
//
// Stored: u32 length and the bytes of that file, so that the database needs it no more.
#pragma once

#include <string>

#include "language/components/fynstemrules.h"
#include "language/framework/fynlanguagesystem.h"

// The rules of one language, with the text that they were read from.
class FynCNSMorphology {
 public:
  // Finds and reads the rules of "French" or "Spanish", whatever the case; the language has its own file
  // where no name is given.
  VykMsg* load(const VykSearchPath& path, const VykString& language, const VykString& fileName = {});
  // In place. A word that no rule changes stays.
  VykMsg* stem(FynTextBuffer& word);

  std::size_t storedSize() const { return 4 + text_.size(); }
  void storeOn(FynPackedBuffer& out) const;
  VykMsg* restoreFrom(FynPackedBuffer& in);

 private:
  std::string text_;
  FynStemRules rules_;
};

class FynStemCircleNoetics : public FynStemmerProtocol {
 public:
  FynStemCircleNoetics();
  FynLocale locale() const override;
  // The definition names the language and may name its file.
  VykMsg* createFromDef(const VykSearchPath& path, const FynSchemaElt& definition) override;
  VykMsg* setLanguageSystem(FynLanguageSystem& system) override;
  std::size_t minimumLength() const override { return 3; }
  VykMsg* stem(FynToken& token) override;

 protected:
  std::size_t dataSize() const override { return morphology_.storedSize(); }
  VykMsg* storeData(FynPackedBuffer& out) const override;
  VykMsg* restoreData(const VykSearchPath& path, FynPackedBuffer& in) override;

 private:
  FynCNSMorphology morphology_;
  FynLanguageSystem* system_ = nullptr;
};
