/*
 * Stores texts with numbers in chained buckets and gives them back by key or in a walk. hashOf
 * picks the bucket, and link puts every entry in its place, both for a new one and when grow
 * spreads the entries over more buckets. Entries with the same key therefore stand side by side in
 * a chain, in the order of their insertion, and the searches rely on it. Steps of a walk or a
 * search go on from `walked` or `found` while these match what the caller hands in, else from the
 * key and value alone.
 */
#include "platform/qostrhash.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "platform/fynerrorhandler.h"

namespace {

using Chain = FynStrHash::Chain;
using Entry = FynStrHash::Entry;

// Bounds growth only; a table may be created with a larger size.
constexpr std::size_t maximumSize = 10000;

// Pearson's method: every byte once, shuffled.
constexpr unsigned char shuffled[256] = {
    1,   87,  49,  12,  176, 178, 102, 166, 121, 193, 6,   84,  249, 230, 44,  163, 14,  197, 213, 181,
    161, 85,  218, 80,  64,  239, 24,  226, 236, 142, 38,  200, 110, 177, 104, 103, 141, 253, 255, 50,
    77,  101, 81,  18,  45,  96,  31,  222, 25,  107, 190, 70,  86,  237, 240, 34,  72,  242, 20,  214,
    244, 227, 149, 235, 97,  234, 57,  22,  60,  250, 82,  175, 208, 5,   127, 199, 111, 62,  135, 248,
    174, 169, 211, 58,  66,  154, 106, 195, 245, 171, 17,  187, 182, 179, 0,   243, 132, 56,  148, 75,
    128, 133, 158, 100, 130, 126, 91,  13,  153, 246, 216, 219, 119, 68,  223, 78,  83,  88,  201, 99,
    122, 11,  92,  32,  136, 114, 52,  10,  138, 30,  48,  183, 156, 35,  61,  26,  143, 74,  251, 94,
    129, 162, 63,  152, 170, 7,   115, 167, 241, 206, 3,   150, 55,  59,  151, 220, 90,  53,  23,  131,
    125, 173, 15,  238, 79,  95,  89,  16,  105, 137, 225, 224, 217, 160, 37,  123, 118, 73,  2,   157,
    46,  116, 9,   145, 134, 228, 207, 212, 202, 215, 69,  229, 27,  188, 67,  124, 168, 252, 42,  4,
    29,  108, 21,  247, 19,  205, 39,  203, 233, 40,  186, 147, 198, 192, 155, 33,  164, 191, 98,  204,
    165, 180, 117, 76,  140, 36,  210, 172, 41,  54,  159, 8,   185, 232, 113, 196, 231, 47,  146, 120,
    51,  65,  28,  144, 254, 221, 93,  189, 194, 139, 112, 43,  71,  109, 184, 209,
};

// Two passes over the key give the two bytes of the hash. They differ in the first byte, which the
// high pass raises by one, with 255 going to 0; otherwise both halves would be equal. The casts
// keep bytes above 127 from becoming negative indices. The empty key has no first character to
// take or to skip, hence the two tests for it.
std::uint16_t hashOf(std::string_view key) {
  unsigned low = 0;
  for (const char c : key) low = shuffled[static_cast<unsigned char>(c) ^ low];
  const unsigned char first = key.empty() ? '\0' : static_cast<unsigned char>(key.front());
  unsigned high = shuffled[(first + 1) % 256];
  for (const char c : key.substr(key.empty() ? 0 : 1)) high = shuffled[static_cast<unsigned char>(c) ^ high];
  return static_cast<std::uint16_t>(high << 8 | low);
}

// Takes 1 and the odd primes. 0 and 2 fail as even numbers, and for 1 the loop has nothing to try.
bool isTableSize(std::size_t number) {
  if (number % 2 == 0) return false;
  for (std::size_t divisor = 3; divisor * divisor <= number; divisor += 2) {
    if (number % divisor == 0) return false;
  }
  return true;
}

// Adds a quarter and goes up to the next odd prime: 7 gives 8, made odd 9, which 3 divides, so 11.
// From 0 comes 1, and from 1 comes 3. Above the maximum the search stops and the result is 10000,
// though that is no prime.
std::size_t sizeGrownFrom(std::size_t size) {
  std::size_t grown = (size + size / 4) | 1;
  // The quarter of a tiny table is nothing.
  if (grown == size) grown += 2;
  while (grown <= maximumSize && !isTableSize(grown)) grown += 2;
  return std::min(grown, maximumSize);
}

template <typename Table>
auto& chainOf(Table& table, std::uint16_t hash) {
  return table.buckets[hash % table.buckets.size()];
}

// The first entry with this key, or the end of the chain.
Chain::const_iterator firstWith(const Chain& chain, std::string_view key, std::uint16_t hash) {
  // The hash is compared first, which spares most comparisons of texts.
  auto entry = chain.begin();
  while (entry != chain.end() && (entry->hash != hash || entry->key != key)) ++entry;
  return entry;
}

// Moves the first entry of one chain into another: behind the last with its key, or to the head.
void link(Chain& chain, Chain& from) {
  const Entry& entry = from.front();
  auto place = chain.cbefore_begin();
  for (auto equal = firstWith(chain, entry.key, entry.hash); equal != chain.end() && equal->key == entry.key;
       ++equal) {
    place = equal;
  }
  // Splicing moves the node itself, so no text is copied and nothing is allocated.
  chain.splice_after(place, from, from.cbefore_begin());
}

void grow(FynStrHash& table) {
  const std::size_t size = sizeGrownFrom(table.buckets.size());
  // At the maximum, or above it, the table keeps its size and its chains get longer.
  if (size <= table.buckets.size()) return;
  if (size == maximumSize) sMessage(fynInternal, 1752, maximumSize);
  std::vector<Chain> old(size);
  old.swap(table.buckets);
  // Each entry is taken from the head of its old chain and linked by its stored hash. Equal keys
  // go behind one another again and so keep their order; other keys may change places.
  for (Chain& chain : old) {
    while (!chain.empty()) link(chainOf(table, chain.front().hash), chain);
  }
}

// Key and value must both match, as the caller may have turned to another entry since the place
// was noted.
bool isAt(const std::optional<Chain::const_iterator>& place, std::string_view key, std::uint32_t value) {
  return place && (*place)->value == value && (*place)->key == key;
}

// Gives out the entry, or where its chain has ended the first one of the following buckets.
bool giveOut(FynStrHash& table, std::size_t bucket, Chain::const_iterator entry, FynStrHashKey& key,
             std::uint32_t& value) {
  while (entry == table.buckets[bucket].end()) {
    if (++bucket == table.buckets.size()) return false;
    entry = table.buckets[bucket].begin();
  }
  // The key fits with its zero byte, since qoStrHashInsert refuses any of 256 bytes or more.
  std::memcpy(key, entry->key.c_str(), entry->key.size() + 1);
  value = entry->value;
  table.walked = entry;
  return true;
}

}  // namespace

