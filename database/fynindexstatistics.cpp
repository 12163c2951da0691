/*
 * Measures in one pass and tells in another. The measuring methods fill the members: files_ with
 * the free pages, words_ and others_ with the storage of lists, space_ with that of the B-trees.
 * The telling methods only read them and format rows through line. measure has to succeed before
 * tell, because tellSummary uses the page managers that measureFiles stores, and since it adds to
 * the totals, an object is good for one measurement.
 */
#include "database/fynindexstatistics.h"

#include <algorithm>

#include "index/fynindexwords.h"
#include "platform/fynerrorhandler.h"

namespace {

// Right-aligned in 16 places, in groups of three digits.
std::string grouped(std::int64_t number) {
  // Commas go in from the right, so that the places still to come don't shift: 1234567 becomes
  // 1234,567 and then 1,234,567. A text longer than 16 places is kept whole and pushes its row to
  // the right.
  std::string text = std::to_string(number < 0 ? -number : number);
  for (std::size_t at = text.size(); at > 3;) text.insert(at -= 3, 1, ',');
  if (number < 0) text.insert(0, 1, '-');
  return std::string(16 - std::min<std::size_t>(text.size(), 16), ' ') + text;
}
std::string grouped(std::uint64_t number) {
  // With two overloads, a 32-bit unsigned number would be ambiguous; that is why callers widen
  // such numbers to std::uint64_t first.
  return grouped(static_cast<std::int64_t>(number));
}

std::uint64_t percent(std::uint64_t part, std::uint64_t whole) {
  // Rounds down. An empty whole counts as 1, so that 0 of 0 gives 0 and not a division by zero.
  return part * 100 / std::max<std::uint64_t>(whole, 1);
}

// The most postings in a bucket: 1, 2, ... 9, 10, 20, ... 90, 100, ...
std::uint64_t highestCount(std::size_t bucket) {
  // Nine buckets share a unit: bucket 8 gives 9, bucket 9 gives 10, bucket 17 gives 90 and bucket
  // 18 gives 100.
  std::uint64_t unit = 1;
  for (std::size_t i = bucket / 9; i > 0; --i) unit *= 10;
  return (bucket % 9 + 1) * unit;
}

std::uint64_t allocated(const FynBTreeFile::Space& space) {
  // The first term is widened so that the sum of root, nodes and leaves is made in 64 bits.
  return std::uint64_t{space[0].pageBytes} + space[1].pageBytes + space[2].pageBytes;
}

}  // namespace

template <typename... Arguments>
void FynIndexStatistics::line(std::string_view format, const Arguments&... arguments) const {
  database_.handler().information(format, arguments...);
}

void FynIndexStatistics::Lists::addPage(std::uint32_t size, std::uint32_t free) {
  Pages& alike = pages[size];
  ++alike.count;
  alike.freeBytes += free;
  freeBytes += free;
  pageBytes += size;
}

void FynIndexStatistics::Lists::addPiece(const FynPostingsValue& piece) {
  postings += static_cast<std::uint32_t>(piece.count);
  ++(piece.kind == FynPostingsValue::small ? small : medium);
  // Only a medium piece is counted with a page of its own; a small one adds to the postings and to
  // its number.
  if (piece.kind == FynPostingsValue::medium) addPage(piece.page.size, piece.slack);
}

VykMsg* FynIndexStatistics::Lists::add(FynPostingList& list) {
  const FynPostingsValue& value = list.value();
  if (value.kind != FynPostingsValue::large) {
    addPiece(value);
    return nullptr;
  }
  std::vector<FynPostingsValue> pieces;
  std::uint32_t used = 0;
  // Read before anything is counted, so that a large list whose pieces can't be read leaves the
  // totals as they were.
  if (VykMsg* cause = list.pieces(pieces, used)) return cause;
  ++large;
  // The page with the directory of a large list counts too. Its pieces are then added like lists
  // of their own, so the numbers of smalls and mediums include them.
  addPage(value.page.size, value.page.size - used);
  children += pieces.size();
  ++largeByChildren[std::min(pieces.size(), largeByChildren.size() - 1)];
  for (const FynPostingsValue& piece : pieces) addPiece(piece);
  return nullptr;
}

