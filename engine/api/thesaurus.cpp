// The thesaurus of a database.
#include "engine/api/boundary.h"

// Gives 1 only when the schema names a thesaurus and there is a struct to fill; otherwise 0, with
// the struct left untouched.
int sGetThesNameDB(sDatabase* handle, sTHEStag* thesaurus) {
  return FynWithDatabase(handle, 0, [thesaurus](FynClientDatabase& database) {
    const FynSchemaElt named = database.schema().value(SCHEMA_KEY_Thesaurus).at(1);
    if (!thesaurus || named.isNil()) return 0;
    FynPut(thesaurus->name, named.at(1).string());
    FynPut(thesaurus->file, named.at(2).string());
    return 1;
  });
}
