#include "platform/w32file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>

#include "platform/w32error.h"

namespace {

class VykWin32BinaryFile : public VykAbsBinaryFile {
 public:
  VykWin32BinaryFile(int handle, VykString name) : handle_(handle), name_(std::move(name)) {}
  ~VykWin32BinaryFile() override { ::close(handle_); }

  VykString name() const override { return name_; }

  VykMsg* getLength(VykFileOffset& length) override {
    struct stat status;
    if (::fstat(handle_, &status) != 0) return VykError(VykWin32Error(), VYK_FAILED_FILE_STATUS, name_);
    length = VykFileOffset(status.st_size);
    return nullptr;
  }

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

  VykMsg* flush() override {
    return ::fdatasync(handle_) == 0 ? nullptr : VykError(VykWin32Error(), VYK_FAILED_FILE_FLUSH, name_);
  }

  VykMsg* readUpTo(const VykFileOffset& at, void* buffer, std::size_t count, std::size_t& got) override {
    for (got = 0; got < count;) {
      const ssize_t n = ::pread(handle_, static_cast<char*>(buffer) + got, count - got,
                                static_cast<off_t>(at.magnitude() + got));
      if (n == 0) break;
      if (n > 0) {
        got += static_cast<std::size_t>(n);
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
      if (n >= 0) {
        done += static_cast<std::size_t>(n);
      } else if (errno != EINTR) {
        return VykError(VykWin32Error(), VYK_FAILED_FILE_WRITE, name_, at, count);
      }
    }
    return nullptr;
  }

  bool tryLock() override {
    struct flock lock = {};
    lock.l_type = F_WRLCK;
    lock.l_whence = SEEK_SET;
    return ::fcntl(handle_, F_OFD_SETLK, &lock) == 0;
  }

  void unlock() override {
    struct flock lock = {};
    lock.l_type = F_UNLCK;
    lock.l_whence = SEEK_SET;
    ::fcntl(handle_, F_OFD_SETLK, &lock);
  }

 private:
  int handle_;
  VykString name_;
};

class SystemFiles : public VykFileSystem {
 public:
  VykMsg* create(const VykString& name, Access access, std::unique_ptr<VykAbsBinaryFile>& file) override {
    const int handle = ::open(name.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC | O_NOFOLLOW,
                              access == Access::userOnly ? 0600 : 0666);
    if (handle < 0) return VykError(VykWin32Error(), VYK_FAILED_FILE_CREATE, name);
    file = std::make_unique<VykWin32BinaryFile>(handle, name);
    return nullptr;
  }
  VykMsg* open(const VykString& name, bool writable, std::unique_ptr<VykAbsBinaryFile>& file) override {
    const int handle = ::open(name.c_str(), (writable ? O_RDWR : O_RDONLY) | O_CLOEXEC);
    if (handle < 0) return VykError(VykWin32Error(), VYK_FAILED_FILE_OPEN, name);
    file = std::make_unique<VykWin32BinaryFile>(handle, name);
    return nullptr;
  }
  VykMsg* exists(const VykString& name) override {
    struct stat status;
    if (::stat(name.c_str(), &status) == 0) return nullptr;
    return errno == ENOENT ? VykError(VYK_NO_SUCH_FILE, name) : VykWin32Error();
  }
  VykMsg* rename(const VykString& from, const VykString& to) override {
    if (std::rename(from.c_str(), to.c_str()) == 0) return nullptr;
    return VykError(VykWin32Error(), VYK_FAILED_FILE_RENAME, from, to);
  }
  VykMsg* remove(const VykString& name) override {
    return ::unlink(name.c_str()) == 0 ? nullptr : VykError(VykWin32Error(), VYK_FAILED_FILE_REMOVE, name);
  }
};

SystemFiles systemFiles;
VykFileSystem* files = &systemFiles;

}  // namespace

VykFileSystem& VykFileSystem::current() { return *files; }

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

VykMsg* VykFileExists(const char* name) { return VykFileSystem::current().exists(name); }
VykMsg* VykFileRename(const char* from, const char* to) { return VykFileSystem::current().rename(from, to); }
VykMsg* VykFileRemove(const char* name) { return VykFileSystem::current().remove(name); }
