/*
 * Opens, makes, closes and removes databases. An `Opening` holds what belongs to one of them:
 * files, settings, language system, locations and index. It becomes open_ as soon as it is
 * constructed, so that the steps which fill it can use one another's results, but whole_ only in
 * `put`, when all has succeeded. An attempt that fails is destroyed on return, and open_ goes back
 * to the earlier opening, if there is one. The order is fixed: files, settings with the language
 * system, partitions, rights, record classes, and then locations and index.
 */
#include "database/idb.h"

#include <algorithm>

#include "database/fynaccessrights.h"
#include "documents/framework/fynrecordclass.h"
#include "language/framework/fynlanguagesystemcreator.h"
#include "platform/fynhost.h"
#include "platform/qopath.h"
#include "platform/qostream.h"
#include "resources/fyn.h"
#include "resources/iss.h"

namespace {

constexpr const char* indexName = "Inverted File 2.0";
constexpr std::int32_t partitionHasDictionary = 1, partitionHasStorageKeys = 2;

std::uint32_t positive(std::int32_t number) {
  return static_cast<std::uint32_t>(std::max(number, 0));
}

FynPageManagerLayout layoutFor(const FynSchema& schema, std::int32_t pageSets, bool noPageSets,
                               std::int32_t initialKB) {
  FynPageManagerLayout layout;
  layout.alignment = positive(FynSystemNumber(alignmentLine));
  // At least an eighth of the alignment: 4096 asks for 512.
  layout.freeTableCapacity = std::max(layout.freeTableCapacity, layout.alignment / 8);
  layout.initialKB = initialKB;
  if (noPageSets) return layout;
  for (const FynSchemaElt& size : FynSchemaEltIterator(schema.value(pageSets))) {
    layout.pageSets.push_back(positive(size.number()));
  }
  return layout;
}

FynLocations::Blocks blocksFor(const FynSchema& schema, std::int32_t key) {
  const FynSchemaElt sizes = schema.value(key);
  const auto size = [&sizes](std::size_t n) {
    // Clamped before the cast, by which 65536 would become 0.
    return static_cast<std::uint16_t>(std::clamp(sizes.at(n).number(), 0, 0xffff));
  };
  return {size(1), size(2)};
}

// How the memory for pages is shared out: most of it serves the words.
struct PageMemory {
  explicit PageMemory(const FynSchema& schema) {
    // Dividing first keeps the products below within 32 bits. A setting under 100 gives 0 for all.
    const std::int32_t percent = std::max(schema.value(SCHEMA_KEY_DbCacheBytes).number(), 0) / 100;
    // The second figure goes to each of the three files of names, so the shares are 17 + 3 * 6 +
    // 65 = 100. Of 1000000 bytes the locations get 170000, each file of names 60000 and the index
    // 650000.
    locations = {17 * percent, 6 * percent};
    index = 65 * percent;
  }
  FynLocations::Memory locations;
  std::int32_t index;
};

}  // namespace

iDB::Opening::Opening(iDB& itsDatabase, const VykString& itsPath, FynMode itsMode)
    : database(itsDatabase),
      path(itsPath),
      mode(itsMode),
      files(database.handler(), database.name(), path, positive(FynSystemNumber(extensionLine)),
            FynSystemYes(fileLockLine)),
      locations(database.handler(), path) {
  // The state moves on with every opening, even with one that fails later.
  ++database.indexState_;
  database.open_ = this;
}

// Records and views know the database from its first opening to the end of the last.
iDB::Opening::~Opening() {
  // While whole_ is set another opening goes on using the classes, so they stay.
  if (hasClasses && !database.whole_) {
    FynViewClass::Shutdown(&database);
    if (!FynRecordClass::Shutdown(&database.handler(), &database)) {
      database.handler().internal(61, database.name());
    }
  }
  // In `put` whole_ already holds the new opening when the old one is destroyed, and after a reset
  // it is null. Either way open_ ends up right.
  database.open_ = database.whole_.get();
}

iDB::iDB(const FynClient& client, const VykString& name, const VykString& path,
         const VykString& definitionFile)
    : client_(client), name_(name), path_(path), definitionFile_(definitionFile) {}

