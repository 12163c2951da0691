// Databases as a whole: opening, making, describing and closing them.
#include <algorithm>
#include <cstring>
#include <string_view>

#include "engine/api/boundary.h"
#include "platform/fynhost.h"
#include "platform/qostring.h"

namespace {

// Lists, opens, makes, describes, changes and closes the databases of an environment for callers
// of the C interface. The calls run their work inside FynWithEnvironment() or FynCall() and give a
// number back. Walking the list goes through the environment's listCursor, which next() moves on
// and sFindDBL() sets, so these calls affect one another. Opening, deleting and removing by name
// go through take() first. A database that has been opened or made ends in fillStatus(), which
// hands out the address of the listed database as the handle for later calls.
std::int32_t countOf(const FynEnvironment& environment) {
  return static_cast<std::int32_t>(environment.databases().size());
}

// The database at the cursor, which moves on; null at the end.
FynClientDatabase* next(FynEnvironment& environment) {
  // With three databases a cursor of 2 gives the third and becomes 3; further calls then give null
  // and leave it at 3.
  const std::int32_t at = environment.listCursor;
  if (at < 0 || at >= countOf(environment)) return nullptr;
  ++environment.listCursor;
  return environment.databases()[static_cast<std::size_t>(at)].get();
}

// By its name, to be opened or closed; null when there is none, and where another call has it.
FynClientDatabase* take(const FynEnvironment& environment, const char* name) {
  FynClientDatabase* database = name ? environment.find(name) : nullptr;
  // FynApiCall::refuse() is reached only when the database exists and its take() fails. An unknown
  // or null name gives null without it.
  return database && (database->take() || FynApiCall::refuse(name)) ? database : nullptr;
}

// The settings are read last. If that fails, the result is false, but handle, name, path and
// counts are already filled in, while stemming, labels and language stay as the reset left them.
bool fillStatus(FynClientDatabase& database, sDBSTATtag& status) {
  // A database that can't be taken is described all the same; the answer only decides below how
  // its documents are counted.
  const bool isOurs = database.take();
  status = {};
  status.handle = &database;
  status.errorHandler = &database.handler();
  FynPut(status.name, database.name());
  FynPut(status.path, database.givenPath());
  status.isOpen = database.isOpen();
  // To begin a transaction may open other files, which another call doesn't expect.
  status.numDocuments =
      static_cast<int>(isOurs || !database.isOpen() ? database.numDocuments() : database.locations().count());
  status.fieldLimit = 255;
  status.noPageSets = database.noPageSets();
  status.isProtected = database.hasAccessFile();

  FynSchemaElt settings;
  if (VykMsg* cause = database.ownSettings(settings)) {
    VykReportWarning(cause);
    return false;
  }
  // Whatever value is found, the flag is set as long as it isn't empty.
  const auto isSet = [&](std::int32_t key) { return !settings.lookup(FynSchemaKey(key)).isEmpty(); };
  status.indexStemming = isSet(SCHEMA_KEY_IndexStemming);
  status.queryStemming = isSet(SCHEMA_KEY_QueryStemming);
  status.hideFieldLabels = isSet(SCHEMA_KEY_HideFieldLabels);
  // Language, territory and charset lie one level deeper, inside the element of the language
  // system, so they are looked up there and not in the settings.
  const FynSchemaElt language = settings.lookup(FynSchemaKey(SCHEMA_KEY_LanguageSystem));
  const auto text = [&](std::int32_t key) { return language.lookup(FynSchemaKey(key)).string(); };
  FynPut(status.language, text(SCHEMA_KEY_Language));
  FynPut(status.territory, text(SCHEMA_KEY_Territory));
  FynPut(status.charset, text(SCHEMA_KEY_Charset));
  return true;
}

// Of one that has just been opened or made: it is, also where there is no memory to tell all of it.
int tellOfOpen(FynClientDatabase& database, sDBSTATtag& status) {
  // The result is dropped on purpose. A caller that got 0 would take the database for closed and
  // have no reason to close it.
  FynTry(false, [&] { return fillStatus(database, status); });
  return 1;
}

}  // namespace

