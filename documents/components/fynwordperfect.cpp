/*
 * Turns word-processor codes into plain text on demand: read() asks goTo() for the window around a
 * position, goTo() has decode() fill it, and decode() takes its bytes from the block that
 * bytesAt() keeps. The list of window starts grows as reading gets further, and an earlier window
 * is decoded again from its recorded state. The document's end and the text's start must be set
 * before anything is decoded. The text's length comes from the keys or from meeting an empty
 * window, which size() brings about if need be.
 */
#include "documents/components/fynwordperfect.h"

#include <algorithm>
#include <cstring>

#include "platform/fynerrorhandler.h"

namespace {

// Adds what has a number in one of the format's character sets, if it is a letter or sign that texts know.
void addCharacter(unsigned char set, unsigned char number, std::string& text) {
  // Those that follow one another, in ISO 8859-1, with the number of the first.
  constexpr struct {
    unsigned char set, first;
    std::string_view characters;
  } runs[] = {
      {1, 9, "'''"},
      {1, 23, "\xDF"},
      {1, 26,
       "\xC1\xE1\xC2\xE2\xC4\xE4\xC0\xE0\xC5\xE5\xC6\xE6\xC7\xE7\xC9\xE9\xCA\xEA\xCB\xEB\xC8\xE8\xCD\xED\xCE"
       "\xEE\xCF\xEF\xCC\xEC\xD1\xF1\xD3\xF3\xD4\xF4\xD6\xF6\xD2\xF2\xDA\xFA\xDB\xFB\xDC\xFC\xD9\xF9"},
      {1, 75, "\xFF\xC3\xE3"},
      {1, 80, "\xD8\xF8\xD5\xF5\xDD\xFD\xD0\xF0\xDE\xFE"},
      {4, 5, "\xB6\xA7\xA1\xBF\xAB\xBB\xA3\xA5"},
      {4, 17, "\xBD\xBC\xA2"},
      {4, 22, "\xAE\xA9"},
      {4, 25, "\xBE"},
      {4, 27, "'''\"\"\"--"},
  };
  for (const auto& run : runs) {
    // Number 63 of set 1 is 37 behind 26 and gives \xF6. Number 8 lies below 9, wraps to a huge
    // value and fails the size test. A number in no run adds nothing.
    const std::size_t at = std::size_t{number} - run.first;  // beyond all runs for what comes before
    if (run.set == set && at < run.characters.size()) text += run.characters[at];
  }
}

}  // namespace

FynWordPerfect5_1::FynWordPerfect5_1(FynErrorHandler* handler, const char* name, const char* app,
                                     const FynRecordKeys& keys, FynDatabaseInfo* database, std::int32_t docid,
                                     bool report)
    : FynAbstractRCAReader(handler, database, docid, "FYN_RECORD_POLICY"),
      name_(name),
      app_(app),
      container_(FynRecordKeys::nameIn(keys.cntnr())),
      start_(keys.recNumber(0)),
      textLength_(keys.recNumber(2)),
      windows_(1) {
  if (file_.open(*database, container_)) {
    if (report) handler->internal(4107, FynContainer::resolve(*database, container_), "rb");
    created(false);
    return;
  }
  // A start behind the file's end leaves 0 bytes instead of a wrapped difference. In a file of
  // 1000 bytes, start 512 leaves 488, and a length of 0 or 600 in the keys puts the end at 1000
  // either way.
  const std::uint32_t behind = file_.length() - std::min(start_, file_.length());
  const std::uint32_t length = keys.recNumber(1);
  end_ = start_ + (length == 0 ? behind : std::min(length, behind));
}

