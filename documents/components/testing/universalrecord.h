// For tests: makes universal records.
#pragma once

#include <algorithm>
#include <cstdint>
#include <string>
#include <utility>
#include <vector>

// The fields are {number, text}.
inline std::string makeUniversalRecord(const std::vector<std::pair<std::uint32_t, std::string>>& fields,
                                       std::uint32_t type = 0xFDFF, bool isLittleEndian = false) {
  // Collects the lowest byte first and turns the result round for the other order: 0x0102 in two
  // bytes becomes 02 01, then 01 02. Higher bytes that don't fit into `size` are dropped.
  const auto number = [](std::uint32_t value, int size, bool lowFirst) {
    std::string bytes;
    for (; size > 0; --size, value >>= 8) bytes += static_cast<char>(value);
    if (!lowFirst) std::reverse(bytes.begin(), bytes.end());
    return bytes;
  };
  std::string directory, texts;
  // The fixed part takes 18 bytes (signature 8, two offsets of 4, field count 2) and each
  // directory entry 6. With two fields the texts begin at 30.
  const std::size_t textOffset = 18 + 6 * fields.size();
  for (const auto& [id, text] : fields) {
    directory += number(id, 2, isLittleEndian);
    // Counted from the start of the record, before this text is added: "ab" and "c" get 30 and 32.
    directory += number(static_cast<std::uint32_t>(textOffset + texts.size()), 4, isLittleEndian);
    texts += text;
  }
  const std::string signature = isLittleEndian
                                    ? number(type, 2, true) + "\x88\xFF" + "??" + "\xFF\x88"
                                    : std::string("??\xFF\x88") + number(type, 2, true) + "\x88\xFF";
  // These three numbers keep the high byte first in both forms; only the directory follows
  // `isLittleEndian`.
  return signature + number(static_cast<std::uint32_t>(textOffset), 4, false) +
         number(static_cast<std::uint32_t>(textOffset + texts.size()), 4, false) +
         number(static_cast<std::uint32_t>(fields.size()), 2, false) + directory + texts;
}
