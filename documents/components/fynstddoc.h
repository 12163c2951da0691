// FynStddoc: reads documents in the standard format, which is text with the fields of the database in it. A
// file may hold many of them.
//
//   What stands here belongs to field 1.
//   -TITLE-Moby Dick
//   -BODY-
//   Call me Ishmael. A field ends where the next one begins.
//   -ENDDOC-
//
// A tag begins its line. Fields are named in any case, and accents may be left out; what names no field is
// text. Where text is delivered, blanks stand in the place of its tags. The defaults file says which tag ends
// a document; the last one of a file may also end with the file.
//
// Storage keys: the file, and in `rec` where the document starts and its length; 0 when nobody knows yet.
#pragma once

#include <string>

#include "documents/components/fyncontainer.h"
#include "documents/components/fynfileformat.h"
#include "documents/components/fynlinesview.h"
#include "documents/framework/fynabstractrcareader.h"
#include "platform/vykstring.h"

class FynStddoc : public FynAbstractRCAReader, public FynSeekableLines {
 public:
  static constexpr const char *NAME = "FynStddoc", *APP = "QO Standard Format";
  static constexpr int REC_NUMBERS = 2, SCORE = 2, MOST_LEVEL = 1, NOT_MADE = 4139;

  // Where it is not to report, a file without the tag that ends a document has another format.
  FynStddoc(FynErrorHandler* handler, const FynRecordKeys& keys, FynDatabaseInfo* database,
            std::int32_t docid, FynEncrypter* encrypter, bool report);

  const char* getProtocolPolicyPairs() const override;
  void* asProtocol(const char* protocol) override;

  bool getStorageKeys(FynRecordKeys& keys) override;
  bool remove() override;
  bool isEncrypted() const override { return encrypter_ != nullptr; }

  std::int32_t read(FynTextBuffer& piece, std::int32_t& field, std::uint32_t& position) override;
  std::int32_t size(std::int32_t) override { return -1; }
  std::int32_t size() override;
  std::int32_t read(FynTextBuffer& bytes, std::uint32_t offset) override;
  std::int32_t rawsize() override { return size(); }

  std::int32_t countFieldLines(std::int32_t) override { return -1; }
  std::int32_t countLines() override;
  std::int32_t fieldSize(std::int32_t field) override { return size(field); }
  std::int32_t recordSize() override { return size(); }
  bool hardCr() const override { return true; }
  std::int32_t width() const override { return 256; }
  bool setWidth(std::int32_t) override { return true; }
  bool keepTags(bool keep) override;

 private:
  enum Tag : std::int32_t { endTag = -1, noTag = 0 };  // or the number of a field

  std::int32_t readLine(FynTextBuffer& line, Place& place) override;
  bool goTo(const Place&) override { return true; }
  // A line, or as much of a long one as the buffer takes, which must have room for any tag.
  std::int32_t readText(FynTextBuffer& line, Place& place);
  // What the line begins with, and how much of it that is.
  std::int32_t tagOf(std::string_view line, std::size_t& length) const;
  bool isEndTag(std::string_view line) const;
  // Learns the length of the document; says whether a tag ends it.
  VykMsg* findEnd(bool isEncrypted, bool& isTagged);
  VykMsg* skipLine(std::uint32_t& at);
  bool seekRecord(std::int32_t field, std::uint32_t position);

  std::string container_;
  FynContainer file_;
  FynEncrypter* encrypter_ = nullptr;  // null when the text isn't encrypted
  VykString endTag_;                   // as the names of fields: in canonical form
  std::uint32_t start_, length_;
  bool keepsTags_ = false;
  FynTextBuffer line_;

  // How far the fields have been read: what was delivered last, and the rest of the line at hand.
  Place record_;
  FynTextBuffer rest_;
  std::int32_t restField_ = 0, field_ = 0;
  std::uint32_t position_ = 0;
};

// The keys of a document may name the format; then a document without a tag is one, too.
class FynStddocFormat : public FynFileFormat<FynStddoc> {
 public:
  using FynFileFormat::FynFileFormat;
  int canInstantiate(FynDatabaseInfo* database, FynRecordKeys& keys, int level) override;
};
