/*
 * Checks the query nodes against a plain model. Random queries are built twice over one small
 * collection: as a tree of nodes, and as a map from document to fitting places that is worked out
 * by brute force from the maps of the operands. The main test walks both from the highest id down
 * and compares them. Two fixed tests add how many places count for a score, and a phrase in fields
 * of ten thousand words.
 */
#include "query/evaluation/fynquerynode.h"

#include <gtest/gtest.h>
#include <random>
#include <set>

#include "query/evaluation/testing/collection.h"

namespace {

const FynFieldSet everyField = FynFieldSet().set();

// What a node finds, by definition: for each document the places of the words that made it fit.
using Model = std::map<std::int32_t, std::set<FynPlace>>;
struct Query {
  FynQueryNode::Owner node;
  Model model;
  std::string text;
};

class QueryNodes : public testing::Test {
 protected:
  // The ids run from 3 to 120 in steps of 3, so that a seek often lands between two documents.
  // Five letters make words repeat and meet often, and some paragraphs stay empty.
  QueryNodes() {
    for (std::int32_t id = 1; id <= 40; ++id) {
      TestDocument document(1 + random(2));
      for (auto& field : document) {
        field.resize(1 + random(3));
        for (auto& paragraph : field) {
          for (std::size_t words = random(8); words > 0; --words) {
            paragraph.push_back(std::string(1, static_cast<char>('a' + random(5))));
          }
        }
      }
      collection_.add(id * 3, document);
    }
  }

  // `below` must not be 0. The remainder of a seeded engine is the same with every standard
  // library, which its distributions don't promise, so a failing query comes back on the next run.
  std::size_t random(std::size_t below) { return random_() % below; }

  // Draws from six letters while the documents hold five: an f has no postings and keeps an empty
  // model. About one word in three leaves out field 1.
  Query word() {
    const std::string text(1, static_cast<char>('a' + random(6)));
    FynFieldSet fields = everyField;
    if (random(3) == 0) fields.reset(1);
    Query query{std::make_unique<FynTermNode>(collection_.find(text), fields, 1000), {}, text};
    const auto found = collection_.index().find(text);
    if (found == collection_.index().end()) return query;
    for (const auto& [id, places] : found->second) {
      for (const FynPlace& place : places) {
        if (fields[static_cast<std::size_t>(place.field)]) query.model[id].insert(place);
      }
    }
    if (!fields[1]) query.text += "@2";
    return query;
  }

  // Whether b may follow a in a chain. The kind `same` measures in segments, the others in
  // positions, and only `within` also wants b behind a. One position can't serve two neighbouring
  // operands.
  static bool fits(const FynPlace& a, const FynPlace& b, const FynGap& gap) {
    if (a.field != b.field || a.position == b.position) return false;
    if (gap.kind == FynGap::same) return std::abs(a.segment - b.segment) <= gap.distance;
    if (gap.kind == FynGap::within && b.position < a.position) return false;
    return std::abs(a.position - b.position) <= gap.distance;
  }

  // Adds the places of every chain that goes on from these.
  static bool chain(const std::vector<const std::set<FynPlace>*>& operands, const std::vector<FynGap>& gaps,
                    std::vector<FynPlace>& chosen, std::set<FynPlace>& found) {
    if (chosen.size() == operands.size()) {
      found.insert(chosen.begin(), chosen.end());
      return true;
    }
    bool any = false;
    for (const FynPlace& place : *operands[chosen.size()]) {
      if (!chosen.empty() && !fits(chosen.back(), place, gaps[chosen.size() - 1])) continue;
      chosen.push_back(place);
      // Combined without a short cut, so that the search goes on after the first complete chain
      // and collects the places of the others too.
      any |= chain(operands, gaps, chosen, found);
      chosen.pop_back();
    }
    return any;
  }

  // Operands get a depth drawn below `depth`, so the recursion ends at single words. The two kinds
  // of not take exactly two operands, the others two to four.
  Query make(int depth) {
    if (depth == 0) return word();
    const std::size_t kind = random(5), size = kind >= 3 ? 2 : 2 + random(3);
    std::vector<Query> parts;
    for (std::size_t i = 0; i < size; ++i)
      parts.push_back(make(static_cast<int>(random(static_cast<std::size_t>(depth)))));
    Query query;
    const char* names[] = {" and ", " or ", " near ", " not ", " notsame "};
    std::vector<FynOperandNode> operands;
    std::vector<FynQueryNode::Owner> nodes;
    for (Query& part : parts) {
      query.text += (query.text.empty() ? "(" : names[kind]) + part.text;
      if (kind < 2) {
        operands.push_back({std::move(part.node)});
      } else {
        nodes.push_back(std::move(part.node));
      }
    }
    query.text += ")";
    std::vector<FynGap> gaps;
    for (std::size_t i = 1; i < size; ++i) {
      gaps.push_back({static_cast<FynGap::Kind>(random(3)), static_cast<std::int32_t>(random(3))});
      if (kind == 2)
        query.text += std::to_string(gaps.back().kind) + "/" + std::to_string(gaps.back().distance);
    }
    if (kind == 0) query.node = std::make_unique<FynAndNode>(std::move(operands));
    if (kind == 1) query.node = std::make_unique<FynOrNode>(std::move(operands));
    if (kind == 2) query.node = std::make_unique<FynProximityNode>(std::move(nodes), gaps, 1000);
    if (kind == 3) query.node = std::make_unique<FynNotNode>(std::move(nodes[0]), std::move(nodes[1]));
    if (kind == 4)
      query.node = std::make_unique<FynNotSameNode>(std::move(nodes[0]), std::move(nodes[1]), 1000);

    for (const auto& [id, ignored] : collection_.documents()) {
      std::vector<const std::set<FynPlace>*> places;
      for (const Query& part : parts) {
        const auto found = part.model.find(id);
        if (found != part.model.end()) places.push_back(&found->second);
      }
      const bool all = places.size() == size;
      std::set<FynPlace> found;
      if (kind == 1 || (kind == 0 && all)) {
        for (const auto* some : places) found.insert(some->begin(), some->end());
      }
      if (kind == 2 && all) {
        std::vector<FynPlace> chosen;
        chain(places, gaps, chosen, found);
      }
      // For whale in paragraphs 0 and 1 with oil in paragraph 0, `not` drops the document, while
      // `notsame` keeps the whale of paragraph 1.
      if (kind >= 3 && parts[0].model.contains(id)) {
        const bool excluded = parts[1].model.contains(id);
        for (const FynPlace& place : parts[0].model[id]) {
          const bool same = excluded && std::ranges::any_of(parts[1].model[id], [&](const FynPlace& other) {
                              return other.field == place.field && other.segment == place.segment;
                            });
          if (kind == 3 ? !excluded : !same) found.insert(place);
        }
      }
      // A document without a place is no hit and must stay out of the model, as the operators
      // above test for the mere id.
      if (!found.empty()) query.model[id] = found;
    }
    return query;
  }

