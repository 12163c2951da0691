// FynMatrix: a table of short words under a number for each column and each row, read from a text file:
//
//   FYN_MATRIX
//   8 2 3                   the longest word (at most 255), the rows, the columns
//   10 20 30                a number for each column, ascending
//   1 5                     and for each row
//   red green blue          the words, row by row
//   one two three
//
// Blanks and line ends separate them; behind the second line a line may end anywhere.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

struct FynMatrix {
  std::size_t cellSize = 0;
  std::vector<std::int32_t> columnKeys, rowKeys;
  std::vector<std::string> cells;  // row by row
};

// Null, with the stream where it was, when no whole matrix stands there; why is reported.
std::unique_ptr<FynMatrix> qoMatrixLoad(std::FILE* stream);

// False when there is no such column or row, or the word is too long.
bool qoMatrixSet(FynMatrix& matrix, std::int32_t columnKey, std::int32_t rowKey, std::string_view word);
// The word of the first row that isn't below the key, and of the last column that isn't above it (Near) or
// the first that isn't below it (Above). False when there is none.
bool qoMatrixGetNear(const FynMatrix& matrix, std::int32_t columnKey, std::int32_t rowKey, std::string& word);
bool qoMatrixGetAbove(const FynMatrix& matrix, std::int32_t columnKey, std::int32_t rowKey,
                      std::string& word);
