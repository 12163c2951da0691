// Every function takes whatever an application may give it by mistake: nothing, handles of another kind or of
// a closed database, numbers out of range, texts that make no sense. It answers, and nothing breaks.
#include <climits>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <iterator>
#include <regex>
#include <set>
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

struct Function {
  const char* name;
  void (*call)(Arguments arguments);
};
#define FUNCTION(name)                                                   \
  {                                                                      \
#name, [](Arguments arguments) { call(name, std::move(arguments)); } \
  }
const Function functions[] = {
    FUNCTION(sModEnv),
    FUNCTION(sRegisterRecHandler),
    FUNCTION(sReinitEnv),
    FUNCTION(sSeekDBL),
    FUNCTION(sTellDBL),
    FUNCTION(sNumDBL),
    FUNCTION(sGetDBL),
    FUNCTION(sGetNameDBL),
    FUNCTION(sFindDBL),
    FUNCTION(sAddDBL),
    FUNCTION(sDelDBL),
    FUNCTION(sWriteDBL),
    FUNCTION(sOpenDB),
    FUNCTION(sCreateDB),
    FUNCTION(sGetStatDB),
    FUNCTION(sModDB),
    FUNCTION(sCloseDB),
    FUNCTION(sDelIndexDB),
    FUNCTION(sVerifyDB),
    FUNCTION(sStuffDB),
    FUNCTION(sDumpDB),
    FUNCTION(sCompareDB),
    FUNCTION(sStartTransDB),
    FUNCTION(sProcessTransDB),
    FUNCTION(sCommitTransDB),
    FUNCTION(sAbortTransDB),
    FUNCTION(sStatTransDB),
    FUNCTION(sRecoverAbortDB),
    FUNCTION(sRecoverCommitDB),
    FUNCTION(sCopyIndexDB),
    FUNCTION(sUnArchiveCopyIndexDB),
    FUNCTION(sArchiveCopyIndexDB),
    FUNCTION(sAddFileDB),
    FUNCTION(sAddFileAtDB),
    FUNCTION(sAddIntoFileDB),
    FUNCTION(sAddIntoFileAtDB),
    FUNCTION(sAddFileByKeyDB),
    FUNCTION(sAddFileIntoByKeyDB),
    FUNCTION(sAddRecordDB),
    FUNCTION(sAddRecordAtDB),
    FUNCTION(sUpdRecordDB),
    FUNCTION(sUpdRecordFromDB),
    FUNCTION(sDelRecordDB),
    FUNCTION(sDelFileDB),
    FUNCTION(sSeekToDocDB),
    FUNCTION(sGetDocLineDB),
    FUNCTION(sTellCurDocid),
    FUNCTION(sTellDocFieldDB),
    FUNCTION(sTellDocLineDB),
    FUNCTION(sTellDocByteDB),
    FUNCTION(sNumDocLineDB),
    FUNCTION(sSeekToDocLineDB),
    FUNCTION(sSeekToDocFieldDB),
    FUNCTION(sFindDocLineDB),
    FUNCTION(sCloseDocDB),
    FUNCTION(sWriteDoc),
    FUNCTION(sGetDocKeysDB),
    FUNCTION(sUpdDocKeysDB),
    FUNCTION(sFindCntnrDB),
    FUNCTION(sNumCntnrDB),
    FUNCTION(sUpdCntnrDB),
    FUNCTION(sSeekToDocHdrDB),
    FUNCTION(sGetDocHdrLineDB),
    FUNCTION(sCloseDocHdrDB),
    FUNCTION(sSeekDocRefLstDB),
    FUNCTION(sGetRawRefDB),
    FUNCTION(sGetDocRefTypesDB),
    FUNCTION(sCloseDocRefDB),
    FUNCTION(sSearchDB),
    FUNCTION(sGetNumHitsDB),
    FUNCTION(sGetHitDocidDB),
    FUNCTION(sTellHitDB),
    FUNCTION(sSeekToHitNumDB),
    FUNCTION(sBarDB),
    FUNCTION(sSwapHitsDB),
    FUNCTION(sSortHitsByFieldsDB),
    FUNCTION(sNumDocHitsDB),
    FUNCTION(sGetDocHitsDB),
    FUNCTION(sJmpDocDB),
    FUNCTION(sLocateDocHitsDB),
    FUNCTION(sCreateHighlighterDB),
    FUNCTION(sGetDocHighlights),
    FUNCTION(sGetFileHighlights),
    FUNCTION(sFreeHighlighter),
    FUNCTION(sSetDomainAllDB),
    FUNCTION(sSetDomainNullDB),
    FUNCTION(sSaveDomainDB),
    FUNCTION(sRestoreDomainDB),
    FUNCTION(sCreateHeirDB),
    FUNCTION(sOpenHeirDB),
    FUNCTION(sCloseHeirDB),
    FUNCTION(sFetchSibHeirDB),
    FUNCTION(sGetSibHeirDB),
    FUNCTION(sSeekSibHeirDB),
    FUNCTION(sTellAbsHeirDB),
    FUNCTION(sSetCurrentHeirDB),
    FUNCTION(sFindHeirDB),
    FUNCTION(sFindHeirListMDB),
    FUNCTION(sStatHeirMDB),
    FUNCTION(sAddCurToDomainDB),
    FUNCTION(sDelFromDomainDB),
    FUNCTION(sNumHistory),
    FUNCTION(sTellHistory),
    FUNCTION(sSeekHistory),
    FUNCTION(sGetHistory),
    FUNCTION(sAddHistory),
    FUNCTION(sUpdHistory),
    FUNCTION(sFreeHitsHistory),
    FUNCTION(sClearHistory),
    FUNCTION(sSaveHistory),
    FUNCTION(sRestoreHistory),
    FUNCTION(sSaveAsHitsDB),
    FUNCTION(sDwnLdHitsDB),
    FUNCTION(sDbCreateSearchResult),
    FUNCTION(sSrFree),
    FUNCTION(sSrNum),
    FUNCTION(sSrCreateIter),
    FUNCTION(sHliGetItem),
    FUNCTION(sHliSeekItem),
    FUNCTION(sHliTellItem),
    FUNCTION(sHliNum),
    FUNCTION(sHliFree),
    FUNCTION(sDbLatestTimeStamp),
    FUNCTION(sExpandDB),
    FUNCTION(sNumExpListDB),
    FUNCTION(sSeekExpListDB),
    FUNCTION(sGetExpListDB),
    FUNCTION(sFindFuzzyWordsDB),
    FUNCTION(sNumFuzzyListDB),
    FUNCTION(sSeekFuzzyListDB),
    FUNCTION(sGetFuzzyListDB),
    FUNCTION(sCloseFuzzyListDB),
    FUNCTION(sNumDLDB),
    FUNCTION(sSeekDLDB),
    FUNCTION(sSetDLDB),
    FUNCTION(sFetchDLDB),
    FUNCTION(sGetDLDB),
    FUNCTION(sNextDLDB),
    FUNCTION(sPrevDLDB),
    FUNCTION(sNumFldDB),
    FUNCTION(sSeekFldDB),
    FUNCTION(sGetFldDB),
    FUNCTION(sFindFldDB),
    FUNCTION(sModFldDB),
    FUNCTION(sSetOptDB),
    FUNCTION(sNumDictDB),
    FUNCTION(sTellDictDB),
    FUNCTION(sSeekDictDB),
    FUNCTION(sGetDictDB),
    FUNCTION(sFindDictDB),
    FUNCTION(sGetThesNameDB),
    FUNCTION(sHeapReport),
    FUNCTION(sHeapCheck),
    FUNCTION(sHeapCommand),
    FUNCTION(sScanTermDB),
    FUNCTION(sScanWordDB),
    FUNCTION(sStopWordDB),
    FUNCTION(sCanonizeWordDB),
    FUNCTION(sHighLightDB),
    FUNCTION(sTextNew),
    FUNCTION(sTextDelete),
    FUNCTION(sTextPutZString),
    FUNCTION(sTextPutBuffer),
    FUNCTION(sTextToSchemaString),
    FUNCTION(sTextFromSchemaString),
    FUNCTION(sTextGetMemPtr),
    FUNCTION(sTextNullTerminate),
    FUNCTION(sContentsAsZString),
    FUNCTION(sTextLength),
    FUNCTION(sTextNewLength),
    FUNCTION(sTextClear),
    FUNCTION(sTextSize),
    FUNCTION(sTextResize),
    FUNCTION(sTextTell),
    FUNCTION(sTextSeek),
    FUNCTION(sTextPut),
    FUNCTION(sTextDelBeginOfBuff),
    FUNCTION(sTextScanTokens),
    FUNCTION(sTokenListNew),
    FUNCTION(sTokenListDelete),
    FUNCTION(sTokenListLength),
    FUNCTION(sTokenListGetToken),
    FUNCTION(sTokenListGetText),
    FUNCTION(sTokenNew),
    FUNCTION(sTokenDelete),
    FUNCTION(sTokenGetText),
    FUNCTION(sTokenLength),
    FUNCTION(sTokenSourcePosition),
    FUNCTION(sTokenSourceLength),
    FUNCTION(sTokenIsIndexTerm),
    FUNCTION(sTokenIsMaybeTruncated),
    FUNCTION(sTokenIsStopword),
    FUNCTION(sTokenIsDelimiters),
    FUNCTION(sTokenIsNumber),
    FUNCTION(sTokenIsStemmed),
    FUNCTION(sTokenStem),
};

