/*
 * Sets up what the clients of a process have in common and counts them in and out. join looks for
 * the environment in a resource slot, makes it if there is none, and enters the client; only the
 * first client goes on to start, which loads the defaults file and registers the components. The
 * constructor fills the slot and the destructor empties it, so the next join finds either a living
 * environment or none.
 */
#include "engine/fynsharedenvironment.h"

#include "language/components/fyncomponents.h"
#include "platform/fynallocator.h"
#include "platform/fynresourcedictionary.h"
#include "resources/fyn.h"
#include "schema/fyncharmap.h"

namespace {

constexpr const char* defaultsFile = "defaults.fyn";
constexpr int interfaceVersion = 24, oldestBuild = 309;

// "24.00.309": the version of the interface, 0, and the build of the defaults file. An older build will do.
VykMsg* checkVersion(const FynSchema& schema, const VykString& directory) {
  const VykString version = schema.value(SCHEMA_KEY_SchemaVersion).string();
  int interface = 0, middle = -1, build = 0;
  const bool isWhole = std::sscanf(version.c_str(), "%d.%d.%d", &interface, &middle, &build) == 3;
  // Numbers are compared, not text, so "24.0.309" passes too. "24.00.300" passes with a warning,
  // while "24.00.310", "24.01.309" and "24.00" are refused.
  if (isWhole && interface == interfaceVersion && middle == 0 && build == oldestBuild) return nullptr;
  VykMsg* mismatch = VykError(FYN_SCHEMA_VERSION_MISMATCH, defaultsFile, directory, version, "24.00.309");
  if (!isWhole || interface != interfaceVersion || middle != 0 || build > oldestBuild) return mismatch;
  VykReportWarning(mismatch);
  return nullptr;
}

}  // namespace

VykMsg* FynSharedEnvironment::join(const FynMessageCallbacks& client, const VykString& libraryDirectory,
                                   const VykString& temporaryDirectory,
                                   VykPointer<FynSharedEnvironment>& environment) {
  // The slot has the pointer that the constructor registered, of this very type, so the cast back
  // is right although the class has several bases.
  auto* shared = static_cast<FynSharedEnvironment*>(qoResourceLookup(fynEnvironmentSlot));
  const bool isFirst = !shared;
  if (isFirst) shared = new FynSharedEnvironment(libraryDirectory, temporaryDirectory);
  environment = VykPointer(shared);
  // The client is entered before start, so that messages reported while starting already have
  // somebody to go to.
  shared->clients_.push_back(&client);
  shared->updateCallbacks();
  return isFirst ? shared->start() : nullptr;
}

FynSharedEnvironment::FynSharedEnvironment(const VykString& libraryDirectory,
                                           const VykString& temporaryDirectory)
    : libraryDirectory_(libraryDirectory),
      temporaryDirectory_(temporaryDirectory),
      processor_({}, libraryDirectory) {
  qoResourceRegister(fynEnvironmentSlot, this);
  FynHost::install(this);
}

FynSharedEnvironment::~FynSharedEnvironment() {
  FynHost::install(nullptr);
  qoResourceUnregister(fynEnvironmentSlot);
}

VykMsg* FynSharedEnvironment::start() {
  schema_ = VykPointer(new FynSystemSchema(libraryDirectory_, defaultsFile));
  VykMsg* cause = schema_->load();
  // The version is a value of the schema, so it can be checked only after loading. Pools,
  // character map and components are left alone if either step fails.
  if (!cause) cause = checkVersion(*schema_, libraryDirectory_);
  if (cause) return VykError(cause, FYN_CANNOT_INIT_SCHEMA);
  qoAllocSetPools(FynSystemString(poolSizesLine));
  FynInitCharMap();
  FynRegisterComponents();
  return nullptr;
}

void FynSharedEnvironment::leave(const FynMessageCallbacks& client) {
  // Clients are told apart by address, so this must be the same object that join got. If the first
  // one leaves, the next in line receives the messages; after the last, empty callbacks are set.
  std::erase(clients_, &client);
  updateCallbacks();
}