FynWordPerfect5_1::FynWordPerfect5_1(FynErrorHandler* handler, const FynRecordKeys& keys,
                                     FynDatabaseInfo* database, std::int32_t docid, FynEncrypter*,
                                     bool report)
    : FynWordPerfect5_1(handler, NAME, APP, keys, database, docid, report) {
  if (!created()) return;
  constexpr std::size_t headerSize = 12;
  // The second length is spelled out because a zero byte ends the text and would otherwise be
  // lost.
  constexpr std::string_view signature = "\xFFWPC", kind("\x01\x0A\x00", 3);
  std::string_view header;
  const bool isRead = !bytesAt(start_, headerSize, header) && header.size() == headerSize;
  if (isRead && header.starts_with(signature) && header.substr(8, 3) == kind && (header[11] & ~1) == 0) {
    // A start beyond the document is cut to its end, which makes the text empty.
    textStart(start_ + std::min(littleEndian(header.substr(4, 4)), end_ - start_));
    return;
  }
  // 4110 is for a header that was read but does not match, 4109 for one that is too short or could
  // not be read.
  if (report) handler->internal(isRead ? 4110 : 4109, container_);
  created(false);
}

std::uint32_t FynWordPerfect5_1::littleEndian(std::string_view bytes) {
  std::uint32_t number = 0;
  // Goes from the last byte down, so 03 00 gives 3. Without the cast, a byte from 0x80 on could be
  // negative and set all higher bits.
  for (std::size_t i = bytes.size(); i-- > 0;) number = number << 8 | static_cast<unsigned char>(bytes[i]);
  return number;
}

bool FynWordPerfect5_1::getStorageKeys(FynRecordKeys& keys) {
  keys.reset();
  keys.setRecNumbers({start_, end_ - start_, textLength_});
  return keys.setClass(name_) && keys.setApp(app_) && keys.setCntnr(container_);
}

VykMsg* FynWordPerfect5_1::bytesAt(std::uint32_t at, std::size_t most, std::string_view& bytes) {
  constexpr std::size_t blockSize = 4096;
  bytes = {};
  // No bytes and no error is how callers learn of the end.
  if (at >= end_) return nullptr;
  const std::size_t wanted = std::min<std::size_t>(most, end_ - at);
  // The first test keeps the subtraction in the second from wrapping. A miss loads a block from
  // `at` on, which serves decode() for many of its single bytes.
  if (at < bytesAt_ || at - bytesAt_ + wanted > bytes_.size()) {
    bytes_.resize(std::min<std::size_t>(std::max(most, blockSize), end_ - at));
    bytesAt_ = at;
    std::size_t got = 0;
    VykMsg* cause = file_.read(at, bytes_.data(), bytes_.size(), got);
    bytes_.resize(got);
    if (cause) return cause;
  }
  bytes = std::string_view(bytes_).substr(at - bytesAt_, wanted);
  return nullptr;
}

// Makes the window that holds the text's byte `position` the current one, or the last where the text ends
// before.
VykMsg* FynWordPerfect5_1::goTo(std::uint32_t position) {
  // Finds the last window that begins at or before the position. The first begins at 0, so there
  // is one for any position.
  const auto behind =
      std::upper_bound(windows_.begin(), windows_.end(), position,
                       [](std::uint32_t place, const State& state) { return place < state.text; });
  auto wanted = static_cast<std::size_t>(behind - windows_.begin()) - 1;
  while (!isDecoded_ || wanted != current_) {
    // A copy, since decode() moves the state and the recorded start is needed to decode this
    // window again.
    State state = windows_[wanted];
    window_.clear();
    // Cleared first, so a window left half filled by a failure does not pass for a decoded one.
    isDecoded_ = false;
    if (VykMsg* cause = decode(state, window_)) return cause;
    state.text += static_cast<std::uint32_t>(window_.size());
    if (window_.empty()) {
      textLength_ = state.text;
    } else if (wanted + 1 == windows_.size()) {
      // Only the last known window may add a start. Decoding an earlier one again would add a
      // duplicate, and the search above needs the starts in ascending order.
      windows_.push_back(state);
    }
    current_ = wanted;
    isDecoded_ = true;
    if (!window_.empty() && position >= state.text) ++wanted;
  }
  return nullptr;
}

