// FynCollatorStd8Bit: the collator whose key is the word itself.
#pragma once

#include "language/framework/fynprotocols.h"

class FynCollatorStd8Bit : public FynCollator {
 public:
  FynCollatorStd8Bit();
  FynLocale locale() const override;
  VykMsg* sortableKey(std::string_view text, std::string& key, std::size_t maximum) override;
  VykMsg* textFromKey(std::string_view key, FynTextBuffer& text) override;
};
