// VykFilename: a file name in its parts, which may hold the wildcards '*' and '?'.
//
// The path ends in a separator; an extension begins with its '.'; the full name is always the parts as they
// stand.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "platform/export.h"
#include "platform/vykstring.h"

class FYN_EXPORT VykFilename {
 public:
  explicit VykFilename(std::string_view name = "*.*");

  const VykString& path() const { return path_; }
  const VykString& name() const { return name_; }
  const VykString& extension() const { return extension_; }
  VykString fullname() const { return path_ + name_ + extension_; }
  friend bool operator==(const VykFilename& a, const VykFilename& b) {
    return a.path_ == b.path_ && a.name_ == b.name_ && a.extension_ == b.extension_;
  }

  void setPath(std::string_view path);
  void setName(std::string_view name) { name_ = name; }
  void setExtension(std::string_view extension) { extension_ = extension; }
  void prependPath(std::string_view directory);
  bool isPathRelative() const;
  // Takes each part that is empty from the other name; without one from the current directory.
  void applyDefault(const VykFilename& defaults);
  void applyDefault() { applyDefault(VykFilename(getDefault())); }

  // Whether the name fits this one's wildcards.
  bool matches(std::string_view name) const;
  // The next file that fits, in the order of their names; false at the end. `reset` starts over.
  bool next(VykString& found);
  void reset() { searched_ = false; }

  // With '/' for every '\'.
  static VykString normalize(std::string_view name);
  // The current directory, with a separator at its end.
  static VykString getDefault();
  static bool setDefault(const VykString& directory);
  // 0 when there is no such file.
  static std::int64_t fileSize(const VykString& name);

 private:
  VykString path_, name_, extension_;
  bool searched_ = false;
  std::vector<VykString> found_;  // what `next` has still to give, the last first
};
