// FynBufferMapper: a map from byte to byte that is read from, and written as, a table of code pairs.
#pragma once

#include <cstdio>

#include "language/framework/fyncanonizerstd8bit.h"
#include "schema/fyndeffile.h"

class FynBufferMapper {
 public:
  FynBufferMapper() : map_(FynCharMapLoader().map()) {}

  // Two codes in each line, up to the end of the file or a negative one. The lines before a bad one hold.
  VykMsg* load(FynDefFile& file);
  // The entries that change their byte, in the form that `load` reads.
  void write(std::FILE* stream) const;
  const FynCharMapLoader::Map& map() const { return map_; }

 private:
  FynCharMapLoader::Map map_;
};
