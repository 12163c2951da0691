/*
 * Gets one word at a time out of a text by scanning small windows of it. A window without a word
 * is passed over, and one that may end within a word is taken again from the start of that word.
 */
#include "engine/fynnextword.h"

VykMsg* FynNextWord(FynLanguageSystem& languageSystem, std::string_view text, std::size_t& position,
                    unsigned flags, std::string& word) {
  word.clear();
  FynTokenList tokens(1);
  FynTextBuffer buffer;
  std::size_t windowSize = 128;
  while (position < text.size()) {
    const std::string_view window = text.substr(position, windowSize);
    const bool isLast = position + window.size() == text.size();
    if (VykMsg* message = buffer.assign(window)) return message;
    // One call may stop without a token before the buffer is used up, so it is repeated until
    // there is one or nothing is left.
    do {
      std::int32_t firstTruncated = -1;
      if (VykMsg* message = languageSystem.scanTokens(buffer, tokens, firstTruncated, flags)) return message;
    } while (tokens.count() == 0 && buffer.position() < buffer.length());
    if (tokens.count() == 0) {
      position += window.size();
      continue;
    }

    const std::uint32_t start = tokens[0].sourcePosition();
    if (buffer.position() == buffer.length() && !isLast) {
      // The window may have cut the word: once more, from its first byte on.
      position += start;
      // A word that already begins the window can't gain room by moving it, so the window grows
      // instead: 128 bytes, then 256, then 512.
      if (start == 0) windowSize *= 2;
      continue;
    }
    position += start + tokens[0].sourceLength();
    for (std::size_t i = 0; i < tokens.count() && tokens[i].sourcePosition() == start; ++i) {
      // A stop word at the end of the text is only marked.
      if (tokens[i].is(FynToken::stopWord) && !(flags & FynLanguageSystem::keepStopWords)) continue;
      word.append(tokens[i].view()) += '\0';
    }
    if (!word.empty()) return nullptr;
  }
  return nullptr;
}
