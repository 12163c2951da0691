/*
 * Walks the dictionaries of two databases side by side, like a merge of sorted lists, and does the
 * same with the postings of a word that both have. Then come the list of lengths, which is number
 * 0, and the numeric lists, 1 to 255. The three steps share compareLists, which takes the order of
 * postings from its caller. What differs goes through tell, which counts it in differences_; a
 * VykMsg that is returned ends the comparison before its closing line.
 */
#include "database/fynindexcomparison.h"

#include "index/fynindexwords.h"
#include "platform/fynerrorhandler.h"

namespace {

constexpr std::int32_t wordsBetweenProgress = 1000;

// Null when there is no such list, or none that can be read.
std::unique_ptr<FynPostingList> openList(iDB& database, int number) {
  // An empty value means that there is no list, and gives null without a warning; a failure gives
  // null with one. The callers can't tell these apart, so a list that can't be read counts as
  // missing.
  std::string_view value;
  std::unique_ptr<FynPostingList> list;
  VykMsg* cause = database.index().find(FynInvFile::listKey(number), value);
  if (!cause && !value.empty()) cause = database.index().postings(value, nullptr, list);
  if (!cause) return list;
  VykReportWarning(cause);
  return nullptr;
}

}  // namespace

template <typename... Arguments>
void FynIndexComparison::tell(std::string_view format, const Arguments&... arguments) {
  first_.handler().information(format, arguments...);
  ++differences_;
}

VykMsg* FynIndexComparison::compare(bool listsWords) {
  // Lengths and numbers are compared even with `listsWords`, and then each word listed counts as a
  // difference.
  if (VykMsg* cause = compareWords(listsWords)) return cause;
  if (VykMsg* cause = compareLengths()) return cause;
  if (VykMsg* cause = compareNumbers()) return cause;
  if (differences_ == 0) {
    first_.handler().information("No differences found.");
  } else {
    first_.handler().information("%d differences found.", differences_);
  }
  return nullptr;
}

VykMsg* FynIndexComparison::compareWords(bool listsWords) {
  FynIndexWords first(first_.index()), second(second_.index());
  VykMsg* cause = first.next();
  if (!cause) cause = second.next();
  // Runs until both sides are out of words. With a, c against b, c it tells "< a" and "> b", then
  // compares the postings of c.
  for (std::int32_t count = 1; !cause && (!first.key().empty() || !second.key().empty()); ++count) {
    const bool areBoth = !first.key().empty() && !second.key().empty();
    if (areBoth && !listsWords && count % wordsBetweenProgress == 0) {
      first_.handler().information("%ld words (%s)", count, first_.wordOf(first.key()));
    }
    if (areBoth && !listsWords && first.key() == second.key()) {
      std::unique_ptr<FynPostingList> lists[2];
      cause = first_.index().postings(first.value(), nullptr, lists[0]);
      if (!cause) cause = second_.index().postings(second.value(), nullptr, lists[1]);
      if (!cause) {
        // Postings that compare as equal may still differ in their segment, so that decides
        // between them.
        cause = compareLists(
            *lists[0], *lists[1], first_.wordOf(first.key()),
            [](const posting& a, const posting& b) { return a == b ? a.segment <=> b.segment : a <=> b; });
      }
      if (!cause) cause = first.next();
      if (!cause) cause = second.next();
    } else if (!first.key().empty() && (!areBoth || listsWords || first.key() < second.key())) {
      // With `listsWords` the words of the first come here before those of the second, and a word
      // of both is told twice.
      tell("< %s", first_.wordOf(first.key()));
      cause = first.next();
    } else {
      tell("> %s", second_.wordOf(second.key()));
      cause = second.next();
    }
  }
  return cause;
}

VykMsg* FynIndexComparison::compareLengths() {
  const bool areKept[] = {first_.index().hasLengths(), second_.index().hasLengths()};
  if (areKept[0] != areKept[1]) tell("%s Universal Postings List", areKept[0] ? "<" : ">");
  if (!areKept[0] || !areKept[1]) return nullptr;
  const auto first = openList(first_, 0), second = openList(second_, 0);
  // Here the mark stands for the side without the list: ">" when the first has one and the second
  // has none.
  if (!first != !second) tell("%s Empty Universal Postings List", first ? ">" : "<");
  if (!first || !second) return nullptr;
  // The copy of an old index gives each document the length 1.
  bool isFirst = true, comparesLengths = true;
  return compareLists(*first, *second, "_UPL_", [&](const posting& a, const posting& b) {
    const bool isSamePlace = a.doc == b.doc && a.field == b.field;
    // Looked at for the first pair alone. Length 1 against 250 in the same place is told once, and
    // from then on pairs in the same place are equal whatever their lengths.
    if (isFirst && isSamePlace && a.position != b.position && (a.position == 1 || b.position == 1)) {
      tell("%s No term counts in UPL.", a.position == 1 ? "<" : ">");
      comparesLengths = false;
    }
    isFirst = false;
    return isSamePlace && !comparesLengths ? std::strong_ordering::equal : a <=> b;
  });
}

VykMsg* FynIndexComparison::compareNumbers() {
  const bool areKept[] = {first_.index().hasNumbers(), second_.index().hasNumbers()};
  if (areKept[0] != areKept[1]) tell("%s Numeric Postings Lists", areKept[0] ? "<" : ">");
  if (!areKept[0] || !areKept[1]) return nullptr;
  for (int field = 1; field < 256; ++field) {
    const auto first = openList(first_, field), second = openList(second_, field);
    if (!first != !second) tell("%s No numeric list for field %d", first ? ">" : "<", field);
    if (!first || !second) continue;
    const auto order = [](const posting& a, const posting& b) { return a <=> b; };
    if (VykMsg* cause = compareLists(*first, *second, "Field " + std::to_string(field), order)) return cause;
  }
  return nullptr;
}

template <typename Order>
VykMsg* FynIndexComparison::compareLists(FynPostingList& first, FynPostingList& second,
                                         std::string_view label, Order order) {
  const posting *a = nullptr, *b = nullptr;
  VykMsg* cause = first.next(a);
  if (!cause) cause = second.next(b);
  while (!cause && (a || b)) {
    // A side that has run out counts as greater, so that the rest of the other is told, and
    // `order` is called only with two postings.
    const auto comparison = !b  ? std::strong_ordering::less
                            : a ? order(*a, *b)
                                : std::strong_ordering::greater;
    if (comparison != 0) {
      const posting& p = comparison < 0 ? *a : *b;
      tell("%s %s (%ld, %ld, %ld, %ld)", comparison < 0 ? "<" : ">", label, p.doc, p.field, p.segment,
           p.position);
    }
    // Equal postings move both sides on, otherwise only the lesser one moves. After a failure of
    // the first, the second isn't read.
    if (comparison <= 0) cause = first.next(a);
    if (!cause && comparison >= 0) cause = second.next(b);
  }
  return cause;
}
