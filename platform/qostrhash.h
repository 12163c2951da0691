// FynStrHash: a chained hash table from texts to numbers. A key may be stored often, each time with its own
// number.
//
// A walk goes bucket by bucket and along each chain. Stop words are stored in the order of a walk, so what
// decides it stays as it is: the hash function, the sizes that the table takes, and the place of a new entry
// in its chain.
#pragma once

#include <cstddef>
#include <cstdint>
#include <forward_list>
#include <memory>
#include <optional>
#include <string>
#include <vector>

// What a walk needs for a key: the longest one, of 255 bytes, and its zero byte.
using FynStrHashKey = char[256];

struct FynStrHash {
  struct Entry {
    std::string key;
    std::uint32_t value;
    std::uint16_t hash;
  };
  using Chain = std::forward_list<Entry>;

  std::vector<Chain> buckets;
  std::size_t count = 0;
  // The entries that the last step of a walk, and of a search, gave out. Where a key is stored twice with the
  // same value, only they can tell which of the two the next step starts from.
  std::optional<Chain::const_iterator> walked, found;
};

// A table of `size` buckets when that is 1 or an odd prime, else of some more.
std::unique_ptr<FynStrHash> qoStrHashCreate(std::uint32_t size);
// False, and nothing stored, when the key is too long.
bool qoStrHashInsert(FynStrHash& table, const char* key, std::uint32_t value);
// Removes the first entry with this key and value; false when there is none.
bool qoStrHashRemove(FynStrHash& table, const char* key, std::uint32_t value);
// The value of the first entry with this key; without one false, and the value 0.
bool qoStrHashFind(FynStrHash& table, const char* key, std::uint32_t& value);
// Steps from one value of a key to the next that it was stored with; false after the last.
bool qoStrHashFindNext(FynStrHash& table, const char* key, std::uint32_t& value);

// A walk over all entries: each step gives out a key and its value, and goes on from those that it is handed.
// False at the end.
bool qoStrHashFirst(FynStrHash& table, FynStrHashKey& key, std::uint32_t& value);
bool qoStrHashNext(FynStrHash& table, FynStrHashKey& key, std::uint32_t& value);
// Calls the function with every value until it returns 0. True when it never did and there was an entry.
bool qoStrHashApply(const FynStrHash& table, int (*function)(std::uint32_t value));

inline std::size_t qoStrHashCount(const FynStrHash& table) {
  return table.count;
}
inline std::size_t qoStrHashSize(const FynStrHash& table) {
  return table.buckets.size();
}
