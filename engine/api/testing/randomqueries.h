// Random queries for tests, each made together with its meaning: nobody has to read a query to know what it
// must find.
#pragma once

#include <cctype>
#include <functional>
#include <regex>
#include <string>
#include <utility>
#include <vector>

#include "engine/api/testing/querymodel.h"
#include "platform/testing/randomdata.h"

// Grows a random query top-down as text and, in step with it, a function that works out from a
// model database what the text must find. RandomQueries::next() goes through whole(), part(),
// closed() and leaf() with a falling depth; a Context carries fields and surroundings down, and
// TestQuery values come back up, each combining step extending text and meaning together. Set the
// public settings before next(), since they shape the query while it is made. Meanings copy the
// words and fields they compare, but those made by words() also point to their RandomQueries
// object and write hasMissed there, so that object must outlive its queries.
struct TestWord {
  std::string text, stem;

  bool isNumber() const { return text[0] <= '9'; }
  bool isStopWord() const { return stem.empty(); }
  bool isOperator() const { return text == "near" || text == "adj"; }  // unless it stands in quotes

  // How the index orders words: numbers by their size, before all others.
  static std::string key(const std::string& text) {
    // Zeros in front make the order of strings the order of numbers: "42" becomes "0000000042" and
    // sorts before "0000001851". Letters sort after digits, so words follow. A number may have ten
    // digits at most, or the count of zeros would wrap around.
    return text[0] <= '9' ? std::string(10 - text.size(), '0') + text : text;
  }
};

// The first ones stand in many texts and queries, the last ones in few.
inline const std::vector<TestWord> testWords = {
    {"ship", "ship"},     {"whale", "whale"},   {"the", ""},       {"sail", "sail"},
    {"7", "7"},           {"near", "near"},     {"ships", "ship"}, {"oil", "oil"},
    {"sailing", "sail"},  {"1851", "1851"},     {"of", ""},        {"whales", "whale"},
    {"orca", "orca"},     {"adj", "adj"},       {"noted", "note"}, {"42", "42"},
    {"sails", "sail"},    {"swimming", "swim"}, {"shop", "shop"},  {"while", ""},
    {"shipping", "ship"}, {"notes", "note"},    {"1846", "1846"},  {"4000000000", "4000000000"},
    {"anchor", "anchor"}, {"sailed", "sail"},   {"swim", "swim"},  {"18510", "18510"}};
// Two draws favour the front of the list: the inner one picks how many words take part, the outer
// one picks among those. The first word can come up with every inner result, the last of the 28
// only when both draws are the highest.
inline const TestWord& randomWord(RandomData& random) {
  return testWords[random.below(1 + random.below(static_cast<std::uint32_t>(testWords.size())))];
}

// Fields of the documents, from 1 on. The last one is searched only where a query names it.
inline const std::vector<std::string> testFields = {"text", "author", "remark"};

// A part of a query. Every part is a chain of neighbours, most of them with a single link: parentheses around
// a part of a chain change nothing.
struct TestQuery {
  using Meaning = std::function<model::Found(const model::Database&)>;

  TestQuery(std::string query, Meaning meaning) : text(std::move(query)), links{std::move(meaning)} {}

  std::string text;
  std::vector<Meaning> links;
  // gaps[i] lies between links[i] and links[i + 1], so there is always one gap fewer than links.
  // The constructor starts with one link and no gap, and chain() keeps the balance.
  std::vector<model::Gap> gaps;

  // Each link is evaluated by itself on the same database; only then does the chain check the
  // distances between their results.
  model::Found find(const model::Database& database) const {
    std::vector<model::Found> found;
    for (const Meaning& link : links) found.push_back(link(database));
    return model::Chain(std::move(found), gaps).find();
  }
};

class RandomQueries {
 public:
  // What joins words that stand side by side, as the setting DefSearchOp numbers it.
  enum Joining { byAnd, byOr, asPhrase, nearEachOther, inParagraph };

