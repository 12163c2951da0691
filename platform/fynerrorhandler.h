// How the engine speaks to the application: FynErrorHandler for objects, which have a client, and sMessage for plain
// functions, which have none.
//
// A message is a format with its arguments, or the number of an internal message, whose text stands in err_msgs.fyn.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "platform/export.h"
#include "platform/fynformat.h"

// Takes a text; gives nothing back.
using FynMessageCallback = void (*)(char*);

enum FynMessageType {
  fynInformation = 1,
  fynWarning = 2,
  fynSevere = 3,
  fynInternalText = 5,
  fynInternal = 6,  // by number
  fynTrace = 7,
};

FYN_EXPORT void FynSendMessage(int type, std::string_view format, std::span<const FynFormatArgument> arguments);
FYN_EXPORT void FynSendNumberedMessage(int type, std::int32_t number, std::span<const FynFormatArgument> arguments);

// sMessage(fynInformation, "%s has %ld words\n", name, count);
template <typename... Arguments>
void sMessage(FynMessageType type, std::string_view format, const Arguments&... arguments) {
  const FynFormatArgument list[] = {FynFormatArgument(0), FynFormatArgument(arguments)...};
  FynSendMessage(type, format, std::span<const FynFormatArgument>(list).subspan(1));
}

// sMessage(fynInternal, 4103, source);
template <typename... Arguments>
void sMessage(FynMessageType type, std::int32_t number, const Arguments&... arguments) {
  const FynFormatArgument list[] = {FynFormatArgument(0), FynFormatArgument(arguments)...};
  FynSendNumberedMessage(type, number, std::span<const FynFormatArgument>(list).subspan(1));
}

class FYN_EXPORT FynErrorHandler {
 public:
  FynErrorHandler(FynMessageCallback information, FynMessageCallback warning, FynMessageCallback internal)
      : information_(information), warning_(warning), internal_(internal) {}

  template <typename... Arguments>
  void internal(std::int32_t number, const Arguments&... arguments) {
    sMessage(fynInternal, number, arguments...);
  }
  template <typename... Arguments>
  void warning(std::string_view format, const Arguments&... arguments) {
    sMessage(fynWarning, format, arguments...);
  }

 private:
  FynMessageCallback information_, warning_, internal_;
};
