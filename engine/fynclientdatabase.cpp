#include "engine/fynclientdatabase.h"

#include "engine/fyndocheadersource.h"
#include "engine/fynenvironment.h"
#include "engine/fynfeedback.h"
#include "engine/fynhighlighter.h"
#include "engine/fynthesaurusfile.h"
#include "platform/fynhost.h"
#include "query/language/fynquerybuilder.h"
#include "query/results/fyncollecthits.h"
#include "resources/fyn.h"

FynClientDatabase::FynClientDatabase(FynEnvironment& environment, const VykString& name,
                                     const VykString& path, const VykString& definitionFile)
    : iDB(environment, name, path, definitionFile), environment_(environment) {}

FynClientDatabase::~FynClientDatabase() {
  if (inTransaction()) abort();
  FynClientDatabase::close();
  environment_.history().forget(this);
}

bool FynClientDatabase::open(FynMode mode, const char* password) {
  const bool wasOpen = isOpen();
  if (!iDB::open(mode, password)) return false;
  if (!wasOpen) openCompanions();
  return true;
}

bool FynClientDatabase::create(const FynSchemaElt& settings, const char* password, bool noPageSets) {
  if (!iDB::create(settings, password, noPageSets)) return false;
  openCompanions();
  return true;
}

void FynClientDatabase::openCompanions() {
  VykReportWarning(openThesaurus());
  VykReportWarning(openHeaders());
  const VykString contents = path() + ".hir";
  if (!VykFileExists(contents.c_str()) && !hierarchy.open(contents)) handler().internal(2852, contents);
}

// The first one that the settings name.
VykMsg* FynClientDatabase::openThesaurus() {
  const FynSchemaElt thesaurus = schema().value(SCHEMA_KEY_Thesaurus).at(1);
  if (thesaurus.isNil()) return nullptr;
  const VykString name = thesaurus.at(2).string(), file = findFile(name);
  if (file.empty()) return VykError(FYN_MISSING_THESAURUS_FILE, name);
  const FynLanguageSystem& language = languageSystem();
  thesaurus_ =
      FynThesaurusFile::open(file, language.minBytesPerChar() == 1 && language.maxBytesPerChar() == 1);
  return thesaurus_ ? nullptr : VykError(FYN_COULDNOT_INIT_THESAURUS, name);
}

VykMsg* FynClientDatabase::openHeaders() {
  const FynSchemaElt setting = schema().value(SCHEMA_KEY_HitList);
  if (setting.isEmpty()) return VykError(FYN_NOHITLIST, name());
  const VykString file = setting.at(2).string();
  headers_ = FynDocHeaderSource::MakeInstance(*this, setting.at(1).number(), file);
  return headers_ ? nullptr : VykError(FYN_NOCREATEHITLIST, name(), file);
}

bool FynClientDatabase::close() {
  if (!inTransaction()) {
    closeDocument();
    replaceHits({});
    headers_.reset();
    references = {};
    hierarchy.close();
    thesaurus_.reset();
    self_.reset();
    parser_.reset();
    memory_.forget();
    queryWords_ = {};
    expansion = {};
    domain = {};
    words = {};
    fieldCursor = documentCursor = 0;
  }
  return iDB::close();
}

bool FynClientDatabase::earlierSearch(std::int32_t number, Search& search) {
  FynHistoryList& history = environment_.history();
  FynHitList* hits = number >= 1 && number <= history.count() ? history.entry(number) : nullptr;
  if (!hits || hits->value >= FynHitList::firstOther || hits->getQuery(search.query)) return false;
  if (hits->owner == this && hits->isInSearchOrder()) search.hits = hits->hits();
  return true;
}

bool FynClientDatabase::synonyms(std::string_view word, std::string& query) {
  if (!thesaurus_ || !thesaurus_->find(word, query)) return false;
  FynTextBuffer text(query);
  VykMsg* cause = languageSystem().canonize(text);
  VykReportWarning(cause);
  query = text.view();
  return !cause && !query.empty();
}

VykMsg* FynClientDatabase::readQuery(std::string_view text, FynQueryParser::Mode mode,
                                     FynQueryExpression& query) {
  if (!parser_) parser_ = std::make_unique<FynQueryParser>(languageSystem(), settings());
  FynQueryTokenStream tokens(*parser_, *this, mode);
  if (VykMsg* cause = tokens.read(text)) return cause;
  if (VykMsg* cause = FynQueryBuilder(languageSystem(), settings()).build(tokens.tokens(), query)) return cause;
  return FynResolveFeedback(*this, query);
}

