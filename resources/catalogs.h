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

// A numbered internal message: what its arguments are ('s' a text, 'n' a number), in their order. Its text is
// a line of err_msgs.fyn, read when the message is sent.
struct FynInternalMessage {
  std::int32_t number;
  const char* arguments;
};

// All of them, in ascending order of their numbers.
extern const std::span<const FynInternalMessage> fynInternalMessages;
