// FynComponentManager: the registry from which every language component comes.
//
// Descriptors are asked in the order in which they were registered, and the first that fits makes the
// component. The components of this folder register themselves; those of the folders above are added at
// start-up.
#pragma once

#include <vector>

#include "language/framework/fyncomponent.h"

class FynComponentManager {
 public:
  void add(const FynComponentDescriptor& descriptor) { descriptors_.push_back(descriptor); }
  // The first that fits, or null.
  const FynComponentDescriptor* find(const FynProtocolInfo& wanted) const;

  // Makes the component, of the class that belongs to its protocol.
  template <typename Component>
  VykMsg* make(const FynProtocolInfo& wanted, VykPointer<Component>& component) const {
    const FynComponentDescriptor* descriptor = find(wanted);
    component = {};
    if (descriptor) {
      component = VykPointer<Component>(dynamic_cast<Component*>(descriptor->makeInstance().get()));
    }
    return component ? nullptr : notMade(descriptor, wanted);
  }

 private:
  static VykMsg* notMade(const FynComponentDescriptor* descriptor, const FynProtocolInfo& wanted);

  std::vector<FynComponentDescriptor> descriptors_;
};

// The one of the process.
FynComponentManager& FynGetComponentManager();

// The descriptor of a class that can be made without arguments.
template <typename Component>
FynComponentDescriptor FynDescribe() {
  const VykPointer<Component> sample(new Component);
  return {sample->protocolInfo(), [] { return VykPointer<FynLangSysRTTI>(new Component); }};
}
