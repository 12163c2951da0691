/*
 * Builds a file of linked, equally long records from an outline, and moves a cursor through such a
 * file. `create` makes the whole file in memory before it writes anything. After `open` has
 * checked the header, records are fetched by number through `read`, which also checks their links.
 * The cursor is `path_`, with one entry for each level from the first down; `next`, `seek`,
 * `seekEntry` and `find` change it, and closing the file empties it.
 */
#include "engine/fynheirfile.h"

#include <algorithm>
#include <charconv>
#include <string>

#include "platform/fynerrorhandler.h"
#include "platform/fynpackedbuffer.h"
#include "platform/qostream.h"
#include "schema/fyndeffile.h"

namespace {

constexpr std::string_view magic = "FYN_HEIR";
constexpr std::int32_t version = 1;
constexpr std::size_t headerSize = 128, linksSize = 12, recordSize = linksSize + FynHeirFile::entrySize;
// Counted from 0: the columns take up 132 to 138 and 139 to 145, which leaves 146 for the mark.
constexpr std::size_t firstColumn = 132, lastColumn = 139, columnWidth = 7;
constexpr std::size_t bufferSize = 4096;

// Gives 0 where no number stands or where it is too large, because from_chars then leaves the
// variable alone. It doesn't skip blanks either, so the word is cut out first.
std::int32_t numberIn(std::string_view text) {
  text = FynTakeWord(text);
  std::int32_t number = 0;
  std::from_chars(text.data(), text.data() + text.size(), number);
  return number;
}

// Five entries on two levels give "FYN_HEIR 1 147 5 1 5 2", filled up with zeros. Without entries
// the number of the first is 0, too.
std::string headerOf(std::size_t count, std::size_t levels) {
  std::string header(magic);
  const std::size_t first = count > 0 ? 1 : 0;
  for (const std::size_t number :
       {std::size_t{version}, std::size_t{FynHeirFile::entrySize}, count, first, count, levels}) {
    header += ' ' + std::to_string(number);
  }
  header.resize(headerSize);
  return header;
}

}  // namespace

std::int32_t FynHeirFile::Entry::firstDocument() const {
  return numberIn({data.data() + firstColumn, columnWidth});
}
std::int32_t FynHeirFile::Entry::lastDocument() const {
  return numberIn({data.data() + lastColumn, columnWidth});
}

std::int32_t FynHeirFile::create(const VykString& outline, const VykString& file) {
  FynTextLines lines;
  if (lines.read(outline)) {
    sMessage(fynInternal, 2866, outline);
    return -1;
  }
  std::vector<Entry> entries;
  std::vector<std::uint32_t> path;  // the last entry on each level
  std::size_t levels = 0;
  for (std::string_view line; lines.next(line);) {
    const std::size_t level = line.empty() ? 0 : static_cast<std::size_t>(line[0] - '0');
    // A line may go one level deeper than the line before, or back up to any level; the first must
    // be on level 1. A character below '0' wraps around to a huge number and is refused here as
    // well.
    if (level < 1 || level > std::min<std::size_t>(path.size() + 1, mostLevels)) {
      sMessage(fynInternal, 1077, static_cast<std::int32_t>(level),
               static_cast<std::int32_t>(path.size() + 1));
      sMessage(fynInternal, 2867, outline);
      return -1;
    }
    Entry& entry = entries.emplace_back();
    entry.number = static_cast<std::uint32_t>(entries.size());
    line = line.substr(1, entrySize);
    std::fill(std::ranges::copy(line, entry.data.begin()).out, entry.data.end(), ' ');
    // `path` still belongs to the line before, so the links must be set before it is cut. Levels
    // 1, 2, 2, 1 make entry 2 the first child of 1, entry 3 the next of 2, and entry 4 the next of
    // 1. It holds numbers because pointers wouldn't survive the growth of `entries`.
    if (level <= path.size()) {
      entries[path[level - 1] - 1].next = entry.number;
    } else if (level > 1) {
      entries[path.back() - 1].firstChild = entry.number;
    }
    path.resize(level - 1);
    entry.parent = path.empty() ? 0 : path.back();
    path.push_back(entry.number);
    levels = std::max(levels, level);
  }

  std::string bytes = headerOf(entries.size(), levels);
  for (const Entry& entry : entries) {
    for (const std::uint32_t link : {entry.parent, entry.firstChild, entry.next}) bytes += qoPackedU32(link);
    bytes.append(entry.data.data(), entry.data.size());
  }
  if (qoReplaceFile(file.c_str(), bytes)) {
    sMessage(fynInternal, 2865, file);
    return -1;
  }
  return static_cast<std::int32_t>(entries.size());
}

bool FynHeirFile::open(const VykString& path, const VykString& name) {
  close();
  name_ = name;
  if (VykBinaryFileOpenRead(path.c_str(), file_)) {
    sMessage(fynInternal, 1072, name);
    return false;
  }
  buffer_ = std::make_unique<VykFileBuffer>(*file_, bufferSize, 0);
  if (readHeader()) return true;
  sMessage(fynInternal, 1073, name);
  close();
  return false;
}

void FynHeirFile::close() {
  path_.clear();
  // The buffer works on the file, so it goes first.
  buffer_.reset();
  file_.reset();
}

