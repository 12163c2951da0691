/*
 * Splits the lines of a document into words and keeps those that the caller chooses, with their
 * places. read() gathers the lines of one field in text_, and scan() turns them into tokens, in
 * pieces when the field is long, and removes what it has used. fields_ remembers how far each
 * field has come, so positions run on across pieces. When choose_ answers stop, isStopped_ ends
 * all the loops.
 */
#include "query/results/fyndocumentwords.h"

#include <algorithm>

#include "index/fynterm.h"
#include "query/evaluation/fyntermmatcher.h"

namespace {

bool isScanned(const FynField& field, FynDocumentWords::Fields wanted) {
  return wanted == FynDocumentWords::allFields ||
         (wanted == FynDocumentWords::indexedFields && field.indexed) ||
         (wanted == FynDocumentWords::displayedFields && field.display);
}

}  // namespace

FynDocumentWords::FynDocumentWords(FynDatabaseInfo& database, const Options& options, Choose choose)
    : database_(database), options_(options), choose_(std::move(choose)) {
  // Decompounding and stemming follow the database; only the stop words are the caller's choice.
  if (database.languageSystem().hasDecompounder()) scanFlags_ |= FynLanguageSystem::decompoundWords;
  if (database.schema().isIndexStemming()) scanFlags_ |= FynLanguageSystem::stemWords;
  if (options.keepStopWords) scanFlags_ |= FynLanguageSystem::keepStopWords;
}

VykMsg* FynDocumentWords::read(FynTextLinesMixin& lines, FynInterrupt* interrupt) {
  constexpr int linesBetweenQuestions = 100;
  const std::span<const FynField> fields = database_.fields();
  FynTextBuffer line(4096);
  std::int32_t displayed = -1, current = 0, count = 0;
  for (std::int32_t field = 1; field > 0 && !isStopped_;) {
    line.clear();
    field = lines.nextLine(line);
    if (field < 0) return VykError(VYK_CANNOT_READ, database_.name());
    // The text of a field must be finished before a line of another one joins the buffer. The 0 at
    // the end of the document differs too, which finishes the last field.
    if (field != current && current > 0) {
      if (VykMsg* cause = scan(current, true)) return cause;
    }
    current = field;
    if (field == 0 || static_cast<std::size_t>(field) > fields.size()) continue;
    const FynField& marks = fields[static_cast<std::size_t>(field) - 1];
    const bool isDisplayed = marks.display || options_.displaysAll;
    // Counted before unscanned fields are skipped, so the number is the line's place among all
    // displayed lines, from 0. Words of lines that aren't displayed get -1.
    if (isDisplayed) ++displayed;
    if (!isScanned(marks, options_.fields)) continue;
    if (VykMsg* cause = addLine(field, isDisplayed ? displayed : -1, line.view())) return cause;
    if (++count % linesBetweenQuestions == 0 && interrupt && interrupt->isAsked())
      return VykError(VYK_INTERRUPT);
  }
  return nullptr;
}

VykMsg* FynDocumentWords::addLine(std::int32_t field, std::int32_t number, std::string_view line) {
  constexpr std::int32_t pieceSize = 32768, longestRest = 65536;
  const auto length = static_cast<std::size_t>(text_.length());
  // A line's start counts from the beginning of the field: what was already removed plus what the
  // buffer holds.
  lines_.push_back({fields_[static_cast<std::size_t>(field)].length + length, number});
  text_.position(text_.length());
  if (VykMsg* cause = text_.put(line)) return cause;
  if (text_.length() < scannedAt_) return nullptr;
  VykMsg* cause = scan(field, false);
  // If more than 65,536 bytes are still left, the end is taken as it stands, so the buffer can't
  // grow with a token that never ends.
  if (!cause && text_.length() > longestRest) cause = scan(field, true);
  // The next scan waits for 32,768 new bytes beyond the rest: with 100 left over, it comes at
  // 32,868.
  scannedAt_ = text_.length() + pieceSize;
  return cause;
}

VykMsg* FynDocumentWords::scan(std::int32_t number, bool isWhole) {
  FynLanguageSystem& language = database_.languageSystem();
  const FynParagraphScanner& paragraphs = language.paragraphScanner();
  Field& field = fields_[static_cast<std::size_t>(number)];
  std::size_t taken = 0, line = 0;
  bool isCut = false;
  text_.position(0);
  while (!isCut && !isStopped_ && text_.position() < text_.length()) {
    std::int32_t firstCut = -1;
    if (VykMsg* cause = language.scanTokens(text_, tokens_, firstCut, scanFlags_)) return cause;
    // From the first token that the end of the text may have cut, everything stays in the buffer
    // until more lines follow or the field ends.
    isCut = firstCut >= 0 && !isWhole;
    const std::size_t count = isCut ? static_cast<std::size_t>(firstCut) : tokens_.count();
    for (std::size_t i = 0; i < count && !isStopped_; ++i) {
      const FynToken& token = tokens_[i];
      if (token.is(FynToken::stopWord) && !options_.keepStopWords) continue;
      const std::size_t start = token.sourcePosition();
      if (start > taken) {
        // Paragraphs are counted in the gap since the last token used. A skipped stop word doesn't
        // move `taken`, so its text belongs to the gap.
        field.segment +=
            static_cast<std::int32_t>(paragraphs.scanParagraphs(text_.view(), taken, start).count);
      }
      // Tokens that overlap share a location: after one from 0 to 10, another that starts at 4
      // doesn't advance it.
      if (start >= taken) ++location_;
      taken = std::max<std::size_t>(taken, start + token.sourceLength());
      while (line + 1 < lines_.size() && lines_[line + 1].start <= field.length + start) ++line;
      isStopped_ = !takeWord(number, token, lines_[line]);
    }
  }
  if (isWhole) {
    taken = static_cast<std::size_t>(text_.length());
    line = lines_.size();
  }
  // The line of the last token used stays, since the rest of the text may still belong to it.
  lines_.erase(lines_.begin(), lines_.begin() + static_cast<std::ptrdiff_t>(line));
  field.length += taken;
  return text_.erase(0, static_cast<std::int32_t>(taken));
}

// False when nobody wants more.
bool FynDocumentWords::takeWord(std::int32_t number, const FynToken& token, const Line& line) {
  Field& field = fields_[static_cast<std::size_t>(number)];
  // Counted before the choice, so a word that is passed over still takes a position and the places
  // of kept words don't depend on it.
  const std::int32_t position = field.position++;
  ++total_;
  const std::string text = FynTermOf(token);
  const Choice choice = choose_(text);
  if (choice != keep) return choice != stop;
  const auto bytes = [](std::size_t count) { return static_cast<std::int32_t>(count); };
  // If 40 bytes of the field were removed, a token at 67 in the buffer stands at 107 in the field,
  // and at 7 in a line that starts at 100.
  const std::size_t start = field.length + token.sourcePosition();
  words_.push_back(
      {.text = text,
       .place = {number, position, field.segment, location_},
       .textPlace = {line.number, bytes(start), bytes(start - line.start), bytes(token.sourceLength())}});
  return true;
}
