/*
 * Builds the settings of one database in layers and keeps them in step with its file. load
 * restores the stored bytes into the root and lays the application's extra, the definition file
 * and the environment's persistent entries over them. seen_ keeps the stored bytes last merged
 * into the root: beginTransaction compares them with the file and merges what others changed.
 * commit writes a new page and points the key at it, but its bytes become seen_ only in
 * endTransaction, so that abort can undo them. load must come first, as beginTransaction before it
 * only notes the mode.
 */
#include "schema/fynschemadb.h"

#include <algorithm>
#include <array>
#include <string>

#include "platform/vykerrorprocessor.h"
#include "resources/iss.h"
#include "schema/fyndeffile.h"
#include "schema/fyndeffileparser.h"
#include "schema/fynoldschemarecord.h"

namespace {

constexpr std::string_view storedName("FynSchema_Db", 13);  // with its zero byte
constexpr std::uint32_t majorVersion = 5, minorVersion = 0;
constexpr std::int32_t neverStored[] = {SCHEMA_KEY_FieldList, SCHEMA_KEY_HitList, SCHEMA_KEY_Thesaurus,
                                        SCHEMA_KEY_HideFieldLabels};

using StoredKey = std::array<unsigned char, 21>;

struct StoredValue {
  std::uint32_t major = 0, minor = 0, length = 0;
  FynPageId page;

  explicit StoredValue(const StoredKey& key) {
    FynPackedBuffer buffer(key);
    // The calls run from the inside out: major, minor, length. The buffer then stands at byte 12,
    // and the last nine of the 21 bytes are the page id.
    qoPackGetU32(qoPackGetU32(qoPackGetU32(buffer, major), minor), length);
    qoPackGetPageId(buffer, page);
  }
};

VykMsg* store(const FynSchemaElt& element, std::vector<unsigned char>& data) {
  data.resize(element.interopSize());
  FynPackedBuffer buffer(data);
  return element.interopStore(buffer);
}

// Equal means the same stored bytes. An entry that cannot be stored equals nothing, so takeOver
// leaves it as it is.
bool isStoredAlike(const FynSchemaElt& a, const FynSchemaElt& b) {
  std::vector<unsigned char> first, second;
  return !store(a, first) && !store(b, second) && first == second;
}

// Of the client, for all its databases.
bool isPreference(const FynSchemaElt& entry) {
  return entry.hasFlag(FynSchemaElt::persistent) && entry.hasFlag(FynSchemaElt::user);
}

}  // namespace

FynSchema_Db::FynSchema_Db(const VykSearchPath& searchPath, const VykString& definitionFileName,
                           FynEnvironmentSchema* parent, FynPageManager* pageManager)
    : FynSchema(parent),
      searchPath_(searchPath),
      definitionFileName_(definitionFileName),
      pageManager_(pageManager),
      persistent_(parent->persistentEntries()) {}

FynSchema_Db::~FynSchema_Db() = default;

VykMsg* FynSchema_Db::load(const FynSchemaElt& extra, LoadMode mode) {
  if (VykMsg* message = readDefFile(mode)) return message;
  if (mode != creation && pageManager_) {
    if (VykMsg* message = read()) return message;
  }
  // Set only when the reading has succeeded: after a failure the mode stays notLoaded and
  // beginTransaction leaves the file alone.
  loadMode_ = mode;
  // No beginTransaction precedes the first store of a new database; without this mode commit would
  // return at once.
  if (mode == creation) transaction_.mode = fynWrite;
  return combine(extra);
}

// Lays the other sources over what is stored. Each is copied: values are shared, and this root is changed in
// place.
VykMsg* FynSchema_Db::combine(const FynSchemaElt& extra) {
  const FynSchemaElt& languageKey = FynSchemaKey(SCHEMA_KEY_LanguageSystem);
  if (VykMsg* message = root().overlay(extra.deepCopy(true))) VykReportWarning(message);
  // The index holds the words of the language that is stored, or that a copy takes over: what another source
  // adds to it would find others.
  const bool isSettled = !root().findEntry(languageKey).isNil();
  for (const FynSchemaElt& source : {definition_, persistent_}) {
    FynSchemaElt layer = source.deepCopy(true);
    VykMsg* message = isSettled ? layer.set(languageKey, {}) : nullptr;
    if (!message) message = root().overlay(layer);
    if (message) VykReportWarning(message);
  }
  if (VykMsg* message = setValue(FynSchemaKey(SCHEMA_KEY_Schema), {})) return message;
  // The index block size wins, and the first number of the other setting counts only if it is
  // missing or 0. INDEX_BLOCK_SIZE = 512 in a definition file gives a dictionary block size of
  // 512.
  std::int32_t size = value(SCHEMA_KEY_IndexBlockSize).number();
  if (size == 0) size = value(SCHEMA_KEY_DicBlockSizeInv).at(1).number();
  return size == 0 ? nullptr
                   : setValue(FynSchemaKey(SCHEMA_KEY_DictBlockSize), size, FynSchemaElt::persistent);
}

