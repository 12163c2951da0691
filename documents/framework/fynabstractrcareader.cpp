/*
 * Lets a reader answer for itself: `createView` compares protocol and policy with what is offered
 * and gives back the same object, not a new one, and `asProtocol` then finds the interface to call
 * it by.
 */
#include "documents/framework/fynabstractrcareader.h"

#include <string_view>

FynView FynAbstractRCAReader::createView(const char* protocol, const char* policy) {
  const struct {
    std::string_view protocol, policy;
  } offers[] = {{FynRecordMixin::PROTOCOL, recordPolicy_},
                {FynVykRecordMixin::PROTOCOL, "FYN_ASCII_POL"},
                {FynBlobMixin::PROTOCOL, "FYN_RAWDATA_POL"}};
  for (const auto& offer : offers) {
    if (offer.protocol != protocol || offer.policy != policy) continue;
    // The FynView takes over a link and drops it at its end; without this one the reader would be
    // deleted under its first holder.
    link();
    return FynView(this);
  }
  return {};
}

const char* FynAbstractRCAReader::getProtocolPolicyPairs() const {
  return "FYN_RECORD_PROTOCOL/FYN_ASCII_POL\n"
         "FYN_VYK_RECORD_PROTOCOL/FYN_ASCII_POL\n"
         "FYN_BLOB_PROTOCOL/FYN_RAWDATA_POL";
}

void* FynAbstractRCAReader::asProtocol(const char* protocol) {
  const std::string_view name(protocol);
  // Each base may lie at another address, and `as()` casts straight back from the void pointer, so
  // the cast must name the exact interface.
  if (name == FynRecordMixin::PROTOCOL) return static_cast<FynRecordMixin*>(this);
  if (name == FynVykRecordMixin::PROTOCOL) return static_cast<FynVykRecordMixin*>(this);
  if (name == FynBlobMixin::PROTOCOL) return static_cast<FynBlobMixin*>(this);
  return nullptr;
}
