/*
 * Runs the binary file functions against a real POSIX file system, with a temporary directory for
 * the names. The fixture makes files and reads their rights. The tests act through the functions
 * of the header and then look at the result from outside, with std::filesystem, raw system calls
 * or a second object on the same file. Failures are compared by result code, and often also by
 * what must have stayed as it was. The lease and lock tests fork, and pipes keep parent and child
 * in step.
 */
#include "platform/w32file.h"

#include <ctime>
#include <fcntl.h>
#include <filesystem>
#include <gtest/gtest.h>
#include <iterator>
#include <string>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include "platform/qopath.h"
#include "platform/testing/filesizelimit.h"
#include "platform/testing/temporarydirectory.h"

namespace fs = std::filesystem;

namespace {

// GoogleTest constructs a fixture anew for each test, and with it the directory base, so names
// such as "file" can be used again from test to test.
class BinaryFiles : public testing::Test, protected TemporaryDirectory {
 protected:
  std::string make(std::string_view name) const { return write(name, "content"); }
  // The status starts zeroed, so when stat fails the rights come out as 0, which matches none of
  // the expected values. The mask drops the bits for the file type.
  mode_t rights(std::string_view name) const {
    struct stat status = {};
    ::stat(path(name).c_str(), &status);
    return status.st_mode & 0777;
  }
};

TEST_F(BinaryFiles, CreatesOnlyWhatIsNotThere) {
  // The umask belongs to the process and decides the rights of shared files, so it is fixed here
  // and put back afterwards: 0666 without 022 is 0644. A file for the user alone has 0600 whatever
  // the umask gives.
  const mode_t umask = ::umask(022);
  std::unique_ptr<VykAbsBinaryFile> file;
  ASSERT_EQ(VykBinaryFileCreate(path("new").c_str(), file, 4), nullptr);
  ASSERT_EQ(VykBinaryFileCreate(path("own").c_str(), file, 0, VykFileSystem::Access::userOnly), nullptr);
  ::umask(umask);
  // The initial length is given in KB: 4 makes 4096 bytes.
  EXPECT_EQ(fs::file_size(path("new")), 4096u);
  EXPECT_EQ(fs::file_size(path("own")), 0u);
  EXPECT_EQ(rights("new"), 0644u);
  EXPECT_EQ(rights("own"), 0600u);

  // The failing calls below get a pointer that already holds a file, to show that failure leaves
  // it alone.
  const VykAbsBinaryFile* before = file.get();
  make("taken");
  // The link leads to a name that does not exist. A create that followed it would make
  // "elsewhere", which the last check rules out.
  fs::create_symlink(path("elsewhere"), path("link"));
  for (const char* name : {"taken", "link", "missing/file"}) {
    EXPECT_EQ(VykResultCode(VykBinaryFileCreate(path(name).c_str(), file)), VYK_FAILED_FILE_CREATE) << name;
  }
  EXPECT_EQ(file.get(), before);
  EXPECT_EQ(read("taken"), "content");
  EXPECT_FALSE(fs::exists(path("elsewhere")));
}

TEST_F(BinaryFiles, ReadsAndWritesAtPositions) {
  std::unique_ptr<VykAbsBinaryFile> file;
  ASSERT_EQ(VykBinaryFileCreate(path("file").c_str(), file), nullptr);
  ASSERT_EQ(file->write(0, "0123456789", 10), nullptr);
  // The text ends at 10, so writing at 12 leaves a gap of two bytes that must read as zeros. The
  // expected string needs its length of 14 spelled out because of them.
  ASSERT_EQ(file->write(12, "xy", 2), nullptr);
  std::int32_t time = 0;
  ASSERT_EQ(file->modificationTime(time), nullptr);
  EXPECT_NEAR(static_cast<double>(time), static_cast<double>(std::time(nullptr)), 60);
  EXPECT_EQ(read("file"), std::string("0123456789\0\0xy", 14));

  const struct {
    VykFileOffset at;
    std::size_t count;
    std::string expected;
  } cases[] = {{5, 3, "567"}, {-5, 3, "567"}, {12, 5, "xy"}, {14, 1, ""}, {100, 1, ""}, {3, 0, ""}};
  for (const auto& c : cases) {
    char buffer[8];
    // Starts at a value that no case expects, so a read that does not set it is noticed.
    std::size_t got = 99;
    VykMsg* result = file->read(c.at, buffer, c.count, got);
    EXPECT_EQ(VykResultCode(result), got < c.count ? VYK_EOF : 0);
    EXPECT_EQ(std::string(buffer, got), c.expected);
  }

  // This is 4294967297, one more than 32 bits can count. A length cut to 32 bits would come back
  // as 1.
  const std::uint64_t large = (std::uint64_t{1} << 32) + 1;
  VykFileOffset length;
  ASSERT_EQ(file->setLength(large), nullptr);
  ASSERT_EQ(file->getLength(length), nullptr);
  EXPECT_EQ(length, VykFileOffset(large));
  ASSERT_EQ(file->setLength(3), nullptr);
  EXPECT_EQ(read("file"), "012");

  // Opening into the same pointer replaces the writable object, so the writes below meet a file
  // that was opened for reading.
  ASSERT_EQ(VykBinaryFileOpenRead(path("file").c_str(), file), nullptr);
  EXPECT_EQ(VykResultCode(file->write(0, "x", 1)), VYK_FAILED_FILE_WRITE);
  EXPECT_EQ(VykResultCode(file->setLength(0)), VYK_FAILED_FILE_TRUNCATE);
}

TEST_F(BinaryFiles, SaysHowMuchAFullDiskTook) {
  std::unique_ptr<VykAbsBinaryFile> file;
  ASSERT_EQ(VykBinaryFileCreate(path("file").c_str(), file), nullptr);
  const std::string text(200, 't');
  std::size_t done = 0;
  VykMsg* result = nullptr;
  {
    // Of 200 bytes 150 fit under the limit. The write fails as a whole, yet `done` must report the
    // part that was written.
    const FileSizeLimit full(150);
    result = file->write(0, text.data(), text.size(), done);
  }
  EXPECT_EQ(VykResultCode(result), VYK_FAILED_FILE_WRITE);
  EXPECT_EQ(done, 150u);
}

// Flushing a new file has to secure its directory entry as well as its bytes. With the directory's
// name leading nowhere that part must fail, although the open file itself is still good.
TEST_F(BinaryFiles, SaysWhenTheNameOfANewFileIsNotOnTheDisk) {
  fs::create_directory(path("home"));
  std::unique_ptr<VykAbsBinaryFile> file;
  ASSERT_EQ(VykBinaryFileCreate(path("home/file").c_str(), file), nullptr);
  fs::rename(path("home"), path("away"));
  fs::create_symlink("home", path("home"));  // leads nowhere but to itself
  EXPECT_EQ(VykResultCode(file->flush()), VYK_FAILED_FILE_FLUSH);
  fs::remove(path("home"));
  fs::rename(path("away"), path("home"));
  // Once the name leads to the directory again the same object must succeed, so an earlier failure
  // may not stick.
  EXPECT_EQ(file->flush(), nullptr);
}

TEST_F(BinaryFiles, OpensOnlyRegularFiles) {
  // Opening a pipe for reading normally waits for a writer. None comes here, so an open that
  // waited would hang the test.
  ASSERT_EQ(::mkfifo(path("pipe").c_str(), 0600), 0);
  fs::create_directory(path("directory"));
  std::unique_ptr<VykAbsBinaryFile> file;
  for (const char* name : {"pipe", "directory", "missing"}) {
    EXPECT_EQ(VykResultCode(VykBinaryFileOpenRead(path(name).c_str(), file)), VYK_FAILED_FILE_OPEN) << name;
    EXPECT_EQ(VykResultCode(VykBinaryFileOpenReadWrite(path(name).c_str(), file)), VYK_FAILED_FILE_OPEN);
  }
  EXPECT_EQ(file, nullptr);
}

TEST_F(BinaryFiles, TakesABackslashForASeparatorUnlessTheNameExists) {
  fs::create_directories(path("data/2024"));
  fs::create_directory(path("od\\d"));
  write("data/2024/a", "separated");
  // Here a file really has the backslash in its name, beside data/b. The exact name must win,
  // which the different contents show.
  write("data\\b", "plain");
  write("data/b", "separated");
  std::unique_ptr<VykAbsBinaryFile> file;
  char text[9];

  ASSERT_EQ(VykBinaryFileOpenRead(path("data\\2024\\a").c_str(), file), nullptr);
  ASSERT_EQ(file->read(0, text, 9), nullptr);
  // The object reports the name it was opened with, not the one with the separators replaced.
  EXPECT_EQ(file->name(), path("data\\2024\\a"));
  ASSERT_EQ(VykBinaryFileOpenRead(path("data\\b").c_str(), file), nullptr);
  ASSERT_EQ(file->read(0, text, 5), nullptr);
  EXPECT_EQ(std::string(text, 5), "plain");

  ASSERT_EQ(VykBinaryFileCreate(path("data\\new").c_str(), file), nullptr);
  // The directory's own name contains a backslash, so replacing them all would look for a
  // directory "od" that isn't there.
  ASSERT_EQ(VykBinaryFileCreate(path("od\\d/new").c_str(), file), nullptr);
  EXPECT_TRUE(fs::exists(path("data/new")));
  EXPECT_TRUE(fs::exists(path("od\\d/new")));
  ASSERT_EQ(VykFileRename(path("data\\new").c_str(), path("data\\2024\\new").c_str()), nullptr);
  ASSERT_EQ(VykFileRemove(path("data\\2024\\new").c_str()), nullptr);
  EXPECT_FALSE(fs::exists(path("data/2024/new")));
}

TEST_F(BinaryFiles, TellsAMissingFileFromAMissingDirectory) {
  make("a.txt");
  make("plain");
  const struct {
    const char* name;
    bool there;
  } cases[] = {{"a.txt", true}, {"*.txt", true}, {"?.t*", true},   {"*.*", true},
               {"*", true},     {"b", false},    {"*.doc", false}, {"pla?n?", false}};
  for (const auto& c : cases) {
    EXPECT_EQ(VykResultCode(VykFileExists(path(c.name).c_str())), c.there ? 0 : VYK_NO_SUCH_FILE) << c.name;
  }
  // In one case the directory is missing, in the other a regular file stands in its place. Neither
  // may pass for a directory without the file.
  for (const char* name : {"missing/a", "plain/a"}) {
    VykMsg* result = VykFileExists(path(name).c_str());
    ASSERT_NE(result, nullptr);
    EXPECT_NE(result->errorCode(), VYK_NO_SUCH_FILE) << name;
  }
}

TEST_F(BinaryFiles, RenamesOverAFileAndAcrossFileSystems) {
  write("old", "old");
  ASSERT_EQ(VykFileRename(write("new", "new").c_str(), path("old").c_str()), nullptr);
  EXPECT_EQ(read("old"), "new");
  EXPECT_FALSE(fs::exists(path("new")));
  EXPECT_EQ(VykResultCode(VykFileRename(path("new").c_str(), path("old").c_str())), VYK_FAILED_FILE_RENAME);
  EXPECT_EQ(read("old"), "new");

  // A rename cannot move a file between file systems, so from here on the copying path is taken,
  // provided /dev/shm is a file system of its own.
  std::string other = "/dev/shm/w32fileXXXXXX";
  const int handle = ::mkstemp(other.data());
  if (handle < 0) GTEST_SKIP() << "no second file system";
  const std::string text(700'000, 't');
  EXPECT_EQ(::write(handle, text.data(), text.size()), static_cast<ssize_t>(text.size()));
  ::fchmod(handle, 0640);
  ::close(handle);
  fs::create_directory(path("directory"));
  // A directory cannot be replaced by a file. The source must survive the failure, since it is
  // still the one copy.
  EXPECT_EQ(VykResultCode(VykFileRename(other.c_str(), path("directory").c_str())), VYK_FAILED_FILE_RENAME);
  EXPECT_TRUE(fs::exists(other));
  ASSERT_EQ(VykFileRename(other.c_str(), path("old").c_str()), nullptr);
  EXPECT_EQ(read("old"), text);
  EXPECT_EQ(rights("old"), 0640u);
  EXPECT_FALSE(fs::exists(other));
  // What remains is "old" and "directory"; a third entry would be a temporary file that the
  // copying left behind.
  EXPECT_EQ(std::distance(fs::directory_iterator(path()), {}), 2);
}

TEST_F(BinaryFiles, KeepsATemporaryFileOnlyAsLongAsItsObject) {
  std::unique_ptr<VykAbsBinaryFile> file;
  ASSERT_EQ(VykBinaryFileCreateTemp("test", file), nullptr);
  // The name is gone while the object is still in use, so nothing stays behind when the process
  // ends early.
  EXPECT_FALSE(fs::exists(file->name().c_str()));
  char text[4];
  ASSERT_EQ(file->write(0, "text", 4), nullptr);
  ASSERT_EQ(file->read(0, text, 4), nullptr);
  EXPECT_EQ(std::string(text, 4), "text");
  EXPECT_EQ(VykResultCode(VykBinaryFileCreateTemp("missing/test", file)), VYK_FAILED_FILE_TEMP_CREATE);
}

// File servers hold a lease on what their clients have open, and give it up when somebody else comes.
TEST_F(BinaryFiles, OpenWhatAnotherProcessHasALeaseOn) {
  const std::string name = make("file");
  int leased[2];
  ASSERT_EQ(::pipe(leased), 0);
  const pid_t holder = ::fork();
  if (holder == 0) {
    const int handle = ::open(name.c_str(), O_RDWR);
    // Opening the file elsewhere breaks a write lease: the kernel signals the holder and lets the
    // opener wait, or fails with EWOULDBLOCK if it asked not to wait. The open below must succeed
    // all the same.
    const char held = ::fcntl(handle, F_SETLEASE, F_WRLCK) == 0 ? 'y' : 'n';
    if (::write(leased[1], &held, 1) == 1 && held == 'y') ::pause();  // the request for it ends the process
    ::_exit(0);
  }
  char held = 'n';
  // Waits for the child's byte, so that the lease is in place, or known to be impossible, before
  // the file is opened.
  ASSERT_EQ(::read(leased[0], &held, 1), 1);
  std::unique_ptr<VykAbsBinaryFile> file;
  EXPECT_EQ(VykBinaryFileOpenRead(name.c_str(), file), nullptr);
  ::waitpid(holder, nullptr, 0);
  if (held == 'n') GTEST_SKIP() << "the file system knows no leases";
}

TEST_F(BinaryFiles, LocksAgainstEveryOtherObject) {
  std::unique_ptr<VykAbsBinaryFile> first, second;
  ASSERT_EQ(VykBinaryFileOpenReadWrite(make("file").c_str(), first), nullptr);
  // Both objects live in one process. Locks that belong to a process would let the second one
  // through.
  ASSERT_EQ(VykBinaryFileOpenReadWrite(path("file").c_str(), second), nullptr);
  EXPECT_TRUE(first->tryLock());
  EXPECT_FALSE(second->tryLock());
  first->unlock();
  EXPECT_TRUE(second->tryLock());
  // Destroying the object must give up its lock just as `unlock` does.
  second.reset();
  EXPECT_TRUE(first->tryLock());
}

TEST_F(BinaryFiles, TellOfStatesInUse) {
  std::unique_ptr<VykAbsBinaryFile> reader, other, writer;
  ASSERT_EQ(VykBinaryFileOpenRead(make("file").c_str(), reader), nullptr);
  ASSERT_EQ(VykBinaryFileOpenRead(path("file").c_str(), other), nullptr);
  ASSERT_EQ(VykBinaryFileOpenReadWrite(path("file").c_str(), writer), nullptr);
  ASSERT_TRUE(writer->tryLock());
  EXPECT_TRUE(reader->setMark(7));
  EXPECT_TRUE(other->setMark(7));
  // A mark on 7 is not older than 7, but it is older than 8.
  EXPECT_FALSE(writer->isMarkedBefore(7));
  EXPECT_TRUE(writer->isMarkedBefore(8));
  reader->removeMark(7);
  // Two objects had marked state 7. Removing the mark of one must leave the other's in force until
  // that object ends.
  EXPECT_TRUE(writer->isMarkedBefore(8));
  other.reset();
  EXPECT_FALSE(writer->isMarkedBefore(UINT32_MAX));
}

// A child has the handles of its parent, but neither its locks nor a say in them.
TEST_F(BinaryFiles, LockForOneProcess) {
  std::unique_ptr<VykAbsBinaryFile> file, other;
  ASSERT_EQ(VykBinaryFileOpenReadWrite(make("file").c_str(), file), nullptr);
  ASSERT_EQ(VykBinaryFileOpenReadWrite(path("file").c_str(), other), nullptr);
  ASSERT_TRUE(file->tryLock());
  int steps[2];
  ASSERT_EQ(::pipe(steps), 0);
  const pid_t child = ::fork();
  if (child == 0) {
    // The child's copy of the object must not release what the parent holds; the parent checks
    // this through `other` after the child's byte has arrived.
    file->unlock();
    const bool isLocked = !file->tryLock();
    char step;
    const bool waited = ::write(steps[1], "", 1) == 1 && ::read(steps[0], &step, 0) == 0;
    ::usleep(100'000);  // the parent gives it up meanwhile
    ::_exit(isLocked && waited && file->tryLock() ? 0 : 1);
  }
  char step;
  ASSERT_EQ(::read(steps[0], &step, 1), 1);
  EXPECT_FALSE(other->tryLock());
  file.reset();
  // Starts as a failure, so that it takes a child that really exited with 0 to pass.
  int status = 1;
  ASSERT_EQ(::waitpid(child, &status, 0), child);
  EXPECT_EQ(status, 0);
  // The child held the lock when it exited, and its end must have released it.
  EXPECT_TRUE(other->tryLock());
}

}  // namespace
