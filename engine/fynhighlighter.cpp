#include "engine/fynhighlighter.h"

#include "documents/framework/fynrecordclass.h"
#include "query/evaluation/fynfieldset.h"
#include "query/results/fyntextsource.h"
#include "resources/fyn.h"

VykMsg* FynHighlighter::create(FynClientDatabase& database, std::string_view query, bool keepStopWords,
                               std::unique_ptr<FynHighlighter>& highlighter) {
  std::unique_ptr<FynHighlighter> made(new FynHighlighter);
  made->database_ = database.opening();
  made->keepStopWords_ = keepStopWords;
  const FynReading reading(database);
  if (!reading) return VykError(VYK_CANNOT_READ, database.mainFile());
  const auto mode = keepStopWords ? FynQueryParser::highlightingAllWords : FynQueryParser::highlighting;
  if (VykMsg* cause = database.readQuery(query, mode, made->query_)) return cause;
  highlighter = std::move(made);
  return nullptr;
}

const FynHighlighter::Highlights* FynHighlighter::inDocument(std::int32_t docid,
                                                             FynDocumentWords::Fields fields,
                                                             bool displaysAll) {
  const std::string text = std::to_string(docid) + (displaysAll ? "+" : "-") + std::to_string(fields);
  if (text == text_) return &highlights_;
  text_.clear();
  const std::shared_ptr<FynClientDatabase> database = database_.lock();
  VykMsg* cause = database ? nullptr : VykError(FYN_NOT_OPEN, "");
  if (!cause) {
    const FynReading reading(*database);
    const FynView view =
        reading ? database->openDocView(docid, FynTextLinesMixin::PROTOCOL, "FYN_ASCII_POL") : FynView();
    if (!view) return nullptr;
    cause = read(*database, view, fields, displaysAll);
  }
  if (!cause) text_ = text;
  VykReportTrouble(cause);
  return cause ? nullptr : &highlights_;
}

const FynHighlighter::Highlights* FynHighlighter::inFile(std::string_view name,
                                                         FynDocumentWords::Fields fields) {
  const std::string text = std::string(name) + '/' + std::to_string(fields);
  if (text == text_) return &highlights_;
  text_.clear();
  const std::shared_ptr<FynClientDatabase> database = database_.lock();
  if (!database) return nullptr;
  FynRecordKeys keys(&database->handler());
  if (!keys.setCntnr(std::string(name) + '\0') || !FynRecordClass::FindRecordClass(database.get(), keys))
    return nullptr;
  const FynView view = database->openRecordView(keys, FynTextLinesMixin::PROTOCOL, "FYN_ASCII_POL", 0);
  if (!view || read(*database, view, fields, true)) return nullptr;
  text_ = text;
  return &highlights_;
}

// An interrupted reading has the words up to there, and is not kept.
VykMsg* FynHighlighter::read(FynClientDatabase& database, const FynView& view,
                             FynDocumentWords::Fields fields, bool displaysAll) {
  highlights_.clear();
  FynDocumentWords words;
  FynInterrupt interrupt = database.client().interrupt();
  const FynDocumentWords::Options options = {fields, keepStopWords_, displaysAll};
  if (VykMsg* cause = words.read(*view.as<FynTextLinesMixin>(), database, options, &interrupt)) return cause;
  std::vector<const FynDocumentWords::Word*> found;
  if (VykMsg* cause = FynFindPlaces(query_, FynSearchedFields(database.settings()), words, found))
    return cause;
  for (const FynDocumentWords::Word* word : found) highlights_.push_back({word->place, word->textPlace});
  return nullptr;
}
