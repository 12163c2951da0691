// The searches that a client has made.
#include <algorithm>
#include <string>

#include "engine/api/boundary.h"
#include "platform/fynhost.h"
#include "platform/qostring.h"

namespace {

// Value and owner are set last, so an unknown database or a query that is refused leaves both as
// they were.
VykMsg* setEntry(const FynEnvironment& environment, FynHitList& hits, const sHISTORYtag& entry) {
  // An application may still have the handle of a database that is gone.
  const auto isThis = [&entry](const auto& database) { return database.get() == entry.database; };
  // The handle is only compared with those of the known databases and not followed until one
  // matches, since it may point to freed memory.
  const auto found = std::ranges::find_if(environment.databases(), isThis);
  if (found == environment.databases().end() || !(*found)->isOpen()) return VykError(FYN_NOT_OPEN, "");
  // The length is limited to the array, as a query that fills it has no terminator.
  if (VykMsg* cause = hits.setQuery({entry.query, strnlen(entry.query, sizeof entry.query)})) return cause;
  hits.value = static_cast<std::int32_t>(entry.value);
  hits.owner = entry.database;
  return nullptr;
}

// The current hits of an open database; null when there are none.
FynHitList* hitsOf(sDatabase* handle) {
  FynClientDatabase* database = FynFindOpenDatabase(handle);
  return database ? database->hits() : nullptr;
}

}  // namespace

int sNumHistory(sEnvironment* handle) {
  return FynWithEnvironment(handle, 0,
                            [](FynEnvironment& environment) { return environment.history().count(); });
}

int sTellHistory(sEnvironment* handle) {
  return FynWithEnvironment(handle, 0,
                            [](FynEnvironment& environment) { return environment.history().cursor; });
}

// Failure and the very beginning both return 0; only message 1167 tells them apart.
int sSeekHistory(sEnvironment* handle, int whence, int offset) {
  return FynWithEnvironment(handle, 0, [&](FynEnvironment& environment) {
    FynHistoryList& history = environment.history();
    const int result = qoListSeek(history.count(), history.cursor, whence, offset);
    if (result < 0) environment.handler().internal(1167);
    return std::max(result, 0);
  });
}

// Reads the entry after the cursor and moves on, so calls in a row go through the list until one
// returns 0 at its end.
int sGetHistory(sEnvironment* handle, sHISTORYtag* entry) {
  return FynWithEnvironment(handle, 0, [entry](FynEnvironment& environment) {
    FynHistoryList& history = environment.history();
    if (!entry || history.cursor < 0 || history.cursor >= history.count()) return 0;
    // The cursor counts from 0 and entries from 1: with the cursor at 0 this reads entry 1 and
    // then sets the cursor to 1.
    const std::int32_t number = history.cursor + 1;
    const FynHitList* hits = history.entry(number);
    std::string query;
    // On failure the cursor does not move, so the next call meets the same entry again.
    if (VykMsg* cause = hits->getQuery(query)) {
      VykReportWarning(cause);
      environment.handler().internal(1169, number);
      return 0;
    }
    *entry = {};
    // std::string::copy adds no terminator. It comes from the zeroed structure, unless the query
    // fills the whole array.
    query.copy(entry->query, sizeof entry->query);
    entry->value = static_cast<unsigned>(hits->value);
    entry->number = number;
    entry->saved = hits->saved;
    entry->hitCount = hits->hitCount();
    entry->database = hits->owner;
    history.cursor = number;
    return 1;
  });
}

int sAddHistory(sEnvironment* handle, const sHISTORYtag* entry) {
  return FynWithEnvironment(handle, 0, [entry](FynEnvironment& environment) {
    FynHistoryList& history = environment.history();
    if (!entry) return 0;
    // The new entry is completed before it joins the list, so a failure leaves the history
    // unchanged.
    const VykPointer<FynHitList> hits(new FynHitList(history.queries(), false));
    if (VykMsg* cause = setEntry(environment, *hits, *entry)) {
      VykReportWarning(cause);
      // The message names the number that the entry would have had.
      environment.handler().internal(1946, history.count() + 1);
      return 0;
    }
    history.append(hits);
    return history.count();
  });
}

// The entry is found by its number, counted from 1. Only query, value and database are taken over;
// the saved mark and the hit count in the structure are ignored.
int sUpdHistory(sEnvironment* handle, const sHISTORYtag* entry) {
  return FynWithEnvironment(handle, 0, [entry](FynEnvironment& environment) {
    FynHitList* hits = entry ? environment.history().entry(entry->number) : nullptr;
    if (!hits) {
      environment.handler().internal(1798);
      return 0;
    }
    if (FynSucceeds([&] { return setEntry(environment, *hits, *entry); })) return 1;
    environment.handler().internal(1179, entry->number);
    return 0;
  });
}

int sFreeHitsHistory(sEnvironment* handle, int number) {
  return FynWithEnvironment(handle, 0, [number](FynEnvironment& environment) {
    // While the environment is not free the call does nothing and returns 0, as it does for an
    // unknown number.
    FynHitList* hits = environment.isFree() ? environment.history().entry(number) : nullptr;
    if (hits) hits->releaseHits();
    return int{hits != nullptr};
  });
}

int sClearHistory(sEnvironment* handle) {
  return FynWithEnvironment(handle, 0,
                            [](FynEnvironment& environment) { return int{environment.history().clear()}; });
}

int sSaveHistory(sEnvironment* handle, const char* file) {
  return FynWithEnvironment(handle, 0, [file](FynEnvironment& environment) {
    // A null file name gives 0 before the history is touched.
    return int{file && environment.history().save(file)};
  });
}

int sRestoreHistory(sEnvironment* handle, const char* file) {
  return FynWithEnvironment(handle, 0, [file](FynEnvironment& environment) {
    return int{file && environment.history().restore(file)};
  });
}

int sSaveAsHitsDB(sDatabase* handle) {
  return FynWithDatabase(handle, 0, [](FynClientDatabase& database) {
    if (!database.hits()) {
      database.handler().internal(1942);
      return 0;
    }
    // Marks the current hits, which sGetHistory then shows as saved.
    database.hits()->saved = true;
    return 1;
  });
}

int sDwnLdHitsDB(sDatabase* handle, sHITtag* target, int capacity) {
  return FynCall(0, [&] {
    const FynHitList* hits = hitsOf(handle);
    // A search may be there without a list of hits, so both are tested.
    if (!hits || !hits->hits() || !target) return 0;
    FynDynArrayReader reader(*hits->hits());
    int count = 0;
    // The capacity is checked before the next hit is fetched, so a capacity of 0 or less writes
    // nothing. The result is the number copied, which may be less than the number of hits.
    for (const FynHit* hit; count < capacity && (hit = static_cast<const FynHit*>(reader.next())); ++count) {
      target[count] = {hit->document, hit->flag, hit->score};
    }
    return count;
  });
}
