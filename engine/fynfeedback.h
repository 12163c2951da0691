// Feedback: words that documents have in common, to find more that are like them. A word counts when it is
// neither too rare nor too common in the database; the defaults file says what that means.
#pragma once

#include <string>
#include <vector>

#include "engine/fynsearcher.h"

// A word of the index, and how much it says.
struct FynFeedbackWord {
  std::string text;
  std::int32_t weight = 0;
};

// The words that stand out in the ten best documents of a query, at most so many, the best ones first.
VykMsg* FynFindFeedback(FynSearcher& searcher, const FynQueryExpression& query, std::size_t most,
                        std::vector<FynFeedbackWord>& words);

// Puts words into a query where it names documents and asks for others like them.
VykMsg* FynResolveFeedback(FynSearcher& searcher, FynQueryExpression& query);
