// For tests: as much of a database as readers, views and the word functions ask for.
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "documents/components/fyndatabaseinfo.h"
#include "language/components/testing/shippedlanguage.h"
#include "platform/testing/clientmessages.h"

// Answers from its own members and opens nothing at `path`, which is only kept and given back.
// `fields()` hands out a span into the public `fieldList`: a test may change the list at any time,
// but must ask for a new span after it has grown. `set()` writes into the schema that `schema()`
// gives out, so readers and views see the value the next time they ask.
class TestDatabase : public FynDatabaseInfo {
 public:
  explicit TestDatabase(const std::string& path = "test.db", std::vector<FynField> itsFields = {},
                        const std::string& language = "english")
      : fieldList(std::move(itsFields)), path_(path), languageSystem_(makeShippedLanguage(language)) {}

  FynErrorHandler& handler() const override { return *messages_.handler(); }
  const VykString& name() const override { return name_; }
  const VykString& path() const override { return path_; }
  std::span<const FynField> fields() override { return fieldList; }
  const FynSchema& schema() const override { return *schema_; }
  FynLanguageSystem& languageSystem() override { return *languageSystem_; }

  void set(std::int32_t keyCode, std::int32_t value) { schema_->setValue(FynSchemaKey(keyCode), value); }

  std::vector<FynField> fieldList;

 private:
  // Mutable because the const `handler()` has to hand out a handler that can be written to.
  mutable ClientMessages messages_;
  VykString name_ = "test", path_;
  VykPointer<FynSchema> schema_{new FynSchema(nullptr)};
  VykPointer<FynLanguageSystem> languageSystem_;
};