iDB::~iDB() {
  // `close` refuses while a transaction runs, so that has to end first.
  if (inTransaction()) abort();
  iDB::close();
}

VykString iDB::mainFile() const {
  return path() + FynSystemString(mainSuffixLine);
}

VykString iDB::directory() const {
  return qoSplitPath(qoAbsolutePath(path()));
}

bool iDB::hasAccessFile() const {
  // VykFileExists answers with a cause when the file is not there; null means that it is.
  return !VykFileExists(accessFile().c_str());
}

std::uint32_t iDB::numDocuments() {
  if (!isOpen()) return knownDocuments_;
  const FynReading reading(*this);
  // If no reading can begin, the number known from before has to do.
  return reading ? locations().count() : knownDocuments_;
}

// Reports and gives false, so that callers can leave with it in one statement. With number 0 there
// is no internal message.
bool iDB::refuse(VykMsg* cause, std::int32_t number) const {
  VykReportWarning(cause);
  if (number != 0) handler().internal(number, name_);
  return false;
}

bool iDB::open(FynMode mode, const char* password) {
  // An open database is not reopened for a higher mode; the request fails instead.
  return isOpen() ? mode <= open_->mode && admit(password, {}) : openAnew(mode, password, {});
}

// With the password, or for the user who is known.
bool iDB::openAnew(FynMode mode, const char* password, const std::string& user, int triesLeft) {
  // Until `put` takes it over, this pointer owns the opening, and each return before that undoes
  // it.
  auto opening = std::make_unique<Opening>(*this, qoAbsolutePath(path()), mode);
  if (VykMsg* cause = open_->files.open(mainFile(), mode, open_->main)) return refuse(cause, 110);
  // The settings stand in pages of the main file, and reading them takes a transaction.
  if (open_->files.start(fynRead) != qoTransSuccess) return refuse(nullptr, 110);
  if (VykMsg* cause = openSettings()) {
    // A new attempt is made just when the files are not in their places, and triesLeft bounds the
    // attempts.
    if (triesLeft == 0 || open_->files.areInPlace()) return refuse(cause, 0);
    // A backup is taking their places, one after another.
    opening.reset();
    return openAnew(mode, password, user, triesLeft - 1);
  }
  // The rights are applied to the settings, so these must be loaded by now.
  if (!admit(password, user)) return false;
  if (!startClasses()) return refuse(nullptr, 56);

  const PageMemory memory(schema());
  if (!locations().open(*open_->storageKeys, *open_->main, mode, memory.locations)) return false;
  open_->index.reset(new FynInvFile(indexName, *open_->main, *open_->dictionary, memory.index));
  VykMsg* cause = index().ctError();
  // Ends the reading that `openSettings` has left running.
  if (!cause) cause = open_->files.commit();
  // The earlier opening hands over its settings here, as `put` destroys it.
  if (!cause && whole_) cause = settings().continueFrom(*whole_->schema);
  if (cause) return refuse(cause, 1346);
  return put(std::move(opening));
}

bool iDB::put(std::unique_ptr<Opening> opening) {
  openCompanions();
  // The assignment destroys the opening that was there, with the new one already in its place.
  whole_ = std::move(opening);
  return true;
}

VykMsg* iDB::openSettings() {
  if (VykMsg* cause = loadSchema({}, static_cast<FynSchema_Db::LoadMode>(open_->mode))) return cause;
  // Settings of the old style have no stored language system: it is made from the definitions.
  // Otherwise it is restored from the main file.
  if (open_->schema->isOldStyle()) {
    const FynLanguageSystemCreator creator(qoLibraryDir(), directory());
    if (VykMsg* cause = creator.create(*open_->schema, open_->languageSystem)) return cause;
  } else {
    FynLanguageSystemPageMgrIO stored(*open_->main, searchPath());
    if (VykMsg* cause = stored.restore()) return cause;
    open_->languageSystem = stored.languageSystem();
  }
  // Needs the language system, and therefore comes after it.
  if (VykMsg* cause = open_->schema->checkDbFields(*open_->languageSystem)) return cause;

  if (VykMsg* cause = openPartitions()) return cause;
  // Opening the partitions has ended the transaction. The new one covers them too, and the caller
  // has to end it.
  return open_->files.start(fynRead) == qoTransSuccess ? nullptr : VykError(VYK_FAILED_FILE_OPEN, mainFile());
}

