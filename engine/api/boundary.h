// The way from a function of the C API into the engine: what fails there becomes a code, and no exception
// leaves.
#pragma once

#include <exception>

#include "documents/components/fyndatabaseinfo.h"
#include "platform/vykerrorprocessor.h"

// The database behind the application's handle.
inline FynDatabaseInfo& FynDatabaseOf(sDatabase* handle) {
  return *static_cast<FynDatabaseInfo*>(handle);
}

// Runs a function that returns a message, and gives its code. Containers that run out of memory give
// VYK_MEMORY.
template <typename Function>
int FynResultOf(Function&& function) noexcept {
  try {
    return VykResultCode(function());
  } catch (const std::exception&) {
    return VYK_MEMORY;
  }
}

// The same for functions that tell the client of a failure: 1 for success, else 0.
template <typename Function>
bool FynSucceeds(Function&& function) noexcept {
  VykMsg* message = nullptr;
  try {
    message = function();
  } catch (const std::exception&) {
    message = VykError(VYK_MEMORY);
  }
  VykReportWarning(message);
  return !message;
}
