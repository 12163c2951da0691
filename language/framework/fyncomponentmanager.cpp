/*
 * Looks up component descriptors, words the message when no component results, and builds the
 * registry of the process. A lookup takes the first fit, so the order of registration decides
 * between descriptors that answer the same request.
 */
#include "language/framework/fyncomponentmanager.h"

#include "language/framework/fyncanonizer1tomult8.h"
#include "language/framework/fyncanonizerstd8bit.h"
#include "language/framework/fynlanguagesystemframe.h"
#include "language/framework/fynparascanstd8bit.h"
#include "language/framework/fynscanwordcont.h"
#include "language/framework/fynstringopsstd8bit.h"
#include "language/framework/fynwordscanstd8bit.h"
#include "resources/lss.h"

// The result points into the vector, so it holds only until the next add.
const FynComponentDescriptor* FynComponentManager::find(const FynProtocolInfo& wanted) const {
  for (const FynComponentDescriptor& descriptor : descriptors_) {
    if (descriptor.info.matches(wanted)) return &descriptor;
  }
  return nullptr;
}

// A null descriptor means that nothing fitted; otherwise its factory gave nothing, or an object of
// another class.
VykMsg* FynComponentManager::notMade(const FynComponentDescriptor* descriptor,
                                     const FynProtocolInfo& wanted) {
  return descriptor
             ? VykError(LSS_NO_MAKEINSTANCE, descriptor->info.name, wanted.protocol, wanted.subProtocol)
             : VykError(OLI_PROTOCOL_2_NOTFOUND, wanted.protocol, wanted.subProtocol);
}

FynComponentManager& FynGetComponentManager() {
  // Built at the first call, and only once even if several threads arrive together.
  static FynComponentManager manager = [] {
    FynComponentManager made;
    made.add(FynDescribe<FynLanguageSystemFrame>());
    made.add(FynDescribe<FynCanonizer_Std8Bit>());
    made.add(FynDescribe<FynCanonizer1ToMult8>());
    made.add(FynDescribe<FynWordScanStd8Bit>());
    made.add(FynDescribe<FynScanWordCont>());
    made.add(FynDescribe<FynStringOpsStd8Bit>());
    made.add(FynDescribe<FynParaScanStd8Bit>());
    return made;
  }();
  return manager;
}
