/*
 * Checks the trees that the builder makes, written out as short text. A test gives pairs of a
 * query and its expected text; build sends the query through the token stream and the builder, and
 * show writes the tree. Searching with real documents is not part of it. Settings made with `set`
 * change the schema for the queries that follow in the same test, so the order of the steps
 * matters there.
 */
#include "query/language/fynquerybuilder.h"

#include <gtest/gtest.h>
#include <string>

#include "query/language/testing/querytest.h"

namespace {

// Words stand in their canonical form, those found by stem or pattern in braces, ignored ones as
// "-" and all documents as "*". Weights and fields are written behind words, braces and ranges;
// the other kinds return before that. So "A1x3" has weight 3, and "A1:1:2" is limited to fields 1
// and 2.
std::string show(const FynQueryExpression& query) {
  const auto parts = [&](const char* name) {
    std::string text = std::string(name) + "(";
    for (std::size_t i = 0; i < query.parts.size(); ++i) {
      if (i > 0 && query.gaps.empty()) text += " ";
      if (i > 0 && !query.gaps.empty()) {
        // There is one gap fewer than there are parts: gap i - 1 lies before part i.
        const FynGap& gap = query.gaps[i - 1];
        // The kind is an index into the letters: 0 gives w, 1 gives n and 2 gives s. "a1 near/3
        // b1" shows "n3" between its words.
        text += std::string(" ") + "wns"[gap.kind] + std::to_string(gap.distance) + " ";
      }
      text += show(query.parts[i]);
    }
    return text + ")";
  };
  std::string text;
  switch (query.kind) {
    case FynQueryExpression::nothing:
      return "nothing";
    case FynQueryExpression::ignored:
      return "-";
    case FynQueryExpression::everything:
      return "*";
    case FynQueryExpression::word:
      text = query.text;
      break;
    case FynQueryExpression::words:
      text = "{" + query.text + "}";
      break;
    case FynQueryExpression::range:
      text = std::to_string(query.low) + ".." + std::to_string(query.high);
      // The sample has nine digits and lies below 2147483647. The ranges here expect "+", so the
      // matcher for unlisted numbers must not take it.
      if (query.unlisted) text += query.unlisted->matches("999999999") ? "?" : "+";
      break;
    case FynQueryExpression::savedHits:
      return "hits";
    case FynQueryExpression::feedback:
      return parts("more");
    case FynQueryExpression::likeDocument:
      return "like" + std::to_string(query.low);
    case FynQueryExpression::all:
      return parts("all");
    case FynQueryExpression::any:
      return parts("any");
    case FynQueryExpression::chain:
      return parts("chain");
    case FynQueryExpression::without:
      return parts("without");
    case FynQueryExpression::notSame:
      return parts("notsame");
  }
  if (query.weight != 1) text += "x" + std::to_string(query.weight);
  // Only fields 1 to 9 are shown.
  for (std::size_t i = 1; query.fields && i < 10; ++i) {
    if (query.fields->test(i)) text += ":" + std::to_string(i);
  }
  return text;
}

class QueryBuilder : public QueryTest {
 protected:
  // Trouble on the way is reported by the two checks, and the text is returned all the same.
  std::string build(const std::string& text) {
    FynQueryTokenStream stream(*parser_, references_, FynQueryParser::searching);
    EXPECT_EQ(stream.read(text), nullptr);
    FynQueryExpression query;
    EXPECT_EQ(FynQueryBuilder(*english_, *schema_).build(stream.tokens(), query), nullptr);
    return show(query);
  }
  // The assertion ends only this helper when it fails, not the test that called it.
  void set(const char* key, std::int32_t value) { ASSERT_EQ(schema_->setValue(key, value), nullptr); }

