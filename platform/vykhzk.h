// Message catalogs in their stored form. All numbers are little-endian:
//
//   0    0xF1 'H' 'Z' 'K', u32 0
//   8    u32 lowest code, u32 highest code
//   16   u32 count, u32 size of the whole
//   24   count pairs {u32 code, u32 offset of the entry}
//   ..   entries: text, zero byte, symbol, zero byte
//
// The library carries its own; a reader library brings one by exporting its bytes as `hzk_<name in lower
// case>`, and a file can hold one too.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "platform/export.h"
#include "platform/vykerror.h"

class FYN_EXPORT VykHzkCatalog {
 public:
  // Checks the image, which must outlive the catalog unless that keeps a copy.
  static VykMsg* open(const char* name, std::span<const unsigned char> image, VykHzkCatalog& catalog);
  // Takes no more memory than the header, which is checked first, gives a reason for.
  static VykMsg* openFile(const char* path, VykHzkCatalog& catalog);
  void keepCopy();

  // Empty when the code has no text here.
  std::string_view text(std::int32_t code) const;

 private:
  std::uint32_t number(std::size_t offset) const;
  // Holds the header against the bytes that there are.
  VykMsg* checkHeader(const char* name, std::uint64_t available) const;

  std::span<const unsigned char> image_;
  std::shared_ptr<const std::vector<unsigned char>> copy_;
};

// Adds the catalog of that name, in any case, from a module (the handle of dlopen); without one, the
// library's own or else one that the program brings. A failure is reported as trouble and the catalog left
// out.
FYN_EXPORT void VykErrorRegisterSubsystem(const char* name, void* module = nullptr);
// Adds the catalog that a file holds.
FYN_EXPORT VykMsg* VykErrorRegisterCatalogFile(const char* path);
