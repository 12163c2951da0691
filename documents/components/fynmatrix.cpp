/*
 * Reads a table of words from a stream and looks cells up by column and row key. `MatrixReader`
 * goes through the text once, in the order sizes, column keys, row keys, cells, since each step
 * needs the counts from the first. The lookups turn keys into indexes by binary search, so both
 * lists of keys must ascend; `get` then checks the indexes and picks the cell.
 */
#include "documents/components/fynmatrix.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>

#include "platform/fynerrorhandler.h"
#include "platform/qostream.h"
#include "platform/qostring.h"

namespace {

constexpr std::size_t largestCell = 255;

// Reads a text item by item. A function that fails reports why.
class MatrixReader {
 public:
  explicit MatrixReader(std::FILE* stream) : stream_(stream) {}

  bool read(FynMatrix& matrix) {
    std::size_t rows = 0, columns = 0;
    // The first step that fails ends the chain, so one failure is reported once.
    return readSizes(matrix.cellSize, rows, columns) && readKeys(matrix.columnKeys, columns, 1774) &&
           readKeys(matrix.rowKeys, rows, 1776) && readCells(matrix, rows * columns);
  }

 private:
  static bool fail(std::int32_t number) {
    sMessage(fynInternal, number);
    return false;
  }

  bool readSizes(std::size_t& cellSize, std::size_t& rows, std::size_t& columns) {
    char line[256];
    // More may follow the mark on its line.
    if (!qoReadLine(line, sizeof line, stream_) || !std::string_view(line).starts_with("FYN_MATRIX")) {
      return fail(1780);
    }
    if (!qoReadLine(line, sizeof line, stream_)) return fail(1771);
    unsigned sizes[3];
    // Nine digits at most keep each number within 32 bits. All three must stand on this one line.
    if (std::sscanf(line, "%9u %9u %9u", &sizes[0], &sizes[1], &sizes[2]) != 3) {
      sMessage(fynInternal, 1772, line);
      return false;
    }
    if (sizes[0] > largestCell) {
      sMessage(fynInternal, 1781, line, largestCell);
      return false;
    }
    cellSize = sizes[0], rows = sizes[1], columns = sizes[2];
    return true;
  }

  // The width 256 and the closing zero fill `word_` exactly. A longer word is cut to 256
  // characters, still more than the 255 a cell can have, so `readCells` refuses it.
  bool readWord() { return std::fscanf(stream_, "%256s", word_) == 1; }

  // Keys and cells take no more memory than the text gives a reason for.
  bool readKeys(std::vector<std::int32_t>& keys, std::size_t count, std::int32_t missing) {
    while (keys.size() < count) {
      if (!readWord() || !qoIsDecimal(word_)) return fail(missing);
      keys.push_back(std::atoi(word_));
    }
    return true;
  }

  bool readCells(FynMatrix& matrix, std::size_t count) {
    while (matrix.cells.size() < count) {
      if (!readWord() || std::strlen(word_) > matrix.cellSize) return fail(1778);
      matrix.cells.emplace_back(word_);
    }
    return true;
  }

  std::FILE* stream_;
  char word_[largestCell + 2];  // one character more shows that a word is too long
};

using Keys = std::vector<std::int32_t>;

std::size_t firstNotBelow(const Keys& keys, std::int32_t key) {
  return static_cast<std::size_t>(std::ranges::lower_bound(keys, key) - keys.begin());
}

bool get(const FynMatrix& matrix, std::size_t column, std::int32_t rowKey, std::string& word) {
  const std::size_t row = firstNotBelow(matrix.rowKeys, rowKey);
  // A column key beyond the last gives an index equal to the count, and so does a row key.
  if (column >= matrix.columnKeys.size() || row == matrix.rowKeys.size()) return false;
  word = matrix.cells[row * matrix.columnKeys.size() + column];
  return true;
}

}  // namespace

std::unique_ptr<FynMatrix> qoMatrixLoad(std::FILE* stream) {
  // Kept so that a caller can try to read something else from the same place after a failure.
  const off_t start = ::ftello(stream);
  try {
    auto matrix = std::make_unique<FynMatrix>();
    if (MatrixReader(stream).read(*matrix)) return matrix;
  } catch (const std::bad_alloc&) {
    sMessage(fynInternal, 1773);
  }
  ::fseeko(stream, start, SEEK_SET);
  return nullptr;
}

bool qoMatrixSet(FynMatrix& matrix, std::int32_t columnKey, std::int32_t rowKey, std::string_view word) {
  const std::size_t column = firstNotBelow(matrix.columnKeys, columnKey);
  const std::size_t row = firstNotBelow(matrix.rowKeys, rowKey);
  // The search also stops at the next larger key, so equality is tested: setting never falls back
  // on a neighbour.
  const bool exists = column < matrix.columnKeys.size() && matrix.columnKeys[column] == columnKey &&
                      row < matrix.rowKeys.size() && matrix.rowKeys[row] == rowKey;
  if (!exists || word.size() > matrix.cellSize) return false;
  matrix.cells[row * matrix.columnKeys.size() + column] = word;
  return true;
}

bool qoMatrixGetNear(const FynMatrix& matrix, std::int32_t columnKey, std::int32_t rowKey,
                     std::string& word) {
  // In front of the first column lies none: what is one less than 0 is beyond all.
  const auto above = std::ranges::upper_bound(matrix.columnKeys, columnKey);
  // With columns 10, 20 and 30, the key 25 has index 2 above it, so column 1, that of 20, is
  // taken. An equal key gives its own column.
  return get(matrix, static_cast<std::size_t>(above - matrix.columnKeys.begin()) - 1, rowKey, word);
}

bool qoMatrixGetAbove(const FynMatrix& matrix, std::int32_t columnKey, std::int32_t rowKey,
                      std::string& word) {
  // Here 25 leads to index 2, the column of 30.
  return get(matrix, firstNotBelow(matrix.columnKeys, columnKey), rowKey, word);
}
