/*
 * Checks FynBTreePage against exact bytes, against its pairs written out as text, and against a
 * std::map that goes through the same random changes. Small helpers turn a page into a string of
 * its image and such a string back into a page. The fixed cases settle the layout, the limits and
 * the choice of the split point. The random ones use constant seeds and count their rare outcomes,
 * so that a run which meets none of them fails.
 */
#include "storage/fynbtreepage.h"

#include <gtest/gtest.h>
#include <map>
#include <string>

#include "platform/testing/randomdata.h"

using namespace std::string_literals;

namespace {

std::string imageOf(const FynBTreePage& page) {
  return {reinterpret_cast<const char*>(page.image().data()), page.image().size()};
}

// The bytes only lie in the page's room so far: `restore` has to run on the result before its
// pairs can be used.
FynBTreePage pageOf(std::string_view image) {
  FynBTreePage page;
  std::copy(image.begin(), image.end(), page.room(static_cast<std::uint32_t>(image.size())));
  return page;
}

std::string pairsOf(const FynBTreePage& page) {
  std::string text;
  for (std::uint32_t i = 0; i < page.count(); ++i) {
    text += std::string(page.key(i)) + "=" + std::string(page.value(i)) + " ";
  }
  return text;
}

TEST(BTreePage, StoresPairsAsWrittenAndSlotsInKeyOrder) {
  FynBTreePage page(32);
  ASSERT_TRUE(page.update("b", "12"));
  ASSERT_TRUE(page.update("a", ""));
  ASSERT_TRUE(page.update("abc", "3"));
  // Of the 32 bytes, 8 hold data, 8 are free, 12 are slots and 4 the trailer. The slots run from
  // the last key to the first: b at offset 0, abc at 4, a at 3.
  EXPECT_EQ(imageOf(page),
            "b12aabc3"s + "\0\0\0\0\0\0\0\0"s + "\1\2\0\0"s + "\3\1\0\4"s + "\1\0\0\3"s + "\0\3\0\0"s);

  FynBTreePage restored = pageOf(imageOf(page));
  ASSERT_TRUE(restored.restore());
  EXPECT_EQ(pairsOf(restored), "a= abc=3 b=12 ");
  EXPECT_EQ(restored.freeSpace(), 8u);

  // A value of another length goes to the end, and what lay behind it closes up.
  ASSERT_TRUE(restored.update("b", "123"));
  EXPECT_EQ(imageOf(restored).substr(0, 9), "aabc3b123");
  restored.remove(0);
  EXPECT_EQ(imageOf(restored).substr(0, 8), "abc3b123");
  EXPECT_EQ(pairsOf(restored), "abc=3 b=123 ");
}

TEST(BTreePage, TakesWhatFitsAndRefusesTheRest) {
  const std::string ten(10, 'x');
  FynBTreePage page(64);
  EXPECT_TRUE(page.update("1" + ten.substr(1), ten));
  EXPECT_TRUE(page.update("2" + ten.substr(1), ten));
  // Each pair takes 20 bytes and a slot of 4, so 64 - 4 - 2 * 24 leaves 12, too few for a third.
  EXPECT_EQ(page.freeSpace(), 12u);
  EXPECT_FALSE(page.update("3" + ten.substr(1), ten));
  // With the old pair's 20 bytes given back there would be 32, but the new pair needs 40; its slot
  // is there already.
  EXPECT_FALSE(page.update("1" + ten.substr(1), ten + ten + ten));
  EXPECT_EQ(page.count(), 2u);
  EXPECT_FALSE(page.resize(51));
  EXPECT_TRUE(page.resize(52));
  EXPECT_EQ(page.freeSpace(), 0u);

  FynBTreePage small(64);
  // One pair on 64 bytes has 64 - 4 - 4 = 56 for key and value together.
  EXPECT_FALSE(small.update("k", std::string(56, 'v')));
  EXPECT_TRUE(small.update("k", std::string(55, 'v')));
  FynBTreePage large(1024);
  EXPECT_FALSE(large.update(std::string(256, 'k'), ""));
  EXPECT_FALSE(large.update("", std::string(256, 'v')));
  EXPECT_TRUE(large.update(std::string(255, 'k'), std::string(255, 'v')));
}

TEST(BTreePage, BehavesLikeAMap) {
  RandomData data(1);
  for (int round = 0; round < 200; ++round) {
    std::map<std::string, std::string> model;
    FynBTreePage page(64 + data.below(2000));
    for (int step = 0; step < 300; ++step) {
      const std::string key = data.text(round % 2 ? 2 : 255), value = data.text(round % 3 ? 20 : 255);
      std::uint32_t i = 0;
      ASSERT_EQ(page.search(key, i), model.contains(key));
      // std::map orders strings by unsigned bytes as the page does, so lower_bound gives the
      // position expected for a missing key too.
      ASSERT_EQ(i, std::distance(model.begin(), model.lower_bound(key)));
      if (data.below(3) == 0) {
        if (model.erase(key)) page.remove(i);
      } else if (page.update(key, value)) {
        // A refused update leaves the model alone, so the comparison below also shows that the
        // page did not change.
        model[key] = value;
      }
      if (step % 50 == 0) {
        page = pageOf(imageOf(page));
        ASSERT_TRUE(page.restore());
      }
      ASSERT_EQ(page.count(), model.size());
      std::uint32_t n = 0;
      for (const auto& [k, v] : model) {
        ASSERT_EQ(page.key(n), k);
        ASSERT_EQ(page.value(n++), v);
      }
    }
    EXPECT_EQ(page.verify(false), nullptr);
  }
}

TEST(BTreePage, SplitsInHalvesWherePairsAreAlike) {
  FynBTreePage page(64);
  // Five pairs of 8 bytes, each with a slot, fill the page exactly: 5 * 12 + 4 = 64. In the cases
  // below the old pairs part as b, d and f, h, j whatever the new key is; e, on the border, goes
  // to the right.
  for (const char* key : {"b", "d", "f", "h", "j"}) ASSERT_TRUE(page.update(key, "1234567"));
  const struct {
    const char* key;
    std::string left, right;
  } cases[] = {{"c", "bcd", "fhj"}, {"a", "abd", "fhj"}, {"e", "bd", "efhj"}, {"i", "bd", "fhij"}};
  for (const auto& [key, left, right] : cases) {
    std::uint32_t i = 0;
    EXPECT_FALSE(page.search(key, i));
    std::vector<FynBTreePage> parts = page.split(i, key, "1234567");
    ASSERT_EQ(parts.size(), 2u);
    const auto keys = [](const FynBTreePage& part) {
      std::string text;
      for (std::uint32_t j = 0; j < part.count(); ++j) text += part.key(j);
      return text;
    };
    EXPECT_EQ(keys(parts[0]), left);
    EXPECT_EQ(keys(parts[1]), right);
  }
}

// Halves by count would overflow here.
TEST(BTreePage, SplitsPairsOfAnyLengths) {
  RandomData data(2);
  int threeParts = 0;
  for (int round = 0; round < 20000; ++round) {
    // The longest pair, 255 + 255 bytes, takes 518 with its slot and the trailer, so it fits on an
    // empty page and `split` must return pages. On 520 bytes it leaves 2, less than another slot
    // needs, which is how a third page comes about.
    FynBTreePage page(520 + data.below(100));
    for (int tries = 0; tries < 20; ++tries) page.update(data.text(255), data.text(255));
    const std::string key = data.text(255), value = data.text(255);
    std::uint32_t i = 0;
    if (page.search(key, i) || page.hasRoom(key, value) || i == page.count()) continue;
    const std::vector<FynBTreePage> parts = page.split(i, key, value);
    ASSERT_GE(parts.size(), 2u);
    threeParts += parts.size() == 3;
    std::string before = pairsOf(page), after;
    for (const FynBTreePage& part : parts) {
      EXPECT_GT(part.count(), 0u);
      after += pairsOf(part);
    }
    const std::string added = key + "=" + value + " ";
    ASSERT_EQ(after.size(), before.size() + added.size());
    // Without the new pair, the joined parts must give the old pairs in their old order.
    after.erase(after.find(added), added.size());
    ASSERT_EQ(after, before);
  }
  EXPECT_GT(threeParts, 0);
  FynBTreePage small(64);
  ASSERT_TRUE(small.update("b", ""));
  EXPECT_TRUE(small.split(0, "a", std::string(60, 'v')).empty());
}

// Whatever `restore` accepts can be changed at will.
TEST(BTreePage, RefusesDamagedImages) {
  FynBTreePage page(256);
  for (int i = 0; i < 12; ++i)
    ASSERT_TRUE(page.update(std::string(i % 3, 'x') + std::to_string(i * 7 % 12), "value"));
  const std::string image = imageOf(page);
  RandomData data(3);
  int accepted = 0;
  for (int round = 0; round < 20000; ++round) {
    std::string damaged = image;
    // Twelve slots and the trailer take 52 bytes, so odd rounds damage only the end of the image,
    // where a hit mostly changes a length, an offset or the count.
    const std::uint32_t slots = round % 2 ? 256 - 56 : 0;
    for (std::uint32_t n = 1 + data.below(3); n > 0; --n) {
      damaged[slots + data.below(256 - slots)] = static_cast<char>(data.below(data.below(2) ? 256 : 16));
    }
    FynBTreePage restored = pageOf(damaged);
    if (!restored.restore()) {
      EXPECT_EQ(restored.count(), 0u);
      continue;
    }
    ++accepted;
    for (int step = 0; step < 20; ++step) {
      restored.update(data.text(5), data.text(9));
      if (restored.count() > 0) restored.remove(data.below(restored.count()));
    }
    EXPECT_TRUE(restored.restore());
  }
  EXPECT_GT(accepted, 0);

  // The data must be covered without gap or overlap: in the gap case byte 0 belongs to no pair,
  // and in the overlap case byte 1 belongs to both, as one covers bytes 0 to 1 and the other 1 to
  // 2.
  const struct {
    const char* what;
    std::string image;
  } cases[] = {
      {"more slots than fit", "abcdefgh"s + "\0\2\0\0"s},
      {"an offset beyond the data", "ab\0\0"s + "\1\1\0\7"s + "\0\1\0\0"s},
      {"a gap before the pair", "abcd"s + "\1\1\0\1"s + "\0\1\0\0"s},
      {"pairs that overlap", "abcd"s + "\1\1\0\1"s + "\1\1\0\0"s + "\0\2\0\0"s},
      {"no room for the count", "ab"s},
  };
  for (const auto& [what, bytes] : cases) EXPECT_FALSE(pageOf(bytes).restore()) << what;
}

}  // namespace
