/*
 * Keeps a list of directories that grows from text split at line feeds, and tries them in the
 * order they were added when a name is resolved.
 */
#include "platform/vyksearchpath.h"

#include <algorithm>

#include "platform/qopath.h"
#include "platform/qostream.h"

VykSearchPath& VykSearchPath::operator+=(std::string_view directories) {
  while (!directories.empty()) {
    // The last line needs no line feed: `npos` is cut to the length. "a\n\nb" adds "a" and "b".
    const std::size_t end = std::min(directories.find('\n'), directories.size());
    if (end > 0) directories_.emplace_back(directories.substr(0, end));
    directories.remove_prefix(std::min(end + 1, directories.size()));
  }
  return *this;
}

VykSearchPath& VykSearchPath::operator+=(const VykSearchPath& other) {
  // The joined text is a separate string, so a path can be added to itself while its list grows.
  return *this += other.path().view();
}

VykString VykSearchPath::path() const {
  VykString text;
  for (const VykString& directory : directories_) text += (text.empty() ? "" : "\n") + directory;
  return text;
}

VykString VykSearchPath::resolve(std::string_view name, std::int64_t leastSize) const {
  if (name.empty()) return {};
  if (qoIsAbsolute(name))
    return qoFileSize(VykString(name).c_str()) >= leastSize ? VykString(name) : VykString();
  for (const VykString& directory : directories_) {
    VykString candidate = qoJoinPath(directory, name);
    if (qoFileSize(candidate.c_str()) >= leastSize) return candidate;
  }
  return {};
}
