// FynRoot: the base of the storage classes. A constructor that fails leaves its message in ctError; whoever
// makes such an object tests it at once and deletes the object when it is not null.
#pragma once

#include <cstddef>

#include "platform/export.h"
#include "platform/fynallocator.h"
#include "platform/vykerror.h"

class FYN_EXPORT FynRoot {
 public:
  static void* operator new(std::size_t size) { return qoNew(size); }
  static void operator delete(void* object) noexcept { qoFree(object); }

  VykMsg* ctError() const { return ctError_; }

 protected:
  FynRoot() = default;
  FynRoot(const FynRoot&) = default;
  FynRoot& operator=(const FynRoot&) = default;
  virtual ~FynRoot() = default;

  void ctError(VykMsg* message) { ctError_ = message; }

 private:
  VykMsg* ctError_ = nullptr;
};
