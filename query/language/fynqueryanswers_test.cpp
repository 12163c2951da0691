// From the text of a query to the documents that an index finds for it.
#include <gtest/gtest.h>
#include <map>
#include <set>
#include <string>

#include "index/fynterm.h"
#include "index/postings/fynplochomper.h"
#include "query/evaluation/fynindexsource.h"
#include "query/language/fynquerybuilder.h"
#include "query/language/testing/querytest.h"

namespace {

// Hands out the postings of one word in the order of the set, then null. The pointers lead into
// the set itself, which must outlive this source.
class Postings : public FynPostingSource {
 public:
  explicit Postings(const std::set<posting>& postings) : next_(postings.begin()), end_(postings.end()) {}
  VykMsg* next(const posting*& found) override {
    found = next_ == end_ ? nullptr : &*next_++;
    return nullptr;
  }

 private:
  std::set<posting>::const_iterator next_, end_;
};

// Holds the collection in two forms: add gathers postings by key in words_, and store writes them
// to the index that find reads. So a test adds its documents first, stores once and asks
// afterwards. Documents get the numbers 1, 2, 3 and so on, in the order of the calls.
class QueryAnswers : public QueryTest {
 protected:
  // A text for each field; a blank line begins a paragraph.
  void add(std::initializer_list<std::string> fields) {
    const std::int32_t id = ++documents_;
    std::int32_t field = 0, length = 0;
    for (const std::string& text : fields) {
      ++field;
      std::int32_t position = 0, segment = 1;
      FynTextBuffer buffer(text);
      FynTokenList tokens(1000);
      std::int32_t firstTruncated = -1;
      ASSERT_EQ(english_->scanTokens(buffer, tokens, firstTruncated, FynLanguageSystem::keepDelimiters),
                nullptr);
      for (std::size_t i = 0; i < tokens.count(); ++i) {
        // A blank line shows up inside a delimiter token, since delimiters are kept. This has to
        // come before the next line, which passes over such tokens.
        if (tokens[i].view().find("\n\n") != std::string_view::npos) ++segment;
        // Stop words get no position. In "Whale, whale, and white bread" the second whale has
        // position 1 and white has 2, which is why "whale adj white" finds that document.
        if (!tokens[i].is(FynToken::indexTerm) || tokens[i].is(FynToken::stopWord)) continue;
        std::string word(tokens[i].view());
        if (tokens[i].is(FynToken::number)) {
          // A number goes into the list of its field as well, with its value where a word has its
          // position. Below it is stored once more as a word, in the form that FynNumberTerm gives
          // it.
          words_[FynInvFile::listKey(static_cast<std::uint8_t>(field))].insert(
              {id, 1, field, std::stoi(word), 1});
          word = FynNumberTerm(word);
        }
        std::string key;
        ASSERT_EQ(english_->sortableKey(word, key, 255), nullptr);
        words_[key].insert({id, 1, field, position++, segment});
        ++length;
      }
    }
    // One posting for each document under key 0, with the count of its indexed words in the place
    // of a position.
    words_[FynInvFile::listKey(0)].insert({id, 1, 1, length, 1});
  }

  void store() {
    index_ = std::make_unique<FynInvFile>("index", file_, file_, std::uint16_t{1024}, std::uint16_t{1024}, 0);
    ASSERT_EQ(index_->ctError(), nullptr);
    FynPloChomper chomper(file_, 0, {20, 4000});
    // The map gives each key once, and its set gives the postings in order and without duplicates.
    for (const auto& [key, postings] : words_) {
      Postings source(postings);
      std::string value;
      ASSERT_EQ(chomper.chomp({}, source, value), nullptr);
      ASSERT_EQ(index_->store(key, value), nullptr);
      index_->addToTotal(static_cast<std::int64_t>(postings.size()));
    }
  }

