// The fields of a database. Their numbers are written into its index, so a stored field keeps its place for
// ever; the definition file may change what is shown and searched, and add fields at the end.
#include <span>

#include "platform/vykerrorprocessor.h"
#include "schema/fynschemadb.h"

namespace {

constexpr std::size_t longestName = 29;

constexpr std::int32_t attributes[] = {SCHEMA_KEY_Display, SCHEMA_KEY_Title,     SCHEMA_KEY_Search,
                                       SCHEMA_KEY_NoIndex, SCHEMA_KEY_HyperText, SCHEMA_KEY_Key};
// The first ones may change after a field was made.
constexpr auto changingAttributes = std::span(attributes).first<3>();

}  // namespace

VykMsg* FynSchema_Db::canonizeFieldName(FynSchemaElt& name, bool checkLength) const {
  const VykString text = name.string();
  if (checkLength && text.length() > longestName) return VykError(SCHEMA_DB_FIELD_TOOLONG, text, longestName);
  FynSchemaElt canonical = FynSchemaElt::makeBytes(canonizer_->canonicalName(text));
  canonical.copyProperties(name);
  name = canonical;
  return nullptr;
}

VykMsg* FynSchema_Db::checkDbFields(FynNameCanonizer& canonizer) {
  canonizer_ = &canonizer;
  fields_ = value(SCHEMA_KEY_DbFields);
  if (fields_.isNil() || fields_.isAtom()) return VykError(SCHEMA_DB_NODBFIELDS);
  if (fields_.count() > mostFields) return VykError(SCHEMA_DB_TOOMANY_FIELDS, mostFields + 1);

  bool changed = loadMode_ == creation;
  if (changed) {
    if (VykMsg* message = canonizeNewFields()) return message;
  } else {
    FynSchemaElt listed = definition_.lookup(FynSchemaKey(SCHEMA_KEY_DbFields)).deepCopy(true);
    if (listed.isNil()) {
      // The definition file doesn't speak of fields, or there is none.
    } else if (VykMsg* cause = matchListedFields(listed)) {
      VykReportWarning(VykError(cause, SCHEMA_DB_FIELD_IGNORE, definitionFileName_));
    } else {
      changed = differs_ = listed.count() > fields_.count();
      adoptListedFields(listed);
    }
  }
  if (changed) {
    if (VykMsg* message = setValue(FynSchemaKey(SCHEMA_KEY_DbFields), fields_)) return message;
  }
  resolveFieldLists();
  if (loadMode_ != creation) return nullptr;
  loadMode_ = openReadWrite;
  differs_ = false;
  // That the application hides the labels is never stored.
  const FynSchemaElt labels = root().findEntry(FynSchemaKey(SCHEMA_KEY_HideFieldLabels));
  if (labels.hasFlag(FynSchemaElt::user) && !labels.value().isEmpty()) {
    changes_[{{}, SCHEMA_KEY_HideFieldLabels}] = 1;
  }
  VykMsg* message = write();
  seen_ = transaction_.written;  // at once: an aborted creation leaves no database
  return message;
}

VykMsg* FynSchema_Db::canonizeNewFields() {
  FynSchemaElt canonical = FynSchemaElt::make(FynSchemaElt::vectorKind);
  for (FynSchemaElt field : FynSchemaEltIterator(fields_)) {
    if (VykMsg* message = canonizeFieldName(field, true)) return message;
    if (canonical.indexOf(field) != 0) return VykError(SCHEMA_DB_FIELD_REDEF, field.string());
    if (VykMsg* message = canonical.append(field)) return message;
  }
  fields_ = canonical;
  return nullptr;
}

// Holds the definition file's fields against the stored ones: these come first, in their order. The listed
// names become canonical.
VykMsg* FynSchema_Db::matchListedFields(FynSchemaElt& listed) const {
  const std::size_t stored = fields_.count();
  if (listed.count() < stored) return VykError(SCHEMA_DB_FIELD_MISSING);
  for (std::size_t i = 1; i <= listed.count(); ++i) {
    if (i == stored + 1 && loadMode_ == openReadOnly) return VykError(SCHEMA_DB_FIELD_EXTRA);
    if (i == mostFields + 1) return VykError(SCHEMA_DB_TOOMANY_FIELDS, i);
    FynSchemaElt field = listed.at(i);
    if (VykMsg* message = canonizeFieldName(field, true)) return message;
    if (i <= stored && field.compare(fields_.at(i)) != 0) {
      return VykError(SCHEMA_DB_FIELD_NOMATCH, field.string(), fields_.at(i).string());
    }
    if (VykMsg* message = listed.replaceAt(i, field)) return message;
    if (i > stored && listed.indexOf(field) < i) return VykError(SCHEMA_DB_FIELD_REDEF, field.string());
  }
  return nullptr;
}

void FynSchema_Db::adoptListedFields(const FynSchemaElt& listed) {
  for (std::size_t i = 1; i <= listed.count(); ++i) {
    if (i > fields_.count()) {
      fields_.append(listed.at(i));
      continue;
    }
    FynSchemaElt stored = fields_.at(i);
    for (const std::int32_t attribute : changingAttributes) {
      const FynSchemaElt value = listed.at(i).getProperty(FynSchemaKey(attribute));
      const bool notIndexed = !stored.getProperty(FynSchemaKey(SCHEMA_KEY_NoIndex)).isEmpty();
      if (attribute == SCHEMA_KEY_Search && notIndexed && !value.isNil()) continue;
      stored.setProperty(FynSchemaKey(attribute), value);
    }
  }
}

