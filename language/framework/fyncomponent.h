// Language components: the pieces that a language system is made of.
//
// A component implements one protocol ("Canonizer") in one variant ("Standard8Bit"). It is made by its
// descriptor, which the component manager finds by these names, and then set up once: from its definition
// when a database is created, or from what it stored there when the database is opened.
//
// A stored component begins with its identification, seven strings, and goes on with data of its own. The
// texts of the identification must match at the next open, so they never change, not even in spelling.
#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/fynpackedbuffer.h"
#include "platform/vykerror.h"
#include "platform/vykreference.h"
#include "platform/vyksearchpath.h"
#include "schema/fynschemaelt.h"

struct FynProtocolInfo {
  VykString name, info, vendor, protocol, subProtocol, majorVersion, minorVersion;

  // Whether this answers a request. An empty text on either side fits anything, but the protocol must be the
  // same. Case does not count.
  bool matches(const FynProtocolInfo& wanted) const;

  std::size_t storedSize() const;
  void storeOn(FynPackedBuffer& out) const;
  void restoreFrom(FynPackedBuffer& in);
};

// What a component serves; an empty text where it does not matter to it.
struct FynLocale {
  VykString language, territory, charset;
};

class FynLangSysRTTI : public VykReference {
 public:
  const FynProtocolInfo& protocolInfo() const { return info_; }

  virtual FynLocale locale() const { return {}; }
  virtual std::uint16_t minBytesPerChar() const { return 1; }
  virtual std::uint16_t maxBytesPerChar() const { return 1; }
  // Components work together when their characters have the same width.
  VykMsg* checkCompatible(const FynLangSysRTTI& other) const;

  // `definition` is the component's entry in the definition of its language system: the value is a list that
  // begins with the sub-protocol. Files that it names are looked for on the path.
  virtual VykMsg* createFromDef(const VykSearchPath& path, const FynSchemaElt& definition);

  // The identification and the data behind it. Reading refuses a count or length that goes past the buffer.
  std::size_t storedSize() const { return info_.storedSize() + dataSize(); }
  VykMsg* storeOn(FynPackedBuffer& out) const;
  VykMsg* restoreFrom(const VykSearchPath& path, FynPackedBuffer& in);

  // The full name of a data file.
  static VykMsg* findDataFile(const VykSearchPath& path, const VykString& name, VykString& fileName,
                              std::int64_t leastSize = 1);

 protected:
  // The texts are given by their codes; the version is 1.0. The vendor is the library's own, followed by
  // another where one is given.
  FynLangSysRTTI(std::int32_t protocol, std::int32_t subProtocol, std::int32_t name, std::int32_t info,
                 std::int32_t otherVendor = 0);

  // What stands behind the sub-protocol: the name of a data file, or a list of settings.
  static const FynSchemaElt& parameter(const FynSchemaElt& definition) { return definition.value().at(2); }

  virtual std::size_t dataSize() const { return 0; }
  virtual VykMsg* storeData(FynPackedBuffer& out) const;
  virtual VykMsg* restoreData(const VykSearchPath& path, FynPackedBuffer& in);

 private:
  FynProtocolInfo info_;
};

// Makes components of one class.
struct FynComponentDescriptor {
  FynProtocolInfo info;
  VykPointer<FynLangSysRTTI> (*makeInstance)();
};
