// Searches, their hits, and the documents that they are limited to.
#include <algorithm>
#include <deque>
#include <vector>

#include "engine/api/boundary.h"
#include "engine/fynfieldorder.h"
#include "platform/fynhost.h"
#include "platform/qostring.h"

namespace {

// The current hits of one or of several databases. Ranked ones of several are merged by their scores; others
// come database by database.
class CurrentHits {
 public:
  // The member pointers are copied out of the FynMembers temporary, which is gone once the
  // constructor ends.
  explicit CurrentHits(sDatabase* handle) : CurrentHits(FynMembers(handle)) {}
  explicit CurrentHits(const FynMembers& members) : isEnvironment_(members.isEnvironment()) {
    for (FynClientDatabase* member : members) {
      // Databases without hits are left out here, so that the other methods may use hits() without
      // asking for null.
      if (member->hits() && member->hits()->size() > 0) members_.push_back(member);
    }
  }

  bool isEnvironment() const { return isEnvironment_; }

  std::int32_t size() const {
    return sum([](FynHitList& hits) { return hits.size(); });
  }
  // The cursors together are the place in the merged list: with cursors at 3 and 2, five hits have
  // been given out.
  std::int32_t tell() const {
    return sum([](FynHitList& hits) { return hits.cursor; });
  }

  // The database of the next hit; null at the end.
  FynClientDatabase* next(FynHit& hit) const {
    FynClientDatabase* best = nullptr;
    for (FynClientDatabase* member : members_) {
      // The first database with an unread hit becomes the best one. From then on isBefore alone
      // decides, so it must answer no for a list that is at its end.
      const bool isBetter =
          best ? member->hits()->isBefore(*best->hits()) : member->hits()->cursor < member->hits()->size();
      if (isBetter) best = member;
    }
    if (!best || !best->hits()->hit(best->hits()->cursor, hit)) return nullptr;
    ++best->hits()->cursor;
    return best;
  }

  const std::vector<FynClientDatabase*>& members() const { return members_; }

  void moveTo(std::int32_t position) const {
    // A single list has no merging to repeat, so its cursor can jump.
    if (members_.size() == 1) {
      members_[0]->hits()->cursor = position;
      return;
    }
    // Which list gave which hit isn't recorded, so going back means merging again from the start.
    // From cursors 3 and 2 to position 4, both become 0 and next() runs four times.
    if (position < tell()) {
      for (FynClientDatabase* member : members_) member->hits()->cursor = 0;
    }
    FynHit hit;
    while (tell() < position && next(hit)) continue;
  }

 private:
  template <typename Function>
  std::int32_t sum(Function function) const {
    std::int32_t total = 0;
    for (FynClientDatabase* member : members_) total += function(*member->hits());
    return total;
  }

  std::vector<FynClientDatabase*> members_;
  bool isEnvironment_ = false;
};

}  // namespace

int sSearchDB(sDatabase* handle, const char* query, int ranked) {
  if (!query) return -1;
  return FynCall(-1, [&] {
    const FynMembers members(handle);
    // Stays -1 until one database answers: results of -1, 3 and 0 give 3, and failures alone give
    // -1.
    int sum = -1;
    for (FynClientDatabase* member : members) {
      const int found = member->search(query, ranked != 0);
      if (found >= 0) {
        sum = std::max(sum, 0) + found;
      } else if (members.isEnvironment()) {
        member->forgetHits();  // they are another query's
        member->handler().warning(FynSystemString(memberFailedLine).view(), member->name());
      }
    }
    return sum;
  });
}

int sGetNumHitsDB(sDatabase* handle) {
  return FynCall(0, [handle] { return CurrentHits(handle).size(); });
}

int sTellHitDB(sDatabase* handle) {
  return FynCall(-1, [handle] {
    const CurrentHits hits(handle);
    // With all of 5 hits read, a single database answers -1 and an environment 5.
    return hits.tell() < hits.size() || hits.isEnvironment() ? hits.tell() : -1;
  });
}

