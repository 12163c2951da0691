// The words of a database, or of all open ones as if they were one.
#include <algorithm>
#include <deque>
#include <vector>

#include "engine/api/boundary.h"
#include "index/fynterm.h"
#include "platform/qostring.h"
#include "query/evaluation/fyntermmatcher.h"

namespace {

using Word = FynDictionaryCursor::Word;

// Several dictionaries in the order of their keys. A word that two of them have comes twice, first from the
// one that is listed first.
class MergedWords {
 public:
  // A reading is begun for every member, even after one has failed, and all of them last as long
  // as this object. The pointers are borrowed from the members.
  explicit MergedWords(const FynMembers& members) : members_(members.begin(), members.end()) {
    for (FynClientDatabase* member : members_) canRead_ &= bool(readings_.emplace_back(*member));
  }

  bool canRead() const { return canRead_; }
  // A word that two dictionaries have counts twice, as it also comes twice: 100 and 50 words make
  // 150, however many they share.
  std::uint32_t count() const {
    std::uint32_t sum = 0;
    for (FynClientDatabase* member : members_) sum += member->index().numWords();
    return sum;
  }

  // The place among all words is the sum of the places in the single dictionaries: 3 and 5 give 8.
  // That holds as long as the cursors stand at one point of the common order, which is why
  // moveTo() sets them all.
  VykMsg* tell(std::uint32_t& position) {
    position = 0;
    for (FynClientDatabase* member : members_) {
      std::uint32_t own = 0;
      if (VykMsg* cause = member->session.words.tell(*member, own)) return cause;
      position += own;
    }
    return nullptr;
  }

  // The next word, and whose it is: null at the end. The caller moves behind it.
  VykMsg* next(FynClientDatabase*& owner, Word& word) {
    owner = nullptr;
    for (FynClientDatabase* member : members_) {
      Word own;
      if (VykMsg* cause = member->session.words.passHidden(*member)) return cause;
      if (VykMsg* cause = member->session.words.current(*member, own)) return cause;
      // An empty key means that this dictionary is at its end. With equal keys the earlier member
      // stays the owner; once the caller has moved it on, the next call finds the same word in the
      // later one.
      if (own.key.empty() || (owner && own.key >= word.key)) continue;
      owner = member;
      word = std::move(own);
    }
    return nullptr;
  }

  // Each dictionary goes to its first word before which so many of all stand.
  VykMsg* moveTo(std::uint32_t position) {
    std::vector<std::uint32_t> places(members_.size());
    for (std::size_t m = 0; m < members_.size(); ++m) {
      std::uint32_t low = 0, high = members_[m]->index().numWords();
      // Halving works because the number of words before a place grows with the place.
      while (low < high) {
        const std::uint32_t middle = low + (high - low) / 2;
        std::uint32_t before = 0;
        if (VykMsg* cause = countBefore(m, middle, before)) return cause;
        (before < position ? low : high) = before < position ? middle + 1 : middle;
      }
      places[m] = low;
    }
    // The cursors of the session move only when all places are known, so a failure in the search
    // above leaves them where they were.
    for (std::size_t m = 0; m < members_.size(); ++m) {
      if (VykMsg* cause = members_[m]->session.words.moveTo(*members_[m], places[m])) return cause;
    }
    return nullptr;
  }

 private:
  // How many words of all stand before this one.
  VykMsg* countBefore(std::size_t whose, std::uint32_t place, std::uint32_t& count) {
    // A cursor of its own, so that counting doesn't disturb those of the session.
    FynDictionaryCursor cursor;
    Word word;
    if (VykMsg* cause = cursor.moveTo(*members_[whose], place)) return cause;
    if (VykMsg* cause = cursor.current(*members_[whose], word)) return cause;
    count = place;
    for (std::size_t m = 0; m < members_.size(); ++m) {
      if (m == whose) continue;
      std::uint32_t own = 0;
      // An equal word in a dictionary listed earlier stands before this one and is counted, one
      // listed later isn't. This must agree with the order in which next() gives equal words.
      m < whose ? cursor.moveBehind(word) : cursor.moveTo(word.key);
      if (VykMsg* cause = cursor.tell(*members_[m], own)) return cause;
      count += own;
    }
    return nullptr;
  }

  std::vector<FynClientDatabase*> members_;
  // A deque doesn't move its elements when it grows at the end, so a reading stays where it was
  // made.
  std::deque<FynReading> readings_;
  bool canRead_ = true;
};

// Runs a function on the words behind the handle; a failure is reported.
template <typename Result, typename Function>
Result withWords(sDatabase* handle, Result failure, Function&& function) noexcept {
  return FynCall(failure, [&]() -> Result {
    const FynMembers members(handle);
    MergedWords words(members);
    // Stands for all cases without a cause: no members, one that can't be read, or a function that
    // returns without setting a result.
    Result result = failure;
    VykMsg* cause = members.size() > 0 && words.canRead() ? function(words, members, result) : nullptr;
    VykReportTrouble(cause);
    return cause ? failure : result;
  });
}

// The form in which the index has the first word of a text; empty when there is none.
VykMsg* indexTerm(FynClientDatabase& database, const char* text, std::string& term) {
  FynTextBuffer buffer{std::string_view(text)};
  FynTokenList tokens(25);
  std::int32_t firstTruncated = -1;
  if (VykMsg* cause = database.languageSystem().scanTokens(buffer, tokens, firstTruncated,
                                                           database.searcher().scanFlags())) {
    return cause;
  }
  if (tokens.count() == 0) return nullptr;
  term = FynTermOf(tokens[0]);
  return nullptr;
}

}  // namespace

