/*
 * Walks the words of a database index by key, and decides which words a user with limited rights
 * may learn of. The cursor keeps a key, so a method that needs the word looks that key up again
 * and lands on it or on its successor. The index's own position is shared working state: it holds
 * just for the steps right after a lookup.
 */
#include "engine/fyndictionarycursor.h"

VykMsg* FynMayFindWord(iDB& database, std::string_view value, bool& mayFind) {
  const FynSchema_Db& settings = database.settings();
  mayFind = settings.isAllAllowed();
  if (mayFind) return nullptr;
  FynFieldSet fields;
  // Fields are numbered from 1, so the loop includes the count itself.
  for (std::size_t field = 1; field <= settings.fields().count(); ++field) {
    fields[field] = settings.isAllowed(field, FynSchema_Db::searchRight);
  }
  std::unique_ptr<FynPostingList> list;
  VykMsg* cause = database.index().postings(value, nullptr, list);
  if (!cause) cause = list->seek(FynDocumentWalk::highest);
  // Goes from the highest document down and stops at the first occurrence in a permitted field. A
  // word found just in forbidden fields costs a walk through all its documents.
  for (std::int32_t count = 0; !cause && list->document() > 0; cause = list->seek(list->document() - 1)) {
    cause = list->count(fields, 1, count);
    mayFind = count > 0;
    if (cause || mayFind) break;
  }
  return cause;
}

VykMsg* FynDictionaryCursor::current(iDB& database, Word& word) {
  word = {};
  if (isAtEnd_ || database.index().numWords() == 0) return nullptr;
  std::string_view key, value;
  if (VykMsg* cause = database.index().find(key_, value)) return cause;
  if (VykMsg* cause = database.index().current(key, value)) return cause;
  if (!key.empty()) word = {std::string(key), database.index().count(value)};
  return nullptr;
}

VykMsg* FynDictionaryCursor::passHidden(iDB& database) {
  if (isAtEnd_ || database.settings().isAllAllowed()) return nullptr;
  std::string_view key, value;
  VykMsg* cause = database.index().find(key_, value);
  if (!cause) cause = database.index().current(key, value);
  for (bool mayFind = false; !cause && !key.empty(); cause = database.index().next(key, value)) {
    // Breaking out here skips the call to next, so key still names the visible word when it is
    // stored below.
    if ((cause = FynMayFindWord(database, value, mayFind)) || mayFind) break;
  }
  isAtEnd_ = key.empty();
  key_ = key;
  return cause;
}

VykMsg* FynDictionaryCursor::tell(iDB& database, std::uint32_t& position) {
  Word word;
  if (VykMsg* cause = current(database, word)) return cause;
  position = database.index().numWords();
  // The call to current has just placed the index on the word, and the index tells that place.
  // Behind the last word the number of all words stands.
  return word.key.empty() ? nullptr : database.index().tell(position);
}

VykMsg* FynDictionaryCursor::moveTo(iDB& database, std::uint32_t position) {
  // With 10 words, 9 is the last place and 10 or more means the end.
  isAtEnd_ = position >= database.index().numWords();
  if (isAtEnd_) return nullptr;
  std::string_view key, value;
  if (VykMsg* cause = database.index().seek(static_cast<std::int32_t>(position), 0)) return cause;
  if (VykMsg* cause = database.index().current(key, value)) return cause;
  key_ = key;
  return nullptr;
}
