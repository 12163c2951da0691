// FynLanguageSystemPageMgrIO: keeps a database's language system in its main storage file, so that a database
// is always read with the words it was written with.
//
// The key "FynLanguageSystemPageMgrIOv1.0", without a zero byte, holds 9 bytes: the id of the page that the
// stored language system begins.
#pragma once

#include "language/framework/fynlanguagesystem.h"
#include "storage/fynpagemanager.h"

class FynLanguageSystemPageMgrIO {
 public:
  // Restored components find their files on the path. The page manager is the database's.
  FynLanguageSystemPageMgrIO(FynPageManager& pageManager, const VykSearchPath& path,
                             VykPointer<FynLanguageSystem> languageSystem = {})
      : pageManager_(pageManager), path_(path), languageSystem_(languageSystem) {}

  const VykPointer<FynLanguageSystem>& languageSystem() const { return languageSystem_; }

  // After a failure there is no language system.
  VykMsg* restore();
  // Inside a write transaction: stores the system on a new page and frees the one that the key named.
  VykMsg* commit();

 private:
  FynPageManager& pageManager_;
  VykSearchPath path_;
  VykPointer<FynLanguageSystem> languageSystem_;
};
