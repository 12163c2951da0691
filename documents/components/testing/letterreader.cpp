// A reader library as others write them. Its documents have no file: the name of the container is the text.
#include <string>

#include "documents/framework/fynabstractrcareader.h"
#include "documents/framework/fynrecordclass.h"

namespace {

class LetterReader : public FynAbstractRCAReader {
 public:
  LetterReader(FynErrorHandler* handler, const FynRecordKeys& keys, FynDatabaseInfo* database,
               std::int32_t docid)
      : FynAbstractRCAReader(handler, database, docid), keys_(keys), text_(keys.cntnr()) {}

  bool getStorageKeys(FynRecordKeys& keys) override {
    keys = keys_;
    return true;
  }
  std::int32_t read(FynTextBuffer& piece, std::int32_t& field, std::uint32_t& position) override {
    const std::int32_t count = read(piece, position);
    position += static_cast<std::uint32_t>(count);
    field = 1;
    return count;
  }
  std::int32_t size(std::int32_t) override { return size(); }
  std::int32_t size() override { return static_cast<std::int32_t>(text_.size()); }
  std::int32_t read(FynTextBuffer& bytes, std::uint32_t offset) override {
    bytes.clear();
    if (offset < text_.size()) bytes.put(text_.substr(offset, static_cast<std::size_t>(bytes.capacity())));
    return bytes.length();
  }
  std::int32_t rawsize() override { return size(); }

 private:
  FynRecordKeys keys_;
  std::string text_;
};

class LetterClass : public FynDLLReaderFactory {
 public:
  explicit LetterClass(FynErrorHandler* handler) : FynDLLReaderFactory(handler, nullptr) {}

  bool hasName(const char* name) const override { return std::string(name) == "Letters"; }
  bool keySizes(FynDatabaseInfo*, sSTORAGEKEYtag&) override { return true; }
  int canInstantiate(FynDatabaseInfo*, FynRecordKeys& keys, int) override {
    if (!keys.cntnr().starts_with("Dear ")) return 0;
    keys.setClass("Letters");
    return 5;
  }
  FynView makeInstance(const FynRecordKeys& keys, FynDatabaseInfo* database, std::int32_t docid,
                       FynEncrypter*) override {
    return FynViewOf(new LetterReader(errHandler(), keys, database, docid));
  }
};

}  // namespace

extern "C" FYN_EXPORT void registerDLLReader(FynObject* environment) {
  new LetterClass(environment->errHandler());
}
