// What a piece of a query is: an expression, or text that was typed or pasted as it stands.
//
// A query is cut at its blanks, quotation marks and parentheses into runs. A run is an expression when each
// operator in it stands where it can mean something: "whal*", "year>1850", "near/3", "=". Any other run is
// text, like "page?t=5", "<b>Title</b>", "SECTION_NOT_FOUND" and "john@title.com": nothing in it asks for
// anything, and its words stand side by side. So one misplaced operator makes text of the whole run, or of
// what a field is compared with, as in "email=bob@site.com".
//
// An installation can spell the operators in other ways: only their codes count here.
#pragma once

#include <cstddef>
#include <span>

#include "query/language/fynquerytoken.h"

// Returns how many tokens of the run are an expression: what is behind them is text. The operators have their
// codes, and so have the names of fields beside them.
std::size_t FynExpressionLength(std::span<const FynQueryToken> run);
