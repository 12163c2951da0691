// FynSchema: a layer of settings. A setting that a layer lacks is looked for in the layer above, its parent.
//
//   system schema        the defaults file; one for the process
//   environment schema   what a client changed for itself
//   database schema      what belongs to a database
//
// A layer keeps those above it alive and never changes them. Values that are handed out are shared: whoever
// puts one into another layer copies it first.
#pragma once

#include <algorithm>
#include <cstdint>

#include "platform/vykreference.h"
#include "resources/schema.h"
#include "schema/fynschemaelt.h"

// Settings are named by the text of a catalog message, so a key is known by its code.
VykString FynSchemaKeyName(std::int32_t code);
// The same as an element, made once: a look-up with it hashes nothing anew.
const FynSchemaElt& FynSchemaKey(std::int32_t code);

class FynSchema : public VykReference {
 public:
  explicit FynSchema(FynSchema* parent);

  // This layer's own settings, shared: a change to them is a change of the schema.
  FynSchemaElt& root() { return root_; }
  FynSchema* parent() const { return parent_; }

  FynSchemaElt findEntry(const FynSchemaElt& key) const;
  FynSchemaElt value(const FynSchemaElt& key) const { return findEntry(key).value(); }
  FynSchemaElt value(std::int32_t keyCode) const { return value(FynSchemaKey(keyCode)); }

  // Changes to this layer. A nil value removes the key, so that the layer above shows through.
  VykMsg* insertEntry(const FynSchemaElt& entry) { return root_.insertEntry(entry); }
  VykMsg* setValue(const FynSchemaElt& key, const FynSchemaElt& value, std::uint32_t flags = 0) {
    return root_.set(key, value, flags);
  }

  // A switch is on when its value is not empty: the text "0" is on, the number 0 off.
  bool isIndexStemming() const { return !value(SCHEMA_KEY_IndexStemming).isEmpty(); }
  bool isHideFieldLabels() const { return !value(SCHEMA_KEY_HideFieldLabels).isEmpty(); }
  bool isQueryStemming() const { return !value(SCHEMA_KEY_QueryStemming).isEmpty(); }
  std::int32_t indexSize() const { return value(SCHEMA_KEY_IndexSize).number(); }
  std::int32_t defSearchOp() const { return value(SCHEMA_KEY_DefSearchOp).number(); }
  std::int32_t postMax() const { return std::clamp(value(SCHEMA_KEY_PostMax).number(), 1000, 1000000); }
  std::int32_t apiCallAuditing() const { return value(SCHEMA_KEY_APICallAuditing).number(); }

 protected:
  ~FynSchema() override;

 private:
  FynSchema* parent_;
  FynSchemaElt root_;
};

// The settings of one client, over the system schema.
class FynEnvironmentSchema : public FynSchema {
 public:
  explicit FynEnvironmentSchema(FynSchema* parent) : FynSchema(parent) {}

  VykMsg* overlay(const FynSchemaElt& element);
  // What this layer and the system schema hand on to every database.
  const FynSchemaElt& persistentEntries();

 private:
  FynSchemaElt persistent_;
};
