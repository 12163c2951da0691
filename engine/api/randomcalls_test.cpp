// Random calls of all functions, in any order and from callbacks too: on several clients and databases, with
// handles, texts and numbers of all kinds, and buffers that end where the header says. Nothing breaks, and
// each database keeps what was committed last.
//
// `--gtest_random_seed=7` makes others than usual, and `--gtest_repeat=100` goes on with new ones.
#include <algorithm>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <sys/wait.h>
#include <tuple>
#include <type_traits>
#include <unistd.h>
#include <vector>

#include "engine/api/fyn24b.h"
#include "platform/testing/randomdata.h"
#include "platform/testing/temporarydirectory.h"

namespace {

// Each process has all this for itself.
RandomData randomData(0);
std::ofstream report;  // of the calls, and of what the library says

int below(std::size_t limit) {
  return static_cast<int>(randomData.below(static_cast<std::uint32_t>(limit)));
}
template <typename Elements>
auto& anyOf(Elements& elements) {
  return *(std::begin(elements) + below(std::size(elements)));
}

// What functions gave, and no other has deleted yet.
template <typename Type>
concept Handle = std::is_same_v<Type, sTRANStag> || !requires {
  sizeof(Type);
};
// One list for each type, the newest at its end. A type counts as a handle when the header leaves
// it incomplete, so that sizeof fails; sTRANStag is complete and so has to be named.
template <Handle Type>
std::vector<Type*> live;
// What a function wrote last into such a structure; others get it.
template <typename Type>
Type last{};

// The arguments of a call. Numbers go up to the size of the buffer before them.
std::vector<std::unique_ptr<char[]>> memory;
int room = 0;
bool isFile = false;  // most texts behind a transaction name one

// Each argument gets a block of exactly its size, so a step past the end leaves the block. It
// lives until the next call clears the memory.
char* allocate(std::size_t size) {
  return memory.emplace_back(new char[size]).get();
}

template <typename Number>
requires std::is_integral_v<Number>
void choose(Number& number) {
  const int numbers[] = {0, 0, 1, 1, 1, 2, -1, INT_MAX, INT_MIN, room, below(20), below(20)};
  // With a buffer of 3 elements before it INT_MAX becomes 3, while negative numbers pass as they
  // are. A short keeps the lower bits, so an INT_MAX that no buffer limits turns into -1.
  number = static_cast<Number>(std::min(anyOf(numbers), room));
  report << ' ' << number;
}

void choose(const char*& text) {
  static const char* const texts[] = {"ONE",           "Two",          "author",        "text,see",
                                      "DISPLAY:see",   "outline",      "letter1",       "white whale",
                                      "sh* not ship+", "~whalle w/3",  "letter2 @text", "Q_1 or D_1!",
                                      "author >= l",   "(\"\xe9\xff ("};
  constexpr std::size_t lengths[] = {0, 100, 3000};
  std::string chosen = below(8) < (isFile ? 7 : 2) ? "file" + std::to_string(below(10)) : anyOf(texts);
  if (below(20) == 0) chosen = randomData.text(300);
  if (below(20) == 0) chosen.assign(anyOf(lengths), '(');
  // A zero byte would end the text early, and slashes could lead to files outside of the test's
  // directory.
  for (const char c : {'\0', '/', '\\'}) std::ranges::replace(chosen, c, ' ');
  text = std::strcpy(allocate(chosen.size() + 1), chosen.c_str());
  report << " \"" << chosen.substr(0, 50) << '"';
}

// Arguments whose type doesn't tell them from others.
template <typename Type, int kind>
struct Special {
  // Being a class and no pointer, it is never left null by chooseNext. The conversion gives the
  // functions the plain pointer they take.
  Type value = nullptr;
  operator Type() const { return value; }
};
using Name = Special<const char*, 1>;   // of a database, or of a file that is written
using Bytes = Special<const char*, 2>;  // with their number behind them, and no zero byte
template <int size>
using Room = Special<char*, size>;

constexpr const char* names[] = {"one", "two", "three"};
void choose(Name& name) {
  report << ' ' << (name.value = anyOf(names));
}
void choose(Bytes& bytes) {
  choose(bytes.value);
  const std::string_view text = bytes.value;
  // The copy ends with its last character, and room gets its length: a number chosen right after
  // "Two" is at most 3.
  bytes.value = static_cast<char*>(std::memcpy(allocate(text.size()), text.data(), text.size()));
  room = static_cast<int>(text.size());
}
template <int size>
void choose(Room<size>& target) {
  target.value = allocate(size);
}
void choose(FILE*& stream) {
  static FILE* const nowhere = std::fopen("/dev/null", "w");
  stream = nowhere;
}

template <typename Type>
void choose(Type*& buffer) {
  const int count = 1 + below(below(2) == 0 ? 3 : 300);
  report << " [" << count << ']';
  buffer = reinterpret_cast<Type*>(allocate(static_cast<std::size_t>(count) * sizeof(Type)));
  std::fill_n(buffer, count, last<Type>);
  // Buffers of pointers and the sINITtag, which holds callbacks, get no stray number. In other
  // types that are large enough one int of the first element may be overwritten.
  if constexpr (sizeof(Type) >= sizeof(int) && !std::is_pointer_v<Type> && !std::is_same_v<Type, sINITtag>) {
    int number = 0;
    choose(number);
    if (below(3) == 0)
      std::memcpy(reinterpret_cast<int*>(buffer) + below(sizeof(Type) / sizeof(int)), &number, sizeof number);
  }
  // Comes last: the number above still keeps to the room before this buffer, those that follow
  // keep to its count.
  room = count;
}
template <typename Type>
void choose(const Type*& buffer) {
  choose(const_cast<Type*&>(buffer));
}

template <Handle Type>
void choose(Type*& handle) {
  isFile = std::is_same_v<Type, sTRANStag>;
  // The newest is taken at least two times in three, so that calls in a row often meet the same
  // object. Without a live one the argument stays null.
  if (!live<Type>.empty()) handle = below(3) > 0 ? live<Type>.back() : anyOf(live<Type>);
  if (std::is_same_v<Type, sEnvironment> && !live<sDatabase>.empty() && below(30) == 0)  // of another kind
    handle = reinterpret_cast<Type*>(anyOf(live<sDatabase>));
  report << ' ' << handle;
}

template <typename Type>
Type chooseNext() {
  Type argument{};
  if (!std::is_pointer_v<Type> || below(15) > 0) {
    choose(argument);
  } else {
    report << " null";
  }
  return argument;
}

// What a call gives as its result or through a pointer, and what it deletes.
void keep(...) {}
template <Handle Type>
void keep(Type* handle) {
  if (handle) live<Type>.push_back(handle);
}
void keepOutput(...) {}
template <Handle Type>
void keepOutput(Type** handle) {
  if (handle) keep(*handle);
}
template <typename Type>
requires(std::is_class_v<Type> && !std::is_const_v<Type> && !Handle<Type>) void keepOutput(Type* structure) {
  // Takes the first element of the buffer. Const structures were just read, and handles go to
  // their own lists.
  if (structure) last<Type> = *structure;
}
void forget(...) {}
template <Handle Type>
void forget(Type* handle) {
  std::erase(live<Type>, handle);
}

// With their stored texts.
using Documents = std::map<int, std::string>;
Documents documentsOf(sDatabase* database) {
  Documents documents;
  int id = 0;
  for (sSeekDLDB(database, QOSEEK_SET, 0); sGetDLDB(database, &id);) {
    char* text = nullptr;
    std::size_t length = 0;
    FILE* const stream = ::open_memstream(&text, &length);
    sWriteDoc(database, id, stream);
    // The text and its length are valid once the stream is closed. The buffer then belongs to this
    // function, which has to free it.
    std::fclose(stream);
    documents[id].assign(text, length);
    std::free(text);
  }
  return documents;
}
std::map<std::string, Documents> committed;  // by the path of the database

// The functions, some of them with other arguments.
template <auto* function>
constexpr auto called = function;
// Puts a wrapper in the place of a function. The table below calls called<name>, and so gets the
// function itself where no wrapper is given.
#define CALLED(function) \
  template <>            \
  constexpr auto called<function>
// Its parameter types are those given in the list, so choose sees a Name or Bytes where the
// function takes a plain const char*.
template <auto* function, typename... Types>
auto with(Types... arguments) {
  return function(arguments...);
}

CALLED(sGetVersion) = with<sGetVersion, sEnvironment*, Room<49>>;
CALLED(sGetNameDBL) = with<sGetNameDBL, sEnvironment*, Room<100>, Room<240>, int*>;
CALLED(sOpenDB) = with<sOpenDB, sEnvironment*, Name, const char*, int, sDBSTATtag*>;
CALLED(sAddDBL) = with<sAddDBL, sEnvironment*, Name, Name, const char*>;
CALLED(sSaveHistory) = with<sSaveHistory, sEnvironment*, Name>;
CALLED(sRestoreHistory) = with<sRestoreHistory, sEnvironment*, Name>;
CALLED(sCreateHeirDB) = with<sCreateHeirDB, sDatabase*, const char*, Name>;
CALLED(sFetchSibHeirDB) = with<sFetchSibHeirDB, sHierarchy*, short, Room<132>, int*, int*>;
CALLED(sGetSibHeirDB) = with<sGetSibHeirDB, sHierarchy*, short, Room<132>, int*, int*>;
CALLED(sScanTermDB) = with<sScanTermDB, sDatabase*, Bytes, int, int*, char*, int, int*>;
CALLED(sScanWordDB) = with<sScanWordDB, sDatabase*, Bytes, int, int*, char*, int, int*>;
CALLED(sStopWordDB) = with<sStopWordDB, sDatabase*, Bytes, int>;
CALLED(sTextPutBuffer) = with<sTextPutBuffer, sText*, Bytes, int>;
CALLED(sOpenHeirDB) = +[](sDatabase* database, Name file) {
  // A handle that lies within a structure would not get into the live list, so it is made the
  // result.
  sHEIRtag hierarchy{};
  sOpenHeirDB(database, file, &hierarchy);
  return hierarchy.handle;
};
CALLED(sMessage) = +[](int type, const char* text) {
  // The text goes through "%s", as percent signs in it would ask for arguments that nobody passes.
  if (type != 6 && text) sMessage(type, "%s", text);
};
CALLED(qscanargs) = +[](Name program) {
  char* const text = const_cast<char*>(program.value);
  char *arguments[] = {text, text}, *found = nullptr;
  return qscanargs(2, arguments, "% text!s", &found);
};
// Documents that move would say something else.
CALLED(sUpdCntnrDB) = +[](sTRANStag* transaction, int number) {
  // Gives the container its own name with "./" in front: another text, but the same file, so the
  // documents keep their content.
  sCNTNRtag container{};
  return transaction && sFindCntnrDB(transaction->db, number, &container) &&
         sUpdCntnrDB(transaction, number, ("./" + std::string(container.name)).c_str());
};
CALLED(sUpdDocKeysDB) = +[](sTRANStag* transaction, int docid) {
  // Writes back the keys it has just read, so the call has real work while each document stays
  // where it is.
  sSTORAGEKEYtag keys{};
  return transaction && sGetDocKeysDB(transaction->db, docid, &keys) &&
         sUpdDocKeysDB(transaction, docid, keys);
};
// Found by address, even after the commit has ended the transaction. A later one at the same
// address overwrites the entry.
std::map<const sTRANStag*, bool> isWriting;
CALLED(sStartTransDB) = +[](sDatabase* database, int mode, int* result) {
  sTRANStag* const transaction = sStartTransDB(database, mode, result);
  isWriting[transaction] = mode == 1;
  return transaction;
};
CALLED(sCommitTransDB) = +[](sTRANStag* transaction, sTRANSSTATtag* counts) {
  if (below(4) > 0) sProcessTransDB(transaction);
  // Read now, as the transaction is gone after the commit. The count is taken before it too, and
  // must be the same afterwards.
  sDatabase* const database = transaction ? transaction->db : nullptr;
  const int count = sNumDLDB(database);
  if (!sCommitTransDB(transaction, counts)) return 0;
  forget(transaction);
  sDBSTATtag status{};
  sGetStatDB(database, &status);
  if (!isWriting[transaction]) return 1;  // another client may have removed what this one has read
  committed[status.path] = documentsOf(database);
  EXPECT_EQ(sNumDLDB(database), count);
  return 1;
};
CALLED(sCreateDB) = +[](sEnvironment* client, Name name, int noPageSets) {
  sDBSTATtag status{};
  std::strcpy(status.name, name);
  status.noPageSets = noPageSets;
  if (!sCreateDB(client, nullptr, &status)) return 0;
  committed[name.value] = {};
  return 1;
};
bool isCallback = false;  // or no time for one
CALLED(sDelIndexDB) = +[](sEnvironment* client, const char* name) {
  sDBSTATtag status{};
  // The path is asked for first, as a deleted database can't be found any more. No callback may
  // come in between, and the old value returns afterwards, since this may itself run in a
  // callback.
  const bool wasCallback = std::exchange(isCallback, true);
  sFindDBL(client, name, &status);
  isCallback = wasCallback;
  if (!sDelIndexDB(client, name)) return 0;
  committed.erase(status.path);
  return 1;
};

void fill(sDatabase* database) {
  sCreateHeirDB(database, "outline", "one");
  // This transaction isn't in the live list, so it has to end here, by the commit or else by
  // sAbortTransDB. The wrappers also record what was committed.
  sTRANStag* const transaction = called<sStartTransDB>(database, 1, nullptr);
  for (const char* file : {"file1", "file2", "file7"}) sAddFileDB(transaction, file);
  if (!called<sCommitTransDB>(transaction, nullptr)) sAbortTransDB(transaction);
}

// For writing, and makes those that are gone. Some handles ended with their clients.
void openDatabases() {
  const bool wasCallback = std::exchange(isCallback, true);
  live<sDatabase>.clear();
  for (sEnvironment* client : live<sEnvironment>) {
    live<sDatabase>.push_back(reinterpret_cast<sDatabase*>(client));
    for (const char* name : names) {
      sDBSTATtag status{};
      sAddDBL(client, name, name, nullptr);
      // The order of the conditions matters: the entry is removed and the database made again just
      // when opening fails, and just such a new one is filled.
      const bool isMade = !sOpenDB(client, name, nullptr, 1, &status) && sDelDBL(client, name) &&
                          called<sCreateDB>(client, {name}, 0);
      if (sFindDBL(client, name, &status)) keep(status.handle);
      if (isMade) fill(status.handle);
    }
  }
  std::erase_if(live<sTRANStag>, [](const sTRANStag* transaction) {
    return std::ranges::find(live<sDatabase>, transaction->db) == live<sDatabase>.end();
  });
  isCallback = wasCallback;
}

void callBack();
CALLED(sInit) = +[]() -> sEnvironment* {
  if (live<sEnvironment>.size() == 2) return nullptr;
  sINITtag client = last<sINITtag>;
  // Texts of no client go to a log once two differ.
  if (below(2) == 0) client.internalCallback = [](char*) { callBack(); };
  return sInit(FYN_RESOURCES, "databases", ".", &client);
};
int quit(sEnvironment* client) {
  const int result = sQuit(client);
  if (result == 1) std::erase(live<sEnvironment>, client);
  openDatabases();
  return result;
}
CALLED(sQuit) = +[](sEnvironment* client) {
  // The last client goes on, as the other calls need one, and a handle that isn't in the list gets
  // 0 without a call to the library.
  const std::vector<sEnvironment*>& clients = live<sEnvironment>;
  return clients.size() > 1 && std::ranges::find(clients, client) != clients.end() ? quit(client) : 0;
};
CALLED(sDelDBL) = +[](sEnvironment* client, Name name) {
  const int result = sDelDBL(client, name);
  openDatabases();
  return result;
};

template <typename Result, typename... Types>
void call(const char* name, Result (*function)(Types...)) {
  static const std::set<std::string_view> deleting = {
      "sAbortTransDB",    "sTextDelete", "sTokenDelete", "sTokenListDelete", "sCloseFuzzyListDB",
      "sFreeHighlighter", "sHliFree",    "sSrFree",      "sCloseHeirDB"};
  // Who has called may still need the object.
  if (isCallback && (deleting.contains(name) || std::string_view(name) == "sCommitTransDB")) return;
  // Frees the arguments of the call before. In a callback those of the running call have been
  // moved away by then.
  memory.clear();
  room = INT_MAX;
  report << name;
  // The braces fix the order from left to right, which the arguments of a plain function call
  // don't have: a number must be chosen after its buffer to keep to its room.
  const std::tuple<Types...> arguments{chooseNext<Types>()...};
  // Flushed before the call, so that after a crash the report still names the call that was
  // running.
  report << std::endl;
  // Forgotten before the call, as a callback that runs within it could otherwise pick an object
  // that is being deleted.
  if (deleting.contains(name)) std::apply([](auto... handle) { (forget(handle), ...); }, arguments);
  if constexpr (std::is_void_v<Result>) {
    std::apply(function, arguments);
  } else {
    keep(std::apply(function, arguments));
  }
  std::apply([](auto... argument) { (keepOutput(argument), ...); }, arguments);
}

template <typename Result, typename... Types>
constexpr bool takesTransaction(Result (*)(Types...)) {
  return (std::is_same_v<Types, sTRANStag*> || ...);
}
const struct {
  bool takesTransaction;
  void (*call)();
} functions[] = {
#define FUNCTION(name) {takesTransaction(called<name>), [] { call(#name, called<name>); }},
#include "engine/api/functions.inc"
};

void callBack() {
  if (isCallback || below(10) > 0) return;
  isCallback = true;
  std::vector<std::unique_ptr<char[]>> kept = std::exchange(memory, {});  // the running call has it
  const auto& function = anyOf(functions);
  if (!function.takesTransaction || !live<sTRANStag>.empty()) {
    report << "  > ";
    const std::vector<sDatabase*> before = live<sDatabase>;
    function.call();
    // One that the running call only tries to make goes again when that fails.
    std::erase_if(live<sDatabase>, [&before](sDatabase* database) {
      return std::ranges::find(before, database) == before.end();
    });
  }
  // Puts back the arguments the running call still reads. Its room needs no restoring, as all its
  // arguments were chosen before the call.
  memory = std::move(kept);
  isCallback = false;
}

void makeFiles() {
  for (int i = 0; i < 10; ++i) {
    const std::string letter = "letter" + std::to_string(i);
    std::ofstream file("file" + std::to_string(i));
    // Files 0 to 4 hold one plain text, file 5 stays empty, and files 6 to 9 hold three documents
    // with fields each.
    if (i < 5) file << letter << " A white whale, and the ship.\n\nNumber 1851 was in the sea.\n";
    for (int part = 0; i > 5 && part < 3; ++part)
      file << "-TEXT-\n" << letter << "\nThe whale\n-AUTHOR-" << part << "\n-SEE-D_1\n-ENDDOC-\n";
  }
  std::ofstream outline("outline");
  for (const int level : {1, 2, 2, 1}) outline << level << std::string(132, 'x') << "      1      9 \n";
  std::ofstream("one.def") << "text (DS)\nauthor (DSTK)\nsee (DH)\n";
  std::ofstream("two.def") << "text (DS)\nauthor (DSK)\nSTEMMING = Y\npartition = two.dic DIC\n";
  std::ofstream("three.def") << "text (DS)\nIndex_Size = FIELDONLY\nHitList = container\n";
}

// Whether a text is shorter than it was: a callback has read it while a call was adding it to the file of
// another database, and failed.
bool isCut(sDatabase* database, int id, const std::string& text) {
  sSTORAGEKEYtag keys{};
  sGetDocKeysDB(database, id, &keys);
  std::size_t length = 0;
  // Bytes 4 to 7 of the key give the length, the highest first: 0, 0, 1, 4 make 260. The cast
  // keeps bytes from 128 on from counting as negative.
  for (int i = 4; i < 8; ++i) length = 256 * length + static_cast<unsigned char>(keys.rec[i]);
  return text.size() < length;
}

// All clients have ended.
void checkDatabases() {
  last<sINITtag>.interruptCallback = nullptr;
  sEnvironment* const client = sInit(FYN_RESOURCES, nullptr, ".", &last<sINITtag>);
  for (const auto& [path, documents] : committed) {
    SCOPED_TRACE(path);
    sDBSTATtag status{};
    ASSERT_EQ(sAddDBL(client, path.c_str(), nullptr, nullptr), 1);
    ASSERT_EQ(sOpenDB(client, path.c_str(), nullptr, 1, &status), 1);
    EXPECT_EQ(documentsOf(status.handle), documents);
    EXPECT_EQ(sVerifyDB(status.handle, sVerifyPostings | sVerifyDocuments, nullptr, 0, 1), 0);
    for (int i = 0; i < 10; ++i) {
      const std::string word = "letter" + std::to_string(i);
      int first = 0, any = 0;  // what stands behind the end of a text may be part of its record
      for (const auto& [id, text] : documents) {
        const std::size_t at = text.find(word);
        any += at != text.npos || isCut(status.handle, id, text);
        // Counts a text whose first "letter" begins this word. Where letter2 comes behind letter1
        // it adds to any alone, so for that text a hit on letter2 is allowed but not required.
        first += at != text.npos && at == text.find("letter");
      }
      const int hits = sSearchDB(status.handle, word.c_str(), 0);
      EXPECT_TRUE(first <= hits && hits <= any) << word << ' ' << first << ' ' << hits << ' ' << any;
    }
  }
  sQuit(client);
}

// As somebody does who copies a backup back. Some databases are gone.
void replace(const std::string& file) {
  report << "A copy takes the place of " << file << std::endl;
  std::error_code none;
  // A missing file throws no exception, as the error goes to none. The rename then puts a new file
  // under the name in one step, while handles that are open keep the old one.
  std::filesystem::copy_file(file, "copy", none);
  std::filesystem::rename("copy", file, none);
}

void makeCalls() {
  last<char> = 'w';
  last<sINITtag>.version = FYN24B_VERSION;
  last<sINITtag>.internalCallback = last<sINITtag>.warningCallback =
      last<sINITtag>.infoCallback = [](char* text) {
        report << "    " << text << std::endl;
        callBack();
      };
  last<sINITtag>.interruptCallback = [] {
    callBack();
    return int{below(200) == 0};
  };
  keep(called<sInit>());
  constexpr int count = std::size(functions);
  // Counts the calls made, so those passed over for want of a transaction don't use up the 1500.
  for (int made = 0, at = 0; made < 1500;) {
    // Mostly one that stands near the last one in the header, as these belong together.
    at = (at + (below(10) == 0 ? below(count) : count + below(21) - 10)) % count;
    // Near steps go from -10 to 10, and count is added so that the remainder isn't negative: from
    // 3, a step of -10 leads to count - 7.
    const auto& function = functions[at];
    if (function.takesTransaction && live<sTRANStag>.empty()) continue;
    if (made++ % 50 == 0) openDatabases();
    if (live<sTRANStag>.empty() && below(20) == 0) replace(anyOf(names) + std::string(".db"));
    if (live<sTRANStag>.empty() && below(10) == 0) call("sStartTransDB", called<sStartTransDB>);
    function.call();
  }
  while (!live<sEnvironment>.empty()) quit(live<sEnvironment>.back());
}

TEST(RandomCalls, BreakNothing) {
  // Static, so that a repeated test goes on with new seeds.
  static int next = GTEST_FLAG_GET(random_seed);
  for (int processes = 0; processes < 3; ++processes) {
    const int seed = next++;
    const TemporaryDirectory directory;
    // A process of its own limits a crash to this run and starts with unused global variables. It
    // is seeded after the fork, so its random numbers depend on this seed and not on the runs
    // before.
    const pid_t process = ::fork();
    if (process == 0) {
      ::alarm(100);
      std::filesystem::current_path(directory.path());
      randomData = RandomData(static_cast<std::uint32_t>(seed));
      report.open("calls");
      makeFiles();
      makeCalls();
      checkDatabases();
      // _exit leaves out the flushing that exit does, and failures printed so far could be lost.
      std::fflush(nullptr);
      ::_exit(HasFailure());
    }
    int status = 0;
    ASSERT_EQ(::waitpid(process, &status, 0), process);
    const std::string calls = directory.read("calls");
    // Zero means that the process ended by itself without failures; a signal, also that of the
    // alarm, gives another value. The minimum keeps the start at 0 when the report is shorter than
    // 3000 characters.
    ASSERT_EQ(status, 0) << "With --gtest_random_seed=" << seed << ", the last calls:\n"
                         << calls.substr(calls.size() - std::min<std::size_t>(calls.size(), 3000));
  }
}

}  // namespace