  explicit RandomQueries(RandomData& random) : random_(random) {}

  Joining joining = byAnd;
  bool stems = false;  // for words that don't say how they are meant
  bool namesFields = true;
  // Set by evaluating words(), which also happens while a query is being made, when limited()
  // tries it on an empty database. Nothing in this class clears it, so clear it after next() and
  // before the evaluation that counts.
  bool hasMissed = false;          // a word that no document has
  // The caller fills this with the texts that name searches and their meanings; leaf() picks from
  // it.
  std::vector<TestQuery> earlier;  // that name earlier searches

  TestQuery next() { return whole({usualFields, joining}, below(4)); }

 private:
  using Found = model::Found;
  using Fields = model::Fields;
  using Gap = model::Gap;
  using Database = model::Database;

  // Where a part of a query stands.
  struct Context {
    Fields fields;
    Joining joining;
    // Handed down by value and only ever switched on, as is needsPlaces: a part deep inside
    // parentheses still knows what stands around them.
    bool isInOr = false;       // which passes over a *, but not beside what can't be found
    bool needsPlaces = false;  // which no list of numbers has
  };

  int below(int end) { return static_cast<int>(random_.below(static_cast<std::uint32_t>(end))); }
  template <typename Items>
  const auto& oneOf(const Items& items) {
    return items[random_.below(static_cast<std::uint32_t>(std::size(items)))];
  }

  // Bit n stands for field n of testFields counted from 1, so bit 0 is unused. This is text and
  // author, without remark.
  static constexpr Fields usualFields = 0b0110;
  struct FieldNames {
    std::string text;
    Fields fields;
  };
  const FieldNames& fieldNames() {
    // Several names may mean the same fields, and "ALL" includes remark, which the usual fields
    // leave out. The list is static because callers keep references to its entries.
    static const std::vector<FieldNames> names = {
        {"text", 0b0010}, {"author", 0b0100}, {"remark", 0b1000},     {"rem", 0b1000},
        {"a", 0b0100},    {"ALL", 0b1110},    {"author,text", 0b0110}};
    return oneOf(names);
  }

  // Words.

  using Fits = std::function<bool(const Database&, const std::string&)>;
  // The base of every meaning that looks at words: `fit` is asked about the words in `fields`, and
  // a result without any is noted in hasMissed.
  TestQuery words(std::string text, Fields fields, Fits fit) {
    return {std::move(text), [=, this](const Database& database) {
              const Found found = model::wordsThat(
                  database, fields, [&](const std::string& word) { return fit(database, word); });
              hasMissed |= found.kind == Found::nothing;
              return found;
            }};
  }
  static Found passedOver(const Database& database) { return {Found::passedOver, database}; }
  static Found everything(const Database& database) { return {Found::everything, database}; }

  TestQuery word(Fields fields, bool isQuoted = false) {
    const TestWord& word = randomWord(random_);
    if (word.isStopWord()) return {word.text, passedOver};
    std::string text = word.text;
    bool hasStem = stems && !isQuoted;
    // One in six words says itself how it is meant, whatever `stems` is: "sailing+" finds sails
    // and sailed too, "sailing%" only sailing. Numbers never get a mark, and neither do words
    // inside a phrase.
    if (!isQuoted && !word.isNumber() && below(6) == 0) {
      hasStem = below(2) == 0;
      text += hasStem ? '+' : '%';
    } else if (!isQuoted && word.isOperator()) {
      // Bare, near and adj would be read as operators. In quotes they are words, and quoted words
      // are taken as spelled.
      text = '"' + text + '"';
      hasStem = false;
    }
    return words(text, fields, [=](const Database& database, const std::string& other) {
      // An index of stems no longer knows the spelling, so the marks make no difference there and
      // the stem decides.
      if (database.hasStems) return other == word.stem;
      // The stem of a word in the database is looked up in testWords. The result of the search is
      // used unchecked, so databases without stems may hold only words from that list.
      return other == word.text ||
             (hasStem && std::ranges::find(testWords, other, &TestWord::text)->stem == word.stem);
    });
  }

