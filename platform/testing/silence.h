// For tests: nobody hears what is reported while the object lives.
#pragma once

#include "platform/vykerrorcontext.h"
#include "platform/vykerrorprocessor.h"

class Silence : public VykErrorProcessor {
 public:
  Silence() : VykErrorProcessor(VykGetErrorContext()) {}
  VykMsg* process(VykMsg*) override { return nullptr; }
};
