/*
 * Sorts a file of chained blocks by forming sorted runs in memory and merging them pass by pass,
 * all within the blocks the file already has. Each block read puts its number into `free_`, and
 * each block written takes the oldest number from there, so reading has to stay ahead of writing.
 * As the first block of a run is read first, it also becomes the first block of the result; that
 * is why a run is known by one number and the final chain starts at block 1. Errors and a stop by
 * `poll` travel up as false.
 */
#include "platform/qosortfile.h"

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <deque>
#include <memory>
#include <span>
#include <vector>

#include "platform/fynerrorhandler.h"
#include "platform/fynhost.h"
#include "platform/vykerror.h"
#include "platform/w32file.h"
#include "resources/fyn.h"

namespace {

// The last four bytes of a block hold the number of its follower, which leaves 8188 for records.
constexpr std::size_t blockSize = 8192;
constexpr std::size_t blockRoom = blockSize - sizeof(std::uint32_t);

std::uint32_t follower(const char* block) {
  std::uint32_t number;
  std::memcpy(&number, block + blockRoom, sizeof number);
  return number;
}

class FileSorter {
 public:
  using Compare = int (*)(void* context, const void* a, const void* b);

  FileSorter(VykAbsBinaryFile& file, std::size_t blocks, std::size_t mergeOrder, std::size_t recordSize,
             int verbosity, int (*poll)(), void* context, Compare compare)
      : file_(file),
        mergeOrder_(mergeOrder),
        recordSize_(recordSize),
        recordsPerBlock_(blockRoom / recordSize),
        verbosity_(verbosity),
        poll_(poll),
        context_(context),
        compare_(compare),
        // One more than the file has: a file without a last block is read until that fails.
        memory_(std::make_unique_for_overwrite<char[]>(std::min(mergeOrder, blocks + 1) * blockSize)),
        output_(blockSize, '\0') {
    if (verbosity != 0) return;
    std::size_t passes = 0;
    // Counts the passes by division: 4 blocks at a merge order of 3 go 4, 1, 0, which makes 2.
    // `expected_` takes every block as full, so it can exceed what is really written; sort()
    // reports it at the end to reach 100%.
    for (std::size_t left = blocks; left > 0; left /= mergeOrder) ++passes;
    VykReportInfo(VykError(FYN_SORT_PASSES, passes));
    expected_ = passes * recordsPerBlock_ * blocks;
    progress_ = FynSystemString(sortingLine);
  }

  bool sort() {
    reportProgress(0);
    if (!formRuns()) return false;
    if (verbosity_ == 2) {
      sMessage(fynInformation, "After sort phase, numfiles %d\n", runs_.size());
      sMessage(fynInformation, "numread %d written %d comp %d\n", blocksRead_, recordsWritten_, 0);
    }
    while (runs_.size() > 1) {
      if (!mergePass()) return false;
    }
    reportProgress(expected_);
    return true;
  }

 private:
  // A run that is being merged: its current block, and what is left of it.
  struct Source {
    // A source is used up when `record` equals `end`. That holds for a fresh one too, both being
    // null.
    char* block = nullptr;
    const char* record = nullptr;
    const char* end = nullptr;
  };

  bool formRuns() {
    std::vector<const char*> records;
    std::uint32_t next = 1;
    for (bool last = false; !last;) {
      if (stopped()) return false;
      const std::uint32_t first = next;
      records.clear();
      for (std::size_t i = 0; i < mergeOrder_ && !last; ++i) {
        Source source{.block = memory_.get() + i * blockSize};
        if (!read(source, next++)) return false;
        for (; source.record < source.end; source.record += recordSize_) records.push_back(source.record);
        // Only zero or not matters here: input blocks are read by counting up, and their numbers
        // are not followed.
        last = follower(source.block) == 0;
      }
      // Only pointers are sorted; the records stay in `memory_` until write() has copied them, so
      // their blocks in the file may be overwritten meanwhile. Comparing with > 0 puts the greater
      // record first.
      std::stable_sort(records.begin(), records.end(),
                       [this](const char* a, const char* b) { return compare_(context_, a, b) > 0; });
      for (const char* record : records) {
        if (!write(record)) return false;
      }
      if (!endRun()) return false;
      // An empty last block can make a round without records. Nothing was written for it, so it
      // must not count as a run.
      if (!records.empty()) runs_.push_back(first);
      reportProgress(recordsWritten_);
    }
    return true;
  }

