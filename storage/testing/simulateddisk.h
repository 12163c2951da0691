// For tests: a disk in memory, in place of the operating system's files while the object lives.
//
// It keeps a record of every write, change of length and sync. From that it can tell what a file holds when
// the world stops after the nth of them: the process is killed (everything written is there), or the power
// goes (what was synced is there; of the rest nothing, or for each sector any state that it went through). It
// can also let operations fail, as a full or broken disk does. After a sync that failed the next one does not
// try again: what was written before is safe only when it is written once more.
//
// Other processes are other objects with the file open. `meanwhile` lets them work in the midst of a call.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <new>
#include <random>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "platform/w32file.h"

class SimulatedDisk : public VykFileSystem {
 public:
  using Files = std::map<std::string, std::string>;
  enum class Cut { process, power, powerInPart };

  SimulatedDisk() : previous_(replace(this)) {}
  ~SimulatedDisk() override { replace(previous_); }
  SimulatedDisk(const SimulatedDisk&) = delete;
  SimulatedDisk& operator=(const SimulatedDisk&) = delete;

  // The content of a file, for looking at it or damaging it.
  std::string& operator[](const std::string& name) { return file(name)->content; }

  Files files() const {
    Files result;
    for (const auto& [name, file] : files_) result[name] = file->content;
    return result;
  }

  // Writes, changes of length and syncs since the record began.
  std::size_t operations() const { return operations_.size(); }
  std::size_t syncs() const {
    return static_cast<std::size_t>(std::ranges::count(operations_, Operation::sync, &Operation::kind));
  }
  // Everything so far is safely on the disk; the record begins anew.
  void settle() {
    operations_.clear();
    settled_ = files();
  }
  // Puts other files on the disk. Files that are still open belong to the old ones.
  void replaceFiles(const Files& files) {
    files_.clear();
    for (const auto& [name, content] : files) file(name)->content = content;
    settle();
  }

  // What another disk held when a process was killed after `count` operations. What was not synced by then
  // still is not.
  void continueAfter(const SimulatedDisk& other, std::size_t count) {
    replaceFiles(other.after(count, Cut::process));
    settled_ = other.settled_;
    operations_.assign(other.operations_.begin(),
                       other.operations_.begin() + static_cast<std::ptrdiff_t>(count));
  }

  // What is on the disk when the world stops after `count` operations.
  Files after(std::size_t count, Cut cut, unsigned seed = 0) const {
    Files result = settled_;
    for (auto& [name, content] : result) {
      std::mt19937 random(seed);
      std::string written = content;
      // Each sector holds what it held at a moment of its own.
      std::map<std::size_t, std::size_t> moments;
      for (std::size_t begin = 0, end = 0; end <= count; ++end) {
        const Operation* sync = end < count ? &operations_[end] : nullptr;
        if (sync && (sync->file != name || sync->kind < Operation::sync)) continue;
        std::set<std::size_t> changed;
        apply(begin, end, name, written, [&](std::size_t, std::size_t sector) {
          changed.insert(sector);
          return true;
        });
        for (const std::size_t sector : changed) {
          std::size_t& moment = moments[sector];
          if (sync && sync->kind == Operation::sync) {
            moment = end;
          } else if (cut == Cut::powerInPart) {
            moment += random() % (end - moment + 1);
          }
        }
        begin = end;
      }
      if (cut == Cut::process) {
        content = written;
      } else {
        apply(0, count, name, content,
              [&](std::size_t i, std::size_t sector) { return i < moments[sector]; });
      }
    }
    return result;
  }

  // Operations fail from the nth one on, `count` of them.
  void failFrom(std::size_t n, std::size_t count) {
    firstFailure_ = n;
    failures_ = count;
  }
  bool hasFailed() const { return failed_; }
  // Memory runs out in the nth operation.
  void exhaustMemoryAt(std::size_t n) { exhausted_ = n; }
  // Called before each operation, behind each new mark and before each question for marks.
  std::function<void()> meanwhile;

  VykMsg* create(const VykString& name, Access, std::unique_ptr<VykAbsBinaryFile>& opened) override {
    if (!exists(name)) return VykError(VYK_FAILED_FILE_CREATE, name);
    settled_[name.c_str()];
    return open(file(name.c_str()), true, opened);
  }
  VykMsg* open(const VykString& name, bool writable, std::unique_ptr<VykAbsBinaryFile>& opened) override {
    const auto found = files_.find(name.c_str());
    if (found == files_.end()) return VykError(VYK_FAILED_FILE_OPEN, name);
    return open(found->second, writable, opened);
  }
  VykMsg* exists(const VykString& name) override {
    return files_.contains(name.c_str()) ? nullptr : VykError(VYK_NO_SUCH_FILE, name);
  }
  VykMsg* rename(const VykString& from, const VykString& to) override {
    const auto found = files_.extract(from.c_str());
    if (!found) return VykError(VYK_FAILED_FILE_RENAME, from, to);
    files_[to.c_str()] = found.mapped();
    return nullptr;
  }
  VykMsg* remove(const VykString& name) override {
    return files_.erase(name.c_str()) ? nullptr : VykError(VYK_FAILED_FILE_REMOVE, name);
  }

 private:
  static constexpr std::size_t sectorSize = 512;
  static constexpr std::uint64_t size = 64 * 1024 * 1024;

  struct File {
    std::string name;
    std::string content;
    const void* owner = nullptr;
    std::set<std::pair<std::uint32_t, const void*>> marks;
  };
  struct Operation {
    enum Kind { write, length, failed, sync, failedSync } kind;
    std::string file;
    std::size_t at = 0;  // or the new length
    std::string bytes;
  };

