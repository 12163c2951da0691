/*
 * Hands a description of each language component to the component manager. The language system
 * goes first, followed by stemmers, the decompounder, the concept generator for 8 bit text,
 * collators and stop word lists, all in a single initializer.
 */
#include "language/components/fyncomponents.h"

#include "language/components/fyncnsstemmer.h"
#include "language/components/fyncoggenstd8bit.h"
#include "language/components/fyncollatorstd8bit.h"
#include "language/components/fyncollatorweighted8bit.h"
#include "language/components/fyngermandecompounder.h"
#include "language/components/fyngermanstemmer.h"
#include "language/components/fynitalianstemmer.h"
#include "language/components/fynoldlanguagesystem.h"
#include "language/components/fynstemporter.h"
#include "language/components/fynstopwordstd8bit.h"
#include "language/framework/fyncomponentmanager.h"

void FynRegisterComponents() {
  // A static local is initialized once, also when several threads call at the same time, so no
  // component is added twice.
  static const bool once = [] {
    FynComponentManager& manager = FynGetComponentManager();
    manager.add(FynDescribe<FynLanguageSystem_Old>());
    manager.add(FynDescribe<FynStemPorter>());
    manager.add(FynDescribe<FynGermanStemmer>());
    manager.add(FynDescribe<FynStemItalian>());
    manager.add(FynDescribe<FynStemCircleNoetics>());
    manager.add(FynDescribe<FynGermanDecompounder>());
    manager.add(FynDescribe<FynCogGenStd8Bit>());
    manager.add(FynDescribe<FynCollatorStd8Bit>());
    manager.add(FynDescribe<FynCollatorWeighted8Bit>());
    manager.add(FynDescribe<FynStopWordStd8Bit>());
    manager.add(FynDescribe<FynStopWordMultiByte>());
    return true;
  }();
  // The value exists only to run the initializer; the cast keeps compilers from warning about an
  // unused variable.
  static_cast<void>(once);
}