// A file that is not found is no error, even at a creation. parseDefFile fills definition_ only
// after the last line, so a file that fails leaves it empty rather than half filled.
VykMsg* FynSchema_Db::readDefFile(LoadMode mode) {
  definition_ = {};
  const VykString name = searchPath_.resolve(definitionFileName_);
  if (name.empty()) return nullptr;
  VykMsg* cause = parseDefFile(name, mode);
  if (!cause) return nullptr;
  VykMsg* message = VykError(cause, SCHEMA_DBSCHEMA_FILE_FAIL_LOAD, name);
  if (mode == creation) return message;
  VykReportWarning(message);
  return nullptr;
}

// At an open every bad setting is a warning. A bad field drops the whole file: the numbers of the fields
// depend on it.
VykMsg* FynSchema_Db::parseDefFile(const VykString& name, LoadMode mode) {
  FynDefFile file(name);
  if (VykMsg* cause = file.open()) return VykError(cause, SCHEMA_DBSCHEMA_FILE_FAIL_OPEN, name);
  FynDefFileParser parser;
  bool inFields = true;
  int lineNumber = 0;
  for (std::string line; file.readLogicalLine(line, lineNumber);) {
    if (inFields) {
      bool isField = false;
      if (VykMsg* message = parser.fieldDefinition(line, lineNumber, isField)) return message;
      if (isField) continue;
    }
    bool recognized = false, warningOnly = false;
    VykMsg* message = parser.keywordLine(line, lineNumber, recognized, warningOnly);
    if (!recognized) message = VykError(SCHEMA_DB_SYNTAX_ERROR, lineNumber, line);
    if (!message) {
      // Only a setting that was accepted ends the fields. After a rejected Nonsense = 1 the next
      // field still counts; after STEMMING = Y a field line is tried as a setting.
      inFields = false;
    } else if (mode == creation && recognized && !warningOnly) {
      return message;
    } else {
      VykReportWarning(VykError(message, SCHEMA_DB_LINE_IGNORED, name));
    }
  }
  definition_ = parser.result().deepCopy(true);  // the keys in it are those of every schema
  return definition_.isNil() ? nullptr : definition_.setFlagDeep(FynSchemaElt::database, true);
}

VykMsg* FynSchema_Db::read() {
  VykMsg* message = readStored(seen_);
  const std::int32_t code = VykResultCode(message);
  // A file without the current key may hold the old record. oldRecord_ makes readStored turn to it
  // from now on, and is dropped again if that key is missing too, so that isOldStyle stays false.
  if (!oldRecord_ && (code == ISS_PGMNGR_KEY_NOT_FOUND || code == ISS_PGMNGR_NO_KEY)) {
    oldRecord_ = std::make_unique<FynOldSchemaRecord>(*pageManager_);
    message = readStored(seen_);
    if (VykResultCode(message) == SCHEMA_OLDSCHEMA_GETKEY_FAIL) {
      oldRecord_.reset();
      return VykError(SCHEMA_READ_NOT);
    }
  }
  return message ? message : restore(seen_, root());
}

// What the file holds now.
VykMsg* FynSchema_Db::readStored(std::vector<unsigned char>& data) const {
  if (oldRecord_) return oldRecord_->read(data);
  StoredKey key{};
  auto length = static_cast<std::uint32_t>(key.size());
  if (VykMsg* message = pageManager_->getKey(storedName, key.data(), length)) return message;
  const StoredValue value(key);
  if (value.major != majorVersion) return VykError(SCHEMA_PGHD_VERMAJOR, value.major, majorVersion);
  // resize allocates what the value asks for, so a damaged length is stopped here: it may not pass
  // the page, nor the page the file. 0x7F in the top byte would ask for over two billion bytes.
  const bool fits =
      value.length >= 4 && value.length <= value.page.size && value.page.size <= pageManager_->length();
  if (!fits) return VykError(SCHEMA_READ_NOT);
  data.resize(value.length);
  return pageManager_->get(value.page, 0, data.data(), value.length);
}

