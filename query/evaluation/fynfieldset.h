// FynFieldSet: the fields in which a term of a query may stand, by their numbers from 1 to 255.
#pragma once

#include <bitset>

#include "schema/fynschemadb.h"

using FynFieldSet = std::bitset<256>;

// The fields that are searched where a query names none. When these are all that there are, the set holds all
// numbers: then nobody has to look at the fields of postings.
inline FynFieldSet FynSearchedFields(const FynSchema_Db& schema) {
  FynFieldSet fields = FynFieldSet().set();
  for (std::size_t field = 1; field <= schema.fields().count(); ++field) {
    fields[field] = schema.isMarked(field, SCHEMA_KEY_Search);
  }
  return fields;
}
