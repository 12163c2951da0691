// FynAccessRights: who may open a database, and which fields he may search and see. They stand in a file
// beside it, "path.aut":
//
//   bob   DATABASE ALL    READ        FULL, READ or WRITE
//   bob   FIELD    notes  SEARCH      what is left of the field: FULL, SEARCH, DISPLAY or NONE
//
// The words are lines of the defaults file. All are compared without regard to case, and a password has no
// blanks in it; a field has its whole name, in quotes where that has blanks. Every field line of a password
// counts: with one that names no field he is refused.
//
// An administrator writes the file, and the creation of the database protects it: then it begins with a mark
// and the salt, and has hashes in the place of passwords. All have one salt, so that opening costs one hash.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "schema/fynschemadb.h"

class FynAccessRights {
 public:
  enum Answer { refused, granted };

  VykMsg* read(const VykString& file);
  bool isProtected() const { return isProtected_; }
  // Whether somebody may open the database, and no line about it has a mistake.
  bool isSound() const;
  // Puts hashes in the place of passwords. `record` gets 16 digits that the database keeps: no other file has
  // them, whatever becomes of the lines of this one.
  VykMsg* protect(std::string& record);
  // Whether the database with that record goes with this file; of an earlier version nobody can say.
  bool isFor(std::string_view record) const;
  // The whole file, as it is to be stored.
  std::string text() const;

  // How the lines name who has the password; empty for nobody. Only protected files know anybody.
  VykMsg* identify(std::string_view password, std::string& user) const;
  // Whether he may open the database in that mode. Then the schema knows what he may not do with the fields,
  // and nothing else that was withdrawn before.
  VykMsg* apply(const std::string& user, FynMode mode, FynNameCanonizer& canonizer, FynSchema_Db& schema,
                Answer& answer) const;

 private:
  using Line = std::vector<std::string>;

  bool isProtected_ = false;
  std::string salt_;
  std::vector<Line> lines_;
};
