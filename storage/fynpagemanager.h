// FynPageManager: the paged storage file that holds databases, schemas, language systems and dictionaries.
//
// The file is carved into pages of a few fixed sizes, its page sets. Structures allocate, read, write and
// free pages by their page ids and find their roots through named records. All changes happen in a write
// transaction; one writer at a time, in any process, may run one. A committed page is never overwritten
// before the transaction that replaces it has been committed, so the committed state survives a crash at any
// moment.
//
// A reader keeps the state that it began with, whatever is committed meanwhile: a page that a commit gives up
// is free for a writer as soon as nobody reads a state older than that commit. A writer that starts waits a
// little for such readers; then it takes what is free all the same, and new pages from the end of the file.
// So a read transaction that never ends makes every write start wait, and lets the file grow by all that is
// written. To begin one costs a few microseconds.
//
// The file doesn't say which commit gave up a page. To a writer that starts after another object's commit it
// was that one: where writers take turns while somebody always reads for longer than they wait, the file
// grows as if one transaction never ended.
//
// Free pages are cut and joined as they are needed. For that a write transaction writes the list of all of
// them when it is ready, and reads it when it starts after another object's: each takes a millisecond or so
// for 10,000.
//
// After a fork the child's objects work as if they had been opened anew; a write transaction stays the
// parent's.
//
//   start(fynWrite); allocate, put, setKey ...; readyCommit(); commit();      or abort() at any point before
//   start(fynRead); get, getKey ...; commit();
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <sys/types.h>
#include <vector>

#include "platform/vykerror.h"
#include "platform/w32file.h"
#include "storage/fynbufferpagepool.h"
#include "storage/fynfreepages.h"
#include "storage/fynfreepagetable.h"
#include "storage/fynpageheaders.h"
#include "storage/fynpageid.h"
#include "storage/fynroot.h"

// The mode of an open file and of a transaction.
enum FynMode : std::uint32_t { fynRead = 0, fynWrite = 1, fynNoMode = 3 };

// What `start` and `transState` answer.
enum FynTransResult {
  qoTransError = 0,
  qoTransSuccess = 1,             // started; as the state of a file: no transaction runs on it
  qoTransThisProcessExist = 2,    // this object already runs a transaction
  qoTransExternalWriteExist = 3,  // another writer is at work, or was interrupted before it was ready
  qoTransReadyCommitExist = 4,    // a transaction is ready: it may be rolled forward or back
  qoTransMustCommit = 5,          // these two come from the database, whose files may disagree
  qoTransMustRollback = 6,
};

// How a new storage file is laid out.
struct FynPageManagerLayout {
  // Page sizes; none: pages are only appended, at exactly the size asked for.
  std::vector<std::uint32_t> pageSets;
  std::uint32_t freeTableCapacity = 22;  // offsets that one page of a free table holds
  std::uint32_t alignment = 0;  // 0 or a power of two; every page set divides it or is a multiple of it
  std::int32_t initialKB = 0;   // the file is never cut below this length
};

// What one page set of a file amounts to.
struct FynPageStats {
  std::uint32_t size;      // of its pages
  std::uint32_t free;      // pages that are free
  std::uint32_t overhead;  // bytes of the pages that list them
};

class FynPageManager : public FynRoot {
 public:
  // Makes the file, which must not exist, and opens it for writing. The file grows by at least `extendKB` at
  // a time.
  FynPageManager(const VykString& name, const FynPageManagerLayout& layout, std::uint32_t extendKB);
  // Opens an existing file.
  FynPageManager(const VykString& name, FynMode mode, std::uint32_t extendKB);
  ~FynPageManager() override;
  FynPageManager(const FynPageManager&) = delete;
  FynPageManager& operator=(const FynPageManager&) = delete;

  const VykString& fileName() const { return name_; }
  bool isNamed() const { return file_->isNamed(); }
  // For a writer: whether the name still leads to the file that holds his changes.
  bool isInPlace();