int sSeekToHitNumDB(sDatabase* handle, int whence, int offset) {
  return FynCall(0, [&] {
    const CurrentHits hits(handle);
    std::int32_t position = hits.tell();
    // Without hits there is nothing to seek in, and the result is 0.
    const int result = hits.size() > 0 ? qoListSeek(hits.size(), position, whence, offset) : 0;
    if (result < 0) sMessage(fynInternal, 1155);
    // Of all databases together the next hit stays the next one when there is none at that place.
    if (result > 0 || (result == 0 && !hits.isEnvironment())) hits.moveTo(position);
    return std::max(result, 0);
  });
}

sDatabase* sGetHitDocidDB(sDatabase* handle, unsigned* docid) {
  return FynCall<sDatabase*>(nullptr, [&]() -> sDatabase* {
    FynHit hit{};
    // The cursor moves on with each hit, so that repeated calls walk through the list. A null
    // docid leaves it where it is.
    FynClientDatabase* database = docid ? CurrentHits(handle).next(hit) : nullptr;
    if (database) *docid = hit.document;
    return database;
  });
}

int sBarDB(sDatabase* handle, int* scores, int count) {
  return FynCall(0, [&] {
    const CurrentHits hits(handle);
    const std::int32_t position = hits.tell();
    FynHit hit{};
    int written = 0;
    // Scores are read from the first hit on, wherever the caller stands; the old position is put
    // back below.
    hits.moveTo(0);
    for (; scores && written < count && hits.next(hit); ++written) scores[written] = hit.score;
    // An environment's scores end with a 0 if there is room, and it counts: 3 hits and room for 5
    // return 4.
    if (scores && written < count && hits.isEnvironment()) scores[written++] = 0;
    hits.moveTo(position);
    return written;
  });
}

int sSwapHitsDB(sDatabase* handle, int one, int other) {
  return FynCall(0, [&] {
    if (dynamic_cast<FynEnvironment*>(handle)) {
      sMessage(fynInternal, 1810);
      return 0;
    }
    FynClientDatabase* database = FynFindOpenDatabase(handle);
    if (!database) return 0;
    // Callers count hits from 1 and the list from 0, so 1 and 3 swap entries 0 and 2. Numbers
    // below 1 are refused.
    if (one > 0 && other > 0 && database->hits() && database->hits()->swap(one - 1, other - 1)) return 1;
    database->handler().internal(1948);
    return 0;
  });
}

int sSortHitsByFieldsDB(sDatabase* handle, const char* fields, const int* orders, int count) {
  return FynCall(-1, [&] {
    const FynMembers members(handle);
    if (!fields || !orders || count < 1 || count > static_cast<int>(fynMostSortFields)) return -1;
    // The readings last until the sorting is done. A deque leaves its elements in place as it
    // grows.
    std::deque<FynReading> readings;
    for (FynClientDatabase* member : members) {
      if (!readings.emplace_back(*member)) return -1;
    }
    const CurrentHits hits(members);
    // Nothing to sort is a warning and 0, unlike the -1 for bad arguments.
    if (hits.size() == 0) {
      sMessage(fynWarning, "%s", FynSystemString(nothingToSortLine));
      return 0;
    }
    return FynSortHitsByFields(hits.members(), fields, {orders, static_cast<std::size_t>(count)});
  });
}

int sSetDomainNullDB(sDatabase* handle) {
  // The comma makes the lambda return 1 after the call, as in the three functions below.
  return FynWithDatabase(handle, 0,
                         [](FynClientDatabase& database) { return database.session.domain.setToNone(), 1; });
}

int sSetDomainAllDB(sDatabase* handle) {
  return FynWithDatabase(handle, 0,
                         [](FynClientDatabase& database) { return database.session.domain.setToAll(), 1; });
}

int sSaveDomainDB(sDatabase* handle) {
  return FynWithDatabase(handle, 0,
                         [](FynClientDatabase& database) { return database.session.domain.save(), 1; });
}

int sRestoreDomainDB(sDatabase* handle) {
  return FynWithDatabase(handle, 0,
                         [](FynClientDatabase& database) { return database.session.domain.restore(), 1; });
}
