// FynPairTable: a few numbers, each under a key, in the order in which they came.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "platform/fynerrorhandler.h"

struct FynPairTable {
  struct Pair {
    std::uint32_t key, value;
  };

  auto find(std::uint32_t key) {
    return std::find_if(pairs.begin(), pairs.end(), [=](const Pair& pair) { return pair.key == key; });
  }

  std::vector<Pair> pairs;
};

// A key that is there already gets the new value, with an internal message.
inline void qoPairTableAdd(FynPairTable& table, std::uint32_t key, std::uint32_t value) {
  const auto pair = table.find(key);
  if (pair == table.pairs.end()) {
    table.pairs.push_back({key, value});
  } else {
    sMessage(fynInternal, 1654);
    pair->value = value;
  }
}

inline bool qoPairTableFind(FynPairTable& table, std::uint32_t key, std::uint32_t& value) {
  const auto pair = table.find(key);
  if (pair != table.pairs.end()) value = pair->value;
  return pair != table.pairs.end();
}

// Pair i, counted from 0.
inline bool qoPairTableAt(const FynPairTable& table, std::size_t i, std::uint32_t& key,
                          std::uint32_t& value) {
  if (i >= table.pairs.size()) {
    sMessage(fynInternal, 1655, i);
    return false;
  }
  key = table.pairs[i].key;
  value = table.pairs[i].value;
  return true;
}

inline bool qoPairTableRemove(FynPairTable& table, std::uint32_t key) {
  const auto pair = table.find(key);
  if (pair == table.pairs.end()) return false;
  table.pairs.erase(pair);
  return true;
}

inline std::size_t qoPairTableCount(const FynPairTable& table) {
  return table.pairs.size();
}
