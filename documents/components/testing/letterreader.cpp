// A reader library as others write them, for files that begin with "Dear ". What follows is their text.
#include <algorithm>
#include <cctype>
#include <string>

#include "documents/components/fyncontainer.h"
#include "documents/components/fynreaderlibrary.h"
#include "documents/components/fynuniversalrecord.h"

namespace {

// Loads the whole file in the constructor and answers each read from memory, so the file is not
// needed afterwards.
class LetterReader : public FynAbstractRCAReader {
 public:
  LetterReader(FynErrorHandler* handler, const FynRecordKeys& keys, FynDatabaseInfo* database,
               std::int32_t docid)
      : FynAbstractRCAReader(handler, database, docid), keys_(keys) {
    FynContainer file;
    std::size_t length = 0;
    VykMsg* cause = file.open(*database, keys.cntnr());
    text_.resize(file.length());
    if (!cause) cause = file.read(0, text_.data(), text_.size(), length);
    // Has to come before the salutation is cut off, as the text no longer begins with it then.
    // Erasing more than there is just leaves the text empty.
    created(!cause && text_.starts_with(salutation));
    text_.erase(0, salutation.size());
  }

  bool getStorageKeys(FynRecordKeys& keys) override {
    // The keys go back as they came in; unlike the WordPerfect reader, this one adds no lengths.
    keys = keys_;
    return true;
  }
  // Into the field LETTER, where the database has one.
  std::int32_t read(FynTextBuffer& piece, std::int32_t& field, std::uint32_t& position) override {
    const auto fields = dbhandle()->fields();
    const auto letter = std::ranges::find(fields, "LETTER", &FynField::name);
    // Fields count from 1: with TITLE and LETTER in the list this gives 2. Without LETTER the text
    // goes to the first field.
    field = letter == fields.end() ? 1 : static_cast<std::int32_t>(letter - fields.begin()) + 1;
    // The overload below copies from that offset and gives 0 at the end, so the position then
    // stays where it is.
    const std::int32_t count = read(piece, position);
    position += static_cast<std::uint32_t>(count);
    return count;
  }
  std::int32_t size(std::int32_t) override { return size(); }
  std::int32_t size() override { return static_cast<std::int32_t>(text_.size()); }
  std::int32_t read(FynTextBuffer& bytes, std::uint32_t offset) override {
    bytes.clear();
    // substr() throws for an offset behind the text, which the test prevents.
    if (offset < text_.size()) bytes.put(text_.substr(offset, static_cast<std::size_t>(bytes.capacity())));
    return bytes.length();
  }
  // Nothing is decoded, so both sizes are the same, and neither counts the salutation.
  std::int32_t rawsize() override { return size(); }

 private:
  static constexpr std::string_view salutation = "Dear ";

  FynRecordKeys keys_;
  std::string text_;
};

class LetterClass : public FynDLLReaderFactory {
 public:
  explicit LetterClass(FynErrorHandler* handler) : FynDLLReaderFactory(handler, nullptr) {}

  bool hasName(const char* name) const override { return std::string(name) == "Letters"; }
  bool keySizes(FynDatabaseInfo*, sSTORAGEKEYtag& sizes) override {
    sizes.cntnrLength = sizeof sizes.cntnr;
    return true;
  }
  // Decides by making a reader and dropping it again, so the file is loaded once for the choice
  // and once more for use. The class goes into the keys only if the file fits; otherwise they stay
  // as they are and the answer is 0.
  int canInstantiate(FynDatabaseInfo* database, FynRecordKeys& keys, int) override {
    if (!makeInstance(keys, database, 0, nullptr)) return 0;
    keys.setClass("Letters");
    return 5;
  }
  FynView makeInstance(const FynRecordKeys& keys, FynDatabaseInfo* database, std::int32_t docid,
                       FynEncrypter*) override {
    return FynViewOf(new LetterReader(errHandler(), keys, database, docid));
  }
};

// Universal records with another text: it is said in capitals.
class LoudRecord : public FynVykUniversalRecordReader {
 public:
  using FynVykUniversalRecordReader::FynVykUniversalRecordReader;

 private:
  // Changes the bytes in place and keeps their number, so sizes and positions remain valid.
  void transform(const FynVykUniversalRecordHeader&, char* text, std::size_t count) override {
    for (std::size_t i = 0; i < count; ++i) text[i] = static_cast<char>(std::toupper(text[i]));
  }
};

class LoudClass : public FynVykUniversalRecordFactory {
 public:
  using FynVykUniversalRecordFactory::FynVykUniversalRecordFactory;

  FynView makeInstance(const FynRecordKeys& keys, FynDatabaseInfo* database, std::int32_t docid,
                       FynEncrypter*) override {
    // The reader is built from what the pointer leads to, so without a map there can be none and
    // the view is empty.
    const FynFieldMap* fieldMap = fieldMapper(database);
    return fieldMap ? FynViewOf(new LoudRecord(errHandler(), keys, database, docid, *fieldMap)) : FynView();
  }
};

}  // namespace

void registerDLLReader(sEnvironment* environment) {
  new LetterClass(environment->errHandler());
  new LoudClass(environment->errHandler());
}
