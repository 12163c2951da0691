/*
 * Sends queries through FynQueryTokenStream and compares the tokens, written out as one line of
 * text, with the text expected. read() makes a new stream for each query, so cases share only what
 * the fixture holds: the schema, the earlier searches and the thesaurus, which a test fills before
 * it reads. show() decides how much a test can see of a token, and expect() names the query whose
 * text differs. Two tests check only that the text stays short, and one that the time does.
 */
#include "query/language/fynquerytokenstream.h"

#include <chrono>
#include <gtest/gtest.h>
#include <map>
#include <string>

#include "query/language/testing/querytest.h"

namespace {

// A query as it was read: words as they are, "and", "adj/1" and so on for operators, groups as "or(" and ")".
std::string show(const FynQueryToken& token) {
  // A code that isn't listed shows the token's own text, as words, numbers and patterns do. Both
  // fynInFields and fynAllInFields give "in", so no case here can tell them apart.
  static const std::map<std::int32_t, std::string> names = {
      {fynAnd, "and"},        {fynOr, "or"},           {fynAdjacent, "adj"},      {fynNear, "near"},
      {fynSame, "same"},      {fynNot, "not"},         {fynNotSame, "notsame"},   {fynEveryDocument, "every"},
      {fynEnd, ")"},          {fynFeedback, "!"},      {fynLikeDocument, "like"}, {fynInFields, "in"},
      {fynLessEqual, "<="},   {fynGreaterEqual, ">="}, {fynNotEqual, "!="},       {fynLess, "<"},
      {fynGreater, ">"},      {fynEqual, "="},         {fynAllInFields, "in"},    {fynSavedHits, "hits"},
      {fynFieldName, "field"}};
  std::string text;
  if (token.isGroup()) {
    const char* operators[] = {"", "or", "stemor", "and", "adj"};
    // The low three bits of the code choose the operator and the flags add the sign: an "and"
    // group with fynGroupUnstemmed becomes "and%(".
    text = operators[token.code & 7];
    if (token.code & fynGroupStemmed) text += "+";
    if (token.code & fynGroupUnstemmed) text += "%";
    return text + "(";
  }
  const auto name = names.find(token.code);
  text = name == names.end() ? token.text : name->second;
  if (token.code == fynStopWord) text = "[" + text + "]";
  if (token.code == fynAdjacent || token.code == fynNear || token.code == fynSame ||
      token.code == fynLikeDocument) {
    text += "/" + std::to_string(token.number);
  }
  // Only words show their modifier. The stream sets fynStemOff on whatever is compared with a
  // field, numbers and "adj" included, so "title != wont_fix" gives "WONT% adj/1 FIX%" but "date
  // != 5" a plain "5".
  if (token.code == fynWord && token.modifier) text += token.modifier == fynStem ? "+" : "%";
  // Each segment reads <prefix,minimum-maximum,text behind>. For "wh*" the word gives the prefix
  // 2, the star adds 0 to the minimum and 999 to the maximum, and nothing follows: "WH<2,0-999,>".
  // A fuzzy word has its threshold in the place of the maximum, as in "WHALE<5,0-60,>".
  for (const auto& [prefix, minimum, maximum, behind] : token.segments) {
    text += "<" + std::to_string(prefix) + "," + std::to_string(minimum) + "-" + std::to_string(maximum) +
            "," + behind + ">";
  }
  for (std::size_t i = 0; i < token.fields.size(); ++i) {
    // The index is the number of the field: 1 for title, 2 for author, 3 for date, 4 for people.
    // With no field set, the operator stands bare.
    if (token.fields[i]) text += ":" + std::to_string(i);
  }
  return text;
}

class QueryTokens : public QueryTest {
 protected:
  std::string read(const std::string& query, FynQueryParser::Mode mode = FynQueryParser::searching) {
    FynQueryTokenStream stream(*parser_, references_, mode);
    EXPECT_EQ(stream.read(query), nullptr);
    std::string text;
    for (const FynQueryToken& token : stream.tokens()) text += (text.empty() ? "" : " ") + show(token);
    return text;
  }

