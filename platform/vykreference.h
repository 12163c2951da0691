// VykReference: the reference count inside an object that several holders share.
#pragma once

#include <cstddef>
#include <cstdint>
#include <utility>

#include "platform/export.h"

// The object is deleted when the last counted holder lets go. It comes from the library's allocator.
class FYN_EXPORT VykReference {
 public:
  VykReference(const VykReference&) = delete;
  VykReference& operator=(const VykReference&) = delete;

  static void* operator new(std::size_t size);
  static void operator delete(void* object) noexcept;

  int addReference() { return static_cast<int>(++references_); }
  void removeReference() {
    if (--references_ == 0) delete this;
  }
  std::uint32_t references() const { return references_; }
  // For the holder who knows that nobody else ever got the object.
  void destroyIfNoReferences() { delete this; }

 protected:
  VykReference() = default;
  virtual ~VykReference() = default;

 private:
  std::uint32_t references_ = 0;
};

// Holds one counted reference.
template <typename Object>
class VykPointer {
 public:
  VykPointer() = default;
  explicit VykPointer(Object* object) : object_(object) {
    if (object_) object_->addReference();
  }
  VykPointer(const VykPointer& other) : VykPointer(other.object_) {}
  VykPointer(VykPointer&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
  VykPointer& operator=(VykPointer other) noexcept {
    std::swap(object_, other.object_);
    return *this;
  }
  ~VykPointer() {
    if (object_) object_->removeReference();
  }

  Object* get() const { return object_; }
  Object* operator->() const { return object_; }
  Object& operator*() const { return *object_; }
  explicit operator bool() const { return object_ != nullptr; }

 private:
  Object* object_ = nullptr;
};

// The guard of the process-wide lock. The engine runs one call at a time, so it takes none.
class VykThreadGlobalLock {};