  // True for a bare word or number, without a mark or quotes. Stop words pass as well.
  static bool isPlain(const TestQuery& query) {
    return std::ranges::all_of(query.text, [](char c) { return std::isalnum(c); });
  }

  // Two or three words with punctuation between them, such as "ship-whale". Each is drawn again
  // until it is bare, so no mark or quote ends up inside; near and adj thus never occur here.
  TestQuery joinedWord(Fields fields) {
    const auto part = [&] {
      TestQuery found = word(fields);
      while (!isPlain(found)) found = word(fields);
      return found;
    };
    TestQuery joined = part();
    for (int i = 1 + below(2); i > 0; --i) {
      joined = chain(joined, std::string(1, "-'._/"[below(5)]), {Gap::within, 1, true}, part());
    }
    return joined;
  }

  // One to three words. They are made as quoted words, because the quotes around the whole phrase
  // are added only at the end; they change the text and leave the links alone.
  TestQuery phrase(Fields fields) {
    TestQuery phrase = word(fields, true);
    for (int i = below(3); i > 0; --i) phrase = chain(phrase, " ", {Gap::within, 1}, word(fields, true));
    phrase.text = '"' + phrase.text + '"';
    return phrase;
  }

  TestQuery pattern(Fields fields) {
    const TestWord& base = randomWord(random_);
    std::string pattern;
    for (const char letter : base.text) {
      // Of twelve choices, 0 and 1 replace the letter by * or ?, 2 puts ^ in front of it, and the
      // others keep it. With 5, 0, 5, 5, 2 "whale" becomes "w*al^e". Every letter leaves
      // something, so the pattern is never empty.
      const int choice = below(12);
      if (choice < 3) pattern += "*?^"[choice];
      if (choice > 1) pattern += letter;
    }
    // A lone mark, question marks around a word, or a stop word behind a * mean something else.
    static const std::regex isQuestion("\\?*\\w*\\?*");
    // Catches what has no mark inside: "sail" becomes "sail^*" and "?hale" becomes "?hale^*",
    // while "wh?le" stays.
    if (std::regex_match(pattern, isQuestion)) pattern += "^*";
    const auto letters = std::ranges::count_if(pattern, [](char c) { return std::isalnum(c); });
    // A leading * needs four letters and a base that is no stop word: "*hale" may stay, "*il"
    // becomes "^*il" and "*hile" becomes "^*hile".
    if (pattern[0] == '*' && (letters < 4 || base.isStopWord())) pattern = "^" + pattern;
    return words(pattern, fields, [pattern](const Database&, const std::string& word) {
      return model::matches(pattern, word);
    });
  }

  // People end a sentence like that: the word itself will do, or one character more.
  TestQuery question(Fields fields) {
    const TestQuery asked = word(fields);
    const std::string& text = asked.text;
    if (!isPlain(asked)) return asked;
    const TestQuery longer = words(text + "?", fields, [text](const Database&, const std::string& word) {
      return model::matches(text + "^", word);
    });
    return {longer.text, [=](const Database& database) {
              const Found found = asked.find(database);
              // A stop word stays passed over even with a question mark behind it, so the longer
              // form isn't evaluated for it.
              return found.kind == Found::passedOver ? found : model::either(found, longer.find(database));
            }};
  }

  // The letters before the mark must be the same.
  TestQuery misspelled(Fields fields) {
    // Starts as a number only to make the loop run; it ends at the first word that is none, as
    // only letters are misspelled here.
    std::string word = "1";
    while (word[0] <= '9') word = randomWord(random_).text;
    const auto length = static_cast<int>(word.size());
    word[static_cast<std::size_t>(below(length))] = "aeis"[below(4)];
    // At least one letter stays behind the mark. From "whale" with an i as third letter and two
    // letters kept comes "wh~ile", which finds words that begin with "wh" and are like "while".
    // The new letter may equal the old one.
    const std::string kept = word.substr(0, static_cast<std::size_t>(below(length)));
    return words(kept + '~' + word.substr(kept.size()), fields,
                 [=](const Database&, const std::string& other) {
                   return other.starts_with(kept) && model::isLike(word, other);
                 });
  }

