// FynCharClassTree: the words that a set of rules allows, as a graph of character classes.
//
// A rule is a list of class names; a '*' lets the class before it repeat, and "EndRule" may end the list. The
// classes below the root can begin a word, the ones below a node can follow it. What completes one rule may
// go on as another one: optimize() links them, and leaves every node with at most one child of each class.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "schema/fynschemaelt.h"

class FynCharClassNode {
 public:
  explicit FynCharClassNode(std::uint8_t code) : code_(code) {}

  std::uint8_t code() const { return code_; }
  bool canEnd() const { return canEnd_; }  // whether a word may end here
  // The first child of that class, or null.
  FynCharClassNode* childWithCode(std::uint8_t code) const;

 private:
  friend class FynCharClassTree;
  bool hasChild(const FynCharClassNode* node) const;
  // These tell whether they changed anything.
  bool addChild(FynCharClassNode* node);
  bool addChildrenFrom(const FynCharClassNode& other);
  bool mergeSiblings();
  bool absorbRepeats();
  bool linkContinuations(const FynCharClassNode& root);
  bool dropDuplicates();

  std::uint8_t code_;
  bool canEnd_ = false;
  int visit_ = 0;
  std::vector<FynCharClassNode*> children_;
};

class FynCharClassTree {
 public:
  const FynCharClassNode& root() const { return root_; }
  // `classes` gives the code of each name.
  VykMsg* addRule(const FynSchemaElt& rule, const FynSchemaElt& classes);
  void optimize();

 private:
  // Changes every node that can be reached, until a round over all of them changes nothing.
  template <typename Change>
  void settle(Change&& change);

  FynCharClassNode root_{1};
  std::vector<std::unique_ptr<FynCharClassNode>> nodes_;
  int visit_ = 0;
};
