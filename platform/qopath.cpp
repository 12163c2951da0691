/*
 * Treats file names as plain text to split and join them, and builds on that the search for a file
 * and the making of temporary ones. VykFileExists gives null for a file that is there and a
 * message otherwise, so its result reads the other way round. Creating a temporary file and merely
 * naming one walk through the same series of names.
 */
#include "platform/qopath.h"

#include <filesystem>
#include <string>
#include <system_error>
#include <unistd.h>

#include "platform/fynhost.h"

namespace {

constexpr std::string_view separators = "/\\";

bool isSeparator(char c) {
  return separators.find(c) != std::string_view::npos;
}

// The names that a template stands for: process 1234 gives a43210 ... z43210, aa3210 ... az3210, ba3210 ...
// zz3210, zaa210 and so on.
class TemporaryNames {
 public:
  TemporaryNames(std::string_view directory, std::string_view nameTemplate, std::string_view suffix)
      : suffix_(suffix) {
    const std::size_t length = nameTemplate.size();
    valid_ = nameTemplate.ends_with("XXXXXX") && (length == 6 || nameTemplate[length - 7] != 'X');
    if (!valid_) return;
    prefix_ = qoJoinPath(directory, nameTemplate.substr(0, length - 6));
    auto id = static_cast<unsigned>(::getpid());
    // Lowest digit first and five at most: 1234 is written as 4, 3, 2, 1, 0.
    for (std::size_t i = 1; i < sizeof mark_; ++i, id /= 10) mark_[i] = static_cast<char>('0' + id % 10);
  }

  bool valid() const { return valid_; }
  VykString name() const { return prefix_ + std::string_view(mark_, sizeof mark_) + suffix_; }

  // The mark at place_ runs from a to z, and the one before it advances each time that starts
  // over. When both have reached z, the next place takes over and its digit becomes a. That makes
  // 26 names at first and 26 * 26 for each of the five later places, 3406 in all, before valid()
  // turns false.
  void next() {
    if (mark_[place_] < 'z') {
      ++mark_[place_];
      return;
    }
    mark_[place_] = 'a';
    if (place_ > 0 && mark_[place_ - 1] < 'z') {
      ++mark_[place_ - 1];
    } else if (++place_ < sizeof mark_) {
      mark_[place_] = 'a';
    } else {
      valid_ = false;
    }
  }

 private:
  VykString prefix_;
  std::string_view suffix_;
  char mark_[6] = {'a'};
  std::size_t place_ = 0;
  bool valid_;
};

}  // namespace

VykString qoSplitPath(std::string_view path) {
  const std::size_t last = path.find_last_of(separators);
  if (last == path.npos) return {};
  // Keeps the separator of the root: "/a" gives "/", while "a/b" gives "a".
  return VykString(path.substr(0, last == 0 ? 1 : last));
}

bool qoIsAbsolute(std::string_view path) {
  return !path.empty() && isSeparator(path[0]);
}

VykString qoAbsolutePath(std::string_view path) {
  // With an error code current_path doesn't throw; on failure it is empty, and the join then
  // returns the path as it was.
  std::error_code none;
  return qoIsAbsolute(path) ? VykString(path)
                            : qoJoinPath(std::filesystem::current_path(none).string(), path);
}

VykString qoJoinPath(std::string_view directory, std::string_view name) {
  if (directory.empty()) return VykString(name);
  VykString joined(directory);
  if (!isSeparator(directory.back())) joined += "/";
  // Drops one leading separator, so "dir/" and "/x" give "dir/x".
  if (qoIsAbsolute(name)) name.remove_prefix(1);
  return joined += name;
}

VykString qoResolvePath(std::string_view base, std::string_view name) {
  return qoIsAbsolute(name) ? VykString(name) : qoJoinPath(qoSplitPath(base), name);
}

VykString qoLibraryDir() {
  return FynHost::current().libraryDirectory();
}
VykString qoTempDir() {
  const VykString directory = FynHost::current().temporaryDirectory();
  std::error_code none;
  return directory.empty() ? VykString(std::filesystem::temp_directory_path(none).string()) : directory;
}

bool qoLocateFile(std::string_view name, VykString& found) {
  found = VykString(name);
  if (!VykFileExists(found.c_str())) return true;
  const VykString directory = qoLibraryDir();
  const VykString inLibrary = qoJoinPath(directory, name);
  // Without a library directory the joined name is the one that was just looked for in vain.
  if (directory.empty() || VykFileExists(inLibrary.c_str())) return false;
  found = inLibrary;
  return true;
}

VykMsg* qoCreateTemp(std::string_view directory, std::string_view nameTemplate,
                     std::unique_ptr<VykAbsBinaryFile>& file, std::string_view suffix) {
  VykMsg* message = nullptr;
  for (TemporaryNames names(directory, nameTemplate, suffix); names.valid(); names.next()) {
    const VykString name = names.name();
    message = VykBinaryFileCreate(name.c_str(), file, 0, VykFileSystem::Access::userOnly);
    // Only a name that is taken leads on: a missing directory stays missing.
    if (!message || VykFileExists(name.c_str())) return message;
  }
  // Reached with no cause when the template is not valid, and with the last failure as the cause
  // when every name was taken.
  return VykError(message, VYK_FAILED_FILE_TEMP_CREATE, nameTemplate);
}

VykMsg* VykBinaryFileCreateTemp(const char* prefix, std::unique_ptr<VykAbsBinaryFile>& file) {
  std::unique_ptr<VykAbsBinaryFile> created;
  // The underscore keeps a prefix that ends in X from turning six X into seven, which the template
  // check refuses.
  VykMsg* cause = qoCreateTemp(qoTempDir(), VykString(prefix) + "_XXXXXX", created);
  // The name is removed while the object holds the file open; `file` is set only after both steps
  // have succeeded.
  if (!cause) cause = VykFileRemove(created->name().c_str());
  if (cause) return VykError(cause, VYK_FAILED_FILE_TEMP_CREATE, prefix);
  file = std::move(created);
  return nullptr;
}

VykString qoMakeTemp(std::string_view directory, std::string_view nameTemplate) {
  for (TemporaryNames names(directory, nameTemplate, {}); names.valid(); names.next()) {
    const VykString name = names.name();
    if (VykFileExists(name.c_str())) return name;
  }
  return {};
}
