// FynOldSchemaRecord: the schema of a database that an earlier version wrote. It is read from, and written
// back to, one record of fixed layout, so that such a database keeps its form.
//
// The key "DB Schema File 1.1" and a zero byte holds 13 bytes: the page id, u32 length of the record. In the
// record every string is a u32 length and its bytes, the zero byte at its end included:
//
//   u32 1, u32 minor version, string "DBV. 2.01", string tokenizer [ charset]
//   u32 count, then for each field: u8 attributes, string name
//   u8 index stemming, u8 encrypted
//   string password        always with minor version 1, before that only when encrypted
//   string index size      minor version 1: FULL, STANDARD, FIELDONLY or TINY
//
// Attributes: 1 display, 2 title, 4 hypertext, 8 search, 16 indexed, 32 key.
#pragma once

#include <vector>

#include "schema/fynschemaelt.h"
#include "storage/fynpagemanager.h"

class FynOldSchemaRecord {
 public:
  explicit FynOldSchemaRecord(FynPageManager& pageManager) : pageManager_(pageManager) {}

  // The record's bytes. SCHEMA_OLDSCHEMA_GETKEY_FAIL: the file has no such record.
  VykMsg* read(std::vector<unsigned char>& data) const;
  // Sets what the bytes say into `target`.
  static VykMsg* restore(FynPackedBuffer& buffer, FynSchemaElt& target);
  // Stores the settings in a new record, whose bytes `written` receives.
  VykMsg* write(const FynSchemaElt& root, std::vector<unsigned char>& written);

 private:
  struct Place;
  VykMsg* readPlace(Place& place) const;

  FynPageManager& pageManager_;
};
