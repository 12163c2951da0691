/*
 * Keeps one record per document, in which three numbers stand for the names of its class,
 * application and container. Storing, replacing and removing a document go through `acquire` and
 * `release`, so that the user counts of the names follow the records. `create` or `open` has to
 * come first, as it makes the four files that the other methods use. The highest id is kept in
 * memory, written with the commit and read again after an abort. A sorted list of containers and
 * documents saves `documentsIn` from going through all records again.
 */
#include "database/fynlocations.h"

#include <algorithm>
#include <array>
#include <iterator>

#include "platform/fynerrorhandler.h"
#include "resources/iss.h"

namespace {

constexpr const char* locationsName = "Location File 2.0";
constexpr const char* idsName = "Location File 2.0 Ids";
constexpr const char* classesName = "Class Name File 2.0";
constexpr const char* appsName = "Application Name File 2.0";
constexpr const char* containersName = "Container Name File 2.0";

constexpr std::size_t headSize = 6;  // of a location, before the record key
// 6 + 94 = 100 bytes.
constexpr std::uint16_t recordSize = headSize + FynLocations::longestRecordKey;
constexpr std::uint32_t highestByte = 255, highestNumber = 0x7fffffff;
constexpr std::size_t classLength = 100, appLength = 100, cntnrLength = 240;

// A leaf that takes ten of the longest names.
std::uint16_t leafFor(std::size_t longestName, const FynLocations::Blocks& blocks) {
  // Allows 8 bytes beside each name: for names of 240 bytes (240 * 5 + 40) * 2 = 2480.
  return std::max(static_cast<std::uint16_t>((longestName * 5 + 40) * 2), blocks.leaf);
}

}  // namespace

bool FynLocations::create(FynPageManager& locations, FynPageManager& names, const Layout& layout,
                          const Memory& memory) {
  pages_ = &locations;
  const auto makeNames = [&](std::optional<FynContnrListFile>& file, const char* name, std::size_t length,
                             std::size_t longest, bool withIndex) {
    file.emplace(&handler_, &names, name, static_cast<std::uint16_t>(length),
                 leafFor(std::min(longest, length), layout.names), layout.names.node, memory.names,
                 withIndex);
    return file->created();
  };
  if (!makeNames(classes_, classesName, classLength, classLength, false) ||
      !makeNames(apps_, appsName, appLength, layout.longestApp, false) ||
      !makeNames(containers_, containersName, cntnrLength, layout.longestCntnr, true)) {
    handler_.internal(1897, path_);
    return false;
  }
  locations_.emplace(&handler_, &locations, locationsName, recordSize, layout.locations.leaf,
                     layout.locations.node, memory.locations);
  if (!locations_->created()) handler_.internal(1339, path_);
  return locations_->created();
}

bool FynLocations::open(FynPageManager& locations, FynPageManager& names, FynMode mode,
                        const Memory& memory) {
  pages_ = &locations;
  const auto openFile = [&](auto& file, FynPageManager& pages, const char* name, std::int32_t fileMemory,
                            std::int32_t failure) {
    file.emplace(&handler_, &pages, name, fileMemory);
    if (file->created() && file->open(mode)) return true;
    handler_.internal(failure, path_);
    return false;
  };
  return openFile(classes_, names, classesName, memory.names, 1904) &&
         openFile(apps_, names, appsName, memory.names, 1926) &&
         openFile(containers_, names, containersName, memory.names, 1896) &&
         openFile(locations_, locations, locationsName, memory.locations, 1347) && readHighestId();
}

// Calls it with each file until it answers false.
template <typename Visit>
bool FynLocations::forEach(Visit visit) {
  return visit(*locations_) && visit(*classes_) && visit(*apps_) && visit(*containers_);
}

// With `reload` the highest id is read again too, as the one in memory may be older than the file.
bool FynLocations::start(FynMode mode, bool reload) {
  if (!locations_->start(mode, reload)) {
    handler_.internal(1840, path_);
    return false;
  }
  for (FynContnrListFile* names : {&*classes_, &*apps_, &*containers_}) {
    if (names->start(mode, reload)) continue;
    handler_.internal(1900, path_);
    return false;
  }
  return !reload || readHighestId();
}

// The highest id is written before the files commit, so that it belongs to the same transaction as
// the documents.
bool FynLocations::commit() {
  return (pages_->transactionMode() != fynWrite || writeHighestId()) &&
         forEach([](auto& file) { return !file.inTransaction() || file.commit(); });
}

// A commit that failed may already have raised the id in memory, so it is taken from the pages
// again.
bool FynLocations::abort() {
  return forEach([](auto& file) { return file.abort(); }) && readHighestId();
}

bool FynLocations::copyInto(FynLocations& other) {
  // The id goes along even if its document is gone: with 9 given and 8 the last that is left, the
  // copy goes on from 9. A list that can't be read counts as 0 here.
  other.highestId_ =
      std::max(highestId_, static_cast<std::uint32_t>(std::max(locations_->highestNumber(), 0)));
  return classes_->copyInto(*other.classes_) && apps_->copyInto(*other.apps_) &&
         containers_->copyInto(*other.containers_) && locations_->copyInto(*other.locations_);
}