VykSearchPath iDB::searchPath() const {
  VykSearchPath directories(directory());
  return directories += qoLibraryDir();
}

VykPointer<FynSchema_Db> iDB::makeSchema(FynPageManager* pages) const {
  VykString definition = definitionFile_;
  if (definition.empty()) {
    // The search path begins in the directory of the database: a relative path would lead there once more.
    std::string_view path = path_;
    // "data/sea" becomes "sea", and the definition "sea.def". Without a separator npos + 1 is 0
    // and the name stays whole.
    if (!qoIsAbsolute(path)) path.remove_prefix(path.find_last_of("/\\") + 1);
    definition = VykString(path) + ".def";
  }
  return VykPointer(new FynSchema_Db(searchPath(), definition, &client_.settings(), pages));
}

VykMsg* iDB::ownSettings(FynSchemaElt& settings) {
  // Before the settings are loaded they come from the definition file alone, by a schema without
  // pages.
  const VykPointer<FynSchema_Db> schema = hasSettings() ? open_->schema : makeSchema(nullptr);
  VykMsg* cause = hasSettings() ? nullptr : schema->load({}, FynSchema_Db::openReadOnly);
  settings = schema->root();
  return cause;
}

VykMsg* iDB::markField(std::size_t number, std::int32_t attribute, bool on) {
  const FynSchema_Db::Right right =
      attribute == SCHEMA_KEY_Search ? FynSchema_Db::searchRight : FynSchema_Db::displayRight;
  if (!settings().isAllowed(number, right)) {
    // Switching off what isn't allowed anyway counts as done; switching it on is an error.
    return on ? VykError(FYN_NOPRIV_ATTRIB, FynSchemaKeyName(attribute)) : nullptr;
  }
  ++indexState_;  // places in texts count the lines that are displayed
  return settings().change(attribute, on, settings().fields().at(number).string());
}

bool iDB::mayShowAll() const {
  for (std::size_t field = 1; field <= settings().fields().count(); ++field) {
    if (!settings().isAllowed(field, FynSchema_Db::displayRight)) return false;
  }
  return true;
}

VykMsg* iDB::loadSchema(const FynSchemaElt& settings, FynSchema_Db::LoadMode mode) {
  open_->schema = makeSchema(open_->main);
  VykMsg* cause = open_->schema->load(settings, mode);
  return cause ? VykError(cause, FYN_NOLOADSCHEMA, path_) : nullptr;
}

// Opens the files that the settings name beside the main one, or makes them with it.
VykMsg* iDB::addPartitions(bool noPageSets) {
  const bool isNew = open_->files.isNew();
  // Both stay with the main file unless a partition takes them over.
  open_->dictionary = open_->storageKeys = open_->main;
  for (const FynSchemaElt& setting : FynSchemaEltIterator(schema().value(SCHEMA_KEY_Partition))) {
    const VykString name = setting.string();
    // A relative name lies beside the database when the file is made. Later it is searched for,
    // and comes back empty when it isn't found.
    const VykString file = qoIsAbsolute(name) ? name : isNew ? qoJoinPath(directory(), name) : findFile(name);
    const bool hasDictionary = setting.getProperty(partitionHasDictionary).number() != 0;
    const bool hasStorageKeys = setting.getProperty(partitionHasStorageKeys).number() != 0;
    // A removal that was cut off has taken some with it.
    if (open_->isBeingRemoved && (file.empty() || VykFileExists(file.c_str()))) continue;
    if (file.empty()) return VykError(FYN_MISSING_PARTITION_FILE, name);
    // If this is no longer the main file, an earlier partition has taken it, and a second one
    // can't.
    if (hasStorageKeys && open_->storageKeys != open_->main) {
      return VykError(FYN_REDEF_STORAGEKEY_PARTITION, name);
    }
    if (hasDictionary && open_->dictionary != open_->main) return VykError(FYN_REDEF_DIC_PARTITION, name);
    if (!hasDictionary && !hasStorageKeys) continue;

    FynPageManager* pages = nullptr;
    // A partition that has both gets the page sets of the locations.
    const std::int32_t pageSets = hasStorageKeys ? SCHEMA_KEY_PageSetsLoc : SCHEMA_KEY_PageSetsDic;
    VykMsg* cause = isNew ? open_->files.create(file, layoutFor(schema(), pageSets, noPageSets, 0), pages)
                          : open_->files.open(file, open_->mode, pages);
    if (cause) return VykError(cause, VYK_FAILED_FILE_OPEN, file);
    if (hasDictionary) open_->dictionary = pages;
    if (hasStorageKeys) open_->storageKeys = pages;
  }
  return nullptr;
}

