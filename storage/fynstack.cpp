/*
 * Works two stacks. FynStack keeps its own count over a paged array, and this count alone decides
 * what is on the stack: popped elements stay in the array until a push overwrites them.
 * FynQueryStack has its top at the back of a vector, where the type of the item tells a text from
 * an array.
 */
#include "storage/fynstack.h"

#include <utility>

#include "platform/fynerrorhandler.h"

std::unique_ptr<FynStack> qoStackCreate(std::int32_t elementSize, std::int32_t expected,
                                        std::int32_t blockElements) {
  FynDynArrayPointer elements = qoDynArrayCreate(elementSize, expected, blockElements);
  if (elements) return std::make_unique<FynStack>(FynStack{std::move(elements)});
  sMessage(fynInternal, 1288);
  return nullptr;
}

bool qoStackPush(FynStack& stack, const void* element) {
  // The count is also the index of the next free place. It rises only after the element is stored,
  // so a failed push leaves the stack as it was.
  if (!qoDynArrayPut(*stack.elements, element, stack.count)) return false;
  ++stack.count;
  return true;
}

bool qoStackPop(FynStack& stack, void* element) {
  if (stack.count == 0 || !qoDynArrayGetElement(*stack.elements, element, stack.count - 1)) return false;
  --stack.count;
  return true;
}

const void* qoStackPeek(FynStack& stack, std::int32_t n) {
  if (n >= 1 && n <= stack.count) return qoDynArrayElement(*stack.elements, n - 1);
  sMessage(fynInternal, 1289, n);
  return nullptr;
}

namespace {

// Null stands for an empty stack as well as for an array on top, so callers that must tell them
// apart test for empty themselves.
const VykString* topText(const FynQueryStack& stack) {
  return stack.items.empty() ? nullptr : std::get_if<VykString>(&stack.items.back());
}

bool isMark(const VykString& text) {
  return text[0] == '$';
}

}  // namespace

void qoQstkPushText(FynQueryStack& stack, const VykString& text) {
  if (text.length() > FynQueryStack::maxText) {
    sMessage(fynInternal, 1559, text, FynQueryStack::maxText);
  }
  stack.items.emplace_back(VykString(std::string_view(text).substr(0, FynQueryStack::maxText)));
}

bool qoQstkPushObject(FynQueryStack& stack, FynDynArrayPointer array) {
  if (!array) {
    sMessage(fynInternal, 1208);
    return false;
  }
  stack.items.emplace_back(std::move(array));
  std::int32_t arrays = 0;
  for (const auto& item : stack.items) {
    const auto* held = std::get_if<FynDynArrayPointer>(&item);
    // Counts arrays from the bottom and passes over texts. With residentArrays 1, the first array
    // is left alone and the second and third are flushed.
    if (!held || ++arrays <= stack.residentArrays || qoDynArrayFlush(**held)) continue;
    sMessage(fynInternal, 1209);
    return false;
  }
  return true;
}

bool qoQstkPopText(FynQueryStack& stack, VykString& text) {
  if (stack.items.empty()) {
    sMessage(fynInternal, 1566);
    return false;
  }
  const VykString* top = topText(stack);
  if (top) {
    // Copied before pop_back destroys the item to which top points.
    text = *top;
  } else {
    sMessage(fynInternal, 1738);
  }
  stack.items.pop_back();
  return top != nullptr;
}

bool qoQstkPopTextIfText(FynQueryStack& stack, VykString& text) {
  if (stack.items.empty()) return false;
  const VykString* top = topText(stack);
  if (!top) sMessage(fynInternal, 1737);
  // A mark or an array stays on the stack.
  return top && !isMark(*top) && qoQstkPopText(stack, text);
}

FynDynArrayPointer qoQstkPopObject(FynQueryStack& stack) {
  if (stack.items.empty() || topText(stack)) {
    sMessage(fynInternal, stack.items.empty() ? 1741 : 1740);
    return {};
  }
  FynDynArrayPointer array = std::move(std::get<FynDynArrayPointer>(stack.items.back()));
  stack.items.pop_back();
  return array;
}

bool qoQstkPopToMark(FynQueryStack& stack) {
  for (; !stack.items.empty(); stack.items.pop_back()) {
    // The mark itself stays on top.
    if (const VykString* top = topText(stack); top && isMark(*top)) return true;
  }
  return false;
}
