// FynErrorProcessor: hands reported messages to the callbacks of the first client.
//
// Trouble goes to the internal callback, information to the information callback and warnings to the warning
// callback, each with its causes. Questions, and messages for which there is no callback, pass on.
#pragma once

#include "platform/fynerrorhandler.h"
#include "platform/vykerrorprocessor.h"

class FYN_EXPORT FynErrorProcessor : public VykErrorProcessor {
 public:
  FynErrorProcessor(const FynMessageCallbacks& callbacks, const VykString& libraryDirectory);
  VykMsg* process(VykMsg* message) override;
  // Must be called when the client whose callbacks these are quits before the others.
  void callbacks(const FynMessageCallbacks& callbacks) { callbacks_ = callbacks; }

 private:
  FynMessageCallbacks callbacks_;
};
