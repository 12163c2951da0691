#pragma once

#include "index/postings/fynposting.h"
#include "schema/fynschemadb.h"

// The fields that are searched where a query names none. When these are all that there are, the set holds all
// numbers: then nobody has to look at the fields of postings.
inline FynFieldSet FynSearchedFields(const FynSchema_Db& schema) {
  FynFieldSet fields = FynFieldSet().set();
  for (std::size_t field = 1; field <= schema.fields().count(); ++field) {
    fields[field] = schema.isMarked(field, SCHEMA_KEY_Search);
  }
  return fields;
}
