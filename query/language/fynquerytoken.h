// FynQueryToken: what a query consists of once it has been read: words, numbers, operators and groups.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "query/evaluation/fynfieldset.h"
#include "query/evaluation/fyntermmatcher.h"
#include "storage/fyndynarray.h"

// What a token is. Those marked with * are resolved while the query is read.
enum FynQueryCode : std::int32_t {
  fynWord = 2,
  fynNumber = 3,
  fynStopWord = 4,
  fynSeparator = 5,  // *
  fynAnd = 6,
  fynOr = 7,
  // With a distance in `number`.
  fynAdjacent = 10,
  fynNear = 12,
  fynSame = 14,
  fynFuzzy = 17,
  fynNot = 18,
  fynNotSame = 20,
  fynEveryDocument = 21,
  fynBegin = 22,  // *
  fynEnd = 23,
  fynOneCharacter = 24,    // *
  fynMaybeCharacter = 25,  // *
  fynPattern = 26,         // as a mark alone: any number of characters
  fynFeedback = 27,
  fynStem = 28,           // *
  fynStemOff = 29,        // *
  fynSynonyms = 30,       // *
  fynLikeDocument = 31,   // the document in `number`
  fynEarlierSearch = 32,  // *
  fynInFields = 33,       // restricts the operand before it to `fields`
  fynLessEqual = 34,
  fynGreaterEqual = 35,
  fynNotEqual = 36,
  fynLess = 37,
  fynGreater = 38,
  fynEqual = 39,
  fynSavedHits = 42,    // in `hits`
  fynFieldName = 43,    // beside a comparison, with its `fields`, which "=" and "!=" take over
  fynAllInFields = 44,  // restricts all that stands before it to `fields`
  fynNotInFields = 45,  // stands for what the operand before it doesn't find in `fields`
  // The beginning of a group: this, the operator between its members and how their words are stemmed.
  fynGroup = 0x100,
  fynGroupOr = 1,
  fynGroupAnd = 3,
  fynGroupAdjacent = 4,
  fynGroupStemmed = 8,
  fynGroupUnstemmed = 16,
  fynGroupToggles = 32,  // the word that begins the group also ends it
};

struct FynQueryToken {
  std::string text;  // in canonical form; a number as it was written
  std::int32_t code = fynWord;
  std::int32_t kind = fynWord;  // word, number, stop word or separator, whatever it came to mean
  std::int32_t number = 1;      // its value, or the one that the operator takes
  std::int32_t modifier = 0;    // fynStem or fynStemOff where the query asks for it
  std::vector<FynPatternSegment> segments;
  FynFieldSet fields;
  FynDynArrayPointer hits;

  // One that no query has spelled.
  static FynQueryToken sign(std::int32_t code) {
    FynQueryToken token;
    token.code = code;
    token.kind = fynSeparator;
    return token;
  }

  bool isBlank() const { return text == " "; }
  bool isComparison() const { return code >= fynLessEqual && code <= fynEqual; }
  bool isEquality() const { return code == fynEqual || code == fynNotEqual; }
  // Stands for characters, or asks for similar words.
  bool isMark() const { return (code >= fynOneCharacter && code <= fynPattern) || code == fynFuzzy; }
  bool limitsFields() const { return code == fynInFields || code == fynAllInFields; }
  bool expectsField() const { return isComparison() || limitsFields(); }
  bool isGroup() const { return code >= fynGroup; }
  bool isJoint() const { return code == fynAdjacent && kind == fynSeparator; }  // as in "e-mail"
  bool isOperator() const { return code > fynSeparator && code != fynFieldName && !isJoint(); }
  // "and", but not "=" or "near/3".
  bool isSpelled() const { return isOperator() && (kind == fynWord || kind == fynStopWord); }
};
