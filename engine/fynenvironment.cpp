/*
 * Builds, runs and takes down one client of the library, and turns handles into the databases they
 * stand for. Creation joins the shared environment, makes the settings, opens the temporary files,
 * then reads the database list; destruction goes the other way, since the settings rest on the
 * shared schema. The client owns its databases in list order, and lookups hand out plain pointers.
 * A call must take a database before working on all of it, so a nested call from a callback is
 * refused.
 */
#include "engine/fynenvironment.h"

#include <algorithm>

#include "documents/components/fynregisterreaders.h"
#include "engine/fyndatabaselistfile.h"
#include "platform/fynhost.h"
#include "platform/fynresourcedictionary.h"
#include "platform/qopath.h"
#include "platform/vykerrorcontext.h"
#include "resources/fyn.h"
#include "storage/fyndiskcache.h"

namespace {

constexpr std::size_t longestName = 99, longestPath = 239;  // as applications get them

bool isReady(const iDB& database, FynNeeds needs) {
  return needs == FynNeeds::all ? database.isOpen() : database.hasSettings();
}

}  // namespace

// The base gets the address of client_ before that member is constructed, so its constructor may
// keep the address but not use the object. Members are built in the order of their declaration:
// callbacks_ has to stay before client_, which reads it.
FynEnvironment::FynEnvironment(const Start& start)
    : sEnvironment(&client_),
      callbacks_(start.callbacks),
      interrupt_(start.interrupt),
      listFile_(start.listFile),
      client_(callbacks_.information, callbacks_.warning, callbacks_.internal) {}

std::unique_ptr<FynEnvironment> FynEnvironment::create(const Start& start) {
  // From here on a failure destroys a half-built environment, so the destructor has to manage
  // without a shared environment, history or overflow file.
  std::unique_ptr<FynEnvironment> environment(new FynEnvironment(start));
  if (VykMsg* cause = environment->join(start)) {
    VykReportTrouble(cause);
    return nullptr;
  }
  if (!environment->openFiles() || !environment->readList()) return nullptr;
  FynApiCall::take(environment->user);  // reader libraries get to know it
  FynRegisterReaders(environment.get());
  return environment;
}

VykMsg* FynEnvironment::join(const Start& start) {
  if (VykMsg* cause =
          FynSharedEnvironment::join(callbacks_, start.libraryDirectory, start.temporaryDirectory, shared_)) {
    return cause;
  }
  // The settings are laid over the system schema of the shared environment and point to it, so
  // they must go before shared_ does.
  settings_ = VykPointer(new FynEnvironmentSchema(&shared_->systemSchema()));
  return nullptr;
}

// An empty result means that the settings name no such file; callers must test for it before they
// use the path.
VykString FynEnvironment::temporaryFile(std::int32_t key) const {
  const VykString name = settings_->value(key).string();
  return name.empty() ? name : qoMakeTemp(qoTempDir(), name);
}

bool FynEnvironment::openFiles() {
  const auto fail = [this](std::int32_t number) {
    client_.internal(number);
    return false;
  };
  const VykString overflow = temporaryFile(SCHEMA_KEY_TempFileOverflow);
  if (overflow.empty()) return fail(1224);
  // Remembered so that the destructor releases the cache just when this client got hold of it.
  usesOverflowFile_ = FynDiskCache::create(overflow);
  if (!usesOverflowFile_) return fail(1331);
  const VykString queries = temporaryFile(SCHEMA_KEY_TempFileQuery);
  if (queries.empty()) return fail(1215);
  VykPointer<FynQueryFile> file;
  if (VykMsg* cause = FynQueryFile::create(queries, file)) {
    VykReportTrouble(cause);
    return fail(1934);
  }
  // The history takes over the query file; reinit reaches it through the history.
  history_ = std::make_unique<FynHistoryList>(client_, std::move(file));
  return true;
}

