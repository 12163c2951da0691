/*
 * Makes messages, keeps them and turns them into text. VykMakeError and VykErrnoError both end in
 * newResult, which renews the next place of the ring in the process's context; no text is looked
 * up until somebody asks. text() then takes the pattern for the code from the context, newest
 * catalog first, and fills in the parameters. Serial numbers, counted up by the context, tell
 * whether a cause is still the message it was.
 */
#include "platform/vykerror.h"

#include <array>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <new>
#include <system_error>

#include "platform/vykerrorcontext.h"
#include "platform/vykerrorprocessor.h"
#include "platform/w32error.h"

namespace {

constexpr std::size_t ringSize = 25;

// Stands at the end of every chain.
class VykDefaultProcessor : public VykErrorProcessor {
 public:
  using VykErrorProcessor::VykErrorProcessor;
  VykMsg* process(VykMsg* message) override {
    if (message->flags() == VykMsg::status) return message;
    message->setDestination(VykMsg::nobody);
    std::fputs(VykResultMessage(message, "", "\n", "\n").c_str(), stderr);
    return message;
  }
};

VykErrorContext* processContext = nullptr;

}  // namespace

// Each stays in its place of the ring as long as the context, and is made anew for every message there.
class VykErrorContext::Message : public VykMsg {
 public:
  void renew(VykErrorContext* context, std::int32_t code, VykMsg* cause, int systemError,
             std::initializer_list<VykMsgParameter> parameters) {
    VykMsg::renew(context, context->made_, code, cause);
    systemError_ = systemError;
    // The place may have held more parameters than come now; without the clearing they would show
    // in the new text.
    parameters_.fill({});
    std::size_t i = 0;
    // The index is not checked, so a caller of VykMakeError must keep to nine, as the
    // static_assert in VykError does.
    for (const VykMsgParameter& parameter : parameters) parameters_[i++] = parameter.text();
  }

  VykString text() override {
    if (errorCode() == 0) return VykString(std::system_category().message(systemError_));
    VykString text = VykResultString(errorCode(), true);
    std::string_view views[9];
    for (std::size_t i = 0; i < parameters_.size(); ++i) views[i] = parameters_[i];
    text.substituteParameters(views, parameters_.size());
    return text;
  }
  VykString parameter(int number) const override {
    return number >= 1 && number <= 9 ? parameters_[static_cast<std::size_t>(number - 1)] : VykString();
  }
  void setParameter(int number, const char* text) override {
    if (number >= 1 && number <= 9)
      parameters_[static_cast<std::size_t>(number - 1)] = VykMsgParameter(text).text();
  }

 private:
  int systemError_ = 0;
  std::array<VykString, 9> parameters_;
};

VykErrorContext::VykErrorContext() : ring_(std::make_unique<Message[]>(ringSize)) {
  defaultProcessor_ = std::make_unique<VykDefaultProcessor>(this);
}

// Each deactivate() moves firstProcessor_ on to an older one, so the loop ends. Processors that
// outlive the context are left without one, and their own deactivate() then does nothing.
VykErrorContext::~VykErrorContext() {
  while (firstProcessor_) firstProcessor_->deactivate();
}

VykErrorContext* VykGetErrorContext() {
  if (processContext) return processContext;
  try {
    processContext = new VykErrorContext;  // known before it registers, as registering may report
    for (const char* family : {"readers", "schema", "qe2", "iss", "oli", "lss", "fyn", "vyk"}) {
      VykErrorRegisterSubsystem(family);
    }
  } catch (const std::bad_alloc&) {
    std::fputs("pMyContext\n", stderr);
    std::abort();
  }
  return processContext;
}

void VykErrorQuit() {
  delete processContext;
  processContext = nullptr;
}

VykMsg* VykErrorContext::newResult(VykMsg* cause, std::int32_t code, int systemError,
                                   std::initializer_list<VykMsgParameter> parameters) {
  Message& message = ring_[made_++ % ringSize];
  // A cause made exactly 25 messages ago sits in the very place to be renewed. Kept as cause, it
  // would point to itself with a matching serial, and a walk along previous() would never end.
  if (cause == &message) cause = nullptr;  // one that old gives up its place
  message.renew(this, code, cause, systemError, parameters);
  return &message;
}

VykMsg* VykErrorContext::lastResult() const {
  return made_ ? &ring_[(made_ - 1) % ringSize] : nullptr;
}

void VykErrorContext::addCatalog(VykHzkCatalog catalog) {
  catalogs_.push_back(std::move(catalog));
  // Cached texts may come from an older catalog, or say that none was found. References that
  // text() gave out end here.
  texts_.clear();
}

const VykString& VykErrorContext::text(std::int32_t code) {
  VykString& text = texts_[code];
  // A new entry starts empty, which makes the loop run; a catalog that gives an empty text is
  // passed over for an older one.
  for (auto catalog = catalogs_.rbegin(); text.empty() && catalog != catalogs_.rend(); ++catalog) {
    text = catalog->text(code);
  }
  if (text.empty()) {
    text =
        "Cannot find message for VykErrorCode " + VykString::hex(code, true) + "\n%1 %2 %3 %4 %5 %6 %7 %8 %9";
  }
  return text;
}

void VykMsg::renew(VykErrorContext* context, std::uint64_t serial, std::int32_t code, VykMsg* cause) {
  context_ = context;
  previous_ = cause;
  serial_ = serial;
  previousSerial_ = cause ? cause->serial_ : 0;
  code_ = code;
  choices_ = okOnly;
  response_ = ok;
  severity_ = information;
  flags_ = noFlags;
  destination_ = nobody;
}

VykString VykMsg::parameter(int) const {
  return {};
}
void VykMsg::setParameter(int, const char*) {}

// The cause's place in the ring may hold a later message by now.
VykMsg* VykMsg::previous() const {
  // Cause number 1 has place 0; once message 26 is there, 26 is not 1 and the chain ends.
  return previous_ && previous_->serial_ == previousSerial_ ? previous_ : nullptr;
}

VykMsgParameter::VykMsgParameter(std::string_view text) noexcept {
  try {
    text_ = VykString(text);
  } catch (const std::bad_alloc&) {
  }
}

VykMsgParameter::VykMsgParameter(std::uint64_t magnitude, bool negative) noexcept {
  try {
    text_ = vykDecimalText(magnitude, negative && magnitude != 0);
  } catch (const std::bad_alloc&) {
  }
}

VykMsg* VykMakeError(VykMsg* cause, std::int32_t code, std::initializer_list<VykMsgParameter> parameters) {
  return VykGetErrorContext()->newResult(cause, code, 0, parameters);
}

VykMsg* VykErrnoError(int number) {
  return VykGetErrorContext()->newResult(nullptr, 0, number, {});
}

VykMsg* VykWin32Error(std::uint32_t code) {
  // Without a code errno is read here, so nothing that may change it can come between the failure
  // and the call.
  return VykErrnoError(code ? static_cast<int>(code) : errno);
}

VykString VykResultString(std::int32_t code, bool) {
  return VykGetErrorContext()->text(code);
}

// Null gives an empty string, without prefix or suffix. The loop ends because a cause was made
// before its message, so serials fall along the chain.
VykString VykResultMessage(VykMsg* message, const char* prefix, const char* separator, const char* suffix) {
  VykString result;
  if (!message) return result;
  result.append(VykString(prefix)).append(message->text());
  for (VykMsg* cause = message->previous(); cause; cause = cause->previous()) {
    result.append(VykString(separator)).append(cause->text());
  }
  return result.append(VykString(suffix));
}
