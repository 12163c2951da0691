// Makes the language system of a new database from its settings.
//
// "LanguageSystem" in the database's schema names a language, a character set and perhaps a territory. They
// lead to the file lss.fyn in library directory/character set/language[/territory], which holds the
// definition: one component for each job. The definition takes the place of the short form in the schema and
// is stored with it.
#pragma once

#include "language/framework/fynlanguagesystem.h"

// Whether a setting may name a directory: it must be one, and no way out of the library.
bool FynIsDirectoryName(const VykString& name);

class FynLanguageSystemCreator {
 public:
  FynLanguageSystemCreator(const VykString& libraryDirectory, const VykString& databaseDirectory)
      : libraryDirectory_(libraryDirectory), databaseDirectory_(databaseDirectory) {}

  // Puts the full definition into the schema.
  VykMsg* resolve(FynSchema& schema) const;
  VykMsg* create(FynSchema& schema, VykPointer<FynLanguageSystem>& languageSystem) const;

 private:
  VykMsg* chooseLanguage(FynSchemaElt& settings) const;
  VykMsg* readDefinition(const FynSchemaElt& settings, FynSchemaElt& definition, VykString& directory) const;
  VykMsg* make(const FynSchemaElt& entry, VykPointer<FynLanguageSystem>& languageSystem) const;

  VykString libraryDirectory_, databaseDirectory_;
};
