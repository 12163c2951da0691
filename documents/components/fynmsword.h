// FynMSWord: reads word-processor documents that keep their text in one stretch.
//
//   0    u16 identifier, u16 version    pairs of them that are accepted stand in the defaults file
//   10   u16 flags                      4: saved in parts, so the text may be incomplete
//   24   u32 where the text starts
//   52   u32 its length
//
// Such a text has a line for each paragraph; a line is broken at the first blank from its 70th byte on.
#pragma once

#include "documents/components/fynwordperfect.h"

class FynMSWord : public FynWordPerfect5_1 {
 public:
  static constexpr const char *NAME = "FynMSWord", *APP = "FynMSWord";
  static constexpr int MOST_LEVEL = 3, NOT_MADE = 4339;

  FynMSWord(FynErrorHandler* handler, const FynRecordKeys& keys, FynDatabaseInfo* database,
            std::int32_t docid, FynEncrypter*, bool report);

 private:
  VykMsg* decode(State& state, std::string& text) override;

  std::uint32_t textEnd_ = 0;
};
