// Every function takes whatever an application may give it by mistake: nothing, handles of another kind or of
// a closed database, numbers out of range, texts that make no sense. It answers, and nothing breaks.
#include <climits>
#include <filesystem>
#include <gtest/gtest.h>
#include <iterator>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "engine/api/testing/apitest.h"

namespace {

class Arguments {
 public:
  Arguments(std::vector<sDatabase*> databases, unsigned seed)
      : databases_(std::move(databases)), seed_(seed) {}

  template <typename Type>
  Type next() {
    if constexpr (std::is_same_v<Type, sDatabase*>) {
      return databases_[choose(databases_.size())];
    } else if constexpr (std::is_same_v<Type, sEnvironment*>) {
      // A real one would be ended, or lose its databases.
      return reinterpret_cast<sEnvironment*>(databases_[choose(2)]);
    } else if constexpr (std::is_same_v<Type, const char*>) {
      static const std::string longText(100000, '(');
      const char* const texts[] = {nullptr, "", "whale", "missing/\xff\x01 file", longText.c_str()};
      return texts[choose(std::size(texts))];
    } else if constexpr (std::is_pointer_v<Type>) {
      return isOutput<std::remove_pointer_t<Type>>() && choose(3) > 0 ? reinterpret_cast<Type>(room())
                                                                      : nullptr;
    } else if constexpr (std::is_integral_v<Type>) {
      const int numbers[] = {0, -1, 1, 2, INT_MAX, INT_MIN};
      return static_cast<Type>(numbers[choose(std::size(numbers))]);
    } else {
      return Type{};
    }
  }

 private:
  // Zeros, with much more room than any structure needs.
  static char* room() {
    static std::vector<char> memory;
    memory.assign(1 << 20, '\0');
    return memory.data();
  }
  template <typename Type>
  static constexpr bool isOutput() {
    return std::is_same_v<Type, char> || std::is_same_v<Type, int> || std::is_same_v<Type, unsigned> ||
           std::is_same_v<Type, sDBSTATtag> || std::is_same_v<Type, sDOCtag> ||
           std::is_same_v<Type, sFLDtag> || std::is_same_v<Type, sDICTtag> || std::is_same_v<Type, sHITtag> ||
           std::is_same_v<Type, sWORDtag> || std::is_same_v<Type, sSTORAGEKEYtag> ||
           std::is_same_v<Type, sCNTNRtag> || std::is_same_v<Type, sTHEStag> ||
           std::is_same_v<Type, sHEIRtag> || std::is_same_v<Type, sHEIRSTATtag>;
  }
  std::size_t choose(std::size_t count) {
    seed_ = seed_ * 1103515245 + 12345;
    return (seed_ >> 16) % count;
  }