  TestQuery comparison(bool needsPlaces) {
    const auto isValue = [](const TestWord& word) { return !word.isStopWord() && !word.isOperator(); };
    TestWord low, high;
    // Draws until both are ordinary words or both numbers, and low sorts strictly before high. The
    // ranges below rely on that order.
    do {
      low = randomWord(random_);
      high = randomWord(random_);
    } while (!isValue(low) || !isValue(high) || low.isNumber() != high.isNumber() ||
             TestWord::key(low.text) >= TestWord::key(high.text));
    const auto& [name, fields] = fieldNames();
    const std::string from = TestWord::key(low.text), to = TestWord::key(high.text);
    const auto range = [&, fields = fields, areNumbers = low.isNumber()](const std::string& text, auto fits) {
      const TestQuery between = words(text, fields, [=](const Database&, const std::string& word) {
        // All words sort after the numbers, so "text > 42" would find every word without this
        // test. In a comparison with a word numbers do take part: they lie below it.
        return (!areNumbers || word[0] <= '9') && fits(TestWord::key(word));
      });
      const TestQuery numbers =
          words(text, fields, [](const Database&, const std::string& word) { return word[0] <= '9'; });
      return TestQuery(text, [=](const Database& database) {
        Found found = between.find(database);
        found.best.reset();  // it counts as a very common word
        // There is a list of all numbers in a field, if it has any.
        if (areNumbers && !needsPlaces && !numbers.find(database).hits.empty()) found.kind = Found::documents;
        return found;
      });
    };
    const auto value = [&, fields = fields](const std::string& text, const TestWord& asked) {
      return words(text, fields, [asked](const Database& database, const std::string& word) {
        return word == (database.hasStems ? asked.stem : asked.text);
      });
    };
    const auto equal = [&, fields = fields](const std::string& mark) {
      // One in three is a pattern; the rest is the lower word, half the time joined to the higher
      // one as in "ship-whale". The mark goes to the very front, before the first link.
      if (below(3) == 0) {
        TestQuery many = pattern(fields);
        many.text = mark + many.text;
        return many;
      }
      const TestQuery first = value(mark + low.text, low);
      return below(2) == 0 ? first : chain(first, "-", {Gap::within, 1, true}, value(high.text, high));
    };
    switch (below(7)) {
      case 0:
        return equal(name + " = ");
      case 1:
        return negation(equal(""), name + " != ");
      case 2:
        return range(name + " > " + low.text, [=](const std::string& key) { return key > from; });
      case 3:
        return range(name + "<=" + high.text, [=](const std::string& key) { return key <= to; });
      case 4:
        // With the value on the left the comparison is mirrored: "whale > text" asks for words
        // below whale.
        return range(high.text + " > " + name, [=](const std::string& key) { return key < to; });
      case 5:
        // Each sign decides whether its bound belongs to the range: "42 <= text < 1851" finds 42
        // and 1846, but not 1851.
        return range(low.text + " <= " + name + " < " + high.text,
                     [=](const std::string& key) { return from <= key && key < to; });
      default:
        return range(high.text + " >= " + name + " > " + low.text,
                     [=](const std::string& key) { return from < key && key <= to; });
    }
  }

  // Half of the draws give a plain word, and cases that don't suit the context fall back to one,
  // so every call yields a query.
  TestQuery leaf(const Context& context) {
    switch (below(16)) {
      case 0:
        return context.isInOr ? word(context.fields) : TestQuery("*", everything);
      case 1:
        return question(context.fields);
      case 2:
        return pattern(context.fields);
      case 3:
        return misspelled(context.fields);
      case 4:
        return namesFields ? comparison(context.needsPlaces) : word(context.fields);
      case 5:
        // The meaning of an earlier search is already fixed, so it can't be moved to other fields;
        // it is used only where the usual ones apply.
        if (earlier.empty() || context.fields != usualFields) return word(context.fields);
        return below(2) == 0 ? oneOf(earlier) : earlier.back();
      case 6:
        return phrase(context.fields);
      case 7:
        return joinedWord(context.fields);
      default:
        return word(context.fields);
    }
  }

