// FynClientDatabase: a database as a client has it in hand: with the hits of the last search, the document
// that is being read, and the places that the functions of the API remember between calls. All this goes with
// the opening that it was made for. The history of the client outlives it, without the hits.
#pragma once

#include <cstdint>
#include <memory>
#include <set>
#include <string>
#include <string_view>

#include "engine/fynapicall.h"
#include "engine/fyndictionarycursor.h"
#include "engine/fynfeedback.h"
#include "engine/fynheirfile.h"
#include "engine/fynsearcher.h"
#include "query/results/fynhitlist.h"
#include "query/results/fynsearchdomain.h"

class FynDocHeaderSource;
class FynEnvironment;
class FynHighlighter;

class FynClientDatabase final : public iDB {
 public:
  FynClientDatabase(FynEnvironment& environment, const VykString& name, const VykString& path,
                    const VykString& definitionFile);
  ~FynClientDatabase() override;

  bool close() override;
  // Also in a transaction, which is aborted. Callbacks of the call that runs can't open it again.
  void closeForGood();

  // Keeps it, and its client, for the call that runs. False in a callback of a call that has it.
  bool take();

  // Of an open database.
  FynSearcher& searcher() const { return *searcher_; }
  // The hits become the current ones, and the search joins the history. Gives their number, or -1 for a
  // failure.
  std::int32_t search(std::string_view query, bool ranked);
  // Finds the words of the last search in documents; null before the first one.
  FynHighlighter* hitHighlighter();
  // Null before the first search.
  FynHitList* hits() const { return hits_.get(); }
  void forgetHits() { replaceHits({}); }

  // Makes a document the current one, and gives its record; null when it can't be read.
  FynRecordMixin* seekDocument(std::int32_t docid);
  void closeDocument();
  // The lines of the current document; null when there is none.
  FynTextLinesMixin* lines() const { return lines_.as<FynTextLinesMixin>(); }

  // What a list of hits shows for a document; null when the settings name nothing that there is.
  FynDocHeaderSource* headers() const { return headers_.get(); }

  // Words that would widen a query, the best ones first.
  struct Expansion {
    bool isThere = false;
    std::vector<FynFeedbackWord> words;
    std::size_t cursor = 0;
    const FynFeedbackWord* current() const { return cursor < words.size() ? &words[cursor] : nullptr; }
  };
  // What the functions of the API remember from one call to the next.
  struct Session {
    FynSearchDomain domain;
    FynHeirFile hierarchy{true};  // the one beside the database, if it has one
    FynView references;           // lines of the document whose references are read
    FynDictionaryCursor words;
    std::int32_t field = 0;         // the one that is handed out next, counted from 0
    std::int32_t document = 0;      // in the list of all documents
    std::set<std::string> newKeys;  // of documents that this transaction has added or replaced by key
    Expansion expansion;
  } session;

 private:
  // The searcher, and files beside the database, which works without them.
  void openCompanions() override;
  VykMsg* openHeaders(std::unique_ptr<FynDocHeaderSource>& headers);
  void replaceCompanions(std::shared_ptr<FynSearcher> searcher, std::unique_ptr<FynDocHeaderSource> headers,
                         Session begun);

  bool applyDomain(FynDynArrayPointer& hits) const;
  void replaceHits(VykPointer<FynHitList> hits);

  FynEnvironment& environment_;
  FynApiCall::User user_ = 0;
  std::shared_ptr<FynSearcher> searcher_;
  VykPointer<FynHitList> hits_;
  std::unique_ptr<FynHighlighter> highlighter_;  // for the current hits
  FynView document_, lines_;
  std::unique_ptr<FynDocHeaderSource> headers_;
};
