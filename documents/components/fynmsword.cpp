/*
 * Recognises a document by its header and gives its text with lines of bounded length where blanks
 * allow it. The constructor checks the first 56 bytes and works out where the text begins and
 * ends; `decode` then turns one window of it after another into text, with `state` carrying the
 * place and the column between calls.
 */
#include "documents/components/fynmsword.h"

#include <algorithm>
#include <cstdlib>

#include "platform/fynerrorhandler.h"
#include "platform/fynhost.h"

namespace {

// Pairs of numbers with commas between them.
bool isAccepted(std::uint32_t identifier, std::uint32_t version) {
  const VykString pairs = FynSystemString(wordVersionsLine);
  const char* rest = pairs.c_str();
  const auto next = [&](std::uint32_t& number) {
    char* end = nullptr;
    number = static_cast<std::uint32_t>(std::strtoul(rest, &end, 10));
    const bool found = end != rest;
    rest = *end == ',' ? end + 1 : end;
    return found;
  };
  // A number without a partner ends the search: of "1,2,3" only the pair 1 and 2 is compared.
  for (std::uint32_t first, second; next(first) && next(second);) {
    if (first == identifier && second == version) return true;
  }
  return false;
}

}  // namespace

FynMSWord::FynMSWord(FynErrorHandler* handler, const FynRecordKeys& keys, FynDatabaseInfo* database,
                     std::int32_t docid, FynEncrypter*, bool report)
    : FynWordPerfect5_1(handler, NAME, APP, keys, database, docid, report) {
  if (!created()) return;
  constexpr std::size_t headerSize = 56;
  constexpr std::uint32_t savedInParts = 4;
  std::string_view header;
  // A file shorter than the header may be read without failure, so the size is tested too.
  const bool isRead = !bytesAt(start(), headerSize, header) && header.size() == headerSize;
  if (!isRead || !isAccepted(littleEndian(header.substr(0, 2)), littleEndian(header.substr(2, 2)))) {
    if (report) handler->internal(isRead ? 4346 : 4345, container());
    created(false);
    return;
  }
  // This is only reported; the document is still opened.
  if (littleEndian(header.substr(10, 2)) & savedInParts) {
    const VykString text = FynSystemString(fastSavedLine);
    report ? handler->warning("%s", text) : handler->information("%s", text);
    handler->internal(4367, container());
  }
  // Both values come from the file and are cut to its end: with 1000 bytes from 0, a start of 900
  // and a length of 500 give a text from 900 to 1000.
  const std::uint32_t from = start() + std::min(littleEndian(header.substr(24, 4)), end() - start());
  textStart(from);
  textEnd_ = from + std::min(littleEndian(header.substr(52, 4)), end() - from);
}

VykMsg* FynMSWord::decode(State& state, std::string& text) {
  constexpr std::int32_t widest = 70;
  std::string_view bytes;
  if (VykMsg* cause = bytesAt(state.at, std::min<std::size_t>(windowSize, textEnd_ - state.at), bytes)) {
    return cause;
  }
  for (char byte : bytes) {
    // Counted before the test, so the 70th byte has column 70. A line goes on across windows
    // because the column is kept in `state`.
    ++state.column;
    if (byte == '\v' || (byte == ' ' && state.column >= widest)) byte = '\n';
    if (byte == '\n') state.column = 0;
    text += byte;
  }
  // Each byte gives exactly one, so the place moves on by what was read.
  state.at += static_cast<std::uint32_t>(bytes.size());
  return nullptr;
}
