// Puts the hits of searches into the order of what stands in some fields of their documents.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "engine/fynclientdatabase.h"

constexpr std::size_t fynMostSortFields = 10;

// The databases must have hits; they are sorted together. Field n falls where its order is 1, and rises
// otherwise. What lacks a field comes last. Gives how many hits have a value, 0 when none has: then nothing
// changes; -1 for a failure.
std::int32_t FynSortHitsByFields(const std::vector<FynClientDatabase*>& databases, std::string_view fields,
                                 std::span<const int> orders);