bool FynHeirFile::readHeader() {
  const auto fail = [](std::int32_t number) {
    sMessage(fynInternal, number);
    return false;
  };
  std::string header(headerSize, '\0');
  VykFileOffset length;
  if (file_->getLength(length) || file_->read(0, header.data(), headerSize)) return fail(1092);
  std::string_view rest(header.c_str());
  const auto next = [&rest] { return numberIn(FynTakeWord(rest)); };
  if (FynTakeWord(rest) != magic) return fail(1094);
  if (next() != version) return fail(1095);
  const std::int32_t size = next();
  // Skips the number of entries; the number of records, further on, is the one that counts.
  next();
  const std::int32_t first = next(), count = next();
  levels_ = next();
  // How many whole records the file has room for: 923 bytes hold (923 - 128) / 159 = 5. A header
  // that claims more is refused, which catches a file that was cut off.
  const std::int64_t room = (length.value() - std::int64_t{headerSize}) / std::int64_t{recordSize};
  if (size != entrySize || count < 0 || count > room || first < 0 || first > count || levels_ < 0 ||
      levels_ > mostLevels) {
    sMessage(fynInternal, 1093, header.c_str());
    return false;
  }
  first_ = static_cast<std::uint32_t>(first);
  count_ = static_cast<std::uint32_t>(count);
  return true;
}

bool FynHeirFile::read(std::uint32_t number, Entry& entry) {
  unsigned char links[linksSize];
  std::size_t got = 0;
  // Records count from 1: number 3 lies at 128 + 2 * 159 = 446. The number is checked before
  // anything is read there.
  const std::int64_t at = std::int64_t{headerSize} + std::int64_t{recordSize} * (std::int64_t{number} - 1);
  bool isRead = isOpen() && number >= 1 && number <= count_ && !buffer_->read(at, links, linksSize, got) &&
                !buffer_->read(at + std::int64_t{linksSize}, entry.data.data(), entrySize, got);
  if (isRead) {
    FynPackedBuffer record(links);
    qoPackGetU32(qoPackGetU32(qoPackGetU32(record, entry.parent), entry.firstChild), entry.next);
    entry.number = number;
    // Links lead forward, so that every way through them ends.
    const auto isForward = [number](std::uint32_t link) { return link == 0 || link > number; };
    // A parent must come earlier, so that the climb in `seekEntry` ends, too.
    isRead = entry.parent < number && isForward(entry.firstChild) && isForward(entry.next);
  }
  if (!isRead) {
    sMessage(fynInternal, 1105, static_cast<std::int64_t>(number), static_cast<std::int64_t>(count_));
  }
  return isRead;
}

// 0 is the regular end of a chain and gives false without a message. The path must already end one
// level above the new entry.
bool FynHeirFile::push(std::uint32_t number) {
  Entry entry;
  if (number == 0 || !read(number, entry)) return false;
  path_.push_back(entry);
  return true;
}

// The pointer leads into `path_` and holds until the cursor moves.
const FynHeirFile::Entry* FynHeirFile::current(std::int32_t level) const {
  const bool isThere = level >= 1 && static_cast<std::size_t>(level) <= path_.size();
  return isThere ? &path_[static_cast<std::size_t>(level) - 1] : nullptr;
}

bool FynHeirFile::next(std::int32_t level) {
  const Entry* entry = current(level);
  if (!entry) return false;
  // Copied before the path is cut, which takes the entry away. After the last sibling nothing is
  // current on this level, and that ends the loop in `find`.
  const std::uint32_t number = entry->next;
  path_.resize(static_cast<std::size_t>(level) - 1);
  return push(number);
}

bool FynHeirFile::seek(std::int32_t level, std::int32_t n) {
  if (level < 1 || level > levels_) {
    sMessage(fynInternal, 1098, level, levels_);
    return false;
  }
  const Entry* parent = current(level - 1);
  if (level > 1 && !parent) {
    sMessage(fynInternal, 1086, level - 1);
    return false;
  }
  // Children hang on the last piece of a text that goes on, so the cursor on the level above moves
  // there first. Each step replaces the entry, and `parent` has to be fetched again.
  while (parent && parent->goesOn() && parent->next != 0) {
    if (!next(level - 1)) return false;
    parent = current(level - 1);
  }
  // Has to be read before the cut, while `parent` is still to be relied on by the code below.
  const std::uint32_t first = parent ? parent->firstChild : first_;
  path_.resize(static_cast<std::size_t>(level) - 1);
  bool isThere = n >= 0 && push(first);
  for (; isThere && n > 0; --n) isThere = next(level);
  return isThere;
}

std::int32_t FynHeirFile::seekEntry(std::uint32_t number) {
  // Collected apart, so that a failure leaves the cursor where it was. For levels 1, 2, 2, 1,
  // entry 3 gives the path 1, 3 and the level 2.
  std::vector<Entry> path;
  do {
    Entry entry;
    if (path.size() == static_cast<std::size_t>(levels_) || !read(number, entry)) return 0;
    path.insert(path.begin(), entry);
    number = entry.parent;
  } while (number != 0);
  path_ = std::move(path);
  return static_cast<std::int32_t>(path_.size());
}

// Goes down one level at a time and takes the first sibling there that covers the document. For
// document 12, an entry for 1 to 20 with children for 1 to 10 and 11 to 20 leads to the second
// child. Where no sibling fits, the path of the level above remains; if even the first level has
// none, the cursor is emptied and the result is 0.
std::int32_t FynHeirFile::find(std::int32_t docid) {
  std::vector<Entry> deepest;
  for (std::int32_t level = 1; docid > 0 && level <= levels_ && seek(level, 0); ++level) {
    while (current(level) && !current(level)->covers(docid)) next(level);
    if (!current(level)) break;
    deepest = path_;
  }
  path_ = std::move(deepest);
  return static_cast<std::int32_t>(path_.size());
}