std::unique_ptr<FynStrHash> qoStrHashCreate(std::uint32_t size) {
  auto table = std::make_unique<FynStrHash>();
  // There is at least one bucket, even for size 0; chainOf divides by their number and
  // qoStrHashFirst reads the first.
  table->buckets.resize(isTableSize(size) ? size : sizeGrownFrom(size));
  return table;
}

bool qoStrHashInsert(FynStrHash& table, const char* key, std::uint32_t value) {
  if (std::strlen(key) >= sizeof(FynStrHashKey)) return false;
  // An empty key is reported but stored all the same.
  if (*key == '\0') sMessage(fynInternal, 1753);
  Chain added;
  added.push_front({key, value, hashOf(key)});
  // Growing comes before linking, because the bucket depends on the size. The test is for
  // equality, so once the table can grow no further, it is not tried again with every insertion.
  if (table.count == table.buckets.size()) grow(table);
  link(chainOf(table, added.front().hash), added);
  ++table.count;
  // The order may have changed, so the next step has to look up its place by key and value.
  table.walked.reset();
  table.found.reset();
  return true;
}

bool qoStrHashRemove(FynStrHash& table, const char* key, std::uint32_t value) {
  Chain& chain = chainOf(table, hashOf(key));
  // A chain is linked in one direction only, so the entry before has to be remembered for the
  // removal.
  for (auto previous = chain.before_begin(), entry = chain.begin(); entry != chain.end();
       previous = entry++) {
    if (entry->value != value || entry->key != key) continue;
    chain.erase_after(previous);
    --table.count;
    // Either of them might point to the entry that has just been freed.
    table.walked.reset();
    table.found.reset();
    return true;
  }
  return false;
}

bool qoStrHashFind(FynStrHash& table, const char* key, std::uint32_t& value) {
  const std::uint16_t hash = hashOf(key);
  const Chain& chain = chainOf(table, hash);
  const auto entry = firstWith(chain, key, hash);
  if (entry == chain.end()) {
    value = 0;
    return false;
  }
  value = entry->value;
  table.found = entry;
  return true;
}

bool qoStrHashFindNext(FynStrHash& table, const char* key, std::uint32_t& value) {
  const std::uint16_t hash = hashOf(key);
  const Chain& chain = chainOf(table, hash);
  const auto isKey = [&](Chain::const_iterator entry) { return entry != chain.end() && entry->key == key; };
  // With the values 0, 0, 5 under one key, a search by value alone would find the first 0 each
  // time and never reach 5. The remembered entry tells the two apart.
  auto entry = isAt(table.found, key, value) ? *table.found : firstWith(chain, key, hash);
  while (isKey(entry) && entry->value != value) ++entry;
  // The first test fails when the key does not have this value, the second when it was the key's
  // last. `value` stays as it was in both cases.
  if (!isKey(entry) || !isKey(++entry)) return false;
  value = entry->value;
  table.found = entry;
  return true;
}

bool qoStrHashFirst(FynStrHash& table, FynStrHashKey& key, std::uint32_t& value) {
  return giveOut(table, 0, table.buckets[0].begin(), key, value);
}

bool qoStrHashNext(FynStrHash& table, FynStrHashKey& key, std::uint32_t& value) {
  const std::uint16_t hash = hashOf(key);
  const Chain& chain = chainOf(table, hash);
  auto entry = isAt(table.walked, key, value) ? *table.walked : firstWith(chain, key, hash);
  // Where the key has lost this value since, the walk goes on behind its other ones.
  while (entry != chain.end() && entry->key == key) {
    // The step past the entry is part of the comparison, so after the break `entry` is already the
    // one to give out.
    if (entry++->value == value) break;
  }
  return giveOut(table, hash % table.buckets.size(), entry, key, value);
}

bool qoStrHashApply(const FynStrHash& table, int (*function)(std::uint32_t value)) {
  for (const Chain& chain : table.buckets) {
    for (const Entry& entry : chain) {
      if (function(entry.value) == 0) return false;
    }
  }
  return table.count > 0;
}
