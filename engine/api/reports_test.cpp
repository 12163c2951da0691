// What the library tells of an index, through the public header alone.
#include <gtest/gtest.h>
#include <string>

#include "engine/api/fyn24b.h"
#include "engine/api/testing/apitest.h"

namespace {

class Reports : public ApiDatabaseTest {
 protected:
  Reports() {
    client_.infoCallback = [](char* text) { told_ += text; };
    EXPECT_EQ(sModEnv(environment_, &client_), 1);
    write("whale.txt", "The white whale\n\nwhale 12\n");
    write("bread.txt", "White bread\n");
    sea_ = make("sea");
    add(sea_, {"whale.txt", "bread.txt"});
    told();
  }
  static std::string told() { return std::exchange(told_, {}); }

  sDatabase* sea_ = nullptr;

 private:
  static inline std::string told_;
};

TEST_F(Reports, SayWhetherAnIndexIsSound) {
  EXPECT_EQ(sVerifyDB(sea_, sVerifyProgress | sVerifyDocuments, nullptr, 0, 1), 0) << messages();
  EXPECT_EQ(told(), "4 words to verify0 words verified (0%)0 errors, 0 warnings");
  EXPECT_EQ(sVerifyDB(sea_, sVerifyProgress | sVerifyWords, "sea", 1, 0), 0) << messages();
  EXPECT_EQ(
      told(),
      "Start word not found; going on at WHALE2 words to verify0 words verified (0%)0 errors, 0 warnings");
  EXPECT_EQ(messages(), "");
}

}  // namespace