  // Leaves a power of the merge order of runs, so that every later pass merges as many runs at a time as it
  // can. Runs at the front that need no merging for that stay as they are.
  bool mergePass() {
    // Example for a merge order of 4: 10 runs give goal 4, surplus 6 and odd 0, so the first 2
    // stay and two merges of 4 leave 4 runs. 17 runs give goal 16, surplus 1 and odd 1, so only
    // the last 2 are merged. A merge order below 2 would break both the loop and the remainder.
    std::size_t goal = 1;
    while (goal * mergeOrder_ < runs_.size()) goal *= mergeOrder_;
    // A merge of n runs leaves n - 1 runs less.
    const std::size_t surplus = runs_.size() - goal;
    const std::size_t odd = surplus % (mergeOrder_ - 1);
    std::size_t count = odd > 0 ? odd + 1 : mergeOrder_;
    std::size_t first = runs_.size() - surplus / (mergeOrder_ - 1) * mergeOrder_ - (odd > 0 ? count : 0);

    std::vector<std::uint32_t> merged(runs_.begin(), runs_.begin() + static_cast<std::ptrdiff_t>(first));
    // Only the first merge may be a smaller one. Neighbours are merged and the results keep their
    // sequence, which the order of equal records depends on.
    for (; first < runs_.size(); first += count, count = mergeOrder_) {
      if (!merge(std::span(runs_).subspan(first, count))) return false;
      merged.push_back(runs_[first]);
    }
    runs_ = std::move(merged);
    return true;
  }

  bool merge(std::span<const std::uint32_t> runs) {
    // A tournament: the leaves are the sources, and each place above holds the winner of the two below it.
    const std::size_t leaves = std::bit_ceil(runs.size());
    // Leaves beyond the number of runs keep an empty source, which loses to any source that still
    // has records.
    std::vector<Source> sources(leaves);
    std::vector<std::size_t> winners(2 * leaves);
    for (std::size_t i = 0; i < leaves; ++i) winners[leaves + i] = i;
    for (std::size_t i = 0; i < runs.size(); ++i) {
      sources[i].block = memory_.get() + i * blockSize;
      if (!read(sources[i], runs[i])) return false;
    }
    const auto play = [&](std::size_t place) {
      // A tie goes to the left, the earlier run, so equal records keep their order. A used up
      // source on the right loses even to a used up one on the left.
      const std::size_t left = winners[2 * place], right = winners[2 * place + 1];
      const Source &a = sources[left], &b = sources[right];
      const bool leftWins =
          b.record == b.end || (a.record != a.end && compare_(context_, a.record, b.record) >= 0);
      winners[place] = leftWins ? left : right;
    };
    // From the bottom up, since a place needs the winners of both places below it.
    for (std::size_t place = leaves; --place > 0;) play(place);

    for (;;) {
      const std::size_t winner = winners[1];
      Source& source = sources[winner];
      // A used up source wins only when all are used up, so the merge is complete.
      if (source.record == source.end) return endRun();
      if (stopped() || !write(source.record)) return false;
      if (recordsWritten_ % 500 == 0) reportProgress(recordsWritten_);
      source.record += recordSize_;
      if (source.record == source.end) {
        const std::uint32_t next = follower(source.block);
        // This overwrites the source's block in memory, which is possible because write() has
        // copied its last record.
        if (next != 0 && !read(source, next)) return false;
      }
      // Only the places above the changed source can have a new winner: with 4 leaves and source
      // 2, these are 3 and 1.
      for (std::size_t place = (leaves + winner) / 2; place > 0; place /= 2) play(place);
    }
  }

