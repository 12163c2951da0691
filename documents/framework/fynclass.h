// FynClass: what the classes of records and of views have in common. Each class that lives stands in a list
// of the process, the newest first: so what is added later, by a reader library or an application, is asked
// before what is built in.
#pragma once

#include "platform/export.h"
#include "platform/fynobject.h"
#include "platform/fynresourcedictionary.h"

class FynDatabaseInfo;

class FYN_EXPORT FynClass : public FynObject {
 public:
  // Copies would stand in no list.
  FynClass(const FynClass&) = delete;
  FynClass& operator=(const FynClass&) = delete;

  virtual bool hasName(const char* name) const = 0;
  // A database is opened or made, and closed; false for a failure.
  virtual bool startup(FynDatabaseInfo* database) = 0;
  virtual bool shutdown(FynDatabaseInfo* database) = 0;

 protected:
  FynClass(FynErrorHandler* handler, FynResourceSlot list);
  ~FynClass() override;

  static FynClass* first(FynResourceSlot list);
  FynClass* next() const { return next_; }
  static FynClass* find(FynResourceSlot list, const char* name);
  // Deletes every class of the list.
  static void destruct(FynResourceSlot list);

 private:
  FynResourceSlot list_;
  FynClass* next_;
};
