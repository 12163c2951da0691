#include "language/framework/fyncharclasstree.h"

#include <gtest/gtest.h>
#include <string>
#include <vector>

namespace {

// Rules of up to `length` classes, A or B, each with and without a repeat.
std::vector<std::string> rulesUpTo(std::size_t length) {
  std::vector<std::string> rules{""};
  for (std::size_t begin = 0, round = 0; round < length; ++round) {
    const std::size_t end = rules.size();
    for (; begin < end; ++begin) {
      for (const char* item : {"A", "B", "A*", "B*"}) rules.push_back(rules[begin] + item);
    }
  }
  rules.erase(rules.begin());
  return rules;
}

bool accepts(const FynCharClassTree& tree, const std::string& rule) {
  const FynCharClassNode* node = &tree.root();
  for (const char name : rule) {
    if (name != '*' && node) node = node->childWithCode(name == 'A' ? 4 : 5);
  }
  return node && node->canEnd();
}

// Their nodes are merged where some of them follow themselves, and that must come to an end.
TEST(FynCharClassTree, TakesAnyTwoRulesTogether) {
  FynSchemaElt classes = FynSchemaElt::make(FynSchemaElt::assocListKind);
  ASSERT_EQ(classes.set("A", 4), nullptr);
  ASSERT_EQ(classes.set("B", 5), nullptr);
  const std::vector<std::string> rules = rulesUpTo(2);
  for (const std::string& first : rules) {
    for (const std::string& second : rules) {
      SCOPED_TRACE(first + " " + second);
      FynCharClassTree tree;
      for (const std::string& rule : {first, second}) {
        FynSchemaElt names = FynSchemaElt::make(FynSchemaElt::listKind);
        for (const char name : rule) ASSERT_EQ(names.append(VykString(name, 1)), nullptr);
        ASSERT_EQ(tree.addRule(names, classes), nullptr);
      }
      tree.optimize();
      EXPECT_TRUE(accepts(tree, first));
      EXPECT_TRUE(accepts(tree, second));
    }
  }
}

}  // namespace
