/*
 * Turns a reported message into text for one of the client's callbacks. The result of process
 * tells what happened: null when a callback took the message, the message itself when it passes
 * on.
 */
#include "platform/fynerrorprocessor.h"

#include <string>

#include "platform/vykerrorcontext.h"

FynErrorProcessor::FynErrorProcessor(const FynMessageCallbacks& callbacks, const VykString& libraryDirectory)
    : VykErrorProcessor(VykGetErrorContext()), callbacks_(callbacks) {
  VykGetErrorContext()->hzkdir(libraryDirectory);
}

VykMsg* FynErrorProcessor::process(VykMsg* message) {
  if (message->choices() != VykMsg::okOnly) return message;
  FynMessageCallback callback = nullptr;
  if (message->destination() == VykMsg::trouble) callback = callbacks_.internal;
  if (message->destination() == VykMsg::user) {
    const FynMessageCallback warning = callbacks_.warning ? callbacks_.warning : callbacks_.internal;
    callback = message->flags() == VykMsg::noFlags ? warning : callbacks_.information;
  }
  if (!callback) return message;
  // The callback takes a char* that it may write to, so it gets a string of its own.
  std::string text(VykResultMessage(message, "% ", "\n- ", "\n\n").view());
  callback(text.data());
  return nullptr;
}
