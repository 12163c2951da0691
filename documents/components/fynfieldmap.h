// FynFieldMap: which field of a database the fields of universal records belong to. A text file beside the
// database says it, line by line: the number that the records use, and the name of the field. Blanks, tabs
// and commas separate them; lines that begin with '#' are comments.
//
//   1 title
//   7 body
#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "platform/vykerror.h"

class FynFieldMap {
 public:
  // A line without a number or a name is a failure that names it.
  VykMsg* load(const VykString& fileName);

  // The name of the first line with that number; empty when there is none.
  VykString nameForId(std::uint32_t id) const;

  // In the order of the lines.
  std::vector<std::pair<std::uint32_t, VykString>> entries;
};