  struct Case {
    std::string query, tokens;
  };
  void expect(std::initializer_list<Case> cases) {
    for (const auto& [query, tokens] : cases) EXPECT_EQ(read(query), tokens) << query;
  }
};

TEST_F(QueryTokens, Operators) {
  expect({{"white whale", "WHITE WHALE"},
          {"whale AND ship or sea", "WHALE and SHIP or SEA"},
          {"whale not ship notsame sea", "WHALE not SHIP notsame SEA"},
          {"whale w/5 ship near/3 sea near land", "WHALE adj/5 SHIP near/3 SEA near/1 LAND"},
          {"whale same ship same/2 sea adj land", "WHALE same/0 SHIP same/2 SEA adj/1 LAND"},
          {"(whale ship) or {sea land}", "and%( WHALE SHIP ) or or( SEA LAND )"},
          {"e-mail U.S. rock'n'roll", "E adj/1 MAIL U adj/1 [S] ROCK adj/1 N adj/1 ROLL"},
          {"\"white whale and ship\"", "adj%( WHITE WHALE [AND] SHIP )"},
          {"D_12 whale!", "like/12 WHALE !"},
          {"12 0012", "12 0012"}});
}

// In "@author = whale" the stream drops the "@" because a comparison stands two tokens on. The
// field name is then in the result when "=" arrives, which takes over its fields and removes it:
// "=:2 WHALE%". A ">" isn't an equality, so there the field stays a token of its own.
TEST_F(QueryTokens, FieldsAndComparisons) {
  expect({{"whale @title", "WHALE in:1"},
          {"whale ship :: author,people", "WHALE SHIP in:2:4"},
          {"whale @au", "WHALE in:2"},
          {"whale @who", "WHALE in:2:4"},
          {"whale @all", "WHALE in:1:2:3:4"},
          {"whale @a", "WHALE in:2"},
          {"@author whale", "in:2 WHALE"},
          {"@author = whale @date > 5", "=:2 WHALE% field:3 > 5"},
          {"title author", "TITLE AUTHOR"},
          {"bob@site.com", "BOB adj/1 SITE adj/1 COM"},
          {"1990 <= date <= 1995", "1990 <= field:3 <= 1995"},
          {"date != 5", "!=:3 5"},
          {"title != wont_fix", "!=:1 WONT% adj/1 FIX%"},
          {"2 < 3", "2 < 3"},
          {"1990<date ship > title", "1990 < field:3 SHIP > field:1"},
          {"see <a href=x>the ship</a> <p>title</p>",
           "SEE < [A] HREF adj/1 X adj/1 [THE] SHIP adj/1 [A] P adj/1 TITLE adj/1 P"},
          {"Text: <b>, the title\n=====", "TEXT B [THE] TITLE"}});
  // Takes the right to search field 2 away. A list of fields then loses it, and "@author" keeps
  // its operator with no field left. This comes last because the schema stays changed until the
  // test ends.
  FynSchemaElt rights;
  rights.set(schema_->fields().at(2), FynSchema_Db::searchRight);
  schema_->withdraw(rights);
  expect({{"whale @all", "WHALE in:1:3:4"}, {"whale @author", "WHALE in"}, {"whale @who", "WHALE in:4"}});
}

// "w^^*e" needs two characters for its "^^", and the star lifts the maximum to its cap of 999. As
// W and E are both words of the index, the pattern is joined by "or" with the two side by side.
// "*must*" stays a pattern because the query has no other word; among other words the stars are
// dropped.
TEST_F(QueryTokens, WordsThatStandForMany) {
  expect({{"wh*", "WH<2,0-999,>"},
          {"*ale", "ALE<0,0-999,ALE>"},
          {"w^a?e", "WAE<1,1-1,A><0,0-1,E>"},
          {"w^^*e", "or( WE<1,2-999,E> adj( W E ) )"},
          {"over*board not*ed", "OVERBOARD<4,0-999,BOARD> NOTED<3,0-999,ED>"},
          {"a*c", "AC<1,0-999,C>"},
          {"*must*", "MUST<0,0-999,MUST><0,0-999,>"},
          {"whale *on *or se*a", "WHALE ON<0,0-999,ON> OR<0,0-999,OR> SEA<2,0-999,A>"},
          {"* ** ^*", "every every <0,1-999,>"},
          {"whale * ship", "WHALE every SHIP"},
          {"~whale whale~ wh~ale", "WHALE<0,0-60,> WHALE<5,0-60,> WHALE<2,0-60,>"},
          {"running+ running% the%", "RUNNING+ RUNNING% [THE]"},
          {"people != p?* title=*le", "!=:4 P<1,0-999,> =:1 LE<0,0-999,LE>"},
          {"wh* + ~sea%", "WH<2,0-999,> SEA<0,0-60,>"},
          {"and% (whale)%", "[AND] and%( WHALE )"}});
  // Only a search turns a lone star into "every"; here it stays a pattern with no text.
  EXPECT_EQ(read("*", FynQueryParser::highlighting), "<0,0-999,>");
  EXPECT_EQ(read("the whale", FynQueryParser::highlightingAllWords), "THE WHALE");
}

// An operator that stands where it can mean nothing makes text of all that touches it.
TEST_F(QueryTokens, TellTextFromExpressions) {
  expect({{"date>5 <title> 5<date<7", "field:3 > 5 TITLE 5 < field:3 < 7"},
          {"whale,date<9,date>5", "WHALE field:3 < 9 field:3 > 5"},
          {"whale,date > 5", "WHALE field:3 > 5"},
          {"date=#5 title!=#sea author=>bob", "=:3 5 !=:1 SEA% =:2 BOB%"},
          {"a[5] = sea_date = 7", "[A] 5 SEA adj/1 DATE 7"},
          {"word[da] = 5", "WORD DA 5"},
          {"word[5].title = sea; $date = 'sea'", "WORD 5 TITLE SEA DATE SEA"},
          {"<b>Title</b>, x=5", "B adj/1 TITLE adj/1 B X adj/1 5"},
          {"book->title title -> book", "BOOK adj/1 TITLE TITLE BOOK"},
          {"bob@title bob@title.com", "BOB in:1 BOB adj/1 TITLE adj/1 COM"},
          {"sea,title=bob@site.com", "SEA =:1 BOB% adj/1 SITE% adj/1 COM%"},
          {"title ='bob' title => bob date >$5", "=:1 BOB% TITLE BOB field:3 > 5"},
          {"boat<title<ship", "BOAT < field:1 < SHIP"},
          {"std::title std::vector", "STD in:1 STD adj/1 VECTOR"},
          {"Q_9 MAX_Q_9 D_12! near/3", "MAX adj/1 Q adj/1 9 like/12 ! near/3"},
          {"whale not,ship PAGE_NOT_FOUND", "WHALE [NOT] adj/1 SHIP PAGE adj/1 [NOT] adj/1 FOUND"},
          {"ship+ ship+sea #ship", "SHIP+ SHIP adj/1 SEA SHIP"},
          {"~sea ~50 se~a 5~6", "SEA<0,0-60,> 50 SEA<2,0-60,> 5 adj/1 6"},
          {"(ship)(sea) title=(5)", "and%( SHIP ) and%( SEA ) =:1 and%( 5 )"}});
}

// What people type and paste keeps its words.
TEST_F(QueryTokens, KeepPlainSentences) {
  // The mark in "love?" may be punctuation, so the result is a group: the pattern with exactly one
  // more character, or the plain word. With a stop word, as in "what?", only the word is left. An
  // operator becomes a word when nothing but stop words stands before it: "the near" gives NEAR,
  // while "near the house" keeps near/1.
  expect({{"what is love?", "[WHAT] [IS] or( LOVE<4,1-1,> adj( LOVE ) )"},
          {"What is love ?", "[WHAT] [IS] LOVE"},
          {"love it? ~50 years?!", "LOVE [IT] 50 or( YEARS<5,1-1,> adj( YEARS ) ) !"},
          {"life in a village (1850)", "LIFE [IN] [A] VILLAGE and%( 1850 )"},
          {"Mr. Smith's date: 5/6 -- 100%!", "MR SMITH adj/1 [S] DATE 5 adj/1 6 100 !"},
          {"C++ & C#, 50% off", "C+ C 50 OFF"},
          {"?????? ^^^^ whale", "WHALE"},
          {"You *must* boil 10~20 eggs", "[YOU] [MUST] BOIL 10 adj/1 20 EGGS"},
          {"*the first time* ever", "[THE] FIRST TIME<4,0-999,> [EVER]"},
          {"y = a*c + b", "Y AC<1,0-999,C> B"},
          {"page?s=5", "PAGE adj/1 [S] adj/1 5"},
          {"near the house; within reach", "near/1 [THE] HOUSE [WITHIN] REACH"},
          {") ] near/ w/", ") NEAR W"},
          {" near ", "NEAR"},
          {"the near", "[THE] NEAR"}});
}

// Q_3 names itself and Q_4, which names Q_3 again. A search that is still being read adds nothing
// when it is named, so only the two empty groups are left. Q_9 doesn't exist and vanishes without
// an error.
TEST_F(QueryTokens, EarlierSearches) {
  references_.searches = {{"whale ship", {}},
                          {"Q_1 or sea", {}},
                          {"Q_3 Q_4", {}},
                          {"Q_3", {}},
                          {"lost", qoDynArrayCreate(7, 1, 10)},
                          {"near", {}}};
  expect({{"Q_2 land", "and%( and%( WHALE SHIP ) or SEA ) LAND"},
          {"Q_3", "and%( and%( ) )"},
          {"Q_5", "hits"},
          {"Q_6", "and%( NEAR )"},
          {"Q_9 Q whale", "Q WHALE"}});
  // Saved hits stand in for the query only when searching; highlighting needs the words, so the
  // query is read again.
  EXPECT_EQ(read("Q_5", FynQueryParser::highlighting), "and%( LOST )");
}

TEST_F(QueryTokens, EarlierSearchesDoNotGrowForEver) {
  references_.searches = {{"whale", {}}};
  // Each search names the one before it twice, so Q_60 would stand for 2^59 whales. The stream
  // adds up the length of the queries it brings in, and past 1,048,576 characters further
  // references add nothing.
  for (int i = 1; i < 60; ++i) {
    const std::string twice = "Q_" + std::to_string(i) + " ";
    references_.searches.push_back({twice + twice, {}});
  }
  EXPECT_LT(read("Q_60").size(), 10'000'000U);
}

// Without "#" a word stays as it is here. BOAT has an entry of its own, yet it isn't replaced
// inside the synonyms of SHIP, because no "#" follows it there.
TEST_F(QueryTokens, Synonyms) {
  references_.thesaurus = {{"SHIP", "ship or boat"}, {"LOOP", "loop# loop#"}, {"BOAT", "boat or barge"}};
  expect({{"ship", "SHIP"},
          {"ship# sea#", "and%( SHIP or BOAT ) SEA"},
          {"# ship", "SHIP"},
          {"author = ship#?", "=:2 and%( SHIP or BOAT )"},
          {"sea title!=ship#", "SEA !=:1 and%( SHIP or BOAT )"}});
  // LOOP asks for itself twice, 11 characters each time. Nested replacements share one running
  // length, so 90 of them fit within the limit of 1000 and the 91st is left out. The 90 groups
  // take about 720 characters here.
  EXPECT_LT(read("loop# whale").size(), 2000U);
}

// Whatever comes, the time grows with its length.
TEST_F(QueryTokens, ReadLongQueries) {
  // The pieces repeat words, separators, open groups and quotes, marks, comparisons and
  // references. read() also expects no error, so such a query must be accepted and not only end in
  // time.
  for (const char* piece : {"whale ", "a,", "a/", "( ", "\"", "* ", "date < ", "w", "~", "Q_1 ", "@a "}) {
    std::string query;
    while (query.size() < 100'000) query += piece;
    const auto start = std::chrono::steady_clock::now();
    read(query);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5)) << piece;
  }
}

}  // namespace