// Ends the transaction, as files can't join one that has begun.
VykMsg* iDB::openPartitions() {
  VykMsg* cause = open_->files.commit();
  return cause ? cause : addPartitions(false);
}

// Applies the rights of whoever has the password, or of the user. Where another one has the database open, he
// gets an opening of his own.
bool iDB::admit(const char* password, std::string user) {
  const VykString record = settings().root().lookup(FynSchemaKey(SCHEMA_KEY_AdminPassword)).string();
  if (!hasAccessFile()) {
    // It was made with one, without which nobody can say who may open it.
    if (!record.empty()) {
      handler().internal(1439, name_);
      handler().warning("%s", FynSystemString(refusedLine));
      return false;
    }
    // A password that nobody needs is noted and doesn't keep the caller out.
    if (password) handler().internal(1344, name_);
    return true;
  }
  if (!password && user.empty()) {
    handler().internal(1343, name_);
    return false;
  }
  FynAccessRights rights;
  FynAccessRights::Answer answer = FynAccessRights::refused;
  VykMsg* cause = rights.read(accessFile());
  // The password decides who the user is; further on just the name counts.
  if (!cause && password) cause = rights.identify(password, user);
  if (!cause && isOpen() && user != open_->user) {
    // The rights of one user must not replace those of another in the same settings. Amid a
    // transaction the files can't be changed for another opening, so the request is refused.
    if (!inTransaction()) return openAnew(open_->mode, nullptr, user);
    handler().warning(FynSystemString(inTransactionLine).view(), name_);
    return false;
  }
  // The rights may name a field that others have added.
  if (!cause && isOpen() && !inTransaction()) {
    const FynReading reading(*this);
    // The second call finds itself in a transaction and so passes this block by.
    return reading && admit(nullptr, user);
  }
  // The record in the settings ties the access file to this database; one from another database is
  // turned away.
  if (!cause && !rights.isFor(record)) cause = VykError(FYN_IDB_CREATEENCRYPTER, name_);
  if (!cause) cause = rights.apply(user, open_->mode, languageSystem(), settings(), answer);
  VykReportWarning(cause);
  if (cause) handler().internal(1439, name_);
  if (cause || answer == FynAccessRights::refused) {
    handler().warning("%s", FynSystemString(refusedLine));
    return false;
  }
  if (!open_->encrypter) open_->encrypter = std::make_unique<FynDbEncrypter>(&handler());
  open_->user = std::move(user);
  open_->mustAdmit = false;
  return true;
}

// The administrator's file gives way to its protected form with the commit of the creation.
VykMsg* iDB::protectAccessRights(const char* password) {
  FynAccessRights rights;
  std::string record;
  if (VykMsg* cause = rights.read(accessFile())) return cause;
  // One that is protected has served a database before.
  if (!rights.isProtected() && !rights.isSound()) {
    handler().internal(1312);
    return VykError(FYN_IDB_CREATEENCRYPTER, name_);
  }
  // `protect` yields the record that goes into the settings, with which `admit` later compares the
  // access file.
  if (VykMsg* cause = rights.protect(record)) return cause;
  if (VykMsg* cause = rights.identify(password, open_->user)) return cause;
  // The protected text waits in the opening; nothing is written to the access file here.
  open_->accessRights = rights.text();
  open_->encrypter = std::make_unique<FynDbEncrypter>(&handler());
  return settings().setValue(FynSchemaKey(SCHEMA_KEY_AdminPassword),
                             FynSchemaElt::makeBytes(record + std::string(4, '\0')));
}

