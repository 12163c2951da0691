// FynCollatorWeighted8Bit: the collator that sorts words by weights (`FynCharWeightsTable`). A rule file
// gives them when a database is created; from then on they are stored with it.
//
// A key is made of the primary weights, a zero byte, the secondary weights, the word itself where its weights
// do not lead back to it, and three bytes: the lengths of word, secondary and primary weights.
#pragma once

#include "language/components/fyncharweights.h"
#include "language/framework/fynprotocols.h"

class FynCollatorWeighted8Bit : public FynCollator {
 public:
  FynCollatorWeighted8Bit();
  FynLocale locale() const override;
  VykMsg* createFromDef(const VykSearchPath& path, const FynSchemaElt& definition) override;
  // Without a maximum, a word whose parts need more than 255 bytes is refused. With one, each part is cut.
  VykMsg* sortableKey(std::string_view text, std::string& key, std::size_t maximum) override;
  VykMsg* textFromKey(std::string_view key, FynTextBuffer& text) override;

 protected:
  std::size_t dataSize() const override { return table_.storedSize(); }
  VykMsg* storeData(FynPackedBuffer& out) const override;
  VykMsg* restoreData(const VykSearchPath& path, FynPackedBuffer& in) override;

 private:
  FynCharWeightsTable table_;
  std::string primary_, secondary_;  // of the word at hand
};
