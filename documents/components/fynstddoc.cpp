/*
 * Reads one document from a text file that may hold many. A tag between two '-' at the beginning
 * of a line names the field that follows, and the end tag closes the document. The constructor
 * judges from the first bytes whether the text is encrypted, and looks for the end where the keys
 * give no usable length. Lines and record pieces both come from `readText`, each with a place of
 * its own, so neither disturbs the other; raw bytes are read straight from the file.
 */
#include "documents/components/fynstddoc.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <string_view>

#include "documents/components/fyndatabaseinfo.h"
#include "documents/components/fynencrypters.h"
#include "documents/framework/fynrecordkeys.h"
#include "language/framework/fynlanguagesystem.h"
#include "platform/fynhost.h"

namespace {

// Lines are read in pieces of up to so many bytes, of which the first holds any tag.
constexpr std::int32_t lineSize = 256, longLineSize = 4096;

// Encrypted text has letters above 127 and byte 255 for a blank, and begins with no '-', for that is another
// byte, too.
bool looksEncrypted(std::string_view text) {
  // More than half of the bytes must be high, which an empty text never fulfils. Plain text in a
  // non-Latin 8-bit alphabet gets that far too, but its blanks are ordinary ones: ten high letters
  // and two blanks pass the first test and fail the last.
  const auto high = std::count_if(text.begin(), text.end(),
                                  [](char byte) { return static_cast<unsigned char>(byte) > 127; });
  return !text.starts_with('-') && 2 * high > std::ssize(text) &&
         std::count(text.begin(), text.end(), '\xFF') >= std::count(text.begin(), text.end(), ' ');
}

// What stands between a '-' at the beginning and the next one, in canonical form; empty when there is no
// such.
VykString tagIn(std::string_view line, FynDatabaseInfo& database) {
  // In "-TEXT-Call" the second '-' is at 5, and the four bytes from 1 are the tag.
  const std::size_t end = line.starts_with('-') ? line.find('-', 1) : line.npos;
  if (end == line.npos) return {};
  const VykString tag(line.substr(1, end - 1));
  const bool isAscii = std::all_of(tag.data(), tag.data() + tag.length(),
                                   [](char byte) { return static_cast<unsigned char>(byte) < 128; });
  return isAscii ? tag : database.languageSystem().canonicalName(tag);
}

bool isSame(const VykString& tag, const VykString& name) {
  // An empty tag means that there was none, so it must not match a name that is empty as well.
  return !tag.empty() && name.compareTo(tag, true) == 0;
}

}  // namespace

FynStddoc::FynStddoc(FynErrorHandler* handler, const FynRecordKeys& keys, FynDatabaseInfo* database,
                     std::int32_t docid, FynEncrypter* encrypter, bool report)
    : FynAbstractRCAReader(handler, database, docid),
      container_(FynRecordKeys::nameIn(keys.cntnr())),
      endTag_(database->languageSystem().canonicalName(FynSystemString(endTagLine))),
      start_(keys.recNumber(0)),
      length_(keys.recNumber(1)),
      line_(lineSize),
      rest_(longLineSize) {
  VykMsg* cause = file_.open(*database, container_);
  // The inner minimum keeps the unsigned subtraction from wrapping: for a beginning at 300 in a
  // file of 100 bytes, nothing is left, and the length becomes 0.
  length_ = std::min(length_, file_.length() - std::min(start_, file_.length()));
  char first[512];
  std::size_t got = 0;
  if (!cause) cause = file_.read(start_, first, sizeof first, got);
  const bool isEncrypted = looksEncrypted({first, got});
  if (isEncrypted) encrypter_ = encrypter;

  bool isTagged = true;
  constexpr std::uint32_t longest = std::numeric_limits<std::int32_t>::max();
  // A caller that wants no report is asking whether the file is of this kind, so the end tag is
  // looked for even if the length is known. Otherwise the search is needed only without a length,
  // or with one that a signed number cannot hold.
  if (!cause && (!report || length_ == 0 || length_ > longest)) cause = findEnd(isEncrypted, isTagged);
  // With `report` a document without an end tag is accepted and goes on to the end of the file;
  // without it, such a file is refused.
  if (!cause && (isTagged || report)) return;
  if (report) {
    VykReportTrouble(cause);
    handler->internal(2470, FynContainer::resolve(*database, container_));
  }
  created(false);
}

