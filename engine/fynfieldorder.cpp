#include "engine/fynfieldorder.h"

#include <algorithm>
#include <string>

#include "platform/fynhost.h"
#include "schema/fynfieldnames.h"

namespace {

constexpr std::size_t longestKey = 220;  // of one field

struct Entry {
  std::size_t database;
  FynHit hit;
  std::size_t
      key;  // where its keys begin, each behind its length; 0 and no more for a field that is not there
};

// The keys of all hits lie in one text: they are short, and there may be millions.
class Sorter {
 public:
  explicit Sorter(std::span<const int> orders) : orders_(orders) {}

  VykMsg* add(FynClientDatabase& database, std::size_t number, std::span<const std::int32_t> fields) {
    FynInterrupt interrupt = database.client().interrupt();
    FynDynArrayReader hits(*database.hits()->hits());
    while (const auto* hit = static_cast<const FynHit*>(hits.next())) {
      if (interrupt.isAsked()) return VykError(VYK_INTERRUPT);
      entries_.push_back({number, *hit, keys_.size()});
      if (VykMsg* cause = addKeys(database, static_cast<std::int32_t>(hit->document), fields)) return cause;
    }
    return nullptr;
  }

  std::int32_t withValue() const { return withValue_; }

  const std::vector<Entry>& sort() {
    std::ranges::stable_sort(entries_, [this](const Entry& a, const Entry& b) { return isBefore(a, b); });
    return entries_;
  }

 private:
  VykMsg* addKeys(FynClientDatabase& database, std::int32_t docid, std::span<const std::int32_t> fields) {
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
      keys_ += static_cast<char>(isThere ? key.size() + 1 : 0);
      keys_ += key;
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
    key.resize(std::min(key.size(), longestKey));
    return nullptr;
  }

  bool isBefore(const Entry& a, const Entry& b) const {
    std::size_t atA = a.key, atB = b.key;
    for (const int order : orders_) {
      const auto lengthA = static_cast<unsigned char>(keys_[atA]),
                 lengthB = static_cast<unsigned char>(keys_[atB]);
      if (lengthA == 0 || lengthB == 0) {
        if (lengthA != lengthB) return lengthB == 0;
      } else {
        const std::string_view keys = keys_;
        const int compared = keys.substr(atA + 1, lengthA - 1U).compare(keys.substr(atB + 1, lengthB - 1U));
        if (compared != 0) return order == 1 ? compared > 0 : compared < 0;
      }
      atA += std::max<std::size_t>(lengthA, 1);
      atB += std::max<std::size_t>(lengthB, 1);
    }
    return false;
  }

  std::span<const int> orders_;
  std::vector<Entry> entries_;
  std::string keys_;
  std::int32_t withValue_ = 0;
};

}  // namespace

std::int32_t FynSortHitsByFields(const std::vector<FynClientDatabase*>& databases, std::string_view names,
                                 std::span<const int> orders) {
  Sorter sorter(orders);
  for (std::size_t i = 0; i < databases.size(); ++i) {
    FynClientDatabase& database = *databases[i];
    std::vector<std::int32_t> fields(FynSchema_Db::mostFields);
    const std::int32_t count = FynParseFieldList(database.settings(), names, fields);
    if (count < 1) {
      database.handler().warning("%s", FynSystemString(noFieldLine));
      return -1;
    }
    if (static_cast<std::size_t>(count) > orders.size()) {
      database.handler().warning(FynSystemString(tooManyOrdersLine).view(), orders.size());
    }
    fields.resize(std::min(static_cast<std::size_t>(count), orders.size()));
    // What this user may not see doesn't show in an order either.
    const auto isHidden = [&](std::int32_t field) {
      return !database.settings().isAllowed(static_cast<std::size_t>(field), FynSchema_Db::displayRight);
    };
    std::ranges::replace_if(fields, isHidden, 0);
    if (VykMsg* cause = sorter.add(database, i, fields)) {
      if (cause->errorCode() != VYK_INTERRUPT) VykReportWarning(cause);
      return -1;
    }
  }
  if (sorter.withValue() == 0) return 0;

  std::vector<std::int32_t> places(databases.size());
  std::uint32_t rank = 0;
  std::vector<std::vector<std::uint32_t>> ranks(databases.size());
  const std::vector<Entry>& sorted = sorter.sort();
  for (const Entry& entry : sorted) {
    // The best has the highest score, but scores end at 65535.
    const std::size_t left = sorted.size() - rank;
    const FynHit hit = {entry.hit.document, 1,
                        static_cast<std::uint16_t>(std::min<std::size_t>(left, 65535))};
    if (!qoDynArrayPut(*databases[entry.database]->hits()->hits(), &hit, places[entry.database]++)) return -1;
    ranks[entry.database].push_back(rank++);
  }
  for (std::size_t i = 0; i < databases.size(); ++i) databases[i]->hits()->setRanks(std::move(ranks[i]));
  return sorter.withValue();
}
