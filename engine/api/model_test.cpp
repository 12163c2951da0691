// Random queries over small random collections, held against a plain evaluator that reads the texts.
#include <algorithm>
#include <cstdlib>
#include <functional>
#include <gtest/gtest.h>
#include <map>
#include <random>
#include <set>
#include <string>
#include <vector>

#include "engine/api/testing/apitest.h"

namespace {

using Paragraph = std::vector<std::string>;
using Document = std::vector<Paragraph>;
using Found = std::set<unsigned>;

struct Place {
  int paragraph, word;
};

// None is a stem, a stop word or the beginning of another.
const std::vector<std::string> vocabulary = {"anchor", "boat", "candle", "dolphin", "lamp", "oil", "whale"};

class ModelTest : public ApiDatabaseTest {
 protected:
  int below(int end) { return static_cast<int>(random_() % end); }
  const std::string& word() { return vocabulary[below(static_cast<int>(vocabulary.size()))]; }

  Document document() {
    Document document(1 + below(4));
    for (Paragraph& paragraph : document) {
      paragraph.resize(1 + below(5));
      for (std::string& each : paragraph) each = word();
    }
    return document;
  }

  static std::vector<Place> places(const Document& document, const std::string& word) {
    std::vector<Place> places;
    int position = 0;
    for (int paragraph = 0; paragraph < static_cast<int>(document.size()); ++paragraph)
      for (const std::string& each : document[paragraph]) {
        if (each == word) places.push_back({paragraph, position});
        ++position;
      }
    return places;
  }

  Found matching(const std::function<bool(const Document&)>& matches) const {
    Found found;
    for (const auto& [docid, document] : documents_)
      if (matches(document)) found.insert(docid);
    return found;
  }

  // Documents with a place of each word that fit together.
  Found pairs(const std::string& left, const std::string& right,
              const std::function<bool(Place, Place)>& fits) const {
    return matching([&](const Document& document) {
      for (Place a : places(document, left))
        for (Place b : places(document, right))
          if (fits(a, b)) return true;
      return false;
    });
  }

  // A query, and what it must find.
  std::pair<std::string, Found> words() {
    const std::string a = word();
    std::string b = word();
    while (b == a) b = word();
    const int most = 1 + below(5);
    const std::string number = std::to_string(most);
    switch (below(9)) {
      case 0: return {"\"" + a + " " + b + "\"", pairs(a, b, [](Place x, Place y) { return y.word == x.word + 1; })};
      case 1: return {a + " w/" + number + " " + b, pairs(a, b, [&](Place x, Place y) {
                        return y.word > x.word && y.word - x.word <= most;
                      })};
      case 2: return {a + " near/" + number + " " + b,
                      pairs(a, b, [&](Place x, Place y) { return std::abs(y.word - x.word) <= most; })};
      case 3: return {a + " same " + b, pairs(a, b, [](Place x, Place y) { return x.paragraph == y.paragraph; })};
      case 4: return {a + " notsame " + b, matching([&](const Document& document) {
                        return std::ranges::any_of(document, [&](const Paragraph& paragraph) {
                          return std::ranges::count(paragraph, a) && !std::ranges::count(paragraph, b);
                        });
                      })};
      case 5: return {a.substr(0, 3) + "*", matching([&](const Document& document) { return !places(document, a).empty(); })};
      default: return {a, matching([&](const Document& document) { return !places(document, a).empty(); })};
    }
  }

  std::pair<std::string, Found> query(int depth) {
    if (depth == 0) return words();
    const auto [left, first] = query(below(depth));
    const auto [right, second] = query(below(depth));
    Found found;
    const auto into = std::inserter(found, found.end());
    switch (below(4)) {
      case 0: std::ranges::set_union(first, second, into); return {"(" + left + ") or (" + right + ")", found};
      case 1: std::ranges::set_difference(first, second, into); return {"(" + left + ") not (" + right + ")", found};
      case 2:
        for (const auto& [docid, document] : documents_)
          if (!first.contains(docid)) found.insert(docid);
        return {"not (" + left + ")", found};
      default: std::ranges::set_intersection(first, second, into); return {"(" + left + ") and (" + right + ")", found};
    }
  }

  void compare(sDatabase* database, int queries) {
    for (int i = 0; i < queries; ++i) {
      const auto [text, expected] = query(below(4));
      const int ranked = below(2);
      ASSERT_EQ(sSearchDB(database, text.c_str(), ranked), static_cast<int>(expected.size())) << text << messages();
      Found found;
      for (unsigned docid; sGetHitDocidDB(database, &docid);) found.insert(docid);
      ASSERT_EQ(found, expected) << text;
    }
  }

  std::mt19937 random_{24};
  std::map<unsigned, Document> documents_;
};

TEST_F(ModelTest, FindsWhatAPlainEvaluatorFinds) {
  for (int collection = 0; collection < 8; ++collection) {
    SCOPED_TRACE(collection);
    documents_.clear();
    const std::string name = "sea" + std::to_string(collection);
    sDatabase* database = make(name, "text (DS)\n");
    unsigned last = 0;
    for (int round = 0; round < 3; ++round) {
      std::string texts;
      for (int i = 5 + below(30); i > 0; --i) {
        const Document& added = documents_[++last] = document();
        texts += "-TEXT-\n";
        for (const Paragraph& paragraph : added) {
          for (const std::string& each : paragraph) texts += each + " ";
          texts += "\n\n";
        }
        texts += "-ENDDOC-\n";
      }
      const std::string file = name + "-" + std::to_string(round) + ".txt";
      write(file, texts);
      add(database, {file.c_str()});
      compare(database, 200);

      int result = 0;
      sTRANStag* transaction = sStartTransDB(database, 1, &result);
      ASSERT_NE(transaction, nullptr) << result << messages();
      for (int i = 0; i < 3; ++i) {
        const auto gone = std::next(documents_.begin(), below(static_cast<int>(documents_.size())));
        ASSERT_EQ(sDelRecordDB(transaction, static_cast<int>(gone->first)), 1) << messages();
        documents_.erase(gone);
      }
      ASSERT_EQ(sProcessTransDB(transaction), 1) << messages();
      ASSERT_EQ(sCommitTransDB(transaction, nullptr), 1) << messages();
      compare(database, 200);
    }
  }
}

}  // namespace