int sNumDBL(sEnvironment* handle) {
  return FynWithEnvironment(handle, 0, countOf);
}

// An empty list gives -1 whatever the cursor is. Behind the last database the answer is the number
// of databases.
int sTellDBL(sEnvironment* handle) {
  return FynWithEnvironment(handle, -1, [](FynEnvironment& environment) {
    return environment.databases().empty() ? -1 : environment.listCursor;
  });
}

int sSeekDBL(sEnvironment* handle, int whence, int offset) {
  return FynWithEnvironment(handle, 0, [&](FynEnvironment& environment) {
    const int result = qoListSeek(countOf(environment), environment.listCursor, whence, offset);
    // A seek that fails is reported, and the caller gets 0 and not the negative number.
    if (result < 0) environment.handler().internal(1689);
    return std::max(result, 0);
  });
}

int sGetDBL(sEnvironment* handle, sDBSTATtag* status) {
  return FynWithEnvironment(handle, 0, [status](FynEnvironment& environment) {
    // Without a status the cursor doesn't move. With one it moves even if fillStatus() then fails,
    // so the next call goes on behind that database.
    FynClientDatabase* database = status ? next(environment) : nullptr;
    return int{database && fillStatus(*database, *status)};
  });
}

// Each of the three places may be null and is then left out. The cursor moves on all the same, so
// sGetDBL() after this gives the following database.
int sGetNameDBL(sEnvironment* handle, char name[100], char path[240], int* isOpen) {
  return FynWithEnvironment(handle, 0, [&](FynEnvironment& environment) {
    const FynClientDatabase* database = next(environment);
    if (!database) return 0;
    if (name) FynPut(name, 100, database->name());
    if (path) FynPut(path, 240, database->givenPath());
    if (isOpen) *isOpen = database->isOpen();
    return 1;
  });
}

int sFindDBL(sEnvironment* handle, const char* name, sDBSTATtag* status) {
  return FynWithEnvironment(handle, 0, [&](FynEnvironment& environment) {
    FynClientDatabase* database = name ? environment.find(name) : nullptr;
    if (!database) return 0;
    // The cursor goes behind the one found: at place 2 it becomes 3, and sGetDBL() continues with
    // the database after it.
    environment.listCursor = environment.placeOf(*database) + 1;
    // Its result doesn't count here: the database was found, even if its settings can't be read.
    if (status) fillStatus(*database, *status);
    return 1;
  });
}

int sAddDBL(sEnvironment* handle, const char* name, const char* path, const char* definitionFile) {
  return FynWithEnvironment(handle, 0, [&](FynEnvironment& environment) {
    // Without a path the name serves as the path.
    return int{name && environment.add(name, path ? path : name, definitionFile ? definitionFile : "")};
  });
}

int sDelDBL(sEnvironment* handle, const char* name) {
  return FynWithEnvironment(handle, 0, [&](FynEnvironment& environment) {
    FynClientDatabase* database = take(environment, name);
    // The order matters: the database is taken, its name compared, then it is closed, and only
    // then removed. If closing fails it stays in the list. The name can't be null in the
    // comparison, as take() gives no database for a null name.
    return int{database && database->name() == name && database->close() && environment.remove(database)};
  });
}

int sWriteDBL(sEnvironment* handle) {
  return FynWithEnvironment(handle, 0, [](FynEnvironment& environment) {
    if (environment.writeList()) return 1;
    environment.handler().internal(2827);
    return 0;
  });
}

int sOpenDB(sEnvironment* handle, const char* name, const char* password, int mode, sDBSTATtag* status) {
  return FynWithEnvironment(handle, 0, [&](FynEnvironment& environment) {
    // Other modes are turned away here because the number is cast to FynMode below.
    if (!status || (mode != fynRead && mode != fynWrite)) return 0;
    // Without a name the environment itself becomes the handle, which the dictionary calls take as
    // all open databases together. A password makes no sense for it and gives 0. Nothing else in
    // the status is filled in.
    if (!name) {
      if (!password) status->handle = &environment;
      return int{!password};
    }
    FynClientDatabase* database = take(environment, name);
    if (!database || !database->open(static_cast<FynMode>(mode), password)) return 0;
    return tellOfOpen(*database, *status);
  });
}