// Goes through the file by the block, and looks closer where a line begins with a '-'.
VykMsg* FynStddoc::findEnd(bool isEncrypted, bool& isTagged) {
  constexpr std::size_t firstSize = 4096, blockSize = 65536;  // most documents are small
  const std::uint32_t behind = file_.length() - std::min(start_, file_.length());
  std::string block(std::min<std::size_t>(firstSize, behind), '\0');
  length_ = behind;
  // The document's beginning counts as the beginning of a line.
  char before = '\n';
  for (std::uint32_t at = 0; at < behind;) {
    std::size_t got = 0;
    if (VykMsg* cause = file_.read(std::uint64_t{start_} + at, block.data(), block.size(), got)) return cause;
    if (got == 0) break;
    // Tags are compared in plain text, so the block is transformed before the search.
    if (isEncrypted) qoTransformBytes({block.data(), got});
    const std::string_view text = std::string_view(block).substr(0, got);

    std::size_t found = text.find('-');
    for (; found != text.npos; found = text.find('-', found + 1)) {
      const char previous = found == 0 ? before : text[found - 1];
      if (previous != '\n' && previous != '\r') continue;
      const std::string_view line = text.substr(found, lineSize);
      // Fewer than 256 bytes are left in the block, though the file goes on, so the tag may be
      // incomplete. With a '-' at 4000 of 4096, the next block is read from 4000. At `found` 0
      // that would read the same block for ever, so the line is then judged as it is.
      const bool isCut = line.size() < lineSize && at + got < behind;
      if (isCut && found > 0) break;  // the next block begins here
      if (!isEndTag(line)) continue;
      // First the beginning of the end tag's line; `skipLine` then moves the length behind that
      // line, where the next document can begin.
      length_ = at + static_cast<std::uint32_t>(found);
      isTagged = true;
      return skipLine(length_);
    }
    // Leaving the loop early means that the next block begins with a line, so its '-' must be seen
    // as one behind a line end.
    before = found == text.npos ? text.back() : '\n';
    at += static_cast<std::uint32_t>(std::min(found, got));
    block.resize(std::min<std::size_t>(blockSize, behind));
  }
  isTagged = false;
  return nullptr;
}

// Moves `at` to the beginning of the next line. Lines longer than the buffer take several turns.
VykMsg* FynStddoc::skipLine(std::uint32_t& at) {
  char piece[lineSize];
  std::size_t length = 0;
  file_.lines().seekSet(std::int64_t{start_} + at);
  do {
    if (VykMsg* cause = file_.lines().getLine(piece, sizeof piece, length)) return cause;
    at += static_cast<std::uint32_t>(length);
  } while (piece[length - 1] != '\n' && !file_.lines().atEOF());
  at = static_cast<std::uint32_t>(file_.lines().tell().value() - start_);  // a line end may have two bytes
  return nullptr;
}

bool FynStddoc::isEndTag(std::string_view line) const {
  return isSame(tagIn(line, *dbhandle()), endTag_);
}

// Gives the number of the field, from 1, or one of the marks for no tag and the end tag. `length`
// takes in both '-', 6 for "-TEXT-Call". A name that the database does not know is ordinary text,
// and its length stays 0.
std::int32_t FynStddoc::tagOf(std::string_view line, std::size_t& length) const {
  length = 0;
  const VykString tag = tagIn(line, *dbhandle());
  if (tag.empty()) return noTag;
  if (isSame(tag, endTag_)) return endTag;
  const std::span<const FynField> fields = dbhandle()->fields();
  const auto found = std::find_if(fields.begin(), fields.end(),
                                  [&](const FynField& field) { return isSame(tag, field.name); });
  if (found == fields.end()) return noTag;
  length = line.find('-', 1) + 1;
  return static_cast<std::int32_t>(found - fields.begin()) + 1;
}

