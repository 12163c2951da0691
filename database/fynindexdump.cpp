/*
 * Goes through the words of an index, then through the lists 0 to 255 that belong to no word, and
 * hands each to dumpList. The level decides there whether the count is enough, or whether the
 * postings are read one by one or the pages piece by piece. A failure in one list is reported and
 * the next list follows.
 */
#include "database/fynindexdump.h"

#include "index/fynindexwords.h"
#include "platform/fynerrorhandler.h"

namespace {

VykMsg* dumpPagesOf(const FynErrorHandler& client, FynPostingList& list, std::string_view label) {
  std::vector<FynPostingsValue> pieces;
  std::uint32_t used = 0;
  if (VykMsg* cause = list.pieces(pieces, used)) return cause;
  // A list without pieces gets no line at all, not even its label.
  if (pieces.empty()) return nullptr;
  client.information("%s (%d)\t%ld\t%ld\t%ld\n", label, list.total(), list.value().page.size, used,
                     pieces.size());
  for (const FynPostingsValue& piece : pieces) {
    const posting &a = piece.first, &b = piece.last;
    client.information("\t%6ld%6ld%6ld\t(%ld,%ld,%ld)\t(%ld,%ld,%ld)\n", piece.count, piece.page.size,
                       piece.slack, a.doc, a.field, a.position, b.doc, b.field, b.position);
  }
  return nullptr;
}

VykMsg* dumpPostingsOf(const FynErrorHandler& client, FynPostingList& list, std::int32_t level) {
  posting before;
  const posting* p = nullptr;
  VykMsg* cause = list.next(p);
  for (; !cause && p; cause = list.next(p)) {
    // Postings of one document follow each other, so a look at the one before is enough to leave
    // out repeats. Places (3,1), (3,1), (3,2), (5,1) give 3 and 5 for documents, and three lines
    // for fields.
    const bool isOther = p->doc != before.doc || (level == dumpFields && p->field != before.field);
    if (level == dumpPostings) {
      client.information("\t%d\t%d\t%d\t%d\n", p->doc, p->field, p->segment, p->position);
    } else if (isOther && level == dumpFields) {
      client.information("\t%d\t%d\n", p->doc, p->field);
    } else if (isOther) {
      client.information("\t%d\n", p->doc);
    }
    before = *p;
  }
  return cause;
}

// What can't be read ends with the message that says why.
void dumpList(iDB& database, std::string_view label, std::string_view value, std::int32_t level) {
  const FynErrorHandler& client = database.handler();
  FynInvFile& index = database.index();
  std::unique_ptr<FynPostingList> list;
  if (level != dumpPages) client.information("%s\t(%ld)\n", label, index.count(value));
  // For counts the list is never opened: the value alone gives the number.
  VykMsg* cause = level == dumpCounts ? nullptr : index.postings(value, nullptr, list);
  if (!cause && list)
    cause = level == dumpPages ? dumpPagesOf(client, *list, label) : dumpPostingsOf(client, *list, level);
  VykReportWarning(cause);
}

}  // namespace

void FynDumpIndex(iDB& database, std::int32_t level) {
  if (level < dumpCounts || level > dumpPages) level = dumpCounts;
  FynInvFile& index = database.index();
  FynIndexWords words(index);
  do {
    if (VykMsg* cause = words.next()) {
      VykReportWarning(cause);
    } else if (!words.key().empty()) {
      // An empty key ends the loop, not a failure: after one, the next word is tried as long as
      // there is a key.
      dumpList(database, database.wordOf(words.key()), words.value(), level);
    }
  } while (!words.key().empty());
  for (int list = 0; list < 256; ++list) {
    std::string_view value;
    // Unlike a list that can't be read, a failed search ends the dump.
    if (VykMsg* cause = index.find(FynInvFile::listKey(list), value)) return VykReportWarning(cause);
    if (value.empty()) continue;
    const std::string label = list == 0 ? "Universal List" : "Field " + std::to_string(list);
    dumpList(database, label, std::string(value), level);
  }
}
