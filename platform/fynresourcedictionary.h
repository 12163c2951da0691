// The process-wide registry of the library's singletons: each stands in a slot of its own, so that every part
// of the engine finds the one overflow file, the one system schema and so on.
//
// The dictionary owns nothing: who registers an object also takes it out again and deletes it.
#pragma once

#include <cstddef>
#include <cstdint>

enum FynResourceSlot : std::int32_t {
  fynOverflowFileSlot = 1,
  fynSystemSchemaSlot = 2,
  fynErrorLogSlot = 3,
  fynAllocatorSlot = 4,
  fynEnvironmentSlot = 5,
  fynViewClassesSlot = 6,
  fynRecordClassesSlot = 7,
  fynViewPathsSlot = 8,
  fynStandardFormatSlot = 9,
  fynComponentManagerSlot = 11,
};

inline constexpr std::int32_t fynResourceSlots = 100;

// Puts the object in the slot, in the place of the one that is there. False for a slot outside 1 to 100.
bool qoResourceRegister(std::int32_t slot, void* object);
// Empties the slot; false when it is empty already.
bool qoResourceUnregister(std::int32_t slot);
// The object in the slot, or null.
void* qoResourceLookup(std::int32_t slot);
// Empties every slot.
void qoResourceUnregisterTask();