const char* FynStddoc::getProtocolPolicyPairs() const {
  return "FYN_RECORD_PROTOCOL/FYN_ASCII_POL\n"
         "FYN_VYK_RECORD_PROTOCOL/FYN_ASCII_POL\n"
         "FYN_TEXT_LINES_PROTOCOL/FYN_ASCII_POL\n"
         "FYN_BLOB_PROTOCOL/FYN_RAWDATA_POL";
}

void* FynStddoc::asProtocol(const char* protocol) {
  // The cast has to come before the change to `void*`, as the base may lie at another address than
  // the object.
  if (std::string_view(protocol) == FynTextLinesMixin::PROTOCOL) return static_cast<FynTextLinesMixin*>(this);
  return FynAbstractRCAReader::asProtocol(protocol);
}

bool FynStddoc::getStorageKeys(FynRecordKeys& keys) {
  // The zero byte behind each name counts.
  const std::string container = container_ + '\0';
  keys.reset();
  keys.setPart(start_, length_);
  return keys.setClass({NAME, std::strlen(NAME) + 1}) && keys.setApp({APP, std::strlen(APP) + 1}) &&
         keys.setCntnr(std::string_view(container).substr(0, sizeof(sSTORAGEKEYtag::cntnr)));
}

bool FynStddoc::remove() {
  file_.close(true);
  return true;
}

std::int32_t FynStddoc::size() {
  // A longer document reports the limit, so the signed result never turns negative.
  return static_cast<std::int32_t>(std::min<std::uint32_t>(length_, FynTextBuffer::unlimited));
}

// Reads the line, or the part of it that fits, at `place` and moves `place` behind it. The answer
// is the field's number, 0 at the end and -1 for a failure, which leaves `place` as it was, so the
// call can be repeated.
std::int32_t FynStddoc::readText(FynTextBuffer& line, Place& place) {
  line.clear();
  if (line.capacity() < lineSize) return -1;  // there was no memory for it
  if (place.byte >= length_ || !file_) return 0;
  VykTextFile& file = file_.lines();
  file.seekSet(std::int64_t{start_} + place.byte);
  const std::size_t rest = length_ - place.byte;  // the next document may begin in the line
  std::size_t length = 0;
  // The size includes the closing zero, hence the 1: with 10 bytes left of the document, 11 are
  // offered and at most 10 are read.
  if (VykMsg* cause =
          file.getLine(line.data(), std::min(static_cast<std::size_t>(line.capacity()), rest + 1), length)) {
    if (cause->errorCode() == VYK_EOF) return 0;
    VykReportTrouble(cause);
    errHandler()->internal(4516, place.byte, container_);
    return -1;
  }
  // Before the tag is looked for, because the tags are encrypted with the text.
  if (encrypter_ && !encrypter_->decrypt({line.data(), length})) {
    errHandler()->internal(4636);
    return -1;
  }
  line.length(static_cast<std::int32_t>(length));

  std::size_t tagLength = 0;
  // In the further parts of a long line a '-' at the front is text, not the beginning of a tag.
  const std::int32_t tag = place.isInside ? noTag : tagOf(line.view(), tagLength);
  if (tag == endTag) {
    // Puts the place at the end, so each later call from it gives 0 without reading.
    place.byte = length_;
    line.clear();
    return 0;
  }
  // As many blanks as the tag had bytes, so the text behind it stays in its column and the length
  // is the same either way.
  if (!keepsTags_) std::fill_n(line.data(), tagLength, ' ');
  place.byte = static_cast<std::uint32_t>(file.tell().value() - start_);
  place.isInside = line.view().back() != '\n';
  // A line without a tag stays in the field of the last one; text in front of the first tag counts
  // as field 1.
  if (tag != noTag) place.lowerField = tag;
  return std::max(place.lowerField, 1);
}

std::int32_t FynStddoc::readLine(FynTextBuffer& line, Place& place) {
  // Goes through a buffer of its own, since `readText` refuses one that is too small to hold a
  // tag.
  const std::int32_t field = readText(line_, place);
  line.put(line_.view());
  line.data()[line.length()] = '\0';
  return field;
}

