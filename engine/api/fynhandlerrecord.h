// FynHandlerRecordClass: a format that the application reads through functions of its own.
#pragma once

#include "documents/framework/fynrecordclass.h"
#include "engine/api/fyn24b.h"

// Both tables are copied, so the caller's structures may go after registration. The functions and
// the context that they point to must stay valid until the destructor has called release.
class FynHandlerRecordClass : public FynRecordClass {
 public:
  FynHandlerRecordClass(FynErrorHandler* handler, const FynHandlerRecordDescriptor& descriptor,
                        const FynHandlerRecordCallbacks& callbacks)
      : FynRecordClass(handler), descriptor_(descriptor), callbacks_(callbacks) {}
  ~FynHandlerRecordClass() override;

  bool hasName(const char* name) const override;
  bool startup(FynDatabaseInfo* database) override;
  bool shutdown(FynDatabaseInfo* database) override;
  // The encrypter is ignored by this class.
  FynView makeInstance(const FynRecordKeys& keys, FynDatabaseInfo* database, std::int32_t docid,
                       FynEncrypter* encrypter) override;
  bool keySizes(FynDatabaseInfo* database, sSTORAGEKEYtag& sizes) override;
  int canInstantiate(FynDatabaseInfo* database, FynRecordKeys& keys, int level) override;

 private:
  // Its context goes to the descriptor's own functions and to open, while the other callbacks get
  // the instance that open returned.
  FynHandlerRecordDescriptor descriptor_;
  FynHandlerRecordCallbacks callbacks_;
};
