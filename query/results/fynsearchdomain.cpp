#include "query/results/fynsearchdomain.h"

#include <utility>

#include "query/results/fynhitlist.h"

bool FynSearchDomain::filter(FynDynArrayPointer& hits) const {
  if (ranges_.empty() || !hits) return true;
  FynDynArrayWriter inside(sizeof(FynHit), std::max(1, qoDynArrayCount(*hits)), hits->blockElements);
  FynDynArrayReader reader(*hits);
  for (std::int32_t left = qoDynArrayCount(*hits); left > 0; --left) {
    const auto* hit = static_cast<const FynHit*>(reader.next());
    if (!hit) return false;
    if (contains(static_cast<std::int32_t>(hit->document)) && !inside.append(hit)) return false;
  }
  hits = inside.detach();
  return static_cast<bool>(hits);
}
