// How applications name the fields of a database: in any case, without regard to '_' and '/', and as short as
// they like. The whole name of a field wins over the beginning of another.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "schema/fynschemadb.h"

// The number of the field, from 1, by its canonical name; -2 when there is none.
std::int32_t FynFieldIndex(const FynSchema_Db& schema, std::string_view name);

// Turns names separated by blanks and commas into field numbers, as many as there is room for, and says how
// many names were found. An unknown name is reported and left out.
std::int32_t FynParseFieldList(const FynSchema_Db& schema, FynNameCanonizer& canonizer, std::string_view text,
                               std::span<std::int32_t> numbers);

// Writes '1' for each searchable field, else '0', at the place of its number; place 0 is always '1'. False,
// with nothing written, when there are no fields or no room.
bool FynFieldBitmap(const FynSchema_Db& schema, std::span<char> bits);
