/*
 * Checks the scoring against fixed numbers, under settings that a test puts in place itself where
 * they matter. They have to be installed before the objects are built, as those read them in their
 * constructors.
 */
#include "query/evaluation/fynscoring.h"

#include <gtest/gtest.h>
#include <map>

#include "platform/fynhost.h"

namespace {

class Settings : public FynHost {
 public:
  // Serves as the host for as long as it lives. One made while another is alive takes its place,
  // and the end of either installs null, so settings aren't handed back to the earlier one.
  explicit Settings(std::map<int, const char*> lines) : lines_(std::move(lines)) { install(this); }
  ~Settings() override { install(nullptr); }
  VykString systemString(FynSystemLine line) const override {
    const auto found = lines_.find(line);
    return found == lines_.end() ? VykString() : VykString(found->second);
  }

 private:
  std::map<int, const char*> lines_;
};

TEST(Scoring, ApproximatesLogarithms) {
  // 255 and 256, like 4095 and 4096, lie on both sides of a further shift by 4 bits, where the
  // result must not jump.
  const struct {
    std::uint32_t number;
    std::int32_t result;
  } cases[] = {{0, 0},     {1, 0},       {2, 100},     {3, 158},      {255, 799},      {256, 800},
               {300, 816}, {4095, 1199}, {4096, 1200}, {65536, 1600}, {1000000, 1993}, {UINT32_MAX, 3199}};
  for (const auto& c : cases) EXPECT_EQ(qoLog2x100(c.number), c.result) << c.number;
}

TEST(Scoring, WeighsWordsByATable) {
  const Settings settings({{scoringLine, "0"}});
  const FynTermWeights weights(9, 1000);
  const std::int32_t expected[] = {0, 192, 196, 198, 200, 201, 202, 202};
  for (std::int32_t i = 0; i < 8; ++i) EXPECT_EQ(weights.of(i), expected[i]) << i;
  EXPECT_EQ(weights.best(), 202);
  EXPECT_EQ(FynTermWeights(8, 0).of(1), 200);
  EXPECT_EQ(FynTermWeights(32768, 0).of(1), 136);
  EXPECT_EQ(FynTermWeights(32769, 0).of(1), 128);
}

TEST(Scoring, WeighsWordsByTheirRarity) {
  const Settings settings({{scoringLine, "2"},
                           {growthLine, "10"},
                           {mostCountedLine, "5"},
                           {rarityLine, "10"},
                           {leastWeightLine, "0"}});
  const FynTermWeights weights(10, 1000);
  // 1000 / 10 + 1 is 101 with a logarithm of 665, times 10 for the first weight. The sixth
  // occurrence gets what the fifth does, since only 5 are counted.
  const std::int32_t expected[] = {0, 6650, 6816, 6922, 7002, 7068, 7068};
  for (std::int32_t i = 0; i < 7; ++i) EXPECT_EQ(weights.of(i), expected[i]) << i;
  // As many weights as there is room for.
  const Settings tooMany(
      {{scoringLine, "2"}, {growthLine, "10"}, {mostCountedLine, "500"}, {rarityLine, "10"}});
  EXPECT_EQ(FynTermWeights(1, 1).of(500), FynTermWeights(1, 1).of(19));
}

TEST(Scoring, ScoresHitsWithinTheirRange) {
  {
    const Settings settings({{scoringLine, "3"}});
    EXPECT_EQ(FynScorer(1).score(8170, 817), 10);
    EXPECT_EQ(FynScorer(1).score(1, 817), 1) << "what was found is a hit";
    // This sum doesn't fit the 32-bit division, so it also tries the 64-bit one.
    EXPECT_EQ(FynScorer(1).score(std::int64_t{1} << 40, 1), 65535);
  }
  const Settings settings({{scoringLine, "2"}, {bestScoreLine, "1000"}});
  const FynScorer scorer(817 * 50);
  EXPECT_EQ(scorer.score(817 * 50, 817), 1000) << "the best document of the usual length";
  EXPECT_EQ(scorer.score(817 * 25, 817), 500);
}

TEST(Scoring, DividesByTheLengthsOfDocuments) {
  const struct {
    const char *mode, *areCounted;
    std::int32_t usual, longer;
  } cases[] = {{"0", "Y", 1, 1}, {"2", "Y", 817, 1201}, {"3", "Y", 817, 1201}, {"2", "N", 817, 817}};
  for (const auto& [mode, areCounted, usual, longer] : cases) {
    const Settings settings({{scoringLine, mode}, {lengthsLine, areCounted}});
    EXPECT_EQ(FynDocumentLengths(false).divisor(7), usual) << "an older index knows none";
    FynDocumentLengths lengths;
    lengths.set(7, 0);
    lengths.set(5000, 4096);
    EXPECT_EQ(lengths.divisor(7), usual) << mode;
    EXPECT_EQ(lengths.divisor(5000), longer) << mode;
    // There are three ways to 0: 6 and 5001 are empty places in blocks that exist, 1500 lies in a
    // block that was never made, and 9000 behind the last one.
    for (const std::int32_t none : {6, 1500, 5001, 9000}) EXPECT_EQ(lengths.divisor(none), 0) << none;
  }
}

}  // namespace
