// For measurements of whole databases beside SQLite's full-text index: the documentation of the Linux kernel,
// about 5,100 files of English, and a client of the library.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <sqlite3.h>
#include <string>
#include <vector>

#include "engine/api/fyn24b.h"
#include "engine/api/testing/installeddefaults.h"
#include "platform/testing/temporarydirectory.h"

// Gives both sides of a comparison the same texts and a small wrapper each: Client for the
// library, Fts5 for SQLite. Texts fixes the order of the files, and with it their numbers. A
// Client makes its database with create, fills it through change and drops it with remove before
// the next create, since the name is fixed. Failures that are checked end the process through
// stop, so callers get no error to handle.
[[noreturn]] inline void stop(const char* text) {
  std::fputs(text, stderr);
  std::abort();
}

inline std::string contentOf(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  // A file that can't be opened gives an empty string.
  return {std::istreambuf_iterator<char>(file), {}};
}

// The files, and their size together.
struct Texts {
  Texts() {
    const char* directory = std::getenv("FYN_TEXTS");
    if (!directory) stop("FYN_TEXTS must name a directory of texts: see script/bench\n");
    for (const auto& entry : std::filesystem::recursive_directory_iterator(directory)) {
      if (!entry.is_regular_file()) continue;
      files.push_back(entry.path());
      bytes += static_cast<std::int64_t>(entry.file_size());
    }
    // A directory is walked in no fixed order; sorting gives a text the same number in every run
    // over the same files.
    std::sort(files.begin(), files.end());
  }
  std::vector<std::string> files;
  std::int64_t bytes = 0;
};

inline const Texts& texts() {
  static const Texts texts;
  return texts;
}

// A client whose defaults are those of the library but for one line.
class Client {
 public:
  explicit Client(int line, const std::string& text) {
    // The defaults must lie in the directory before sInit is pointed at it.
    installWithDefaults(directory_, {{line, text}});
    sINITtag client{};
    client.version = FYN24B_VERSION;
    client.warningCallback = client.internalCallback = [](char* message) { std::fputs(message, stderr); };
    environment_ = sInit(directory_.path().c_str(), nullptr, directory_.path().c_str(), &client);
    if (!environment_) stop("The library can't be started.\n");
  }
  // This runs before directory_ is destroyed, so the environment quits while its files still
  // exist.
  ~Client() { sQuit(environment_); }

  sEnvironment* environment() const { return environment_; }
  sDatabase* create(const std::string& definition) const {
    directory_.write("bench.def", definition);
    sDBSTATtag status{};
    std::strcpy(status.name, "bench");
    // copy() writes no terminating zero; the cleared struct and the byte held back supply it.
    directory_.path("bench").copy(status.path, sizeof status.path - 1);
    if (!sCreateDB(environment_, nullptr, &status)) stop("The database can't be made.\n");
    return status.handle;
  }
  void open() const {
    sDBSTATtag status{};
    if (!sOpenDB(environment_, "bench", nullptr, 1, &status)) stop("The database can't be opened.\n");
  }
  void remove(sDatabase* database) {
    sCloseDB(database);
    sDelIndexDB(environment_, "bench");
    sDelDBL(environment_, "bench");
  }
  std::int64_t fileSize() const {
    return static_cast<std::int64_t>(std::filesystem::file_size(directory_.path("bench.db")));
  }

 private:
  TemporaryDirectory directory_;
  sEnvironment* environment_;
};

// Calls `add(transaction)` in a transaction of its own.
template <typename Add>
void change(sDatabase* database, Add&& add) {
  int result = 0;
  sTRANStag* transaction = sStartTransDB(database, 1, &result);
  if (!transaction) stop("No transaction.\n");
  add(transaction);
  // The commit is tried only when processing succeeded.
  if (!sProcessTransDB(transaction) || !sCommitTransDB(transaction, nullptr)) stop("Not committed.\n");
}

// SQLite's full-text index of texts by their numbers, without the texts.
class Fts5 {
 public:
  Fts5() {
    sqlite3_open(path_.c_str(), &database_);
    execute("create virtual table texts using fts5(text, content='')");
    prepare("insert into texts(rowid, text) values (?, ?)", insert_);
    // A contentless table can't look up the old words, so FTS5's 'delete' command needs the text
    // again to find the entries to take out.
    prepare("insert into texts(texts, rowid, text) values ('delete', ?, ?)", remove_);
  }
  ~Fts5() {
    // sqlite3_close refuses to close while statements are still open, so they go first.
    sqlite3_finalize(insert_);
    sqlite3_finalize(remove_);
    sqlite3_close(database_);
  }
  Fts5(const Fts5&) = delete;
  Fts5& operator=(const Fts5&) = delete;

  sqlite3* database() const { return database_; }
  std::int64_t fileSize() const { return static_cast<std::int64_t>(std::filesystem::file_size(path_)); }
  void execute(const char* sql) const {
    if (sqlite3_exec(database_, sql, nullptr, nullptr, nullptr) != SQLITE_OK) stop(sqlite3_errmsg(database_));
  }
  void insert(int number, const std::string& text) const { run(insert_, number, text); }
  // The text must be the one that was inserted.
  void remove(int number, const std::string& text) const { run(remove_, number, text); }

 private:
  void prepare(const char* sql, sqlite3_stmt*& statement) const {
    if (sqlite3_prepare_v2(database_, sql, -1, &statement, nullptr) != SQLITE_OK)
      stop(sqlite3_errmsg(database_));
  }
  void run(sqlite3_stmt* statement, int number, const std::string& text) const {
    sqlite3_bind_int(statement, 1, number);
    // SQLITE_STATIC makes no copy, so the text must stay unchanged until the step is done.
    sqlite3_bind_text(statement, 2, text.data(), static_cast<int>(text.size()), SQLITE_STATIC);
    if (sqlite3_step(statement) != SQLITE_DONE) stop(sqlite3_errmsg(database_));
    // A statement that has been stepped takes no new bindings until it is reset.
    sqlite3_reset(statement);
  }

  // Must be declared before path_, which is initialised from it.
  TemporaryDirectory directory_;
  const std::string path_ = directory_.path("bench");
  sqlite3* database_ = nullptr;
  sqlite3_stmt *insert_ = nullptr, *remove_ = nullptr;
};
