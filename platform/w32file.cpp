#include "platform/w32file.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstdio>
#include <dirent.h>
#include <exception>
#include <fcntl.h>
#include <filesystem>
#include <string>
#include <sys/stat.h>
#include <system_error>
#include <tuple>
#include <unistd.h>
#include <vector>

#include "platform/fynprocess.h"
#include "platform/w32error.h"

namespace {

// The name by which the system knows a file. '\\' is a character like any other where something has such a
// name; elsewhere it separates directories.
std::string systemName(std::string_view name) {
  std::string result(name);
  struct stat status;
  if (name.find('\\') == name.npos || name.size() >= PATH_MAX || ::lstat(result.c_str(), &status) == 0) {
    return result;
  }
  const std::size_t separator = name.find_last_of("/\\");
  return systemName(name.substr(0, separator)).append("/").append(name.substr(separator + 1));
}

std::string directoryOf(const std::string& path) {
  const std::size_t separator = path.rfind('/');
  return separator == path.npos ? "." : path.substr(0, separator + 1);
}

// Waits until the names in a directory are on the disk.
VykMsg* flushDirectory(const std::string& directory) {
  const int handle = ::open(directory.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  // A directory that may not be read, or has moved, cannot be asked, and not every file system can do it.
  if (handle < 0) return errno == EACCES || errno == ENOENT ? nullptr : VykWin32Error();
  VykMsg* cause = ::fsync(handle) != 0 && errno != EINVAL ? VykWin32Error() : nullptr;
  ::close(handle);
  return cause;
}

class VykWin32BinaryFile : public VykAbsBinaryFile {
 public:
  ~VykWin32BinaryFile() override {
    // A child that was forked meanwhile would keep the locks.
    if (hasLocks_) setLock(F_UNLCK, 0, 0);
    if (handle_ >= 0) ::close(handle_);
  }

  // Takes the handle that the system gave. False, with errno set, when it gave none or one of something that
  // is not a regular file.
  bool takeHandle(int handle, const VykString& name) {
    handle_ = handle;
    name_ = name;
    if (handle_ < 0 || ::fstat(handle_, &opened_) != 0) return false;
    if (S_ISREG(opened_.st_mode)) return true;
    errno = S_ISDIR(opened_.st_mode) ? EISDIR : ENOTSUP;
    return false;
  }
  // A new file is on the disk only when its directory is, too.
  void isNewIn(const std::string& directory) {
    std::error_code none;
    newIn_ = std::filesystem::absolute(directory, none).string();  // the process may go elsewhere
  }

  VykString name() const override { return name_; }

  VykMsg* getLength(VykFileOffset& length) override {
    struct stat status;
    if (::fstat(handle_, &status) != 0) return VykError(VykWin32Error(), VYK_FAILED_FILE_STATUS, name_);
    length = VykFileOffset(status.st_size);
    return nullptr;
  }

  VykFileOffset openedLength() override { return VykFileOffset(opened_.st_size); }

  VykMsg* setLength(const VykFileOffset& length) override {
    if (::ftruncate(handle_, static_cast<off_t>(length.magnitude())) == 0) return nullptr;
    return VykError(VykWin32Error(), VYK_FAILED_FILE_TRUNCATE, name_, length);
  }

  VykMsg* modificationTime(std::int32_t& time) override {
    struct stat status;
    if (::fstat(handle_, &status) != 0) return VykError(VykWin32Error(), VYK_FAILED_FILE_STATUS, name_);
    time = static_cast<std::int32_t>(status.st_mtime);
    return nullptr;
  }

  bool isNamed() override {
    struct stat now;
    return isNamed(now);
  }

  bool unchanged() override {
    struct stat now;
    return isNamed(now) && now.st_size == opened_.st_size &&
           nanoseconds(now.st_ctim) == nanoseconds(opened_.st_ctim);
  }

  VykMsg* flush() override {
    VykMsg* cause = ::fdatasync(handle_) == 0 ? nullptr : VykWin32Error();
    if (!cause && !newIn_.empty()) cause = flushDirectory(newIn_);
    if (cause) return VykError(cause, VYK_FAILED_FILE_FLUSH, name_);
    newIn_.clear();
    return nullptr;
  }

  VykMsg* readUpTo(const VykFileOffset& at, void* buffer, std::size_t count, std::size_t& got) override {
    for (got = 0; got < count;) {
      const ssize_t n = ::pread(handle_, static_cast<char*>(buffer) + got, count - got,
                                static_cast<off_t>(at.magnitude() + got));
      if (n == 0) break;
      if (n > 0) {
        got += static_cast<std::size_t>(n);
        // Most files are read to their end, which needs no question then.
        if (at.magnitude() + got == static_cast<std::uint64_t>(opened_.st_size)) break;
      } else if (errno != EINTR) {
        return VykError(VykWin32Error(), VYK_FAILED_FILE_READ, name_, at, count);
      }
    }
    return nullptr;
  }

  VykMsg* write(const VykFileOffset& at, const void* buffer, std::size_t count, std::size_t& done) override {
    for (done = 0; done < count;) {
      const ssize_t n = ::pwrite(handle_, static_cast<const char*>(buffer) + done, count - done,
                                 static_cast<off_t>(at.magnitude() + done));
      if (n > 0) {
        done += static_cast<std::size_t>(n);
      } else if (n == 0 || errno != EINTR) {
        return VykError(VykWin32Error(n == 0 ? ENOSPC : 0), VYK_FAILED_FILE_WRITE, name_, at, count);
      }
    }
    return nullptr;
  }

  bool tryLock() override { return setLock(F_WRLCK, 0, 1); }
  void unlock() override { setLock(F_UNLCK, 0, 1); }
  bool setMark(std::uint32_t state) override { return setLock(F_RDLCK, firstMark + state, 1); }
  void removeMark(std::uint32_t state) override { setLock(F_UNLCK, firstMark + state, 1); }
  bool isMarkedBefore(std::uint32_t state) override {
    struct flock lock = rangeOf(F_WRLCK, firstMark, state);
    return state > 0 && ownHandle() && ::fcntl(handle_, F_OFD_GETLK, &lock) == 0 && lock.l_type != F_UNLCK;
  }
  void takeRightsOf(const VykString& name) override {
    struct stat other;
    if (::stat(systemName(name).c_str(), &other) != 0) return;
    // Only root can give a file to another user, and others only to groups of theirs.
    std::ignore = ::fchown(handle_, static_cast<uid_t>(-1), other.st_gid);
    std::ignore = ::fchown(handle_, other.st_uid, static_cast<gid_t>(-1));
    ::fchmod(handle_, other.st_mode & 0777);
  }

 private:
  // Locks are on bytes behind any that a file can have, but for the first one.
  static constexpr off_t firstMark = off_t{1} << 48;

  static std::int64_t nanoseconds(const timespec& time) {
    return std::int64_t{time.tv_sec} * 1'000'000'000 + time.tv_nsec;
  }
  bool isNamed(struct stat& now) const {
    return ::stat(systemName(name_).c_str(), &now) == 0 && now.st_dev == opened_.st_dev &&
           now.st_ino == opened_.st_ino;
  }
  static struct flock rangeOf(short type, off_t from, off_t length) {
    struct flock lock = {};
    lock.l_type = type;
    lock.l_whence = SEEK_SET;
    lock.l_start = from;
    lock.l_len = length;
    return lock;
  }
  // A lock belongs to this object, not to the process, and goes when either of them ends.
  bool setLock(short type, off_t from, off_t length) {
    if (type == F_UNLCK && process_ != FynCurrentProcess()) return true;  // the parent's
    struct flock lock = rangeOf(type, from, length);
    const bool done = ownHandle() && ::fcntl(handle_, F_OFD_SETLK, &lock) == 0;
    hasLocks_ |= done && type != F_UNLCK;
    return done;
  }
  // A child shares its handles with the parent, and with them the locks, until it opens the file itself.
  bool ownHandle() {
    const pid_t process = FynCurrentProcess();
    if (process_ == process) return true;
    const std::string path = "/proc/self/fd/" + std::to_string(handle_);
    const int flags = ::fcntl(handle_, F_GETFL) & (O_ACCMODE | O_NONBLOCK);
    const int own = ::open(path.c_str(), flags | O_CLOEXEC);
    const bool done = own >= 0 && ::dup3(own, handle_, O_CLOEXEC) >= 0;
    if (own >= 0) ::close(own);
    if (done) {
      process_ = process;
      hasLocks_ = false;
    }
    return done;
  }

  int handle_ = -1;
  VykString name_;
  struct stat opened_ = {};
  pid_t process_ = FynCurrentProcess();  // whose handle it is
  bool hasLocks_ = false;
  std::string newIn_;  // the directory of a new file, until the first flush
};

// Puts a copy of `source` in the place of `target`, which stays as it was until the copy is complete.
VykMsg* replaceByCopy(VykWin32BinaryFile& source, const std::string& target) {
  VykString name(target + ".XXXXXX");
  VykWin32BinaryFile copy;
  if (!copy.takeHandle(::mkostemp(name.writable(), O_CLOEXEC), name)) return VykWin32Error();
  VykMsg* cause = VykCopyBytes(source, copy, 0);
  copy.takeRightsOf(source.name());
  if (!cause) cause = copy.flush();
  if (!cause && ::rename(name.c_str(), target.c_str()) != 0) cause = VykWin32Error();
  if (cause) ::unlink(name.c_str());
  return cause;
}

// A path stays in a variable until errno has been read: giving memory back may change errno.
class SystemFiles : public VykFileSystem {
 public:
  VykMsg* create(const VykString& name, Access access, std::unique_ptr<VykAbsBinaryFile>& file) override {
    auto created = std::make_unique<VykWin32BinaryFile>();
    const std::string path = systemName(name);
    const mode_t rights = access == Access::userOnly ? 0600 : 0666;
    created->isNewIn(directoryOf(path));
    if (!created->takeHandle(::open(path.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, rights), name)) {
      return VykError(VykWin32Error(), VYK_FAILED_FILE_CREATE, name);
    }
    file = std::move(created);
    return nullptr;
  }

  VykMsg* open(const VykString& name, bool writable, std::unique_ptr<VykAbsBinaryFile>& file) override {
    auto opened = std::make_unique<VykWin32BinaryFile>();
    const std::string path = systemName(name);
    if (!openExisting(path, writable, name, *opened)) {
      return VykError(VykWin32Error(), VYK_FAILED_FILE_OPEN, name);
    }
    file = std::move(opened);
    return nullptr;
  }

  VykMsg* exists(const VykString& name) override {
    const std::string path = systemName(name);
    const std::string directory = directoryOf(path);
    struct stat status;
    if (::lstat(path.c_str(), &status) == 0) return nullptr;
    if (errno != ENOENT || ::stat(directory.c_str(), &status) != 0) return VykWin32Error();

    const std::string_view pattern = std::string_view(path).substr(path.rfind('/') + 1);
    if (pattern.find_first_of("*?") != pattern.npos) {
      const std::unique_ptr<DIR, int (*)(DIR*)> entries(::opendir(directory.c_str()), &::closedir);
      if (!entries) return VykWin32Error();
      while (const dirent* entry = ::readdir(entries.get())) {
        if (VykFitsWildcards(entry->d_name, pattern)) return nullptr;
      }
    }
    return VykError(VYK_NO_SUCH_FILE, name);
  }

  VykMsg* rename(const VykString& from, const VykString& to) override {
    const std::string source = systemName(from);
    const std::string target = systemName(to);
    VykWin32BinaryFile file;
    if (!openExisting(source, false, from, file)) {
      return VykError(VykWin32Error(), VYK_FAILED_FILE_RENAME, from, to);
    }
    VykMsg* cause = file.flush();
    if (!cause && ::rename(source.c_str(), target.c_str()) != 0) {
      if (errno != EXDEV) return VykError(VykWin32Error(), VYK_FAILED_FILE_RENAME, from, to);
      cause = replaceByCopy(file, target);
      if (!cause) ::unlink(source.c_str());
    }
    if (!cause) cause = flushDirectory(directoryOf(target));
    return cause ? VykError(cause, VYK_FAILED_FILE_RENAME, from, to) : nullptr;
  }

  VykMsg* remove(const VykString& name) override {
    const std::string path = systemName(name);
    return ::unlink(path.c_str()) == 0 ? nullptr : VykError(VykWin32Error(), VYK_FAILED_FILE_REMOVE, name);
  }

 private:
  // O_NONBLOCK keeps a pipe without a writer from holding up the call; regular files don't heed it.
  static bool openExisting(const std::string& path, bool writable, const VykString& name,
                           VykWin32BinaryFile& file) {
    const int flags = (writable ? O_RDWR : O_RDONLY) | O_CLOEXEC;
    int handle = ::open(path.c_str(), flags | O_NONBLOCK);
    struct stat status;
    if (handle < 0 && errno == EWOULDBLOCK && ::stat(path.c_str(), &status) == 0 && S_ISREG(status.st_mode)) {
      // Somebody holds a lease on it, a file server for one, and gives it up when he is asked.
      handle = ::open(path.c_str(), flags);
    }
    return file.takeHandle(handle, name);
  }
};

SystemFiles systemFiles;
VykFileSystem* files = &systemFiles;

}  // namespace

VykFileSystem& VykFileSystem::current() {
  return *files;
}

VykFileSystem* VykFileSystem::replace(VykFileSystem* other) {
  VykFileSystem* previous = files;
  files = other ? other : &systemFiles;
  return previous;
}

VykMsg* VykAbsBinaryFile::read(const VykFileOffset& at, void* buffer, std::size_t count, std::size_t& got) {
  if (VykMsg* cause = readUpTo(at, buffer, count, got)) return cause;
  return got == count ? nullptr : VykError(VYK_EOF, name());
}

VykMsg* VykAbsBinaryFile::read(const VykFileOffset& at, void* buffer, std::size_t count) {
  std::size_t got = 0;
  return read(at, buffer, count, got);
}

VykMsg* VykAbsBinaryFile::write(const VykFileOffset& at, const void* buffer, std::size_t count) {
  std::size_t done = 0;
  return write(at, buffer, count, done);
}

VykMsg* VykBinaryFileCreate(const char* name, std::unique_ptr<VykAbsBinaryFile>& file, std::int32_t initialKB,
                            VykFileSystem::Access access) {
  std::unique_ptr<VykAbsBinaryFile> created;
  if (VykMsg* cause = VykFileSystem::current().create(name, access, created)) return cause;
  if (initialKB > 0) {
    if (VykMsg* cause = created->setLength(VykFileOffset(std::int64_t{initialKB} * 1024))) return cause;
  }
  file = std::move(created);
  return nullptr;
}

VykMsg* VykBinaryFileOpenRead(const char* name, std::unique_ptr<VykAbsBinaryFile>& file) {
  return VykFileSystem::current().open(name, false, file);
}

VykMsg* VykBinaryFileOpenReadWrite(const char* name, std::unique_ptr<VykAbsBinaryFile>& file) {
  return VykFileSystem::current().open(name, true, file);
}

VykMsg* VykFileExists(const char* name) {
  return VykFileSystem::current().exists(name);
}
VykMsg* VykFileRename(const char* from, const char* to) {
  return VykFileSystem::current().rename(from, to);
}
VykMsg* VykFileRemove(const char* name) noexcept {
  try {
    return VykFileSystem::current().remove(name);
  } catch (const std::exception&) {
    return VykError(VYK_MEMORY);
  }
}

VykMsg* VykCopyBytes(VykAbsBinaryFile& source, VykAbsBinaryFile& target, const VykFileOffset& at) {
  VykFileOffset length;
  if (VykMsg* cause = source.getLength(length)) return cause;
  const std::uint64_t end = length.magnitude();
  std::vector<char> block(static_cast<std::size_t>(std::min<std::uint64_t>(end, 256 * 1024)));
  for (std::uint64_t done = 0; done < end;) {
    const auto count = static_cast<std::size_t>(std::min<std::uint64_t>(block.size(), end - done));
    if (VykMsg* cause = source.read(done, block.data(), count)) return cause;
    if (VykMsg* cause = target.write(at.magnitude() + done, block.data(), count)) return cause;
    done += count;
  }
  return nullptr;
}

bool VykFitsWildcards(std::string_view name, std::string_view pattern) {
  if (pattern == "*.*") return true;
  // After a mismatch the last '*' takes one character more.
  std::size_t star = pattern.npos, taken = 0, n = 0, p = 0;
  while (n < name.size()) {
    if (p < pattern.size() && pattern[p] == '*') {
      star = p++;
      taken = n;
    } else if (p < pattern.size() && (pattern[p] == '?' || pattern[p] == name[n])) {
      ++p;
      ++n;
    } else if (star != pattern.npos) {
      p = star + 1;
      n = ++taken;
    } else {
      return false;
    }
  }
  return pattern.find_first_not_of('*', p) == pattern.npos;
}
