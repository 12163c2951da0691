// FynSeekableLines: text that is read forwards, line by line, and can be gone about in nevertheless. Places
// that were passed are remembered every 50 lines, so that going back costs about as many lines to read again.
//
// Who has less room than a line takes gets it in pieces. It stays one line, and the current one, until the
// last of them.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "documents/framework/fynviewablemixin.h"

class FynSeekableLines : public virtual FynTextLinesMixin {
 public:
  bool rewind() override { return restore({}); }
  std::int32_t nextLine(FynTextBuffer& line) override;
  std::int32_t seekLine(int whence, std::int32_t offset) override;
  std::int32_t tellLine() const override { return rest_.empty() ? place_.line : previous_.line; }
  bool seekField(std::int32_t field) override;
  std::int32_t nextField() override;
  std::int32_t tellField() const override { return place_.field; }
  std::int32_t tellByte() const override { return static_cast<std::int32_t>(place_.byte - rest_.size()); }

 protected:
  // Where the next line begins: its number, the field of the one before, and what it takes to read on.
  struct Place {
    std::int32_t line = 0, field = 0;
    std::int32_t lowerField = 0;
    std::uint32_t lowerPosition = 0, byte = 0;
    bool isInside = false;  // the line goes on from the one before
  };

  // As nextLine, with room for the width; the place is that of the line, and is moved on by what this reads.
  virtual std::int32_t readLine(FynTextBuffer& line, Place& place) = 0;
  // Makes the next `readLine` begin there; false for a failure.
  virtual bool goTo(const Place& place) = 0;

  // -1 until the end has been read.
  std::int32_t knownLines() const { return lineCount_; }
  bool restore(const Place& place);
  // Goes to the beginning and forgets the places and the number of lines: they may be others now.
  bool beginAnew();

 private:
  std::int32_t nextWhole(FynTextBuffer& line);

  Place place_, previous_;
  std::string rest_;  // of the line before the place
  std::int32_t lineCount_ = -1;
  std::vector<Place> passed_;  // the first line of each stretch that has been read
};

// What the views have in common that give text as lines.
class FynLinesView : public FynObject, public FynSeekableLines {
 public:
  FynView createView(const char* protocol, const char* policy) override {
    return lower_->createView(protocol, policy);
  }
  const char* getProtocolPolicyPairs() const override { return pairs_; }
  void* asProtocol(const char* protocol) override;
  FynDatabaseInfo* dbhandle() const override { return lower_->dbhandle(); }
  std::int32_t docid() const override { return lower_->docid(); }

 protected:
  FynLinesView(FynErrorHandler* handler, const char* pairs, const FynView& lower)
      : FynObject(handler), lower_(lower), pairs_(pairs) {}

 private:
  FynView lower_;
  const char* pairs_;
};