  class OpenFile : public VykAbsBinaryFile {
   public:
    OpenFile(SimulatedDisk& disk, std::shared_ptr<File> file, bool writable)
        : disk_(disk), file_(std::move(file)), writable_(writable) {}
    ~OpenFile() override {
      unlock();
      std::erase_if(file_->marks, [&](const auto& mark) { return mark.second == this; });
    }

    VykString name() const override { return file_->name.c_str(); }
    VykMsg* getLength(VykFileOffset& length) override {
      length = VykFileOffset(file_->content.size());
      return nullptr;
    }
    VykMsg* setLength(const VykFileOffset& length) override {
      if (!writable_ || length.magnitude() > size ||
          !disk_.record({Operation::length, name().c_str(), length.magnitude(), {}})) {
        return VykError(VYK_FAILED_FILE_TRUNCATE, name(), length);
      }
      file_->content.resize(length.magnitude());
      return nullptr;
    }
    VykMsg* modificationTime(std::int32_t& time) override {
      time = 0;
      return nullptr;
    }
    VykMsg* flush() override {
      return disk_.record({Operation::sync, name().c_str(), 0, {}}) ? nullptr
                                                                    : VykError(VYK_FAILED_FILE_FLUSH, name());
    }
    VykMsg* readUpTo(const VykFileOffset& at, void* buffer, std::size_t count, std::size_t& got) override {
      const std::string& content = file_->content;
      got = at.magnitude() < content.size() ? content.copy(static_cast<char*>(buffer), count, at.magnitude())
                                            : 0;
      return nullptr;
    }
    VykMsg* write(const VykFileOffset& at, const void* buffer, std::size_t count,
                  std::size_t& done) override {
      done = 0;
      std::string bytes(static_cast<const char*>(buffer), count);
      if (!writable_ || at.magnitude() + count > size ||
          !disk_.record({Operation::write, name().c_str(), at.magnitude(), bytes})) {
        return VykError(VYK_FAILED_FILE_WRITE, name(), at, count);
      }
      std::string& content = file_->content;
      content.resize(std::max(content.size(), at.magnitude() + count));
      content.replace(at.magnitude(), count, bytes);
      done = count;
      return nullptr;
    }
    bool tryLock() override {
      if (file_->owner && file_->owner != this) return false;
      file_->owner = this;
      return true;
    }
    void unlock() override {
      if (file_->owner == this) file_->owner = nullptr;
    }
    bool setMark(std::uint32_t state) override {
      file_->marks.emplace(state, this);
      disk_.letOthersWork();
      return true;
    }
    void removeMark(std::uint32_t state) override { file_->marks.erase({state, this}); }
    bool isMarkedBefore(std::uint32_t state) override {
      disk_.letOthersWork();
      return std::ranges::any_of(file_->marks,
                                 [&](const auto& mark) { return mark.first < state && mark.second != this; });
    }

   private:
    SimulatedDisk& disk_;
    std::shared_ptr<File> file_;
    bool writable_;
  };

  std::shared_ptr<File> file(const std::string& name) {
    std::shared_ptr<File>& file = files_[name];
    if (!file) file = std::make_shared<File>(File{name, {}, nullptr, {}});
    return file;
  }
  VykMsg* open(std::shared_ptr<File> file, bool writable, std::unique_ptr<VykAbsBinaryFile>& opened) {
    opened = std::make_unique<OpenFile>(*this, std::move(file), writable);
    return nullptr;
  }
  void letOthersWork() {
    if (meanwhile) meanwhile();
  }
  bool record(Operation operation) {
    letOthersWork();
    const std::size_t n = operations_.size();
    if (n == exhausted_) throw std::bad_alloc();
    operations_.push_back(std::move(operation));
    const bool fails = n >= firstFailure_ && n - firstFailure_ < failures_;
    if (fails) {
      Operation::Kind& kind = operations_.back().kind;
      kind = kind == Operation::sync ? Operation::failedSync : Operation::failed;
    }
    failed_ = failed_ || fails;
    return !fails;
  }

  // Carries out the operations on a file; `reaches` says whether the ith one gets as far as a sector, and at
  // sector -1 whether it changes the length.
  template <typename Reaches>
  void apply(std::size_t from, std::size_t to, const std::string& name, std::string& content,
             Reaches reaches) const {
    std::size_t length = content.size();
    for (std::size_t i = from; i < to; ++i) {
      const Operation& operation = operations_[i];
      if (operation.file != name || operation.kind > Operation::length) continue;
      const bool cuts = operation.kind == Operation::length;
      // A file that is cut holds zeros there when it grows again.
      const std::size_t end =
          cuts ? std::max(operation.at, content.size()) : operation.at + operation.bytes.size();
      content.resize(std::max(content.size(), end));
      for (std::size_t at = operation.at; at < end;) {
        const std::size_t next = std::min(end, (at / sectorSize + 1) * sectorSize);
        if (reaches(i, at / sectorSize)) {
          if (cuts) {
            std::fill(content.begin() + static_cast<std::ptrdiff_t>(at),
                      content.begin() + static_cast<std::ptrdiff_t>(next), '\0');
          } else {
            content.replace(at, next - at, operation.bytes, at - operation.at, next - at);
          }
        }
        at = next;
      }
      if (reaches(i, std::size_t(-1))) length = cuts ? operation.at : std::max(length, end);
    }
    content.resize(length);
  }

  VykFileSystem* previous_;
  std::map<std::string, std::shared_ptr<File>> files_;
  Files settled_;
  std::vector<Operation> operations_;
  std::size_t firstFailure_ = 0;
  std::size_t failures_ = 0;
  std::size_t exhausted_ = std::size_t(-1);
  bool failed_ = false;
};
