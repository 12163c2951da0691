// Reading documents, and where they are.
#include <algorithm>
#include <cstdio>
#include <string_view>

#include "engine/api/transaction.h"
#include "platform/qostring.h"

namespace {

// Moves the application to a document by its number, reads, searches and counts its lines, writes
// its stored bytes to a stream, and reads or changes record keys and container names. Seeking a
// document makes it the current one, and the line functions share its one reading position, so
// reading a line or finding a text moves the place where the next call begins. The unnamed int
// that those functions take is ignored. Failure is 0 in some functions and -1 in others.
template <std::size_t size>
void put(char (&target)[size], std::string_view key) {
  // The key must not be longer than the array. Zeros fill what is left, so nothing of an earlier
  // key stays behind it; a key that fills the array to the end gets no zero byte.
  std::fill(std::copy(key.begin(), key.end(), target), target + size, '\0');
}

// Runs a function on the lines of the current document.
template <typename Function>
int withLines(sDatabase* handle, int failure, Function&& function) noexcept {
  return FynWithDatabase(handle, failure, [&](FynClientDatabase& database) {
    FynTextLinesMixin* lines = database.lines();
    return lines ? function(*lines) : failure;
  });
}

}  // namespace

// Moves first and fills the description afterwards, so a null document makes it a plain seek. The
// result is 1 once the record is found, even if its keys cannot be read.
int sSeekToDocDB(sDatabase* handle, int docid, sDOCtag* document) {
  return FynWithReading(handle, 0, [&](FynClientDatabase& database) {
    FynRecordMixin* record = database.seekDocument(docid);
    if (!record || !document) return int{record != nullptr};
    document->docid = docid;
    document->db = handle;
    document->size = database.lines()->recordSize();
    document->cntnrNumber = static_cast<int>(database.locations().containerOf(docid));
    document->reserved = 0;
    FynRecordKeys keys(&database.handler());
    if (!record->getStorageKeys(keys)) {
      database.handler().internal(4278, docid);
      return 1;
    }
    put(document->className, keys.recordClass());
    put(document->app, keys.app());
    put(document->cntnr, keys.cntnr());
    put(document->rec, keys.rec());
    return 1;
  });
}

int sGetDocLineDB(sDatabase* handle, int, char* line, int size) {
  if (!line || size < 2) return -1;
  return withLines(handle, -1, [&](FynTextLinesMixin& lines) {
    FynTextBuffer buffer;
    buffer.borrow(line, size);  // a line leaves room for a zero byte
    buffer.length(0);
    const std::int32_t field = lines.nextLine(buffer);
    // The clamp keeps the zero byte inside the array: with a size of 100, a length of 12 puts it
    // at index 12, and a length of 100 at index 99.
    line[std::clamp(buffer.length(), 0, size - 1)] = '\0';
    return field > 0 ? field : -1;
  });
}

int sTellCurDocid(sDatabase* handle) {
  return withLines(handle, 0, [](FynTextLinesMixin& lines) { return lines.docid(); });
}

int sTellDocFieldDB(sDatabase* handle, int) {
  return withLines(handle, -1,
                   [](FynTextLinesMixin& lines) { return lines.tellField() > 0 ? lines.tellField() : -1; });
}

int sTellDocLineDB(sDatabase* handle, int) {
  return withLines(handle, -1, [](FynTextLinesMixin& lines) { return lines.tellLine(); });
}

int sTellDocByteDB(sDatabase* handle, int) {
  return withLines(handle, -1, [](FynTextLinesMixin& lines) { return lines.tellByte(); });
}

int sNumDocLineDB(sDatabase* handle, int) {
  return withLines(handle, -1, [](FynTextLinesMixin& lines) { return lines.countLines(); });
}

int sSeekToDocLineDB(sDatabase* handle, int, int whence, int offset) {
  return withLines(handle, 0,
                   [&](FynTextLinesMixin& lines) { return int{lines.seekLine(whence, offset) >= 0}; });
}

int sSeekToDocFieldDB(sDatabase* handle, int, int field) {
  return withLines(handle, 0, [field](FynTextLinesMixin& lines) {
    // Kept so that a field that is not found leaves the reader at the line where it was.
    const std::int32_t line = lines.tellLine();
    if (lines.seekField(field)) return 1;
    lines.seekLine(QOSEEK_SET, line);
    return 0;
  });
}

