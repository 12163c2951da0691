/*
 * Splits file names into path, name and extension, fills empty parts from defaults and lists the
 * files that fit the wildcards. The first `next` reads the whole directory into `found_`; further
 * calls take from that list until `reset` makes the next one read again. A directory that cannot
 * be read counts as one without files.
 */
#include "platform/vykfilename.h"

#include <algorithm>
#include <filesystem>
#include <system_error>

#include "platform/qopath.h"
#include "platform/qostream.h"
#include "platform/w32file.h"

VykFilename::VykFilename(std::string_view name) {
  // Without a separator, `npos + 1` wraps to 0 and the path is empty. Without a dot, `dot` becomes
  // the length and the extension is empty; ".profile" is all extension.
  const std::size_t start = name.find_last_of("/\\") + 1;
  const std::string_view last = name.substr(start);
  const std::size_t dot = std::min(last.rfind('.'), last.size());
  path_ = name.substr(0, start);
  name_ = last.substr(0, dot);
  extension_ = last.substr(dot);
}

void VykFilename::setPath(std::string_view path) {
  path_ = normalize(path);
  // An empty path stays empty, since a lone '/' would make a relative name absolute.
  if (!path_.empty() && !path_.view().ends_with('/')) path_ += "/";
}

void VykFilename::prependPath(std::string_view directory) {
  if (!directory.empty()) setPath(qoJoinPath(directory, path_));
}

bool VykFilename::isPathRelative() const {
  return !qoIsAbsolute(path_);
}

void VykFilename::applyDefault(const VykFilename& defaults) {
  if (path_.empty()) path_ = defaults.path_;
  if (name_.empty()) name_ = defaults.name_;
  if (extension_.empty()) extension_ = defaults.extension_;
}

bool VykFilename::matches(std::string_view name) const {
  return VykFitsWildcards(name, fullname());
}

bool VykFilename::next(VykString& found) {
  if (!searched_) {
    searched_ = true;
    found_.clear();
    std::error_code ignored;
    const VykString wanted = name_ + extension_;
    // A path that exists as written keeps its backslashes, which some systems allow within names.
    const VykString path = std::filesystem::exists(path_.view(), ignored) ? path_ : normalize(path_);
    const std::filesystem::path directory(path.empty() ? "." : path.view());
    for (std::filesystem::directory_iterator entry(directory, ignored), end; entry != end;
         entry.increment(ignored)) {
      const std::string name = entry->path().filename().string();
      if (VykFitsWildcards(name, wanted)) found_.push_back(path + name);
    }
    // Sorting through reverse iterators puts the smallest name at the back, where `pop_back` is
    // cheap.
    std::sort(found_.rbegin(), found_.rend());
  }
  if (found_.empty()) return false;
  found = found_.back();
  found_.pop_back();
  return true;
}

VykString VykFilename::normalize(std::string_view name) {
  VykString result(name);
  if (!result.empty()) std::replace(result.writable(), result.writable() + result.length(), '\\', '/');
  return result;
}

VykString VykFilename::getDefault() {
  std::error_code error;
  const std::string directory = std::filesystem::current_path(error).string();
  // After a failure the text is empty and gets no '/', which would name the root.
  return directory.empty() || directory.back() == '/' ? VykString(directory) : VykString(directory + "/");
}

bool VykFilename::setDefault(const VykString& directory) {
  std::error_code error;
  std::filesystem::current_path(directory.view(), error);
  return !error;
}

std::int64_t VykFilename::fileSize(const VykString& name) {
  return std::max<std::int64_t>(qoFileSize(name.c_str()), 0);
}
