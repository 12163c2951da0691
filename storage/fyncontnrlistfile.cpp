/*
 * Keeps numbered names with a 32-bit value each: a record holds the value's four bytes and then
 * the name, and an optional B-tree leads from a name to its number. Without the tree, a search by
 * name walks the records. Operations that add, rename or remove a name change both stores, so that
 * they stay in step. A header under a key of the page manager tells whether there is an index and
 * in which byte order the values are; `open` reads it before anything else depends on it.
 */
#include "storage/fyncontnrlistfile.h"

#include "resources/iss.h"

namespace {

constexpr std::uint32_t majorVersion = 3;
constexpr std::uint32_t minorVersion = 1;
constexpr std::size_t headerSize = 9;
constexpr std::uint16_t indexValueSize = 255;

// The final zero byte is part of the key. Existing lists are found by exactly these bytes; with
// another text `readFlags` would take them for lists without an index and with values in the old
// order.
std::string headerKey(const VykString& name) {
  return std::string(name.view()) + " FynContnrListFile Ver 3.0" + '\0';
}
VykString indexName(const VykString& name) {
  return name + " Value AM 1.0";
}

// The value comes first, high byte first: 258 with the name "ab" gives 00 00 01 02 61 62.
std::string recordOf(std::int32_t value, std::string_view name) {
  return qoPackedU32(static_cast<std::uint32_t>(value)).append(name);
}

}  // namespace

FynContnrListFile::FynContnrListFile(FynErrorHandler* handler, FynPageManager* pageManager,
                                     const VykString& name, std::uint16_t recordSize, std::uint16_t blockSize,
                                     std::uint16_t nodeSize, std::int32_t memory, bool withIndex)
    : FynCollection(handler, pageManager, name),
      names_(handler, pageManager, name, static_cast<std::uint16_t>(recordSize + valueSize), blockSize,
             nodeSize, memory),
      memory_(memory),
      flags_(withIndex ? bigEndian | indexed : bigEndian) {
  if (withIndex) {
    index_.emplace(indexName(name), pageManager, recordSize, indexValueSize, blockSize, nodeSize, memory);
  }
  created(names_.created() && (!index_ || check(index_->ctError())) && writeFlags());
}

bool FynContnrListFile::open(FynMode mode) {
  if (!close() || !names_.open(mode)) return false;
  if (readFlags()) {
    if (!(flags_ & indexed)) return true;
    index_.emplace(indexName(name()), pageManager(), memory_);
    if (check(index_->ctError())) return true;
    index_.reset();
  }
  // Reached when the flags can't be read or the index doesn't open; closing the names again leaves
  // nothing half open.
  names_.close();
  return false;
}

bool FynContnrListFile::close() {
  if (index_ && !check(index_->close())) return false;
  if (!names_.close()) return false;
  index_.reset();
  return true;
}

bool FynContnrListFile::start(FynMode mode, bool reload) {
  // Another process may have turned the values, so the flags come first: they decide below whether
  // this transaction has to. Turning writes records, which is why it waits until `names_` has
  // started.
  if (reload && !readFlags()) return false;
  if (index_ && !check(index_->start(mode, reload))) return false;
  if (!names_.start(mode, reload)) return false;
  return mode != fynWrite || flags_ & bigEndian || turnValues();
}

bool FynContnrListFile::commit() {
  return (!index_ || check(index_->commit())) && names_.commit();
}

bool FynContnrListFile::abort() {
  // `turnValues` may have set a flag during the transaction, so the flags are read again. All
  // three results are gathered before they are judged: a failure in one step does not keep the
  // others from being carried out.
  const bool flags = readFlags();
  const bool index = !index_ || check(index_->abort());
  return names_.abort() && flags && index;
}

