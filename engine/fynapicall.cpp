/*
 * Looks through the calls around the running one to decide whether it may have a database or
 * client, and reports a refusal unless one of them already has.
 */
#include "engine/fynapicall.h"

#include "platform/vykerror.h"
#include "resources/fyn.h"

bool FynApiCall::take(User& user) {
  const FynApiCall* call = running_->outer_;
  while (call && call->number_ != user) call = call->outer_;
  // Numbers of ended calls match none here, so nothing has to be given back.
  if (!call) user = running_->number_;
  return !call;
}

// Who hears of it may try again, and would without end.
bool FynApiCall::refuse(const VykString& name) {
  bool isTold = false;
  for (const FynApiCall* call = running_; call; call = call->outer_) isTold |= call->hasRefused_;
  running_->hasRefused_ = true;
  if (!isTold) VykReportWarning(VykError(FYN_AT_WORK, name));
  return false;
}
