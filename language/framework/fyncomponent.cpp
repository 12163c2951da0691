/*
 * Matches, stores and restores the identification of language components and supplies the steps
 * that they share. One table of member pointers drives matching, sizing, writing and reading, so
 * these agree on the order of the seven strings. A component writes its identification and then
 * calls a virtual hook for its own data; reading takes the same path. The hooks here do nothing,
 * which suits a component without data.
 */
#include "language/framework/fyncomponent.h"

#include "platform/qostring.h"
#include "resources/lss.h"
#include "resources/oli.h"

namespace {

// In the order in which they are compared and stored.
constexpr VykString FynProtocolInfo::*fields[] = {
    &FynProtocolInfo::name,         &FynProtocolInfo::info,        &FynProtocolInfo::vendor,
    &FynProtocolInfo::protocol,     &FynProtocolInfo::subProtocol, &FynProtocolInfo::majorVersion,
    &FynProtocolInfo::minorVersion,
};

}  // namespace

bool FynProtocolInfo::matches(const FynProtocolInfo& wanted) const {
  for (const auto field : fields) {
    const VykString &mine = this->*field, &other = wanted.*field;
    // The protocol is exempt from the wildcard rule: a request with an empty protocol fits only a
    // component whose own protocol is empty too.
    const bool anyFits = field != &FynProtocolInfo::protocol && (mine.empty() || other.empty());
    if (!anyFits && mine.compareTo(other, true) != 0) return false;
  }
  return true;
}

std::size_t FynProtocolInfo::storedSize() const {
  std::size_t size = 0;
  for (const auto field : fields) size += qoPackStringSize(this->*field);
  return size;
}

void FynProtocolInfo::storeOn(FynPackedBuffer& out) const {
  for (const auto field : fields) qoPackPutString(out, this->*field);
}

void FynProtocolInfo::restoreFrom(FynPackedBuffer& in) {
  for (const auto field : fields) qoPackGetString(in, this->*field);
}

FynLangSysRTTI::FynLangSysRTTI(std::int32_t protocol, std::int32_t subProtocol, std::int32_t name,
                               std::int32_t info, std::int32_t otherVendor) {
  const auto text = [](std::int32_t code) { return VykResultString(code, true); };
  info_ = {text(name), text(info), text(OLI_VENDOR_NAME), text(protocol), text(subProtocol), "1", "0"};
  if (otherVendor != 0) info_.vendor += "\n\n" + text(otherVendor);
}

VykMsg* FynLangSysRTTI::checkCompatible(const FynLangSysRTTI& other) const {
  // Both limits must agree: 1 to 1 byte and 1 to 2 bytes do not go together, though the lower
  // limit is the same.
  if (other.minBytesPerChar() == minBytesPerChar() && other.maxBytesPerChar() == maxBytesPerChar()) {
    return nullptr;
  }
  return VykError(LSS_CHARSET_SIZE_MISMATCH, info_.name, other.info_.name);
}

VykMsg* FynLangSysRTTI::createFromDef(const VykSearchPath&, const FynSchemaElt&) {
  return nullptr;
}

VykMsg* FynLangSysRTTI::findDataFile(const VykSearchPath& path, const VykString& name, VykString& fileName,
                                     std::int64_t leastSize) {
  if (name.empty()) return VykError(LSS_MISSING_FILENAME);
  fileName = path.resolve(name, leastSize);
  // Definitions may come from a system on which the case of file names does not count.
  if (fileName.empty()) fileName = path.resolve(qoLowerCase(name), leastSize);
  return fileName.empty() ? VykError(LSS_FILENOTFOUND_ONPATH, name, path.path()) : nullptr;
}

VykMsg* FynLangSysRTTI::storeOn(FynPackedBuffer& out) const {
  info_.storeOn(out);
  if (VykMsg* message = storeData(out)) return message;
  // Asked once, after both parts, so a buffer that was too small for either of them is reported
  // here.
  return out.ok() ? nullptr : VykError(LSS_OUTBUFF_FULL);
}

VykMsg* FynLangSysRTTI::restoreFrom(const VykSearchPath& path, FynPackedBuffer& in) {
  info_.restoreFrom(in);
  // If the identification is cut off, restoreData is not called at all. The check after it catches
  // data that ends too early, unless restoreData has given a message of its own.
  if (in.ok()) {
    if (VykMsg* message = restoreData(path, in)) return message;
  }
  return in.ok() ? nullptr : VykError(LSS_INBUFF_EMPTY);
}

VykMsg* FynLangSysRTTI::storeData(FynPackedBuffer&) const {
  return nullptr;
}

VykMsg* FynLangSysRTTI::restoreData(const VykSearchPath&, FynPackedBuffer&) {
  return nullptr;
}
