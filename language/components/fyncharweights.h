// FynCharWeightsTable: what words are compared by where the codes of their characters sort them wrongly.
// Rules in a text give the weights:
//
//   a A        characters that sort alike; between words that are equal otherwise, their order decides
//   b B
//   ch         a character may have several bytes; this one sorts behind b
//   AE = A E   a character that sorts like others
//
// A character is written as it is, in quotes, or as the number of a byte: 0X41, O101 or 65. Rule n gives the
// primary weight 10 + n, its k-th character has the secondary weight 10 + k, so there are 245 of either at
// most.
//
// Digits stand first, in their order: ranges of numbers rely on it. A character of several bytes is one: a
// search for words that begin with c does not find those that begin with ch.
//
// Stored: u32 256, then for each byte u32 count and the entries of characters that begin with it: the bytes,
// the primary and the secondary weights, each as u32 length and that many bytes.
#pragma once

#include <array>
#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "platform/fynpackedbuffer.h"
#include "platform/vykerror.h"

struct FynCharWeights {
  std::string characters, primary;
  std::string secondary;    // as long as the primary ones, or empty
  bool reversible = false;  // its weights lead back to it
};

class FynCharWeightsTable {
 public:
  // When it fails, the table stays as it was.
  VykMsg* parseRules(std::string_view rules);

  // The longest entry that the text begins with; null when there is none.
  const FynCharWeights* lookupChars(std::string_view text) const;
  // The shortest one that the weights begin with. Without secondary weights it has none either.
  const FynCharWeights* lookupWeights(std::string_view primary, std::string_view secondary) const;
  // Adds the weights of an entry. Secondary ones, where there are any, keep step with the primary ones.
  static void append(const FynCharWeights& entry, std::string& primary, std::string& secondary);

  std::size_t storedSize() const;
  void storeOn(FynPackedBuffer& out) const;
  VykMsg* restoreFrom(FynPackedBuffer& in);

 private:
  VykMsg* addRule(std::string_view line, std::size_t number);
  VykMsg* addSubstitution(std::string_view line);
  void add(FynCharWeights entry);
  void indexWeights();

  std::array<std::vector<FynCharWeights>, 256> entries_;  // by the first byte of their characters
  std::array<std::vector<std::pair<std::uint8_t, std::uint32_t>>, 256>
      byWeight_;  // by the first primary weight
};
