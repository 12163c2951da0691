// VykMsg: the result of every operation that can fail. Null means success.
//
// A message names what went wrong by the code of a catalog text, with up to nine parameters, and may wrap
// another message, its cause. Messages live in a ring of 25 places of the process's error context: nobody
// frees one, and one stays valid until 25 more have been made. So a message is passed up at once, or not
// kept: who keeps it finds a newer one in its place.
//
//   if (VykMsg* cause = file->flush()) return VykError(cause, ISS_PGMNGR_FILE_WRITE_FAILURE, name_);
#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>

#include "platform/export.h"
#include "platform/vykfileoffset.h"
#include "platform/vykstring.h"
#include "resources/vyk.h"

class VykErrorContext;

class FYN_EXPORT VykMsg {
 public:
  enum Response { ok = 1, cancel = 2, abort = 4, retry = 8, ignore = 16, yes = 32, no = 64 };
  enum ReportSeverity { information = 0, warning = 1, question = 2, stop = 3 };
  enum ReportFlags { noFlags = 0, handled = 1, status = 2, info = 4 };
  enum ReportDestination { nobody = 0, user = 1, trouble = 2, fatal = 3 };
  // What a message may ask.
  enum Choices {
    okOnly = 1,
    okCancel = 3,
    retryCancel = 10,
    abortRetryIgnore = 28,
    yesNo = 96,
    yesNoCancel = 97
  };

  virtual VykString text() = 0;
  virtual VykString parameter(int number) const;
  virtual void setParameter(int number, const char* text);

  std::int32_t errorCode() const { return code_; }
  VykErrorContext* context() const { return context_; }
  // The cause, or null; null too when the cause's place in the ring has been taken since.
  VykMsg* previous() const;

  Choices choices() const { return choices_; }
  Response response() const { return response_; }
  ReportSeverity severity() const { return severity_; }
  ReportFlags flags() const { return flags_; }
  ReportDestination destination() const { return destination_; }
  void setChoices(Choices choices) { choices_ = choices; }
  void setResponse(Response response) { response_ = response; }
  void setSeverity(ReportSeverity severity) { severity_ = severity; }
  void setFlags(int flags) { flags_ = static_cast<ReportFlags>(flags); }
  void setDestination(ReportDestination destination) { destination_ = destination; }

  virtual ~VykMsg() = default;

 protected:
  VykMsg() = default;
  VykMsg(const VykMsg&) = delete;
  VykMsg& operator=(const VykMsg&) = delete;
  // Makes a new message of this one, the `serial`-th of its context.
  void renew(VykErrorContext* context, std::uint64_t serial, std::int32_t code, VykMsg* cause);

 private:
  VykErrorContext* context_ = nullptr;
  VykMsg* previous_ = nullptr;
  std::uint64_t serial_ = 0;
  std::uint64_t previousSerial_ = 0;
  std::int32_t code_ = 0;
  Choices choices_ = okOnly;
  Response response_ = ok;
  ReportSeverity severity_ = information;
  ReportFlags flags_ = noFlags;
  ReportDestination destination_ = nobody;
};

// The code of a message as a C result: 0 for success and for nothing else. An error of the operating system,
// which has no code of its own, comes by itself only from asking for a file.
inline std::int32_t VykResultCode(const VykMsg* message) {
  if (!message) return 0;
  return message->errorCode() != 0 ? message->errorCode() : VYK_FAILED_FILE_STATUS;
}

// A message parameter: a text, or a number that becomes decimal text. Without memory it stays empty: a
// message about missing memory must not need any.
class FYN_EXPORT VykMsgParameter {
 public:
  VykMsgParameter(const char* text) noexcept : VykMsgParameter(std::string_view(text ? text : "")) {}
  VykMsgParameter(std::string_view text) noexcept;
  VykMsgParameter(const std::string& text) noexcept : VykMsgParameter(std::string_view(text)) {}
  VykMsgParameter(const VykString& text) noexcept : text_(text) {}
  VykMsgParameter(const VykFileOffset& offset) noexcept
      : VykMsgParameter(offset.magnitude(), offset.negative()) {}
  template <std::integral Number>
  VykMsgParameter(Number number) noexcept
      : VykMsgParameter(static_cast<std::uint64_t>(number < 0 ? 0 - static_cast<std::uint64_t>(number)
                                                              : static_cast<std::uint64_t>(number)),
                        number < 0) {}

  const VykString& text() const { return text_; }

 private:
  VykMsgParameter(std::uint64_t magnitude, bool negative) noexcept;
  VykString text_;
};

FYN_EXPORT VykMsg* VykMakeError(VykMsg* cause, std::int32_t code,
                                std::initializer_list<VykMsgParameter> parameters);

template <typename... Parameters>
[[nodiscard]] VykMsg* VykError(std::int32_t code, const Parameters&... parameters) {
  static_assert(sizeof...(parameters) <= 9);
  return VykMakeError(nullptr, code, {VykMsgParameter(parameters)...});
}

template <typename... Parameters>
[[nodiscard]] VykMsg* VykError(VykMsg* cause, std::int32_t code, const Parameters&... parameters) {
  static_assert(sizeof...(parameters) <= 9);
  return VykMakeError(cause, code, {VykMsgParameter(parameters)...});
}

// The C runtime's error number with its text.
FYN_EXPORT VykMsg* VykErrnoError(int number);

// The text of a code with the parameters' places still in it. After the first time it costs one hash look-up,
// whatever `useCache` says.
FYN_EXPORT VykString VykResultString(std::int32_t code, bool useCache);
// The whole explanation: prefix, text, then the separator and the text of each cause in turn, suffix.
FYN_EXPORT VykString VykResultMessage(VykMsg* message, const char* prefix, const char* separator,
                                      const char* suffix);

// Shows a message with its causes: as an internal fault that nobody can return to the caller, or to the user,
// as a warning or for information. More ways to report are in vykerrorprocessor.h.
FYN_EXPORT void VykReportTrouble(VykMsg* message);
FYN_EXPORT void VykReportWarning(VykMsg* message);
FYN_EXPORT void VykReportInfo(VykMsg* message);
