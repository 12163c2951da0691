/*
 * Ties to each opening of a database what a client needs with it: searcher, source of headers,
 * session, hits and current document. openCompanions() prepares a new set and close() an empty
 * one, and both hand it to replaceCompanions(), which lets go of the old document and hits first.
 * search() makes its hits current, and hitHighlighter() is built from them when first asked for.
 */
#include "engine/fynclientdatabase.h"

#include "engine/fyndocheadersource.h"
#include "engine/fynenvironment.h"
#include "engine/fynhighlighter.h"
#include "platform/fynhost.h"
#include "resources/fyn.h"

FynClientDatabase::FynClientDatabase(FynEnvironment& environment, const VykString& name,
                                     const VykString& path, const VykString& definitionFile)
    : iDB(environment, name, path, definitionFile), environment_(environment) {}

FynClientDatabase::~FynClientDatabase() {
  closeForGood();
  // The history lives on, and hit lists in it point back here through `owner`.
  environment_.history().forget(this);
}

void FynClientDatabase::closeForGood() {
  take();
  // Must come before the close, which keeps the companions as long as a transaction runs.
  if (inTransaction()) abort();
  FynClientDatabase::close();
}

bool FynClientDatabase::take() {
  // The client is marked along with the database, but only the database decides the result.
  FynApiCall::take(environment_.user);
  return FynApiCall::take(user_);
}

void FynClientDatabase::openCompanions() {
  auto searcher = std::make_shared<FynSearcher>(*this, environment_.history());
  // Trouble with the thesaurus or the headers is only a warning, so the database opens without
  // them.
  VykReportWarning(searcher->openThesaurus());
  std::unique_ptr<FynDocHeaderSource> headers;
  VykReportWarning(openHeaders(headers));
  Session begun;
  const VykString contents = path() + ".hir";
  if (!VykFileExists(contents.c_str()) && !begun.hierarchy.open(contents, givenPath() + ".hir"))
    handler().internal(2852, contents);

  replaceCompanions(std::move(searcher), std::move(headers), std::move(begun));
}

VykMsg* FynClientDatabase::openHeaders(std::unique_ptr<FynDocHeaderSource>& headers) {
  const FynSchemaElt setting = schema().value(SCHEMA_KEY_HitList);
  if (setting.isEmpty()) return VykError(FYN_NOHITLIST, name());
  const VykString file = setting.at(2).string();
  headers = FynDocHeaderSource::MakeInstance(*this, setting.at(1).number(), file);
  return headers ? nullptr : VykError(FYN_NOCREATEHITLIST, name(), file);
}

void FynClientDatabase::replaceCompanions(std::shared_ptr<FynSearcher> searcher,
                                          std::unique_ptr<FynDocHeaderSource> headers, Session begun) {
  closeDocument();
  // Also drops the highlighter, which was made with the old searcher, before that searcher is
  // replaced below.
  replaceHits({});
  environment_.history().releaseHits(this);  // whoever opens it next may not have found them
  headers_ = std::move(headers);
  session = std::move(begun);
  searcher_ = std::move(searcher);
}

bool FynClientDatabase::close() {
  if (!inTransaction()) replaceCompanions({}, {}, {});
  return iDB::close();
}

std::int32_t FynClientDatabase::search(std::string_view text, bool ranked) {
  const FynReading reading(*this);
  if (!reading) return -1;
  FynHistoryList& history = environment_.history();
  VykPointer<FynHitList> found(new FynHitList(history.queries(), ranked));
  FynDynArrayPointer hits;
  VykMsg* cause = found->setQuery(text);
  // The first failure skips the remaining steps. Nothing has been stored by then, so the earlier
  // hits stay current and the history doesn't get the query.
  if (!cause) cause = searcher_->findHits(text, hits);
  if (!cause && !applyDomain(hits)) cause = VykError(VYK_MEMORY);
  if (cause) {
    VykReportTrouble(cause);
    handler().internal(4074, path());
    return -1;
  }
  found->owner = this;
  found->value = 1;
  found->setHits(std::move(hits));
  // Comes before the move, which leaves `found` empty; from then on the history and the database
  // share one list.
  history.append(found);
  replaceHits(std::move(found));
  return hits_->size();
}

bool FynClientDatabase::applyDomain(FynDynArrayPointer& hits) const {
  const std::int32_t before = qoDynArrayCount(*hits);
  // The caller takes false to mean that memory ran out.
  if (!session.domain.filter(hits)) return false;
  const std::int32_t after = qoDynArrayCount(*hits);
  // The application hears of it only when the domain took hits away: 12 reduced to 5 is told as 5,
  // while 12 that stay 12 are not mentioned.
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

FynHighlighter* FynClientDatabase::hitHighlighter() {
  // Kept until the hits change. After a failure it is still null, so the next call tries again.
  if (highlighter_ || !hits_) return highlighter_.get();
  std::string query;
  VykMsg* cause = hits_->getQuery(query);
  if (!cause) cause = FynHighlighter::create(*searcher_, query, false, highlighter_);
  VykReportTrouble(cause);
  return highlighter_.get();
}

FynRecordMixin* FynClientDatabase::seekDocument(std::int32_t docid) {
  // Closed first, so after a failure no document is current. The members are set only once both
  // views exist, so there are never lines without a document.
  closeDocument();
  FynView document = openDocView(docid, FynRecordMixin::PROTOCOL, "FYN_ASCII_POL");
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
  // The lines are a view on the document, so they go first.
  lines_ = {};
  document_ = {};
}