bool FynLocations::readHighestId() {
  std::array<unsigned char, 4> data{};
  auto length = static_cast<std::uint32_t>(data.size());
  // Both begin at 0, which is what stays when there is no record; the first document then makes
  // the commit write one.
  highestId_ = storedHighestId_ = 0;
  // Databases of earlier versions have none.
  VykMsg* cause = pages_->getKey(idsName, data.data(), length);
  if (VykResultCode(cause) == ISS_PGMNGR_KEY_NOT_FOUND) return true;
  FynPackedBuffer buffer(data);
  if (!cause) qoPackGetU32(buffer, highestId_);
  storedHighestId_ = highestId_;
  VykReportTrouble(cause);
  return !cause;
}

bool FynLocations::writeHighestId() {
  const std::int32_t highest = locations_->highestNumber();
  // Without the list's highest number the id might be written too low, so the commit fails.
  if (highest < 0) return false;
  highestId_ = std::max(highestId_, numberOf(highest));
  if (highestId_ == storedHighestId_) return true;
  std::array<unsigned char, 4> data{};
  FynPackedBuffer buffer(data);
  qoPackPutU32(buffer, highestId_);
  VykMsg* cause = pages_->setKey(idsName, data.data(), static_cast<std::uint32_t>(data.size()));
  // Set after success alone, so that the next commit tries again what has failed.
  if (!cause) storedHighestId_ = highestId_;
  VykReportTrouble(cause);
  return !cause;
}

std::int32_t FynLocations::highestId() {
  const std::int32_t highest = locations_->highestNumber();
  if (highest < 0) return -1;
  // Between `store` and the commit the list can be ahead of highestId_; after a removal it can be
  // behind.
  const std::uint32_t given = std::max(highestId_, numberOf(highest));
  return static_cast<std::int32_t>(std::min(given, numberOf(FynDocumentWalk::highest)));
}

bool FynLocations::read(std::int32_t docid, Record& record) {
  std::string_view data;
  // An id below 1 must not reach the conversion, where -1 would become 4294967295. The length is
  // checked before the six bytes of the head are read.
  if (docid < 1 || !locations_->find(numberOf(docid), data) || data.size() < headSize) return false;
  const auto byte = [&data](std::size_t at) { return std::uint32_t{static_cast<unsigned char>(data[at])}; };
  // The container's bytes 0, 0, 1, 2 give 258. The key points into the file's data and is good for
  // no longer than that.
  record = {byte(0), byte(1), byte(2) << 24 | byte(3) << 16 | byte(4) << 8 | byte(5), data.substr(headSize)};
  return true;
}

bool FynLocations::has(std::int32_t docid) {
  Record record;
  return read(docid, record);
}

std::uint32_t FynLocations::containerOf(std::int32_t docid) {
  Record record;
  return read(docid, record) ? record.cntnr : 0;
}

std::vector<std::int32_t> FynLocations::documentsIn(std::uint32_t container) {
  std::vector<std::int32_t> documents;
  // Drops the pairs that no longer hold and collects the ids of the rest. It relies on contents_
  // being sorted by container and then by id.
  const auto choose = [&] {
    // For container 3 the range goes from (3, 0) up to, but without, (4, 0).
    const auto begin = std::ranges::lower_bound(contents_, std::pair(container, 0)),
               end = std::ranges::lower_bound(begin, contents_.end(), std::pair(container + 1, 0));
    const auto isGone = [&](const auto& known) { return containerOf(known.second) != container; };
    // An id that was noted twice stands next to itself after sorting, and `unique` leaves one of
    // them.
    const auto last = contents_.erase(std::unique(begin, std::remove_if(begin, end, isGone)), end);
    documents.clear();
    std::transform(begin, last, std::back_inserter(documents),
                   [](const auto& known) { return known.second; });
  };
  // With (3, 1), (3, 4), (5, 2) known and (3, 7) stored since, container 3 yields 1, 4, 7 without
  // a walk.
  std::ranges::sort(stored_);
  const auto since = contents_.insert(contents_.end(), stored_.begin(), stored_.end());
  std::ranges::inplace_merge(contents_, since);
  stored_.clear();
  choose();
  // The user count of the container tells whether the list is complete. If it differs, the list is
  // built anew from all records.
  if (std::ssize(documents) == containers_->value(container)) return documents;
  contents_.clear();
  for (std::int32_t docid = first(); docid > 0; docid = step(docid, 1)) {
    contents_.emplace_back(containerOf(docid), docid);
  }
  std::ranges::sort(contents_);
  choose();
  return documents;
}

// On false some of the keys may be set already.
bool FynLocations::find(std::int32_t docid, FynRecordKeys& keys) {
  Record record;
  std::string_view name;
  return read(docid, record) && keys.setRec(record.key) && classes_->getName(record.classNumber, name) &&
         keys.setClass(name) && apps_->getName(record.app, name) && keys.setApp(name) &&
         containers_->getName(record.cntnr, name) && keys.setCntnr(name);
}