std::int32_t FynWordPerfect5_1::read(FynTextBuffer& piece, std::int32_t& field, std::uint32_t& position) {
  piece.clear();
  while (piece.length() < piece.capacity()) {
    if (VykMsg* cause = goTo(position)) {
      VykReportTrouble(cause);
      errHandler()->internal(4115, position, container_);
      return -1;
    }
    const std::size_t from = position - windows_[current_].text;
    // The window is empty at the end of the text. A position behind the text stops here as well.
    if (from >= window_.size()) break;
    const auto room = static_cast<std::size_t>(piece.capacity() - piece.length());
    const std::string_view text = std::string_view(window_).substr(from, room);
    piece.put(text);
    position += static_cast<std::uint32_t>(text.size());
  }
  if (piece.length() > 0) field = 1;
  return piece.length();
}

std::int32_t FynWordPerfect5_1::size() {
  if (textLength_ == 0) {
    VykMsg* cause = nullptr;
    do {
      // Asking for the start of the last known window decodes it and adds the next, so each round
      // gets one further until an empty window sets the length.
      cause = goTo(windows_.back().text);
    } while (!cause && !window_.empty());
    if (cause) return -1;
  }
  return static_cast<std::int32_t>(std::min<std::uint32_t>(textLength_, FynTextBuffer::unlimited));
}

std::int32_t FynWordPerfect5_1::read(FynTextBuffer& bytes, std::uint32_t offset) {
  bytes.clear();
  if (offset >= end_ - start_) return 0;
  std::size_t got = 0;
  const auto room = static_cast<std::uint32_t>(bytes.capacity());
  if (file_.read(std::uint64_t{start_} + offset, bytes.data(), std::min(room, end_ - start_ - offset), got)) {
    errHandler()->internal(4126, offset, docid());
    return -1;
  }
  bytes.length(static_cast<std::int32_t>(got));
  return bytes.length();
}

std::int32_t FynWordPerfect5_1::rawsize() {
  return static_cast<std::int32_t>(std::min<std::uint32_t>(end_ - start_, FynTextBuffer::unlimited));
}

// Stops between codes only, so a window may exceed `windowSize` by what the last code adds, and
// the next one begins with a whole code. A note still open goes along in the state.
VykMsg* FynWordPerfect5_1::decode(State& state, std::string& text) {
  while (text.size() < windowSize) {
    // Comes before the next byte is fetched, so a note that reaches the document's end still gets
    // its closing line. A code inside the note may run over its end, hence not just equality.
    if (state.note != noNote && state.at >= std::min(state.noteEnd, end())) {
      constexpr const char* trailers[] = {"", "\n<END FOOTNOTE>\n", "\n<END ENDNOTE>\n", "\n<END COMMENT>\n"};
      text += trailers[state.note];
      state.note = noNote;
      state.at = std::min(state.noteEnd + endOfNote, end());
    }
    std::string_view next;
    if (VykMsg* cause = bytesAt(state.at, 1, next)) return cause;
    if (next.empty()) break;
    const auto code = static_cast<unsigned char>(next[0]);
    ++state.at;
    // Zero has to be taken here: strchr() in decodeCode() would find it as the end of its string
    // and turn it into a line break.
    if (code == 0 || (code >= 0x20 && code < 0x80) || code >= 0xE0) {
      text += next[0];
    } else if (VykMsg* cause = decodeCode(code, state, text)) {
      return cause;
    }
  }
  return nullptr;
}

