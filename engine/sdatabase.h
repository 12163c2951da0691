// sDatabase: an open database, as the C API hands it to the application.
//
// This is what the text and word functions ask of one. The engine's database object is one.
#pragma once

#include "language/framework/fynlanguagesystem.h"

struct sDatabase {
  virtual ~sDatabase() = default;

  // Stays in use as long as somebody holds a reference.
  virtual FynLanguageSystem& languageSystem() = 0;
  // Whether the words of the index are stemmed.
  virtual bool indexIsStemmed() const = 0;
};
