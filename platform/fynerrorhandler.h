// How the engine speaks to the application: FynErrorHandler for objects, which have a client, and sMessage
// for plain functions, which have none.
//
// A message is a format with its arguments, or the number of an internal message, whose text stands in
// err_msgs.fyn in the library directory. It reaches the application through the callbacks that each client
// gives:
//
//   information          the information callback
//   warning              the warning callback, or the internal one where there is none
//   severe               the internal callback, and then as a warning
//   internal             the internal callback; a number shows as "[ERR 0042] "
//
// sMessage uses the callbacks on which all clients agree. Once two differ in the internal one, its internal
// texts go to a log file in the temporary directory, of which the clients are told when they leave.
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
  fynTrace = 7,     // by number; only while the calls of the API are audited
};

struct FynMessageCallbacks {
  FynMessageCallback information = nullptr;
  FynMessageCallback warning = nullptr;
  FynMessageCallback internal = nullptr;
};

// What the templates below call. Without callbacks those on which all clients agree are taken.
FYN_EXPORT void FynSendMessage(const FynMessageCallbacks* callbacks, int type, std::string_view format,
                               std::span<const FynFormatArgument> arguments);
FYN_EXPORT void FynSendNumberedMessage(const FynMessageCallbacks* callbacks, int type, std::int32_t number,
                                       std::span<const FynFormatArgument> arguments);

// sMessage(fynInformation, "%s has %ld words\n", name, count);
template <typename... Arguments>
void sMessage(FynMessageType type, std::string_view format, const Arguments&... arguments) {
  const FynFormatArgument list[] = {FynFormatArgument(0), FynFormatArgument(arguments)...};
  FynSendMessage(nullptr, type, format, std::span<const FynFormatArgument>(list).subspan(1));
}

// sMessage(fynInternal, 4103, source);
template <typename... Arguments>
void sMessage(FynMessageType type, std::int32_t number, const Arguments&... arguments) {
  const FynFormatArgument list[] = {FynFormatArgument(0), FynFormatArgument(arguments)...};
  FynSendNumberedMessage(nullptr, type, number, std::span<const FynFormatArgument>(list).subspan(1));
}

// One for each client; it outlives the objects that report through it.
class FYN_EXPORT FynErrorHandler {
 public:
  FynErrorHandler(FynMessageCallback information, FynMessageCallback warning, FynMessageCallback internal);
  ~FynErrorHandler();
  FynErrorHandler(const FynErrorHandler&) = delete;
  FynErrorHandler& operator=(const FynErrorHandler&) = delete;

  template <typename... Arguments>
  void information(std::string_view format, const Arguments&... arguments) const {
    send(fynInformation, format, arguments...);
  }
  template <typename... Arguments>
  void warning(std::string_view format, const Arguments&... arguments) const {
    send(fynWarning, format, arguments...);
  }
  template <typename... Arguments>
  void severe(std::string_view format, const Arguments&... arguments) const {
    send(fynSevere, format, arguments...);
  }
  template <typename... Arguments>
  void internal(std::int32_t number, const Arguments&... arguments) const {
    sendNumbered(fynInternal, number, arguments...);
  }
  // Internal message 1, and the text of the trace while calls are audited.
  template <typename... Arguments>
  void log(std::int32_t number, const Arguments&... arguments) const {
    internal(1);
    sendNumbered(fynTrace, number, arguments...);
  }

  // For a client that leaves, while its callbacks may still call the library.
  void tellOfLog() const;

  // Replace a callback and return the one that was. The common one follows while this is the only client.
  FynMessageCallback infoMessage(FynMessageCallback callback);
  FynMessageCallback warnMessage(FynMessageCallback callback);
  FynMessageCallback internalMessage(FynMessageCallback callback);

 private:
  template <typename... Arguments>
  void send(int type, std::string_view format, const Arguments&... arguments) const {
    const FynFormatArgument list[] = {FynFormatArgument(0), FynFormatArgument(arguments)...};
    FynSendMessage(&callbacks_, type, format, std::span<const FynFormatArgument>(list).subspan(1));
  }
  template <typename... Arguments>
  void sendNumbered(int type, std::int32_t number, const Arguments&... arguments) const {
    const FynFormatArgument list[] = {FynFormatArgument(0), FynFormatArgument(arguments)...};
    FynSendNumberedMessage(&callbacks_, type, number, std::span<const FynFormatArgument>(list).subspan(1));
  }
  FynMessageCallback replace(FynMessageCallback FynMessageCallbacks::*which, FynMessageCallback callback);

  FynMessageCallbacks callbacks_;
};