  // Transactions.
  FynTransResult start(FynMode mode);
  // Files that change together have the same commit: the highest `nextCommit` of any. Without one it is this
  // file's own.
  [[nodiscard]] VykMsg* readyCommit(const FynCommit& commit = {});
  // What a commit would be known by at this moment.
  FynCommit nextCommit() const;
  [[nodiscard]] VykMsg* commit();
  VykMsg* abort();
  // Ends a write transaction for this object, but leaves it on the disk as it is, for `recover` or `restore`.
  void leave();
  // `commitTime` gets the time of the ready transaction, or else of the last commit.
  FynTransResult transState(std::uint32_t* commitTime = nullptr);
  // What an interrupted transaction left behind: `restore` rolls it back, `recover` rolls one that was ready
  // forward, or only makes sure that it is ready on the disk, too. Where none was left, `restore` makes sure
  // that the last commit is on the disk.
  [[nodiscard]] VykMsg* restore();
  [[nodiscard]] VykMsg* recover(bool staysReady = false);
  // fynNoMode when none runs.
  FynMode transactionMode() const {
    return state_ == State::idle ? fynNoMode : state_ == State::reading ? fynRead : fynWrite;
  }
  bool inTransaction() const { return state_ != State::idle; }

  // Pages. Offsets and lengths are within the page.
  [[nodiscard]] VykMsg* allocate(std::uint32_t size, FynPageId& page);
  // A page that cannot be freed is lost; the rest of the file does not suffer.
  VykMsg* deallocate(const FynPageId& page);
  [[nodiscard]] VykMsg* get(const FynPageId& page, std::uint32_t offset, void* buffer, std::uint32_t length);
  [[nodiscard]] VykMsg* put(const FynPageId& page, std::uint32_t offset, const void* buffer,
                            std::uint32_t length);
  bool isLastPage(const FynPageId& page, std::uint32_t& size) const;
  [[nodiscard]] VykMsg* resizeLastPage(FynPageId& page, std::uint32_t size);

  // Named records. A key matches only a key of the same length and bytes; most callers count their
  // terminating zero. An existing record keeps its length.
  [[nodiscard]] VykMsg* setKey(std::string_view key, const void* data, std::uint32_t dataLength);
  // `dataLength` is the room at `data` on entry and the record's length afterwards; a record that does not
  // fit fails.
  [[nodiscard]] VykMsg* getKey(std::string_view key, void* data, std::uint32_t& dataLength);
  [[nodiscard]] VykMsg* getKeyAt(std::uint32_t n, VykString& key, std::vector<unsigned char>& data);

  // What other processes did. True once after each commit that is newer than `commitTime`, which then
  // receives it.
  bool headerChanged(std::uint32_t& commitTime);
  // The commit of the state that this object has seen since `start` or left with `commit`. What a caller
  // keeps in memory of the file belongs to that state: `headerChanged` may already tell of the next one.
  const FynCommit& seenCommit() const { return interop_.commit; }
  // Of the file, which tells it from others of its name.
  std::uint32_t creationTime() const { return header_.creationTime; }
  bool refresh();

  // The name kept in the file; outside a write transaction nothing happens.
  [[nodiscard]] VykMsg* setName(const VykString& name);

  // Figures.
  VykFileOffset length() const { return logicalEnd_; }  // the end of the last page
  std::uint32_t alignSize() const { return header_.alignment; }
  bool noPageSets() const { return header_.noPageSets != 0; }
  std::uint32_t freeBytes() const;
  std::uint32_t numPageSets() const { return static_cast<std::uint32_t>(interop_.pageSets.size()); }
  [[nodiscard]] VykMsg* pageSetStats(std::vector<FynPageStats>& stats);
  // The size of the page that `allocate` would give.
  [[nodiscard]] VykMsg* pageSetSize(std::uint32_t size, std::uint32_t& pageSize) const;

 private:
  // Of this object. A write transaction that has failed half-way can only be aborted. Messages tell the
  // numbers.
  enum class State : std::uint32_t { idle = 1, writing = 2, reading = 3, ready = 4, failed = 5 };

  // Headers (fynpagemanager.cpp).
  [[nodiscard]] VykMsg* layOut(const FynPageManagerLayout& layout);
  [[nodiscard]] VykMsg* create();
  void makePool();
  [[nodiscard]] VykMsg* readFileHeader(FynPageManagerHeader& header);
  [[nodiscard]] VykMsg* readInteropHeader(const FynPageManagerHeader& header, const FynPageId& page,
                                          FynPageManagerInteropHeader& interop);
  [[nodiscard]] VykMsg* readHeaders(bool pending, FynPageManagerHeader& header,
                                    FynPageManagerInteropHeader& interop);
  [[nodiscard]] VykMsg* refreshHeaders();
  [[nodiscard]] VykMsg* writeFileHeader(const FynPageManagerHeader& header);
  [[nodiscard]] VykMsg* saveFileHeader(const FynPageManagerHeader& header);
  [[nodiscard]] VykMsg* writeShadow(const FynPageId& page, const FynCommit& commit);
  [[nodiscard]] VykMsg* checkPage(const FynPageId& page) const;
  [[nodiscard]] VykMsg* checkBytes(const FynPageId& page, std::uint32_t offset, std::uint32_t length) const;

