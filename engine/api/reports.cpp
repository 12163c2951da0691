// What an index holds, whether it is sound, and how it fills its files.
#include "database/fynindexcomparison.h"
#include "database/fynindexdump.h"
#include "database/fynindexstatistics.h"
#include "database/fynindexverifier.h"
#include "engine/api/boundary.h"
#include "platform/fynhost.h"

namespace {

// Reports tell of all fields.
bool mayReport(const FynClientDatabase& database) {
  if (database.mayShowAll()) return true;
  database.handler().warning("%s", FynSystemString(refusedLine));
  return false;
}

}  // namespace

// A refusal gives the same value as errors found, so a caller cannot take it for a sound index.
// most and step change places on their way to verify.
int sVerifyDB(sDatabase* handle, unsigned options, const char* firstWord, int most, int step) {
  constexpr int failure = FynIndexVerifier::errors;
  return FynWithReading(handle, failure, [&](FynClientDatabase& database) {
    if (!mayReport(database)) return failure;
    return int{FynIndexVerifier(database, options).verify(firstWord ? firstWord : "", step, most)};
  });
}

int sStuffDB(sDatabase* handle) {
  return FynWithReading(handle, 0, [](FynClientDatabase& database) {
    FynIndexStatistics statistics(database);
    VykMsg* cause = statistics.measure();
    if (!cause) statistics.tell();
    VykReportTrouble(cause);
    // The result is 1 also when measuring failed; the cause then goes to VykReportTrouble and no
    // statistics are told.
    return 1;
  });
}

// A result of 1 means that no comparison was made or finished. Differences are told to the client
// and still give 0.
int sCompareDB(sDatabase* firstHandle, sDatabase* secondHandle, int options) {
  constexpr int listsWords = 2;
  return FynCall(1, [&] {
    FynClientDatabase* first = FynFindOpenDatabase(firstHandle);
    FynClientDatabase* second = first ? FynFindOpenDatabase(secondHandle) : nullptr;
    if (!second) return 1;
    // Both stay held for reading until the comparison is over; the two may be the same database.
    const FynReading firstReading(*first), secondReading(*second);
    if (!firstReading || !secondReading || !mayReport(*first) || !mayReport(*second)) return 1;
    VykMsg* cause = FynIndexComparison(*first, *second).compare((options & listsWords) != 0);
    VykReportTrouble(cause);
    return int{cause != nullptr};
  });
}

int sDumpDB(sDatabase* handle, int level) {
  return FynWithReading(handle, 0, [&](FynClientDatabase& database) {
    if (!mayReport(database)) return 0;
    FynDumpIndex(database, level);
    return 1;
  });
}