  // Takes a query the whole way: tokens, expression, node, then a walk over the documents. The
  // result lists their numbers from the highest to the lowest, with a blank between them.
  std::string find(const std::string& text) {
    FynQueryTokenStream stream(*parser_, references_, FynQueryParser::searching);
    EXPECT_EQ(stream.read(text), nullptr);
    FynQueryExpression query;
    EXPECT_EQ(FynQueryBuilder(*english_, *schema_).build(stream.tokens(), query), nullptr);
    FynInterrupt interrupt;
    FynIndexSource source(*index_, *english_, memory_, interrupt);
    FynQueryNode::Owner node;
    EXPECT_EQ(FynMakeQueryNode(query, FynSearchedFields(*schema_), source, node), nullptr);
    std::string found;
    // Each step seeks from just below the last find: after 5 it asks for 4 or less and may come to
    // 2. A query that gives no node skips the loop and finds nothing. Behind document 1 the walk
    // asks for 0, and the node answers with document 0, which ends it.
    for (std::int32_t most = FynDocumentWalk::highest; node; most = node->document() - 1) {
      EXPECT_EQ(node->seek(most), nullptr);
      if (node->document() == 0) break;
      std::int64_t score = 0;
      EXPECT_EQ(node->score(score), nullptr);
      EXPECT_GE(score, 0);
      found += (found.empty() ? "" : " ") + std::to_string(node->document());
    }
    return found;
  }

  std::int32_t documents_ = 0;
  std::map<std::string, std::set<posting>> words_;
  std::unique_ptr<FynInvFile> index_;
  FynSearchMemory memory_;
};

// The third document has white and whales in two paragraphs, so "whales same white" finds nothing
// and "whales same/1 white" finds it. In "1851 <= date < 1995" the lower bound belongs to the
// range and the upper does not: 1851 and 1990 fit, 1995 is out.
TEST_F(QueryAnswers, AreTheDocumentsThatFit) {
  add({"The white whale", "Melville", "1851", "Ahab Ishmael"});
  add({"A whale of a time", "Smith", "1990"});
  add({"White walls\n\nand whales", "Melvin", "1995"});
  add({"Running with wolves", "Runner", "2024"});
  add({"Whale, whale, and white bread", "Baker", "3000000000 42"});
  store();
  const struct {
    std::string query, found;
  } cases[] = {
      {"whale", "5 2 1"},
      {"white whale", "5 1"},
      {"\"white whale\"", "1"},
      {"white near/3 whale", "5 1"},
      {"whale adj white", "5"},
      {"whale same white", "5 1"},
      {"whales same white", ""},
      {"whales same/1 white", "3"},
      {"whale not white", "2"},
      {"not whale", "4 3"},
      {"*", "5 4 3 2 1"},
      {"* whale", "5 2 1"},
      {"wh* @title", "5 3 2 1"},
      {"w^l?e*", "4"},
      {"*al*", "5 3 2 1"},
      {"wh?le", "5 2 1"},
      {"w^ale", "5 2 1"},
      {"whale t?me", "2"},
      {"whale?s bread", ""},
      {"~whall", "5 3 2 1"},
      {"whal~ls", "5 3 2 1"},
      {"running+", "4"},
      {"melv*", "3 1"},
      {"white melville", "1"},
      {"white melville @title", ""},
      {"the", ""},
      {"the whale of", "5 2 1"},
      {"the not whale", "4 3"},
      {"not the", ""},
      {"whale and not the", "5 2 1"},
      {"not unicorn or whale", "5 4 3 2 1"},
      {"whale not (not white)", "5 1"},
      {"not not whale", "5 2 1"},
      {"white not not not whale", "3"},
      {"white same the same whale", "5 1"},
      {"whale w/1 * near/3 white", "5"},
      {"(not white) notsame whale", "4 2"},
      {"1990", ""},
      {"1990 @date", "2"},
      {"date > 1851", "5 4 3 2"},
      {"1851 <= date < 1995", "2 1"},
      {"date != 1990 whale", "5 1"},
      {"date > 2500000000", "5"},
      {"date = 0042", "5"},
      {"date == 0042", "5"},
      {"author = title whale", ""},
      {"author = the whale", ""},
      {"author = d'Baker", "5"},
      {"title >= white", "5 4 3 1"},
      {"m>author", "5"},
      {"date < 2000 m>author", "5"},
      {"<a>white</a> whale m >author", "5"},
      {"smith or (whale baker)", "5 2"},
      {"unicorn or whale", "5 2 1"},
      {"unicorn whale", ""},
      {"wh* near white", "5 1"},
      {"white notsame whale", "3"},
      {"white notsame unicorn notsame whale", "3"},
      {"white notsame whale notsame walls", ""},
      {"to be or not to be", ""},
      {"not the", ""},
      {"not unicorn", "5 4 3 2 1"},
      {"not (not whale)", "5 2 1"},
  };
  for (const auto& [query, found] : cases) EXPECT_EQ(find(query), found) << query;
}

}  // namespace