FynEnvironment::~FynEnvironment() {
  // Set before the first database closes, so that a callback cannot add a new one to the list
  // being taken down.
  isLeaving_ = true;
  // Until the formats have gone, callbacks may ask for all of it.
  for (std::size_t i = 0; i < databases_.size(); ++i) databases_[i]->closeForGood();
  client_.tellOfLog();
  FynUnregisterReaders(this);
  databases_.clear();
  history_.reset();
  if (usesOverflowFile_) FynDiskCache::release();
  settings_ = {};
  if (!shared_) return;
  // Has to be read before leaving, while this client still counts: 1 means that no other is left,
  // and then the error system is shut down as well.
  const bool isLast = shared_->references() == 1;
  shared_->leave(callbacks_);
  shared_ = {};
  if (isLast) VykErrorQuit();
}

void FynEnvironment::setCallbacks(const FynMessageCallbacks& callbacks, Interrupt interrupt) {
  callbacks_ = callbacks;
  interrupt_ = interrupt;
  client_.infoMessage(callbacks.information);
  client_.warnMessage(callbacks.warning);
  client_.internalMessage(callbacks.internal);
  shared_->updateCallbacks();
}

bool FynEnvironment::setSearching(std::int32_t operation, std::int32_t stemming) {
  constexpr std::uint32_t preference = FynSchemaElt::preference | FynSchemaElt::user;
  FynSchemaElt changes;
  VykMsg* cause = changes.set(FynSchemaKey(SCHEMA_KEY_DefSearchOp), operation, preference);
  // The first error stops all that follows, but databases that were already changed keep the new
  // values.
  if (!cause) {
    cause =
        changes.set(FynSchemaKey(SCHEMA_KEY_QueryStemming), stemming, preference | FynSchemaElt::persistent);
  }
  if (!cause) cause = settings_->overlay(changes);
  // An open database has a stemming of its own.
  for (const auto& database : databases_) {
    if (!cause && database->isOpen()) cause = database->settings().prefer(changes);
  }
  VykReportWarning(cause);
  return !cause;
}

bool FynEnvironment::reinit() {
  const auto fail = [this](std::int32_t number) {
    client_.internal(number);
    return false;
  };
  const auto isBusy = [](const auto& database) { return database->inTransaction(); };
  // Looks at all databases before anything is changed, so a refusal here leaves the files as they
  // were.
  if (std::ranges::any_of(databases_, isBusy)) return fail(9002);
  const VykString queries = temporaryFile(SCHEMA_KEY_TempFileQuery);
  // Both names are fetched before the query file moves, so a missing setting cannot leave just one
  // of the files moved.
  const VykString overflow = temporaryFile(SCHEMA_KEY_TempFileOverflow);
  if (queries.empty() || overflow.empty()) return fail(4523);
  if (VykMsg* cause = history_->queries()->moveTo(queries)) {
    VykReportTrouble(cause);
    return fail(4524);
  }
  if (!FynDiskCache::reopen(overflow)) return fail(4525);
  // The start of a transaction opens what lies there now.
  const auto follows = [](FynClientDatabase* database) { return bool{FynReading(*database)}; };
  // Stops at the first database that cannot start a reading transaction; with no database open it
  // succeeds.
  return std::ranges::all_of(FynMembers(this), follows) || fail(9002);
}

FynClientDatabase* FynEnvironment::find(std::string_view name) const {
  const auto found = std::ranges::find_if(
      databases_, [name](const auto& database) { return database->name().compareTo(name, true) == 0; });
  return found == databases_.end() ? nullptr : found->get();
}

std::int32_t FynEnvironment::placeOf(const FynClientDatabase& database) const {
  const auto isThis = [&database](const auto& listed) { return listed.get() == &database; };
  // A database that is not in the list gives the length of the list, which remove recognises as
  // the end.
  return static_cast<std::int32_t>(std::ranges::find_if(databases_, isThis) - databases_.begin());
}

