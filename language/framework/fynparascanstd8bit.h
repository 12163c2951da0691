// FynParaScanStd8Bit: the paragraph scanner for which two line feeds in a row end a paragraph.
#pragma once

#include "language/framework/fynprotocols.h"

class FynParaScanStd8Bit final : public FynParagraphScanner {
 public:
  FynParaScanStd8Bit();
  FynLocale locale() const override;
  // Each line feed belongs to one marker only: three in a row are one marker and a pending half.
  Markers scanParagraphs(std::string_view text, std::size_t from, std::size_t to) const override;
  std::string_view paragraphMarker() const override { return "\n\n"; }
};
