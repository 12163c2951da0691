// Record and view classes: which one gets a document, and how views are stacked.
#include <gtest/gtest.h>
#include <string>
#include <utility>
#include <vector>

#include "documents/framework/fynabstractrcareader.h"
#include "documents/framework/fynrecordclass.h"
#include "documents/framework/fynviewclass.h"
#include "platform/testing/clientmessages.h"

namespace {

// Checks the limits of the keys: a name that just fits, one that is a byte too long, and lengths
// that cannot be.
TEST(RecordKeys, RefusesWhatDoesNotFit) {
  FynRecordKeys keys;
  EXPECT_TRUE(keys.setClass(std::string(100, 'c')));
  EXPECT_EQ(keys.recordClass(), std::string(100, 'c'));
  EXPECT_FALSE(keys.setCntnr(std::string(241, 'f')));
  EXPECT_EQ(keys.cntnr(), "");
  keys.setRecNumbers({1, 0x80000000});
  // The length is given because the zero bytes would otherwise end the string at once.
  EXPECT_EQ(keys.rec(), std::string("\0\0\0\1\x80\0\0\0", 8));
  EXPECT_EQ(keys.recNumber(1), 0x80000000);
  // Eight bytes hold the numbers 0 and 1, so number 2 reads as 0.
  EXPECT_EQ(keys.recNumber(2), 0U);

  sSTORAGEKEYtag stored = keys.get();
  // 540 bytes of names and four lengths of 4 bytes. Applications pass this structure, so its size
  // must not change.
  static_assert(sizeof stored == 556);
  EXPECT_TRUE(keys.set(stored));
  // Just outside of the range 0 to 100 on either side.
  for (const int length : {-1, 101}) {
    stored.recLength = length;
    EXPECT_FALSE(keys.set(stored));
    // The class name itself was in range, but one bad length empties all of the keys.
    EXPECT_EQ(keys.recordClass(), "");
  }
}

// A reader that offers the text of its record, and counts itself.
class Reader : public FynAbstractRCAReader {
 public:
  explicit Reader(FynErrorHandler* handler) : FynAbstractRCAReader(handler, nullptr, 7) { ++alive; }
  ~Reader() override { --alive; }

  bool getStorageKeys(FynRecordKeys&) override { return false; }
  std::int32_t read(FynTextBuffer&, std::int32_t&, std::uint32_t&) override { return 0; }
  std::int32_t size(std::int32_t) override { return 0; }
  std::int32_t size() override { return 0; }
  std::int32_t read(FynTextBuffer&, std::uint32_t) override { return 0; }
  std::int32_t rawsize() override { return 0; }

  // Counts readers that live, so that a link too many shows at the end of a test.
  static inline int alive = 0;
};

// A record class whose score decides everything: how it bids for a document, and, when it is 0,
// that startup and shutdown fail.
class RecordClass : public FynDLLReaderFactory {
 public:
  RecordClass(FynErrorHandler* handler, std::string name, int score, std::string app)
      : FynDLLReaderFactory(handler, nullptr), name_(std::move(name)), app_(std::move(app)), score_(score) {}

  bool hasName(const char* name) const override { return name_ == name; }
  bool startup(FynDatabaseInfo*) override { return ++started, score_ != 0; }
  bool shutdown(FynDatabaseInfo*) override { return score_ != 0; }
  FynView makeInstance(const FynRecordKeys&, FynDatabaseInfo*, std::int32_t, FynEncrypter*) override {
    return FynViewOf(new Reader(errHandler()));
  }
  bool keySizes(FynDatabaseInfo*, sSTORAGEKEYtag& sizes) override {
    sizes.appLength = static_cast<int>(app_.size());
    // Goes beyond the 240 bytes of a container name for a score above 0, to show that the length
    // is limited.
    sizes.cntnrLength = score_ * 1000;
    return true;
  }
  int canInstantiate(FynDatabaseInfo*, FynRecordKeys& keys, int) override {
    // Filled in whatever the score is, so a test can see that the entries of a class that loses
    // don't get through.
    keys.setClass(name_);
    keys.setApp(app_);
    return score_;
  }

