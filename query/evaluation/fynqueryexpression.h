// FynQueryExpression: what a query asks for, as a tree that knows nothing yet of where words stand.
//
// `FynMakeQueryNode` turns it into the nodes that answer it, from an index or from one text. On the way it
// becomes as simple as it can be: stop words drop out of the operators around them, a word that is not there
// empties what needs it, and nested operators of one kind become one.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "query/evaluation/fynquerynode.h"
#include "query/evaluation/fyntermmatcher.h"

struct FynQueryExpression {
  enum Kind {
    nothing,
    ignored,     // a stop word
    everything,  // every document
    word,        // `text`, as it stands in the dictionary
    words,       // all that the matcher takes, as if they were one
    range,       // the same; where there are lists of numbers these answer it, from `low` to `high`, and
                 // `unlisted` takes the numbers that are in none
    savedHits,
    // These two give way to words before the query is answered: those that stand out in the best documents
    // that the part finds, and those of document `low`.
    feedback,
    likeDocument,
    all,      // documents with each part
    any,      // documents with some part
    chain,    // parts in their order, with `gaps` between them
    without,  // the first part, in documents without any of the others
    notSame,  // the first part, in paragraphs without any of the others
  };

  Kind kind = nothing;
  std::vector<FynQueryExpression> parts;
  std::int32_t weight = 1;            // as a part of `all` or `any`
  std::vector<FynGap> gaps;           // one less than there are parts
  bool isOneWord = false;             // in several forms, or a chain made of the parts of a compound word
  std::optional<FynFieldSet> fields;  // of a leaf; those that are searched where none are given
  std::size_t limited = 0;            // the first parts, whose leaves have fields already
  std::string text;
  std::shared_ptr<FynTermMatcher> matcher, unlisted;
  std::int32_t low = 0, high = 0;
  FynDynArrayPointer hits;

  FynQueryExpression() = default;
  explicit FynQueryExpression(Kind what) : kind(what) {}

  // Limits the leaves that have no fields of their own.
  void setFields(const FynFieldSet& given);
};

// Where the words of a query are looked for.
class FynQuerySource {
 public:
  using Owner = FynOccurrences::Owner;

  // How many postings there are in all.
  virtual std::int32_t total() const = 0;
  // These leave `found` empty when there is nothing. The matcher belongs to the caller. Words that aren't
  // needed apart may come as one, without their places.
  virtual VykMsg* findWord(const std::string& word, Owner& found) = 0;
  virtual VykMsg* findWords(FynTermMatcher& matcher, const FynFieldSet& fields, bool areApart,
                            std::vector<Owner>& found) = 0;
  // The list of the numbers of a field.
  virtual VykMsg* findNumbers(std::uint8_t field, Owner& found) = 0;
  virtual VykMsg* findEveryDocument(Owner& found) = 0;
  virtual VykMsg* lengths(const FynDocumentLengths*& lengths) = 0;
  // Whether words are missing, as the application stopped the search while they were gathered.
  virtual bool isCutShort() const { return false; }

 protected:
  ~FynQuerySource() = default;
};

// A null node is for a query that finds nothing. The fields are those that are searched where none are given.
VykMsg* FynMakeQueryNode(const FynQueryExpression& query, const FynFieldSet& fields, FynQuerySource& source,
                         FynQueryNode::Owner& node);
