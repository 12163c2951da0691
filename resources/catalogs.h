// What is built into the library out of the tables in this folder.
#pragma once

#include <cstdint>
#include <span>

// One message catalog in its stored form, ready to be read in place.
struct FynCatalogImage {
  const char* name;  // the family in lower case: "vyk", "iss", ...
  std::span<const unsigned char> bytes;
};

extern const FynCatalogImage fynCatalogVyk, fynCatalogFyn, fynCatalogLss, fynCatalogOli, fynCatalogIss,
    fynCatalogSchema, fynCatalogQe2, fynCatalogReaders;

// A numbered internal message and the kinds of its arguments in their order: 's' text, 'n' number.
struct FynInternalMessage {
  std::int32_t number;
  const char* kinds;
};

extern const std::span<const FynInternalMessage> fynInternalMessages;
