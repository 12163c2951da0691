// For tests: a client that collects what the engine tells it, whatever the kind of message.
#pragma once

#include <string>
#include <utility>

#include "platform/fynerrorhandler.h"

class ClientMessages {
 public:
  ClientMessages() : handler_(collect, collect, collect) { text_.clear(); }

  FynErrorHandler* handler() { return &handler_; }
  // What has come since the last call.
  std::string take() { return std::exchange(text_, {}); }

 private:
  static void collect(char* text) { text_ += text; }

  static inline std::string text_;
  FynErrorHandler handler_;
};
