// From a query to its hits.
#pragma once

#include "query/evaluation/fynqueryexpression.h"

// Every document that the query finds, the newest first, with its score: by its own length, or as if all had
// the usual one. The array keeps `mostInMemory` hits in memory. A search that the application interrupts has
// the hits that it found until then.
VykMsg* FynCollectHits(const FynQueryExpression& query, const FynFieldSet& fields, FynQuerySource& source,
                       bool countsLengths, std::int32_t mostInMemory, FynDynArrayPointer& hits);
