// Takes a text apart word by word, for callers that want one at a time and keep the place themselves.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "language/framework/fynlanguagesystem.h"

// Finds the next word from `position` on. `word` becomes its text with a zero byte behind it; where the word
// was split, its parts follow one another, each with its zero byte. It becomes empty when no further word
// stands in the text. `position` moves behind the word, or to the end of the text.
//
// The flags are those of FynLanguageSystem::scanTokens. The cost is that of the word and of a little text
// behind it, however long the text is.
VykMsg* FynNextWord(FynLanguageSystem& languageSystem, std::string_view text, std::size_t& position,
                    unsigned flags, std::string& word);
