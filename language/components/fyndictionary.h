// FynDictionary: a place among the words of an index, which its dictionary keeps as keys in order. The place
// behind the last one belongs to it, also in an empty dictionary.
//
// The tree has one cursor, which all who read it move: each step looks its place up anew.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "storage/fynbtreefile.h"
#include "storage/fyncursor.h"

class FynDictionary : public FynCursor {
 public:
  // The tree must stay open.
  explicit FynDictionary(FynBTreeFile& tree) : tree_(tree) {}

  struct Entry {
    std::string key;
    std::uint32_t value = 0;  // the number at the front of what the key leads to
  };

  VykMsg* count(std::int32_t& n) override;
  // OLI_ITERATOR_ATEND behind the last word.
  VykMsg* current(Entry& entry);
  // Goes to the key, or where there is none, to the next greater one.
  VykMsg* locate(std::string_view key, bool& found);

 private:
  FynBTreeFile& tree_;
};