  struct Case {
    std::string text, query;
  };
  void expect(std::initializer_list<Case> cases) {
    for (const auto& [text, query] : cases) EXPECT_EQ(build(text), query) << text;
  }
};

// The database joins words with and, which is stronger than or: "a1 or b1 c1 or d1" keeps b1 and
// c1 together. Operators of equal strength extend one chain, and each gap keeps its own kind and
// distance.
TEST_F(QueryBuilder, BindsOperatorsByTheirStrength) {
  expect({{"a1 b1", "all(A1 B1)"},
          {"a1 b1 or c1", "any(all(A1 B1) C1)"},
          {"a1 or b1 c1 or d1", "any(A1 all(B1 C1) D1)"},
          {"a1 and b1 not c1 not d1", "all(A1 without(B1 C1 D1))"},
          {"not a1", "without(- A1)"},
          {"a1 and not b1", "all(A1 without(- B1))"},
          {"a1 near/3 b1 adj c1 w/2 d1", "chain(A1 n3 B1 w1 C1 w2 D1)"},
          {"a1 same b1 same/2 c1", "chain(A1 s0 B1 s2 C1)"},
          {"(a1 or b1) (c1 not d1)", "all(any(A1 B1) without(C1 D1))"},
          {"{a1 b1} \"c1 d1\"", "all(any(A1 B1) chain(C1 w1 D1))"},
          {"a1 notsame b1", "notsame(A1 B1)"},
          {"a1 a1 b1 a1", "all(A1x3 B1)"}});
}

TEST_F(QueryBuilder, JoinsWordsAsTheDatabaseAsks) {
  const char* expected[] = {"all(A1 B1)", "any(A1 B1)", "chain(A1 w1 B1)", "chain(A1 n1 B1)",
                            "chain(A1 s0 B1)"};
  // The value of DefSearchOp is the index into `expected`, which must keep the order of the list
  // in standardOperator.
  for (std::int32_t i = 0; i < 5; ++i) {
    set("DefSearchOp", i);
    EXPECT_EQ(build("a1 b1"), expected[i]);
  }
  // The loop leaves the setting at 4, yet the words in brackets are joined by or. For the bottom
  // group, 4 means fynSame.
  EXPECT_EQ(build("(a1 b1)"), "any(A1 B1)") << "a group has no neighbours without an operator";
}

// The sign @ limits the one operand before it, and :: limits everything joined so far that has no
// fields yet. A date with hyphens is one operand, so each of its three numbers gets the field.
TEST_F(QueryBuilder, LimitsWordsToFields) {
  expect({{"a1 b1 @title", "all(A1 B1:1)"},
          {"a1 b1 :: title,author", "all(A1:1:2 B1:1:2)"},
          {"a1 @title b1 :: author", "all(A1:1 B1:2)"},
          {"(a1 or b1) @title", "any(A1:1 B1:1)"},
          {"a1 not 1851-03-02 @date", "without(A1 chain(0000001851:3 w1 0000000003:3 w1 0000000002:3))"}});
}

// Bounds include both ends: "date > 5" begins at 6, and "5 > date" ends at 4. A comparison takes
// one operand, so in "title = the white whale" it passes over the stop word, limits white and
// leaves whale free. Without a field, as in "2 < 3", the sign has no effect and the numbers are
// ordinary words.
TEST_F(QueryBuilder, ComparesFields) {
  expect({{"date > 5", "6..2147483647+:3"},
          {"date >= 5", "5..2147483647+:3"},
          {"5 > date", "0..4:3"},
          {"1990 <= date < 1995", "1990..1994:3"},
          {"date = 7", "0000000007:3"},
          {"date != 7", "without(* 0000000007:3)"},
          {"title = the-whale", "chain(- w1 WHALE:1)"},
          {"title = the white whale", "all(WHITE:1 WHALE)"},
          {"date = 1851-03 whale", "all(chain(0000001851:3 w1 0000000003:3) WHALE)"},
          {"1851-03 = date", "chain(0000001851:3 w1 0000000003:3)"},
          {"title != moby-dick", "without(* chain(MOBY:1 w1 DICK:1))"},
          {"moby-dick != title", "without(* chain(MOBY:1 w1 DICK:1))"},
          {"title = bob@site.com", "chain(BOB:1 w1 SITE:1 w1 COM:1)"},
          {"title = \"white whale\"", "chain(WHITE:1 w1 WHALE:1)"},
          {"\"white whale\" != title", "without(* chain(WHITE:1 w1 WHALE:1))"},
          {"whale not title = (a1 or b1)", "without(WHALE any(A1:1 B1:1))"},
          {"title != the", "without(* -)"},
          {"title != the whale", "without(* WHALE:1)"},
          {"title != wh*", "without(* {}:1)"},
          {"title > m", "0..-1:1"},
          {"2 < 3", "all(0000000002 0000000003)"},
          {"E = mc2", "all(E MC2)"},
          {"3.2 -> 4.5", "all(chain(0000000003 w1 0000000002) chain(0000000004 w1 0000000005))"},
          {"date < whale date >", "all(0..-1:3 -)"}});
}

TEST_F(QueryBuilder, StemsWhereTheQueryOrTheDatabaseAsks) {
  // Without stemming by the database, "running" and "running%" are the same word and merge into
  // weight 2, while "running+" stays apart.
  expect({{"running running+ running%", "all(RUNNINGx2 {RUNNING})"}});
  set("QueryStemming", 1);
  // Now the plain word is stemmed and % switches that off. Words in quotation marks stay as they
  // are written.
  expect({{"running running% \"running dogs\"", "all({RUNNING} RUNNING chain(RUNNING w1 DOGS))"},
          {"title = running", "RUNNING:1"},
          {"title = running+", "{RUNNING}:1"}});
  set("IndexStemming", 1);
  // Once the index holds stems, % makes no difference: both forms become RUN and are merged.
  // Numbers are not stemmed.
  expect({{"running running% 12", "all(RUNx2 0000000012)"}});
}

// No query is refused.
TEST_F(QueryBuilder, MakesSomethingOfEverything) {
  // Operators that lack an operand disappear or are passed over, and open groups end with the
  // query. An empty query is `nothing`, whereas a stop word alone is "-".
  expect({{"", "nothing"},
          {")", "nothing"},
          {"and", "-"},
          {"cat or", "CAT"},
          {"or cat and", "CAT"},
          {"cat and or dog", "all(CAT DOG)"},
          {"title = cat or title = \"\" or () or dog", "any(CAT:1 DOG)"},
          {"cat not \"\" not dog title = \"\" whale", "all(without(CAT DOG) WHALE)"},
          {"cat or title = the or dog", "any(CAT - DOG)"},
          {"(cat or) dog", "any(CAT DOG)"},
          {"(cat (dog", "all(CAT DOG)"},
          {"cat )) dog", "all(CAT DOG)"},
          {"the (of) and", "all(- -)"},
          {"@title cat", "CAT"},
          {"@title", "TITLE"},
          {"\"white whale", "chain(WHITE w1 WHALE)"}});
}

TEST_F(QueryBuilder, BuildsLongQueries) {
  // Each piece is repeated up to 100,000 characters, and only trouble or a crash would fail the
  // test. The pieces that open brackets go far beyond the 200 groups that the builder nests, which
  // keeps the recursion in mergeEqualWords and show shallow.
  for (const char* piece : {"( cat ", "cat not ", "(", "cat or (dog ", "not ", "cat near ", "\"a1\" "}) {
    std::string text;
    while (text.size() < 100'000) text += piece;
    build(text);
  }
}

}  // namespace
