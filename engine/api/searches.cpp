// Searches and their hits.
#include "engine/api/boundary.h"
#include "platform/fynhost.h"

namespace {

constexpr int memberFailedLine = 75;

}  // namespace

int sSearchDB(sDatabase* handle, const char* query, int ranked) {
  if (!query) return -1;
  return FynCall(-1, [&] {
    const FynMembers members(handle);
    int sum = -1;
    for (FynClientDatabase* member : members) {
      const int found = member->search(query, ranked != 0);
      if (found >= 0) {
        sum = std::max(sum, 0) + found;
      } else if (members.isEnvironment()) {
        member->handler().warning(FynSystemString(memberFailedLine).view(), member->name());
      }
    }
    return sum;
  });
}

sDatabase* sGetHitDocidDB(sDatabase* handle, unsigned* docid) {
  return FynCall<sDatabase*>(nullptr, [&]() -> sDatabase* {
    const FynMembers members(handle);
    if (!docid) return nullptr;
    FynClientDatabase* best = nullptr;
    FynHit bestHit{};
    for (FynClientDatabase* member : members) {
      FynHitList* hits = member->hits();
      FynHit hit;
      if (!hits || !hits->hit(hits->cursor, hit)) continue;
      if (best && hit.score <= bestHit.score) continue;
      best = member;
      bestHit = hit;
    }
    if (!best) return nullptr;
    ++best->hits()->cursor;
    *docid = bestHit.document;
    return best;
  });
}