bool iDB::startClasses() {
  // Set before the start, so that the destructor also shuts down what has started by half.
  open_->hasClasses = true;
  // The classes know the database already from the opening that still stands.
  if (whole_) return true;
  if (!FynRecordClass::Startup(&handler(), this)) return false;
  FynViewClass::Startup(this);
  return true;
}

bool iDB::create(const FynSchemaElt& settings, const char* password, bool noPageSets) {
  return make(settings, password, noPageSets, nullptr);
}

bool iDB::createFor(const iDB& original, bool noPageSets) {
  FynSchemaElt settings;
  for (const std::int32_t key :
       {SCHEMA_KEY_IndexStemming, SCHEMA_KEY_HideFieldLabels, SCHEMA_KEY_LanguageSystem, SCHEMA_KEY_DbFields,
        SCHEMA_KEY_IndexSize, SCHEMA_KEY_Encrypted, SCHEMA_KEY_AdminPassword}) {
    const FynSchemaElt entry = original.settings().root().findEntry(FynSchemaKey(key));
    // Deep copies, so that the new settings share no entries with the original's. What the
    // original lacks is left out.
    VykMsg* cause = entry.isNil() ? nullptr : settings.insertEntry(entry.deepCopy(true));
    if (!cause) continue;
    VykReportWarning(cause);
    return false;
  }
  return make(settings, nullptr, noPageSets, &original);
}

bool iDB::make(const FynSchemaElt& settings, const char* password, bool noPageSets, const iDB* original) {
  auto opening = std::make_unique<Opening>(*this, qoAbsolutePath(path_), fynWrite);
  const FynSchema& defaults = client_.settings();
  VykMsg* cause = open_->files.create(
      mainFile(),
      layoutFor(defaults, SCHEMA_KEY_PgMngrPageSizes, noPageSets, FynSystemNumber(initialSizeLine)),
      open_->main);
  // A name that is taken is told to the user in plain words, without an internal number.
  if (VykResultCode(cause) == ISS_PGMNGR_FILE_EXISTS) {
    handler().warning(FynSystemString(fileExistsLine).view(), mainFile());
    return false;
  }
  if (cause) return refuse(cause, 109);
  // The copy of an index that was killed near its end has left this file, the same as the original's.
  std::string left, wanted;
  // Both files must be readable and equal. Two empty strings left by failed reads would be equal
  // as well, hence the checks of the causes.
  const bool isOfCopy = original && !qoReadFile(accessFile().c_str(), left) &&
                        !qoReadFile(original->accessFile().c_str(), wanted) && left == wanted;
  if (hasAccessFile() && !password && !isOfCopy) {
    handler().warning(FynSystemString(needsPasswordLine).view(), name_);
    return refuse(nullptr, 1592);
  }

  // A copy, as the mark for encryption must not get into the caller's settings.
  FynSchemaElt all = settings.deepCopy(true);
  cause = password ? all.set(FynSchemaKey(SCHEMA_KEY_Encrypted), 1) : nullptr;
  if (!cause) cause = createSettings(all, password, noPageSets, original);
  if (cause) return refuse(cause, 0);
  if (!startClasses()) return refuse(nullptr, 59);

  sSTORAGEKEYtag longest{};
  // The longest names come from the record classes, which is why these are started first. They
  // decide the size of the leaves in the files of names.
  FynRecordClass::MaxKeySizes(this, longest);
  const FynLocations::Layout layout = {blocksFor(defaults, SCHEMA_KEY_LocBlockSize),
                                       blocksFor(defaults, SCHEMA_KEY_CntnrBlockSize),
                                       positive(longest.appLength), positive(longest.cntnrLength)};
  const PageMemory memory(schema());
  if (!locations().create(*open_->storageKeys, *open_->main, layout, memory.locations)) return false;
  // No smaller than the longest word with its postings, and no larger than a page.
  const auto blockSize =
      static_cast<std::uint16_t>(std::clamp(schema().value(SCHEMA_KEY_DictBlockSize).number(), 600, 65535));
  open_->index.reset(new FynInvFile(indexName, *open_->main, *open_->dictionary, blockSize,
                                    layout.locations.node, memory.index));
  if (VykMsg* failure = index().ctError()) return refuse(failure, 1339);
  // The creation isn't committed here: the transaction goes on for the caller to end.
  return put(std::move(opening));
}

