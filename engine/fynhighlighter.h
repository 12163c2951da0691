// FynHighlighter: finds where the words of a query stand in a document, or in a file outside of the database.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/fynsearcher.h"
#include "query/results/fyndocumentwords.h"

class FynHighlighter {
 public:
  struct Highlight {
    FynPlace place;
    FynTextPlace textPlace;
  };
  using Highlights = std::vector<Highlight>;

  // With `keepStopWords` those of the query are words like others.
  static VykMsg* create(FynSearcher& searcher, std::string_view query, bool keepStopWords,
                        std::unique_ptr<FynHighlighter>& highlighter);

  // In the order of the text. They stand until the next call, which may ask for the same ones again at no
  // cost. Null, and a message, when the text can't be read, or when the database was closed or has got other
  // files.
  const Highlights* inDocument(std::int32_t docid, const FynDocumentWords::Options& options = {});
  const Highlights* inFile(std::string_view name, const FynDocumentWords::Options& options, bool readsAnew);

 private:
  FynHighlighter() = default;
  iDB* openDatabase() const;
  const Highlights* read(iDB& database, const FynView& view, const FynDocumentWords::Options& options,
                         std::string_view text);

  std::weak_ptr<iDB> database_;
  FynQueryExpression query_;
  FynQueryWords queryWords_;
  bool keepStopWords_ = false;
  std::string text_;  // what the highlights are of; empty for none
  FynDocumentWords::Options options_;
  Highlights highlights_;
};
