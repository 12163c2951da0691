/*
 * Replaces query parts that ask for more like a document, or like the hits of a query, by a choice
 * of words. FynResolveFeedback walks the query tree through resolve, which gets the words from
 * wordsOf for a single document, or from FynFindFeedback for the best hits of a search. Both read
 * documents through readWords and ask countPostings how common a word is. One counter, handed down
 * by reference, limits how many parts of a query are resolved.
 */
#include "engine/fynfeedback.h"

#include <algorithm>
#include <map>

#include "index/fynterm.h"
#include "query/results/fyndocumentwords.h"
#include "query/results/fynhitlist.h"

namespace {

constexpr std::int32_t documentsRead = 10;
constexpr std::size_t shortestWord = 4, mostWords = 910;
constexpr int mostResolved = 100;  // in one query; each reads documents

// A smaller setting counts as `least`. With the default of 0, a negative one can't become a huge
// std::size_t in the callers.
std::int32_t setting(const FynSchema& schema, std::int32_t key, std::int32_t least = 0) {
  return std::max(schema.value(key).number(), least);
}

// 64 bits hold the product before it is divided. The result is rounded down: 250 documents at 30
// percent give 75, but 3 give 0.
std::int64_t mostPostings(iDB& database) {
  return std::int64_t{database.numDocuments()} * setting(database.schema(), SCHEMA_KEY_MaxQueryDocPercent) /
         100;
}

// How often a word stands in the index; 0 for one that it doesn't have.
VykMsg* countPostings(iDB& database, const std::string& word, std::int32_t& count) {
  std::string key;
  std::string_view value;
  if (VykMsg* cause = database.languageSystem().sortableKey(word, key, fynLongestKey)) return cause;
  if (VykMsg* cause = database.index().find(key, value)) return cause;
  count = value.empty() ? 0 : database.index().count(value);
  return nullptr;
}

// False when the document can't be read, which has been reported.
bool readWords(iDB& database, std::int32_t docid, FynInterrupt& interrupt, FynDocumentWords::Choose choose) {
  const FynView view = database.openDocView(docid, FynTextLinesMixin::PROTOCOL, "FYN_ASCII_POL");
  if (!view) return false;
  FynDocumentWords words(database, {.fields = FynDocumentWords::displayedFields}, std::move(choose));
  VykMsg* cause = words.read(*view.as<FynTextLinesMixin>(), &interrupt);
  if (cause && cause->errorCode() != VYK_INTERRUPT) VykReportWarning(cause);
  return !cause;
}

// All words of one document that say something, as often as they stand there.
VykMsg* wordsOf(iDB& database, std::int32_t docid, std::vector<FynFeedbackWord>& found) {
  const FynSchema& schema = database.schema();
  const std::int64_t most = std::max<std::int64_t>(mostPostings(database), 1);
  const std::int32_t least = setting(schema, SCHEMA_KEY_MinQueryDocWords, 2);
  std::int32_t left = setting(schema, SCHEMA_KEY_MaxQueryDocWords);
  FynInterrupt interrupt = database.client().interrupt();
  std::map<std::string, std::int32_t, std::less<>> weights;  // 0 for words that say nothing
  VykMsg* cause = nullptr;
  const auto count = [&](std::string_view word) {
    if (left == 0) return FynDocumentWords::stop;
    // A word that fails the test stays in the map with 0, so that the index is asked once for each
    // different word. `left` falls with every occurrence that counts: a word that stands there
    // three times uses up 3.
    const auto [entry, isNew] = weights.emplace(word, 0);
    std::int32_t postings = 0;
    if (isNew && (cause = countPostings(database, entry->first, postings))) return FynDocumentWords::stop;
    if (isNew ? postings >= least && postings < most : entry->second > 0) {
      ++entry->second;
      --left;
    }
    return FynDocumentWords::pass;
  };
  if (!readWords(database, docid, interrupt, count) || cause) return cause;
  for (const auto& [text, weight] : weights) {
    if (weight > 0) found.push_back({text, weight});
  }
  return nullptr;
}

// Works from the inside out: a feedback part within another has become words before the outer one
// is searched for.
VykMsg* resolve(FynSearcher& searcher, FynQueryExpression& query, int& left) {
  for (FynQueryExpression& part : query.parts) {
    if (VykMsg* cause = resolve(searcher, part, left)) return cause;
  }
  if (query.kind != FynQueryExpression::feedback && query.kind != FynQueryExpression::likeDocument)
    return nullptr;
  // From the 101st on, a part isn't resolved: its own first part takes its place, or `ignored`
  // where it has none. That part is moved out first, because it lives in the query that it
  // replaces.
  if (--left < 0) {
    FynQueryExpression asked =
        query.parts.empty() ? FynQueryExpression(FynQueryExpression::ignored) : std::move(query.parts[0]);
    query = std::move(asked);
    return nullptr;
  }
  iDB& database = searcher.database();
  std::vector<FynFeedbackWord> words;
  const auto most = static_cast<std::size_t>(setting(database.schema(), SCHEMA_KEY_MaxExpandWordInclude));
  const bool isFeedback = query.kind == FynQueryExpression::feedback;
  if (VykMsg* cause = isFeedback ? FynFindFeedback(searcher, query.parts[0], most, words)
                                 : wordsOf(database, query.low, words)) {
    return cause;
  }
  FynQueryExpression resolved(FynQueryExpression::any);
  for (FynFeedbackWord& word : words) {
    FynQueryExpression& part = resolved.parts.emplace_back(FynQueryExpression::word);
    part.text = std::move(word.text);
    // The weights from FynFindFeedback have served to choose the words and aren't handed on.
    if (!isFeedback) part.weight = word.weight;  // how often the document has it
  }
  // More than the query finds, never less: many a sentence ends with the mark that asks for it.
  if (isFeedback) resolved.parts.push_back(std::move(query.parts[0]));
  resolved.weight = query.weight;
  if (query.fields) resolved.setFields(*query.fields);
  query = std::move(resolved);
  return nullptr;
}

}  // namespace

