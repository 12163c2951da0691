/*
 * Links processors into a chain, newest first, and sends each reported message along it. VykReport
 * does the work; the named functions differ in the destination, severity and flags they give it.
 * The links are bare pointers that own nothing, so a processor must leave the chain before it
 * goes. The progress reporter sends its steps as status reports.
 */
#include "platform/vykerrorprocessor.h"

#include <cstdlib>
#include <ctime>
#include <new>

#include "platform/vykerrorcontext.h"

void VykErrorProcessor::activate(VykErrorContext* context) {
  // Without leaving its old chain first, its former neighbours would still point here while the
  // links below are overwritten.
  deactivate();
  context_ = context;
  previous_ = context->firstProcessor_;
  if (previous_) previous_->next_ = this;
  context->firstProcessor_ = this;
}

void VykErrorProcessor::deactivate() {
  if (!context_) return;
  (next_ ? next_->previous_ : context_->firstProcessor_) = previous_;
  if (previous_) previous_->next_ = next_;
  context_ = nullptr;
  previous_ = next_ = nullptr;
}

VykMsg* VykReport(VykMsg* message, VykMsg::ReportDestination destination, VykMsg::ReportSeverity severity,
                  VykMsg::ReportFlags flags) {
  if (!message) return nullptr;
  message->setDestination(destination);
  message->setSeverity(severity);
  // Replaces all flags, handled included, so that a message can be reported again.
  message->setFlags(flags);
  for (VykErrorProcessor* processor = VykGetErrorContext()->firstProcessor(); processor;) {
    if ((message->flags() & VykMsg::handled) || message->destination() == VykMsg::nobody) break;
    // Read before process(), which may deactivate this processor and so clear its link.
    VykErrorProcessor* const previous = processor->previous();
    VykMsg* passedOn = nullptr;
    try {
      passedOn = processor->process(message);
    } catch (const std::bad_alloc&) {
      // Nobody can be told, and whoever reports goes on.
    }
    // A consumer's null stays out of `message`, so whoever reports a message gets one back;
    // VykReportQuestion depends on it.
    if (!passedOn) break;
    message = passedOn;
    processor = previous;
  }
  message->setFlags(message->flags() | VykMsg::handled);
  return message;
}

void VykReportStatus(VykMsg* message) {
  VykReport(message, VykMsg::user, VykMsg::information, VykMsg::status);
}
void VykReportInfo(VykMsg* message) {
  VykReport(message, VykMsg::user, VykMsg::information, VykMsg::info);
}
void VykReportNote(VykMsg* message) {
  VykReport(message, VykMsg::user, VykMsg::information, VykMsg::noFlags);
}
void VykReportWarning(VykMsg* message) {
  VykReport(message, VykMsg::user, VykMsg::warning, VykMsg::noFlags);
}
void VykReportStop(VykMsg* message) {
  VykReport(message, VykMsg::user, VykMsg::stop, VykMsg::noFlags);
}
void VykReportTrouble(VykMsg* message) {
  VykReport(message, VykMsg::trouble, VykMsg::warning, VykMsg::noFlags);
}
void VykReportIgnore(VykMsg* message) {
  VykReport(message, VykMsg::nobody, VykMsg::information, VykMsg::status);
}

void VykReportFatal(VykMsg* message) {
  if (!message) return;
  VykReport(message, VykMsg::fatal, VykMsg::stop, VykMsg::noFlags);
  std::exit(999);  // of which the system keeps 231
}

VykMsg::Response VykReportQuestion(VykMsg* message, VykMsg::Choices choices, VykMsg::Response standard) {
  // 0 is none of the responses, so a caller can tell it from an answer.
  if (!message) return static_cast<VykMsg::Response>(0);
  message->setChoices(choices);
  message->setResponse(standard);
  const bool decision = choices == VykMsg::yesNo || choices == VykMsg::yesNoCancel;
  return VykReport(message, VykMsg::user, decision ? VykMsg::question : VykMsg::warning, VykMsg::noFlags)
      ->response();
}

VykProgressReporter::~VykProgressReporter() {
  VykReportStatus(VykError(VYK_PROGRESS_END));
}

void VykProgressReporter::newPhase(VykMsg* what) {
  VykReportStatus(VykError(what, VYK_PROGRESS_START));
}

void VykProgressReporter::report(int percent, VykMsg* what) {
  if (percent == lastPercent_) return;
  // Kept even when the report is then dropped: after 10 and 20 in one second, another 20 later is
  // no change and stays unsent.
  lastPercent_ = percent;
  const std::int64_t now = std::time(nullptr);
  if (percent != 100 && now == lastTime_) return;
  lastTime_ = now;
  VykReportStatus(VykError(what, VYK_PROGRESS_REPORT, percent));
}
