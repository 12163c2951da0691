// FynAbstractRCAReader: what readers derive from. It answers what is the same for most: the document's
// record, its text by fields and its stored bytes are offered, nothing is encrypted, and lines end
// themselves.
#pragma once

#include <cstdint>

#include "documents/framework/fynviewablemixin.h"

class FYN_EXPORT FynAbstractRCAReader : public FynObject,
                                        public virtual FynViewableMixin,
                                        public virtual FynRecordMixin,
                                        public virtual FynVykRecordMixin,
                                        public virtual FynBlobMixin {
 public:
  FynView createView(const char* protocol, const char* policy) override;
  const char* getProtocolPolicyPairs() const override;
  void* asProtocol(const char* protocol) override;
  FynDatabaseInfo* dbhandle() const override { return database_; }
  std::int32_t docid() const override { return docid_; }

  bool remove() override { return true; }
  bool isEncrypted() const override { return false; }
  bool encrypt(FynEncrypter&) override { return true; }
  bool decrypt(FynEncrypter&) override { return true; }

  bool hardCr() const override { return true; }
  std::int32_t width() const override { return 256; }

 protected:
  // `recordPolicy` is the one under which `createView` gives the record.
  FynAbstractRCAReader(FynErrorHandler* handler, FynDatabaseInfo* database, std::int32_t docid,
                       const char* recordPolicy = "FYN_ASCII_POL")
      : FynObject(handler), database_(database), docid_(docid), recordPolicy_(recordPolicy) {}

 private:
  FynDatabaseInfo* database_;
  std::int32_t docid_;
  const char* recordPolicy_;
};
