// FynDatabaseInfo: what readers and views may know of the database that a document belongs to.
#pragma once

#include <span>

#include "platform/fynerrorhandler.h"
#include "platform/fynobject.h"
#include "platform/vykstring.h"

class FynLanguageSystem;
class FynSchema;

// What the C API hands to the application: a database, or a client, which passes as one too.
struct sDatabase {
  virtual ~sDatabase() = default;
};
struct sEnvironment : sDatabase, FynObject {
 protected:
  using FynObject::FynObject;
};

// A field of the database, with what it is marked for.
struct FynField {
  VykString name;  // in canonical form
  bool display = true, search = true, title = false, indexed = true, hypertext = false, key = false;
};

class FynDatabaseInfo : public sDatabase {
 public:
  // Of the client that uses it.
  virtual FynErrorHandler& handler() const = 0;
  // The rest is for open ones.
  virtual bool hasSettings() const { return true; }
  virtual const VykString& name() const = 0;
  // Relative names of containers begin in its directory.
  virtual const VykString& path() const = 0;
  // Field n stands at n - 1. What this client may not show or search isn't marked so; every client indexes
  // the same.
  virtual std::span<const FynField> fields() = 0;
  virtual const FynSchema& schema() const = 0;
  // Stays in use as long as somebody holds a reference.
  virtual FynLanguageSystem& languageSystem() = 0;
};

// Formats and views belong to all clients, but a reader or a view reports to the client that reads.
inline FynErrorHandler* FynHandlerOf(FynDatabaseInfo* database, FynErrorHandler* ofClass) {
  return database ? &database->handler() : ofClass;
}
