// How messages reach somebody. A report passes through a chain of processors, the newest first, until one
// consumes it; at the end stands one that prints to standard error.
#pragma once

#include <cstdint>
#include <initializer_list>

#include "platform/export.h"
#include "platform/vykerror.h"

class VykErrorContext;

class FYN_EXPORT VykErrorProcessor {
 public:
  // Puts the processor in front of the chain.
  explicit VykErrorProcessor(VykErrorContext* context) { activate(context); }
  virtual ~VykErrorProcessor() { deactivate(); }
  VykErrorProcessor(const VykErrorProcessor&) = delete;
  VykErrorProcessor& operator=(const VykErrorProcessor&) = delete;

  void activate(VykErrorContext* context);
  void deactivate();
  bool isActive() const { return context_ != nullptr; }
  VykErrorProcessor* previous() const { return previous_; }

  // Null when the message is consumed; else the message that the next processor gets.
  virtual VykMsg* process(VykMsg* message) = 0;

 private:
  VykErrorContext* context_ = nullptr;
  VykErrorProcessor* previous_ = nullptr;
  VykErrorProcessor* next_ = nullptr;
};

// Hands a message along the chain and returns the one that came out, marked as handled.
FYN_EXPORT VykMsg* VykReport(VykMsg* message, VykMsg::ReportDestination destination,
                             VykMsg::ReportSeverity severity, VykMsg::ReportFlags flags);

// VykReportTrouble, VykReportWarning and VykReportInfo are in vykerror.h. None of them does anything for a
// null message.
FYN_EXPORT void VykReportStatus(VykMsg* message);
FYN_EXPORT void VykReportNote(VykMsg* message);
FYN_EXPORT void VykReportStop(VykMsg* message);
FYN_EXPORT void VykReportIgnore(VykMsg* message);
// Ends the process, unless the message is null.
FYN_EXPORT void VykReportFatal(VykMsg* message);

// Asks; whoever processes the question sets the answer, and `standard` is the answer of nobody.
FYN_EXPORT VykMsg::Response VykReportQuestion(VykMsg* message, VykMsg::Choices choices,
                                              VykMsg::Response standard);

// Says how far a long operation is, at most once a second and at 100 percent.
class FYN_EXPORT VykProgressReporter {
 public:
  explicit VykProgressReporter(VykMsg* what) { newPhase(what); }
  ~VykProgressReporter();
  VykProgressReporter(const VykProgressReporter&) = delete;
  VykProgressReporter& operator=(const VykProgressReporter&) = delete;

  void report(int percent, VykMsg* what = nullptr);
  void newPhase(VykMsg* what);

 private:
  int lastPercent_ = -1;
  std::int64_t lastTime_ = 0;
};
