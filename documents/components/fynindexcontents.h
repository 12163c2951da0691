// FynIndexContents: hands the text of a document to the indexer, field by field, as far as the database
// indexes the fields.
//
// The text passes in pieces. What the indexer leaves of one, such as a word that may go on, comes in front of
// the next, so the index is the same whatever the pieces are.
#pragma once

#include <bitset>

#include "documents/framework/fynviewablemixin.h"

class FynIndexContents final : public FynObject, public virtual FynIndexContentsMixin {
 public:
  FynIndexContents(FynErrorHandler* handler, const FynView& lower);

  FynView createView(const char* protocol, const char* policy) override {
    return lower_->createView(protocol, policy);
  }
  const char* getProtocolPolicyPairs() const override { return "FYN_INDEX_PROTOCOL/FYN_INDEX_POL"; }
  void* asProtocol(const char* protocol) override;
  FynDatabaseInfo* dbhandle() const override { return lower_->dbhandle(); }
  std::int32_t docid() const override { return lower_->docid(); }

  std::int32_t indexContents(std::int32_t docid, FynIndexerMixin& indexer, int mode) override;

 private:
  bool isIndexed(std::int32_t field) const {
    return field > 0 && field < static_cast<std::int32_t>(indexed_.size()) &&
           indexed_[static_cast<std::size_t>(field)];
  }

  FynView lower_;
  FynVykRecordMixin* record_;
  std::bitset<256> indexed_;  // by the number of the field
};
