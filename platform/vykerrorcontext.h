// VykErrorContext: where messages live and where their texts come from. There is one for the process, made on
// first use.
//
// Texts come from message catalogs: those that the library carries, and those that reader libraries add. The
// newest catalog that has a text for a code answers.
#pragma once

#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <memory>
#include <unordered_map>
#include <vector>

#include "platform/export.h"
#include "platform/vykerror.h"
#include "platform/vykhzk.h"

class VykErrorProcessor;

class FYN_EXPORT VykErrorContext {
 public:
  VykErrorContext();
  ~VykErrorContext();
  VykErrorContext(const VykErrorContext&) = delete;
  VykErrorContext& operator=(const VykErrorContext&) = delete;

  // The message made last; null before the first one.
  VykMsg* lastResult() const;
  // The newest of the processors that a report passes through.
  VykErrorProcessor* firstProcessor() const { return firstProcessor_; }

  void addCatalog(VykHzkCatalog catalog);
  // A code without a text gives one that says so and has room for the parameters.
  const VykString& text(std::int32_t code);

  // Where the library's files are, for whoever asks.
  const VykString& hzkdir() const { return hzkdir_; }
  void hzkdir(const VykString& directory) { hzkdir_ = directory; }

 private:
  friend class VykErrorProcessor;
  friend VykMsg* VykMakeError(VykMsg* cause, std::int32_t code,
                              std::initializer_list<VykMsgParameter> parameters);
  friend VykMsg* VykErrnoError(int number);

  // Puts a message in the next place of the ring: a catalog code, or 0 and an error of the operating system.
  VykMsg* newResult(VykMsg* cause, std::int32_t code, int systemError,
                    std::initializer_list<VykMsgParameter> parameters);

  class Message;
  std::unique_ptr<Message[]> ring_;
  std::uint64_t made_ = 0;
  VykErrorProcessor* firstProcessor_ = nullptr;
  std::unique_ptr<VykErrorProcessor> defaultProcessor_;
  std::vector<VykHzkCatalog> catalogs_;
  std::unordered_map<std::int32_t, VykString> texts_;
  VykString hzkdir_;
};

FYN_EXPORT VykErrorContext* VykGetErrorContext();
// Ends the context and forgets every message; the next use makes a new one.
FYN_EXPORT void VykErrorQuit();
