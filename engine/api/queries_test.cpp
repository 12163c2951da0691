// Every example of QUERIES.md finds what it says there.
#include <algorithm>
#include <gtest/gtest.h>
#include <regex>
#include <sstream>
#include <string>
#include <vector>

#include "engine/api/testing/apitest.h"

namespace {

using Row = std::vector<std::string>;

// The cells of the tables, without the heads.
std::vector<Row> rowsOf(const std::string& path) {
  std::ifstream file(path);
  std::vector<Row> rows;
  for (std::string line; std::getline(file, line);) {
    if (!line.starts_with("| ")) continue;
    Row row;
    std::istringstream cells(line.substr(2));
    for (std::string cell; std::getline(cells, cell, '|');) {
      cell.erase(0, cell.find_first_not_of(' '));
      cell.erase(cell.find_last_not_of(' ') + 1);
      row.push_back(cell);
    }
    rows.push_back(row);
  }
  return rows;
}

TEST_F(ApiDatabaseTest, FindsWhatTheGuideToQueriesSays) {
  sDatabase* letters = make("letters", "text (DS)\nauthor (DS)\nyear (DS)\n");
  std::string texts;
  int examples = 0;
  for (const Row& row : rowsOf(FYN_SOURCE "/QUERIES.md")) {
    if (row.size() == 4 && row[0].size() == 1) {
      texts += "-AUTHOR-" + row[1] + "\n-YEAR-" + row[2] + "\n-TEXT-\n" +
               std::regex_replace(row[3], std::regex("<br>"), "\n") + "\n-ENDDOC-\n";
    } else if (row[0].starts_with('`')) {
      if (!texts.empty()) {
        write("letters.txt", std::exchange(texts, {}));
        add(letters, {"letters.txt"});
      }
      const std::string query = row[0].substr(1, row[0].size() - 2);
      const std::string found = find(letters, query);
      if (row[1].empty()) continue;
      EXPECT_EQ(found, row[1]) << query;
      ++examples;
    }
  }
  EXPECT_GT(examples, 30);
}

}  // namespace