  // Operators, from the weakest to the strongest.

  enum Strength { orStrength, andStrength, notStrength, gapStrength, alone };
  static Strength strengthOf(Joining joining) {
    return joining == byAnd ? andStrength : joining == byOr ? orStrength : gapStrength;
  }

  // Splices both chains into one flat chain: two links with one gap, joined to a single link, give
  // three links with two gaps. `left` is a copy, so the caller's query stays as it was.
  static TestQuery chain(TestQuery left, const std::string& between, Gap gap, const TestQuery& right) {
    left.text += between + right.text;
    left.links.insert(left.links.end(), right.links.begin(), right.links.end());
    left.gaps.push_back(gap);
    left.gaps.insert(left.gaps.end(), right.gaps.begin(), right.gaps.end());
    return left;
  }
  using Operator = Found (*)(const Found&, const Found&);
  // The result is a single link, whatever its sides were made of: an and, or or not ends the
  // chains inside it.
  static TestQuery joined(const TestQuery& left, const std::string& between, Operator join,
                          const TestQuery& right) {
    return {left.text + between + right.text,
            [=](const Database& database) { return join(left.find(database), right.find(database)); }};
  }
  // `wanted` is what the query is taken away from. `mark` may be empty when the text already says
  // that it is negated.
  static TestQuery negation(const TestQuery& query, const std::string& mark,
                            Found (*wanted)(const Database&) = passedOver) {
    return {mark + query.text,
            [=](const Database& database) { return model::less(wanted(database), query.find(database)); }};
  }

  static TestQuery sideBySide(const TestQuery& left, Joining joining, const TestQuery& right) {
    switch (joining) {
      case byAnd:
        return joined(left, " ", model::both, right);
      case byOr:
        return joined(left, " ", model::either, right);
      case asPhrase:
        return chain(left, " ", {Gap::within, 1}, right);
      case nearEachOther:
        return chain(left, " ", {Gap::near, 1}, right);
      default:
        return chain(left, " ", {Gap::same, 0}, right);
    }
  }

  TestQuery neighbours(const TestQuery& left, const TestQuery& right) {
    const int most = 1 + below(5);
    const std::string distance = std::to_string(most) + " ";
    switch (below(6)) {
      case 0:
        return chain(left, " adj ", {Gap::within, 1}, right);
      case 1:
        return chain(left, " w/" + distance, {Gap::within, most}, right);
      case 2:
        return chain(left, " near ", {Gap::near, 1}, right);
      case 3:
        return chain(left, " near/" + distance, {Gap::near, most}, right);
      case 4:
        return chain(left, " same ", {Gap::same, 0}, right);
      default:
        return chain(left, " same/" + distance, {Gap::same, most}, right);
    }
  }

  // A form may have left a phrase empty.
  std::string mark(const std::string& name) {
    return " " + name + (below(8) == 0 ? " \"\" " + name + " " : " ");
  }

