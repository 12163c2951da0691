// What an index holds, whether it is sound, and how it fills its files.
#include "database/fynindexverifier.h"
#include "engine/api/boundary.h"

int sVerifyDB(sDatabase* handle, unsigned options, const char* firstWord, int most, int step) {
  return FynWithDatabase(handle, int{FynIndexVerifier::errors}, [&](FynClientDatabase& database) {
    const FynReading reading(database);
    if (!reading) return int{FynIndexVerifier::errors};
    return int{FynIndexVerifier(database, options).verify(firstWord ? firstWord : "", step, most)};
  });
}