bool FynContnrListFile::copyInto(FynCollection& other) {
  auto* target = dynamic_cast<FynContnrListFile*>(&other);
  // A target with an index can take a list without one, as `addToIndex` fills it from the names;
  // the reverse is refused.
  if (!target || (index_ && !target->index_)) return false;
  bool good = true;
  const bool read = forEach([&](std::uint32_t n, const Entry& entry) {
    const std::string record = recordOf(entry.value, entry.name);
    good = target->addToIndex(entry.name, n) &&
           target->names_.insert(n, record.data(), static_cast<std::uint16_t>(record.size()));
    return good;
  });
  // `forEach` also answers true when the visitor stops it, so a failed insertion shows only in
  // `good`.
  return read && good;
}

// Returns the record's number, 0 when the name is absent or too long, and -1 when the search
// fails.
std::int32_t FynContnrListFile::lookup(std::string_view name) {
  if (name.size() > recordSize()) {
    errHandler()->internal(2442);
    return 0;
  }
  if (index_) {
    std::string_view stored;
    std::uint32_t n = 0;
    VykMsg* failure = index_->find(name, stored);
    if (FynBTreeFile::isAbsence(failure)) return 0;
    return check(failure) && qoUnpackU32(stored, n) ? static_cast<std::int32_t>(n) : -1;
  }
  Entry last;
  // The number found last is tried first. Its record is read and compared again, so a number that
  // is out of date only costs the full walk.
  if (read(found_, last) && last.name == name) return static_cast<std::int32_t>(found_);
  std::int32_t found = 0;
  const bool good = forEach([&](std::uint32_t n, const Entry& entry) {
    if (entry.name == name) found = static_cast<std::int32_t>(found_ = n);
    return found == 0;
  });
  return good ? found : -1;
}

bool FynContnrListFile::lookupPadded(std::string_view name, std::vector<std::uint32_t>& numbers) {
  // Stored names count up to their first zero byte, so "ab" matches "ab" and "ab" followed by
  // zeros. As zero is the lowest byte, these stand together in the index.
  const auto isSame = [name](std::string_view stored) { return stored.substr(0, stored.find('\0')) == name; };
  if (!index_) {
    return forEach([&](std::uint32_t n, const Entry& entry) {
      if (isSame(entry.name)) numbers.push_back(n);
      return true;
    });
  }
  // They follow one another, and the cursor goes to the first one.
  std::string_view key, value;
  VykMsg* end = index_->find(name, value);
  if (!end || FynBTreeFile::isAbsence(end)) end = index_->current(key, value);
  for (std::uint32_t n = 0; !end && isSame(key); end = index_->next(key, value)) {
    if (qoUnpackU32(value, n)) numbers.push_back(n);
  }
  return FynBTreeFile::isAbsence(end) || check(end);
}

bool FynContnrListFile::getName(std::uint32_t n, std::string_view& name) {
  Entry entry;
  if (!read(n, entry)) return false;
  name = entry.name;
  return true;
}

std::int32_t FynContnrListFile::value(std::uint32_t n) {
  Entry entry;
  return read(n, entry) ? entry.value : -1;
}

bool FynContnrListFile::setValue(std::uint32_t n, std::int32_t value) {
  Entry entry;
  if (!read(n, entry)) {
    errHandler()->internal(2444, n);
    return false;
  }
  return write(n, value, entry.name);
}

bool FynContnrListFile::rename(std::uint32_t n, std::string_view name) {
  if (name.size() > recordSize()) {
    errHandler()->internal(2445, recordSize());
    return false;
  }
  Entry entry;
  if (!read(n, entry)) {
    errHandler()->internal(2444, n);
    return false;
  }
  // The name is a view into what `names_` handed out, so it is copied before `lookup` reads other
  // records.
  const std::string before(entry.name);
  // A name that the record has already counts as success and nothing is written. One that belongs
  // to another record, or a failed lookup with its -1, gives false before anything has changed.
  if (const std::int32_t owner = lookup(name); owner != 0) return owner == static_cast<std::int32_t>(n);
  if (index_ && !check(index_->remove(before))) return false;
  // In this order no name ever leads to another one's record.
  return write(n, entry.value, name) && addToIndex(name, n);
}

