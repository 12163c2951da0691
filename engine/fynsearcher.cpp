/*
 * Reads queries and collects their hits on one database. A query goes from text to tokens to an
 * expression; the token stream is given this object for its references, which earlierSearch
 * answers from the history and synonyms from the thesaurus. collect runs the expression against
 * the index and keeps a memory between searches. findHits joins both steps and keeps the words of
 * the query for findQueryWord.
 */
#include "engine/fynsearcher.h"

#include "engine/fynfeedback.h"
#include "engine/fynthesaurusfile.h"
#include "query/language/fynquerybuilder.h"
#include "query/results/fyncollecthits.h"
#include "query/results/fynhistorylist.h"
#include "resources/fyn.h"

FynSearcher::FynSearcher(iDB& database, FynHistoryList& history)
    : database_(database), history_(history), parser_(database.languageSystem(), database.settings()) {}

FynSearcher::~FynSearcher() = default;

VykMsg* FynSearcher::openThesaurus() {
  const FynSchemaElt thesaurus = database_.schema().value(SCHEMA_KEY_Thesaurus).at(1);
  // Having no thesaurus is no failure: thesaurus_ stays null, and synonyms then finds nothing.
  if (thesaurus.isNil()) return nullptr;
  const VykString name = thesaurus.at(2).string(), file = database_.findFile(name);
  if (file.empty()) return VykError(FYN_MISSING_THESAURUS_FILE, name);
  thesaurus_ = FynThesaurusFile::open(file, database_.languageSystem());
  return thesaurus_ ? nullptr : VykError(FYN_COULDNOT_INIT_THESAURUS, name);
}

unsigned FynSearcher::scanFlags() const {
  return (database_.decompounds() ? FynLanguageSystem::decompoundWords : 0U) |
         (database_.schema().isIndexStemming() ? FynLanguageSystem::stemWords : 0U);
}

bool FynSearcher::earlierSearch(std::int32_t number, Search& search) {
  // Entries count from 1; a number outside of the history is refused before it is looked up.
  FynHitList* hits = number >= 1 && number <= history_.count() ? history_.entry(number) : nullptr;
  if (!hits || hits->value >= FynHitList::firstOther || hits->getQuery(search.query)) return false;
  // The hits are passed on only if they are of this database and still in the order of the search.
  // Otherwise the caller gets the query alone.
  if (hits->owner == &database_ && hits->isInSearchOrder()) search.hits = hits->hits();
  // Once set, it stays so for the rest of the query, whatever further references bring.
  refersToHits_ = refersToHits_ || search.hits;
  return true;
}

bool FynSearcher::synonyms(std::string_view word, std::string& query) {
  if (!thesaurus_ || !thesaurus_->find(word, query)) return false;
  FynTextBuffer text(query);
  // The entry is text as people wrote it, so it is made canonical before it serves as a query. If
  // that fails there is a warning, and the word counts as one without synonyms; the search goes
  // on.
  VykMsg* cause = database_.languageSystem().canonize(text);
  VykReportWarning(cause);
  query = text.view();
  return !cause && !query.empty();
}

VykMsg* FynSearcher::readQuery(std::string_view text, FynQueryParser::Mode mode, FynQueryExpression& query) {
  FynQueryTokenStream tokens(parser_, *this, mode);
  if (VykMsg* cause = tokens.read(text)) return cause;
  FynQueryBuilder builder(database_.languageSystem(), database_.settings());
  if (VykMsg* cause = builder.build(tokens.tokens(), query)) return cause;
  return FynResolveFeedback(*this, query);
}

VykMsg* FynSearcher::collect(const FynQueryExpression& query, FynInterrupt interrupt,
                             FynDynArrayPointer& hits, bool countsLengths) {
  // What is remembered holds for one state of the index. It has to go before the source below gets
  // the memory, or a search would mix old and new.
  if (memoryIsOf_ != database_.indexState()) memory_.forget();
  memoryIsOf_ = database_.indexState();
  FynIndexSource source(database_.index(), database_.languageSystem(), memory_, interrupt);
  FynFieldSet fields = FynSearchedFields(database_.settings());
  // All words stand in the first field there, also those of the others that are searched. Who may not search
  // one of these may not search the first.
  if (database_.schema().indexSize() == FynMemoryIndexer::tiny &&
      database_.settings().isAllowed(1, FynSchema_Db::searchRight)) {
    // If only field 3 is searched, fields[1] becomes true as well, since the words of field 3 are
    // found there. The loop starts at 2 because field 1 speaks for itself.
    for (std::size_t i = 2; i <= database_.settings().fields().count(); ++i)
      fields[1] = fields[1] || fields[i];
  }
  return FynCollectHits(query, fields, source, countsLengths, database_.schema().postMax(), hits);
}

VykMsg* FynSearcher::findHits(std::string_view text, FynDynArrayPointer& hits) {
  FynQueryExpression query;
  // earlierSearch only ever sets this, and other callers of readQuery may have left it set, so it
  // is cleared before the query is read.
  refersToHits_ = false;
  if (VykMsg* cause = readQuery(text, FynQueryParser::searching, query)) return cause;
  if (VykMsg* cause = collect(query, database_.client().interrupt(), hits)) return cause;
  // Hits of an earlier search have no words; its query has them.
  if (refersToHits_) {
    if (VykMsg* cause = readQuery(text, FynQueryParser::highlighting, query)) return cause;
  }
  // Reached only when all went well; after a failure the words are still those of the search
  // before.
  queryWords_ = FynQueryWords(query);
  return nullptr;
}

VykMsg* FynSearcher::findQueryWord(std::string_view text, std::int32_t& start, std::int32_t& end) const {
  return FynFindQueryWord(queryWords_, database_.languageSystem(), scanFlags(), text, start, end);
}