VykMsg* FynClientDatabase::collect(const FynQueryExpression& query, FynDynArrayPointer& hits) {
  return collect(query, hits, environment_.interrupt());
}

VykMsg* FynClientDatabase::collect(const FynQueryExpression& query, FynDynArrayPointer& hits,
                                   FynInterrupt interrupt) {
  if (memoryIsOf_ != indexState()) memory_.forget();
  memoryIsOf_ = indexState();
  FynIndexSource source(index(), languageSystem(), memory_, interrupt);
  return FynCollectHits(query, FynSearchedFields(settings()), source, schema().postMax(), hits);
}

VykMsg* FynClientDatabase::findHits(std::string_view text, FynDynArrayPointer& hits) {
  FynQueryExpression query;
  if (VykMsg* cause = readQuery(text, FynQueryParser::searching, query)) return cause;
  return collect(query, hits);
}

std::int32_t FynClientDatabase::search(std::string_view text, bool ranked) {
  const FynReading reading(*this);
  if (!reading) return -1;
  FynHistoryList& history = environment_.history();
  VykPointer<FynHitList> found(new FynHitList(history.queries(), ranked));
  FynQueryExpression query;
  FynDynArrayPointer hits;
  VykMsg* cause = found ? found->setQuery(text) : VykError(VYK_MEMORY);
  if (!cause) cause = readQuery(text, FynQueryParser::searching, query);
  if (!cause) cause = collect(query, hits);
  if (!cause && !applyDomain(hits)) cause = VykError(VYK_MEMORY);
  if (cause) {
    VykReportTrouble(cause);
    handler().internal(4074, path());
    return -1;
  }
  found->owner = this;
  found->value = 1;
  found->setHits(std::move(hits));
  history.append(found);
  replaceHits(std::move(found));
  queryWords_ = FynQueryWords(query);
  return hits_->size();
}

bool FynClientDatabase::applyDomain(FynDynArrayPointer& hits) const {
  const std::int32_t before = qoDynArrayCount(*hits);
  if (!domain.filter(hits)) return false;
  const std::int32_t after = qoDynArrayCount(*hits);
  if (after != before) {
    handler().information("%s %ld %s\n", FynSystemString(domainLeavesLine), after, FynSystemString(hitsLine));
  }
  return true;
}

// Hits that nobody saved go; the history still knows the query and how many there were.
void FynClientDatabase::replaceHits(VykPointer<FynHitList> hits) {
  if (hits_ && !hits_->saved) hits_->releaseHits();
  hits_ = std::move(hits);
  highlighter_.reset();
}

std::weak_ptr<FynClientDatabase> FynClientDatabase::opening() {
  // It belongs to its environment; here it only says that it is open.
  if (!self_) self_ = {this, [](FynClientDatabase*) {}};
  return self_;
}

FynHighlighter* FynClientDatabase::hitHighlighter() {
  if (highlighter_ || !hits_) return highlighter_.get();
  std::string query;
  VykMsg* cause = hits_->getQuery(query);
  if (!cause) cause = FynHighlighter::create(*this, query, false, highlighter_);
  VykReportTrouble(cause);
  return highlighter_.get();
}

unsigned FynClientDatabase::scanFlags() {
  return (decompounds() ? FynLanguageSystem::decompoundWords : 0U) |
         (schema().isIndexStemming() ? FynLanguageSystem::stemWords : 0U);
}

VykMsg* FynClientDatabase::findQueryWord(std::string_view text, std::int32_t& start, std::int32_t& end) {
  return FynFindQueryWord(queryWords_, languageSystem(), scanFlags(), text, start, end);
}

FynRecordMixin* FynClientDatabase::seekDocument(std::int32_t docid) {
  closeDocument();
  const FynReading reading(*this);
  FynView document = reading ? openDocView(docid, FynRecordMixin::PROTOCOL, "FYN_ASCII_POL") : FynView();
  if (!document.as<FynRecordMixin>()) {
    handler().internal(2510, docid);
    return nullptr;
  }
  FynView lines = FynViewClass::CreateViewOn(&handler(), FynTextLinesMixin::PROTOCOL,
                                             "FYN_ASCII_POL/FYN_DISP_POL", document);
  if (!lines.as<FynTextLinesMixin>()) {
    handler().internal(2511, docid);
    return nullptr;
  }
  if (!schema().isHideFieldLabels()) lines.as<FynTextLinesMixin>()->keepTags(true);
  document_ = std::move(document);
  lines_ = std::move(lines);
  return document_.as<FynRecordMixin>();
}

void FynClientDatabase::closeDocument() {
  lines_ = {};
  document_ = {};
}