  static inline int started = 0;

 private:
  std::string name_, app_;
  int score_;
};

class ClassesTest : public testing::Test {
 protected:
  // Runs before the members go, so the classes are deleted while their error handler still lives.
  // The test's own views are gone by then, and no reader may be left.
  ~ClassesTest() override {
    FynRecordClass::Destruct();
    FynViewClass::Destruct();
    EXPECT_EQ(Reader::alive, 0);
  }

  ClientMessages messages_;
  FynErrorHandler* handler_ = messages_.handler();
};

// Covers the choice among several classes, making a reader by name, and the longest key lengths.
TEST_F(ClassesTest, TheBestAnswerGetsADocument) {
  FynRecordKeys keys(handler_);
  keys.setCntnr("letter.txt");
  EXPECT_EQ(FynRecordClass::FindRecordClass(nullptr, keys), nullptr);

  new RecordClass(handler_, "first", 3, "one");
  auto* second = new RecordClass(handler_, "second", 3, "two");
  auto* refusing = new RecordClass(handler_, "refusing", 0, "three");
  new RecordClass(handler_, "poor", 2, "four");
  // "poor" is newer, so this one is taken out of the middle of the list, not from its head.
  delete refusing;
  // Asked in the order poor (2), second (3), first (3): an equal score later on doesn't replace
  // the one already found.
  EXPECT_EQ(FynRecordClass::FindRecordClass(nullptr, keys), second) << "the newer of two that are equal";
  EXPECT_EQ(keys.recordClass(), "second");
  EXPECT_EQ(keys.app(), "two");
  EXPECT_EQ(keys.cntnr(), "letter.txt");

  EXPECT_TRUE(FynRecordClass::MakeInstance(keys, nullptr, 7, nullptr));
  keys.setClass({"first\0", 6});
  EXPECT_TRUE(FynRecordClass::MakeInstance(keys, nullptr, 7, nullptr))
      << "the zero byte is no part of a name";
  // A name must match as a whole; a beginning isn't enough.
  keys.setClass("firs");
  EXPECT_FALSE(FynRecordClass::MakeInstance(keys, nullptr, 7, nullptr));

  sSTORAGEKEYtag sizes{};
  FynRecordClass::MaxKeySizes(nullptr, sizes);
  // The longest left is "four"; the 5 letters of "three" went with the deleted class.
  EXPECT_EQ(sizes.appLength, 4);
  EXPECT_EQ(sizes.cntnrLength, 240) << "no more than there is room for";
}

// "three" is the newest and is asked first. It fails, so the other two are never started.
TEST_F(ClassesTest, StartUpEndsAtAFailure) {
  new RecordClass(handler_, "one", 1, "");
  new RecordClass(handler_, "two", 0, "");
  new RecordClass(handler_, "three", 0, "");
  RecordClass::started = 0;
  EXPECT_FALSE(FynRecordClass::Startup(handler_, nullptr));
  EXPECT_EQ(RecordClass::started, 1);
  // Takes away the message of the failed start, so that only those of Shutdown are compared below.
  messages_.take();
  EXPECT_FALSE(FynRecordClass::Shutdown(handler_, nullptr));
  const std::string twice = messages_.take();
  // Two of the three classes fail and report the same number, so the text consists of two equal
  // halves.
  EXPECT_EQ(twice.substr(0, twice.size() / 2), twice.substr(twice.size() / 2)) << "all are asked";
}

// A view that only says what it stands on.
class View : public FynObject, public virtual FynViewableMixin {
 public:
  View(FynErrorHandler* handler, std::string offer, const FynView& lower)
      : FynObject(handler), offer_(std::move(offer)), lower_(lower) {}

