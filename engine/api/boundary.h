// The way from a function of the C API into the engine: what fails there becomes a result, and no exception
// leaves.
#pragma once

#include <algorithm>
#include <cstddef>
#include <exception>
#include <string_view>
#include <utility>

#include "engine/api/fyn24b.h"
#include "engine/fynenvironment.h"
#include "resources/fyn.h"

// Cuts a text where the application's array has no room for it; zeros fill the rest, at least one.
inline void FynPut(char* target, std::size_t size, std::string_view text) {
  text = text.substr(0, size - 1);
  std::fill(std::copy(text.begin(), text.end(), target), target + size, '\0');
}
template <std::size_t size>
void FynPut(char (&target)[size], std::string_view text) {
  FynPut(target, size, text);
}

// Runs a part of a call. Only missing memory throws here; then the result is `failure`.
template <typename Result, typename Function>
Result FynTry(Result failure, Function&& function) noexcept {
  try {
    return function();
  } catch (const std::exception&) {
    VykReportWarning(VykError(VYK_MEMORY));
    return failure;
  }
}

// The same for all that the application has called.
template <typename Result, typename Function>
Result FynCall(Result failure, Function&& function) noexcept {
  const FynApiCall call;
  return FynTry(std::move(failure), function);
}

// Runs a function that returns a message, and gives its code.
template <typename Function>
int FynResultOf(Function&& function) noexcept {
  try {
    return VykResultCode(function());
  } catch (const std::exception&) {
    return VYK_MEMORY;
  }
}

// The same for functions that tell the client of a failure.
template <typename Function>
bool FynSucceeds(Function&& function) noexcept {
  return FynTry(false, [&] {
    VykMsg* message = function();
    VykReportWarning(message);
    return !message;
  });
}

// These run a function on what is behind a handle. When it is none of that kind, or a closed database, a
// message says so, and the result is `failure`.
template <typename Result, typename Function>
Result FynWithEnvironment(sEnvironment* handle, Result failure, Function&& function) noexcept {
  return FynCall(failure, [&]() -> Result {
    // It may be a database that was cast.
    auto* environment = dynamic_cast<FynEnvironment*>(reinterpret_cast<sDatabase*>(handle));
    if (!environment) {
      VykReportWarning(VykError(FYN_NO_CLIENT));
      return failure;
    }
    FynApiCall::take(environment->user);
    return function(*environment);
  });
}

// For functions that need no more of a database than readers do.
template <typename Result, typename Function>
Result FynWithWords(sDatabase* handle, Result failure, Function&& function) noexcept {
  return FynCall(failure, [&]() -> Result {
    auto* database = dynamic_cast<FynDatabaseInfo*>(handle);
    if (database && database->hasSettings()) return function(*database);
    VykReportWarning(VykError(FYN_NOT_OPEN, database ? database->name() : VykString()));
    return failure;
  });
}

template <typename Result, typename Function>
Result FynWithDatabase(sDatabase* handle, Result failure, Function&& function,
                       FynNeeds needs = FynNeeds::all) noexcept {
  return FynCall(failure, [&]() -> Result {
    FynClientDatabase* database = FynFindOpenDatabase(handle, needs);
    return database ? function(*database) : failure;
  });
}

// The same in a transaction, for all that reads the files. Where none can start, the result is `failure`.
template <typename Result, typename Function>
Result FynWithReading(sDatabase* handle, Result failure, Function&& function) noexcept {
  return FynWithDatabase(handle, failure, [&](FynClientDatabase& database) -> Result {
    const FynReading reading(database);
    return reading ? function(database) : failure;
  });
}
