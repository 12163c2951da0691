// FynIndexRun: a part of an index that no longer fits into memory, sorted, on the disk until it is merged. It
// is written once from start to end and then read once.
//
//   word   u8 key length (1 to 255), key, postings as noted (fynnotedposting.h), u8 0
//   run    words in the order of their keys, u8 0
//
// The postings have minus the document, as they come by falling ids. No posting is noted as a lone 0.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "index/fynnotedposting.h"
#include "index/fynwordsource.h"
#include "platform/vyksegbinaryfile.h"

class FynIndexRun final : public FynWordSource {
 public:
  // `bufferSize` is what it takes of memory, but some KB at least.
  FynIndexRun(std::uint64_t segmentSize, std::size_t bufferSize);

  // Writes all the words, from the next one on.
  VykMsg* write(FynWordSource& words, FynInterrupt* interrupt);
  std::size_t wordCount() const { return wordCount_; }

  // Then it can be read.
  VykMsg* nextWord() override;
  VykMsg* next(const posting*& found) override;

 private:
  // Sees to it that all that can be read at once stands in the buffer.
  VykMsg* provide();

  VykSegBinaryFile file_;
  const std::size_t bufferSize_;
  std::vector<unsigned char> buffer_;  // takes no memory between writing and reading
  const unsigned char *cursor_ = nullptr, *end_ = nullptr;
  std::size_t wordCount_ = 0;
  std::string word_;
  posting noted_, found_;
  bool isInWord_ = false;
};
