// FynQueryNode: a part of a query that is being answered: the documents that fit it, the newest first, what
// each is worth, and where in it the words stand.
//
// A tree of nodes looks at documents first. Only those in which all words stand are asked for places, and
// only where the query asks how words stand to each other.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "index/postings/fynoccurrences.h"
#include "query/evaluation/fynscoring.h"
#include "storage/fyndynarray.h"

class FynQueryNode : public FynDocumentWalk {
 public:
  using Owner = std::unique_ptr<FynQueryNode>;

  // Of the document at hand.
  virtual VykMsg* score(std::int64_t& score) = 0;
  // Appends the places of all words that made the document fit, in order.
  virtual VykMsg* places(FynPlaces& places) = 0;
  // As those of `FynOccurrences`.
  virtual std::uint64_t bits() const { return ~std::uint64_t{0}; }

  // The highest score that it can give, and how many postings it may have to look at.
  virtual std::int64_t best() const = 0;
  virtual std::int64_t cost() const = 0;
};

// An operand, and how much its score counts.
struct FynOperandNode {
  FynQueryNode::Owner node;
  std::int32_t weight = 1;
};

// A word, or several that count as one.
class FynTermNode : public FynQueryNode {
 public:
  // `total` is the number of postings in the index.
  FynTermNode(FynOccurrences::Owner occurrences, const FynFieldSet& fields, std::int32_t total);

  VykMsg* score(std::int64_t& score) override;
  VykMsg* places(FynPlaces& places) override { return occurrences_->places(fields_, places); }
  std::uint64_t bits() const override { return occurrences_->bits(); }
  std::int64_t best() const override { return weights_.best(); }
  std::int64_t cost() const override { return occurrences_->total(); }

 private:
  VykMsg* find(std::int32_t most) override;

  FynOccurrences::Owner occurrences_;
  const FynFieldSet fields_;
  const FynTermWeights weights_;
  std::int32_t counted_ = 0;  // in the document at hand; 0 when nobody has asked yet
};

// Documents in which all operands are found.
class FynAndNode : public FynQueryNode {
 public:
  explicit FynAndNode(std::vector<FynOperandNode> operands);

  VykMsg* score(std::int64_t& score) override;
  VykMsg* places(FynPlaces& places) override;
  std::int64_t best() const override;
  std::int64_t cost() const override { return operands_[0].node->cost(); }

 private:
  VykMsg* find(std::int32_t most) override;

  std::vector<FynOperandNode> operands_;  // the one with the fewest postings first
};

// Documents in which any operand is found.
class FynOrNode : public FynQueryNode {
 public:
  // With a fixed score every document gets that one.
  explicit FynOrNode(std::vector<FynOperandNode> operands, std::int32_t fixedScore = 0);

  VykMsg* score(std::int64_t& score) override;
  VykMsg* places(FynPlaces& places) override;
  std::int64_t best() const override;
  std::int64_t cost() const override;

 private:
  // Finds the weight beside a node at once.
  struct Operand : FynDocumentWalk {
    explicit Operand(FynOperandNode& operand) : part(&operand) {}
    VykMsg* find(std::int32_t most) override {
      VykMsg* message = part->node->seek(most);
      document_ = part->node->document();
      return message;
    }
    FynOperandNode* part;
  };
  VykMsg* find(std::int32_t most) override { return heap_.seek(most, document_); }

  std::vector<FynOperandNode> operands_;
  std::vector<std::unique_ptr<Operand>> walks_;
  FynDocumentHeap<Operand> heap_;
  std::int32_t fixedScore_;
};

// Documents with the one operand and without the other.
class FynNotNode : public FynQueryNode {
 public:
  FynNotNode(Owner wanted, Owner unwanted) : wanted_(std::move(wanted)), unwanted_(std::move(unwanted)) {}

  VykMsg* score(std::int64_t& score) override { return wanted_->score(score); }
  VykMsg* places(FynPlaces& places) override { return wanted_->places(places); }
  std::int64_t best() const override { return wanted_->best(); }
  std::int64_t cost() const override { return wanted_->cost(); }

 private:
  VykMsg* find(std::int32_t most) override;

  Owner wanted_, unwanted_;
};

// Documents in which the one operand stands in a paragraph without the other. From there on each of its
// places counts for the score.
class FynNotSameNode : public FynQueryNode {
 public:
  FynNotSameNode(Owner wanted, Owner unwanted, std::int32_t total);

