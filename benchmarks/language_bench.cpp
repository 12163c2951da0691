// Text into words: 10 MB of English, made of the shipped stop words and of common words in the proportions of
// written language, goes through the English language system in pieces of 64 KB, into one list of 125 tokens,
// as a document does when it is indexed.
#include <algorithm>
#include <benchmark/benchmark.h>
#include <cstdint>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <random>
#include <sstream>
#include <string>
#include <string_view>
#include <vector>

#include "language/components/testing/shippedlanguage.h"

namespace {

constexpr std::size_t textSize = 10'000'000, pieceSize = 65'536;

// The most frequent first.
constexpr const char* functionWords =
    "the of and to a in that is was it for on with he as i his be at by you are this not but had have they "
    "from she or which "
    "we an there were her been their one all would will if can has so no what when more who";
constexpr const char* contentWords =
    "time people year way day man thing woman life child world school state family student group country "
    "problem hand part "
    "place case week company system program question work government number night point home water room "
    "mother area money "
    "story fact month lot right study book eye job word business issue side kind head house service friend "
    "father power hour "
    "game line end member law car city community name president team minute idea body information back "
    "parent face others "
    "level office door health person art war history party result change morning reason research girl guy "
    "moment air teacher "
    "force education said made found called asked looked used wanted seemed turned started showed played "
    "moved lived believed "
    "brought happened written provided sitting standing losing paid met included continued setting learned "
    "changed leading "
    "understood watched followed stopped created speaking reading allowed adding spending growing opened "
    "walking winning "
    "offered remembered loving considered appearing buying waiting served dying sending expected building "
    "stayed falling "
    "cutting reached killed remaining suggested raising passed selling required reported decided pulling "
    "development national "
    "relationship organization particularly administration international environmental responsibility "
    "significantly "
    "traditional professional performance possibilities conditions operations political economic general "
    "different important "
    "possible available necessary difficult similar recent several certain foreign natural public private "
    "social common early "
    "young large small great little good new old long high black white simple strong short hard clear late "
    "big low free full "
    "special whole human local sure better best true open red cold blue dark green happy heavy quickly "
    "slowly really actually "
    "probably usually finally suddenly certainly effects values studies theories activities communities "
    "authorities families "
    "companies countries memories libraries machines engines pictures windows gardens mountains rivers "
    "islands bridges farmers "
    "soldiers doctors workers leaders readers writers players voices letters papers numbers figures colours "
    "flowers animals "
    "horses birds fishes trees leaves stones metals";

std::vector<std::string> split(const std::string& text) {
  std::istringstream words(text);
  return {std::istream_iterator<std::string>(words), {}};
}

// Draws words so that the nth comes about 1/n times as often as the first.
class Vocabulary {
 public:
  explicit Vocabulary(std::vector<std::string> words) : words_(std::move(words)) {
    std::vector<double> weights;
    for (std::size_t n = 0; n < words_.size(); ++n) weights.push_back(1.0 / (static_cast<double>(n) + 2.7));
    choice_ = std::discrete_distribution<std::size_t>(weights.begin(), weights.end());
  }
  const std::string& draw(std::mt19937& random) { return words_[choice_(random)]; }

 private:
  std::vector<std::string> words_;
  std::discrete_distribution<std::size_t> choice_;
};

const std::string& englishText() {
  static const std::string text = [] {
    std::vector<std::string> stopWords = split(functionWords);
    std::ifstream shipped(FYN_RESOURCES "/latin1/english/stop.txt");
    for (std::string word; shipped >> word;) {
      if (std::find(stopWords.begin(), stopWords.end(), word) == stopWords.end()) stopWords.push_back(word);
    }
    Vocabulary small(stopWords), large(split(contentWords));
    std::mt19937 random(1);
    std::string made;
    made.reserve(textSize + 100);
    bool startsSentence = true;
    for (std::size_t column = 0; made.size() < textSize;) {
      std::string word = (random() % 100 < 47 ? small : large).draw(random);
      if (startsSentence) word[0] = static_cast<char>(word[0] - 'a' + 'A');
      const auto chance = random() % 100;
      startsSentence = chance < 6;
      word += chance < 6 ? "." : chance < 12 ? "," : "";
      column += word.size() + 1;
      made += word + (column > 72 ? '\n' : ' ');
      if (column > 72) column = 0;
    }
    return made;
  }();
  return text;
}

template <unsigned flags>
void scanEnglish(benchmark::State& state) {
  const VykPointer<FynLanguageSystem> english = makeShippedLanguage("english");
  const std::string_view text = englishText();
  FynTextBuffer piece(pieceSize);
  FynTokenList tokens(125);
  std::size_t words = 0;
  for (auto _ : state) {
    words = 0;
    for (std::size_t start = 0; start < text.size(); start += pieceSize) {
      if (piece.assign(text.substr(start, pieceSize))) std::abort();
      while (piece.position() < piece.length()) {
        std::int32_t firstTruncated;
        if (english->scanTokens(piece, tokens, firstTruncated, flags)) std::abort();
        words += tokens.count();
      }
    }
  }
  state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(text.size()));
  state.counters["words"] = static_cast<double>(words);
}

// What any scan must do at least: look at each byte, and count the words.
void countWords(benchmark::State& state) {
  const std::string_view text = englishText();
  for (auto _ : state) {
    std::size_t words = 0;
    bool inWord = false;
    for (const char c : text) {
      const bool isLetter = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
      words += isLetter && !inWord;
      inWord = isLetter;
    }
    benchmark::DoNotOptimize(words);
  }
  state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(text.size()));
}

constexpr unsigned marked = FynLanguageSystem::keepStopWords, stemmed = FynLanguageSystem::stemWords;
BENCHMARK(scanEnglish<marked>)->Name("Language/words, stop words marked")->Unit(benchmark::kMillisecond);
BENCHMARK(scanEnglish<marked | stemmed>)
    ->Name("Language/stems, stop words marked")
    ->Unit(benchmark::kMillisecond);
BENCHMARK(scanEnglish<stemmed>)->Name("Language/stems without stop words")->Unit(benchmark::kMillisecond);
BENCHMARK(countWords)->Name("Language/only counting words")->Unit(benchmark::kMillisecond);

}  // namespace
