#include "platform/fynerrorhandler.h"

#include <algorithm>
#include <charconv>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <memory>
#include <new>
#include <string>
#include <utility>
#include <vector>

#include "platform/fynhost.h"
#include "platform/qopath.h"
#include "platform/vyktextfile.h"
#include "platform/w32file.h"
#include "resources/catalogs.h"
#include "resources/schema.h"

namespace {

constexpr std::size_t longestText = 2000;

// What the clients of the process share.
struct Common {
  FynMessageCallbacks callbacks;
  std::unique_ptr<VykAbsBinaryFile> log;
  VykFileOffset logLength;
  int users = 0;
};

Common common;

void call(FynMessageCallback callback, std::string text) {
  if (callback) callback(text.data());
}

// An internal text without a client: to the callback that all have, or to the log.
void sendInternal(const std::string& text) {
  if (common.callbacks.internal) {
    call(common.callbacks.internal, text);
  } else if (common.log && !common.log->write(common.logLength, text.data(), text.size())) {
    common.logLength += text.size();
  }
}

// The limit is the text's own, without the prefix.
void deliver(const FynMessageCallbacks* client, int type, std::string text, std::string_view prefix = {}) {
  const FynMessageCallbacks& callbacks = client ? *client : common.callbacks;
  const auto internal = [&] { client ? call(callbacks.internal, text) : sendInternal(text); };
  if (text.size() > longestText) {
    text = "sMessage: vsprintf overflowed internal buffer, could be a problem!\n";
    type = client && !client->internal ? fynWarning : fynInternalText;
  } else {
    text.insert(0, prefix);
  }
  switch (type) {
    case fynInformation:
      call(callbacks.information, text);
      break;
    case fynSevere:
    case fynSevere + 1:
      internal();
      [[fallthrough]];
    case fynWarning:
      if (callbacks.warning) {
        call(callbacks.warning, text);
      } else if (client && !callbacks.internal) {
        std::fputs(text.c_str(), stderr);
      } else {
        internal();
      }
      break;
    default:
      internal();
      break;
  }
}

// The line of err_msgs.fyn that begins with the number, without it; empty when there is none.
std::string numberedText(std::int32_t number) {
  const VykString directory = qoLibraryDir();
  VykPointer<VykTextFile> file;
  if (directory.empty() ||
      VykTextFileOpenRead(qoJoinPath(directory, "err_msgs.fyn").c_str(), file, 65536, 0)) {
    return {};
  }
  char line[longestText];
  for (std::size_t length = 0; !file->getLine(line, sizeof line, length);) {
    std::int32_t found = 0;
    const auto [digitsEnd, failure] = std::from_chars(line, line + length, found);
    if (failure == std::errc() && found == number) return digitsEnd + std::strspn(digitsEnd, " \t");
  }
  return {};
}

// The kinds of the arguments that a number is sent with.
const char* argumentKinds(std::int32_t number) {
  const auto message = std::ranges::find(fynInternalMessages, number, &FynInternalMessage::number);
  return message == fynInternalMessages.end() ? "" : message->kinds;
}

}  // namespace

void FynSendMessage(const FynMessageCallbacks* callbacks, int type, std::string_view format,
                    std::span<const FynFormatArgument> arguments) try {
  if (type < fynInformation || type > fynInternalText) {
    return deliver(callbacks, fynInternalText,
                   FynFormat("FynErrorHandler: unknown message type <%d>\n", type));
  }
  deliver(callbacks, type, FynFormat(format, arguments));
} catch (const std::bad_alloc&) {
  // Nobody can be told, and whoever reports goes on.
}

void FynSendNumberedMessage(const FynMessageCallbacks* callbacks, int type, std::int32_t number,
                            std::span<const FynFormatArgument> arguments) try {
  const bool traces = type == fynTrace;
  if (traces && FynHost::current().systemNumber(SCHEMA_KEY_APICallAuditing, 0) == 0) return;
  const std::string text = numberedText(number), mark = FynFormat("[ERR %04ld] ", number);
  const std::string prefix = traces ? "[FYNLOG] " + (text.empty() ? mark : std::string()) : mark;
  deliver(callbacks, fynInternalText, text.empty() ? "\n" : FynFormat(text, arguments), prefix);
} catch (const std::bad_alloc&) {
}

FynErrorHandler::FynErrorHandler(FynMessageCallback information, FynMessageCallback warning,
                                 FynMessageCallback internal)
    : callbacks_{information, warning, internal} {
  if (common.users == 0) common.callbacks = callbacks_;
  if (common.callbacks.internal != internal) {
    if (!common.log && qoCreateTemp(qoTempDir(), "fynogXXXXXX", common.log, ".txt")) this->internal(41);
    common.callbacks.internal = nullptr;
  }
  if (common.callbacks.information != information) common.callbacks.information = nullptr;
  if (common.callbacks.warning != warning) common.callbacks.warning = nullptr;
  ++common.users;  // last: a client that could not be made must not be waited for
}

void FynErrorHandler::tellOfLog() const {
  if (common.log && common.logLength > 0) {
    information("***** See <%s> for error log *****\n", common.log->name());
  }
}

FynErrorHandler::~FynErrorHandler() {
  if (--common.users > 0) return;
  if (common.log && common.logLength == 0) VykFileRemove(common.log->name().c_str());
  common = {};
}

FynMessageCallback FynErrorHandler::replace(FynMessageCallback FynMessageCallbacks::*which,
                                            FynMessageCallback callback) {
  if (common.users == 1) common.callbacks.*which = callback;
  return std::exchange(callbacks_.*which, callback);
}

FynMessageCallback FynErrorHandler::infoMessage(FynMessageCallback callback) {
  return replace(&FynMessageCallbacks::information, callback);
}
FynMessageCallback FynErrorHandler::warnMessage(FynMessageCallback callback) {
  return replace(&FynMessageCallbacks::warning, callback);
}
FynMessageCallback FynErrorHandler::internalMessage(FynMessageCallback callback) {
  return replace(&FynMessageCallbacks::internal, callback);
}

// The entry for applications: a type, then a printf format of their own with its arguments, or for type 6 a
// number with its arguments. The text of a number comes from a file, so it has no say in what is taken here.
extern "C" FYN_EXPORT void sMessage(int type, ...) {
  if (type == fynTrace) return;
  std::va_list given;
  va_start(given, type);
  try {
    if (type == fynInternal) {
      const std::int32_t number = va_arg(given, int);
      std::vector<FynFormatArgument> arguments;
      for (const char* kind = argumentKinds(number); *kind; ++kind) {
        if (*kind == 's') {
          arguments.emplace_back(va_arg(given, const char*));
        } else {
          arguments.emplace_back(va_arg(given, int));
        }
      }
      FynSendNumberedMessage(nullptr, type, number, arguments);
    } else if (type < fynInformation || type > fynInternalText) {
      FynSendMessage(nullptr, type, {}, {});
    } else {
      std::string text(longestText + 2, '\0');
      const int length = std::vsnprintf(text.data(), text.size(), va_arg(given, const char*), given);
      // The length is below 0 when it does not fit an int.
      text.resize(std::min(static_cast<std::size_t>(length), longestText + 1));
      deliver(nullptr, type, text);
    }
  } catch (const std::bad_alloc&) {
  }
  va_end(given);
}
