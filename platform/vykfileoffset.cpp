/*
 * Turns offsets into text: `decimal` shows negative zero as plain "0", and `hex` needs at most
 * twelve digits.
 */
#include "platform/vykfileoffset.h"

#include <cinttypes>
#include <cstdio>

VykString decimal(const VykFileOffset& offset) {
  return vykDecimalText(offset.magnitude(), offset.sign() < 0 && offset.magnitude() != 0);
}

VykString hex(const VykFileOffset& offset) {
  char text[20];
  const int count = std::snprintf(text, sizeof text, "0x%" PRIx64, offset.magnitude());
  return {text, static_cast<std::size_t>(count)};
}
