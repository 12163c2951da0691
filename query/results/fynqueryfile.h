// FynQueryFile: the temporary file in which the hit lists of one client keep the texts of their queries.
//
// Texts are only ever added. The file is its lists' together and goes with the last of them; its name is gone
// as soon as it is open, so nothing stays behind when the process dies.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <sys/types.h>

#include "platform/vykreference.h"
#include "platform/vykstring.h"
#include "platform/w32file.h"

class FynQueryFile : public VykReference {
 public:
  // The file must not exist.
  static VykMsg* create(const VykString& name, VykPointer<FynQueryFile>& file);

  const VykString& name() const { return name_; }
  VykMsg* append(std::string_view text, std::int64_t& at);
  VykMsg* read(std::int64_t at, std::size_t length, std::string& text) const;
  // Goes on in another file; every text keeps its place.
  VykMsg* moveTo(const VykString& name);

 private:
  FynQueryFile() = default;
  ~FynQueryFile() override = default;

  VykString name_;
  std::unique_ptr<VykAbsBinaryFile> file_;
  std::int64_t end_ = 0;
  pid_t process_ = 0;  // the one that writes to the file: a child goes on in a file of its own
};