VykMsg* iDB::createSettings(const FynSchemaElt& settings, const char* password, bool noPageSets,
                            const iDB* original) {
  if (VykMsg* cause = loadSchema(settings, FynSchema_Db::creation)) return cause;
  if (original) {
    // The copy shares the language system of the original instead of building one from
    // definitions.
    open_->languageSystem = original->open_->languageSystem;
  } else {
    const FynLanguageSystemCreator creator(qoLibraryDir(), directory());
    if (VykMsg* cause = creator.create(*open_->schema, open_->languageSystem)) return cause;
  }
  if (VykMsg* cause = password && hasAccessFile() ? protectAccessRights(password) : nullptr) return cause;
  FynLanguageSystemPageMgrIO stored(*open_->main, searchPath(), open_->languageSystem);
  // Stores the language system in the main file, from which `openSettings` restores it.
  if (VykMsg* cause = stored.commit()) return cause;
  if (VykMsg* cause = open_->schema->checkDbFields(*open_->languageSystem)) return cause;
  // Last, since the loaded settings name the partitions.
  return addPartitions(noPageSets);
}

// Closing what isn't open succeeds. Amid a transaction it fails and leaves the database as it was.
bool iDB::close() {
  if (!whole_) return true;
  if (inTransaction()) {
    handler().internal(1857, name_);
    handler().warning(FynSystemString(staysOpenLine).view(), name_);
    return false;
  }
  whole_.reset();
  return true;
}

// Only files of ours go, and none when one of them can't be had.
bool iDB::deleteFiles() {
  const VykString path = qoAbsolutePath(this->path());  // of an open one where it was opened
  if (!close()) return false;
  // A local opening that is not handed to `put`: at the end of the function it closes the files
  // that are left.
  Opening opening(*this, path, fynWrite);
  VykMsg* cause = opening.files.open(mainFile(), fynWrite, opening.main);
  if (cause) return refuse(VykError(cause, VYK_FAILED_FILE_OPEN, mainFile()), 0);
  if (opening.files.start(fynRead) != qoTransSuccess) return refuse(nullptr, 1905);
  // Must be known before the partitions are opened, which may then be missing without an error.
  opening.isBeingRemoved = opening.files.isRemovalBegun();
  cause = loadSchema({}, FynSchema_Db::openReadOnly);
  if (!cause) cause = openPartitions();
  // Comes after all partitions could be opened, so that a failure up to here leaves the files
  // alone.
  if (!cause) cause = opening.files.remove();
  return !cause || refuse(cause, 0);
}

std::string iDB::wordOf(std::string_view key) {
  FynTextBuffer text;
  VykReportWarning(languageSystem().textFromKey(key, text));
  return std::string(text.view());
}

std::span<const FynField> iDB::fields() {
  const FynSchema_Db& settings = *open_->schema;
  // The list is built once for each state of the settings. The span points into the opening and
  // holds until the list is rebuilt or the opening ends.
  if (open_->fieldsMadeAt == settings.fieldChanges()) return open_->fields;
  open_->fields.clear();
  for (std::size_t i = 1; i <= settings.fields().count(); ++i) {
    const auto is = [&](std::int32_t attribute) { return settings.isMarked(i, attribute); };
    open_->fields.push_back({.name = settings.fields().at(i).string(),
                             .display = is(SCHEMA_KEY_Display),
                             .search = is(SCHEMA_KEY_Search),
                             .title = is(SCHEMA_KEY_Title),
                             .indexed = !is(SCHEMA_KEY_NoIndex),
                             .hypertext = is(SCHEMA_KEY_HyperText),
                             .key = is(SCHEMA_KEY_Key)});
  }
  // Noted after the list is complete, so that the next call can trust it.
  open_->fieldsMadeAt = settings.fieldChanges();
  return open_->fields;
}
