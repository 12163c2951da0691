// FynCogGenStd8Bit: finds the words of an index that have the stem of a given one.
#pragma once

#include "language/framework/fynlanguagesystem.h"

class FynCogGenStd8Bit : public FynCognateGenerator {
 public:
  FynCogGenStd8Bit();
  FynLocale locale() const override;
  // Reads the words that begin like the stem, once. Where one of two stems begins with the other, they agree.
  VykMsg* makeIterator(const FynToken& word, bool keysStemmed, FynDictionary& dictionary,
                       std::unique_ptr<FynCognateIterator>& iterator) override;
};
