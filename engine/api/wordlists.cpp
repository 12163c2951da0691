// Words to choose from: those that would widen a query, and those that are spelled like another.
#include <algorithm>

#include "engine/api/boundary.h"
#include "engine/fynfeedback.h"
#include "engine/fynfuzzywords.h"
#include "platform/qostring.h"

// Who uses it shares the words, as callbacks may free the handle.
struct sFuzzyList {
  std::shared_ptr<FynFuzzyWords> words;
};

namespace {

// As many bytes as there is room for: a word of 80 has no zero byte behind it.
sWORDtag wordOf(std::string_view text, std::int32_t weight) {
  // The braces fill the struct with zeros, so shorter words end with a zero byte; longer ones are
  // cut at the size of the array.
  sWORDtag word{};
  text.copy(word.word, sizeof word.word);
  word.weight = weight;
  return word;
}

bool expand(FynClientDatabase& database, const char* query, int most) {
  const FynReading reading(database);
  FynSearcher& searcher = database.searcher();
  // An earlier list goes even when the new query fails. Only success sets isThere, which
  // sSeekExpListDB asks for before it moves in a single database.
  FynClientDatabase::Expansion& expansion = database.session.expansion = {};
  constexpr int limit = 911;
  // Anything outside 1 to 911 means 911: 20 stays 20, while 0, -5 and 5000 all become 911.
  const auto count = static_cast<std::size_t>(most < 1 || most > limit ? limit : most);
  if (reading && FynSucceeds([&]() -> VykMsg* {
        FynQueryExpression expression;
        VykMsg* cause = searcher.readQuery(query, FynQueryParser::searching, expression);
        return cause ? cause : FynFindFeedback(searcher, expression, count, expansion.words);
      })) {
    return expansion.isThere = true;
  }
  database.handler().internal(1529);
  return false;
}

// The database whose next word has the highest weight; null at the end.
FynClientDatabase* next(const FynMembers& members) {
  // Merges the lists of the members, each of which has its best words first, by comparing just
  // their current words. Weights 9, 4 in one member and 7, 4 in another come out as 9, 7, 4, 4; on
  // a tie the earlier member goes first, so replaying gives the same order.
  FynClientDatabase* best = nullptr;
  for (FynClientDatabase* member : members) {
    if (member->session.expansion.current() &&
        (!best || member->session.expansion.current()->weight > best->session.expansion.current()->weight)) {
      best = member;
    }
  }
  return best;
}

std::int32_t countOf(const FynMembers& members) {
  return members.sum([](FynClientDatabase& member) {
    return static_cast<std::int32_t>(member.session.expansion.words.size());
  });
}

}  // namespace

int sExpandDB(sDatabase* handle, const char* query, int most) {
  return FynCall(-1, [&] {
    const FynMembers members(handle);
    if (!query || (members.size() == 0 && !members.isEnvironment())) return -1;
    for (FynClientDatabase* member : members) {
      if (expand(*member, query, most)) continue;
      // A single database fails the whole call. In an environment the failure is reported with the
      // name of the member, and the others are still expanded.
      if (!members.isEnvironment()) return -1;
      member->handler().internal(1526, member->name());
    }
    return countOf(members);
  });
}

int sNumExpListDB(sDatabase* handle) {
  return FynCall(-1, [handle] {
    const FynMembers members(handle);
    return members.size() > 0 || members.isEnvironment() ? countOf(members) : -1;
  });
}

int sSeekExpListDB(sDatabase* handle, int whence, int offset) {
  return FynCall(0, [&] {
    const FynMembers members(handle);
    // Only a single database is refused for lacking an expansion; in an environment such a member
    // merely adds no words.
    if (!members.isEnvironment() && members.size() > 0 && !(*members.begin())->session.expansion.isThere) {
      sMessage(fynInternal, 1527);
      return 0;
    }
    // Each word handed out moves the cursor of one member, so the sum of the cursors is the
    // position in the merged list.
    std::int32_t position = members.sum(
        [](FynClientDatabase& member) { return static_cast<std::int32_t>(member.session.expansion.cursor); });
    const int result = qoListSeek(countOf(members), position, whence, offset);
    if (result < 0) {
      sMessage(fynInternal, 1528);
      return 0;
    }
    for (FynClientDatabase* member : members) member->session.expansion.cursor = 0;
    // The cursors can't be worked out from the position alone, so the merge is replayed from the
    // start. For position 3 with weights 9, 4 and 7, 4 it takes 9, 7 and the first 4, which leaves
    // the cursors at 2 and 1.
    for (FynClientDatabase* member; position > 0 && (member = next(members)); --position)
      ++member->session.expansion.cursor;
    return result;
  });
}

