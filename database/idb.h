// iDB: a database as it lies on the disk: its files, what they hold, and where its documents are.
//
//   path.db      the main storage file: settings, language system, names, postings and the rest
//   partitions   the dictionary, the locations or both in files of their own, where the settings say so
//   path.def     the application's definition file
//   path.aut     access rights (`FynAccessRights`)
//   path.hir     a hierarchy of the documents, where somebody made one
//   path.lck     while somebody writes
//
// All files belong to one transaction (`FynStorageFiles`). Documents go in and out through three operations,
// which feed the indexer; `flushIndexer` writes the index:
//
//   database.open(fynWrite, nullptr);
//   database.beginTransaction(fynWrite); database.indexRecord(reader, 0); ...
//   database.flushIndexer() && database.readyCommit() && database.commit();       or abort() at any point
//
// Whoever reads does it in a transaction too: see `FynReading`. What fails is reported to the client.
//
// All that belongs to an open database is one `Opening`. It is made whole and then takes the place of the one
// before, alike when the database is opened or made, when others have replaced its files, and when another
// user comes. What fails on the way goes with the opening that was never put there. Names, the number of
// documents and the state of the index outlive it: the database itself has them.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "database/fynlocations.h"
#include "documents/components/fyndatabaseinfo.h"
#include "documents/components/fynencrypters.h"
#include "documents/framework/fynviewclass.h"
#include "index/fyninvfile.h"
#include "index/fynmemoryindexer.h"
#include "language/framework/fynstoredlanguagesystem.h"
#include "platform/vyksearchpath.h"
#include "schema/fynschemadb.h"
#include "storage/fynstoragefiles.h"

// What a database needs of the client that uses it.
class FynClient {
 public:
  virtual FynErrorHandler& handler() const = 0;
  virtual FynEnvironmentSchema& settings() const = 0;
  // For one long operation.
  virtual FynInterrupt interrupt() const = 0;

 protected:
  ~FynClient() = default;
};

class iDB : public FynDatabaseInfo {
 public:
  // An empty definition file's name stands for `path` with ".def" behind it.
  iDB(const FynClient& client, const VykString& name, const VykString& path, const VykString& definitionFile);
  ~iDB() override;
  iDB(const iDB&) = delete;
  iDB& operator=(const iDB&) = delete;

  const VykString& name() const override { return name_; }
  // As the application gave it.
  const VykString& givenPath() const { return path_; }
  // While it is open the same from the root on, as the process may go elsewhere.
  const VykString& path() const override { return open_ ? open_->path : path_; }
  const VykString& definitionFile() const { return definitionFile_; }
  VykString mainFile() const;
  const FynClient& client() const { return client_; }
  FynErrorHandler& handler() const override { return client_.handler(); }

  // One that is open stays as it is for the same user; a higher mode is refused. Another one has his own
  // rights, and comes only between transactions.
  bool open(FynMode mode, const char* password);
  // Makes the files, which must not exist, and leaves the transaction that does it open: commit it or abort
  // it. The settings go before those of the definition file where that doesn't insist.
  bool create(const FynSchemaElt& settings, const char* password, bool noPageSets);
  // The same for a copy of an index, with the settings and the language system of the original.
  bool createFor(const iDB& original, bool noPageSets);
  // Not in a transaction.
  virtual bool close();
  // Closes the database and removes its storage files; none when one of them is missing.
  bool deleteFiles();

  bool isOpen() const { return whole_ && whole_.get() == open_; }
  bool hasSettings() const override { return open_ && open_->languageSystem; }
  bool isWritable() const { return isOpen() && open_->mode == fynWrite; }
  bool hasAccessFile() const;
  bool noPageSets() const { return hasSettings() && open_->main->noPageSets(); }
  // The settings that the database has for itself; of a closed one those of its definition file.
  VykMsg* ownSettings(FynSchemaElt& settings);
  // Of a closed one as it was when it was open last.
  std::uint32_t numDocuments();

