// For tests of what the guides to the engine say: their examples, and the letters that these search.
#pragma once

#include <fstream>
#include <regex>
#include <sstream>
#include <string>
#include <vector>

// A table with its head, or a text that is set in.
struct GuideExample {
  std::vector<std::vector<std::string>> rows;
  std::string text;
};

inline std::vector<std::string> cellsOf(const std::string& line) {
  std::vector<std::string> row;
  std::istringstream cells(line.substr(2));
  for (std::string cell; std::getline(cells, cell, '|');) {
    cell.erase(0, cell.find_first_not_of(' '));
    cell.erase(cell.find_last_not_of(' ') + 1);
    row.push_back(cell);
  }
  return row;
}

inline std::vector<GuideExample> readGuide(const std::string& path) {
  std::ifstream file(path);
  std::vector<GuideExample> examples;
  bool goesOn = false;
  for (std::string line; std::getline(file, line);) {
    const bool isRow = line.starts_with("| "), isText = line.starts_with("    ");
    if (!goesOn && (isRow || isText)) examples.emplace_back();
    if (isRow) examples.back().rows.push_back(cellsOf(line));
    if (isText) examples.back().text += line.substr(4) + "\n";
    goesOn = !line.empty();
  }
  return examples;
}

// The letters of QUERIES.md in the standard format.
inline std::string guideLetters() {
  std::string letters;
  for (const GuideExample& example : readGuide(FYN_SOURCE "/QUERIES.md")) {
    if (example.rows.empty() || example.rows[0][0] != "letter") continue;
    for (std::size_t i = 1; i < example.rows.size(); ++i) {
      const std::vector<std::string>& letter = example.rows[i];
      letters += "-TEXT-\n" + std::regex_replace(letter[3], std::regex("<br>"), "\n") + "\n-AUTHOR-" +
                 letter[1] + "\n-YEAR-" + letter[2] + "\n-ENDDOC-\n";
    }
  }
  return letters;
}

// `query` stands in the first cell.
inline std::string queryOf(const std::vector<std::string>& row) {
  return row[0].substr(1, row[0].size() - 2);
}
