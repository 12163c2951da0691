// FynObject: the root of the engine's framework classes.
//
// A constructor cannot return a failure, so it clears the created flag; whoever makes such an object tests
// `created` and deletes one that answers false. Every object knows the error handler of its client and
// reports through it.
#pragma once

#include <cstddef>

#include "platform/export.h"

class FynErrorHandler;

class FYN_EXPORT FynObject {
 public:
  static constexpr const char* CLASSNAME = "FynObject";

  virtual ~FynObject() = default;
  // The name of the class; a class that does not override it answers "FynObject".
  virtual const char* className() const { return CLASSNAME; }

  bool created() const { return created_; }
  FynErrorHandler* errHandler() const { return errHandler_; }
  // Installs another handler and returns the one that was.
  FynErrorHandler* errHandler(FynErrorHandler* handler) {
    FynErrorHandler* previous = errHandler_;
    errHandler_ = handler;
    return previous;
  }

  // From the library's allocator; throws when there is no memory.
  static void* operator new(std::size_t size);
  static void operator delete(void* object) noexcept;

 protected:
  explicit FynObject(FynErrorHandler* handler) : created_(true), errHandler_(handler) {}
  FynObject(const FynObject&) = default;
  FynObject& operator=(const FynObject&) = default;

  bool created(bool value) { return created_ = value; }

 private:
  bool created_;
  FynErrorHandler* errHandler_;
};