  // Its operators are as strong as that, unless it is closed.
  TestQuery part(Context context, int least, int depth) {
    const auto strength = static_cast<Strength>(below(alone + 1));
    // An operator weaker than `least` would tear the surrounding text apart, so such a part is
    // closed instead. Depth falls with every operator and every pair of parentheses, which ends
    // the recursion.
    if (depth == 0 || strength == alone || strength < least)
      return closed(context, std::min(depth, below(3)));
    if (strength == notStrength && below(3) == 0)
      return negation(part(context, gapStrength, depth - 1), "not ");
    const bool isNotSame = strength == notStrength && below(2) == 0;
    context.isInOr |= strength == orStrength;
    context.needsPlaces |= strength == gapStrength || isNotSame;
    // Operators of one strength group from the left: "a not b not c" takes c from "a not b". So
    // the left side may use the same strength, while the right one needs a stronger operator or
    // parentheses.
    const TestQuery left = part(context, strength, depth - 1), right = part(context, strength + 1, depth - 1);
    // The operator may be left out only if side by side binds as strongly as the one drawn, or
    // text and meaning would group differently. Before a right side that begins with "not ", "ship
    // not whale" would turn into the operator between two parts.
    if (strength == strengthOf(context.joining) && !right.text.starts_with("not ") && below(2) == 0) {
      return sideBySide(left, context.joining, right);
    }
    switch (strength) {
      case orStrength:
        return joined(left, mark("or"), model::either, right);
      case andStrength:
        return joined(left, mark("and"), model::both, right);
      case notStrength:
        return isNotSame ? joined(left, " notsame ", model::notInParagraphsWith, right)
                         : joined(left, mark("not"), model::less, right);
      default:
        return neighbours(left, right);
    }
  }

  // A word, or parentheses or braces. It may have fields of its own.
  TestQuery closed(Context context, int depth) {
    const bool hasFields = namesFields && below(5) == 0;
    const auto& [name, fields] = fieldNames();
    if (hasFields) context.fields = fields;
    const bool hasBraces = below(5) == 0;
    // Starts from the setting, not from the surroundings: with byAnd the inner pair in "{ship
    // (whale oil)}" needs both words. The last two ways of joining apply only outside parentheses;
    // inside, they give way to or.
    context.joining = hasBraces || joining > asPhrase ? byOr : joining;
    TestQuery query = depth == 0 ? leaf(context) : whole(context, depth - 1);
    if (depth > 0) query.text = hasBraces ? "{" + query.text + "}" : "(" + query.text + ")";
    return hasFields ? limited(query, name, depth > 0) : query;
  }

  // Documents with this part in a field, or all others.
  TestQuery limited(TestQuery query, const std::string& name, bool isGroup) {
    // A comparison has signs of its own, so it gets parentheses before a field name is attached.
    // The meaning needs no change for the fields, as closed() has already handed them down.
    static const std::regex hasComparison("[<>=]");
    if (!isGroup && std::regex_search(query.text, hasComparison)) query.text = "(" + query.text + ")";
    const bool isNegated = below(4) == 0;
    // Behind "=" a stop word leaves its place to the next word, and a single word is meant as it is spelled.
    const bool isValue =
        query.find({}).kind != Found::passedOver && (!stems || isGroup || query.text[0] == '"');
    if (isValue && below(2) == 0) {
      query.text = name + (isNegated ? " != " : " = ") + (below(4) == 0 ? "of " : "") + query.text;
    } else {
      query.text += (isNegated ? " != " : below(2) == 0 ? " = " : " @") + name;
    }
    // The text already contains "!=", so no mark is added; the meaning becomes all documents
    // except those found.
    return isNegated ? negation(query, "", everything) : query;
  }

  // All that stands between parentheses, or in none.
  TestQuery whole(Context context, int depth) {
    if (!namesFields || below(12) > 0) return part(context, orStrength, depth);
    const bool isAlone = below(2) == 0;
    // Set before the copy below, so the parts on both sides of the field name know what joins
    // them.
    context.isInOr |= context.joining == byOr;
    context.needsPlaces |= !isAlone && strengthOf(context.joining) == gapStrength;
    const auto& [name, fields] = fieldNames();
    Context before = context;
    before.fields = fields;
    TestQuery query = part(before, orStrength, depth);
    query.text += " :: " + name;
    // The name behind "::" applies to what stands before it: in "ship :: author oil" ship is
    // looked for in author, oil in the fields of the context.
    return isAlone ? query : sideBySide(query, context.joining, part(context, orStrength, depth));
  }

  RandomData& random_;
};
