/*
 * Keeps a client's searches as numbered entries and carries them to a file and back. The entries
 * read their queries from a shared query file, which clear() exchanges for a new one, while lists
 * still held elsewhere keep the old. Saving puts the record of each list behind a 64-byte header
 * and a count; restoring checks header and count first, then lets new lists read the records one
 * after another.
 */
#include "query/results/fynhistorylist.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <string>
#include <string_view>

#include "platform/fynhost.h"
#include "platform/qostream.h"

namespace {

constexpr std::size_t headerSize = 64;
constexpr std::string_view magic = "FYN_HIST";
constexpr int version = 4;

// Needs at least the 9 bytes up to the first blank. from_chars skips no blanks itself, so they go
// first: "FYN_HIST  4x" gives 4. Without a number the result stays 0, which never equals the
// version.
int versionOf(std::string_view header) {
  header.remove_prefix(magic.size() + 1);
  header.remove_prefix(std::min(header.find_first_not_of(' '), header.size()));
  int number = 0;
  std::from_chars(header.data(), header.data() + header.size(), number);
  return number;
}

}  // namespace

FynHitList* FynHistoryList::entry(std::int32_t n) const {
  if (n >= 1 && n <= count()) return entries_[static_cast<std::size_t>(n - 1)].get();
  client_.internal(1792, n);
  return nullptr;
}

bool FynHistoryList::clear() {
  entries_.clear();
  // The new file can take the old name, as that is removed once a query file is open. If this
  // fails, the entries are gone but the old file stays in use.
  VykPointer<FynQueryFile> fresh;
  if (VykMsg* message = FynQueryFile::create(queries_->name(), fresh)) {
    VykReportTrouble(message);
    client_.internal(1572, FynFormat(FynSystemString(cannotOpenHistoryLine), queries_->name()),
                     queries_->name());
    return false;
  }
  queries_ = fresh;
  return true;
}

void FynHistoryList::releaseHits(const sDatabase* database) {
  for (const VykPointer<FynHitList>& hits : entries_) {
    if (hits->owner == database) hits->releaseHits();
  }
}

void FynHistoryList::forget(const sDatabase* database) {
  for (const VykPointer<FynHitList>& hits : entries_) {
    if (hits->owner == database) hits->owner = nullptr;
  }
}

bool FynHistoryList::save(const VykString& file) const {
  // All is gathered in memory first, so an entry that fails leaves the file on the disk as it was.
  std::string bytes(headerSize, '\0');
  const std::string header = FynFormat("%s %ld\n", magic, version);
  std::copy(header.begin(), header.end(), bytes.begin());
  bytes += qoPackedU32(static_cast<std::uint32_t>(count()));
  for (const VykPointer<FynHitList>& hits : entries_) {
    std::string record;
    if (VykMsg* message = hits->save(record)) {
      VykReportTrouble(message);
      client_.internal(1190);
      return false;
    }
    bytes += record;
  }
  if (VykMsg* message = qoReplaceFile(file.c_str(), bytes)) {
    VykReportTrouble(message);
    client_.warning(FynSystemString(cannotSaveHistoryLine), file);
    return false;
  }
  return true;
}

bool FynHistoryList::restore(const VykString& file) {
  std::string bytes;
  if (VykMsg* message = qoReadFile(file.c_str(), bytes)) {
    VykReportTrouble(message);
    client_.warning(FynSystemString(cannotOpenHistoryLine), file);
    return false;
  }
  if (bytes.size() < headerSize || !bytes.starts_with(magic)) {
    client_.warning(FynSystemString(noHistoryLine));
    return false;
  }
  if (versionOf(std::string_view(bytes).substr(0, headerSize)) != version) {
    client_.warning(FynSystemString(otherHistoryLine));
    return false;
  }
  FynPackedBuffer buffer(bytes.data(), bytes.size());
  buffer.seek(headerSize);
  std::int32_t records = 0;
  if (!qoPackGetI32(buffer, records).ok()) {
    client_.internal(2863);
    return false;
  }
  for (; records > 0; --records) {
    const VykPointer<FynHitList> hits(new FynHitList(queries_, true));
    if (VykMsg* message = hits->restore(buffer)) {
      VykReportTrouble(message);
      client_.internal(1188);
      return false;
    }
    // A list gives no message for a record cut short, so this must be asked before it is appended.
    // The result is still true: of three records with the last one cut, two are kept.
    if (!buffer.ok()) {
      client_.internal(1187);  // what came before it is good
      break;
    }
    append(hits);
  }
  return true;
}
