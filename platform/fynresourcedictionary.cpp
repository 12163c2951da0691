/*
 * Keeps one pointer per slot in a fixed array, with slot 1 at index 0. find() gives null for a
 * slot out of range, and the other functions that take a slot rely on it.
 */
#include "platform/fynresourcedictionary.h"

#include <array>

namespace {

std::array<void*, fynResourceSlots> objects{};

void** find(std::int32_t slot) {
  return slot >= 1 && slot <= fynResourceSlots ? &objects[static_cast<std::size_t>(slot - 1)] : nullptr;
}

}  // namespace

bool qoResourceRegister(std::int32_t slot, void* object) {
  void** place = find(slot);
  if (place) *place = object;
  return place;
}

bool qoResourceUnregister(std::int32_t slot) {
  // A slot in which null was registered counts as empty too.
  const bool taken = qoResourceLookup(slot);
  if (taken) *find(slot) = nullptr;
  return taken;
}

void* qoResourceLookup(std::int32_t slot) {
  void** place = find(slot);
  return place ? *place : nullptr;
}

void qoResourceUnregisterTask() {
  objects.fill(nullptr);
}
