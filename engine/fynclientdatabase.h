// FynClientDatabase: a database as a client has it in hand: with the hits of the last search, the document
// that is being read, and the places that the functions of the API remember between calls.
#pragma once

#include <cstdint>
#include <memory>
#include <set>
#include <string>
#include <string_view>

#include "database/idb.h"
#include "engine/fyndictionarycursor.h"
#include "engine/fynheirfile.h"
#include "query/evaluation/fynindexsource.h"
#include "query/language/fynquerytokenstream.h"
#include "query/results/fynhitlist.h"
#include "query/results/fynquerywords.h"
#include "query/results/fynsearchdomain.h"

class FynDocHeaderSource;
class FynEnvironment;
class FynHighlighter;
class FynThesaurusFile;

// A word of the index, and how much it says.
struct FynFeedbackWord {
  std::string text;
  std::int32_t weight = 0;
};

class FynClientDatabase final : public iDB, private FynQueryReferences {
 public:
  FynClientDatabase(FynEnvironment& environment, const VykString& name, const VykString& path,
                    const VykString& definitionFile);
  ~FynClientDatabase() override;

  FynEnvironment& environment() const { return environment_; }
  // For what lives on its own and needs the database: it points to nothing once this is closed.
  std::weak_ptr<FynClientDatabase> opening();
  bool open(FynMode mode, const char* password) override;
  bool create(const FynSchemaElt& settings, const char* password, bool noPageSets) override;
  bool close() override;

  // The hits become the current ones, and the search joins the history. Gives their number, or -1 for a
  // failure.
  std::int32_t search(std::string_view query, bool ranked);
  // Finds the words of the last search in documents; null before the first one.
  FynHighlighter* hitHighlighter();
  VykMsg* readQuery(std::string_view text, FynQueryParser::Mode mode, FynQueryExpression& query);
  // As texts and queries are scanned for this index.
  unsigned scanFlags();
  // The same, apart from the current hits, the history and the domain. Needs a transaction.
  VykMsg* findHits(std::string_view query, FynDynArrayPointer& hits);
  VykMsg* collect(const FynQueryExpression& query, FynDynArrayPointer& hits);
  VykMsg* collect(const FynQueryExpression& query, FynDynArrayPointer& hits, FynInterrupt interrupt);
  // Null before the first search.
  FynHitList* hits() const { return hits_.get(); }
  // The first word in a text that the last search was for: see `FynFindQueryWord`.
  VykMsg* findQueryWord(std::string_view text, std::int32_t& start, std::int32_t& end);

  // Makes a document the current one, and gives its record; null when it can't be read.
  FynRecordMixin* seekDocument(std::int32_t docid);
  void closeDocument();
  // The lines of the current document; null when there is none.
  FynTextLinesMixin* lines() const { return lines_.as<FynTextLinesMixin>(); }

  // What a list of hits shows for a document; null when the settings name nothing that there is.
  FynDocHeaderSource* headers() const { return headers_.get(); }

  FynSearchDomain domain;
  FynHeirFile hierarchy{true};  // the one beside the database, if it has one
  FynView references;           // lines of the document whose references are read
  FynDictionaryCursor words;
  std::int32_t fieldCursor = 0;     // the field that is handed out next, counted from 0
  std::int32_t documentCursor = 0;  // in the list of all documents
  std::set<std::string> newKeys;    // of documents that this transaction has added or replaced by key
  // Words that would widen a query, the best ones first.
  struct Expansion {
    bool isThere = false;
    std::vector<FynFeedbackWord> words;
    std::size_t cursor = 0;
    const FynFeedbackWord* current() const { return cursor < words.size() ? &words[cursor] : nullptr; }
  } expansion;

 private:
  bool earlierSearch(std::int32_t number, Search& search) override;
  bool synonyms(std::string_view word, std::string& query) override;

  // Files beside the database, which works without them.
  void openCompanions();
  VykMsg* openThesaurus();
  VykMsg* openHeaders();

  bool applyDomain(FynDynArrayPointer& hits) const;
  void replaceHits(VykPointer<FynHitList> hits);

  FynEnvironment& environment_;
  std::unique_ptr<FynQueryParser> parser_;
  FynSearchMemory memory_;
  std::uint32_t memoryIsOf_ = 0;  // the state of the index
  FynQueryWords queryWords_;      // of the last search
  VykPointer<FynHitList> hits_;
  std::unique_ptr<FynHighlighter> highlighter_;  // for the current hits
  FynView document_, lines_;
  std::unique_ptr<FynThesaurusFile> thesaurus_;
  std::unique_ptr<FynDocHeaderSource> headers_;
  std::shared_ptr<FynClientDatabase> self_;  // while it is open
};
