// Stacks that may grow beyond memory.
//
// FynStack holds elements of one size in a paged array. FynQueryStack holds the texts and result arrays of a
// query that is being worked out; a text that begins with '$' is a mark, down to which the stack can be
// emptied. Of its arrays only so many stay in memory as it was told.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <variant>
#include <vector>

#include "platform/vykstring.h"
#include "storage/fyndynarray.h"

struct FynStack {
  FynDynArrayPointer elements;
  std::int32_t count = 0;  // the array may have more
};

// Null when the array cannot be made.
std::unique_ptr<FynStack> qoStackCreate(std::int32_t elementSize, std::int32_t expected,
                                        std::int32_t blockElements);
bool qoStackPush(FynStack& stack, const void* element);
// False, with `element` untouched, when the stack is empty.
bool qoStackPop(FynStack& stack, void* element);
// Element n, counted from 1 at the bottom; null when there is none.
const void* qoStackPeek(FynStack& stack, std::int32_t n);
inline void qoStackClear(FynStack& stack) {
  stack.count = 0;
}
inline std::int32_t qoStackCount(const FynStack& stack) {
  return stack.count;
}

struct FynQueryStack {
  static constexpr std::size_t maxText = 190;

  std::int32_t residentArrays;
  std::vector<std::variant<VykString, FynDynArrayPointer>> items = {};
};

// A text that is too long is cut, with an internal message.
void qoQstkPushText(FynQueryStack& stack, const VykString& text);
// Moves the arrays above the first `residentArrays` to the overflow file; false when that fails.
bool qoQstkPushObject(FynQueryStack& stack, FynDynArrayPointer array);
// Takes the top. An array there is lost.
bool qoQstkPopText(FynQueryStack& stack, VykString& text);
// Takes the top when it is a text and no mark.
bool qoQstkPopTextIfText(FynQueryStack& stack, VykString& text);
// Takes the top when it is an array; else null.
FynDynArrayPointer qoQstkPopObject(FynQueryStack& stack);
// Takes everything above the highest mark; everything, and false, when there is none.
bool qoQstkPopToMark(FynQueryStack& stack);
inline void qoQstkClear(FynQueryStack& stack) {
  stack.items.clear();
}