VykMsg* FynIndexStatistics::measure() {
  // measureSpace has to come last: it builds the used bytes from the pages that the words and the
  // other lists have added up.
  if (VykMsg* cause = measureFiles()) return cause;
  measureWords();
  measureLists();
  measureSpace();
  return nullptr;
}

VykMsg* FynIndexStatistics::measureFiles() {
  const auto storageFiles = database_.storageFiles();
  for (std::size_t i = 0; i < files_.size(); ++i) {
    File& file = files_[i];
    file.pages = storageFiles[i];
    // Several of the three may be one file. If the postings and the dictionary share one and the
    // locations have their own, the owners are 0, 0 and 2. Only an owner gets free pages and
    // overhead, or they would count twice.
    file.owner = static_cast<std::size_t>(std::ranges::find(storageFiles, file.pages) - storageFiles.begin());
    if (file.owner != i) continue;
    if (VykMsg* cause = file.pages->pageSetStats(file.sets)) return cause;
    for (const FynPageStats& set : file.sets) {
      file.free += std::uint64_t{set.size} * set.free;
      file.overhead += set.overhead;
    }
  }
  return nullptr;
}

void FynIndexStatistics::measureWords() {
  FynIndexWords words(database_.index());
  do {
    VykMsg* trouble = words.next();
    if (!trouble && !words.key().empty()) {
      // Counted before the word is measured, so a word with unreadable postings is still among the
      // keys.
      ++wordCount_;
      trouble = measureWord(words.key(), words.value());
      if (trouble) line("Trouble with word %s\n", database_.wordOf(words.key()));
    }
    VykReportInfo(trouble);
  } while (!words.key().empty());
}

VykMsg* FynIndexStatistics::measureWord(std::string_view key, std::string_view value) {
  const auto count = static_cast<std::uint32_t>(database_.index().count(value));
  // Finds the first bucket whose highest count is enough: 25 postings go past 20 into the bucket
  // up to 30. The last bucket also takes whatever is greater than its own limit.
  std::size_t bucket = 0;
  while (bucket + 1 < countBuckets && highestCount(bucket) < count) ++bucket;
  ++wordsByCount_[bucket];

  std::unique_ptr<FynPostingList> list;
  if (VykMsg* cause = database_.index().postings(value, nullptr, list)) return cause;
  keyBytes_ += key.size();
  valueBytes_ += value.size();
  ++keySizes_[key.size()];
  ++valueSizes_[value.size()];
  smallValueSizes_[value.size()] += list->value().kind == FynPostingsValue::small;
  return words_.add(*list);
}

void FynIndexStatistics::measureLists() {
  for (int number = 0; number < 256; ++number) {
    std::string_view value;
    // A failed search ends the loop, while trouble within one list is reported and the next one
    // follows.
    if (VykMsg* cause = database_.index().find(FynInvFile::listKey(number), value))
      return VykReportInfo(cause);
    if (!value.empty()) VykReportInfo(measureList(number, value));
  }
}

VykMsg* FynIndexStatistics::measureList(int number, std::string_view value) {
  std::unique_ptr<FynPostingList> list;
  if (VykMsg* cause = database_.index().postings(value, nullptr, list)) return cause;
  if (VykMsg* cause = others_.add(*list)) return cause;
  if (number > 0) {
    numbers_[number] = list->total();
    return nullptr;
  }
  const posting* p = nullptr;
  VykMsg* cause = list->next(p);
  // In list 0 the position holds the length of a document, so the sum is the number of words. If
  // the list can't be read to its end, hasLengths_ stays false and tell leaves the line out.
  for (; !cause && p; cause = list->next(p)) length_ += p->position;
  hasLengths_ = !cause;
  documents_ = list->total();
  return cause;
}

void FynIndexStatistics::measureSpace() {
  VykReportInfo(database_.index().dictionary().spaceStats(space_[0]));
  database_.locations().spaceStats(space_[1], space_[2], space_[3], space_[4]);
  // Three of the trees that belong to the locations are counted with the file of the postings;
  // only the last one is counted with the file of the locations.
  files_[0].used = words_.pageBytes + others_.pageBytes + allocated(space_[1]) + allocated(space_[2]) +
                   allocated(space_[3]);
  files_[1].used = allocated(space_[0]);
  files_[2].used = allocated(space_[4]);
}