FynClientDatabase* FynEnvironment::add(const VykString& name, const VykString& path,
                                       const VykString& definitionFile) {
  if (isLeaving_) return FynApiCall::refuse(name), nullptr;
  // The search ignores case, so Mail is refused when mail is listed.
  if (find(name)) {
    client_.warning(FynSystemString(listedAlreadyLine).view(), name);
    return nullptr;
  }
  // A name of 99 characters passes, one of 100 does not; the path may have 239.
  if (name.empty() || name.length() > longestName || path.length() > longestPath) {
    client_.internal(1862, name);
    return nullptr;
  }
  databases_.push_back(std::make_unique<FynClientDatabase>(*this, name, path, definitionFile));
  return databases_.back().get();
}

bool FynEnvironment::remove(const FynClientDatabase* database) {
  const auto found = databases_.begin() + placeOf(*database);
  if (found == databases_.end()) return false;
  // It leaves the list first: formats that hear of its closing may ask for the others.
  const std::unique_ptr<FynClientDatabase> removed = std::move(*found);
  databases_.erase(found);
  return true;
}

bool FynEnvironment::readList() {
  // Having no list file is fine when reading, but writeList returns false for it, since nothing
  // can be stored.
  if (listFile_.empty()) return true;
  std::vector<FynDatabaseListEntry> entries;
  if (VykMsg* cause = FynReadDatabaseList(listFile_, client_, entries)) {
    VykReportWarning(cause);
    return false;
  }
  for (const FynDatabaseListEntry& entry : entries) {
    // A refused entry costs a message and not the whole list. Of two entries with the same name
    // the first one stays.
    if (!add(entry.name, entry.path, entry.definitionFile)) client_.internal(2812, entry.name);
  }
  return true;
}

bool FynEnvironment::writeList() const {
  if (listFile_.empty()) return false;
  std::vector<FynDatabaseListEntry> entries;
  for (const auto& database : databases_) {
    // Entries follow the order of the list, so the next client to read the file gets its databases
    // in the same order.
    entries.push_back({database->name(), database->givenPath(), database->definitionFile()});
  }
  VykMsg* cause = FynWriteDatabaseList(listFile_, entries);
  if (!cause) return true;
  VykReportWarning(cause);
  client_.severe(FynSystemString(cannotWriteListLine).view(), listFile_);
  return false;
}

FynClientDatabase* FynFindOpenDatabase(sDatabase* handle, FynNeeds needs) {
  auto* database = dynamic_cast<FynClientDatabase*>(handle);
  if (!database || !isReady(*database, needs)) {
    VykReportWarning(VykError(FYN_NOT_OPEN, database ? database->name() : VykString()));
    return nullptr;
  }
  // Those who only ask take it, too: then nobody closes it before they have their answer.
  const bool isFree = database->take();
  // The order of the tests matters: a caller that needs just the settings gets the database even
  // when it is taken, and no refusal is reported for it.
  return isFree || needs == FynNeeds::settings || FynApiCall::refuse(database->name()) ? database : nullptr;
}

FynMembers::FynMembers(sDatabase* handle, FynNeeds needs) {
  // Most are databases, and that is seen sooner than that they are no client.
  const bool isDatabase = dynamic_cast<FynClientDatabase*>(handle);
  if (auto* environment = isDatabase ? nullptr : dynamic_cast<FynEnvironment*>(handle)) {
    isEnvironment_ = true;
    for (const auto& database : environment->databases()) {
      // Closed databases are passed over without a message, unlike a single handle to a closed
      // one.
      if (!isReady(*database, needs)) continue;
      members_.push_back(FynFindOpenDatabase(database.get(), needs));
      if (members_.back()) continue;
      // All or none: if one open database is refused, those gathered so far are dropped, so no
      // function works on a part of the environment.
      members_.clear();
      break;
    }
    return;
  }
  if (FynClientDatabase* database = FynFindOpenDatabase(handle, needs)) members_.push_back(database);
}