  bool read(Source& source, std::uint32_t number) {
    if (stopped()) return false;
    const std::uint64_t at = (std::uint64_t{number} - 1) * blockSize;
    if (file_.read(at, source.block, blockSize)) {
      sMessage(fynInternalText, "Merger/GetBlock: fseek to (%ld) or fread %ld failed\n", at, blockSize);
      return false;
    }
    ++blocksRead_;
    free_.push_back(number);
    source.record = source.block;
    source.end = source.block + recordsPerBlock_ * recordSize_;
    if (follower(source.block) == 0) {
      const auto isPadding = [](const char* record, const char* end) {
        return std::all_of(record, end, [](char c) { return c == '\0'; });
      };
      // Unused places occur only in the last block of a chain. With records of 100 bytes a block
      // has 81 places; if 3 are used, `end` moves back by 78.
      while (source.end > source.record && isPadding(source.end - recordSize_, source.end))
        source.end -= recordSize_;
    }
    return true;
  }

  bool write(const char* record) {
    // A full block waits for the next record: that record's own block has been read, so there is a free one
    // to name as the follower.
    if (filled_ == recordsPerBlock_ && !writeBlock(free_[1])) return false;
    std::memcpy(output_.data() + filled_++ * recordSize_, record, recordSize_);
    ++recordsWritten_;
    return true;
  }

  bool endRun() {
    if (filled_ > 0 && !writeBlock(0)) return false;
    // Blocks left over drop out of the chain. Kept here, they would become the first blocks of the
    // next run, whose number would then be wrong.
    free_.clear();
    return true;
  }

  bool writeBlock(std::uint32_t next) {
    // Zeros have to cover what the previous block left behind, or read() would take old records
    // for part of this run.
    std::fill(output_.begin() + static_cast<std::ptrdiff_t>(filled_ * recordSize_), output_.end(), '\0');
    std::memcpy(output_.data() + blockRoom, &next, sizeof next);
    const std::uint64_t at = (std::uint64_t{free_.front()} - 1) * blockSize;
    if (file_.write(at, output_.data(), blockSize)) {
      sMessage(fynInternalText, "Merger/PutBlock: fseek to byte (%ld) or fwrite failed\n", at);
      return false;
    }
    free_.pop_front();
    filled_ = 0;
    return true;
  }

  bool stopped() const { return poll_ && poll_() != 0; }

  void reportProgress(std::size_t written) const {
    if (expected_ > 0 && !progress_.empty()) sMessage(fynInformation, progress_, written * 100 / expected_);
  }

  VykAbsBinaryFile& file_;
  const std::size_t mergeOrder_, recordSize_, recordsPerBlock_;
  const int verbosity_;
  int (*const poll_)();
  void* const context_;
  const Compare compare_;

  std::unique_ptr<char[]> memory_;
  std::vector<std::uint32_t> runs_;  // their first blocks
  std::deque<std::uint32_t> free_;   // blocks that were read and not written since, oldest first
  std::vector<char> output_;
  std::size_t filled_ = 0;  // records in the output block

  std::size_t blocksRead_ = 0, recordsWritten_ = 0;
  std::size_t expected_ = 0;  // records written by all passes; 0 when nobody wants to know
  VykString progress_;
};

// Set while a sort runs, so that a `poll` or `compare` that starts another sort is turned away.
bool running = false;

}  // namespace

bool qoSortFile(const char* name, unsigned mergeOrder, unsigned recordSize, int verbosity, int (*poll)(),
                void* context, int (*compare)(void* context, const void* a, const void* b)) {
  if (running) {
    sMessage(fynInternal, 4333);
    VykReportWarning(VykError(FYN_SORT_CONC_USE));
    return false;
  }
  if (recordSize == 0 || recordSize > blockRoom) return false;
  // Made only after the test of `running`, as a refused call must not clear the mark of the sort
  // under way. Every later return clears it, after `file` has been destroyed.
  struct Running {
    Running() { running = true; }
    ~Running() { running = false; }
  } const mark;

  std::unique_ptr<VykAbsBinaryFile> file;
  if (VykBinaryFileOpenReadWrite(name, file)) {
    sMessage(fynInternal, 1638, name);
    return false;
  }
  VykFileOffset length;
  if (file->getLength(length) || length.magnitude() == 0) {
    sMessage(fynInternal, 1637, name);
    return false;
  }
  // Merge orders of 0 and 1 are raised to 2. A file shorter than one block counts as 0 blocks here
  // and fails at the first read.
  return FileSorter(*file, length.magnitude() / blockSize, std::max(mergeOrder, 2u), recordSize, verbosity,
                    poll, context, compare)
      .sort();
}
