// FynHost: what the lower folders ask of the higher ones.
//
// Texts and numbers of the defaults file, the directories of the running library and the 8-bit case map
// belong to parts of the engine that stand above this one. They put their answers here at start-up. Until
// then the answers below hold, and every part works with them.
#pragma once

#include <cstdint>

#include "platform/export.h"
#include "platform/vykstring.h"
#include "resources/defaults.h"

class FynObject;
struct FynLinkedListCore;

class FynHost {
 public:
  virtual ~FynHost() = default;

  // The directories that the first client gave to the library; empty when there is none.
  virtual VykString libraryDirectory() const { return {}; }
  virtual VykString temporaryDirectory() const { return {}; }
  // Line n of the defaults file, counted from 0; empty when it has no such line.
  virtual VykString systemString(FynSystemLine /*line*/) const { return {}; }
  // The setting whose key is the text of this catalog code, or `missing`.
  virtual std::int32_t systemNumber(std::int32_t /*keyCode*/, std::int32_t missing) const { return missing; }
  // The upper-case form of a byte under the 8-bit case map; the byte itself when it has none.
  virtual unsigned char upperCase(unsigned char byte) const { return byte; }
  // The open databases of the client whose environment this is.
  virtual FynLinkedListCore* openDatabases(const FynObject* /*environment*/) const { return nullptr; }

  static const FynHost& current();
  // The object stays its maker's and must live until it is replaced; null brings the answers above back.
  static void install(const FynHost* host);
};

inline VykString FynSystemString(FynSystemLine line) {
  return FynHost::current().systemString(line);
}
// The same line as a number; `missing` when it is none.
std::int32_t FynSystemNumber(FynSystemLine line, std::int32_t missing = 0);
// Whether it says yes: it begins with a Y, in either case.
bool FynSystemYes(FynSystemLine line);