std::uint32_t FynLocations::acquire(FynContnrListFile& names, std::string_view name, std::uint32_t highest) {
  const std::int32_t known = names.lookup(name);
  if (known > 0) {
    const auto number = numberOf(known);
    if (names.setValue(number, names.value(number) + 1)) return number;
    handler_.internal(1922, known, path_);
    return 0;
  }
  // Few numbers fit into a byte: those of names that have gone serve again.
  std::uint32_t free = highest == highestByte ? 1 : 0;
  while (free > 0 && free <= highest && names.value(free) >= 0) ++free;
  // For the byte-sized numbers `free` is the lowest one not in use: with 1, 2 and 4 taken it is 3,
  // and with all 255 taken it is 256 and nothing is added. A negative answer of the lookup adds
  // nothing either, as the name may exist.
  const std::int32_t added = known == 0 && free <= highest ? names.add(name, 1, free) : 0;
  if (added > 0) return numberOf(added);
  handler_.internal(1923, 0, path_);
  return 0;
}

// The last user takes the name with it. A count of 0 or less means that records and counts
// disagree, which is reported.
bool FynLocations::release(FynContnrListFile& names, std::uint32_t number) {
  const std::int32_t users = names.value(number);
  if (users > 1) return names.setValue(number, users - 1);
  if (users == 1) return names.remove(number);
  handler_.internal(1927, number, path_);
  return false;
}

// The first number that can't be had ends the chain, and 0 marks the failure. Names counted before
// that stay counted until the transaction is aborted. The record's key is taken from `keys`, which
// has to outlive it.
bool FynLocations::acquireNames(const FynRecordKeys& keys, Record& record) {
  record.classNumber = acquire(*classes_, keys.recordClass(), highestByte);
  record.app = record.classNumber ? acquire(*apps_, keys.app(), highestByte) : 0;
  record.cntnr = record.app ? acquire(*containers_, keys.cntnr(), highestNumber) : 0;
  record.key = keys.rec();
  if (record.cntnr == 0) handler_.internal(1920, path_);
  return record.cntnr != 0;
}

bool FynLocations::releaseNames(const Record& record) {
  return release(*classes_, record.classNumber) && release(*apps_, record.app) &&
         release(*containers_, record.cntnr);
}

bool FynLocations::write(std::int32_t docid, const Record& record, bool isNew) {
  // A longer key would run over the end of the array.
  if (record.key.size() > longestRecordKey) return false;
  std::array<char, recordSize> data;
  const auto byte = [](std::uint32_t number) { return static_cast<char>(number & 0xff); };
  data[0] = byte(record.classNumber);
  data[1] = byte(record.app);
  for (std::size_t i = 0; i < 4; ++i) data[2 + i] = byte(record.cntnr >> (24 - 8 * i));
  std::ranges::copy(record.key, data.begin() + headSize);
  const auto length = static_cast<std::uint16_t>(headSize + record.key.size());
  return isNew ? locations_->insert(numberOf(docid), data.data(), length)
               : locations_->put(numberOf(docid), data.data(), length);
}

bool FynLocations::store(std::int32_t docid, const FynRecordKeys& keys) {
  Record record;
  if (!acquireNames(keys, record)) return false;
  const bool isStored = write(docid, record, true);
  if (!isStored) handler_.internal(1921, docid, path_);
  // With an empty list the next `documentsIn` walks through all records anyway. A pair whose
  // record could not be written does no harm, since `choose` compares it with the record.
  if (!contents_.empty()) stored_.emplace_back(record.cntnr, docid);
  return isStored;
}

bool FynLocations::replace(std::int32_t docid, const FynRecordKeys& keys) {
  Record before, after;
  if (!read(docid, before)) return false;
  before.key = {};  // what it points to does not last
  // In this order no name goes that is needed again.
  if (acquireNames(keys, after) && releaseNames(before) && write(docid, after, false)) return true;
  handler_.internal(1921, docid, path_);
  return false;
}

bool FynLocations::remove(std::int32_t docid) {
  Record record;
  if (!read(docid, record)) {
    handler_.internal(1924, docid, path_);
    return false;
  }
  // The numbers were taken out of the record by `read`, so the names can be released while it is
  // still there.
  if (releaseNames(record) && locations_->remove(numberOf(docid))) return true;
  handler_.internal(1925, docid, path_);
  return false;
}

std::int32_t FynLocations::step(std::int32_t docid, std::int32_t offset) {
  std::uint32_t found = 0;
  return locations_->seekRecord(numberOf(docid), offset, found) ? static_cast<std::int32_t>(found) : 0;
}

std::int32_t FynLocations::atOrBehind(std::int32_t docid) {
  std::uint32_t found = 0;
  // A negative id is raised to 0, as it would turn into a very high number otherwise.
  return locations_->findFrom(numberOf(std::max(docid, 0)), found) ? static_cast<std::int32_t>(found) : 0;
}
