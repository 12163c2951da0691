#include "platform/vykerror.h"

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <memory>

#include "platform/w32error.h"
#include "resources/catalogs.h"

VykMsg::VykMsg(VykErrorContext* context, std::int32_t code, VykMsg* cause)
    : context_(context), previous_(cause), previousSerial_(cause ? cause->serial_ : 0), code_(code) {}

VykString VykMsg::parameter(int) const { return {}; }
void VykMsg::setParameter(int, const char*) {}

VykMsg* VykMsg::previous() const { return previous_; }

namespace {

class VykParamMsg : public VykMsg {
 public:
  VykParamMsg(std::int32_t code, VykMsg* cause, std::initializer_list<VykMsgParameter> parameters)
      : VykMsg(nullptr, code, cause) {
    std::size_t i = 0;
    for (const VykMsgParameter& parameter : parameters) parameters_[i++] = parameter.text();
  }
  VykString text() override {
    VykString text = VykResultString(errorCode(), false);
    std::string_view views[9];
    for (std::size_t i = 0; i < 9; ++i) views[i] = parameters_[i];
    text.substituteParameters(views, 9);
    return text;
  }
  VykString parameter(int number) const override {
    return number >= 1 && number <= 9 ? parameters_[static_cast<std::size_t>(number - 1)] : VykString();
  }

 private:
  VykString parameters_[9];
};

std::unique_ptr<VykMsg> ring[25];
std::size_t next = 0;

}  // namespace

VykMsg* VykMakeError(VykMsg* cause, std::int32_t code, std::initializer_list<VykMsgParameter> parameters) {
  std::unique_ptr<VykMsg>& place = ring[next++ % 25];
  place = std::make_unique<VykParamMsg>(code, cause, parameters);
  return place.get();
}

VykMsg* VykErrnoError(int number) { return VykError(0, std::strerror(number)); }
VykMsg* VykWin32Error(std::uint32_t code) { return VykErrnoError(code ? static_cast<int>(code) : errno); }

VykString VykResultString(std::int32_t code, bool) { return VykString::hex(code, true) + " %1 %2 %3 %4"; }

VykString VykResultMessage(VykMsg* message, const char* prefix, const char* separator, const char* suffix) {
  if (!message) return {};
  VykString result = VykString(prefix) + message->text();
  for (VykMsg* cause = message->previous(); cause; cause = cause->previous()) {
    result = result + (separator ? separator : "") + cause->text();
  }
  return result + (suffix ? suffix : "");
}

void VykReportTrouble(VykMsg* message) {
  if (message) std::fputs(VykResultMessage(message, "", "\n", "\n").c_str(), stderr);
}
void VykReportWarning(VykMsg* message) { VykReportTrouble(message); }
void VykReportInfo(VykMsg* message) { VykReportTrouble(message); }
