// For tests and measurements: the language system that a new database gets from the data that is shipped with
// the library.
#pragma once

#include <cstdio>
#include <cstdlib>
#include <string>

#include "language/components/fyncomponents.h"
#include "language/framework/fynlanguagesystemcreator.h"

// Of "english", "german" and so on; or another one from a library directory of the test's own.
inline VykPointer<FynLanguageSystem> makeShippedLanguage(const std::string& language,
                                                         const std::string& libraryDirectory = FYN_RESOURCES,
                                                         const std::string& databaseDirectory = {}) {
  FynRegisterComponents();
  FynTextBuffer text("LanguageSystem = << language = " + language + " Charset = latin1 >>");
  FynSchemaElt entry;
  const VykPointer<FynSchema> schema(new FynSchema(nullptr));
  VykMsg* message = entry.readText(text);
  if (!message) message = schema->insertEntry(entry);
  VykPointer<FynLanguageSystem> system;
  const FynLanguageSystemCreator creator{VykString(libraryDirectory), VykString(databaseDirectory)};
  if (!message) message = creator.create(*schema, system);
  if (message) {
    std::fputs(VykResultMessage(message, "", ": ", "\n").c_str(), stderr);
    std::abort();
  }
  return system;
}
