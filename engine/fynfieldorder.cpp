#include "engine/fynfieldorder.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <string>

#include "platform/fynhost.h"
#include "platform/qopath.h"
#include "platform/qosortfile.h"
#include "schema/fyndeffile.h"
#include "schema/fynfieldnames.h"

namespace {

constexpr std::size_t blockSize = 8192, blockRoom = blockSize - sizeof(std::uint32_t);
constexpr std::size_t longestKey = 220;  // of one field

// Sorts hits by the keys of their documents in a temporary file, however many there are. The file has blocks
// as qoSortFile wants them, and a record for each hit:
//
//   0               for each field u8 1 and its key, filled up with zeros; all zeros where there is no field
//   221 * fields    u32 number of the database, u32 id of the document
class Sorter {
 public:
  struct Place {
    std::uint32_t database, document;
  };

  explicit Sorter(std::span<const int> orders)
      : orders_(orders), recordSize_(orders.size() * (1 + longestKey) + sizeof(Place)) {}
  ~Sorter() {
    if (file_) VykFileRemove(file_->name().c_str());
  }

  VykMsg* create() { return qoCreateTemp(qoTempDir(), FynSystemString(sortFileLine), file_); }

  VykMsg* add(FynClientDatabase& database, std::uint32_t number, std::span<const std::int32_t> fields) {
    FynInterrupt interrupt = database.client().interrupt();
    FynDynArrayReader hits(*database.hits()->hits());
    std::string record;
    while (const auto* hit = static_cast<const FynHit*>(hits.next())) {
      if (interrupt.isAsked()) return VykError(VYK_INTERRUPT);
      const Place place = {number, static_cast<std::uint32_t>(hit->document)};
      record.clear();
      if (VykMsg* cause = readKeys(database, static_cast<std::int32_t>(hit->document), fields, record)) {
        return cause;
      }
      record.append(reinterpret_cast<const char*>(&place), sizeof place);
      if (block_.size() + recordSize_ > blockRoom) {
        if (VykMsg* cause = writeBlock(++blocks_ + 1)) return cause;
      }
      block_ += record;
      ++count_;
    }
    return nullptr;
  }

  std::size_t count() const { return count_; }
  std::int32_t withValue() const { return withValue_; }

  // False when it was interrupted, too.
  bool sort(int (*poll)()) {
    ++blocks_;
    if (VykMsg* cause = writeBlock(0)) {
      VykReportWarning(cause);
      return false;
    }
    return qoSortFile(file_->name().c_str(), static_cast<unsigned>(FynSystemNumber(sortBlocksLine, 64)),
                      static_cast<unsigned>(recordSize_), 1, poll, &orders_, compare);
  }

  // The next one in their order, of as many as there are.
  VykMsg* next(Place& place) {
    if (at_ + recordSize_ > block_.size()) {
      block_.resize(blockSize);
      if (VykMsg* cause = file_->read((std::uint64_t{next_} - 1) * blockSize, block_.data(), blockSize))
        return cause;
      std::memcpy(&next_, block_.data() + blockRoom, sizeof next_);
      block_.resize(blockRoom);
      at_ = 0;
    }
    at_ += recordSize_;
    std::memcpy(&place, block_.data() + at_ - sizeof place, sizeof place);
    return nullptr;
  }

 private:
  VykMsg* writeBlock(std::uint32_t next) {
    block_.resize(blockRoom);
    block_.append(reinterpret_cast<const char*>(&next), sizeof next);
    VykMsg* cause = file_->write((std::uint64_t{blocks_} - 1) * blockSize, block_.data(), blockSize);
    block_.clear();
    return cause;
  }

  VykMsg* readKeys(FynClientDatabase& database, std::int32_t docid, std::span<const std::int32_t> fields,
                   std::string& keys) {
    const FynView view = database.openDocView(docid, FynTextLinesMixin::PROTOCOL, "FYN_ASCII_POL");
    auto* lines = view.as<FynTextLinesMixin>();
    if (!lines) {
      database.handler().internal(1709, docid);
      return VykError(VYK_CANNOT_READ, database.name());
    }
    bool hasValue = false;
    for (std::size_t i = 0; i < orders_.size(); ++i) {
      std::string key;
      const bool isThere = i < fields.size() && fields[i] > 0 && lines->seekField(fields[i]);
      if (isThere) {
        if (VykMsg* cause = readKey(database, *lines, fields[i], key)) return cause;
      }
      hasValue |= isThere;
      keys += static_cast<char>(isThere);
      key.resize(longestKey);
      keys += key;
    }
    withValue_ += hasValue;
    return nullptr;
  }