VykMsg* FynWordPerfect5_1::decodeCode(unsigned char code, State& state, std::string& text) {
  if (code >= 0xD0) return beginNote(code, state, text);
  if (code >= 0xC0) {
    // How many bytes follow each of these codes.
    constexpr unsigned char following[16] = {3, 8, 10, 2, 2, 4, 5, 6};
    if (code == 0xC0) {
      std::string_view character;
      if (VykMsg* cause = bytesAt(state.at, 2, character)) return cause;
      // The number comes before the set: C0 47 01 C0 is number 71 of set 1, \xFC.
      if (character.size() == 2) addCharacter(character[1], character[0], text);
    }
    if (code == 0xC1) {
      std::string_view next;
      if (VykMsg* cause = bytesAt(state.at, 1, next)) return cause;
      // A missing byte counts as 4, which adds no tab. Low bits of 0, 1 or 2 add one tab, 3 adds
      // two, and 4 or 6 none.
      const int flags = next.empty() ? 4 : next[0];
      if ((flags & 7) == 0 || (flags & 1) != 0) text += '\t';
      if ((flags & 6) == 2) text += '\t';
    }
    if (code == 0xC2) text += '\t';
    // Codes from 0xC8 on have 0 in the table and skip nothing. A code that is cut off moves to the
    // document's end and not beyond.
    state.at += std::min<std::uint32_t>(following[code - 0xC0], end() - state.at);
  } else if (std::strchr("\x0A\x0B\x0C\x0D\x8C\x90", code)) {
    text += '\n';
  } else if (std::strchr("\xA9\xAA\xAB", code)) {
    text += '-';
  }
  return nullptr;
}

// Codes of any length tell it: a function, the length, and as many bytes. Some of them hold text of its own.
VykMsg* FynWordPerfect5_1::beginNote(unsigned char code, State& state, std::string& text) {
  std::string_view head;
  if (VykMsg* cause = bytesAt(state.at, 7, head)) return cause;
  if (head.size() < 3) {
    // Without a length nobody can tell where the code ends, so the rest of the document is given
    // up.
    state.at = end();
    return nullptr;
  }
  const char function = head[0];
  const std::uint32_t length = littleEndian(head.substr(1, 2));
  const std::uint32_t from = state.at + 3, most = end() - from;
  // Moves behind the whole code first, so the early return below skips it with all it holds.
  state.at = from + std::min(length, most);
  head.remove_prefix(3);

  const Note note = code == 0xD6 && function == 0   ? footnote
                    : code == 0xD6 && function == 1 ? endnote
                    : code == 0xD9 && function == 2 ? comment
                                                    : noNote;
  // A note within a note is left out, and so is one that is too short for what a note begins and ends with.
  const std::uint32_t before = note == comment   ? 3
                               : note == endnote ? 7
                               : head.size() < 4 ? length
                                                 : 13 + 2 * (static_cast<unsigned char>(head[3]) + 1U);
  // A footnote with 1 in its fourth byte has 13 + 2 * 2 = 17 bytes before its text, so it needs a
  // length of at least 21.
  if (note == noNote || state.note != noNote || before + endOfNote > length || before > most) return nullptr;

  if (note == comment) {
    text += "\n<START COMMENT>\n";
  } else {
    text += note == footnote ? "\n<FOOTNOTE" : "\n<ENDNOTE";
    const int flags = head[0];
    const std::string_view mark = head.substr(1, note == footnote ? 3 : 2);
    if ((flags & 7) == 0) text += " " + std::to_string(littleEndian(mark.substr(0, 2)));
    // Flags of 1 take one character of the mark, 9 as many as it has. Low bits from 2 on add no
    // mark.
    if ((flags & 7) == 1) {
      text += ' ';
      text += FynRecordKeys::nameIn(mark.substr(0, static_cast<std::size_t>(flags & 15)));
    }
    text += ">\n";
  }
  state.note = note;
  // Goes back into the code, so decode() treats the note's text like any other until `noteEnd`.
  state.at = from + before;
  // A length of 65535 with 4 bytes left puts the end at `from`, before the text at from + 3.
  // decode() then closes the note at once and goes on at the document's end.
  state.noteEnd = from + std::min(length, most) - endOfNote;
  return nullptr;
}
