/*
 * Chains the living classes through `next_`, with the newest in the resource slot. The constructor
 * reads the old head before it registers itself; the destructor closes the gap.
 */
#include "documents/framework/fynclass.h"

FynClass::FynClass(FynErrorHandler* handler, FynResourceSlot list)
    : FynObject(handler), list_(list), next_(first(list)) {
  qoResourceRegister(list, this);
}

FynClass::~FynClass() {
  FynClass* before = first(list_);
  if (before == this) {
    next_ ? qoResourceRegister(list_, next_) : qoResourceUnregister(list_);
    return;
  }
  while (before && before->next_ != this) before = before->next_;
  if (before) before->next_ = next_;
}

FynClass* FynClass::first(FynResourceSlot list) {
  return static_cast<FynClass*>(qoResourceLookup(list));
}

FynClass* FynClass::find(FynResourceSlot list, const char* name) {
  FynClass* found = first(list);
  while (found && !found->hasName(name)) found = found->next_;
  return found;
}

// Each destructor moves the head on, so the loop ends; the classes must come from `new`.
void FynClass::destruct(FynResourceSlot list) {
  while (FynClass* newest = first(list)) delete newest;
}
