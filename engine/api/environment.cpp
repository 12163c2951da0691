// Clients: from sInit to sQuit.
#include <cstdio>
#include <memory>

#include "engine/api/boundary.h"
#include "platform/fynallocator.h"
#include "platform/fynhost.h"
#include "platform/qopath.h"

namespace {

constexpr unsigned interfaceMask = 0xffff0000;  // of the version; the rest may differ

FynMessageCallbacks callbacksOf(const sINITtag& client) {
  return {client.infoCallback, client.warningCallback, client.internalCallback};
}

}  // namespace

sEnvironment* sInit(const char* libraryDirectory, const char* listFile, const char* temporaryDirectory,
                    sINITtag* client) {
  if (!client) return nullptr;
  // Just the upper 16 bits have to agree: a client with 0x00051234 is compared as 0x00050000.
  if ((client->version & interfaceMask) != FYN24B_VERSION) {
    char text[] = "Versions don't match, FYN library out of date.\n";
    // There is no environment yet and so no handler; the text goes straight to the client.
    if (client->internalCallback) client->internalCallback(text);
    return nullptr;
  }
  // qoAllocStart comes last in the condition, so that a missing directory returns before there is
  // anything to stop. From here on each way out without an environment has to call qoAllocStop.
  if (!libraryDirectory || !temporaryDirectory || !qoAllocStart()) return nullptr;
  // The process may leave its working directory.
  const auto absolute = [](const char* path) {
    // A null or empty path becomes an empty string. It isn't made absolute, which could turn it
    // into the working directory.
    return path && *path != '\0' ? qoAbsolutePath(path) : VykString();
  };
  std::unique_ptr<FynEnvironment> environment = FynCall(std::unique_ptr<FynEnvironment>(), [&] {
    return FynEnvironment::create({.callbacks = callbacksOf(*client),
                                   .interrupt = client->interruptCallback,
                                   .libraryDirectory = absolute(libraryDirectory),
                                   .temporaryDirectory = absolute(temporaryDirectory),
                                   .listFile = absolute(listFile)});
  });
  if (!environment) {
    qoAllocStop(false);
    return nullptr;
  }
  client->errorHandler = &environment->handler();
  client->defSearchOp = environment->settings().defSearchOp();
  client->queryStemming = environment->settings().isQueryStemming();
  client->numDatabases = static_cast<int>(environment->databases().size());
  // The application owns the environment from here on, until sQuit deletes it.
  return environment.release();
}

int sQuit(sEnvironment* handle) {
  return FynWithEnvironment(handle, 0, [](FynEnvironment& environment) {
    if (!environment.mayEnd()) return 0;
    // Asked while the environment still lives. The allocator is stopped after the delete, as the
    // environment goes back to it first.
    const bool releases = FynSystemYes(releasesMemoryLine);
    delete &environment;
    qoAllocStop(releases);
    return 1;
  });
}

int sModEnv(sEnvironment* handle, const sINITtag* client) {
  return FynWithEnvironment(handle, 0, [client](FynEnvironment& environment) {
    if (!client) return 0;
    const int operation = client->defSearchOp, stemming = client->queryStemming;
    const bool isStemmingValid = stemming == 0 || stemming == 1;
    // Both values are checked before anything is set, so a wrong one leaves the callbacks as they
    // were too. If both are wrong, the message is the one about stemming.
    if (operation < 0 || operation > 4 || !isStemmingValid) {
      environment.handler().internal(isStemmingValid ? 1332 : 1333);
      return 0;
    }
    environment.setCallbacks(callbacksOf(*client), client->interruptCallback);
    return int{environment.setSearching(operation, stemming)};
  });
}

int sReinitEnv(sEnvironment* handle) {
  return FynWithEnvironment(handle, 0, [](FynEnvironment& environment) {
    if (!environment.isFree()) return 0;
    if (environment.reinit()) return 1;
    environment.handler().internal(4522);
    return 0;
  });
}

int sGetVersion(sEnvironment*, char* version) {
  // The buffer of the caller has to hold this many bytes, and the text fills it exactly: 28
  // characters up to the date, 11 for the date, a blank, 8 for the time and the zero byte.
  constexpr int size = 49;
  if (version) std::snprintf(version, size, "FYN(tm)  5.1.24.0.277.309.3 %s %s", __DATE__, __TIME__);
  return version != nullptr;
}