int sNumDictDB(sDatabase* handle) {
  return withWords(handle, 0, [](MergedWords& words, const FynMembers&, int& count) -> VykMsg* {
    count = static_cast<int>(words.count());
    return nullptr;
  });
}

int sTellDictDB(sDatabase* handle) {
  return withWords(handle, -1, [](MergedWords& words, const FynMembers& members, int& result) {
    std::uint32_t position = 0;
    VykMsg* cause = words.tell(position);
    const bool isAtEnd = position == words.count();
    // Of 150 words, position 20 gives 20. Position 150, the end, gives 0 in one database and -1 in
    // an environment. Without any words the result stays -1.
    if (words.count() > 0) result = !isAtEnd ? static_cast<int>(position) : members.isEnvironment() ? -1 : 0;
    return cause;
  });
}

int sSeekDictDB(sDatabase* handle, int whence, int offset) {
  return withWords(handle, 0, [&](MergedWords& words, const FynMembers& members, int& result) -> VykMsg* {
    std::uint32_t position = 0;
    if (VykMsg* cause = words.tell(position)) return cause;
    auto target = static_cast<std::int32_t>(position);
    // In one database the end is the place behind the last word.
    const int fromEnd = whence == 2 && !members.isEnvironment();
    // The lowest offset is raised by one before 1 may be taken off: -2147483647 - 1 still fits
    // into 32 bits, while -2147483648 - 1 would overflow.
    result = qoListSeek(static_cast<std::int32_t>(words.count()), target, whence,
                        std::max(offset, -INT32_MAX) - fromEnd);
    // A seek out of range is no trouble to report: the caller gets 0 and the cursors stay.
    if (result < 0) {
      result = 0;
      return nullptr;
    }
    return words.moveTo(static_cast<std::uint32_t>(target));
  });
}

sDatabase* sGetDictDB(sDatabase* handle, sDICTtag* word) {
  return withWords<sDatabase*>(handle, nullptr,
                               [&](MergedWords& words, const FynMembers&, sDatabase*& result) -> VykMsg* {
                                 FynClientDatabase* owner = nullptr;
                                 Word found;
                                 if (VykMsg* cause = words.next(owner, found)) return cause;
                                 if (!owner) return nullptr;
                                 FynTextBuffer text;
                                 // The text is made before the cursor moves, so after a failure
                                 // here the same word is still the next one.
                                 if (VykMsg* cause = owner->languageSystem().textFromKey(found.key, text))
                                   return cause;
                                 // Only the owner moves. The others keep their words, which come
                                 // at the same key or later.
                                 owner->session.words.moveBehind(found);
                                 // Without a place for the word the cursor has moved on, but the
                                 // result is null.
                                 if (!word) return nullptr;
                                 FynPut(word->word, text.view());
                                 word->count = found.count;
                                 result = owner;
                                 return nullptr;
                               });
}

sDatabase* sFindDictDB(sDatabase* handle, const char* word, sDICTtag* found) {
  return withWords<sDatabase*>(
      handle, nullptr, [&](MergedWords&, const FynMembers& members, sDatabase*& result) -> VykMsg* {
        if (!word) return nullptr;
        FynClientDatabase* last = nullptr;
        for (FynClientDatabase* member : members) {
          // Form and key are made anew for each member, since each has its own language system.
          std::string term;
          Word wanted, there;
          if (VykMsg* cause = indexTerm(*member, word, term)) return cause;
          // A member for which the text holds no word keeps its cursor.
          if (term.empty()) continue;
          if (VykMsg* cause = member->languageSystem().sortableKey(term, wanted.key, fynLongestKey))
            return cause;
          // The cursor goes there even if the word turns out to be missing, so that the members
          // stand at one point of the order and a following sGetDictDB() goes on from it.
          member->session.words.moveTo(wanted.key);
          if (VykMsg* cause = member->session.words.passHidden(*member)) return cause;
          if (VykMsg* cause = member->session.words.current(*member, there)) return cause;
          // passHidden() may have gone past the wanted word; then the keys differ and the member
          // counts as not having it.
          if (there.key != wanted.key) continue;
          // Of several that have it, only the last stands behind it then.
          if (last) last->session.words.moveTo(wanted.key);
          // If the first and third of three members have the word, the first is moved behind it
          // and then back, and the third is the result.
          last = member;
          member->session.words.moveBehind(there);
          // A later member overwrites this, so the count belongs to the database that is returned
          // and isn't a sum.
          if (found) found->count = there.count;
        }
        result = last;
        return nullptr;
      });
}
