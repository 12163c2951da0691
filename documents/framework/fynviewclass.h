// FynViewClass: one way to make something else of a document, such as lines of its text. Views are stacked on
// a reader until the protocol is there that a caller asks for, under every policy that it asks for:
//
//   FYN_TEXT_LINES_PROTOCOL  FYN_ASCII_POL/FYN_DISP_POL
//       needs lines, under FYN_ASCII_POL to begin with, to which some view adds FYN_DISP_POL
#pragma once

#include <string>

#include "documents/framework/fynclass.h"
#include "documents/framework/fynviewablemixin.h"

class FYN_EXPORT FynViewClass : public FynClass {
 public:
  // Makes the view on what lies beneath it; nothing for a failure.
  virtual FynView createViewOn(const char* protocol, const char* policy, const FynView& lower) = 0;
  // What its views offer: one line of FynViewableMixin::getProtocolPolicyPairs.
  virtual const char* getProtocolPolicyPairs() const = 0;
  // The protocol that must lie beneath.
  virtual const char* getProtocolOn() const = 0;

  static FynViewClass* FirstViewClass() { return static_cast<FynViewClass*>(first(slot)); }
  FynViewClass* nextViewClass() const { return static_cast<FynViewClass*>(next()); }
  static FynViewClass* FindViewClass(const char* name) {
    return static_cast<FynViewClass*>(find(slot, name));
  }

  // The document under the protocol and the policies, of which the first is what the reader offers and the
  // others come in any order; nothing when there is no way. The shortest way is taken, and remembered.
  static FynView CreateViewOn(FynErrorHandler* handler, const char* protocol, const char* policies,
                              const FynView& lower);
  // The same, on a reader that is made for the keys.
  static FynView CreateViewStack(FynErrorHandler* handler, const char* protocol, const char* policies,
                                 const FynRecordKeys& keys, FynDatabaseInfo* database, std::int32_t docid);

  static void Startup(FynDatabaseInfo* database);
  static void Shutdown(FynDatabaseInfo* database);
  // Deletes every class, and forgets the ways.
  static void Destruct();

 protected:
  explicit FynViewClass(FynErrorHandler* handler) : FynClass(handler, slot) {}

 private:
  static constexpr FynResourceSlot slot = fynViewClassesSlot;
};

// A class that is made of texts and plain functions.
class FYN_EXPORT FynGenericViewFactory : public FynViewClass {
 public:
  using CreateFunction = FynView (*)(FynErrorHandler*, const char* protocol, const char* policy,
                                     const FynView& lower);

  FynGenericViewFactory(FynErrorHandler* handler, const char* name, const char* pairs, const char* protocolOn,
                        CreateFunction create)
      : FynViewClass(handler), name_(name), pairs_(pairs), protocolOn_(protocolOn), create_(create) {}

  bool hasName(const char* name) const override { return name_ == name; }
  bool startup(FynDatabaseInfo*) override { return true; }
  bool shutdown(FynDatabaseInfo*) override { return true; }
  FynView createViewOn(const char* protocol, const char* policy, const FynView& lower) override {
    return create_(errHandler(), protocol, policy, lower);
  }
  const char* getProtocolPolicyPairs() const override { return pairs_.c_str(); }
  const char* getProtocolOn() const override { return protocolOn_.c_str(); }

 private:
  std::string name_, pairs_, protocolOn_;
  CreateFunction create_;
};