TEST_F(ApiDatabaseTest, TakesAnyMistake) {
  write("one.txt", "whale\n");
  sDatabase *closed = make("closed"), *open = make("open");
  add(open, {"one.txt"});
  ASSERT_EQ(sCloseDB(closed), 1);
  sDBSTATtag all{};
  ASSERT_EQ(sOpenDB(environment_, nullptr, nullptr, 0, &all), 1);

  std::set<std::string> called = {"sInit", "sQuit", "sMessage", "sGetVersion", "qscanargs"};
  for (const auto& [name, call] : functions) {
    SCOPED_TRACE(name);
    called.insert(name);
    for (unsigned seed = 0; seed < 60; ++seed) call({{nullptr, closed, all.handle, open}, seed});
    EXPECT_LT(messages().size(), 1000000U);
  }
  EXPECT_EQ(sInit(nullptr, nullptr, nullptr, &client_), nullptr);
  EXPECT_EQ(sQuit(nullptr), 0);

  std::ifstream file(FYN_SOURCE "/engine/api/fyn24b.h");
  const std::string header(std::istreambuf_iterator<char>(file), {});
  const std::regex declaration(R"((\w+)\([^()]*\);)");
  std::set<std::string> declared;
  for (std::sregex_iterator found(header.begin(), header.end(), declaration), end; found != end; ++found) {
    declared.insert((*found)[1]);
  }
  EXPECT_EQ(called, declared) << "none is left out";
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
