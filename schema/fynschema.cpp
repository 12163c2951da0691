/*
 * Finds settings through the layers and keeps the elements that name them. A look-up starts in its
 * own layer and goes up from parent to parent, which references keep alive, until one has the
 * entry. The environment layer also holds a merged copy of the persistent entries, built at first
 * use and updated by later overlays.
 */
#include "schema/fynschema.h"

#include <vector>

VykString FynSchemaKeyName(std::int32_t code) {
  return VykResultString(code, true);
}

const FynSchemaElt& FynSchemaKey(std::int32_t code) {
  constexpr std::int32_t firstCode = 0x58000, codes = 0x1000;
  // Sized once and never grown, so the references handed out stay valid.
  static std::vector<FynSchemaElt> keys(codes);
  static const FynSchemaElt none;
  if (code < firstCode || code >= firstCode + codes) return none;
  FynSchemaElt& key = keys[static_cast<std::size_t>(code - firstCode)];
  if (key.isNil()) key = FynSchemaElt(FynSchemaKeyName(code));
  return key;
}

FynSchema::FynSchema(FynSchema* parent) : parent_(parent) {
  if (parent_) parent_->addReference();
}

FynSchema::~FynSchema() {
  if (parent_) parent_->removeReference();
}

FynSchemaElt FynSchema::findEntry(const FynSchemaElt& key) const {
  for (const FynSchema* layer = this; layer; layer = layer->parent_) {
    const FynSchemaElt entry = layer->root_.findEntry(key);
    if (!entry.isNil()) return entry;
  }
  return {};
}

VykMsg* FynEnvironmentSchema::overlay(const FynSchemaElt& element) {
  if (VykMsg* message = root().overlay(element.deepCopy(true))) return message;
  // Not built yet: persistentEntries will take this change from root().
  if (persistent_.isNil()) return nullptr;
  return persistent_.overlay(element.selectByFlag(FynSchemaElt::persistent).deepCopy(true));
}

const FynSchemaElt& FynEnvironmentSchema::persistentEntries() {
  if (persistent_.isNil()) {
    FynSchemaElt entries = parent()->root().selectByFlag(FynSchemaElt::persistent).deepCopy(true);
    entries.overlay(root().selectByFlag(FynSchemaElt::persistent).deepCopy(true));
    persistent_ = entries;
  }
  return persistent_;
}