VykMsg* FynSchema_Db::takeOverFields(const FynSchemaElt& before, const FynSchemaElt& after,
                                     FynSchemaElt& settings) const {
  if (after.count() > mostFields) return VykError(SCHEMA_DB_TOOMANY_FIELDS, mostFields + 1);
  FynSchemaElt fields = settings.lookup(FynSchemaKey(SCHEMA_KEY_DbFields));
  // A database that was made anew may have fewer.
  if (before.count() > after.count()) settings.set(FynSchemaKey(SCHEMA_KEY_FieldList), {});
  for (std::size_t i = before.count(); i > after.count(); --i) fields.removeAt(i);
  for (std::size_t i = 1; i <= after.count(); ++i) {
    FynSchemaElt field = fields.at(i);
    if (field.compare(after.at(i)) != 0) {
      // Fields that wait here give way, and with them the lists that may hold their numbers.
      if (!field.isNil()) settings.set(FynSchemaKey(SCHEMA_KEY_FieldList), {});
      while (fields.count() >= i) fields.removeAt(i);
      if (VykMsg* message = fields.append(after.at(i).deepCopy(true))) return message;
      continue;
    }
    const bool isNew = i > before.count();
    for (const std::int32_t attribute : attributes) {
      if (changes_.contains({field.string(), attribute})) continue;
      const FynSchemaElt& key = FynSchemaKey(attribute);
      const FynSchemaElt mine = field.getProperty(key), old = before.at(i).getProperty(key);
      const bool isChangedHere = mine.compare(old) != 0 && !(mine.isEmpty() && old.isEmpty());
      if (!isNew && isChangedHere) continue;
      if (VykMsg* message = field.setProperty(key, after.at(i).getProperty(key))) return message;
    }
  }
  return nullptr;
}

void FynSchema_Db::resolveFieldLists() {
  const FynSchemaElt lists = value(SCHEMA_KEY_FieldList);
  if (lists.isNil()) return;
  FynSchemaElt pending, resolved;
  const auto ignore = [&](VykMsg* cause, const FynSchemaElt& name) {
    VykReportWarning(VykError(cause, SCHEMA_DB_FLDLST_IGNORE, name.string(), definitionFileName_));
  };
  for (const FynSchemaElt& entry : FynSchemaEltIterator(lists)) {
    FynSchemaElt name = entry.key();
    canonizeFieldName(name, false);
    if (VykMsg* cause = pending.set(name, entry.value())) ignore(cause, entry.key());
  }
  while (pending.count() > 0) {
    const FynSchemaElt entry = pending.at(1);
    if (VykMsg* cause = resolveFieldList(pending, resolved, entry)) ignore(cause, entry.key());
  }
  if (VykMsg* message = setValue(FynSchemaKey(SCHEMA_KEY_FieldList), resolved, FynSchemaElt::preference)) {
    VykReportWarning(message);
  }
}

bool FynSchema_Db::isAllowed(std::size_t field, Right right) const {
  return (withdrawn_.lookup(fields_.at(field)).number() & right) == 0;
}

bool FynSchema_Db::isMarked(std::size_t field, std::int32_t attribute) const {
  const bool isShown =
      attribute == SCHEMA_KEY_Display || attribute == SCHEMA_KEY_Title || attribute == SCHEMA_KEY_HyperText;
  if (isShown && !isAllowed(field, displayRight)) return false;
  if (attribute == SCHEMA_KEY_Search && !isAllowed(field, searchRight)) return false;
  return !fields_.at(field).getProperty(FynSchemaKey(attribute)).isEmpty();
}

// Turns the names of one list into field numbers, each once: lists of lists could double with every line. A
// list leaves the pending ones first, so one that names itself, directly or through others, finds nothing.
VykMsg* FynSchema_Db::resolveFieldList(FynSchemaElt& pending, FynSchemaElt& resolved,
                                       const FynSchemaElt& entry) const {
  const FynSchemaElt name = entry.key();
  FynSchemaElt numbers = FynSchemaElt::make(FynSchemaElt::listKind);
  const auto add = [&](const FynSchemaElt& number) {
    return numbers.indexOf(number) == 0 ? numbers.append(number) : nullptr;
  };
  if (VykMsg* message = pending.set(name, {})) return message;
  for (FynSchemaElt item : FynSchemaEltIterator(entry.value())) {
    canonizeFieldName(item, true);
    if (const std::size_t number = fields_.indexOf(item)) {
      if (VykMsg* message = add(static_cast<std::int32_t>(number))) return message;
      continue;
    }
    const FynSchemaElt other = pending.findEntry(item);
    if (!other.isNil()) {
      if (VykMsg* message = resolveFieldList(pending, resolved, other)) return message;
    }
    const FynSchemaElt list = resolved.lookup(item);
    if (list.isNil()) return VykError(SCHEMA_DB_FIELD_UNDEF, item.string(), name.string());
    for (const FynSchemaElt& number : FynSchemaEltIterator(list)) {
      if (VykMsg* message = add(number)) return message;
    }
  }
  return resolved.set(name, numbers, FynSchemaElt::preference);
}
