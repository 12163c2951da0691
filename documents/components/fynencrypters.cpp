#include "documents/components/fynencrypters.h"

void qoTransformBytes(std::span<char> data) {
  constexpr unsigned char highestKept = 31;
  for (char& byte : data) {
    const auto value = static_cast<unsigned char>(byte);
    if (value > highestKept) byte = static_cast<char>(highestKept - value);
  }
}
