/*
 * Stores query texts end to end and reads them back by offset and length. Opening the first file
 * and changing to another both go through moveTo(), which append() also calls when the process is
 * no longer the one that opened the file.
 */
#include "query/results/fynqueryfile.h"

#include "platform/fynprocess.h"

VykMsg* FynQueryFile::create(const VykString& name, VykPointer<FynQueryFile>& file) {
  const VykPointer<FynQueryFile> made(new FynQueryFile);
  if (VykMsg* message = made->moveTo(name)) return message;
  file = made;
  return nullptr;
}

VykMsg* FynQueryFile::moveTo(const VykString& name) {
  std::unique_ptr<VykAbsBinaryFile> file;
  if (VykMsg* message = VykBinaryFileCreate(name.c_str(), file, 0, VykFileSystem::Access::userOnly)) {
    return message;
  }
  VykFileRemove(name.c_str());
  if (file_) {
    if (VykMsg* message = VykCopyBytes(*file_, *file, 0)) return message;
  }
  // Only now, with all texts copied, is the old file let go; a failure before this leaves it in
  // use.
  file_ = std::move(file);
  name_ = name;
  process_ = FynCurrentProcess();
  return nullptr;
}

VykMsg* FynQueryFile::append(std::string_view text, std::int64_t& at) {
  if (process_ != FynCurrentProcess()) {
    if (VykMsg* message = moveTo(name_ + "." + decimal(FynCurrentProcess()))) return message;
  }
  if (VykMsg* message = file_->write(end_, text.data(), text.size())) return message;
  at = end_;
  // Moves only after a successful write, so the next text overwrites what a failed one left.
  end_ += static_cast<std::int64_t>(text.size());
  return nullptr;
}

VykMsg* FynQueryFile::read(std::int64_t at, std::size_t length, std::string& text) const {
  text.resize(length);
  return file_->read(at, text.data(), length);
}
