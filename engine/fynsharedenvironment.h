// FynSharedEnvironment: what all clients of the process share: the directories of the first one, the defaults
// file, the language components, the formats of documents, and the way of reported messages to a client.
//
// The first client makes it and the last one takes it away; after that another may start anew.
#pragma once

#include <vector>

#include "platform/fynerrorprocessor.h"
#include "platform/fynobject.h"
#include "platform/vykreference.h"
#include "schema/fynsystemschema.h"

class FynSharedEnvironment : public VykReference, private FynSchemaHost {
 public:
  // The one of the process, made where there is none yet. The callbacks must stay where they are until the
  // client leaves: messages that belong to no client go to that one which is here longest.
  static VykMsg* join(const FynMessageCallbacks& client, const VykString& libraryDirectory,
                      const VykString& temporaryDirectory, VykPointer<FynSharedEnvironment>& environment);
  void leave(const FynMessageCallbacks& client);
  // After a change of some client's callbacks.
  void updateCallbacks() {
    processor_.callbacks(clients_.empty() ? FynMessageCallbacks() : *clients_.front());
  }

  FynSystemSchema& systemSchema() const { return *schema_; }

 private:
  FynSharedEnvironment(const VykString& libraryDirectory, const VykString& temporaryDirectory);
  ~FynSharedEnvironment() override;
  VykMsg* start();

  VykString libraryDirectory() const override { return libraryDirectory_; }
  VykString temporaryDirectory() const override { return temporaryDirectory_; }

  VykString libraryDirectory_, temporaryDirectory_;
  FynErrorProcessor processor_;
  VykPointer<FynSystemSchema> schema_;
  std::vector<const FynMessageCallbacks*> clients_;
};
