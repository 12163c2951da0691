#include "platform/fynallocator.h"

#include <cstdlib>

#include "platform/fynobject.h"
#include "platform/vykreference.h"

void* qoAlloc(std::size_t size) noexcept { return std::malloc(size); }
void qoFree(void* block) noexcept { std::free(block); }

void* FynObject::operator new(std::size_t size) noexcept { return qoAlloc(size); }
void FynObject::operator delete(void* object) noexcept { qoFree(object); }
void* VykReference::operator new(std::size_t size) noexcept { return qoAlloc(size); }
void VykReference::operator delete(void* object) noexcept { qoFree(object); }
