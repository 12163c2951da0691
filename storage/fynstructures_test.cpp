// What a database keeps in one storage file, changed together: a dictionary, records, names and a named
// record.
#include <gtest/gtest.h>
#include <optional>
#include <string>

#include "platform/testing/clientmessages.h"
#include "platform/testing/randomdata.h"
#include "resources/iss.h"
#include "storage/fyncontnrlistfile.h"
#include "storage/testing/btreepages.h"
#include "storage/testing/crashloop.h"

namespace {

// Takes three structures in one storage file through transactions, and lets the harness compare
// what is left after crashes, a full disk and damage. change() and read() open the structures anew
// through Open, so whatever carries over from call to call lies in the file. A change draws its
// choices from the step, starts all three structures, alters and commits them, and records the
// step last; the harness then commits or aborts the transaction around them. read() turns the
// content into one text to compare, and pages() lists what the trees occupy.
class Structures : public StorageWorkload {
 public:
  VykMsg* change(FynPageManager& file, int step) override {
    ClientMessages client;
    Open open(file, client.handler(), step == 0);
    if (!open.good || !open.start()) return failure(file);
    RandomData data(static_cast<std::uint32_t>(step));
    for (int i = 0; i < 25; ++i) {
      // Declared one after the other, so the key is drawn first; as two arguments of one call
      // their order would be open, and a step might not repeat.
      const std::string key = data.text(1), value = data.text(255);
      if (data.below(3) != 0) {
        if (VykMsg* cause = open.dictionary->replace(key, value)) return cause;
      } else {
        VykMsg* cause = open.dictionary->remove(key);
        // A random key is often absent, so these two codes count as a remove that had nothing to
        // do.
        if (cause && cause->errorCode() != ISS_NO_SUCH_KEY && cause->errorCode() != ISS_BTREENODE_EMPTY) {
          return cause;
        }
      }
    }
    const std::uint32_t n = 1 + data.below(30);
    const std::string record = data.text(100), name = "name " + std::to_string(data.below(12));
    bool good = open.records->put(n, record.data(), static_cast<std::uint16_t>(record.size()));
    const std::int32_t known = open.names->lookup(name);
    if (known > 0 && data.below(3) == 0) {
      good = good && open.names->remove(static_cast<std::uint32_t>(known));
    } else if (known > 0) {
      good = good && open.names->setValue(static_cast<std::uint32_t>(known), step);
    } else {
      // Only zero means a new name: a negative number from lookup() also lands here and makes good
      // false.
      good = good && known == 0 && open.names->add(name, 1) > 0;
    }
    if (!good || !open.commit()) return failure(file);
    // Makes the content of each step different. Step 4, for example, is made ready and then
    // aborted, and the harness expects the text to differ from the one read before the abort.
    return file.setKey("step", &step, sizeof step);
  }

  VykMsg* read(FynPageManager& file, std::string& content) override {
    ClientMessages client;
    Open open(file, client.handler(), false);
    if (!open.good) return failure(file);
    std::string_view key, value;
    if (VykMsg* cause = open.dictionary->verify(true, false)) return cause;
    for (VykMsg* end = open.dictionary->current(key, value); !end; end = open.dictionary->next(key, value)) {
      content.append(key).append("=").append(value).append(" ");
    }
    for (std::uint32_t n = 1; n <= 100; ++n) {
      std::string_view record, name;
      if (open.records->find(n, record)) content.append(std::to_string(n)).append(record).append(" ");
      if (open.names->getName(n, name)) {
        content.append(name).append(" is " + std::to_string(open.names->value(n)) + ", ");
        // The index must lead from the name back to its number. A mismatch is returned as a
        // message and not expected here, because surviveDamage() reads broken files too.
        if (open.names->lookup(std::string(name)) != static_cast<std::int32_t>(n)) return failure(file);
      }
    }
    int step = 0;
    std::uint32_t length = sizeof step;
    if (VykMsg* cause = file.getKey("step", &step, length)) return cause;
    content += std::to_string(step);
    return nullptr;
  }

  std::vector<FynPageId> pages(FynPageManager& file) override {
    std::vector<FynPageId> result;
    // Four trees for three structures, as the names keep a second one for their values.
    for (const char* tree : {"Dictionary", "Records", "Names", "Names Value AM 1.0"}) {
      const std::vector<FynPageId> pages = pagesOfBTree(file, tree);
      result.insert(result.end(), pages.begin(), pages.end());
    }
    return result;
  }

 private:
  // The members are optional because the constructor to call depends on whether the structures are
  // made or opened.
  struct Open {
    Open(FynPageManager& file, FynErrorHandler* handler, bool make) {
      constexpr std::uint16_t leaf = 512, node = 512;
      constexpr std::int32_t memory = 100'000;
      if (make) {
        dictionary.emplace("Dictionary", &file, std::uint16_t{255}, std::uint16_t{255}, leaf, node, memory);
        records.emplace(handler, &file, "Records", std::uint16_t{100}, leaf, node, memory);
        names.emplace(handler, &file, "Names", std::uint16_t{100}, leaf, node, memory, true);
        good = !dictionary->ctError() && records->created() && names->created();
      } else {
        dictionary.emplace("Dictionary", &file, memory);
        records.emplace(handler, &file, "Records", memory);
        names.emplace(handler, &file, "Names", memory);
        good = !dictionary->ctError() && records->open(fynWrite) && names->open(fynWrite);
      }
    }
    bool start() {
      return !dictionary->start(fynWrite, false) && records->start(fynWrite, false) &&
             names->start(fynWrite, false);
    }
    // All three must be committed before the transaction is made ready. If one fails, the caller
    // gets a failure and the transaction stays open to be aborted.
    bool commit() { return !dictionary->commit() && records->commit() && names->commit(); }

    std::optional<FynBTreeFile> dictionary;
    std::optional<FynRelativeFile> records;
    std::optional<FynContnrListFile> names;
    bool good;
  };

  static VykMsg* failure(FynPageManager& file) { return VykError(VYK_CANNOT_WRITE, file.fileName()); }
};

const FynPageManagerLayout layout = {.pageSets = {512, 1024, 2048, 4096}, .alignment = 4096};

TEST(Structures, SurviveACrashAtAnyMoment) {
  Structures structures;
  // Of steps 1 to 7, steps 1 and 5 are aborted before they are ready, step 4 after, and the others
  // are committed.
  surviveEveryCrash(structures, layout, 8);
  surviveEveryCrash(structures, {}, 8);  // without page sets
}

TEST(Structures, SurviveAFullDisk) {
  Structures structures;
  surviveFullDisk(structures, layout, 4);
}

TEST(Structures, RefuseDamagedFiles) {
  Structures structures;
  // Up to three transactions are tried in each trial, and more than 200 in all must succeed.
  surviveDamage(structures, layout, 2000);
}

}  // namespace
