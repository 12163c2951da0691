#include "platform/fynhost.h"

namespace {

const FynHost withoutEngine;
const FynHost* installed = &withoutEngine;

}  // namespace

const FynHost& FynHost::current() {
  return *installed;
}

void FynHost::install(const FynHost* host) {
  installed = host ? host : &withoutEngine;
}