VykMsg* FynSchema_Db::restore(const std::vector<unsigned char>& data, FynSchemaElt& settings) const {
  FynPackedBuffer buffer(data);
  VykMsg* message = oldRecord_ ? oldRecord_->restore(buffer, settings) : settings.interopRestore(buffer);
  if (message) return message;
  // Damaged data may still decode to some element, but only an association list can be the
  // settings.
  return settings.isAssocList() ? nullptr : VykError(SCHEMA_READ_NOT);
}

VykMsg* FynSchema_Db::write() {
  FynSchemaElt before, stored;
  if (VykMsg* message = seen_.empty() ? nullptr : restore(seen_, before)) return message;
  for (const FynSchemaElt& entry : FynSchemaEltIterator(root())) {
    const auto isKey = [&](std::int32_t key) { return entry.key().compare(FynSchemaKey(key)) == 0; };
    if (std::any_of(std::begin(neverStored), std::end(neverStored), isKey)) continue;
    // Under the key of a client's preference the value stored before is written again, or nothing
    // if there was none.
    const FynSchemaElt own = isPreference(entry) ? before.findEntry(entry.key()) : entry;
    if (VykMsg* message = own.isNil() ? nullptr : stored.insertEntry(own)) return message;
  }
  stored.copyProperties(root());
  std::vector<unsigned char> data;
  if (VykMsg* cause = store(stored, data)) return VykError(cause, SCHEMA_WRITE_BADINTEROP);
  const auto length = static_cast<std::uint32_t>(data.size());

  // The page to free is the one that the key names now: another process may have moved the schema.
  StoredKey old{};
  auto oldLength = static_cast<std::uint32_t>(old.size());
  const bool hasOld = !pageManager_->getKey(storedName, old.data(), oldLength);

  FynPageId page;
  // New page first, then the key, and the old page last: a failure before setKey succeeds leaves
  // the stored schema as it was.
  if (VykMsg* message = pageManager_->allocate(length, page)) return message;
  if (VykMsg* message = pageManager_->put(page, 0, data.data(), length)) return message;
  StoredKey key{};
  FynPackedBuffer value(key);
  qoPackPutU32(qoPackPutU32(qoPackPutU32(value, majorVersion), minorVersion), length);
  qoPackPutPageId(value, page);
  if (VykMsg* message = pageManager_->setKey(storedName, key.data(), std::uint32_t{key.size()}))
    return message;
  if (hasOld) {
    // The key already names the new page, so a page that cannot be freed only costs space and is
    // merely reported.
    if (VykMsg* message = pageManager_->deallocate(StoredValue(old).page)) VykReportTrouble(message);
  }
  transaction_.written = std::move(data);
  return nullptr;
}

VykMsg* FynSchema_Db::beginTransaction(FynMode mode) {
  transaction_.mode = mode;
  if (!pageManager_ || loadMode_ == notLoaded) return nullptr;
  // Only the bytes tell whether others have committed a schema: after a few commits it lies where it lay
  // before.
  std::vector<unsigned char> data;
  if (VykMsg* message = readStored(data)) return message;
  if (data == seen_) return nullptr;
  FynSchemaElt before, after;
  if (VykMsg* message = restore(seen_, before)) return message;
  if (VykMsg* message = restore(data, after)) return message;
  ++fieldChanges_;
  if (VykMsg* message = takeOver(before, after, root())) return message;
  // After a failure seen_ still holds the old bytes, so the next transaction tries the same merge
  // again.
  seen_ = std::move(data);
  return nullptr;
}

VykMsg* FynSchema_Db::continueFrom(const FynSchema_Db& earlier) {
  // Copied whole, because change does not record a value that is already in force, and takeOver
  // must still keep it from what others commit.
  changes_ = earlier.changes_;
  for (const auto& [what, value] : earlier.changes_) {
    const auto& [field, key] = what;
    if (isPreference(earlier.findEntry(FynSchemaKey(key)))) continue;  // the client's came later
    if (VykMsg* message = change(key, value, field)) return message;
  }
  return nullptr;
}