  std::vector<sDatabase*> databases_;
  unsigned seed_;
};

// Gives back what a function has made.
void release(sText* text) {
  sTextDelete(text);
}
void release(sToken* token) {
  sTokenDelete(token);
}
void release(sTokenList* list) {
  sTokenListDelete(list);
}
void release(sFuzzyList* list) {
  sCloseFuzzyListDB(list);
}
void release(sHighlighter* highlighter) {
  sFreeHighlighter(highlighter);
}
template <typename Other>
void release(const Other&) {}

template <typename Result, typename... Types>
void call(Result (*function)(Types...), Arguments arguments) {
  if constexpr (std::is_void_v<Result>) {
    function(arguments.next<Types>()...);
  } else {
    release(function(arguments.next<Types>()...));
  }
}

// These trust their format.
template <typename Result, typename... Types>
void call(Result (*)(Types..., ...), const Arguments&) {}

struct Function {
  const char* name;
  void (*call)(Arguments arguments);
};
#define FUNCTION(name) {#name, [](Arguments arguments) { call(name, std::move(arguments)); }},
const Function functions[] = {
#include "engine/api/functions.inc"
};

TEST_F(ApiDatabaseTest, TakesAnyMistake) {
  write("one.txt", "whale\n");
  sDatabase *closed = make("closed"), *open = make("open");
  add(open, {"one.txt"});
  ASSERT_EQ(sCloseDB(closed), 1);
  sDBSTATtag all{};
  ASSERT_EQ(sOpenDB(environment_, nullptr, nullptr, 0, &all), 1);

  for (const auto& [name, call] : functions) {
    SCOPED_TRACE(name);
    for (unsigned seed = 0; seed < 60; ++seed) call({{nullptr, closed, all.handle, open}, seed});
    EXPECT_LT(messages().size(), 1000000U);
  }
  EXPECT_EQ(sInit(nullptr, nullptr, nullptr, &client_), nullptr);
  EXPECT_EQ(sQuit(nullptr), 0);
}

// Asks the library for everything about a database that is being opened, made or closed.
int askAll(void* environment, sDatabase* database) {
  static bool isAsking = false;
  if (std::exchange(isAsking, true)) return 1;
  auto* client = static_cast<sEnvironment*>(environment);
  auto* all = static_cast<sDatabase*>(environment);
  sDBSTATtag status{};
  sFLDtag field{};
  int length = 5;
  char word[] = "WHALE";
  EXPECT_EQ(sGetStatDB(database, &status), 1);
  EXPECT_EQ(status.isOpen, 0);
  EXPECT_EQ(sNumFldDB(database), 2);
  EXPECT_EQ(sFindFldDB(database, "title", &field), 1);
  EXPECT_EQ(sModFldDB(database, &field), 1);
  EXPECT_EQ(sSetOptDB(database, "AUTOSTEM:1"), 1);
  EXPECT_EQ(sModDB(database, &status), 1);
  EXPECT_EQ(sCanonizeWordDB(database, word, length, &length), 0);
  EXPECT_EQ(sStopWordDB(database, "THE", 3), 1);
  for (const auto& [name, call] : functions) {
    SCOPED_TRACE(name);
    const std::string_view function = name;
    if (function.starts_with("sScan") || function == "sStopWordDB") continue;  // they trust a text's length
    for (unsigned seed = 0; seed < 20; ++seed) call({{all, database}, seed});
  }
  EXPECT_EQ(sNumDLDB(database), 0);
  EXPECT_EQ(sSearchDB(database, "whale", 0), -1);
  EXPECT_EQ(sCloseDB(database), 0);
  EXPECT_EQ(sOpenDB(client, "whale", nullptr, 0, &status), 0);
  EXPECT_EQ(sDelIndexDB(client, "whale"), 0);
  EXPECT_EQ(sDelDBL(client, "whale"), 0);
  isAsking = false;
  return 1;
}

TEST_F(ApiDatabaseTest, AnswersFormatsThatAskAboutTheirDatabase) {
  const auto before = std::filesystem::current_path();
  std::filesystem::current_path(library_.path());  // some write files
  const FynHandlerRecordDescriptor curious = {
      environment_,
      "curious",
      askAll,
      askAll,
      [](void* environment, sDatabase* database, sSTORAGEKEYtag*) { return askAll(environment, database); },
      [](void*, sDatabase*, sSTORAGEKEYtag*, int) { return 0; },
      nullptr};
  const FynHandlerRecordCallbacks none = {[](void*, sSTORAGEKEYtag*) -> void* { return nullptr; },
                                          [](void*, sSTORAGEKEYtag*) { return 0; },
                                          nullptr,
                                          [](void*, char*, int, int*, unsigned*) { return 0; },
                                          [](void*, int) { return 0; },
                                          [](void*, char*, int, unsigned) { return 0; },
                                          [](void*) { return 0; },
                                          nullptr};
  ASSERT_EQ(sRegisterRecHandler(environment_, &curious, &none), 1);
  sDatabase* database = make("whale", "text (DS)\ntitle (DST)\n");
  write("one.txt", "whale\n");
  add(database, {"one.txt"});
  ASSERT_EQ(sCloseDB(database), 1);
  sDBSTATtag status{};
  ASSERT_EQ(sOpenDB(environment_, "whale", nullptr, 1, &status), 1) << messages();
  EXPECT_EQ(find(database, "whale"), "1");
  sQuit(std::exchange(environment_, nullptr));
  std::filesystem::current_path(before);
}

}  // namespace