  // The rest is for open databases.
  std::span<const FynField> fields() override;
  const FynSchema& schema() const override { return *open_->schema; }
  FynSchema_Db& settings() const { return *open_->schema; }
  // Gives a field an attribute or takes it away. What access rights withdraw stays withdrawn.
  VykMsg* markField(std::size_t number, std::int32_t attribute, bool on);
  bool mayShowAll() const;
  FynLanguageSystem& languageSystem() override { return *open_->languageSystem; }
  // A file that the settings name, in the directory of the database or of the library; empty when there is
  // none.
  VykString findFile(const VykString& name) const { return searchPath().resolve(name); }
  FynInvFile& index() const { return *open_->index; }
  // The word behind a key of the index, as a text.
  std::string wordOf(std::string_view key);
  FynLocations& locations() const { return open_->locations; }
  // Grows whenever the index may have changed: what was made from it before must be made anew.
  std::uint32_t indexState() const { return indexState_; }
  const FynStorageFiles& files() const { return open_->files; }
  // Those of the postings, of the dictionary and of the locations, which may be one.
  std::array<FynPageManager*, 3> storageFiles() const {
    return {open_->main, open_->dictionary, open_->storageKeys};
  }
  // Of words in texts and queries.
  bool decompounds() const { return open_->languageSystem->hasDecompounder(); }

  FynTransResult beginTransaction(FynMode mode);
  bool flushIndexer();
  bool readyCommit();
  bool commit();
  bool abort();
  // Settle what a dead writer left.
  bool recoverCommit() { return recover(true); }
  bool recoverAbort() { return recover(false); }
  FynMode transactionMode() const { return open_ ? open_->files.transactionMode() : fynNoMode; }
  bool inTransaction() const { return transactionMode() != fynNoMode; }
  // Whether only the commit or the abort may follow.
  bool isReady() const { return open_ && open_->files.isReady(); }
  // The one of this write transaction; null before a document was handled.
  const FynIndexerMixin* indexer() const { return open_ ? open_->indexer.get() : nullptr; }

  // Adds the reader's document under that id, or for 0 under a new one, and gives the id. These three give 0
  // when nothing was changed, and -1 when the transaction can only be aborted.
  std::int32_t indexRecord(const FynView& reader, std::int32_t docid);
  // Takes a document out, with all that the index has of it. Its text says where that is. Without a reader,
  // or where the text was edited in its place, the flush goes through the dictionary, once for all such
  // documents. In an index that knows no places, some edits that keep the number of words can't be seen.
  std::int32_t deindexRecord(const FynView& reader, std::int32_t docid);
  // Replaces a document's text. The old one may be null, too.
  std::int32_t reindexRecord(const FynView& before, const FynView& after, std::int32_t docid);

  // Writes the index and the locations into a new database, which `createFor` has begun, and commits it: or
  // else abort it. The copy of a protected database is protected alike. Needs a transaction that has changed
  // no documents.
  bool copyIndex(iDB& copy);

  // The document under a protocol and its policies; nothing, with a message, when it can't be had.
  FynView openDocView(std::int32_t docid, const char* protocol, const char* policies);
  FynView openRecordView(const FynRecordKeys& keys, const char* protocol, const char* policies,
                         std::int32_t docid);
  FynView openReader(const FynRecordKeys& keys, std::int32_t docid);

 private:
  // In the order in which it is made. The database answers for it already then, and until it has ended:
  // readers and views ask for settings and language when they are told of either.
  struct Opening {
    Opening(iDB& database, const VykString& path, FynMode mode);
    ~Opening();
    Opening(const Opening&) = delete;
    Opening& operator=(const Opening&) = delete;

