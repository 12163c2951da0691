#include "language/framework/fyncomponentmanager.h"

#include "language/framework/fynlanguagesystemframe.h"
#include "resources/lss.h"

const FynComponentDescriptor* FynComponentManager::find(const FynProtocolInfo& wanted) const {
  for (const FynComponentDescriptor& descriptor : descriptors_) {
    if (descriptor.info.matches(wanted)) return &descriptor;
  }
  return nullptr;
}

VykMsg* FynComponentManager::makeAny(const FynProtocolInfo& wanted,
                                     VykPointer<FynLangSysRTTI>& component) const {
  const FynComponentDescriptor* descriptor = find(wanted);
  if (!descriptor) return VykError(OLI_PROTOCOL_2_NOTFOUND, wanted.protocol, wanted.subProtocol);
  component = descriptor->makeInstance();
  return component ? nullptr : cannotMake(wanted);
}

VykMsg* FynComponentManager::cannotMake(const FynProtocolInfo& wanted) {
  return VykError(LSS_NO_MAKEINSTANCE, wanted.name, wanted.protocol, wanted.subProtocol);
}

FynComponentManager& FynGetComponentManager() {
  static FynComponentManager manager = [] {
    FynComponentManager made;
    made.add(FynDescribe<FynLanguageSystemFrame>());
    return made;
  }();
  return manager;
}
