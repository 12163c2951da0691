// Hits are sorted by fields in a temporary file, however little memory there is for it.
#include <algorithm>
#include <filesystem>
#include <gtest/gtest.h>
#include <string>
#include <utility>
#include <vector>

#include "engine/api/testing/apitest.h"

namespace {

class FieldOrderTest : public ApiDatabaseTest {
 protected:
  FieldOrderTest() : ApiDatabaseTest({{273, "2"}}) {}

  static bool hasFile() {
    std::filesystem::directory_iterator files(place_);
    return std::ranges::any_of(files, [](const std::filesystem::directory_entry& file) {
      return file.path().filename().string().starts_with("sh");
    });
  }

  static inline std::string place_;
  static inline bool wasThere_ = false;
};

TEST_F(FieldOrderTest, NeedsMemoryForSomeOfTheHits) {
  constexpr int count = 300;  // memory holds 36 of them
  sDatabase* sea = make("sea", "text (DS)\nname (DS)\nport (DS)\n");
  std::string texts;
  for (int i = 1; i <= count; ++i) {
    texts += "-TEXT-\nwhale\n";
    if (i % 10 != 0) texts += "-NAME-\n" + std::string(i % 10, 'a') + "\n";
    texts += "-PORT-\n" + std::to_string(1000 + i * 7 % count) + "\n-ENDDOC-\n";
  }
  write("texts.txt", texts);
  add(sea, {"texts.txt"});
  place_ = directory_.path();
  client_.interruptCallback = [] {
    wasThere_ |= hasFile();
    return 0;
  };
  ASSERT_EQ(sModEnv(environment_, &client_), 1);

  // The longest names first, those without one last; in each group the ports rise.
  ASSERT_EQ(sSearchDB(sea, "whale", 1), count);
  const std::vector<int> orders = {1, 0};
  EXPECT_EQ(sSortHitsByFieldsDB(sea, "name, port", orders.data(), 2), count) << messages();
  std::vector<std::pair<int, int>> places;
  for (unsigned docid; sGetHitDocidDB(sea, &docid);) {
    const int document = static_cast<int>(docid);
    places.emplace_back(-(document % 10), document * 7 % count);
  }
  EXPECT_EQ(places.size(), count);
  EXPECT_TRUE(std::ranges::is_sorted(places));
  EXPECT_TRUE(wasThere_);
  EXPECT_FALSE(hasFile());
}

// The index spells umlauts out, and so do the stored names of fields.
TEST_F(ApiDatabaseTest, KnowsFieldsByTheirGermanNames) {
  sDatabase* sea = make("sea", "text (DST)\n\"H\xF6he\" (DS)\nlanguage = german\nCharset = latin1\n");
  write("one.txt", "-TEXT-\nWelle\n-H\xD6HE-\n30\n-ENDDOC-\n");
  add(sea, {"one.txt"});
  ASSERT_EQ(sSearchDB(sea, "welle", 0), 1);
  const int rising = 0;
  EXPECT_EQ(sSortHitsByFieldsDB(sea, "h\xF6he", &rising, 1), 1) << messages();
  EXPECT_EQ(sSetOptDB(sea, "TITLE:h\xF6he"), 1);
  sFLDtag field;
  ASSERT_EQ(sFindFldDB(sea, "h\xF6he", &field), 1);
  EXPECT_EQ(field.title, 1);
}

}  // namespace