  TestCollection collection_;
  std::mt19937 random_{7};
};

TEST_F(QueryNodes, FindWhatFitsByDefinition) {
  for (int i = 0; i < 3000; ++i) {
    Query query = make(3);
    // Every document, or with gaps between them.
    const std::size_t longestStep = i % 2 == 0 ? 1 : 20;
    // Starts above the highest id. After a hit on 60 the next seek asks for 59, or in every other
    // query for something from 40 to 59, so that nodes must also skip documents they never stood
    // on.
    for (std::int32_t most = 130; most > 0;) {
      ASSERT_EQ(query.node->seek(most), nullptr);
      const auto expected = std::find_if(query.model.rbegin(), query.model.rend(),
                                         [most](const auto& document) { return document.first <= most; });
      const std::int32_t id = query.node->document();
      ASSERT_EQ(id, expected == query.model.rend() ? 0 : expected->first) << query.text;
      if (id == 0) break;

      std::int64_t score = 0;
      ASSERT_EQ(query.node->score(score), nullptr);
      EXPECT_GT(score, 0);
      EXPECT_LE(score, query.node->best()) << query.text;
      // The set is sorted and free of duplicates, so the node has to give its places in that order
      // and each of them once.
      FynPlaces places;
      ASSERT_EQ(query.node->places(places), nullptr);
      ASSERT_TRUE(std::ranges::equal(places, expected->second)) << query.text;
      most = id - 1 - static_cast<std::int32_t>(random(longestStep));
    }
  }
}

TEST(NotSame, CountsEachPlaceFromTheFirstThatFits) {
  TestCollection collection;
  collection.add(3, {{{"whale", "oil"}, {"whale"}, {"oil", "whale"}, {"whale"}}});
  collection.add(2, {{{"whale", "whale"}}});
  collection.add(1, {{{"whale", "oil"}}});
  const auto word = [&](const char* text) {
    return std::make_unique<FynTermNode>(collection.find(text), everyField, 1000);
  };
  FynNotSameNode node(word("whale"), word("oil"), 1000);
  // The 7 are all whales of the collection, 4 + 2 + 1. In document 3 the first stands beside oil;
  // from the second on three are counted, though the third of the four shares its paragraph with
  // oil again.
  const FynTermWeights weights(7, 1000);
  for (const auto& [document, count] : {std::pair(3, 3), std::pair(2, 2)}) {
    ASSERT_EQ(node.seek(document), nullptr);
    EXPECT_EQ(node.document(), document);
    std::int64_t score = 0;
    ASSERT_EQ(node.score(score), nullptr);
    EXPECT_EQ(score, weights.of(count)) << document;
  }
  ASSERT_EQ(node.seek(1), nullptr);
  EXPECT_EQ(node.document(), 0);
}

TEST(Phrases, AreFoundAnywhereInLongTexts) {
  TestDocument document(2, {std::vector<std::string>(10'000, "a")});
  for (auto& field : document) {
    for (std::size_t i = 1; i < 10'000; i += 2) field[0][i] = "b";
  }
  TestCollection collection;
  collection.add(1, document);
  std::vector<FynQueryNode::Owner> words;
  for (const char* word : {"b", "a"}) {
    words.push_back(std::make_unique<FynTermNode>(collection.find(word), everyField, 1000));
  }
  // The pairs go from b at 1 with a at 2 up to b at 9997 with a at 9998. In each field the a at 0
  // has no b before it, and the b at 9999 no a behind it.
  FynProximityNode phrase(std::move(words), {{FynGap::within, 1}}, 1000);
  ASSERT_EQ(phrase.seek(1), nullptr);
  ASSERT_EQ(phrase.document(), 1);
  FynPlaces places;
  ASSERT_EQ(phrase.places(places), nullptr);
  EXPECT_EQ(places.size(), 2 * 9'998) << "all but the first word of each field, and the last";
}

}  // namespace
