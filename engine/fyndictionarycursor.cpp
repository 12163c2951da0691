#include "engine/fyndictionarycursor.h"

VykMsg* FynDictionaryCursor::current(iDB& database, Word& word) {
  word = {};
  if (isAtEnd_ || database.index().numWords() == 0) return nullptr;
  std::string_view key, value;
  if (VykMsg* cause = database.index().find(key_, value)) return cause;
  if (VykMsg* cause = database.index().current(key, value)) return cause;
  if (!key.empty()) word = {std::string(key), database.index().count(value)};
  return nullptr;
}

VykMsg* FynDictionaryCursor::tell(iDB& database, std::uint32_t& position) {
  Word word;
  if (VykMsg* cause = current(database, word)) return cause;
  position = database.index().numWords();
  return word.key.empty() ? nullptr : database.index().tell(position);
}

VykMsg* FynDictionaryCursor::moveTo(iDB& database, std::uint32_t position) {
  isAtEnd_ = position >= database.index().numWords();
  if (isAtEnd_) return nullptr;
  std::string_view key, value;
  if (VykMsg* cause = database.index().seek(static_cast<std::int32_t>(position), 0)) return cause;
  if (VykMsg* cause = database.index().current(key, value)) return cause;
  key_ = key;
  return nullptr;
}
