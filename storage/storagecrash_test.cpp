// Everything that a database keeps in a storage file, together, through every crash and every failed write.
#include <gtest/gtest.h>
#include <random>
#include <string>

#include "platform/testing/clientmessages.h"
#include "resources/iss.h"
#include "storage/fynbtreefile.h"
#include "storage/fyncontnrlistfile.h"
#include "storage/fynrelativefile.h"
#include "storage/testing/btreepages.h"
#include "storage/testing/crashloop.h"

namespace {

// A dictionary, documents by number, names with an index, and a counter as a named record.
class Database : public StorageWorkload {
 public:
  // The three parts share one generator, so their order decides what each of them draws. The names
  // are not touched when the documents fail.
  VykMsg* change(FynPageManager& file, int step) override {
    // The same seed gives the same sequence on every platform, so a step can be repeated exactly.
    std::mt19937 random(static_cast<unsigned>(step));
    if (VykMsg* cause = file.setKey("step", &step, sizeof step)) return cause;
    if (VykMsg* cause = changeDictionary(file, step, random)) return cause;
    return changeDocuments(file, step, random) && changeNames(file, step, random)
               ? nullptr
               : VykError(VYK_FAILED_FILE_WRITE, file.fileName());
  }

  Content content(FynPageManager& file) override {
    Content result;
    // No step has this number, so a counter that was not read shows in the text.
    int step = -1;
    std::uint32_t length = sizeof step;
    EXPECT_EQ(file.getKey("step", &step, length), nullptr);
    result.text = std::to_string(step);

    FynBTreeFile dictionary("Dictionary", &file, 0);
    EXPECT_EQ(dictionary.ctError(), nullptr);
    EXPECT_EQ(dictionary.start(fynRead, false), nullptr);
    EXPECT_EQ(dictionary.verify(true, true), nullptr);
    std::string_view key, value;
    for (VykMsg* end = dictionary.seek(0, 0); !end; end = dictionary.next(key, value)) {
      // Fetches the entry again, because seek() only sets the position: in the first round key and
      // value would otherwise still be empty.
      EXPECT_EQ(dictionary.current(key, value), nullptr);
      result.text.append(" ").append(key).append("=").append(value);
    }
    FynRelativeFile documents(client_.handler(), &file, "Documents", 0);
    EXPECT_TRUE(documents.open(fynRead));
    for (std::uint32_t n = 1; n <= mostDocuments; ++n) {
      if (documents.find(n, value))
        result.text.append(" ").append(std::to_string(n)).append(":").append(value);
    }
    FynContnrListFile names(client_.handler(), &file, "Names", 0);
    EXPECT_TRUE(names.open(fynRead));
    for (std::int32_t n = 1; n <= names.lastNumber(); ++n) {
      if (!names.getName(static_cast<std::uint32_t>(n), value)) continue;
      // A copy, as the name is used again after lookup() and value(), whatever these do to the
      // memory behind the view.
      const std::string name(value);
      EXPECT_EQ(names.lookup(name), n);
      result.text += " " + name + "#" + std::to_string(names.value(static_cast<std::uint32_t>(n)));
    }
    for (const char* tree : {"Dictionary", "Documents", "Names", "Names Value AM 1.0"}) {
      const std::vector<FynPageId> pages = pagesOfBTree(file, tree);
      result.pages.insert(result.pages.end(), pages.begin(), pages.end());
    }
    return result;
  }

 private:
  // Bounds both the numbers that are written and those that are read back. Were only the writer to
  // go higher, the records beyond would not be compared.
  static constexpr std::uint32_t mostDocuments = 60;

  static VykMsg* changeDictionary(FynPageManager& file, int step, std::mt19937& random) {
    const auto tree = step == 0 ? std::make_unique<FynBTreeFile>("Dictionary", &file, 24, 16, 512, 512, 0)
                                : std::make_unique<FynBTreeFile>("Dictionary", &file, 0);
    if (tree->ctError()) return tree->ctError();
    if (VykMsg* cause = tree->start(fynWrite, false)) return cause;
    for (int i = 0; i < 25; ++i) {
      // With 25 rounds on 80 words, later steps meet both new and existing keys.
      const std::string key = "word " + std::to_string(random() % 80);
      const bool removes = random() % 3 == 0;
      VykMsg* cause = removes ? tree->remove(key) : tree->replace(key, std::to_string(step));
      const std::int32_t code = VykResultCode(cause);
      // Only a remove may miss its key. The same codes from replace() are failures, and code
      // matters only when there is a cause.
      if (cause && !(removes && (code == ISS_NO_SUCH_KEY || code == ISS_BTREENODE_EMPTY))) return cause;
    }
    return tree->commit();
  }

  bool changeDocuments(FynPageManager& file, int step, std::mt19937& random) {
    const auto documents =
        step == 0 ? std::make_unique<FynRelativeFile>(client_.handler(), &file, "Documents", 40, 512, 512, 0)
                  : std::make_unique<FynRelativeFile>(client_.handler(), &file, "Documents", 0);
    if (!documents->created() || !documents->open(fynWrite) || !documents->start(fynWrite, false))
      return false;
    for (int i = 0; i < 10; ++i) {
      const auto n = static_cast<std::uint32_t>(1 + random() % mostDocuments);
      // From 0 to 39 bytes, so below the 40 given when the file is made, and empty records occur
      // too. The letter tells the step: step 2 writes "c", and step 27 writes "b" again.
      const std::string record(random() % 40, static_cast<char>('a' + step % 26));
      std::string_view old;
      // Removes only a record that is there; when the draw says remove but find() has nothing, a
      // record is put instead. Each round takes three draws either way, so what the names draw
      // later does not depend on the documents.
      const bool done = random() % 3 == 0 && documents->find(n, old)
                            ? documents->remove(n)
                            : documents->put(n, record.data(), static_cast<std::uint16_t>(record.size()));
      if (!done) return false;
    }
    return documents->commit();
  }

  bool changeNames(FynPageManager& file, int step, std::mt19937& random) {
    const auto names = step == 0 ? std::make_unique<FynContnrListFile>(client_.handler(), &file, "Names", 60,
                                                                       512, 512, 0, true)
                                 : std::make_unique<FynContnrListFile>(client_.handler(), &file, "Names", 0);
    if (!names->created() || !names->open(fynWrite) || !names->start(fynWrite, false)) return false;
    for (int i = 0; i < 6; ++i) {
      const std::string name = "file " + std::to_string(random() % 30);
      // Negative is a failure, zero a new name, and anything above it the number of a known one. A
      // name drawn twice in a step is found the second time and only gets its value set.
      const std::int32_t n = names->lookup(name);
      if (n < 0) return false;
      if (n == 0 ? names->add(name, step) == 0 : !names->setValue(static_cast<std::uint32_t>(n), step))
        return false;
    }
    return names->commit();
  }

  // Shared by the documents and the names, and outlives them, since they are local to each call.
  ClientMessages client_;
};

const FynPageManagerLayout layout = {.pageSets = {512, 1024, 4096, 65536}, .alignment = 4096};

TEST(StorageFile, SurvivesACrashAtAnyMoment) {
  Database database;
  // Step 0 makes the structures; steps 1 and 5 are aborted before they are ready, 4 and 8 after,
  // and 2, 3, 6 and 7 are committed.
  surviveEveryCrash(database, layout, 9);
}

TEST(StorageFile, SurvivesAFullDisk) {
  Database database;
  // Step 0 runs on a sound disk, steps 1 and 2 meet the failures, and step 3 shows that the file
  // can still be used.
  surviveFullDisk(database, layout, 3);
}

}  // namespace
