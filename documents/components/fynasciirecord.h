// FynAsciiRecord: reads a plain text file as one document with one field. It is what a file is taken for when
// no other format knows it.
//
// Storage keys: the file, and in `rec` where the document starts and its length; a length of 0 means up to
// the end of the file.
#pragma once

#include <string>

#include "documents/components/fyncontainer.h"
#include "documents/framework/fynabstractrcareader.h"
#include "documents/framework/fynrecordkeys.h"

class FynAsciiRecord : public FynAbstractRCAReader {
 public:
  static constexpr const char *NAME = "FynAsciiRecord", *APP = "ASCII File";
  static constexpr int REC_NUMBERS = 2, SCORE = 1, MOST_LEVEL = 1, NOT_MADE = 0;

  FynAsciiRecord(FynErrorHandler* handler, const FynRecordKeys& keys, FynDatabaseInfo* database,
                 std::int32_t docid, FynEncrypter*, bool report);

  bool getStorageKeys(FynRecordKeys& keys) override;
  // Zero bytes, and bytes above 127 that are no letters, are delivered as blanks.
  std::int32_t read(FynTextBuffer& piece, std::int32_t& field, std::uint32_t& position) override;
  std::int32_t size(std::int32_t) override { return size(); }
  std::int32_t size() override;
  bool hardCr() const override { return false; }
  std::int32_t read(FynTextBuffer& bytes, std::uint32_t offset) override;
  std::int32_t rawsize() override { return size(); }

 private:
  std::string name_;
  FynContainer container_;
  std::uint32_t start_, length_;
};
