/*
 * Turns the language settings of a schema into a full definition and makes the language system
 * from it. First resolve settles which setting counts, reads the definition file or marks the old
 * tokenizer form, and writes the result back into the schema. Then make reads that entry again,
 * asks the component manager for the class and lets the new object set itself up. Each step runs
 * only if the one before gave no message, and the outer methods wrap the first message as the
 * cause of their own.
 */
#include "language/framework/fynlanguagesystemcreator.h"

#include <string>

#include "language/framework/fyncomponentmanager.h"
#include "platform/fyntextbuffer.h"
#include "platform/qopath.h"
#include "platform/qostring.h"
#include "platform/w32file.h"
#include "resources/fyn.h"
#include "resources/lss.h"
#include "schema/fyndeffile.h"

namespace {

const FynSchemaElt& key(std::int32_t code) {
  return FynSchemaKey(code);
}

// As the name is written, or else in lower case, as the library's own directories are.
VykString subdirectory(const VykString& directory, const VykString& name) {
  const VykString exact = qoJoinPath(directory, name);
  if (!VykFileExists(exact.c_str())) return exact;
  return qoJoinPath(directory, qoLowerCase(name));
}

}  // namespace

// An empty name passes, which readDefinition relies on for a setting that is not given. A name
// such as "a/b" or ".." does not.
bool FynIsDirectoryName(const VykString& name) {
  return name.view().find_first_of("/\\") == std::string_view::npos && name != "." && name != "..";
}

VykMsg* FynLanguageSystemCreator::create(FynSchema& schema,
                                         VykPointer<FynLanguageSystem>& languageSystem) const {
  VykMsg* cause = resolve(schema);
  if (!cause) cause = make(schema.findEntry(key(SCHEMA_KEY_LanguageSystem)), languageSystem);
  return cause ? VykError(cause, FYN_LSS_CREATELSS) : nullptr;
}

VykMsg* FynLanguageSystemCreator::resolve(FynSchema& schema) const {
  // A copy: the value may belong to the environment, which this database must not change.
  FynSchemaElt definition = schema.value(SCHEMA_KEY_LanguageSystem).deepCopy(true);
  // From here on `cause` carries the first failure: each later step is skipped once it is set, and
  // the schema is written only if it is still null.
  VykMsg* cause = definition.isAssocList() ? chooseLanguage(definition) : VykError(FYN_LSS_MISSINGLANG);
  FynSchemaElt paths;
  if (!cause) cause = paths.set(key(SCHEMA_KEY_System), libraryDirectory_);
  if (!cause) cause = paths.set(key(SCHEMA_KEY_Database), databaseDirectory_);
  // A tokenizer that is still set after chooseLanguage means the old form: it needs no definition
  // file, only its sub-protocol and the search path, here without a language directory.
  if (!cause && !definition.lookup(key(SCHEMA_KEY_Tokenizer)).isNil()) {
    cause =
        definition.set(key(SCHEMA_KEY_SubProtocol), VykResultString(OLI_SUBPROTO_LSS_Old8BitCompat, true));
    if (!cause) cause = definition.set(key(SCHEMA_KEY_SearchPath), paths);
  } else if (!cause) {
    // Keeps the short form at hand, because readDefinition replaces `definition` while it still
    // has to look into the settings.
    const FynSchemaElt settings = definition;
    VykString directory;
    cause = readDefinition(settings, definition, directory);
    // A search path that the definition file brings along is kept as it is.
    if (!cause && definition.lookup(key(SCHEMA_KEY_SearchPath)).isNil()) {
      cause = paths.set(key(SCHEMA_KEY_Language), directory);
      if (!cause) cause = definition.set(key(SCHEMA_KEY_SearchPath), paths);
    }
  }
  if (!cause) cause = schema.setValue(key(SCHEMA_KEY_LanguageSystem), definition, FynSchemaElt::database);
  return cause ? VykError(cause, FYN_LSS_RESOLVELSS) : nullptr;
}