  static VykMsg* readKey(FynClientDatabase& database, FynTextLinesMixin& lines, std::int32_t field,
                         std::string& key) {
    FynTextBuffer line(256);
    std::string part;
    while (key.size() < longestKey && lines.nextLine(line) == field) {
      line.position(0);
      if (VykMsg* cause = database.languageSystem().canonize(line)) return cause;
      if (VykMsg* cause = database.languageSystem().sortableKey(line.view(), part)) return cause;
      key += part;
      line.clear();
    }
    return nullptr;
  }

  // Who comes first is greater. What lacks a field comes last.
  static int compare(void* context, const void* a, const void* b) {
    auto *left = static_cast<const char*>(a), *right = static_cast<const char*>(b);
    for (const int order : *static_cast<const std::span<const int>*>(context)) {
      if (*left != *right) return *left - *right;
      const int compared = std::memcmp(left, right, 1 + longestKey);
      if (compared != 0) return order == 1 ? compared : -compared;
      left += 1 + longestKey;
      right += 1 + longestKey;
    }
    return 0;
  }

  std::span<const int> orders_;
  const std::size_t recordSize_;
  std::size_t count_ = 0;
  std::int32_t withValue_ = 0;

  std::unique_ptr<VykAbsBinaryFile> file_;
  std::string block_;           // that is being written or read
  std::uint32_t blocks_ = 0;    // written
  std::uint32_t next_ = 1;      // to be read
  std::size_t at_ = blockRoom;  // in the one that is read
};

// The fields that a list names, in its order; 0 for one that this database doesn't have.
std::vector<std::int32_t> fieldsIn(std::string_view names, FynClientDatabase& database) {
  std::vector<std::int32_t> fields;
  for (std::string_view name; !(name = FynTakeWord(names, " \t\n\v\f\r,")).empty();) {
    FynParseFieldList(database.settings(), database.languageSystem(), name, {&fields.emplace_back(), 1});
  }
  return fields;
}

}  // namespace

std::int32_t FynSortHitsByFields(const std::vector<FynClientDatabase*>& databases, std::string_view names,
                                 std::span<const int> orders) {
  const auto fail = [](VykMsg* cause) {
    if (cause->errorCode() != VYK_INTERRUPT) VykReportWarning(cause);
    return -1;
  };
  // A database may lack a field that others have: it counts as one that no document has.
  std::vector<std::vector<std::int32_t>> fields;
  for (FynClientDatabase* database : databases) {
    fields.push_back(fieldsIn(names, *database));
    if (fields.back().size() <= orders.size()) continue;
    database->handler().warning(FynSystemString(tooManyOrdersLine).view(), orders.size());
    fields.back().resize(orders.size());
  }
  const auto isField = [](std::int32_t field) { return field > 0; };
  if (std::ranges::none_of(fields, [&](const auto& those) { return std::ranges::any_of(those, isField); })) {
    databases.front()->handler().warning("%s", FynSystemString(noFieldLine));
    return -1;
  }

  Sorter sorter(orders);
  if (VykMsg* cause = sorter.create()) return fail(cause);
  for (std::size_t i = 0; i < databases.size(); ++i) {
    FynClientDatabase& database = *databases[i];
    // What this user may not see doesn't show in an order either.
    const auto isHidden = [&](std::int32_t field) {
      return isField(field) &&
             !database.settings().isAllowed(static_cast<std::size_t>(field), FynSchema_Db::displayRight);
    };
    std::ranges::replace_if(fields[i], isHidden, 0);
    if (VykMsg* cause = sorter.add(database, static_cast<std::uint32_t>(i), fields[i])) return fail(cause);
  }
  if (sorter.withValue() == 0) return 0;

  if (!sorter.sort(databases.front()->client().interrupt().callback())) {
    databases.front()->handler().internal(4314);
    return -1;
  }
  std::vector<std::vector<std::uint32_t>> ranks(databases.size());
  for (std::size_t rank = 0; rank < sorter.count(); ++rank) {
    Sorter::Place place;
    if (VykMsg* cause = sorter.next(place)) return fail(cause);
    // The best has the highest score, but scores end at 65535.
    const auto score = static_cast<std::uint16_t>(std::min<std::size_t>(sorter.count() - rank, 65535));
    const FynHit hit = {place.document, 1, score};
    std::vector<std::uint32_t>& taken = ranks[place.database];
    if (!qoDynArrayPut(*databases[place.database]->hits()->hits(), &hit,
                       static_cast<std::int32_t>(taken.size()))) {
      return -1;
    }
    taken.push_back(static_cast<std::uint32_t>(rank));
  }
  for (std::size_t i = 0; i < databases.size(); ++i) databases[i]->hits()->setRanks(std::move(ranks[i]));
  return sorter.withValue();
}
