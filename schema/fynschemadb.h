// FynSchema_Db: the settings of one database, over those of its client's environment.
//
// They come from what is stored in the database's main file, from the definition file beside it and, at a
// creation, from the application. The stored ones win where the definition file does not insist; field lists,
// hit list, thesaurus and hidden labels are never stored, nor is what the client prefers. The file holds,
// under the key "FynSchema_Db" and a zero byte, 21 bytes:
//
//   0   u32 5, u32 0      version
//   8   u32               length of the data
//   12  page id           the page that holds them: the settings in the stored form of schema elements
//
// The schema takes part in the database's transactions: `snapshot` before a change, `commit` in the first
// phase, `endTransaction` when the files are committed, or `abort`. What is changed between transactions
// waits for the next one that writes. Another process may commit changes meanwhile; the next
// `beginTransaction` takes them over, and keeps what was changed here.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <vector>

#include "platform/vyksearchpath.h"
#include "schema/fynschema.h"
#include "storage/fynpagemanager.h"

class FynOldSchemaRecord;

// Gives names the form in which they are compared. The database's language system does it.
class FynNameCanonizer {
 public:
  virtual VykString canonicalName(const VykString& name) = 0;

 protected:
  ~FynNameCanonizer() = default;
};

class FynSchema_Db : public FynSchema {
 public:
  static constexpr std::size_t mostFields = 255;

  // Without a page manager only the definition file is read.
  FynSchema_Db(const VykSearchPath& searchPath, const VykString& definitionFileName,
               FynEnvironmentSchema* parent, FynPageManager* pageManager);

  enum LoadMode { openReadOnly = 0, openReadWrite = 1, creation = 2, notLoaded = 3 };
  // `extra` is what the application gives at a creation.
  VykMsg* load(const FynSchemaElt& extra, LoadMode mode);
  // Settles the numbers of the fields and turns field lists into numbers. At a creation this stores the
  // schema.
  VykMsg* checkDbFields(FynNameCanonizer& canonizer);
  // Goes on with what the application has changed in an earlier opening.
  VykMsg* continueFrom(const FynSchema_Db& earlier);

  // One element for each field, in the order of their numbers, which never change. An element is the
  // canonical name and carries the field's attributes as properties.
  const FynSchemaElt& fields() const { return fields_; }
  // Grows with each change of the fields or their rights: what was made from them before must be made anew.
  std::uint32_t fieldChanges() const { return fieldChanges_; }

  // What this opening may do with a field, whatever its attributes are: access rights withdraw it. They are
  // never stored.
  enum Right : std::int32_t { displayRight = 1, searchRight = 2 };
  bool isAllowed(std::size_t field, Right right) const;
  bool isAllAllowed() const { return withdrawn_.isNil(); }
  // Sums of rights, by the names of the fields; they take the place of what was withdrawn before.
  void withdraw(const FynSchemaElt& rights) {
    withdrawn_ = rights;
    ++fieldChanges_;
  }
  // Whether the field has the attribute (SCHEMA_KEY_Display, SCHEMA_KEY_Search, ...), and this opening may
  // make use of it.
  bool isMarked(std::size_t field, std::int32_t attribute) const;

  // The application changes a setting, or an attribute of a field, until a commit stores it. A field that
  // isn't indexed can't be searched.
  VykMsg* change(std::int32_t key, std::int32_t value, const VykString& field = {});
  // Lays over the settings what the client prefers for all its databases.
  VykMsg* prefer(const FynSchemaElt& preferences);

  // Whether the database keeps its schema in the layout of earlier versions.
  bool isOldStyle() const { return oldRecord_ != nullptr; }

  VykMsg* beginTransaction(FynMode mode);
  // Before each other change of the settings.
  void snapshot();
  VykMsg* commit();
  void endTransaction();
  void abort();

 protected:
  ~FynSchema_Db() override;

 private:
  VykMsg* readDefFile(LoadMode mode);
  VykMsg* parseDefFile(const VykString& name, LoadMode mode);
  VykMsg* combine(const FynSchemaElt& extra);
  VykMsg* read();
  VykMsg* readStored(std::vector<unsigned char>& data) const;
  VykMsg* restore(const std::vector<unsigned char>& data, FynSchemaElt& settings) const;
  VykMsg* write();
  VykMsg* takeOver(const FynSchemaElt& before, const FynSchemaElt& after, FynSchemaElt& settings) const;
  VykMsg* takeOverFields(const FynSchemaElt& before, const FynSchemaElt& after, FynSchemaElt& settings) const;

  VykMsg* canonizeFieldName(FynSchemaElt& name, bool checkLength) const;
  VykMsg* canonizeNewFields();
  VykMsg* matchListedFields(FynSchemaElt& listed) const;
  void adoptListedFields(const FynSchemaElt& listed);
  void resolveFieldLists();
  VykMsg* resolveFieldList(FynSchemaElt& pending, FynSchemaElt& resolved, const FynSchemaElt& entry) const;

  VykSearchPath searchPath_;
  VykString definitionFileName_;
  FynPageManager* pageManager_;
  FynNameCanonizer* canonizer_ = nullptr;  // during checkDbFields
  std::unique_ptr<FynOldSchemaRecord> oldRecord_;

  FynSchemaElt fields_;
  FynSchemaElt persistent_;  // from the environment
  FynSchemaElt definition_;
  FynSchemaElt withdrawn_;  // the rights that this opening lacks, by the names of the fields

  // Of the application: values by the field, or none, and the key.
  using Changes = std::map<std::pair<VykString, std::int32_t>, std::int32_t>;
  Changes changes_;

  LoadMode loadMode_ = notLoaded;
  bool differs_ = false;  // from what is stored
  std::uint32_t fieldChanges_ = 0;
  std::vector<unsigned char> seen_;  // the stored bytes that `root` takes account of

  struct Transaction {
    FynMode mode = fynNoMode;
    FynSchemaElt snapshot;  // the root before the first change, or nil
    Changes changes;        // with it
    std::vector<unsigned char> written;
  } transaction_;
};