std::int32_t FynContnrListFile::add(std::string_view name, std::int32_t value, std::uint32_t n) {
  if (name.size() > recordSize()) {
    errHandler()->internal(2446, recordSize());
    return 0;
  }
  if (n == 0) {
    const std::int32_t highest = highestNumber();
    if (highest < 0) return 0;
    n = static_cast<std::uint32_t>(highest) + 1;
  }
  const std::string record = recordOf(value, name);
  // The index goes first, so if it fails no record is left that a lookup by name would miss.
  if (!addToIndex(name, n)) return 0;
  const bool isAdded = names_.insert(n, record.data(), static_cast<std::uint16_t>(record.size()));
  return isAdded ? static_cast<std::int32_t>(n) : 0;
}

bool FynContnrListFile::remove(std::uint32_t n) {
  Entry entry;
  // The index is keyed by name, so the record has to be read before it is removed.
  if (index_ && (!read(n, entry) || !check(index_->remove(entry.name)))) return false;
  return names_.remove(n);
}

bool FynContnrListFile::read(std::uint32_t n, Entry& entry) {
  std::string_view record;
  std::uint32_t value = 0;
  if (!names_.find(n, record) || !qoUnpackU32(record, value)) return false;
  // In a list in the old order, the value 1 is stored as 01 00 00 00 and unpacks as 0x01000000;
  // swapping the bytes gives 1 again.
  if (!(flags_ & bigEndian)) value = __builtin_bswap32(value);
  entry = {static_cast<std::int32_t>(value), record.substr(valueSize)};
  return true;
}

bool FynContnrListFile::write(std::uint32_t n, std::int32_t value, std::string_view name) {
  // The record is built in a string of its own first, since `name` may be a view of the very
  // record that is replaced.
  const std::string record = recordOf(value, name);
  return names_.put(n, record.data(), static_cast<std::uint16_t>(record.size()));
}

template <typename Visit>
bool FynContnrListFile::forEach(Visit visit) {
  auto n = static_cast<std::uint32_t>(names_.firstNumber());
  // Numbers may have gaps, so the walk counts records and seeks from each to the next. No seek
  // follows the last one, and in an empty list the first number goes unused. False means that
  // reading failed, not that the visitor stopped.
  for (std::uint32_t left = count(); left > 0; --left) {
    Entry entry;
    if (!read(n, entry)) return false;
    if (!visit(n, entry)) break;
    if (left > 1 && !names_.seekRecord(n, 1, n)) return false;
  }
  return true;
}

bool FynContnrListFile::addToIndex(std::string_view name, std::uint32_t n) {
  return !index_ || check(index_->insert(name, qoPackedU32(n)));
}

bool FynContnrListFile::readFlags() {
  unsigned char header[headerSize];
  std::uint32_t length = headerSize;
  VykMsg* failure = pageManager()->getKey(headerKey(name()), header, length);
  const std::int32_t code = VykResultCode(failure);
  const bool absent = code == ISS_PGMNGR_KEY_NOT_FOUND || code == ISS_PGMNGR_NO_KEY;
  if (!absent && (!check(failure) || length != headerSize)) return false;
  // Without a header there is no index and the values are in the old order; that is no error and
  // is not reported. After a real failure `flags_` keeps its value.
  flags_ = absent ? std::uint8_t{0} : header[headerSize - 1];
  return true;
}

bool FynContnrListFile::writeFlags() {
  unsigned char header[headerSize];
  FynPackedBuffer buffer(header);
  qoPackPutU8(qoPackPutU32(qoPackPutU32(buffer, majorVersion), minorVersion), flags_);
  return check(pageManager()->setKey(headerKey(name()), header, headerSize));
}

bool FynContnrListFile::turnValues() {
  bool good = true;
  // `read` swaps each value as long as the flag is unset, and `write` stores it high byte first.
  // So the flag may be set only after the last record: set earlier, it would make the remaining
  // values read wrongly.
  const bool read =
      forEach([&](std::uint32_t n, const Entry& entry) { return good = write(n, entry.value, entry.name); });
  if (!read || !good) return false;
  flags_ |= bigEndian;
  return writeFlags();
}
