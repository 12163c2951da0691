// FynApiCall: a call of the application, as long as it runs. Callbacks may make others meanwhile, which leave
// alone what it works on: each database and client knows by a `User` whose it is.
//
// Calls that threads make side by side, which they shouldn't, don't take each other for callbacks.
#pragma once

#include <cstdint>
#include <utility>

#include "platform/vykstring.h"

class FynApiCall {
 public:
  // The call that something belongs to until it ends; each has another number.
  using User = std::uint64_t;

  FynApiCall() : outer_(std::exchange(running_, this)) {}
  ~FynApiCall() { running_ = outer_; }
  FynApiCall(const FynApiCall&) = delete;
  FynApiCall& operator=(const FynApiCall&) = delete;

  // False where an outer call has it, and keeps it.
  static bool take(User& user);
  static User current() { return running_->number_; }
  // Whether it was made in a callback of that one, or of one that began later.
  static bool isWithin(User first) { return running_->outer_ && running_->outer_->number_ >= first; }
  // Says so to the application, and gives false.
  static bool refuse(const VykString& name);

 private:
  static inline thread_local FynApiCall* running_ = nullptr;
  static inline User last_ = 0;

  FynApiCall* outer_;
  User number_ = ++last_;
  bool hasRefused_ = false;
};
