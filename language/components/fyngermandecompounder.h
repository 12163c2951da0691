// FynGermanDecompounder: splits German compound words with a dictionary of the words that they are made of.
//
// Stored: the name of the dictionary as the definition gives it (u32 length, bytes), and u32 how deep words
// are split, all ones without a limit. The dictionary itself is not: it must be there, the same as ever,
// whenever the database is opened.
#pragma once

#include <optional>

#include "language/components/fyngermancracker.h"
#include "language/framework/fynprotocols.h"

class FynGermanDecompounder : public FynDecompounder {
 public:
  FynGermanDecompounder();
  FynLocale locale() const override;
  // The definition names the dictionary; "Splits" may be a number, "lookup" (0) or "unlimited".
  VykMsg* createFromDef(const VykSearchPath& path, const FynSchemaElt& definition) override;
  VykMsg* decompound(const FynToken& word, FynTokenList& parts) override;

 protected:
  std::size_t dataSize() const override { return qoPackStringSize(dictionary_) + 4; }
  VykMsg* storeData(FynPackedBuffer& out) const override;
  VykMsg* restoreData(const VykSearchPath& path, FynPackedBuffer& in) override;

 private:
  static constexpr std::int32_t unlimited = -1;

  VykMsg* open(const VykSearchPath& path);
  VykMsg* readSplits(const FynSchemaElt& setting, VykMsg* cause);

  VykString dictionary_;
  std::int32_t splits_ = unlimited;
  std::optional<FynGermanCracker> cracker_;
  FynGermanCracker::Parts texts_;  // of the parts of one word
};