// Changes the settings as others have changed the stored ones. What the application has changed stays, and so
// does what differs here from what was stored: what other sources insist on, fields that wait to be stored.
VykMsg* FynSchema_Db::takeOver(const FynSchemaElt& before, const FynSchemaElt& after,
                               FynSchemaElt& settings) const {
  // The keys of both sides: what others removed is only in before, what they added only in after.
  FynSchemaElt all = before.deepCopy(false);
  if (VykMsg* message = all.merge(after)) return message;
  for (const auto& change : changes_) all.set(FynSchemaKey(change.first.second), {});
  for (const FynSchemaElt& entry : FynSchemaEltIterator(all)) {
    const FynSchemaElt& key = entry.key();
    const FynSchemaElt old = before.findEntry(key), now = after.findEntry(key);
    VykMsg* message = nullptr;
    if (key.compare(FynSchemaKey(SCHEMA_KEY_DbFields)) == 0) {
      message = takeOverFields(old.value(), now.value(), settings);
    } else if (isStoredAlike(settings.findEntry(key), old)) {
      // If blue was stored before and red is now, a root that still says blue takes red, and one
      // that says green keeps green.
      message = now.isNil() ? settings.set(key, {}) : settings.insertEntry(now.deepCopy(true));
    }
    if (message) return message;
  }
  return nullptr;
}

VykMsg* FynSchema_Db::change(std::int32_t key, std::int32_t value, const VykString& field) {
  const FynSchemaElt& name = FynSchemaKey(key);
  FynSchemaElt marked = fields_.find(FynSchemaElt::makeBytes(field));
  if (key == SCHEMA_KEY_Search && !marked.getProperty(FynSchemaKey(SCHEMA_KEY_NoIndex)).isEmpty())
    return nullptr;
  snapshot();
  const FynSchemaElt setting = root().findEntry(name);
  const FynSchemaElt now = field.empty() ? setting.value() : marked.getProperty(name);
  // An equal value needs no change, unless it is the client's preference, which write would not
  // store as the application's.
  if (now.number() == value && !isPreference(setting)) return nullptr;
  changes_[{field, key}] = value;
  return field.empty() ? setValue(name, value, FynSchemaElt::preference | FynSchemaElt::user)
                       : marked.setProperty(name, value);
}

VykMsg* FynSchema_Db::prefer(const FynSchemaElt& preferences) {
  const FynSchemaElt handedOn = preferences.selectByFlag(FynSchemaElt::persistent);
  VykMsg* cause = root().overlay(handedOn.deepCopy(true));
  if (cause || transaction_.snapshot.isNil()) return cause;
  // The snapshot gets its own copy, so that an abort does not drop the preferences.
  return transaction_.snapshot.overlay(handedOn.deepCopy(true));
}

void FynSchema_Db::snapshot() {
  differs_ = true;
  ++fieldChanges_;
  // Only the first change of a transaction copies the root. Outside of one there is nothing to go
  // back to: the change stays and just waits.
  if (transaction_.mode != fynNoMode && transaction_.snapshot.isNil()) {
    transaction_.snapshot = root().deepCopy(true);
    transaction_.changes = changes_;
  }
}

VykMsg* FynSchema_Db::commit() {
  if (transaction_.mode != fynWrite || !differs_) return nullptr;
  snapshot();  // for an abort
  if (VykMsg* cause = oldRecord_ ? oldRecord_->write(root(), transaction_.written) : write()) {
    return VykError(cause, SCHEMA_TRCOMMIT_NOT);
  }
  differs_ = false;  // what changes from now on waits for the next one
  return nullptr;
}

void FynSchema_Db::endTransaction() {
  if (!transaction_.written.empty()) seen_ = std::move(transaction_.written);
  transaction_ = {};
}

void FynSchema_Db::abort() {
  if (!transaction_.snapshot.isNil()) {
    root() = transaction_.snapshot;
    // fields_ belonged to the root that was just replaced, so it is looked up anew.
    fields_ = root().lookup(FynSchemaKey(SCHEMA_KEY_DbFields));
    changes_ = std::move(transaction_.changes);
    ++fieldChanges_;
  }
  // commit had cleared differs_; as its bytes are lost with the abort, the settings must be stored
  // by the next one.
  differs_ |= !transaction_.written.empty();
  transaction_ = {};
}
