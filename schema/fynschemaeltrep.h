// What a FynSchemaElt points at. Only the files that implement the element include this.
#pragma once

#include <vector>

#include "schema/fynschemaelt.h"

struct FynSchemaElt::Rep {
  explicit Rep(Kind itsKind) : kind(itsKind) {}

  std::size_t references = 0;
  Kind kind;
  std::uint32_t flags = 0;
  FynSchemaElt properties;  // a property list, or nil
  std::int32_t number = 0;
  VykString text;                  // of a string or bytes
  mutable std::uint32_t hash = 0;  // of `text`; 0: not yet computed
  std::vector<FynSchemaElt> items;

  // In an association list: a hash table of positions in `items` (0: free), never more than half full.
  std::vector<std::uint32_t> places;

  // The position of the entry with this key, or 0.
  std::size_t findKey(const FynSchemaElt& key) const;
  void place(std::size_t position);
  void placeAll();
  void removeItem(std::size_t position);
};
