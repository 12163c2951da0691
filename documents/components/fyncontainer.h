// FynContainer: a file with documents in it, open for one reader.
//
// The files themselves are shared, and some of them stay open when no reader is left: a document is
// recognised, indexed and shown by one reader after another. Offsets are 32 bits wide, as storage keys have
// them, so a file of 4 GB or more is refused.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "platform/export.h"
#include "platform/vyktextfile.h"

class FynDatabaseInfo;

class FYN_EXPORT FynContainer {
 public:
  FynContainer() = default;
  FynContainer(const FynContainer&) = delete;
  FynContainer& operator=(const FynContainer&) = delete;
  ~FynContainer() { close(); }

  // The name as storage keys have it: a relative one begins in the directory of the database.
  VykMsg* open(const FynDatabaseInfo& database, std::string_view name);
  // With `now` nothing keeps the file open unless another reader does.
  void close(bool now = false);
  explicit operator bool() const { return static_cast<bool>(file_); }

  // When it was opened.
  std::uint32_t length() const { return length_; }
  // What there is from an offset on, up to `count` bytes.
  VykMsg* read(std::uint64_t at, void* buffer, std::size_t count, std::size_t& got);
  // For who reads line by line. Its position is anybody's: set it before each line.
  VykTextFile& lines() { return *file_; }

  static VykString resolve(const FynDatabaseInfo& database, std::string_view name);
  static void closeIdle();
  // Ends the sharing, when no reader is left.
  static void endSharing();

 private:
  VykPointer<VykTextFile> file_;
  std::uint32_t length_ = 0;
};
