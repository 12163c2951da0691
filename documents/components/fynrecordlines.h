// FynRecordLines: the text of a record as lines. A line ends with its line end, where the width ends, or
// with its field; a zero byte ends the line and is dropped.
#pragma once

#include "documents/components/fynlinesview.h"

class FynRecordLines : public FynLinesView {
 public:
  FynRecordLines(FynErrorHandler* handler, const char* pairs, const FynView& lower);

  std::int32_t nextField() override;  // not offered
  std::int32_t countFieldLines(std::int32_t) override { return countLines(); }
  std::int32_t countLines() override;
  std::int32_t fieldSize(std::int32_t field) override { return record_->size(field); }
  std::int32_t recordSize() override { return record_->size(); }
  bool hardCr() const override { return true; }
  std::int32_t width() const override { return width_; }
  bool setWidth(std::int32_t width) override;
  bool keepTags(bool) override { return true; }

 private:
  std::int32_t readLine(FynTextBuffer& line, Place& place) override;
  bool goTo(const Place& place) override;
  std::int32_t readPiece();

  FynVykRecordMixin* record_;
  FynTextBuffer piece_;
  // Behind the piece, as the record reads on.
  std::int32_t field_ = 0;
  std::uint32_t position_ = 0;
  std::int32_t width_ = 256;
};