void FynIndexStatistics::tell() const {
  tellWords();
  tellPages();
  tellCounts();
  tellSpace();
  if (hasLengths_) line("\nU reports %ld records and %ld words\n", documents_, length_);
  for (const auto& [field, count] : numbers_) line("Field %ld has %ld numbers\n", field, count);
  // others_ also has the list of lengths, so its pages are part of these figures.
  line("\nNumerics used %s and allocated %s\n", grouped(others_.pageBytes - others_.freeBytes),
       grouped(others_.pageBytes));
  line("\nDefault file free space\n");
  line("     page size           count     total bytes        overhead\n");
  tellFreePages(files_[0]);
  constexpr const char* titles[] = {"", "\nDict file free space\n", "\nLoc file free space\n"};
  for (std::size_t i = 1; i < files_.size(); ++i) {
    // A file that is the same as an earlier one has no free pages of its own to tell.
    if (files_[i].owner != i) continue;
    line(titles[i]);
    tellFreePages(files_[i]);
  }
  tellSummary();
}

void FynIndexStatistics::tellWords() const {
  const std::uint64_t used = words_.pageBytes - words_.freeBytes;
  line("\n%s keys\n", grouped(wordCount_));
  line("%s postings\n", grouped(words_.postings));
  line("%s smalls\n", grouped(words_.small));
  line("%s mediums\n", grouped(words_.medium));
  line("%s larges\n", grouped(words_.large));
  line("%s large children\n", grouped(words_.children));
  line("%s page waste\n", grouped(words_.freeBytes));
  line("%s page used (%ld%%)\n", grouped(used), percent(used, words_.pageBytes));
  line("%s page alloc\n", grouped(words_.pageBytes));
  line("%s total value size\n", grouped(valueBytes_));
  line("%s total key size\n", grouped(keyBytes_));

  // Longer keys and values have no row in these two tables, but they are in the totals above.
  constexpr std::size_t longestTold = 99;
  line("\n%10s%14s%14s\n", "Value Size", "Smalls", "Others");
  for (std::size_t size = 0; size <= longestTold; ++size) {
    if (valueSizes_[size] == 0) continue;
    line("%10d%s%s\n", size, grouped(std::uint64_t{smallValueSizes_[size]}),
         grouped(std::uint64_t{valueSizes_[size]}));
  }
  line("\nKey Sizes\n");
  for (std::size_t size = 0; size <= longestTold; ++size) {
    if (keySizes_[size] > 0) line("%s have size %2d\n", grouped(std::uint64_t{keySizes_[size]}), size);
  }
  line("\n");
  for (std::size_t count = 0; count < words_.largeByChildren.size(); ++count) {
    const std::uint64_t lists = words_.largeByChildren[count];
    if (lists > 0) line("%s larges have %ld kids\n", grouped(lists), count);
  }
}

void FynIndexStatistics::tellPages() const {
  line("\n     %9s       %9s       %9s       %9s       %9s    %5s\n", "Page Size", "Count", "Total", "Used",
       "Waste", "Used");
  for (const auto& [size, pages] : words_.pages) {
    // Three pages of 4096 bytes with 1288 free make 12288 in total and 11000 used, which is told
    // as 89%.
    const std::uint64_t total = size * pages.count, used = total - pages.freeBytes;
    line("%s%s%s%s%s %5ld%%\n", grouped(std::uint64_t{size}), grouped(pages.count), grouped(total),
         grouped(used), grouped(pages.freeBytes), percent(used, total));
  }
}

