// FynStorageFiles: the storage files of one database, which change together or not at all, and the lock file
// beside them.
//
// The first file is the main one, and it decides. It is the last to be ready and the last to be committed, so
// while it is ready all others are, or have been committed. What a dead writer left is settled by that: with
// a ready main file every file goes forward, otherwise every file goes back. A commit is the same in all
// files; by that a reader knows that it has one state of the database.
//
// Writers, creations and recoveries hold the lock file, so there is one of them at a time. It goes when they
// end; one that nobody holds was left by a writer that died.
//
//   open(main); start(fynRead);                  read there which others there are
//   commit(); open(others); start(fynRead);      read all of them
//
//   start(fynWrite); change the files; readyCommit(); commit();    or abort() at any point before
//
//   create(main); create(others); fill them; readyCommit(); commit();    abort() removes them
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "platform/fynerrorhandler.h"
#include "platform/fynprocess.h"
#include "platform/vykerror.h"
#include "platform/vykstring.h"
#include "platform/w32file.h"
#include "storage/fynpagemanager.h"

// What a start did with the transaction of a dead writer.
enum class FynRecovery { none, committed, aborted };

class FynStorageFiles {
 public:
  // Messages call the database by its name; the lock file is `path` with ".lck" behind it. Without
  // `recoversAlone` a lock file that was left over keeps writers out until `rollForward` or `rollBack` is
  // called, unless there is nothing to decide.
  FynStorageFiles(const FynErrorHandler& handler, const VykString& name, const VykString& path,
                  std::uint32_t extendKB, bool recoversAlone = true);
  // Aborts what still runs.
  ~FynStorageFiles();
  FynStorageFiles(const FynStorageFiles&) = delete;
  FynStorageFiles& operator=(const FynStorageFiles&) = delete;

  // The files, which live as long as this object. Only outside of transactions; all have to be open before
  // the first write.
  [[nodiscard]] VykMsg* open(const VykString& name, FynMode mode, FynPageManager*& file);
  // Makes a new file. The first one begins a write transaction, and the others join it. What is left of a
  // creation that was cut off is replaced; any other file of that name is a failure, after which, as after
  // any other, only the abort is left. It removes the files, and this object with them is of no more use.
  [[nodiscard]] VykMsg* create(const VykString& name, const FynPageManagerLayout& layout,
                               FynPageManager*& file);

  // Removes the files from the disk when nobody writes, the main one last: while it is there, the others can
  // be found. What a dead writer left is not settled before, so files that stay are as they were.
  [[nodiscard]] VykMsg* remove();
  // Whether a removal was cut off: then some of the files may have gone.
  bool isRemovalBegun() const;

  // qoTransExternalWriteExist: another writer is at work, or died and left something that is not to be
  // settled here. Other failures are reported, but not that the files disagree because a backup is taking
  // their places, one after another: then they are not in place, and all must be opened anew.
  FynTransResult start(FynMode mode);
  // Whether the names still lead to what was opened: others may have taken it away, or put something else in
  // its place. In a write transaction nobody does who knows the lock file.
  bool areInPlace() const;
  // Whether the state that `start` found is another than this object left or saw last: what memory holds of
  // the files must be read anew.
  bool changed() const { return changed_; }
  FynRecovery recovery() const { return recovery_; }
  // After a failure only the abort is left. Both fail when others have replaced or removed a file meanwhile.
  [[nodiscard]] VykMsg* readyCommit();
  [[nodiscard]] VykMsg* commit();
  // Both begin with this, and it is to be asked before much is written: it fails when others have replaced a
  // file or copied a backup over it, and from then on nothing is written there.
  [[nodiscard]] VykMsg* leaveReplaced();
  // Once one of several files is committed there is only forward: then this fails, and the next start
  // finishes the commit.
  [[nodiscard]] VykMsg* abort();
  // fynNoMode when none runs.
  FynMode transactionMode() const { return mode_; }
  bool inTransaction() const { return mode_ != fynNoMode; }
  bool isNew() const { return isNew_; }      // the transaction makes the files
  bool isReady() const { return isReady_; }  // to commit
  std::uint32_t commitTime() const { return seenCommit().time; }

  // Settle on demand what a dead writer left. qoTransExternalWriteExist: he lives. qoTransMustRollback: there
  // is no commit to be finished; qoTransMustCommit: there is one that can't be undone.
  FynTransResult rollForward();
  FynTransResult rollBack();

 private:
  // The lock file.
  FynTransResult lock(bool& leftOver);
  void unlock(bool keepFile = false);

  FynTransResult startRead();
  void settleAsWriter() const;
  FynTransResult startWrite();
  FynTransResult startAll(FynMode mode);
  void endTransaction();
  void leaveToParent();
  [[nodiscard]] VykMsg* abortAll();
  FynCommit seenCommit() const { return files_.empty() ? FynCommit() : files_.front()->seenCommit(); }
  bool agree() const;
  FynTransResult refuse(VykMsg* cause, std::int32_t number, const VykString& name) const;

  // What dead writers left.
  bool isIdle() const;
  bool isCommittedInPart() const;
  FynTransResult settle(bool leftOver);
  FynTransResult recover(bool forward);
  [[nodiscard]] VykMsg* goForward();
  [[nodiscard]] VykMsg* goBack();
  [[nodiscard]] VykMsg* removeUnfinished(const VykString& name);

  const FynErrorHandler& handler_;
  VykString name_;
  VykString path_, lockName_;
  std::uint32_t extendKB_;
  bool recoversAlone_;
  std::vector<std::unique_ptr<FynPageManager>> files_;  // the main one first
  bool isWritable_ = false;                             // all of them
  std::uint32_t creationTime_ = 0;                      // of the main one when it was opened
  std::unique_ptr<VykAbsBinaryFile> lock_;              // while this object holds it

  pid_t process_ = FynCurrentProcess();  // that runs the transaction
  FynMode mode_ = fynNoMode;
  bool isNew_ = false;
  bool isReady_ = false;
  bool commitHasBegun_ = false;  // there is only forward
  bool changed_ = false;
  FynRecovery recovery_ = FynRecovery::none;
  FynCommit knownCommit_;             // of the state that was seen or left last
  std::uint32_t unfinishedTime_ = 0;  // of the commit in which an earlier creation was cut off
};
