/*
 * Finds the files that hold documents, appends one to another so that a failure can be undone, and
 * walks the documents that stand one behind the other in a part of a file. The record keys carry
 * the state between the steps: FynFindFormat puts name and start into them and looks up the record
 * class, then FynAddDocuments takes its start from the same keys and moves them on from document
 * to document. An appended part stays in the container when the work on it has succeeded;
 * otherwise the file gets its former length back.
 */
#include "engine/api/documentfiles.h"

#include <string>

#include "documents/components/fyncontainer.h"
#include "documents/framework/fynrecordclass.h"
#include "platform/fynhost.h"

namespace {

constexpr std::uint64_t longestFile = 0xffffffff;  // that storage keys can hold

// Whether no more than blank lines are left of the file.
bool isBlank(const FynView& reader, std::uint32_t length) {
  auto* bytes = reader.as<FynBlobMixin>();
  FynTextBuffer piece(256);
  std::uint32_t at = 0;
  // Without a byte reader, or when a read gives nothing early, `at` stays below the length. The
  // rest then counts as not blank, and FynAddDocuments goes on to add it rather than drop it.
  for (std::int32_t count; bytes && at < length && (count = bytes->read(piece, at)) > 0;) {
    if (piece.view().find_first_not_of(" \t\r\n") != std::string_view::npos) return false;
    at += static_cast<std::uint32_t>(count);
  }
  return at == length;
}

// A file to which another is appended. Unless it is told to keep that, it ends as long as it was, which needs
// no memory.
class GrowingFile {
 public:
  GrowingFile(const iDB& database, const FynDocumentFile& file) : database_(database), before_(file) {}
  // Cuts the file when append() opened it and keep() wasn't called: after a copy that broke off,
  // and also when the caller's work on the new part failed or threw.
  ~GrowingFile() {
    VykMsg* cause = file_ ? file_->setLength(before_.length) : nullptr;
    if (!cause) return;
    VykReportTrouble(cause);
    database_.handler().warning(FynSystemString(cannotCutLine).view(), before_.path, before_.length);
  }
  GrowingFile(const GrowingFile&) = delete;
  GrowingFile& operator=(const GrowingFile&) = delete;

  bool append(const FynDocumentFile& source) {
    std::unique_ptr<VykAbsBinaryFile> from;
    // Summed in 64 bits, as two lengths of 32 bits can wrap: 0xffffffff + 1 would be 0 and pass
    // the check.
    const std::uint64_t length = std::uint64_t{source.length} + before_.length;
    VykMsg* cause = length > longestFile ? VykError(VYK_CANNOT_SEEK, length, before_.path) : nullptr;
    if (!cause) cause = VykBinaryFileOpenRead(source.path.c_str(), from);
    if (!cause) cause = VykBinaryFileOpenReadWrite(before_.path.c_str(), file_);
    if (!cause) cause = VykCopyBytes(*from, *file_, before_.length);
    VykReportWarning(cause);
    return !cause;
  }
  void keep() { file_.reset(); }

 private:
  const iDB& database_;
  // Refers to the caller's object, which has to outlive this one and must keep the old length, as
  // the destructor cuts to it.
  const FynDocumentFile& before_;
  std::unique_ptr<VykAbsBinaryFile> file_;
};

}  // namespace

// Readers find the file open.
bool FynFindFile(sTRANStag& transaction, iDB& database, std::string_view name, std::int32_t failure,
                 FynDocumentFile& found) {
  found.path = FynContainer::resolve(database, name);
  FynContainer file;
  if (VykMsg* cause = file.open(database, name)) {
    // Such a file does exist, so neither the message `failure` nor transactionNoFile would fit;
    // the warning has to do.
    const bool isTooLarge = cause->previous() && cause->previous()->errorCode() == VYK_CANNOT_SEEK;
    VykReportWarning(cause);
    if (isTooLarge) return false;
    database.handler().internal(failure, found.path);
    transaction.code = transactionNoFile;
    return false;
  }
  found.length = file.length();
  return true;
}

bool FynAppendFile(const iDB& database, const FynDocumentFile& source, const FynDocumentFile& target) {
  GrowingFile file(database, target);
  const bool isAppended = file.append(source);
  if (isAppended) file.keep();
  return isAppended;
}

int FynAddAppended(sTRANStag& transaction, iDB& database, const char* container, const char* source,
                   const FynAppendMessages& messages, const FynAddPart& add) {
  FynDocumentFile target, added;
  if (!container || !source || !FynFindFile(transaction, database, container, messages.noContainer, target) ||
      !FynFindFile(transaction, database, source, messages.noSource, added)) {
    return 0;
  }
  GrowingFile file(database, target);
  if (!file.append(added)) {
    database.handler().internal(messages.notAppended, source, container);
    return 0;
  }
  // For a container of 1000 bytes and a source of 200 this is add(1000, 1200). The sum can't wrap,
  // as append() has refused lengths beyond 32 bits.
  const int result = add(target.length, target.length + added.length);
  if (result > 0) file.keep();
  return result;
}

// Storage keys count the zero byte behind the name.
bool FynSetFile(FynRecordKeys& keys, std::string_view name, std::uint32_t start, std::uint32_t length) {
  keys.setRecNumbers({start, length});
  if (keys.setCntnr(std::string(name) + '\0')) return true;
  // The longest name is one shorter than the field, whose last place the zero byte needs.
  VykReportWarning(VykError(FYN_FILENAME_TOO_LONG, name, sizeof(sSTORAGEKEYtag::cntnr) - 1));
  return false;
}

bool FynFindFormat(iDB& database, std::string_view name, std::uint32_t start, FynRecordKeys& keys) {
  if (!FynSetFile(keys, name, start, 0)) return false;
  if (!FynRecordClass::FindRecordClass(&database, keys)) {
    database.handler().warning(FynSystemString(noReaderLine).view(), name);
    database.handler().internal(4093, name, start);
    return false;
  }
  database.handler().information(FynSystemString(formatLine).view(), FynRecordKeys::nameIn(keys.app()), name);
  return true;
}

int FynAddDocuments(iDB& database, std::string_view name, FynRecordKeys& keys, std::uint32_t end,
                    const FynAddDocument& add) {
  const std::uint32_t start = keys.recNumber(0);
  for (std::uint32_t at = start; at < end;) {
    // Before the first document is added nothing has changed, so a failure gives 0. Later ones
    // give -1: if the third document gives 0, two are already in.
    const int failure = at == start ? 0 : -1;
    const FynView reader = database.openReader(keys, 0);
    if (!reader.as<FynRecordMixin>()) {
      database.handler().internal(4093, name, at);
      return failure;
    }
    if (at > start && isBlank(reader, end - at)) break;
    const std::int32_t id = add(reader, at);
    if (id < 1) return id < 0 ? id : failure;
    // The reader tells how long its document is. With a length of 0 `at` would stand still and the
    // same document would be added again without end, so the walk stops there, as a success.
    const std::uint32_t length = reader.as<FynRecordMixin>()->getStorageKeys(keys) ? keys.recNumber(1) : 0;
    if (length == 0) break;
    // A document of 120 bytes at 0 puts the next one at 120; its length is 0 in the keys until its
    // own reader gives it.
    at += length;
    keys.setRecNumbers({at, 0});
  }
  return 1;
}