// Searches from the current line on and gives the field of the first line that holds the text.
// Without a match the reader goes back to where it began.
int sFindDocLineDB(sDatabase* handle, int, const char* text) {
  return FynWithDatabase(handle, -1, [text](FynClientDatabase& database) {
    FynTextLinesMixin* lines = database.lines();
    if (!lines || !text || !*text) return -1;
    const std::int32_t start = lines->tellLine();
    FynTextBuffer pattern{std::string_view(text)}, line(256);
    // Pattern and lines go through the same language rules, so that like is compared with like.
    const auto canonize = [&](FynTextBuffer& what) {
      return FynSucceeds([&] { return database.languageSystem().canonize(what); });
    };
    if (!canonize(pattern)) return -1;
    for (std::int32_t field; (field = lines->nextLine(line)) > 0; line.length(0)) {
      line.position(0);
      if (!canonize(line)) return -1;
      if (qoBmhSearch(pattern.view(), line.view()) < 0) continue;
      lines->seekLine(QOSEEK_CUR, -1);
      return field;
    }
    if (lines->seekLine(QOSEEK_SET, start) < 0) database.handler().internal(1317);
    return -1;
  });
}

int sCloseDocDB(sDatabase* handle) {
  return FynWithDatabase(handle, 0, [](FynClientDatabase& database) { return database.closeDocument(), 1; });
}

int sWriteDoc(sDatabase* handle, int docid, FILE* stream) {
  return FynWithReading(handle, 0, [&](FynClientDatabase& database) {
    const FynView view = database.openDocView(docid, FynBlobMixin::PROTOCOL, "FYN_RAWDATA_POL");
    FynBlobMixin* bytes = view.as<FynBlobMixin>();
    // The stored bytes hold all fields, also those that this user may not see.
    if (!bytes || !stream || !database.mayShowAll()) {
      database.handler().internal(2513, docid);
      return 0;
    }
    FynTextBuffer buffer(1 << 16);
    std::int32_t count = 0;
    // Each read begins where the last one ended. If reads fill the buffer, 150,000 bytes come as
    // 65,536, 65,536 and 18,928, and then 0 ends the loop.
    for (std::uint32_t at = 0; (count = bytes->read(buffer, at)) > 0;
         at += static_cast<std::uint32_t>(count)) {
      const auto length = static_cast<std::size_t>(count);
      if (std::fwrite(buffer.data(), 1, length, stream) == length) continue;
      database.handler().internal(2514, docid, count);
      return 0;
    }
    // Zero is the end of the document, a negative count a failed read. After a failure the stream
    // keeps the blocks already written.
    return int{count == 0};
  });
}

int sGetDocKeysDB(sDatabase* handle, int docid, sSTORAGEKEYtag* keys) {
  return FynWithReading(handle, 0, [&](FynClientDatabase& database) {
    FynRecordKeys found(&database.handler());
    if (!keys || !database.locations().find(docid, found)) return 0;
    *keys = found.get();
    return 1;
  });
}

// Of the given keys only rec is stored; the others stay as they are. A failed replacement gives
// -1, while keys or a document that cannot be used give 0.
int sUpdDocKeysDB(sTRANStag* transaction, int docid, sSTORAGEKEYtag keys) {
  return FynWithTransaction(transaction, [&](FynClientDatabase& database) {
    FynRecordKeys stored(&database.handler()), given(&database.handler());
    if (!given.set(keys) || !database.locations().find(docid, stored)) {
      transaction->code = transactionNoKeys;
      return 0;
    }
    if (!stored.setRec(given.rec())) return 0;
    return database.locations().replace(docid, stored) ? 1 : -1;
  });
}

int sFindCntnrDB(sDatabase* handle, int number, sCNTNRtag* container) {
  return FynWithReading(handle, 0, [&](FynClientDatabase& database) {
    if (!container) return 0;
    FynContnrListFile& names = database.locations().containers();
    const auto n = static_cast<std::uint32_t>(number);
    std::string_view name;
    container->number = number;
    container->count = names.value(n);
    if (!names.getName(n, name)) return 0;
    put(container->name, name);
    return 1;
  });
}

int sNumCntnrDB(sDatabase* handle) {
  return FynCall(0, [handle] {
    return FynMembers(handle).sum([](FynClientDatabase& member) {
      const FynReading reading(member);
      return reading ? static_cast<std::int32_t>(member.locations().containers().count()) : 0;
    });
  });
}

int sUpdCntnrDB(sTRANStag* transaction, int number, const char* name) {
  return FynWithTransaction(transaction, [&](FynClientDatabase& database) {
    FynContnrListFile& names = database.locations().containers();
    const auto n = static_cast<std::uint32_t>(number);
    std::string_view old;
    if (name && names.getName(n, old)) {
      // Some formats count the zero byte behind a name, and look for it.
      std::string renamed(name);
      // The zero byte counts towards the record size: if that is 8 and the old name ends in one,
      // the new name may have 7 characters.
      if (old.ends_with('\0')) renamed += '\0';
      if (renamed.size() <= names.recordSize() && names.rename(n, renamed)) return 1;
    }
    database.handler().internal(199, number, database.name());
    return 0;
  });
}
