// FynIndexVerifier: goes through the words of an index and reports what can't be right: words that are not in
// order, postings that can't be read, or that name documents and fields which don't exist.
//
// It reads each list that it checks, and with `documents` opens each document that a word stands in: that is
// work for a night.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "database/idb.h"

class FynIndexVerifier {
 public:
  enum Option : std::uint32_t {
    tellsProgress = 0x01,
    words = 0x04,
    postings = 0x08,   // these two check words too
    documents = 0x10,  // and this one postings, as 0x20 does
    allErrors = 0x40,  // otherwise 30 are enough
    noWarnings = 0x80,
  };
  // The worst that it has found.
  enum Result : std::int32_t { interrupted = -2, sound = 0, onlyWarnings = 1, errors = 2 };

  FynIndexVerifier(iDB& database, std::uint32_t options)
      : database_(database), options_(options), interrupt_(database.client().interrupt()) {}

  // Checks the first word or what comes next, and from there on every word, or one out of up to `step` by
  // chance; in all no more than `most`, or for 0 all. In a transaction.
  Result verify(std::string_view firstWord, std::int32_t step, std::int32_t most);

 private:
  bool has(std::uint32_t options) const { return (options_ & options) != 0; }
  bool checksPostings() const { return has(postings | documents | 0x20); }
  bool mustStop();
  template <typename... Arguments>
  void addError(std::int32_t number, const Arguments&... arguments);
  void addError(VykMsg* cause);
  // After a failure: to the first word behind what can't be read.
  void passOver(VykMsg* cause, std::string& key, std::string& value);

  VykMsg* findFirst(std::string_view word, std::string& key, std::string& value);
  VykMsg* current(std::string& key, std::string& value);
  void verifyWords(std::string_view firstWord, std::int32_t step, std::int32_t most);
  void verifyPostings(const std::string& word, std::string_view value);
  void verifyPosting(const std::string& word, std::int32_t number, const posting& p);

  iDB& database_;
  const std::uint32_t options_;
  FynInterrupt interrupt_;
  Result result_ = sound;
  std::int32_t errors_ = 0, warnings_ = 0;

  std::int32_t highestDocument_ = 0, fields_ = 0;
  std::int32_t openedDocument_ = 0;
  FynView document_;
};
