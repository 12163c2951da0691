/*
 * Tests the stacks, the cursor and the pair table at their edges: empty, full to a limit, and one
 * step beyond. The stack tests build on OverflowTest, since their arrays may leave memory; the
 * other two need no fixture.
 */
#include "storage/fynstack.h"

#include "storage/fyncursor.h"
#include "storage/fynpairtable.h"
#include "storage/testing/overflowfile.h"

namespace {

class Stack : public OverflowTest {};

TEST_F(Stack, GivesTheLastElementFirst) {
  const auto stack = qoStackCreate(sizeof(int), 2, 2);
  // The second round shows that a cleared stack can be filled again from the bottom. Five elements
  // also go beyond the two that were expected.
  for (int round = 0; round < 2; ++round) {
    for (int i = 1; i <= 5; ++i) ASSERT_TRUE(qoStackPush(*stack, &i));
    EXPECT_EQ(*static_cast<const int*>(qoStackPeek(*stack, 1)), 1);
    EXPECT_EQ(*static_cast<const int*>(qoStackPeek(*stack, 5)), 5);
    EXPECT_FALSE(qoStackPeek(*stack, 0));
    EXPECT_FALSE(qoStackPeek(*stack, 6));
    int element = 0;
    for (int i = 5; i >= 3; --i) {
      EXPECT_TRUE(qoStackPop(*stack, &element));
      EXPECT_EQ(element, i);
    }
    EXPECT_EQ(qoStackCount(*stack), 2);
    // The third element was popped but not erased from the array; peek must go by the count, which
    // is 2.
    EXPECT_FALSE(qoStackPeek(*stack, 3));
    qoStackClear(*stack);
    EXPECT_FALSE(qoStackPop(*stack, &element));
    // The failed pop leaves the 3 of the last successful one.
    EXPECT_EQ(element, 3);
  }
}

class QueryStack : public OverflowTest {
 protected:
  static FynDynArrayPointer array() {
    FynDynArrayPointer result = qoDynArrayCreate(1, 1, 1);
    qoDynArrayPut(*result, "x", 0);
    return result;
  }

  // One array may stay in memory.
  FynQueryStack stack{1};
  VykString text;
};

TEST_F(QueryStack, EmptiesDownToTheMark) {
  const FynDynArrayPointer held = array();
  qoQstkPushText(stack, "a");
  qoQstkPushText(stack, "$mark");
  EXPECT_TRUE(qoQstkPushObject(stack, held));
  qoQstkPushText(stack, "c");
  EXPECT_TRUE(qoQstkPopToMark(stack));
  // The stack's own reference went with its item, and only held is left.
  EXPECT_EQ(held->references(), 1u);
  // The mark is refused but not taken, so the next call still finds it.
  EXPECT_FALSE(qoQstkPopTextIfText(stack, text));
  EXPECT_TRUE(qoQstkPopText(stack, text));
  EXPECT_EQ(text, "$mark");
  EXPECT_TRUE(qoQstkPopTextIfText(stack, text));
  EXPECT_EQ(text, "a");
  EXPECT_FALSE(qoQstkPopToMark(stack));
  EXPECT_FALSE(qoQstkPopText(stack, text));
}

TEST_F(QueryStack, TellsTextsFromArrays) {
  qoQstkPushText(stack, VykString('x', 200));
  EXPECT_FALSE(qoQstkPopObject(stack));
  EXPECT_TRUE(qoQstkPushObject(stack, array()));
  // A null array is refused without being pushed, so the array from the line before is still on
  // top.
  EXPECT_FALSE(qoQstkPushObject(stack, {}));
  EXPECT_FALSE(qoQstkPopTextIfText(stack, text));
  EXPECT_TRUE(qoQstkPopObject(stack));
  EXPECT_TRUE(qoQstkPopText(stack, text));
  EXPECT_EQ(text, VykString('x', 190));
  EXPECT_FALSE(qoQstkPopObject(stack));
}

TEST_F(QueryStack, KeepsOnlySoManyArraysInMemory) {
  // These references let the test look at each array while the stack holds it too.
  const FynDynArrayPointer arrays[] = {array(), array(), array()};
  for (const FynDynArrayPointer& each : arrays) EXPECT_TRUE(qoQstkPushObject(stack, each));
  EXPECT_TRUE(arrays[0]->memory);
  EXPECT_FALSE(arrays[1]->memory);
  EXPECT_FALSE(arrays[2]->memory);
  // Reading an element of a flushed array must bring back its content.
  EXPECT_EQ(*static_cast<char*>(qoDynArrayElement(*arrays[2], 0)), 'x');
}

TEST(Cursor, StaysBetweenTheFirstItemAndTheEnd) {
  class ThreeItems : public FynCursor {
    VykMsg* count(std::int32_t& n) override {
      n = 3;
      return nullptr;
    }
  } cursor;
  // The fourth step finds no further item and stays at 3.
  for (std::int32_t expected : {1, 2, 3, 3}) {
    EXPECT_EQ(cursor.next(), nullptr);
    EXPECT_EQ(cursor.position(), expected);
  }
  EXPECT_TRUE(cursor.atEnd());
  cursor.back(5);
  EXPECT_TRUE(cursor.atStart());
  // The smallest 32-bit number, which has no positive counterpart. A negative step back goes
  // forward, and must stop at the last item.
  cursor.back(-2147483647 - 1);
  EXPECT_EQ(cursor.position(), 3);
  cursor.first();
  EXPECT_EQ(cursor.toEnd(), 3);
}

TEST(PairTable, HoldsOneValueForAKey) {
  FynPairTable table;
  for (std::uint32_t key : {7u, 8u, 9u, 7u}) {
    // The count makes each value tell when it was added: 70, 81, 92, and then 73, which replaces
    // 70 because key 7 is there already.
    qoPairTableAdd(table, key, 10 * key + static_cast<std::uint32_t>(qoPairTableCount(table)));
  }
  std::uint32_t key = 0, value = 0;
  EXPECT_TRUE(qoPairTableFind(table, 7, value));
  EXPECT_EQ(value, 73u);
  EXPECT_TRUE(qoPairTableRemove(table, 7));
  EXPECT_FALSE(qoPairTableRemove(table, 7));
  // With 7 gone, 8 and 9 move up to places 0 and 1, and place 2 is beyond the end.
  EXPECT_TRUE(qoPairTableAt(table, 1, key, value));
  EXPECT_EQ(key, 9u);
  EXPECT_FALSE(qoPairTableAt(table, 2, key, value));
}

}  // namespace
