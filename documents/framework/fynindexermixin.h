// FynIndexerMixin: where the text of documents goes to be indexed, or to be taken out of the index again.
#pragma once

#include <cstdint>

#include "platform/export.h"
#include "platform/fyntextbuffer.h"

class FYN_EXPORT FynIndexerMixin {
 public:
  // What `mode` says.
  enum Mode { add = 0, remove = 1 };

  virtual ~FynIndexerMixin() = default;

  virtual std::int32_t wordsAdded() const = 0;
  virtual std::int32_t wordsDeleted() const = 0;
  virtual std::int32_t recordsAdded() const = 0;
  virtual std::int32_t recordsDeleted() const = 0;
  std::int32_t recordsProcessed() const { return recordsAdded() + recordsDeleted(); }

  // Takes the words of a piece of a field from the text's position on, and moves the position behind what it
  // took. Without `whole` a last word that may go on in the next piece stays: hand it on in front of that
  // one. Gives the number of words, or -1 for a failure.
  virtual std::int32_t indexText(std::int32_t docid, int field, int mode, bool whole,
                                 FynTextBuffer& text) = 0;
  // A number that a search for values finds in the field.
  virtual VykMsg* indexNumber(std::int32_t value, std::int32_t docid, int field, int mode) = 0;

  // A whole document went in, with so many words; or out.
  virtual VykMsg* recordIndexed(std::int32_t length, std::int32_t docid) = 0;
  virtual VykMsg* recordRemoved(std::int32_t docid) = 0;
  // Writes everything to the index.
  virtual VykMsg* flush() = 0;

 protected:
  FynIndexerMixin() = default;
  FynIndexerMixin(const FynIndexerMixin&) = default;
  FynIndexerMixin& operator=(const FynIndexerMixin&) = default;
};
