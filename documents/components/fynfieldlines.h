// Views of the lines of some fields: those with a certain mark. Lines are counted as if the others weren't
// there.
#pragma once

#include <array>
#include <limits>

#include "documents/components/fyndatabaseinfo.h"
#include "documents/components/fynlinesview.h"

// Every line of these fields.
class FynDisplayView : public FynLinesView {
 public:
  FynDisplayView(FynErrorHandler* handler, const char* pairs, const FynView& lower, bool FynField::*mark);

  // Looks at the marks anew.
  bool rewind() override;
  bool seekField(std::int32_t field) override;
  std::int32_t countFieldLines(std::int32_t field) override;
  std::int32_t countLines() override { return knownLines() >= 0 ? knownLines() : lines_->countLines(); }
  std::int32_t fieldSize(std::int32_t field) override { return lines_->fieldSize(field); }
  std::int32_t recordSize() override { return lines_->recordSize(); }
  bool hardCr() const override { return lines_->hardCr(); }
  std::int32_t width() const override { return lines_->width(); }
  bool setWidth(std::int32_t width) override { return !lines_->setWidth(width) || rewind(); }
  bool keepTags(bool keep) override { return lines_->keepTags(keep); }

 protected:
  std::int32_t readLine(FynTextBuffer& line, Place& place) override;
  bool goTo(const Place& place) override;

  FynTextLinesMixin& lines() { return *lines_; }
  bool isShown(std::int32_t field) const {
    return field > 0 && static_cast<std::size_t>(field) <= shown_.size() &&
           shown_[static_cast<std::size_t>(field) - 1];
  }

 private:
  FynTextLinesMixin* lines_;
  bool FynField::*mark_;
  std::array<bool, 255> shown_{};
};

// Lines to show beside a hit, such as titles or references: those that aren't blank, without what is blank at
// their beginning, and within limits.
class FynSummaryView : public FynDisplayView {
 public:
  static constexpr std::int32_t unlimited = std::numeric_limits<std::int32_t>::max();
  struct Limits {
    std::int32_t scanned;  // lines beneath that are looked at
    std::int32_t lines = unlimited;
    std::int32_t run = unlimited;  // lines of one field that follow one another
  };

  FynSummaryView(FynErrorHandler* handler, const char* pairs, const FynView& lower, bool FynField::*mark,
                 const Limits& limits)
      : FynDisplayView(handler, pairs, lower, mark), limits_(limits) {}

 private:
  std::int32_t readLine(FynTextBuffer& line, Place& place) override;
  bool goTo(const Place& place) override;

  Limits limits_;
  std::int32_t scanned_ = 0, run_ = 0;
};
