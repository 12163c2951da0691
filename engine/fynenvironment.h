// FynEnvironment: one client of the library: its callbacks, settings, databases and searches.
//
// The handle that an application gets is the environment itself. It passes as a database too and then stands
// for all open ones; `FynMembers` tells which they are.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "engine/fynclientdatabase.h"
#include "engine/fynsharedenvironment.h"
#include "query/results/fynhistorylist.h"

class FynEnvironment final : public sEnvironment, public FynClient {
 public:
  using Interrupt = int (*)();

  struct Start {
    FynMessageCallbacks callbacks;
    Interrupt interrupt = nullptr;
    VykString libraryDirectory, temporaryDirectory, listFile;
  };
  // Null for a failure, which is reported.
  static std::unique_ptr<FynEnvironment> create(const Start& start);
  ~FynEnvironment() override;

  FynErrorHandler& handler() const override { return *errHandler(); }
  FynEnvironmentSchema& settings() const override { return *settings_; }
  FynInterrupt interrupt() const override { return FynInterrupt(interrupt_); }
  void setCallbacks(const FynMessageCallbacks& callbacks, Interrupt interrupt);
  // What joins the words of a query, and whether they stand for their stems: for all databases.
  bool setSearching(std::int32_t operation, std::int32_t stemming);
  // Gives the temporary files new names, and lets the open databases see to theirs.
  bool reinit();

  // False, and a message, in a callback of a call that works with this client or its databases.
  bool isFree() { return FynApiCall::take(user) || FynApiCall::refuse({}); }
  // The same in a callback of any call that began when the client was there: also one that works with nothing
  // has messages for it.
  bool mayEnd() const { return !FynApiCall::isWithin(madeIn_) || FynApiCall::refuse({}); }
  FynApiCall::User user = 0;

  FynHistoryList& history() { return *history_; }

  // The databases that this client knows by name, in their order.
  const std::vector<std::unique_ptr<FynClientDatabase>>& databases() const { return databases_; }
  std::int32_t listCursor = 0;
  // In any case of letters; null when there is none.
  FynClientDatabase* find(std::string_view name) const;
  std::int32_t placeOf(const FynClientDatabase& database) const;
  // Null, with a message, for a name that is there already or is too long, and while the client leaves.
  FynClientDatabase* add(const VykString& name, const VykString& path, const VykString& definitionFile);
  // The database is closed; its files stay.
  bool remove(const FynClientDatabase* database);
  bool writeList() const;

 private:
  explicit FynEnvironment(const Start& start);
  VykMsg* join(const Start& start);
  bool openFiles();
  bool readList();
  VykString temporaryFile(std::int32_t key) const;

  const FynApiCall::User madeIn_ = FynApiCall::current();
  FynMessageCallbacks callbacks_;
  Interrupt interrupt_;
  VykString listFile_;
  FynErrorHandler client_;
  VykPointer<FynSharedEnvironment> shared_;
  VykPointer<FynEnvironmentSchema> settings_;
  bool usesOverflowFile_ = false;
  bool isLeaving_ = false;
  std::unique_ptr<FynHistoryList> history_;
  std::vector<std::unique_ptr<FynClientDatabase>> databases_;
};

// What a function needs of a database: all of it, or no more than the settings. These are there already when
// formats are told that it is opened, and still when they are told that it is closed; and callbacks may have
// them while a call is at work on the rest.
enum class FynNeeds { all, settings };

// Null, and a message, for a closed database, for one that another call has, and for what is none.
FynClientDatabase* FynFindOpenDatabase(sDatabase* handle, FynNeeds needs = FynNeeds::all);

// The databases behind a handle: the one, or all open ones of an environment. None, and a message, for
// anything else, and where another call has one of them.
class FynMembers {
 public:
  explicit FynMembers(sDatabase* handle, FynNeeds needs = FynNeeds::all);

  bool isEnvironment() const { return isEnvironment_; }
  std::size_t size() const { return members_.size(); }
  auto begin() const { return members_.begin(); }
  auto end() const { return members_.end(); }
  // The sum of what a function gives for each.
  template <typename Function>
  std::int32_t sum(Function function) const {
    std::int32_t total = 0;
    for (FynClientDatabase* member : members_) total += function(*member);
    return total;
  }

 private:
  std::vector<FynClientDatabase*> members_;
  bool isEnvironment_ = false;
};
