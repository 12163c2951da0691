// FynIndexStatistics: measures a database and tells the application what takes how much room: words and their
// lists, pages, names, locations and free pages, and whether it all adds up to the length of the files.
//
// It goes once through the dictionary and reads the directory of each large list, but no postings of words.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <vector>

#include "database/idb.h"

class FynIndexStatistics {
 public:
  // In a transaction. What can't be read is reported and left out.
  explicit FynIndexStatistics(iDB& database) : database_(database) {}

  // Fails only where it can't be told which pages are free.
  VykMsg* measure();
  void tell() const;

 private:
  // How lists of postings are stored.
  struct Lists {
    struct Pages {
      std::uint64_t count = 0, freeBytes = 0;
    };

    VykMsg* add(FynPostingList& list);
    void addPiece(const FynPostingsValue& piece);
    void addPage(std::uint32_t size, std::uint32_t free);

    std::uint64_t small = 0, medium = 0, large = 0, children = 0, postings = 0;
    std::uint64_t freeBytes = 0, pageBytes = 0;
    std::map<std::uint32_t, Pages> pages;              // by their size
    std::array<std::uint32_t, 100> largeByChildren{};  // the last one: or more
  };
  // Numbers of words by the size of their keys, or of their values.
  using Sizes = std::array<std::uint32_t, 256>;
  static constexpr std::size_t countBuckets = 64;
  struct File {
    FynPageManager* pages = nullptr;
    std::vector<FynPageStats> sets;
    std::uint64_t used = 0, free = 0, overhead = 0;
    std::size_t owner = 0;  // the first of the three that is the same file
  };

  VykMsg* measureFiles();
  void measureWords();
  VykMsg* measureWord(std::string_view key, std::string_view value);
  void measureLists();
  VykMsg* measureList(int number, std::string_view value);
  void measureSpace();

  template <typename... Arguments>
  void line(std::string_view format, const Arguments&... arguments) const;
  void tellWords() const;
  void tellPages() const;
  void tellCounts() const;
  void tellSpace() const;
  void tellFreePages(const File& file) const;
  void tellSummary() const;

  iDB& database_;
  std::array<File, 3> files_;  // of the postings, of the dictionary, of the locations

  Lists words_, others_;  // the latter of no word
  std::uint64_t wordCount_ = 0, keyBytes_ = 0, valueBytes_ = 0;
  Sizes keySizes_{}, valueSizes_{}, smallValueSizes_{};
  std::array<std::uint64_t, countBuckets> wordsByCount_{};

  bool hasLengths_ = false;
  std::int64_t documents_ = 0, length_ = 0;
  std::map<int, std::int64_t> numbers_;  // in the list of each field
  std::array<FynBTreeFile::Space, 5> space_{};
};
