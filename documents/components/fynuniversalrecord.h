// Universal records: documents that hold their fields one behind another, with a directory in front. A file
// may hold many of them.
//
//   0    u32, u32 signature    which tells the byte order of the directory, and what the text is in
//   8    u32 offset of the text, u32 length of the record, u16 number of fields n, high byte first
//   18   n times               {u16 number of the field, u32 offset of its text}
//   ..   the texts, each up to the next one, and the last up to the end of the record
//
// The database's field map (fynfieldmap.h), in the file with ".fmp" behind the database's name, tells where
// each field goes. What it does not name, or what the database has no such field for, is left out.
//
// A reader library may derive from both classes, to turn the text of a record into another one.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "documents/components/fyncontainer.h"
#include "documents/framework/fynabstractrcareader.h"
#include "documents/framework/fynrecordclass.h"

class FynFieldMap;

struct FYN_EXPORT FynVykUniversalRecordHeader {
  // Null for a signature that names no text we know.
  const char* typeName() const;

  std::uint16_t type = 0;  // 0xFEFF: 16 bits for each character
  bool isLittleEndian = false;
  std::uint32_t textOffset = 0, length = 0;
  std::uint16_t fields = 0;
};

class FYN_EXPORT FynVykUniversalRecordReader : public FynAbstractRCAReader {
 public:
  FynVykUniversalRecordReader(FynErrorHandler* handler, const FynRecordKeys& keys, FynDatabaseInfo* database,
                              std::int32_t docid, const FynFieldMap& fieldMap);
  ~FynVykUniversalRecordReader() override;

  bool getStorageKeys(FynRecordKeys& keys) override;
  std::int32_t read(FynTextBuffer& piece, std::int32_t& field, std::uint32_t& position) override;
  std::int32_t size(std::int32_t field) override;
  std::int32_t size() override;
  std::int32_t read(FynTextBuffer& bytes, std::uint32_t offset) override;
  std::int32_t rawsize() override;

  // Whether a record stands in the file at the offset; its header.
  static bool readHeader(FynContainer& file, std::uint32_t at, FynVykUniversalRecordHeader& header);

 protected:
  // Changes a piece of text in place, as the record has it. Of a text with 16 bits for each character it gets
  // whole characters, and makes their low byte the first.
  virtual void transform(const FynVykUniversalRecordHeader& header, char* text, std::size_t count);

 private:
  // What the record holds of a field; the parts of one field follow one another.
  struct Part {
    std::int32_t field;
    std::uint32_t position;  // in the field
    std::uint32_t offset, size;
  };
  VykMsg* readDirectory(FynDatabaseInfo& database, const FynFieldMap& fieldMap);

  FynRecordKeys keys_;
  FynContainer file_;
  std::uint32_t start_;
  FynVykUniversalRecordHeader header_;
  std::vector<Part> parts_;
};

class FYN_EXPORT FynVykUniversalRecordFactory : public FynRecordClass {
 public:
  static constexpr const char* NAME = "FynVykUniversalRecord";  // in the defaults file
  static constexpr const char* FynVykUniRecAppname = "VykUniversal Records";

  explicit FynVykUniversalRecordFactory(FynErrorHandler* handler);
  ~FynVykUniversalRecordFactory() override;

  // The names are those of the kinds of text.
  bool hasName(const char* name) const override;
  bool startup(FynDatabaseInfo*) override { return true; }
  bool shutdown(FynDatabaseInfo* database) override;
  FynView makeInstance(const FynRecordKeys& keys, FynDatabaseInfo* database, std::int32_t docid,
                       FynEncrypter* encrypter) override;
  bool keySizes(FynDatabaseInfo* database, sSTORAGEKEYtag& sizes) override;
  int canInstantiate(FynDatabaseInfo* database, FynRecordKeys& keys, int level) override;

  // The map of a database, which is read once while the database is open; null, after a warning, when it
  // cannot be had.
  const FynFieldMap* fieldMapper(FynDatabaseInfo* database);

 private:
  std::vector<std::pair<FynDatabaseInfo*, std::unique_ptr<FynFieldMap>>> fieldMaps_;
};
