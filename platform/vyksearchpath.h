// VykSearchPath: the directories in which data files are looked for, in order. Its text form has one in each
// line.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "platform/export.h"
#include "platform/vykstring.h"

class FYN_EXPORT VykSearchPath {
 public:
  VykSearchPath() = default;
  explicit VykSearchPath(const VykString& directories) { *this += directories; }

  // Adds the directories of the text; empty lines add nothing.
  VykSearchPath& operator+=(std::string_view directories);
  VykSearchPath& operator+=(const VykSearchPath& other);

  VykString path() const;
  std::size_t count() const { return directories_.size(); }
  const VykString& operator[](std::size_t index) const { return directories_[index]; }

  // The first regular file of that name that is not empty, or of the least size that is given; a name with a
  // root is looked for as it is. Empty when there is none.
  VykString resolve(std::string_view name, std::int64_t leastSize = 1) const;

 private:
  std::vector<VykString> directories_;
};