VykMsg* FynFindFeedback(FynSearcher& searcher, const FynQueryExpression& query, std::size_t most,
                        std::vector<FynFeedbackWord>& words) {
  iDB& database = searcher.database();
  FynDynArrayPointer found;
  if (VykMsg* cause = searcher.collect(query, database.client().interrupt(), found, false)) return cause;
  // Has to be taken before `found` is moved into the list; the weights below need it.
  const std::int32_t documents = qoDynArrayCount(*found);
  const VykPointer<FynHitList> best(new FynHitList({}, true));
  best->setHits(std::move(found));

  const FynSchema& schema = database.schema();
  // One more than the setting: with 20, a document adds up to 21 new words. Its reading stops at
  // the next word, so known words further on aren't counted either.
  const auto mostNew = static_cast<std::size_t>(setting(schema, SCHEMA_KEY_MaxExpandDocWords)) + 1;
  FynInterrupt interrupt = database.client().interrupt();
  std::map<std::string, std::int32_t, std::less<>> counts;
  FynHit hit;
  for (std::int32_t i = 0; i < documentsRead && best->hit(i, hit); ++i) {
    std::size_t added = 0;
    readWords(database, static_cast<std::int32_t>(hit.document), interrupt, [&](std::string_view word) {
      if (added == mostNew) return FynDocumentWords::stop;
      if (word.size() < shortestWord) return FynDocumentWords::pass;
      // Once 910 words are known, new ones are passed over, while known ones go on counting.
      const auto entry = counts.find(word);
      if (entry != counts.end()) {
        ++entry->second;
      } else if (counts.size() < mostWords) {
        counts.emplace(word, 1);
        ++added;
      }
      return FynDocumentWords::pass;
    });
  }

  const std::int32_t leastCount = setting(schema, SCHEMA_KEY_MinExpandDbWords);
  // At least 1, so that words the index lacks drop out and the divisor of the weight can't be 0.
  const std::int32_t leastPostings = setting(schema, SCHEMA_KEY_MinExpandWordOccur, 1);
  for (const auto& [text, count] : counts) {
    if (count < leastCount) continue;
    std::int32_t postings = 0;
    if (VykMsg* cause = countPostings(database, text, postings)) return cause;
    if (postings < leastPostings || postings > mostPostings(database)) continue;
    // Words that are frequent in the documents read and rare in the database weigh most. A count
    // of 5 with 40 postings and 60 hits gives 163840 / 100 + 1 = 1639. The cap of 65535 keeps the
    // largest result within 32 bits, and the 1 keeps the smallest above 0.
    const std::int64_t weight =
        std::int64_t{std::min(count, 65535)} * 32768 / (std::int64_t{postings} + documents) + 1;
    words.push_back({text, static_cast<std::int32_t>(weight)});
  }
  std::ranges::stable_sort(words, std::greater(),
                           &FynFeedbackWord::weight);  // equal ones stay in their order
  if (words.size() > most) words.resize(most);
  return nullptr;
}

VykMsg* FynResolveFeedback(FynSearcher& searcher, FynQueryExpression& query) {
  int left = mostResolved;
  return resolve(searcher, query, left);
}
