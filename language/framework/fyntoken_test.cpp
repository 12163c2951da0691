#include "language/framework/fyntoken.h"

#include <cstdint>
#include <gtest/gtest.h>
#include <stdexcept>

namespace {

// Whoever catches the exception may go on with the list.
TEST(FynTokenList, HasNoMoreRoomThanItGot) {
  FynTokenList tokens(1);
  EXPECT_THROW(tokens.grow(SIZE_MAX), std::length_error);
  EXPECT_EQ(tokens.capacity(), 1U);
}

}  // namespace
