/*
 * Finds where the words of one query stand in a text. The query is read once, in create; a request
 * then opens a view of a document or a file, and read picks the words that the query has and lets
 * FynFindPlaces choose among them. One result is kept, with its text and options, to answer a
 * repeated request. The database is held weakly, so a request begins by asking whether it is still
 * open.
 */
#include "engine/fynhighlighter.h"

#include "documents/framework/fynrecordclass.h"
#include "engine/fynenvironment.h"
#include "query/evaluation/fynfieldset.h"
#include "query/results/fyntextsource.h"

VykMsg* FynHighlighter::create(FynSearcher& searcher, std::string_view query, bool keepStopWords,
                               std::unique_ptr<FynHighlighter>& highlighter) {
  std::unique_ptr<FynHighlighter> made(new FynHighlighter);
  made->database_ = searcher.opening();
  made->keepStopWords_ = keepStopWords;
  const auto mode = keepStopWords ? FynQueryParser::highlightingAllWords : FynQueryParser::highlighting;
  // A query that can't be read leaves the caller's highlighter as it was, since that is set only
  // at the end.
  if (VykMsg* cause = searcher.readQuery(query, mode, made->query_)) return cause;
  made->queryWords_ = FynQueryWords(made->query_, true);
  highlighter = std::move(made);
  return nullptr;
}

const FynHighlighter::Highlights* FynHighlighter::inDocument(std::int32_t docid,
                                                             const FynDocumentWords::Options& options) {
  iDB* const database = openDatabase();
  if (!database) return nullptr;
  const FynReading reading(*database);
  if (!reading || !openDatabase()) return nullptr;  // the start may have opened other files
  // The state of the index is part of the key: document 7 at state 3 gives "7", a zero byte and
  // "3", so the same document is read again once the state has changed.
  const std::string text = std::to_string(docid) + '\0' + std::to_string(database->indexState());
  if (text == text_ && options == options_) return &highlights_;
  return read(*database, database->openDocView(docid, FynTextLinesMixin::PROTOCOL, "FYN_ASCII_POL"), options,
              text);
}

const FynHighlighter::Highlights* FynHighlighter::inFile(std::string_view name,
                                                         const FynDocumentWords::Options& options,
                                                         bool readsAnew) {
  iDB* const database = openDatabase();
  if (!database) return nullptr;
  // The key is only the name, which tells nothing of a change in the file; a caller who expects
  // one has to set readsAnew.
  if (name == text_ && options == options_ && !readsAnew) return &highlights_;
  FynRecordKeys keys(&database->handler());
  if (!keys.setCntnr(std::string(name) + '\0') || !FynRecordClass::FindRecordClass(database, keys)) {
    return nullptr;
  }
  return read(*database, database->openRecordView(keys, FynTextLinesMixin::PROTOCOL, "FYN_ASCII_POL", 0),
              options, name);
}

// The lock ends with this expression, so the pointer returned keeps nothing alive. It has to be
// asked for again after a step that may end the searcher, as inDocument does after it has started
// its reading.
iDB* FynHighlighter::openDatabase() const {
  return FynFindOpenDatabase(database_.lock().get());
}

// After a failure there is nothing, and the next call tries again.
const FynHighlighter::Highlights* FynHighlighter::read(iDB& database, const FynView& view,
                                                       const FynDocumentWords::Options& options,
                                                       std::string_view text) {
  highlights_.clear();
  text_.clear();
  if (!view) return nullptr;
  FynDocumentWords words(database,
                         {options.fields, options.keepStopWords || keepStopWords_, options.displaysAll},
                         [this](std::string_view word) {
                           return queryWords_.has(word) ? FynDocumentWords::keep : FynDocumentWords::pass;
                         });
  FynInterrupt interrupt = database.client().interrupt();
  std::vector<const FynDocumentWords::Word*> found;
  VykMsg* cause = words.read(*view.as<FynTextLinesMixin>(), &interrupt);
  // Who is interrupted gets what was found until then.
  const bool isInterrupted = VykResultCode(cause) == VYK_INTERRUPT;
  // An interrupt goes on to the search for places, whose outcome replaces its message; after
  // another failure the search is left out.
  if (!cause || isInterrupted)
    cause = FynFindPlaces(query_, FynSearchedFields(database.settings()), words, found);
  if (cause) {
    VykReportTrouble(cause);
    return nullptr;
  }
  for (const FynDocumentWords::Word* word : found) highlights_.push_back({word->place, word->textPlace});
  // These are the options as the caller gave them, without keepStopWords_ mixed in, so that the
  // next call can compare its own with them.
  options_ = options;
  // An interrupted result is handed out once but not marked as complete: text_ stays empty, and
  // the same request reads again.
  if (!isInterrupted) text_ = text;
  return &highlights_;
}
