// Rule files: the word characters, character maps and expansions of a language.
//
// Each logical line is a rule: up to a few numbers from 0 to 255 with blanks between them, written as in
// fynnumericliteral.h, so that a letter stands for its byte. A field may stand in double quotes. '#' begins a
// comment, '\' at the end continues the line.
#pragma once

#include <cstdint>
#include <functional>
#include <span>

#include "platform/vykerror.h"

// Calls apply(values) for each rule. The first bad one ends the reading.
VykMsg* FynReadRules(const VykString& fileName, std::size_t fewestValues, std::size_t mostValues,
                     const std::function<void(std::span<const std::uint8_t>)>& apply);
