#include "platform/vyksearchpath.h"

#include <algorithm>
#include <memory>

#include "platform/qopath.h"
#include "platform/w32file.h"

namespace {

bool hasContent(const VykString& name) {
  std::unique_ptr<VykAbsBinaryFile> file;
  VykFileOffset length;
  return !VykBinaryFileOpenRead(name.c_str(), file) && !file->getLength(length) && length > 0;
}

}  // namespace

VykSearchPath& VykSearchPath::operator+=(std::string_view directories) {
  while (!directories.empty()) {
    const std::size_t end = std::min(directories.find('\n'), directories.size());
    if (end > 0) directories_.emplace_back(directories.substr(0, end));
    directories.remove_prefix(std::min(end + 1, directories.size()));
  }
  return *this;
}

VykSearchPath& VykSearchPath::operator+=(const VykSearchPath& other) {
  return *this += other.path().view();
}

VykString VykSearchPath::path() const {
  VykString text;
  for (const VykString& directory : directories_) text += (text.empty() ? "" : "\n") + directory;
  return text;
}

VykString VykSearchPath::resolve(std::string_view name) const {
  if (name.empty()) return {};
  if (qoIsAbsolute(name)) return hasContent(VykString(name)) ? VykString(name) : VykString();
  for (const VykString& directory : directories_) {
    const VykString candidate = qoJoinPath(directory, name);
    if (hasContent(candidate)) return candidate;
  }
  return {};
}
