// FynRecordClass: one format of documents. It says how well it can read a document, completes the document's
// storage keys, and makes its readers.
#pragma once

#include <cstdint>
#include <string>

#include "documents/framework/fynclass.h"
#include "documents/framework/fynrecordkeys.h"
#include "documents/framework/fynviewablemixin.h"

class FYN_EXPORT FynRecordClass : public FynClass {
 public:
  // Nothing for a document that cannot be read. The encrypter may be null.
  virtual FynView makeInstance(const FynRecordKeys& keys, FynDatabaseInfo* database, std::int32_t docid,
                               FynEncrypter* encrypter) = 0;
  // Gives the keys the lengths that this class needs at most; false for a failure.
  virtual bool keySizes(FynDatabaseInfo* database, sSTORAGEKEYtag& sizes) = 0;
  // How well the document can be read: the class with the highest answer above 0 gets it, and what it has
  // filled in of the keys holds. `level` is 0.
  virtual int canInstantiate(FynDatabaseInfo* database, FynRecordKeys& keys, int level) = 0;

  static FynRecordClass* FirstRecordClass() { return static_cast<FynRecordClass*>(first(slot)); }
  FynRecordClass* nextRecordClass() const { return static_cast<FynRecordClass*>(next()); }
  static FynRecordClass* FindRecordClass(const char* name) {
    return static_cast<FynRecordClass*>(find(slot, name));
  }
  // Finds the class for a new document, and completes the keys. Null, with the keys as they were, when no
  // class can read it. Of equal answers that of the newest class counts.
  static FynRecordClass* FindRecordClass(FynDatabaseInfo* database, FynRecordKeys& keys);
  // While a look lasts, files count as they were when it came to them first: so classes that are asked one
  // after the other, and the reader that follows, don't ask the disk again. One inside of another is part of
  // it.
  class Look {
   public:
    Look();
    ~Look();
    Look(const Look&) = delete;
    Look& operator=(const Look&) = delete;
  };
  // The number of the one that is under way, or 0.
  static std::uint32_t currentLook();
  // Makes a reader of the class that the keys name.
  static FynView MakeInstance(const FynRecordKeys& keys, FynDatabaseInfo* database, std::int32_t docid,
                              FynEncrypter* encrypter);
  // The longest application, container and record keys of all classes, as lengths.
  static void MaxKeySizes(FynDatabaseInfo* database, sSTORAGEKEYtag& sizes);

  // Startup ends at the first class that fails, Shutdown asks all of them.
  static bool Startup(FynErrorHandler* handler, FynDatabaseInfo* database);
  static bool Shutdown(FynErrorHandler* handler, FynDatabaseInfo* database);
  static void Destruct() { destruct(slot); }

 protected:
  explicit FynRecordClass(FynErrorHandler* handler) : FynClass(handler, slot) {}

 private:
  static constexpr FynResourceSlot slot = fynRecordClassesSlot;
};

// A class that is made of plain functions.
class FYN_EXPORT FynGenericRecordFactory : public FynRecordClass {
 public:
  using MakeInstanceFunction = FynView (*)(FynErrorHandler*, const FynRecordKeys&, FynDatabaseInfo*,
                                           std::int32_t docid, FynEncrypter*);
  using KeySizesFunction = bool (*)(FynErrorHandler*, FynDatabaseInfo*, sSTORAGEKEYtag&);
  using CanInstantiateFunction = int (*)(FynErrorHandler*, FynDatabaseInfo*, FynRecordKeys&, int level);
  using DatabaseFunction = bool (*)(FynErrorHandler*, FynDatabaseInfo*);

  // The first two may be null.
  FynGenericRecordFactory(FynErrorHandler* handler, const char* name, DatabaseFunction startup,
                          DatabaseFunction shutdown, MakeInstanceFunction makeInstance,
                          KeySizesFunction keySizes, CanInstantiateFunction canInstantiate)
      : FynRecordClass(handler),
        name_(name),
        startup_(startup),
        shutdown_(shutdown),
        makeInstance_(makeInstance),
        keySizes_(keySizes),
        canInstantiate_(canInstantiate) {}

  bool hasName(const char* name) const override { return name_ == name; }
  bool startup(FynDatabaseInfo* database) override { return !startup_ || startup_(errHandler(), database); }
  bool shutdown(FynDatabaseInfo* database) override {
    return !shutdown_ || shutdown_(errHandler(), database);
  }
  FynView makeInstance(const FynRecordKeys& keys, FynDatabaseInfo* database, std::int32_t docid,
                       FynEncrypter* encrypter) override {
    return makeInstance_(errHandler(), keys, database, docid, encrypter);
  }
  bool keySizes(FynDatabaseInfo* database, sSTORAGEKEYtag& sizes) override {
    return keySizes_(errHandler(), database, sizes);
  }
  int canInstantiate(FynDatabaseInfo* database, FynRecordKeys& keys, int level) override {
    return canInstantiate_(errHandler(), database, keys, level);
  }

 private:
  std::string name_;
  DatabaseFunction startup_, shutdown_;
  MakeInstanceFunction makeInstance_;
  KeySizesFunction keySizes_;
  CanInstantiateFunction canInstantiate_;
};

// What the classes of reader libraries derive from.
class FYN_EXPORT FynDLLReaderFactory : public FynRecordClass {
 public:
  bool startup(FynDatabaseInfo*) override { return true; }
  bool shutdown(FynDatabaseInfo*) override { return true; }

 protected:
  FynDLLReaderFactory(FynErrorHandler* handler, void* context) : FynRecordClass(handler), context_(context) {}

  void* context() const { return context_; }

 private:
  void* context_;
};
