/*
 * Steps between records by moving the tree's cursor: find() puts it at a record number, and the
 * number then comes from unpacking the key under the cursor.
 */
#include "storage/fynordrdlistfile.h"

#include "resources/iss.h"

bool FynOrdrdListFile::seekRecord(std::uint32_t n, std::int32_t offset, std::uint32_t& found) {
  std::string_view key, record;
  if (!find(n, record)) {
    errHandler()->internal(2429, n, name());
    return false;
  }
  // The step starts where find() left the cursor; of its failures, only ISS_BTREENODE_EOT stays
  // unreported.
  if (VykMsg* failure = tree().seek(offset, 1)) {
    if (failure->errorCode() != ISS_BTREENODE_EOT) VykReportTrouble(failure);
    return false;
  }
  if (!check(tree().current(key, record), 2430, offset, n, name())) return false;
  return qoUnpackU32(key, found);
}

bool FynOrdrdListFile::findFrom(std::uint32_t n, std::uint32_t& found) {
  std::string_view key, record;
  if (count() == 0) return false;
  if (find(n, record)) {
    found = n;
    return true;
  }
  // The cursor stands on the next record, or behind the last one.
  return !tree().current(key, record) && qoUnpackU32(key, found);
}