// The status is input and output at once: name, path and flags are read from it before
// tellOfOpen() clears and refills it. A name that is taken is refused before anything changes.
// From the moment the database is in the list, a failure must take it out again.
int sCreateDB(sEnvironment* handle, const char* password, sDBSTATtag* status) {
  return FynWithEnvironment(handle, 0, [&](FynEnvironment& environment) {
    if (!status) return 0;
    // The length is bounded by the array, so a name that fills it without a closing null isn't
    // read beyond its end.
    const VykString name(std::string_view(status->name, strnlen(status->name, sizeof status->name)));
    const VykString path(std::string_view(status->path, strnlen(status->path, sizeof status->path)));
    if (environment.find(name)) {
      environment.handler().warning(FynSystemString(nameTakenLine).view(), path, name);
      return 0;
    }
    FynClientDatabase* database = environment.add(name, path.empty() ? name : path, "");
    if (!database) return 0;
    database->take();
    // A step that runs out of memory comes out as false too, so the removal below isn't skipped.
    const bool isMade = FynTry(false, [&] {
      FynSchemaElt settings;
      // A definition file may say it too.
      if (status->indexStemming) {
        settings.set(FynSchemaKey(SCHEMA_KEY_IndexStemming), 1, FynSchemaElt::user);
      }
      // Unlike the stemming, this is set also when it is 0.
      settings.set(FynSchemaKey(SCHEMA_KEY_HideFieldLabels), status->hideFieldLabels,
                   FynSchemaElt::preference | FynSchemaElt::user);
      if (!database->create(settings, password, status->noPageSets != 0)) {
        environment.handler().internal(1334);
        return false;
      }
      // commit() runs only after readyCommit() has succeeded; a failure of either gives the same
      // message.
      if (database->readyCommit() && database->commit()) return true;
      environment.handler().internal(1350, name);
      return false;
    });
    if (isMade) return tellOfOpen(*database, *status);
    environment.remove(database);  // and with it what has begun
    return 0;
  });
}

int sGetStatDB(sDatabase* handle, sDBSTATtag* status) {
  return FynCall(0, [&] {
    // The cast gives null for the handle of an environment, and so 0. A closed database can be
    // described, since nothing here asks for an open one.
    auto* database = dynamic_cast<FynClientDatabase*>(handle);
    return int{database && status && fillStatus(*database, *status)};
  });
}

// Both settings are written in each call, so a caller who wants to change one must pass the
// present value of the other, for example from sGetStatDB().
int sModDB(sDatabase* handle, const sDBSTATtag* status) {
  return FynCall(0, [&] {
    FynClientDatabase* database = FynFindOpenDatabase(handle, FynNeeds::settings);
    if (!database || !status) return 0;
    if (status->queryStemming != 0 && status->queryStemming != 1) {
      database->handler().internal(1336, status->queryStemming);
      return 0;
    }
    return int{FynSucceeds([&] {
      // If the first change fails, its cause is returned and the second isn't tried.
      VykMsg* cause = database->settings().change(SCHEMA_KEY_QueryStemming, status->queryStemming);
      return cause ? cause : database->settings().change(SCHEMA_KEY_HideFieldLabels, status->hideFieldLabels);
    })};
  });
}

int sDelIndexDB(sEnvironment* handle, const char* name) {
  return FynWithEnvironment(handle, 0, [&](FynEnvironment& environment) {
    FynClientDatabase* database = take(environment, name);
    return int{database && database->deleteFiles()};
  });
}

int sCloseDB(sDatabase* handle) {
  return FynCall(0, [&] {
    // The handle that sOpenDB() gives for no name has nothing of its own to close. The databases
    // of the environment stay as they are.
    if (dynamic_cast<FynEnvironment*>(handle)) return 1;
    FynClientDatabase* database = FynFindOpenDatabase(handle);
    return int{database && database->close()};
  });
}
