#include "query/results/fyndocumentwords.h"

#include <algorithm>

#include "query/evaluation/fyntermmatcher.h"

namespace {

bool isScanned(const FynField& field, FynDocumentWords::Fields wanted) {
  return wanted == FynDocumentWords::indexedFields ? field.indexed
         : wanted == FynDocumentWords::allFields   ? true
                                                   : field.display;
}

}  // namespace

VykMsg* FynDocumentWords::read(FynTextLinesMixin& lines, FynDatabaseInfo& database, const Options& options,
                               FynInterrupt* interrupt) {
  constexpr int linesBetweenQuestions = 100;
  words_.clear();
  fields_ = {};
  const std::span<const FynField> fields = database.fields();
  FynTextBuffer line(4096);
  std::int32_t displayed = -1, current = 0, count = 0;
  for (std::int32_t field = 1; field > 0;) {
    line.clear();
    field = lines.nextLine(line);
    if (field < 0) return VykError(VYK_CANNOT_READ, database.name());
    if (field != current && current > 0) {
      if (VykMsg* cause = scan(current, database, options)) return cause;
    }
    current = field;
    if (field == 0 || static_cast<std::size_t>(field) > fields.size()) continue;
    const FynField& marks = fields[static_cast<std::size_t>(field) - 1];
    const bool isDisplayed = marks.display || options.displaysAll;
    if (isDisplayed) ++displayed;
    if (!isScanned(marks, options.fields)) continue;
    lines_.push_back({text_.size(), isDisplayed ? displayed : -1});
    text_ += line.view();
    if (++count % linesBetweenQuestions == 0 && interrupt && interrupt->isAsked())
      return VykError(VYK_INTERRUPT);
  }
  return nullptr;
}

VykMsg* FynDocumentWords::scan(std::int32_t number, FynDatabaseInfo& database, const Options& options) {
  FynLanguageSystem& language = database.languageSystem();
  Field& field = fields_[static_cast<std::size_t>(number)];
  const unsigned flags = (language.hasDecompounder() ? FynLanguageSystem::decompoundWords : 0U) |
                         (database.schema().isIndexStemming() ? FynLanguageSystem::stemWords : 0U) |
                         (options.keepStopWords ? FynLanguageSystem::keepStopWords : 0U);
  FynTextBuffer text(text_);
  FynTokenList tokens(125);
  std::int32_t firstTruncated = -1;
  std::size_t taken = 0, line = 0;
  while (text.position() < text.length()) {
    if (VykMsg* cause = language.scanTokens(text, tokens, firstTruncated, flags)) return cause;
    for (std::size_t i = 0; i < tokens.count(); ++i) {
      const FynToken& token = tokens[i];
      if (token.is(FynToken::stopWord) && !options.keepStopWords) continue;
      const std::size_t start = token.sourcePosition();
      if (start > taken) {
        field.segment +=
            static_cast<std::int32_t>(language.paragraphScanner().scanParagraphs(text_, taken, start).count);
      }
      const bool isSameWord = !words_.empty() && start < taken;
      taken = std::max<std::size_t>(taken, start + token.sourceLength());
      while (line + 1 < lines_.size() && lines_[line + 1].start <= start) ++line;
      const auto offset = [](std::size_t bytes) { return static_cast<std::int32_t>(bytes); };
      const std::int32_t location = words_.empty() ? 0 : words_.back().place.location + (isSameWord ? 0 : 1);
      words_.push_back(
          {.text = token.is(FynToken::number) ? FynNumberTerm(token.view()) : std::string(token.view()),
           .place = {number, field.position++, field.segment, location},
           .textPlace = {lines_[line].number, offset(field.length + start),
                         offset(start - lines_[line].start), offset(token.sourceLength())}});
    }
  }
  field.length += text_.size();
  text_.clear();
  lines_.clear();
  return nullptr;
}