  FynView createView(const char* protocol, const char* policy) override {
    return lower_->createView(protocol, policy);
  }
  const char* getProtocolPolicyPairs() const override { return offer_.c_str(); }
  void* asProtocol(const char*) override { return nullptr; }
  FynDatabaseInfo* dbhandle() const override { return nullptr; }
  std::int32_t docid() const override { return lower_->docid(); }

  // Names the stack from the bottom up. What isn't a View but is there counts as the reader.
  static std::string describe(const FynView& view) {
    const auto* top = dynamic_cast<const View*>(view.get());
    return top ? describe(top->lower_) + " " + top->offer_ : view ? "reader" : "nothing";
  }

 private:
  std::string offer_;
  FynView lower_;
};

// Builds stacks of views from classes that each offer one pair on top of one protocol, and checks
// both the order of the stack and how many views were made for it.
TEST_F(ClassesTest, TheShortestWayToAViewIsTaken) {
  // Static, so that the lambda can count without a capture.
  static int made;
  made = 0;
  const auto create = [](FynErrorHandler* handler, const char* protocol, const char* policy,
                         const FynView& lower) {
    ++made;
    // Stands for a class that promises a pair but then fails to make the view.
    if (std::string(policy) == "BROKEN") return FynView();
    return FynViewOf(new View(handler, protocol + std::string("/") + policy, lower));
  };
  // LINES/SHOWN is offered twice. The class on DETOUR is newer, but it needs a DETOUR view in
  // between, so the older one directly on LINES must win.
  const struct {
    const char *pairs, *on;
  } classes[] = {{"LINES/BROKEN", "LINES"},         {"LINES/SHOWN", "LINES"},
                 {"LINES/TITLES", "LINES"},         {"LINES/SHOWN", "DETOUR"},
                 {"DETOUR/FYN_ASCII_POL", "LINES"}, {"LINES/FYN_ASCII_POL", FynVykRecordMixin::PROTOCOL}};
  for (const auto& each : classes) {
    new FynGenericViewFactory(handler_, each.pairs, each.pairs, each.on, create);
  }

  const FynView reader = FynViewOf(new Reader(handler_));
  // The first policy is the one wanted on the top's base: for "FYN_ASCII_POL/TITLES/SHOWN" the
  // lines of the text come first, then SHOWN, and TITLES at the top.
  const struct {
    const char *protocol, *policies, *expected;
  } cases[] = {
      {"FYN_RECORD_PROTOCOL", "FYN_ASCII_POL", "reader"},
      {"LINES", "FYN_ASCII_POL", "reader LINES/FYN_ASCII_POL"},
      {"LINES", "FYN_ASCII_POL/SHOWN", "reader LINES/FYN_ASCII_POL LINES/SHOWN"},
      {"LINES", "FYN_ASCII_POL/TITLES/SHOWN", "reader LINES/FYN_ASCII_POL LINES/SHOWN LINES/TITLES"},
      {"LINES", "FYN_RAWDATA_POL/SHOWN", "nothing"},
      {"LINES", "FYN_ASCII_POL/UNKNOWN", "nothing"},
      {"LINES", "FYN_ASCII_POL/BROKEN", "nothing"},
  };
  for (const auto& each : cases) {
    // The second round must give the same answer, whatever the first one left behind.
    for (int times = 0; times < 2; ++times) {
      const FynView top = FynViewClass::CreateViewOn(handler_, each.protocol, each.policies, reader);
      EXPECT_EQ(View::describe(top), each.expected) << each.policies;
      // A message is expected exactly when there is no view.
      EXPECT_EQ(messages_.take().empty(), static_cast<bool>(top)) << each.policies;
    }
  }
  // Each round makes 1, 2 and 3 views for the stacks that succeed, and 2 for BROKEN, whose failed
  // attempt counts: 16 in all. Where no way exists, nothing is made.
  EXPECT_EQ(made, 2 * (1 + 2 + 3 + 2));
}

}  // namespace
