// FynOrdrdListFile: a record file (`FynRelativeFile`) with steps from record to record in the order of
// their numbers. A database keeps the locations of its documents in one, under the documents' numbers.
#pragma once

#include <cstdint>

#include "storage/fynrelativefile.h"

class FynOrdrdListFile : public FynRelativeFile {
 public:
  static constexpr const char* CLASSNAME = "FynOrdrdListFile";

  using FynRelativeFile::FynRelativeFile;

  const char* className() const override { return CLASSNAME; }

  // The number of the record `offset` records behind record n, or before it for a negative offset. False
  // when there is none; that the file ends there is not reported.
  bool seekRecord(std::uint32_t n, std::int32_t offset, std::uint32_t& found);
  // The first record whose number is at least n; false when there is none.
  bool findFrom(std::uint32_t n, std::uint32_t& found);
};
