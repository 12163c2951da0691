// The library's allocator: pools of blocks of a few sizes over the C runtime's heap.
//
// Every entry gives null when there is no memory; none throws.
#pragma once

#include <cstddef>

#include "platform/export.h"

FYN_EXPORT void* qoAlloc(std::size_t size) noexcept;
FYN_EXPORT void qoFree(void* block) noexcept;
