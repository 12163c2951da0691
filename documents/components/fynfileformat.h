// FynFileFormat: the class of records of one format of files, made of the reader for that format.
//
// A reader says of itself:
//
//   NAME, APP        the class and the application in the storage keys
//   REC_NUMBERS      how many 32-bit numbers it keeps in `rec`
//   SCORE            how well it reads what it recognises
//   MOST_LEVEL       up to which level it looks at all
//   NOT_MADE         the internal message when no reader can be made, or 0
//
// It is made from (handler, keys, database, docid, encrypter, report); that fails, and says why when it is to
// report, for a file of another format.
#pragma once

#include <cstring>
#include <string_view>

#include "documents/components/fyncontainer.h"
#include "documents/components/fyndatabaseinfo.h"
#include "documents/framework/fynrecordclass.h"

template <typename Reader>
class FynFileFormat : public FynRecordClass {
 public:
  explicit FynFileFormat(FynErrorHandler* handler) : FynRecordClass(handler) {}

  bool hasName(const char* name) const override { return std::string_view(name) == Reader::NAME; }
  bool startup(FynDatabaseInfo*) override { return true; }
  // Nothing holds the files of a closed database.
  bool shutdown(FynDatabaseInfo*) override {
    FynContainer::closeIdle();
    return true;
  }

  FynView makeInstance(const FynRecordKeys& keys, FynDatabaseInfo* database, std::int32_t docid,
                       FynEncrypter* encrypter) override {
    FynErrorHandler* handler = FynHandlerOf(database, errHandler());
    FynView reader = FynViewOf(new Reader(handler, keys, database, docid, encrypter, true));
    if (!reader && Reader::NOT_MADE != 0) handler->internal(Reader::NOT_MADE, Reader::NAME);
    return reader;
  }

  bool keySizes(FynDatabaseInfo*, sSTORAGEKEYtag& sizes) override {
    sizes.appLength = static_cast<int>(std::strlen(Reader::APP));
    sizes.cntnrLength = sizeof sizes.cntnr;
    sizes.recLength = Reader::REC_NUMBERS * sizeof(std::uint32_t);
    return true;
  }

  // What the keys name must fit; what they leave open is filled in.
  int canInstantiate(FynDatabaseInfo* database, FynRecordKeys& keys, int level) override {
    const std::string_view name = FynRecordKeys::nameIn(keys.recordClass());
    const std::string_view app = FynRecordKeys::nameIn(keys.app());
    const bool hasContainer = !keys.cntnr().empty();
    if (level > Reader::MOST_LEVEL || (!name.empty() && name != Reader::NAME) ||
        (!app.empty() && app != Reader::APP) || (name.empty() && app.empty() && !hasContainer)) {
      return 0;
    }
    if (hasContainer &&
        !FynViewOf(new Reader(FynHandlerOf(database, errHandler()), keys, database, 0, nullptr, false)))
      return 0;
    if (name.empty()) keys.setClass(Reader::NAME);
    if (app.empty()) keys.setApp(Reader::APP);
    return Reader::SCORE;
  }
};