    iDB& database;
    VykString path;
    FynMode mode;
    FynStorageFiles files;
    FynPageManager *main = nullptr, *dictionary = nullptr, *storageKeys = nullptr;
    VykPointer<FynSchema_Db> schema;
    VykPointer<FynLanguageSystem> languageSystem;
    std::unique_ptr<FynDbEncrypter> encrypter;  // of a protected database
    std::string accessRights;                   // the file that goes with a creation
    std::string user;                           // as the access rights know who opened it
    bool hasClasses = false;                    // records and views know the database
    bool mustReload = false;                    // memory may differ from the files
    bool mustAdmit = false;                     // the access rights may name fields that others have added
    bool isBeingRemoved = false;                // some of the files may have gone
    std::vector<FynField> fields;
    std::optional<std::uint32_t> fieldsMadeAt;  // the schema's count of changes
    FynLocations locations;
    std::unique_ptr<FynInvFile> index;
    std::optional<FynInterrupt> interrupt;
    std::unique_ptr<FynMemoryIndexer> indexer;  // of a write transaction
  };

  // It begins again when others replace a file meanwhile, which a backup does once for each.
  bool openAnew(FynMode mode, const char* password, const std::string& user, int triesLeft = 5);
  bool put(std::unique_ptr<Opening> opening);
  // The last step, for what a client adds: that is made whole, too, before it takes the place of what was
  // there.
  virtual void openCompanions() {}
  VykMsg* openSettings();
  bool make(const FynSchemaElt& settings, const char* password, bool noPageSets, const iDB* original);
  VykMsg* createSettings(const FynSchemaElt& settings, const char* password, bool noPageSets,
                         const iDB* original);
  VykMsg* protectAccessRights(const char* password);
  VykString accessFile() const { return path() + ".aut"; }
  VykSearchPath searchPath() const;
  VykPointer<FynSchema_Db> makeSchema(FynPageManager* pages) const;
  VykMsg* loadSchema(const FynSchemaElt& settings, FynSchema_Db::LoadMode mode);
  VykMsg* addPartitions(bool noPageSets);
  VykMsg* openPartitions();
  bool startClasses();
  bool admit(const char* password, std::string user);
  VykString directory() const;
  bool refuse(VykMsg* cause, std::int32_t number) const;

  FynTransResult startFiles(FynMode mode);
  bool startStructures(FynMode mode, bool reload);
  bool endStructures();
  bool recover(bool forward);

  bool touch(std::int32_t docid, std::int32_t failure);
  bool makeIndexer();
  FynView indexView(const FynView& reader, std::int32_t docid, std::int32_t failure);
  // Without a text, or where it is no longer what was indexed, by what the index has of it.
  bool takeOut(const FynView& view, std::int32_t docid);
  bool liveDocuments(FynVirtualBitStrings& documents);
  VykMsg* copyWords(iDB& copy, const FynVirtualBitStrings& documents);
  bool encrypt(const FynView& document) const;
  bool decrypt(const FynView& document) const;
  bool isSameRecord(const FynView& before, const FynView& after) const;
  bool storeLocation(const FynView& reader, std::int32_t length, std::int32_t docid);
  bool removeLocation(std::int32_t docid);
  void showProgress() const;

  const FynClient& client_;
  VykString name_, path_, definitionFile_;
  std::uint32_t knownDocuments_ = 0;
  std::uint32_t indexState_ = 0;
  std::unique_ptr<Opening> whole_;  // the one in its place
  Opening* open_ = nullptr;         // the one that answers
};

// Reads a database in a transaction of its own, where none runs. Long walks are faster inside of one.
class FynReading {
 public:
  explicit FynReading(iDB& database)
      : database_(database),
        isOurs_(!database.inTransaction()),
        isPossible_(!isOurs_ || database.beginTransaction(fynRead) == qoTransSuccess) {}
  ~FynReading() {
    if (isOurs_ && isPossible_) database_.commit();
  }
  FynReading(const FynReading&) = delete;
  FynReading& operator=(const FynReading&) = delete;

  // False when the files can't be read now, which has been reported.
  explicit operator bool() const { return isPossible_; }

 private:
  iDB& database_;
  bool isOurs_, isPossible_;
};