int sGetExpListDB(sDatabase* handle, sWORDtag* word) {
  return FynCall(0, [&] {
    FynClientDatabase* database = word ? next(FynMembers(handle)) : nullptr;
    if (!database) return 0;
    *word =
        wordOf(database->session.expansion.current()->text, database->session.expansion.current()->weight);
    // Only the member that gave the word moves on; the others keep their current word for the next
    // comparison.
    ++database->session.expansion.cursor;
    return 1;
  });
}

sFuzzyList* sFindFuzzyWordsDB(sDatabase* handle, const char* word, int chunk, int limit) {
  return FynCall<sFuzzyList*>(nullptr, [&]() -> sFuzzyList* {
    const FynMembers members(handle);
    if (!word || members.size() == 0) return nullptr;
    // Of an environment only the first member is searched. The caller owns the list and frees it
    // with sCloseFuzzyListDB.
    FynClientDatabase& database = **members.begin();
    const FynReading reading(database);
    if (!reading) return nullptr;
    std::unique_ptr<FynFuzzyWords> words = FynFuzzyWords::create(database.searcher(), word, chunk, limit);
    return words ? new sFuzzyList{std::move(words)} : nullptr;
  });
}

int sNumFuzzyListDB(sFuzzyList* list, int* count) {
  if (!list) return 0;
  // The words found so far, which may grow while the list is read; the result tells whether it is
  // complete.
  if (count) *count = static_cast<int>(list->words->words().size());
  return list->words->isComplete();
}

int sSeekFuzzyListDB(sFuzzyList* list, int whence, int offset) {
  return FynCall(-1, [&] {
    if (!list) return -1;
    const std::shared_ptr<FynFuzzyWords> shared = list->words;
    FynFuzzyWords& words = *shared;
    const auto count = [&words] { return static_cast<std::int32_t>(words.words().size()); };
    const std::int64_t from = whence == QOSEEK_CUR ? words.cursor : whence == QOSEEK_END ? count() : 0;
    // Added in 64 bits and then clamped, as a cursor of 10 and an offset of INT_MAX would overflow
    // an int.
    const auto wanted = static_cast<std::int32_t>(std::clamp<std::int64_t>(from + offset, 0, INT32_MAX));
    const bool isFetched = words.fetch(wanted);
    // Behind the end are more words to look for; where they end is the last one.
    if (whence == QOSEEK_END) offset = offset < 0 ? -std::max(offset, -INT32_MAX) : 0;
    // The count is taken again since fetch may have added words. From the end the offset is now a
    // distance backwards: -3 has become 3, and a positive one 0.
    const int result = qoListSeek(count(), words.cursor, whence, offset);
    if (!isFetched || result < 0) sMessage(fynInternal, 1123);
    // After a failed seek this is still the cursor, so only the message tells of the failure;
    // without a list the result is -1.
    return words.cursor;
  });
}

int sGetFuzzyListDB(sFuzzyList* list, sWORDtag* word) {
  return FynCall(0, [&] {
    if (!list || !word) return 0;
    const std::shared_ptr<FynFuzzyWords> shared = list->words;
    FynFuzzyWords& words = *shared;
    // With a chunk, words are looked for as they are needed: for a cursor of 5 there must be 6
    // words.
    if (words.chunk() > 0) words.fetch(words.cursor + 1);
    const auto at = static_cast<std::size_t>(words.cursor);
    if (at >= words.words().size()) return 0;
    *word = wordOf(words.words()[at].text, words.words()[at].percent);
    ++words.cursor;
    return 1;
  });
}

int sCloseFuzzyListDB(sFuzzyList* list) {
  // Deleting null does nothing, so a null list gives 1 too.
  delete list;
  return 1;
}
