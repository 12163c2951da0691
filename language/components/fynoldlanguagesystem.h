// FynLanguageSystem_Old: the language system of databases that name a tokenizer of earlier versions, one for
// all of canonizing, finding words and stemming. It is the standard system with components that do what the
// tokenizer did; its stop words are those of the defaults file.
//
// Stored: the name of the tokenizer and the character set (u32 length, bytes). The rest comes from the
// library directory again.
#pragma once

#include "language/framework/fynlanguagesystemframe.h"

class FynLanguageSystem_Old final : public FynLanguageSystemFrame {
 public:
  FynLanguageSystem_Old();
  VykMsg* createFromDef(const VykSearchPath& path, const FynSchemaElt& definition) override;
  // Words of three bytes, too, that the stemmer leaves as they are: others may have them as their stem.
  bool isStemmable(std::string_view text) const override;
  VykMsg* stemToken(FynToken& token) override;

 protected:
  std::size_t dataSize() const override;
  VykMsg* storeData(FynPackedBuffer& out) const override;
  VykMsg* restoreData(const VykSearchPath& path, FynPackedBuffer& in) override;

 private:
  VykMsg* assemble(const VykSearchPath& path);
  VykMsg* makeTokenizer(const VykSearchPath& path);
  void foldLetters();
  VykMsg* readTable(const VykSearchPath& path);
  // The name of a data file of the character set.
  VykMsg* dataFile(const char* className, const char* name, VykString& fileName) const;
  VykString guessCharset();

  VykString tokenizer_, charset_;  // as the definition gives them
};