// The settings may name a language or a tokenizer of the old kind. What the database itself says wins over
// what it inherits.
VykMsg* FynLanguageSystemCreator::chooseLanguage(FynSchemaElt& settings) const {
  const FynSchemaElt tokenizer = settings.findEntry(key(SCHEMA_KEY_Tokenizer));
  const FynSchemaElt language = settings.findEntry(key(SCHEMA_KEY_Language));
  if (!tokenizer.isNil() && !language.isNil()) {
    // Only two settings of the database itself contradict each other; if one or both are
    // inherited, one of them gives way.
    if (tokenizer.hasFlag(FynSchemaElt::database) && language.hasFlag(FynSchemaElt::database)) {
      return VykError(FYN_LSS_LIDTOK_CONFLICT, tokenizer.value().string(), language.value().string());
    }
    // The tokenizer loses only to a language set in the database. If both are inherited, the
    // language is dropped.
    const std::int32_t loser =
        language.hasFlag(FynSchemaElt::database) ? SCHEMA_KEY_Tokenizer : SCHEMA_KEY_Language;
    if (VykMsg* message = settings.set(key(loser), {})) return message;
  }
  const VykString name = settings.lookup(key(SCHEMA_KEY_Language)).string();
  const VykString charset = settings.lookup(key(SCHEMA_KEY_Charset)).string();
  // A language needs a character set, since that is the first level of the directory. Without a
  // language nothing is demanded here.
  return !name.empty() && charset.empty() ? VykError(FYN_LSS_LIDCHARSET_INCOMPLETE, name, charset) : nullptr;
}

VykMsg* FynLanguageSystemCreator::readDefinition(const FynSchemaElt& settings, FynSchemaElt& definition,
                                                 VykString& directory) const {
  directory = libraryDirectory_;
  // The order gives the levels of the path: character set cs, language la and no territory lead to
  // cs/la below the library directory. An empty name adds no level.
  for (const std::int32_t part : {SCHEMA_KEY_Charset, SCHEMA_KEY_Language, SCHEMA_KEY_Territory}) {
    const VykString name = settings.lookup(key(part)).string();
    if (!FynIsDirectoryName(name)) return VykError(VYK_NO_SUCH_FILE, name);
    if (!name.empty()) directory = subdirectory(directory, name);
  }
  const VykString fileName = qoJoinPath(directory, VykResultString(FYN_LSS_DEFAULT_SCHEMA_FILENAME, true));

  FynDefFile file(fileName);
  if (VykMsg* message = file.open()) return message;
  const std::string text = file.readAll();
  FynTextBuffer buffer{std::string_view(text)};
  FynSchemaElt entry;
  if (VykMsg* message = entry.readText(buffer)) return message;
  // The file must hold the entry for the language system itself; its value alone becomes the
  // definition.
  if (entry.key().compare(key(SCHEMA_KEY_LanguageSystem)) != 0) {
    return VykError(FYN_LSS_PROTOCOL, fileName, entry.key().string(),
                    key(SCHEMA_KEY_LanguageSystem).string());
  }
  definition = entry.value();
  if (VykMsg* message = definition.become(FynSchemaElt::assocListKind)) return message;
  // The definition now replaces the settings, so the language and character set that led to it are
  // carried over, unless the file has entries of its own for them.
  for (const std::int32_t part : {SCHEMA_KEY_Language, SCHEMA_KEY_Charset}) {
    const FynSchemaElt given = settings.findEntry(key(part));
    if (given.isNil() || !definition.findEntry(key(part)).isNil()) continue;
    if (VykMsg* message = definition.insertEntry(given)) return message;
  }
  return nullptr;
}

VykMsg* FynLanguageSystemCreator::make(const FynSchemaElt& entry,
                                       VykPointer<FynLanguageSystem>& languageSystem) const {
  const FynSchemaElt& definition = entry.value();
  FynProtocolInfo wanted;
  wanted.protocol = VykResultString(OLI_PROTO_LSS_LanguageSystem, true);
  wanted.subProtocol = definition.lookup(key(SCHEMA_KEY_SubProtocol)).string();
  // Asked before the sub-protocol, which is missing from an empty definition as well, so that the
  // message names the real cause.
  if (definition.isEmpty()) {
    return VykError(LSS_MISSING_SCHEMA_FOR_PROTOCOL, key(SCHEMA_KEY_LanguageSystem).string(),
                    wanted.protocol);
  }
  if (wanted.subProtocol.empty()) return VykError(LSS_MISSING_SUBPROTOCOL, wanted.protocol);

  VykSearchPath path;
  const FynSchemaElt directories = definition.lookup(key(SCHEMA_KEY_SearchPath));
  // The directories are added in this order, the database's own ahead of the language's and the
  // library's.
  for (const std::int32_t part : {SCHEMA_KEY_Database, SCHEMA_KEY_Language, SCHEMA_KEY_System}) {
    path += directories.lookup(key(part)).string();
  }
  // The caller's pointer is set only after createFromDef has succeeded, so on failure it keeps
  // what it held.
  VykPointer<FynLanguageSystem> made;
  if (VykMsg* message = FynGetComponentManager().make(wanted, made)) return message;
  if (VykMsg* message = made->createFromDef(path, entry)) return message;
  languageSystem = made;
  return nullptr;
}
