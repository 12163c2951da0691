/*
 * Runs the linked list through its free functions and through FynLinkedList, then the sorted set
 * that stands on it. The items are short texts, so that contents() can show a whole list as one
 * string. `released` collects what release() is given, in the order of the calls, and has to be
 * cleared before a test reads it. The fixture makes its list with two nodes per block, so that
 * three items already need a second block.
 */
#include "platform/fynlinkedlist.h"

#include <cstring>
#include <gtest/gtest.h>
#include <string>

#include "platform/fynhost.h"
#include "platform/fynsortedset.h"

namespace {

std::string released;

void release(void* item) {
  released += static_cast<const char*>(item);
}
// Looks at the first character alone, so "c1" and "c2" are equal and the key "c" finds either of
// them.
int byFirstLetter(void* a, void* b) {
  return *static_cast<const char*>(a) - *static_cast<const char*>(b);
}
// Gives the item itself as its copy, so nothing has to be freed, and fails for "x" to stand for a
// copy that cannot be made.
void* copyUnlessX(void* item) {
  return std::strcmp(static_cast<const char*>(item), "x") == 0 ? nullptr : item;
}
void* text(const char* item) {
  return const_cast<char*>(item);
}

std::string contents(const FynLinkedListCore* list) {
  std::string result;
  Opaque place;
  while (const void* item = qoLinkedListNext(list, place)) result += static_cast<const char*>(item);
  // Holds only for items of one letter, where the length of the string is the number of items.
  EXPECT_EQ(result.size(), static_cast<std::size_t>(qoLinkedListSize(list)));
  return result;
}

class LinkedList : public testing::Test {
 protected:
  LinkedList() { released.clear(); }
  // Gives up the fixture's own hold. A test that has let go of the list itself must take a hold
  // again before it ends.
  ~LinkedList() override { qoLinkedListFree(list); }
  void append(const char* letters) {
    // Static because the list keeps the pointers after this call. The second character of each
    // text stays zero and ends it.
    static char texts[256][2];
    for (; *letters; ++letters) {
      char* item = texts[static_cast<unsigned char>(*letters)];
      item[0] = *letters;
      EXPECT_TRUE(qoLinkedListAppend(list, item));
    }
  }
  FynLinkedListCore* list = qoLinkedListCreate(2);
};

TEST_F(LinkedList, InsertsAndDeletesAnywhere) {
  EXPECT_EQ(qoLinkedListCreate(0), nullptr);
  append("bc");
  EXPECT_TRUE(qoLinkedListInsertAt(list, text("a"), 1));
  // One position behind the three items is still valid and appends.
  EXPECT_TRUE(qoLinkedListInsertAt(list, text("d"), 4));
  append("e");  // behind the d, which is the last now
  EXPECT_TRUE(qoLinkedListInsertAt(list, text("-"), 3));
  // With six items 7 would be the last valid position, so 8 is refused.
  EXPECT_FALSE(qoLinkedListInsertAt(list, text("x"), 8));
  EXPECT_FALSE(qoLinkedListInsertAt(list, text("x"), 0));
  EXPECT_EQ(contents(list), "ab-cde");
  EXPECT_EQ(qoLinkedListAt(list, 7), nullptr);
  EXPECT_STREQ(static_cast<char*>(qoLinkedListAt(list, 0)), "a");
  EXPECT_STREQ(static_cast<char*>(qoLinkedListAt(list, 5)), "d");
  EXPECT_STREQ(static_cast<char*>(qoListItemAt(list, 5)), "e");

  // Removes the last item, so the append that follows must go behind the d.
  EXPECT_TRUE(qoLinkedListDeleteAt(list, 6, release));
  append("f");
  EXPECT_TRUE(qoLinkedListDeleteAt(list, 1, nullptr));
  EXPECT_TRUE(qoLinkedListDeleteBy(list, text("-"), byFirstLetter, release));
  EXPECT_FALSE(qoLinkedListDeleteBy(list, text("-"), byFirstLetter, release));
  EXPECT_FALSE(qoLinkedListDeleteAt(list, 5, release));
  EXPECT_EQ(contents(list), "bcdf");
  EXPECT_EQ(released, "e-");

  // Deletes the head until nothing is left; the next append must then begin the list afresh.
  while (qoLinkedListDeleteAt(list, 1, nullptr)) {
  }
  append("g");
  EXPECT_EQ(contents(list), "g");
}

TEST_F(LinkedList, InsertsInOrderBeforeEquals) {
  for (const char* item : {"c1", "a1", "c2", "d1", "b1"})
    qoLinkedListInsertBy(list, text(item), byFirstLetter);
  // c2 came after c1 but stands before it, since a new item goes before its equals.
  const char* const expected[] = {"a1", "b1", "c2", "c1", "d1"};
  for (int i = 0; i < 5; ++i) EXPECT_STREQ(static_cast<char*>(qoListItemAt(list, i)), expected[i]);
  EXPECT_STREQ(static_cast<char*>(qoLinkedListFindBy(list, text("c"), byFirstLetter)), "c2");
  EXPECT_EQ(qoLinkedListFindBy(list, text("x"), byFirstLetter), nullptr);
  void* item = qoLinkedListAt(list, 4);
  // Without a comparison the pointer itself is looked for, not its text.
  EXPECT_EQ(qoLinkedListFindBy(list, item, nullptr), item);
}

TEST_F(LinkedList, WalksOnFromARemovedItem) {
  Opaque place;
  EXPECT_EQ(qoLinkedListNext(list, place), nullptr);
  append("abc");
  qoLinkedListNext(list, place);
  // The walk stands on the a that is removed here, and must still find its way to the b.
  qoLinkedListDeleteAt(list, 1, nullptr);
  EXPECT_STREQ(static_cast<char*>(qoLinkedListNext(list, place)), "b");
  qoLinkedListNext(list, place);
  EXPECT_EQ(qoLinkedListNext(list, place), nullptr);
  // The walk has met the end and stays on the c, so an item appended later is still reached.
  append("d");
  EXPECT_STREQ(static_cast<char*>(qoLinkedListNext(list, place)), "d");
}

TEST_F(LinkedList, EndsWithItsLastHolder) {
  append("ab");
  {
    const FynLinkedList first(list);
    const FynLinkedList second(first);
    // The fixture's hold is gone, but the two holders keep the list alive, so nothing is released
    // yet.
    qoLinkedListFreeWith(list, release);
    EXPECT_EQ(released, "");
    EXPECT_EQ(second.size(), 2);
    // Takes the fixture's hold back while the holders still exist. Without it the list would end
    // with this block, and the lines below and the destructor would use it after its end.
    qoLinkedListAddRef(list);
  }
  qoLinkedListFreeNodes(list, release);
  EXPECT_EQ(released, "ab");
  append("c");
  EXPECT_EQ(contents(list), "c");
}

TEST_F(LinkedList, CopiesAllOrNothing) {
  append("abx");
  FynLinkedList holder(list);
  // a and b are copied before x fails, so these two copies go to release.
  EXPECT_EQ(holder.deepCopy(copyUnlessX, release), nullptr);
  EXPECT_EQ(released, "ab");
  holder.deleteAt(3, nullptr);
  const auto copy = holder.deepCopy(copyUnlessX, release);
  ASSERT_TRUE(copy);
  EXPECT_EQ(copy->size(), 2);
  // The list is appended to itself: the walk must stop after the two items that were there at
  // first, or it would run after its own additions.
  EXPECT_TRUE(holder.concat(&holder, copyUnlessX));
  EXPECT_EQ(contents(list), "abab");
  EXPECT_EQ(copy->size(), 2);
  EXPECT_FALSE(FynLinkedList(static_cast<FynErrorHandler*>(nullptr), 0).created());
}

TEST_F(LinkedList, KnowsTheOpenDatabasesOfAnEnvironment) {
  struct Environment : FynObject {
    Environment() : FynObject(nullptr) {}
  } environment;
  struct Database : Environment {
    const char* className() const override { return "iDB"; }
  } database;
  struct Host : FynHost {
    FynLinkedListCore* openDatabases(const FynObject* environment) const override {
      return environment == expected ? list : nullptr;
    }
    const FynObject* expected;
    FynLinkedListCore* list;
  } host;
  // The host answers with the list for this one object and with null for others.
  host.expected = &environment;
  host.list = list;
  FynHost::install(&host);
  EXPECT_EQ(qoVirtualDatabaseList(&environment), list);
  EXPECT_EQ(qoVirtualDatabaseList(&database), nullptr);
  // The host is a local object and must not stay installed when the test ends.
  FynHost::install(nullptr);
}

TEST(SortedSet, KeepsEachItemOnce) {
  released.clear();
  FynSortedSet* set = qoSortedSetCreate(byFirstLetter, release, 1);
  for (const char* item : {"c", "a", "d", "b"}) EXPECT_EQ(qoSortedSetAdd(set, text(item)), 1);
  // Equal to the c by its first letter, so it is not added.
  EXPECT_EQ(qoSortedSetAdd(set, text("c again")), 0);
  EXPECT_EQ(qoSortedSetAdd(set, nullptr), 0);
  EXPECT_TRUE(qoSortedSetRemove(set, text("b")));
  EXPECT_FALSE(qoSortedSetRemove(set, text("b")));

  FynSortedSet* other = qoSortedSetCreate(byFirstLetter, release, 1);
  for (const char* item : {"d", "e"}) qoSortedSetAdd(other, text(item));
  EXPECT_TRUE(qoSortedSetMerge(set, other, copyUnlessX));
  EXPECT_EQ(released, "bd");  // the item that was removed, and the copy that was not needed
  qoSortedSetAdd(other, text("x"));
  // d and e are there already, so their copies are released again; then x cannot be copied and the
  // merge ends.
  EXPECT_FALSE(qoSortedSetMerge(set, other, copyUnlessX));
  qoSortedSetDestroy(other);

  std::string walked;
  for (void* item = qoSortedSetFirst(set); item; item = qoSortedSetNext(set))
    walked += static_cast<char*>(item);
  EXPECT_EQ(walked, "acde");

  released.clear();
  qoSortedSetAddRef(set);
  // One more holder remains, so this call only counts down and the four items stay.
  qoSortedSetDestroyWith(set);
  EXPECT_EQ(qoSortedSetCount(set), 4);
  qoSortedSetClear(set);
  EXPECT_EQ(released, "acde");
  EXPECT_EQ(qoSortedSetNext(set), nullptr);
  qoSortedSetDestroyWith(set);
}

}  // namespace
