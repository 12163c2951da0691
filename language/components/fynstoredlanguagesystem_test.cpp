/*
 * Stores language systems in a page file and reads them back, through crashes, aborted
 * transactions and altered bytes. ChangingLanguage is the workload for the storage harness: it
 * commits one of two languages, turns the stored one into text that can be compared, and looks up
 * the page that the key names. The other tests keep one FynLanguageSystemPageMgrIO over several
 * calls, so that what it holds can differ from what the file says.
 */
#include "language/framework/fynstoredlanguagesystem.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <iterator>

#include "language/components/testing/shippedlanguage.h"
#include "resources/fyn.h"
#include "resources/iss.h"
#include "resources/lss.h"
#include "storage/testing/crashloop.h"

namespace {

using namespace std::string_literals;

constexpr const char* key = "FynLanguageSystemPageMgrIOv1.0";

// Databases whose language changes in every transaction.
class ChangingLanguage : public StorageWorkload {
 public:
  VykMsg* change(FynPageManager& file, int step) override {
    // Even steps store English, odd ones Italian. The object is a new one each time, so it can
    // learn of the page it replaces from the file alone.
    return FynLanguageSystemPageMgrIO(file, {}, languages_[step % 2]).commit();
  }
  VykMsg* read(FynPageManager& file, std::string& content) override {
    FynLanguageSystemPageMgrIO stored(file, {});
    if (VykMsg* message = stored.restore()) return message;
    const FynLanguageSystem& system = *stored.languageSystem();
    // The name comes first, then the stop words in the order of the iterator, so a mixture of two
    // stored versions would show in the text.
    content = system.locale().language.c_str();
    const auto words = system.stopWords().newStopWordIterator();
    for (std::string_view word; words->next(word);) content.append(" ").append(word);
    return nullptr;
  }
  std::vector<FynPageId> pages(FynPageManager& file) override {
    unsigned char id[FynPageId::storedSize];
    std::uint32_t length = sizeof id;
    EXPECT_EQ(file.getKey(key, id, length), nullptr);
    FynPackedBuffer buffer(id);
    FynPageId page;
    qoPackGetPageId(buffer, page);
    return {page};
  }

 private:
  const VykPointer<FynLanguageSystem> languages_[2] = {makeShippedLanguage("english"),
                                                       makeShippedLanguage("italian")};
};

const FynPageManagerLayout layout = {.pageSets = {512, 4096, 8192, 16384}, .alignment = 4096};

TEST(FynStoredLanguageSystem, SurvivesCrashesFullDisksAndDamage) {
  ChangingLanguage language;
  surviveEveryCrash(language, layout, 4);
  surviveFullDisk(language, layout, 4);
  surviveDamage(language, layout, 300);
}

// The page of a transaction that was given up belongs to nobody, and may be another's by now.
TEST(FynStoredLanguageSystem, FreesWhatTheFileNamesAndNotWhatItWroteLast) {
  ChangingLanguage language;
  const VykPointer<FynLanguageSystem> english = makeShippedLanguage("english");
  SimulatedDisk disk;
  FynPageManager file(crashFile, layout, 16);
  FynLanguageSystemPageMgrIO stored(file, {}, english);
  // The first round is kept so that later checks have a committed system to find. Two aborted
  // rounds in a row test the object when its last two writes both came to nothing.
  for (const bool isKept : {true, false, true, false, false, true, true}) {
    ASSERT_EQ(file.start(fynWrite), qoTransSuccess);
    ASSERT_EQ(stored.commit(), nullptr);
    if (isKept) {
      ASSERT_EQ(file.readyCommit(), nullptr);
      ASSERT_EQ(file.commit(), nullptr);
    } else {
      ASSERT_EQ(file.abort(), nullptr);
    }
    EXPECT_TRUE(language.check(file, disk).starts_with("english"));
  }
}

// Half a language system must never take the place of the whole one.
TEST(FynStoredLanguageSystem, StoresOnlyWhatIsWhole) {
  ChangingLanguage language;
  SimulatedDisk disk;
  FynPageManager file(crashFile, layout, 16);
  FynLanguageSystemPageMgrIO stored(file, {});
  ASSERT_EQ(file.start(fynWrite), qoTransSuccess);
  EXPECT_EQ(VykResultCode(stored.commit()), FYN_LSS_COMMIT_NOLANGSYS);
  EXPECT_EQ(VykResultCode(stored.restore()), ISS_PGMNGR_NO_KEY);

  ASSERT_EQ(language.change(file, 0), nullptr);
  const FynPageId page = language.pages(file)[0];
  std::string body(page.size, '\0');
  ASSERT_EQ(file.get(page, 0, body.data(), page.size), nullptr);
  // Code 0 means that the system comes back, as case does not matter in the name. The last case
  // changes the text "1" behind the name to "2"; its literals are split because \11 would be one
  // octal escape.
  const struct {
    std::string text, other;
    std::int32_t code;
  } cases[] = {{"StandardFrameWork", "STANDARDframework", 0},
               {"Collator", "None", LSS_MISSING_STORED_COMPONENT},
               {"FrameWork\0\0\0\1"
                "1"s,
                "FrameWork\0\0\0\1"
                "2"s,
                OLI_PROTOCOL_2_NOTFOUND}};
  for (const auto& c : cases) {
    std::string changed = body;
    // Overwrites as many bytes as the new text has, so nothing behind it moves: Collator becomes
    // Noneator. Each case starts from the untouched body, so the changes do not add up.
    changed.replace(body.find(c.text), c.other.size(), c.other);
    ASSERT_EQ(file.put(page, 0, changed.data(), page.size), nullptr);
    EXPECT_EQ(VykResultCode(stored.restore()), c.code) << c.text;
    // The first case leaves a system in the object, and the failures after it must take that away.
    // The commit below is refused for this reason.
    EXPECT_EQ(stored.languageSystem().get() != nullptr, c.code == 0) << c.text;
  }
  EXPECT_EQ(VykResultCode(stored.commit()), FYN_LSS_COMMIT_NOLANGSYS);

  // A page that is longer than the file gets no memory.
  unsigned char id[FynPageId::storedSize];
  std::uint32_t length = sizeof id;
  ASSERT_EQ(file.getKey(key, id, length), nullptr);
  // The size is at the end of the packed page id, and becomes 0xFFFFFFFF here.
  std::fill(std::end(id) - 4, std::end(id), static_cast<unsigned char>(0xFF));
  ASSERT_EQ(file.setKey(key, id, length), nullptr);
  EXPECT_EQ(VykResultCode(stored.restore()), VYK_BAD_FILE_FORMAT);
}

}  // namespace