  // Transactions (fynpagetransactions.cpp).
  bool lockFile() { return openMode_ != fynWrite || file_->tryLock(); }
  bool lockLeftFile();
  void endTransaction();
  void forgetTransaction();
  [[nodiscard]] VykMsg* checkWritable() const;
  [[nodiscard]] VykMsg* invalidState() const;
  [[nodiscard]] VykMsg* startRead();
  void endRead();
  [[nodiscard]] VykMsg* startWrite();
  [[nodiscard]] VykMsg* startShadow();
  [[nodiscard]] VykMsg* prepareCommit(const FynCommit& commit);
  [[nodiscard]] VykMsg* markReady(const FynPageId& shadowPage);
  [[nodiscard]] VykMsg* promoteShadow(const FynPageManagerHeader& header, const FynCommit& commit);
  [[nodiscard]] VykMsg* dropShadow();
  [[nodiscard]] VykMsg* cutFile(const VykFileOffset& length);
  FynTransResult fileState(FynPageManagerHeader& header, FynPageManagerInteropHeader& interop);

  // Pages (fynpageallocation.cpp).
  [[nodiscard]] VykMsg* allocateAtEnd(FynPageId& page);
  [[nodiscard]] VykMsg* extendFile(const VykFileOffset& end);
  void loseBytes(std::uint64_t count);

  // Lists of free pages (fynfreepagetable.cpp).
  [[nodiscard]] VykMsg* readDirectory(std::vector<FynFreePageTable>& tables);
  [[nodiscard]] VykMsg* tablePageAt(const VykFileOffset& offset, FynPageId& page) const;
  [[nodiscard]] VykMsg* checkFreePage(const FynPageId& page) const;
  [[nodiscard]] VykMsg* findFreePages();
  [[nodiscard]] VykMsg* readFreePages();
  [[nodiscard]] VykMsg* readTable(std::size_t set, const FynFreePageTable& table);
  [[nodiscard]] VykMsg* saveFreePages();
  [[nodiscard]] VykMsg* takeTablePages();
  [[nodiscard]] VykMsg* writeTable(std::span<const std::uint64_t> offsets, std::vector<FynPageId>& pages,
                                   FynFreePageTable& table);

  // Named records (fynkeypage.cpp).
  [[nodiscard]] VykMsg* readKeyPage(std::vector<unsigned char>& page);
  [[nodiscard]] VykMsg* nextKey(FynPackedBuffer& records, std::string_view& key,
                                std::span<unsigned char>& data) const;
  [[nodiscard]] VykMsg* findKey(std::string_view key, std::vector<unsigned char>& page,
                                std::span<unsigned char>& data);

  // The pages that a state of the file leaves unused. A write transaction begins by freeing those that no
  // reader needs any more. What is read from the file's lists counts as given up by the commit that made the
  // state.
  struct GivenUpPage {
    FynPageId page;
    std::uint32_t time;  // the earliest that its commit can have
  };
  struct UnusedPages {
    std::optional<FynCommit> commit;  // that made the state
    FynFreePages free;
    std::vector<GivenUpPage> givenUp;   // in the order of their commits
    FynFreePages all;                   // both, joined, as the file lists them
    std::vector<FynPageId> tablePages;  // on which it does
  };

  VykString name_;
  std::unique_ptr<VykAbsBinaryFile> file_;
  FynMode openMode_ = fynNoMode;
  std::uint32_t extension_;  // bytes by which the file grows at least
  FynPageManagerHeader header_;
  FynPageManagerInteropHeader interop_;
  FynBufferPagePool pool_;

  State state_ = State::idle;
  pid_t process_ = 0;             // that runs the transaction
  std::uint32_t mark_ = 0;        // the state that others know to be read here
  bool keyPageMoved_ = false;     // to a page of this transaction
  FynCommit shadowCommit_;        // that the shadow page bears
  FynCommit syncedCommit_;        // the last commit that is known to be on the disk
  VykFileOffset logicalEnd_;      // of the last page
  VykFileOffset physicalLength_;  // of the file
  UnusedPages unused_;            // as a commit has left them; an abort changes nothing
  UnusedPages nextUnused_;        // as the running write transaction will
  std::vector<unsigned char> buffer_;
};