void FynIndexStatistics::tellCounts() const {
  const auto lowest = [](std::size_t bucket) { return bucket == 0 ? 1 : highestCount(bucket - 1) + 1; };
  // As if each word had as many postings as the middle of its bucket.
  const auto postingsIn = [&](std::size_t bucket) {
    // The bucket from 21 to 30 has the middle 25, so 4 words in it count as 100 postings. Up to 10
    // a bucket has a single count, and the result is exact.
    return wordsByCount_[bucket] * ((lowest(bucket) + highestCount(bucket)) / 2);
  };
  std::uint64_t allPostings = 0, words = 0, postings = 0;
  // The sum is needed before the first row, because both percentages run up from row to row and
  // reach 100 in the last one.
  for (std::size_t i = 0; i < countBuckets; ++i) allPostings += postingsIn(i);
  line("\nPosting Counts\n");
  for (std::size_t i = 0; i < countBuckets; ++i) {
    if (wordsByCount_[i] == 0) continue;
    words += wordsByCount_[i];
    postings += postingsIn(i);
    line("%s -%s : %s = %3ld%% %3ld%%\n", grouped(lowest(i)), grouped(highestCount(i)),
         grouped(wordsByCount_[i]), percent(postings, allPostings), percent(words, wordCount_));
  }
}

void FynIndexStatistics::tellSpace() const {
  // The names follow the order in which measureSpace fills space_.
  constexpr const char* files[] = {"Dict", "Clas", "App", "Cont", "Loc"};
  constexpr const char* levels[] = {"Root", "Node", "Leaf"};
  line("\n%9s%14s%14s%14s%14s%14s\n", "", "Entries", "Alloc", "Value", "Key", "Used");
  for (std::size_t file = 0; file < space_.size(); ++file) {
    for (std::size_t level = 0; level < std::size(levels); ++level) {
      const FynBTreeSpace& space = space_[file][level];
      const std::uint32_t used = space.pageBytes - space.freeBytes;
      const auto column = [](std::uint32_t number) { return grouped(std::uint64_t{number}); };
      line("%4s %s%14s%14s%14s%14s%14s(%ld%%)\n", files[file], levels[level], column(space.keys),
           column(space.pageBytes), column(space.valueBytes), column(space.keyBytes), column(used),
           percent(used, space.pageBytes));
    }
  }
}

void FynIndexStatistics::tellFreePages(const File& file) const {
  std::uint64_t count = 0;
  for (const FynPageStats& set : file.sets) {
    // Sizes without free pages or overhead are left out; the totals below come from measureFiles.
    if (set.free == 0 && set.overhead == 0) continue;
    count += set.free;
    line("%s%s%s%s\n", grouped(std::uint64_t{set.size}), grouped(std::uint64_t{set.free}),
         grouped(std::uint64_t{set.size} * set.free), grouped(std::uint64_t{set.overhead}));
  }
  line("totals :      %s%s%s\n", grouped(count), grouped(file.free), grouped(file.overhead));
}

void FynIndexStatistics::tellSummary() const {
  const auto tellRow = [&](std::string_view label, auto column) {
    std::string columns[3];
    for (std::size_t i = 0; i < files_.size(); ++i) columns[i] = column(i);
    line("%s%s   %s   %s\n", label, columns[0], columns[1], columns[2]);
  };
  const auto accounted = [&](std::size_t i) { return files_[i].used + files_[i].free + files_[i].overhead; };
  // Asked for when the summary is told, not when the files are measured, so a file that grows in
  // between shows more bytes unaccounted for.
  const auto length = [&](std::size_t i) { return files_[i].pages->length().magnitude(); };
  const std::string none(16, ' ');

  tellRow("\nUsed space :                ", [&](std::size_t i) { return grouped(files_[i].used); });
  tellRow("Free space :                ", [&](std::size_t i) { return grouped(files_[i].free); });
  tellRow("Free space overhead :       ", [&](std::size_t i) { return grouped(files_[i].overhead); });
  tellRow("total space accounted for : ", [&](std::size_t i) { return grouped(accounted(i)); });
  tellRow("Actual space is             ",
          [&](std::size_t i) { return files_[i].owner == i ? grouped(length(i)) : none; });
  tellRow("Bytes un accounted for :    ", [&](std::size_t i) {
    if (files_[i].owner != i) return none;
    // Signed, because more may be accounted for than the file is long. What the files sharing it
    // use is taken off as well: with owners 0, 0 and 2 the first column loses the sums of the
    // first two, and the second stays blank.
    auto rest = static_cast<std::int64_t>(length(i));
    for (std::size_t other = 0; other < files_.size(); ++other) {
      if (files_[other].owner == i) rest -= static_cast<std::int64_t>(accounted(other));
    }
    return grouped(rest);
  });
}
