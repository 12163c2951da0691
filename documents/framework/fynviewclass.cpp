#include "documents/framework/fynviewclass.h"

#include <algorithm>
#include <memory>
#include <string_view>
#include <vector>

#include "documents/framework/fynrecordclass.h"
#include "platform/fynerrorhandler.h"

namespace {

using Policies = std::vector<std::string_view>;
using Chain = std::vector<FynViewClass*>;

// Takes the text up to the delimiter, which goes too.
std::string_view takePart(std::string_view& text, char delimiter) {
  const std::size_t end = std::min(text.find(delimiter), text.size());
  const std::string_view part = text.substr(0, end);
  text.remove_prefix(std::min(end + 1, text.size()));
  return part;
}

Policies split(std::string_view policies) {
  Policies parts;
  while (!policies.empty()) parts.push_back(takePart(policies, '/'));
  return parts;
}

bool contains(const Policies& policies, std::string_view policy) {
  return std::find(policies.begin(), policies.end(), policy) != policies.end();
}

bool containsAll(const Policies& policies, const Policies& wanted) {
  return std::all_of(wanted.begin(), wanted.end(),
                     [&](std::string_view policy) { return contains(policies, policy); });
}

// A protocol under some policies: what a caller asks for, or what a chain of views has come to.
struct Offer {
  Offer(std::string_view offeredProtocol, std::string_view path)
      : protocol(offeredProtocol), policies(split(path)) {}

  // The first policy is the reader's; the others are added in any order.
  bool matches(const Offer& request) const {
    return protocol == request.protocol && policies.size() == request.policies.size() &&
           (policies.empty() || policies.front() == request.policies.front()) &&
           containsAll(request.policies, policies);
  }

  std::string_view protocol;
  Policies policies;
};

Offer offerOf(std::string_view pair) {
  const std::string_view protocol = takePart(pair, '/');
  return {protocol, pair};
}

// Goes every way in which no class stands twice and each adds only what is asked for. Of the shortest ones
// the last holds.
class PathSearch {
 public:
  explicit PathSearch(const Offer& request) : request_(request) {}

  bool findFrom(std::string_view pairs) {
    while (!pairs.empty()) goOn(offerOf(takePart(pairs, '\n')));
    return found_;
  }
  const Chain& best() const { return best_; }

 private:
  void goOn(const Offer& current) {
    if (current.matches(request_)) {
      if (!found_ || chain_.size() <= best_.size()) best_ = chain_;
      found_ = true;
      return;
    }
    for (FynViewClass* each = FynViewClass::FirstViewClass(); each; each = each->nextViewClass()) {
      if (each->getProtocolOn() != current.protocol ||
          std::find(chain_.begin(), chain_.end(), each) != chain_.end()) {
        continue;
      }
      Offer next = offerOf(each->getProtocolPolicyPairs());
      if (!containsAll(request_.policies, next.policies)) continue;
      Policies reached = current.policies;
      for (const std::string_view policy : next.policies) {
        if (!contains(reached, policy)) reached.push_back(policy);
      }
      next.policies = std::move(reached);
      chain_.push_back(each);
      goOn(next);
      chain_.pop_back();
    }
  }

  const Offer& request_;
  Chain chain_, best_;
  bool found_ = false;
};

// A way that was found: from what an object offers to what was asked of it.
struct KnownPath {
  std::string pairs, protocol, policies;
  Chain chain;
};
using KnownPaths = std::vector<KnownPath>;

KnownPaths* knownPaths() {
  return static_cast<KnownPaths*>(qoResourceLookup(fynViewPathsSlot));
}

const KnownPath* findKnown(std::string_view pairs, std::string_view protocol, std::string_view policies) {
  const KnownPaths* paths = knownPaths();
  if (!paths) return nullptr;
  const auto found = std::find_if(paths->begin(), paths->end(), [&](const KnownPath& path) {
    return path.pairs == pairs && path.protocol == protocol && path.policies == policies;
  });
  return found == paths->end() ? nullptr : &*found;
}

void remember(KnownPath path) {
  if (!knownPaths()) qoResourceRegister(fynViewPathsSlot, new KnownPaths);
  knownPaths()->push_back(std::move(path));
}

FynView buildStack(FynErrorHandler* handler, const Chain& chain, const FynView& lower) {
  FynView top = lower;
  for (FynViewClass* each : chain) {
    std::string_view pair = each->getProtocolPolicyPairs();
    const std::string protocol(takePart(pair, '/')), policy(pair);
    top = each->createViewOn(protocol.c_str(), policy.c_str(), top);
    if (top) continue;
    handler->internal(4160, protocol, policy);
    break;
  }
  return top;
}

}  // namespace

FynView FynViewClass::CreateViewOn(FynErrorHandler* handler, const char* protocol, const char* policies,
                                   const FynView& lower) {
  if (FynView offered = lower->createView(protocol, policies)) return offered;

  const char* pairs = lower->getProtocolPolicyPairs();
  if (const KnownPath* path = findKnown(pairs, protocol, policies)) {
    FynView top = buildStack(handler, path->chain, lower);
    if (!top) handler->internal(4151);
    return top;
  }

  const Offer request(protocol, policies);
  PathSearch search(request);
  FynView top;
  if (search.findFrom(pairs)) {
    remember({pairs, protocol, policies, search.best()});
    top = buildStack(handler, search.best(), lower);
  }
  if (!top) handler->internal(4152);
  return top;
}

FynView FynViewClass::CreateViewStack(FynErrorHandler* handler, const char* protocol, const char* policies,
                                      const FynRecordKeys& keys, FynDatabaseInfo* database,
                                      std::int32_t docid) {
  const FynView reader = FynRecordClass::MakeInstance(keys, database, docid, nullptr);
  if (!reader) {
    handler->internal(4148);
    return {};
  }
  FynView top = CreateViewOn(handler, protocol, policies, reader);
  if (!top) handler->internal(4149);
  return top;
}

void FynViewClass::Startup(FynDatabaseInfo* database) {
  for (FynViewClass* each = FirstViewClass(); each; each = each->nextViewClass()) each->startup(database);
}

void FynViewClass::Shutdown(FynDatabaseInfo* database) {
  for (FynViewClass* each = FirstViewClass(); each; each = each->nextViewClass()) each->shutdown(database);
}

void FynViewClass::Destruct() {
  destruct(slot);
  delete knownPaths();
  qoResourceUnregister(fynViewPathsSlot);
}