std::int32_t FynStddoc::countLines() {
  if (knownLines() < 0) {
    // Reading to the end is what makes the number known. The caller's line is restored afterwards,
    // and later calls need not read again.
    const std::int32_t current = tellLine();
    FynTextBuffer skipped(lineSize);
    while (nextLine(skipped) > 0) {
    }
    seekLine(0, current);
  }
  return knownLines();
}

bool FynStddoc::keepTags(bool keep) {
  keepsTags_ = keep;
  return true;
}

// Makes `rest_` begin at that byte of the field.
bool FynStddoc::seekRecord(std::int32_t field, std::uint32_t position) {
  // Where a field begins is not recorded, so each search starts at the beginning of the document.
  // Field 0 means just that place, with nothing read yet.
  record_ = {};
  rest_.clear();
  restField_ = 0;
  if (field == 0) return true;
  while (restField_ != field) {
    restField_ = readText(rest_, record_);
    if (restField_ <= 0) return false;
  }
  // Passes over whole pieces: with pieces of 100 and 50 bytes, position 120 is byte 20 of the
  // second. A position behind the end of the field fails.
  while (position > static_cast<std::uint32_t>(rest_.length())) {
    position -= static_cast<std::uint32_t>(rest_.length());
    if (readText(rest_, record_) != field) return false;
  }
  rest_.position(static_cast<std::int32_t>(position));
  return true;
}

std::int32_t FynStddoc::read(FynTextBuffer& piece, std::int32_t& field, std::uint32_t& position) {
  piece.clear();
  // A call that continues where the last one ended can use what is left in `rest_`; any other has
  // to search from the beginning.
  const bool goesOn = field != 0 && field == field_ && position == position_;
  if (piece.capacity() < 1 || (!goesOn && !seekRecord(field, position))) return -1;
  std::int32_t delivered = 0;
  while (piece.length() < piece.capacity()) {
    if (rest_.position() == rest_.length()) {
      const std::int32_t next = readText(rest_, record_);
      if (next < 0 && delivered == 0) return -1;
      if (next <= 0) break;
      restField_ = next;
    }
    // Text of the next field stays in `rest_` for the next call, so a piece belongs to one field
    // only.
    if (delivered != 0 && restField_ != delivered) break;
    delivered = restField_;
    const auto from = static_cast<std::size_t>(rest_.position());
    const std::string_view text =
        rest_.view().substr(from, static_cast<std::size_t>(piece.capacity() - piece.length()));
    piece.put(text);
    rest_.position(rest_.position() + static_cast<std::int32_t>(text.size()));
  }
  if (delivered == 0) return 0;
  // Positions count within a field. 50 bytes from field 2 at 100 lead to 150, but if they came
  // from field 3 its position is 50.
  position_ = (delivered == field ? position : 0) + static_cast<std::uint32_t>(piece.length());
  position = position_;
  field = field_ = delivered;
  return piece.length();
}

std::int32_t FynStddoc::read(FynTextBuffer& bytes, std::uint32_t offset) {
  bytes.clear();
  if (offset >= length_ || !file_) return 0;
  std::size_t got = 0;
  const auto room = static_cast<std::uint32_t>(bytes.capacity());
  // Gives the bytes as they stand in the file, neither decrypted nor freed of tags. The minimum
  // keeps the next document out.
  if (VykMsg* cause =
          file_.read(std::uint64_t{start_} + offset, bytes.data(), std::min(room, length_ - offset), got)) {
    VykReportTrouble(cause);
    errHandler()->internal(4145, offset, docid());
    return -1;
  }
  bytes.length(static_cast<std::int32_t>(got));
  return bytes.length();
}

// Keys that already name this format are accepted without a look at the file, unless a level above
// 3 is asked for. Everything else is decided by the general test.
int FynStddocFormat::canInstantiate(FynDatabaseInfo* database, FynRecordKeys& keys, int level) {
  constexpr int named = 3;
  const bool isNamed = FynRecordKeys::nameIn(keys.recordClass()) == FynStddoc::NAME &&
                       FynRecordKeys::nameIn(keys.app()) == FynStddoc::APP;
  return isNamed && level <= named ? named : FynFileFormat::canInstantiate(database, keys, level);
}
