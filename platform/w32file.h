// Binary files: everything that the engine stores in files of its own goes through here.
//
// VykAbsBinaryFile is an open file addressed by explicit positions, without a position of its own.
// VykFileSystem is the one seam between the engine and the operating system's files: a test puts a file
// system of its own behind it to fill the disk, cut the power or watch what is written.
//
// In a name '\\' separates directories as '/' does, except where a file really has a name with a '\\' in it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string_view>

#include "platform/export.h"
#include "platform/vykerror.h"
#include "platform/vykfileoffset.h"
#include "platform/vykstring.h"

// Only the magnitude of a position counts. Deleting the object closes the file.
class FYN_EXPORT VykAbsBinaryFile {
 public:
  VykAbsBinaryFile() = default;
  VykAbsBinaryFile(const VykAbsBinaryFile&) = delete;
  VykAbsBinaryFile& operator=(const VykAbsBinaryFile&) = delete;
  virtual ~VykAbsBinaryFile() = default;

  virtual VykString name() const = 0;
  virtual VykMsg* getLength(VykFileOffset& length) = 0;
  // As it was when the file was opened.
  virtual VykFileOffset openedLength() {
    VykFileOffset length;
    getLength(length);
    return length;
  }
  // Cuts the file or extends it with zero bytes.
  virtual VykMsg* setLength(const VykFileOffset& length) = 0;
  // When the file was last written, in seconds since 1970-01-01.
  virtual VykMsg* modificationTime(std::int32_t& time) = 0;
  // Whether the name still leads to this file.
  virtual bool isNamed() { return true; }
  // The same, and nobody has changed the file since it was opened.
  virtual bool unchanged() { return true; }
  // Returns when the bytes and the length are on the disk.
  virtual VykMsg* flush() = 0;
  // Reads what there is, up to `count` bytes; `got` is less than that only at the end of the file.
  virtual VykMsg* readUpTo(const VykFileOffset& at, void* buffer, std::size_t count, std::size_t& got) = 0;
  // Writes all of it, extending the file where needed; after a failure `done` says how much was written.
  virtual VykMsg* write(const VykFileOffset& at, const void* buffer, std::size_t count,
                        std::size_t& done) = 0;
  // Takes the file for this object until `unlock` or its end, against every other object and process. False
  // when it is taken already. Reading and writing do not ask for it.
  virtual bool tryLock() = 0;
  virtual void unlock() = 0;

  // A mark tells others that this object uses the state of the file with that number. Any number of objects
  // may set the same one; each goes with its object, and with the process. After a fork the child marks and
  // locks for itself, and what the parent set stays the parent's.
  virtual bool setMark(std::uint32_t /*state*/) { return true; }
  virtual void removeMark(std::uint32_t /*state*/) {}
  // Whether another object has marked an older state.
  virtual bool isMarkedBefore(std::uint32_t /*state*/) { return false; }

  // Lets those open this new file who may open the one with that name, as far as the user can do it.
  virtual void takeRightsOf(const VykString& /*name*/) {}

  // Reads exactly `count` bytes; fewer is the failure VYK_EOF, with those that there were in the buffer.
  VykMsg* read(const VykFileOffset& at, void* buffer, std::size_t count, std::size_t& got);
  VykMsg* read(const VykFileOffset& at, void* buffer, std::size_t count);
  VykMsg* write(const VykFileOffset& at, const void* buffer, std::size_t count);
};

class VykFileSystem {
 public:
  // The rights of a new file: what the user's umask gives, or the user alone.
  enum class Access { shared, userOnly };

  virtual ~VykFileSystem() = default;

  // Makes a new file and opens it for reading and writing; fails when there is anything of that name.
  virtual VykMsg* create(const VykString& name, Access access, std::unique_ptr<VykAbsBinaryFile>& file) = 0;
  // Only regular files are opened.
  virtual VykMsg* open(const VykString& name, bool writable, std::unique_ptr<VykAbsBinaryFile>& file) = 0;
  // Null when there is something of that name; VYK_NO_SUCH_FILE when its directory holds none. Where no file
  // has the exact name, '*' and '?' in its last part stand for any characters.
  virtual VykMsg* exists(const VykString& name) = 0;
  // Replaces a file that has the new name; across file systems it copies. Returns when the change is on the
  // disk: after a power cut the new name leads to the whole old file or the whole new one.
  virtual VykMsg* rename(const VykString& from, const VykString& to) = 0;
  virtual VykMsg* remove(const VykString& name) = 0;

  static VykFileSystem& current();
  // For tests: puts another one in place (null: the operating system's) and returns the one that was.
  static VykFileSystem* replace(VykFileSystem* other);
};

// On failure `file` stays as it was; a new file whose first length cannot be had stays on the disk.
FYN_EXPORT VykMsg* VykBinaryFileCreate(const char* name, std::unique_ptr<VykAbsBinaryFile>& file,
                                       std::int32_t initialKB = 0,
                                       VykFileSystem::Access access = VykFileSystem::Access::shared);
FYN_EXPORT VykMsg* VykBinaryFileOpenRead(const char* name, std::unique_ptr<VykAbsBinaryFile>& file);
FYN_EXPORT VykMsg* VykBinaryFileOpenReadWrite(const char* name, std::unique_ptr<VykAbsBinaryFile>& file);
FYN_EXPORT VykMsg* VykFileExists(const char* name);
FYN_EXPORT VykMsg* VykFileRename(const char* from, const char* to);
// Destructors call it, too: without memory the file stays.
FYN_EXPORT VykMsg* VykFileRemove(const char* name) noexcept;

// Writes the bytes that `source` holds at the call to `target`, from position `at` on.
VykMsg* VykCopyBytes(VykAbsBinaryFile& source, VykAbsBinaryFile& target, const VykFileOffset& at);

// Whether a name fits a pattern in which '*' stands for any characters and '?' for one; "*.*" fits every
// name.
bool VykFitsWildcards(std::string_view name, std::string_view pattern);
