#include "platform/vykerror.h"

#include <array>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <new>
#include <optional>
#include <system_error>

#include "platform/vykerrorcontext.h"
#include "platform/vykerrorprocessor.h"
#include "platform/w32error.h"

namespace {

constexpr std::size_t ringSize = 25;

// A catalog code with its parameters.
class VykParamMsg : public VykMsg {
 public:
  VykParamMsg(VykErrorContext* context, std::int32_t code, VykMsg* cause,
              std::initializer_list<VykMsgParameter> parameters)
      : VykMsg(context, code, cause) {
    std::size_t i = 0;
    for (const VykMsgParameter& parameter : parameters) parameters_[i++] = parameter.text();
  }

  VykString text() override {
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
  std::array<VykString, 9> parameters_;
};

// An error number of the operating system; its catalog code is 0.
class VykErrnoMsg : public VykMsg {
 public:
  VykErrnoMsg(VykErrorContext* context, int number) : VykMsg(context, 0, nullptr), number_(number) {}
  VykString text() override { return VykString(std::system_category().message(number_)); }

 private:
  int number_;
};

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

// One message, built in place.
struct VykErrorContext::Slot {
  std::optional<VykParamMsg> withParameters;
  std::optional<VykErrnoMsg> withNumber;

  VykMsg* message() {
    if (withParameters) return &*withParameters;
    return withNumber ? &*withNumber : nullptr;
  }
};

VykErrorContext::VykErrorContext() : ring_(std::make_unique<Slot[]>(ringSize)) {
  defaultProcessor_ = std::make_unique<VykDefaultProcessor>(this);
}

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

VykErrorContext::Slot& VykErrorContext::nextSlot() {
  Slot& slot = ring_[made_++ % ringSize];
  slot.withParameters.reset();
  slot.withNumber.reset();
  return slot;
}

VykMsg* VykErrorContext::lastResult() const {
  return made_ ? ring_[(made_ - 1) % ringSize].message() : nullptr;
}

void VykErrorContext::addCatalog(VykHzkCatalog catalog) {
  catalogs_.push_back(std::move(catalog));
  texts_.clear();
}

const VykString& VykErrorContext::text(std::int32_t code) {
  VykString& text = texts_[code];
  for (auto catalog = catalogs_.rbegin(); text.empty() && catalog != catalogs_.rend(); ++catalog) {
    text = catalog->text(code);
  }
  if (text.empty()) {
    text =
        "Cannot find message for VykErrorCode " + VykString::hex(code, true) + "\n%1 %2 %3 %4 %5 %6 %7 %8 %9";
  }
  return text;
}

VykMsg::VykMsg(VykErrorContext* context, std::int32_t code, VykMsg* cause)
    : context_(context),
      previous_(cause),
      serial_(context->made_),
      previousSerial_(cause ? cause->serial_ : 0),
      code_(code) {}

VykString VykMsg::parameter(int) const {
  return {};
}
void VykMsg::setParameter(int, const char*) {}

// The cause's place in the ring may hold a later message by now, or none.
VykMsg* VykMsg::previous() const {
  const bool kept = previous_ && context_->made_ - previousSerial_ < ringSize;
  return kept ? previous_ : nullptr;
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
  VykErrorContext* context = VykGetErrorContext();
  // A cause that old is in the very place that the new message takes.
  if (cause && context->made_ - cause->serial_ >= ringSize - 1) cause = nullptr;
  return &context->nextSlot().withParameters.emplace(context, code, cause, parameters);
}

VykMsg* VykErrnoError(int number) {
  VykErrorContext* context = VykGetErrorContext();
  return &context->nextSlot().withNumber.emplace(context, number);
}

VykMsg* VykWin32Error(std::uint32_t code) {
  return VykErrnoError(code ? static_cast<int>(code) : errno);
}

VykString VykResultString(std::int32_t code, bool) {
  return VykGetErrorContext()->text(code);
}

VykString VykResultMessage(VykMsg* message, const char* prefix, const char* separator, const char* suffix) {
  VykString result;
  if (!message) return result;
  result.append(VykString(prefix)).append(message->text());
  for (VykMsg* cause = message->previous(); cause; cause = cause->previous()) {
    result.append(VykString(separator)).append(cause->text());
  }
  return result.append(VykString(suffix));
}