  VykMsg* score(std::int64_t& score) override;
  VykMsg* places(FynPlaces& places) override;
  std::int64_t best() const override { return weights_.best(); }
  std::int64_t cost() const override { return wanted_->cost(); }

 private:
  VykMsg* find(std::int32_t most) override;

  Owner wanted_, unwanted_;
  const FynTermWeights weights_;
  FynPlaces found_, others_;  // in the document at hand
  std::ptrdiff_t counted_ = 0;
};

// How two neighbours must stand to each other, in one field.
struct FynGap {
  enum Kind {
    within,  // the second behind the first, by so many words
    near,    // on either side
    same,    // in paragraphs that lie no further apart
  };
  Kind kind;
  std::int32_t distance;

  friend bool operator==(const FynGap&, const FynGap&) = default;
};

// Documents in which the operands stand in a chain: each as the gap before it says.
class FynProximityNode : public FynQueryNode {
 public:
  // There is one gap less than there are operands.
  FynProximityNode(std::vector<Owner> operands, std::vector<FynGap> gaps, std::int32_t total);

  VykMsg* score(std::int64_t& score) override;
  VykMsg* places(FynPlaces& places) override;
  std::int64_t best() const override;
  std::int64_t cost() const override;

 private:
  using Marks = std::vector<char>;  // for each place whether it can be part of a chain

  VykMsg* find(std::int32_t most) override;
  // False when two that must be neighbours can't be, in the document at hand.
  bool canBeChain() const;
  // Leaves the marks of those places that a marked neighbour reaches; false when there is none.
  static bool reach(const FynPlaces& from, const Marks& reached, const FynGap& gap, bool forwards,
                    const FynPlaces& to, Marks& marks);
  static bool reachNext(const FynPlaces& from, const Marks& reached, bool forwards, const FynPlaces& to,
                        Marks& marks);
  void markChains();

  std::vector<Owner> operands_;
  std::vector<FynGap> gaps_;
  std::vector<FynTermWeights> weights_;
  std::vector<std::size_t> byCost_;
  std::vector<FynPlaces> places_;  // of the document at hand
  std::vector<Marks> marks_;
  bool isMarked_ = false;  // in both directions
};

// Every document that has been indexed.
class FynEveryDocumentNode : public FynQueryNode {
 public:
  explicit FynEveryDocumentNode(FynOccurrences::Owner documents) : documents_(std::move(documents)) {}

  VykMsg* score(std::int64_t& score) override {
    score = 1;
    return nullptr;
  }
  VykMsg* places(FynPlaces&) override { return nullptr; }
  std::int64_t best() const override { return 1; }
  std::int64_t cost() const override { return documents_->total(); }

 private:
  VykMsg* find(std::int32_t most) override {
    VykMsg* message = documents_->seek(most);
    document_ = documents_->document();
    return message;
  }

  FynOccurrences::Owner documents_;
};

// The hits of an earlier search, in the order in which it found them. They keep the scores that they have,
// which have been set against the length of the document already; they have no places.
class FynSavedHitsNode : public FynQueryNode {
 public:
  FynSavedHitsNode(FynDynArrayPointer hits, const FynDocumentLengths& lengths);

  VykMsg* score(std::int64_t& score) override;
  VykMsg* places(FynPlaces&) override { return nullptr; }
  std::int64_t best() const override { return best_; }
  std::int64_t cost() const override { return qoDynArrayCount(*hits_); }

 private:
  VykMsg* find(std::int32_t most) override;

  FynDynArrayPointer hits_;
  const FynDocumentLengths& lengths_;
  std::int32_t next_ = 0;
  std::int64_t best_ = 0, score_ = 0;
};

// Documents with a number between two bounds, from the list of the numbers of one field. They have no places.
class FynRangeNode : public FynQueryNode {
 public:
  FynRangeNode(FynOccurrences::Owner numbers, std::int32_t low, std::int32_t high, std::int32_t total);

  VykMsg* score(std::int64_t& score) override {
    score = score_;
    return nullptr;
  }
  VykMsg* places(FynPlaces&) override { return nullptr; }
  std::int64_t best() const override { return score_; }
  std::int64_t cost() const override { return numbers_->total(); }

 private:
  VykMsg* find(std::int32_t most) override;

  FynOccurrences::Owner numbers_;
  std::int32_t low_, high_, score_;
  FynPlaces found_;
};
