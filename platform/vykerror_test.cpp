/*
 * Checks messages and their chains, the catalogs behind their texts, the chain of processors, the
 * callbacks of clients and FynFormat. Messages, catalogs and processors belong to one context of
 * the process, so the two tests that add catalogs call VykErrorQuit to drop them, and processors
 * are locals of their test. The callbacks write to the shared `received`, which a test takes and
 * empties when it compares.
 */
#include "platform/vykerror.h"

#include <dlfcn.h>
#include <filesystem>
#include <gtest/gtest.h>
#include <iterator>
#include <string>
#include <vector>

#include "platform/fynerrorhandler.h"
#include "platform/fynerrorprocessor.h"
#include "platform/fynhost.h"
#include "platform/testing/temporarydirectory.h"
#include "platform/vykerrorcontext.h"
#include "platform/vykerrorprocessor.h"
#include "platform/w32error.h"
#include "resources/catalogs.h"
#include "resources/schema.h"

// What a reader library brings with it, and what an application sees of sMessage.
extern "C" {
// A const array would be internal to the file; declared extern first, it is exported under its
// name, where registering "OfProgram" finds it.
FYN_EXPORT extern const unsigned char hzk_ofprogram[];
const unsigned char hzk_ofprogram[] =
    "\xF1HZK\0\0\0\0\0\0\x0A\0\xFF\x0F\x0A\0\1\0\0\0\x2B\0\0\0"
    "\1\0\x0A\0\x20\0\0\0Brought %1\0";
void sMessage(int type, ...);
}

namespace {

// Callbacks are plain functions without data of their own, so they share one string. The letter in
// front tells which was called.
std::string received;
void onInformation(char* text) {
  received += std::string("i:") + text;
}
void onWarning(char* text) {
  received += std::string("w:") + text;
}
void onInternal(char* text) {
  received += std::string("e:") + text;
}
void onOtherInternal(char* text) {
  received += std::string("o:") + text;
}

VykString explain(VykMsg* message) {
  return VykResultMessage(message, "", " < ", "");
}

TEST(VykMsg, NamesWhatWentWrongAndWhy) {
  VykMsg* cause = VykError(VYK_NO_SUCH_FILE, "a.txt");
  // A null text becomes an empty parameter, hence the two blanks after "rename"; the number 42
  // becomes text.
  EXPECT_EQ(explain(VykError(cause, VYK_FAILED_FILE_RENAME, nullptr, 42)),
            "Failed to rename  to 42 < a.txt - No such file or directory");
  EXPECT_EQ(explain(VykError(VYK_FAILED_FILE_READ, "f", VykFileOffset(1) << 40, -5)),
            "Failed to read from f at 1099511627776 offset -5 bytes");
  errno = ENOENT;
  EXPECT_EQ(explain(VykWin32Error()), "No such file or directory");
  // No catalog has the code, so the fallback pattern is filled: "lost", then the eight blanks that
  // part the empty places %2 to %9.
  EXPECT_EQ(explain(VykError(0x40FFE, "lost")), "Cannot find message for VykErrorCode 0x40FFE\nlost        ");
}

// 25 places: a cause that has been pushed out must not show as somebody else's message, and no chain may
// loop.
TEST(VykMsg, ChainsEndWhereTheRingHasMovedOn) {
  VykMsg* kept = VykError(VYK_EOF, "first");
  VykMsg* chain = nullptr;
  for (int i = 0; i < 100; ++i) {
    chain = VykError(chain, VYK_CANNOT_READ, i);
    int length = 0;
    for (VykMsg* link = chain; link; link = link->previous(), ++length) {
      // Message i wraps message i - 1 and carries i as its text, so the link at depth `length`
      // must show i - length. At i = 30 the links run from 30 down to 6, as the place of 5 now
      // holds 30.
      ASSERT_EQ(link->parameter(1), std::string_view(std::to_string(i - length)));
    }
    ASSERT_EQ(length, std::min(i + 1, 25));
    // With `kept` made before the loop, i = 23 makes the 24th message after it and i = 24 the
    // 25th, which takes its place.
    if (i == 23) {
      EXPECT_EQ(kept->parameter(1), "first") << "valid until 25 more have been made";
    }
  }
  kept = VykError(VYK_EOF);
  for (int i = 0; i < 24; ++i) static_cast<void>(VykError(VYK_EOF));
  EXPECT_EQ(VykError(kept, VYK_CANNOT_READ)->previous(), nullptr) << "it takes the place of its own cause";
}

// Whoever keeps a message too long must find one that there is, of whatever kind came after it.
TEST(VykMsg, GivesUpItsPlaceToANewerOne) {
  VykMsg* kept = VykError(VYK_EOF, "old");
  for (int i = 0; i < 25; ++i) static_cast<void>(VykErrnoError(ENOENT));
  EXPECT_EQ(explain(VykError(kept, VYK_CANNOT_READ, "f")),
            "Cannot read from file f < No such file or directory");
  EXPECT_EQ(kept->parameter(1), "");
}

TEST(VykMsg, IsNeverTakenForSuccess) {
  EXPECT_EQ(VykResultCode(nullptr), 0);
  EXPECT_EQ(VykResultCode(VykError(VYK_EOF)), VYK_EOF);
  EXPECT_NE(VykResultCode(VykErrnoError(ENOENT)), 0);
}

TEST(MessageCatalog, AnswersFromTheNewestAndRefusesDamage) {
  const TemporaryDirectory directory;
  const auto image = [](const std::string& text) {
    std::string bytes("\xF1HZK\0\0\0\0\x10\0\4\0\x10\0\4\0\1\0\0\0", 20);
    const std::string entry = text + '\0' + "VYK_EOF" + '\0';
    bytes += static_cast<char>(32 + entry.size()) + std::string("\0\0\0\x10\0\4\0\x20\0\0\0", 11) + entry;
    return bytes;
  };
  const std::string good = image("%1 ends");
  EXPECT_EQ(explain(VykError(VYK_EOF, "It")), "Unexpected end-of-file in file It");
  ASSERT_EQ(VykErrorRegisterCatalogFile(directory.write("good.hzk", good).c_str()), nullptr);
  // The code was already asked for above, so its old text is in the cache; the new one shows only
  // because addCatalog clears it.
  EXPECT_EQ(explain(VykError(VYK_EOF, "It")), "It ends");

  // Each case spoils the good image in one way: another beginning, a missing end, one or four
  // bytes overwritten, or an entry of 16 x without the null bytes that end its texts.
  const struct {
    std::string bytes;
    std::int32_t code;
  } cases[] = {{"MZ" + good.substr(2), VYK_BAD_FILE_SIGNATURE},
               {good.substr(0, 23), VYK_BAD_FILE_FORMAT},
               {good.substr(0, good.size() - 1), VYK_BAD_FILE_FORMAT},
               {good.substr(0, 16) + "\xFF\xFF\xFF\xFF" + good.substr(20), VYK_BAD_FILE_FORMAT},
               {good.substr(0, 28) + "\xFF" + good.substr(29), VYK_BAD_FILE_FORMAT},
               {good.substr(0, 28) + std::string(4, '\0') + good.substr(32), VYK_BAD_FILE_FORMAT},
               {good.substr(0, 32) + std::string(good.size() - 32, 'x'), VYK_BAD_FILE_FORMAT}};
  for (const auto& c : cases) {
    const std::string path = directory.write("bad.hzk", c.bytes);
    EXPECT_EQ(VykResultCode(VykErrorRegisterCatalogFile(path.c_str())), c.code);
  }
  // More bytes than there is memory for: only the header is looked at.
  const std::string huge = directory.write("huge.hzk", "MZ" + good.substr(2));
  std::filesystem::resize_file(huge, std::uintmax_t{1} << 42);
  EXPECT_EQ(VykResultCode(VykErrorRegisterCatalogFile(huge.c_str())), VYK_BAD_FILE_SIGNATURE);
  // Drops the catalog just added, so that the library's own text answers again, here and in later
  // tests.
  VykErrorQuit();
  EXPECT_EQ(explain(VykError(VYK_EOF, "f")), "Unexpected end-of-file in file f");
}

TEST(MessageCatalog, IsFoundInTheProgramOrReportedMissing) {
  VykErrorRegisterSubsystem("OfProgram");
  EXPECT_EQ(explain(VykError(0xA0001, "texts")), "Brought texts");

  const FynErrorProcessor processor({nullptr, nullptr, onInternal}, {});
  VykErrorRegisterSubsystem("Nowhere");
  EXPECT_EQ(std::exchange(received, {}),
            "e:% Cannot register VYK error subsytem Nowhere\n"
            "- Cannot find HZK resource Nowhere in the program\n\n");
  void* const module = ::dlopen("libm.so.6", RTLD_NOW);
  ASSERT_NE(module, nullptr);
  // "vyk" is among the families the context registers by itself, but with a module given only that
  // module is searched.
  VykErrorRegisterSubsystem("vyk", module);
  EXPECT_NE(std::exchange(received, {}).find("libm.so.6\n"), std::string::npos)
      << "the library's own is not asked";
  ::dlclose(module);
  VykErrorQuit();
}

TEST(MessageCatalog, HasATextForEveryFamily) {
  for (const std::int32_t code : {0x40001, 0x50004, 0x54001, 0x55001, 0x56001, 0x58002, 0x59001, 0x91001}) {
    EXPECT_EQ(VykResultString(code, true).find("Cannot find message"), VykString::npos) << std::hex << code;
  }
}

// Adds its mark to a string that several recorders share, so the order of marks is the order of
// asking. One that consumes returns null, which ends the loop in VykReport. To a yes-or-no
// question it answers no.
class Recorder : public VykErrorProcessor {
 public:
  Recorder(std::string& seen, char mark, bool consumes)
      : VykErrorProcessor(VykGetErrorContext()), seen_(seen), mark_(mark), consumes_(consumes) {}
  VykMsg* process(VykMsg* message) override {
    seen_ += mark_;
    if (message->choices() == VykMsg::yesNo) message->setResponse(VykMsg::no);
    return consumes_ ? nullptr : message;
  }

 private:
  std::string& seen_;
  char mark_;
  bool consumes_;
};

TEST(Reports, PassTheNewestProcessorFirstUntilOneConsumes) {
  std::string seen;
  const Recorder consumes(seen, 'c', true);
  Recorder middle(seen, 'm', false);
  const Recorder newest(seen, 'n', false);
  VykMsg* message = VykError(VYK_MEMORY);
  VykReportWarning(message);
  // Newest first gave "nmc"; with the middle one gone its neighbours are linked to each other, and
  // the next report adds "nc".
  middle.deactivate();
  VykReportTrouble(message);
  EXPECT_EQ(seen, "nmcnc") << "whoever reports it again is heard again";
  // The standard answer, yes, is replaced by the recorders' no. The last recorder returns null,
  // yet VykReport gives back the message, so the answer can be read.
  EXPECT_EQ(VykReportQuestion(VykError(VYK_MEMORY), VykMsg::yesNo, VykMsg::yes), VykMsg::no);
  seen.clear();
  // Sent to nobody, the message stops before the first processor. A null message is no report, and
  // VykReportFatal(nullptr) must come back instead of ending the process.
  VykReportIgnore(VykError(VYK_MEMORY));
  VykReportWarning(nullptr);
  VykReportFatal(nullptr);
  EXPECT_EQ(seen, "");

  VykProgressReporter progress(nullptr);
  // Of the five, 10 and 100 are heard: the second 10 is no change, and 20 and 30 fall in the same
  // second as the first. With the start that makes three times "nc". The closing report comes with
  // the destructor, after the comparison.
  for (const int percent : {10, 10, 20, 30, 100}) progress.report(percent);
  EXPECT_EQ(seen, "ncncnc") << "the start, the first and the last of a second";
}

TEST(Reports, GoToStandardErrorWhereNobodyTakesThem) {
  const auto end = [] {
    VykReportStatus(VykError(VYK_INTERRUPT));
    VykReportFatal(VykError(VykError(VYK_MEMORY), VYK_CANNOT_READ, "f"));
  };
  // The exit happens in a child process, with 231, as 999 = 3 * 256 + 231. The ^ makes sure that
  // the status message was not printed before the other.
  EXPECT_EXIT(end(), testing::ExitedWithCode(999 & 0xFF),
              "^Cannot read from file f\nInsufficent dynamic memory\n$");
}

// Reports are made where memory has just run out, in destructors too.
TEST(Reports, EndQuietlyWithoutMemory) {
  class WithoutMemory : public VykErrorProcessor {
   public:
    using VykErrorProcessor::VykErrorProcessor;
    VykMsg* process(VykMsg*) override { throw std::bad_alloc(); }
  };
  const WithoutMemory processor(VykGetErrorContext());
  EXPECT_NO_THROW(VykReportWarning(VykError(VYK_MEMORY)));
  const FynErrorHandler handler([](char*) { throw std::bad_alloc(); }, nullptr, nullptr);
  EXPECT_NO_THROW(handler.information("text"));
  EXPECT_NO_THROW(sMessage(1, "text"));
}

// Fixture and host in one: it installs itself, offers its own directory both for the library's
// files and for temporary ones, and lets a test change its answers midway through audits_ and
// withoutMemory_.
class ClientTest : public testing::Test, public FynHost {
 protected:
  ClientTest() {
    FynHost::install(this);
    directory_.write("err_msgs.fyn",
                     "1 traced\n12 wrong\n1234  lost %s at %ld%s\r\n0046 open on %s \n65 %ld of %s\n");
  }
  ~ClientTest() override { FynHost::install(nullptr); }
  VykString libraryDirectory() const override { return VykString(directory_.path(".\\")); }
  VykString temporaryDirectory() const override {
    if (withoutMemory_) throw std::bad_alloc();
    return VykString(directory_.path());
  }
  std::int32_t systemNumber(std::int32_t key, std::int32_t missing) const override {
    return key == SCHEMA_KEY_APICallAuditing ? audits_ : missing;
  }
  static std::string take() { return std::exchange(received, {}); }

  TemporaryDirectory directory_;
  std::int32_t audits_ = 0;
  bool withoutMemory_ = false;
};

TEST_F(ClientTest, GetsEachKindOfMessageThroughItsCallback) {
  const FynErrorHandler handler(onInformation, onWarning, onInternal);
  handler.information("%s\n", "hello");
  handler.warning("%d\n", 5);
  handler.severe("bad\n");
  EXPECT_EQ(take(), "i:hello\nw:5\ne:bad\nw:bad\n");
  // The third place in the text of 1234 has no argument and stays empty; 99 has no text, so only
  // the number shows, filled up to four digits.
  handler.internal(1234, "page", 7);
  handler.internal(99);
  EXPECT_EQ(take(), "e:[ERR 1234] lost page at 7\ne:[ERR 0099] \n");
  handler.log(12);
  audits_ = 1;
  handler.log(12);
  EXPECT_EQ(take(), "e:[ERR 0001] traced\ne:[ERR 0001] traced\ne:[FYNLOG] wrong\n");
  handler.information("%s", std::string(2001, 'x'));
  EXPECT_EQ(take(), "e:sMessage: vsprintf overflowed internal buffer, could be a problem!\n");
  handler.internal(12345678, "");
  // The text has 8 + 1990 + 1 = 1999 characters; with "[ERR 0046] " in front it would be 2010.
  handler.internal(46, std::string(1990, 'x'));
  EXPECT_EQ(take(), "e:[ERR 12345678] \ne:[ERR 0046] open on " + std::string(1990, 'x') + " \n")
      << "only the text counts for its limit";
  const FynErrorHandler withoutWarning(nullptr, nullptr, onInternal);
  withoutWarning.severe("x");
  EXPECT_EQ(take(), "e:xe:x") << "the internal callback stands in for the warning";
  const FynErrorHandler withoutAny(nullptr, nullptr, nullptr);
  testing::internal::CaptureStderr();
  withoutAny.warning("lost\n");
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "lost\n");
}

TEST_F(ClientTest, SharesTheCallbacksOnWhichAllAgree) {
  {
    const FynErrorHandler first(onInformation, onWarning, onInternal);
    sMessage(fynInternal, 1234, "a");
    EXPECT_EQ(take(), "e:[ERR 1234] lost a at \n");
    // From here two clients differ in the internal callback, so internal texts go to the log;
    // `third` then differs in the warning callback, and warnings follow. Information is agreed
    // upon and comes once for three clients.
    const FynErrorHandler second(onInformation, onWarning, onOtherInternal);
    sMessage(fynInternalText, std::string(2001, 'x'));
    const FynErrorHandler third(onInformation, nullptr, onOtherInternal);
    sMessage(fynInternal, 12);
    sMessage(fynInformation, "both\n");
    sMessage(fynWarning, "nobody's\n");
    EXPECT_EQ(take(), "i:both\n") << "internal texts go to the log now";
    second.tellOfLog();
  }
  const std::string told = take();
  const std::size_t from = told.find('<') + 1;
  const std::string log = told.substr(from, told.find('>') - from);
  EXPECT_TRUE(log.starts_with(directory_.path("fynoga"))) << told;
  EXPECT_EQ(directory_.read(log.substr(directory_.path().size() + 1)),
            "sMessage: vsprintf overflowed internal buffer, could be a problem!\n"
            "[ERR 0012] wrong\nnobody's\n");

  {
    FynErrorHandler first(onInformation, onWarning, onInternal);
    EXPECT_EQ(first.internalMessage(onOtherInternal), onInternal);
    sMessage(fynInternalText, "the only client's ");
    // The internal callbacks differ again, as the first client has just changed its own. No text
    // is sent meanwhile, so tellOfLog() adds nothing to `received`.
    const FynErrorHandler second(onInformation, onWarning, onInternal);
    second.tellOfLog();
  }
  EXPECT_EQ(take(), "o:the only client's ");
  // The two left are err_msgs.fyn and the log of the first block.
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(directory_.path()), {}), 2)
      << "a log without a text goes";
}

TEST_F(ClientTest, IsNotDisturbedByOneThatCannotBeMade) {
  const FynErrorHandler handler(onInformation, onWarning, onInternal);
  withoutMemory_ = true;
  // Its internal callback differs: had the failed handler stayed among the clients, "still " would
  // go to the log instead of onInternal.
  EXPECT_THROW(FynErrorHandler(nullptr, nullptr, onOtherInternal), std::bad_alloc);
  sMessage(fynInternalText, "still ");
  sMessage(fynInformation, "here");
  EXPECT_EQ(take(), "e:still i:here");
}

TEST_F(ClientTest, TakesPlainCallsOfAnApplication) {
  const FynErrorHandler handler(onInformation, onWarning, onInternal);
  sMessage(1, "%s %.1f\n", "half", 0.5);
  sMessage(2, "%d\n", 5);
  sMessage(6, 65, -7, "a.fdb");
  sMessage(6, 46, static_cast<const char*>(nullptr));
  sMessage(6, 12);
  sMessage(7, 12);
  sMessage(9, "text");
  sMessage(5, "%2001d", 1);
  sMessage(5, "%2147483648d", 1);
  EXPECT_EQ(take(),
            "i:half 0.5\nw:5\ne:[ERR 0065] -7 of a.fdb\ne:[ERR 0046] open on  \ne:[ERR 0012] wrong\n"
            "e:FynErrorHandler: unknown message type <9>\n"
            "e:sMessage: vsprintf overflowed internal buffer, could be a problem!\n"
            "e:sMessage: vsprintf overflowed internal buffer, could be a problem!\n");
}

TEST_F(ClientTest, HearsOfReportedMessages) {
  std::string passedOn;
  const Recorder behind(passedOn, 'q', true);
  FynErrorProcessor processor({onInformation, onWarning, onInternal}, {});
  // The processor is newer than `behind` and hears first. That passedOn holds a single q after the
  // question shows that these three reports were not passed on.
  VykReportTrouble(VykError(VykError(VYK_MEMORY), VYK_CANNOT_READ, "f"));
  VykReportWarning(VykError(VYK_MEMORY));
  VykReportInfo(VykError(VYK_MEMORY));
  EXPECT_EQ(take(),
            "e:% Cannot read from file f\n- Insufficent dynamic memory\n\n"
            "w:% Insufficent dynamic memory\n\ni:% Insufficent dynamic memory\n\n");
  VykReportQuestion(VykError(VYK_MEMORY), VykMsg::retryCancel, VykMsg::cancel);
  EXPECT_EQ(take() + passedOn, "q") << "a callback cannot answer";
  processor.callbacks({nullptr, nullptr, onOtherInternal});
  VykReportTrouble(VykError(VYK_MEMORY));
  EXPECT_EQ(take(), "o:% Insufficent dynamic memory\n\n") << "the next client, once the first has quit";
  VykReportWarning(VykError(VYK_MEMORY));
  EXPECT_EQ(take(), "o:% Insufficent dynamic memory\n\n") << "which has no callback for warnings";
}

TEST(FynFormat, PrintsWhatWasGivenWhateverTheTextSays) {
  EXPECT_EQ(FynFormat("%-5s|%5ld|%05d|%x|%%|%.2s", "ab", 42, -42, 255, "xyz"), "ab   |   42|-0042|ff|%|xy");
  // The argument decides how it is printed, not the letter: 5 suits %s and "text" suits %ld. A
  // place without an argument, %n included, prints nothing.
  EXPECT_EQ(FynFormat("%s %ld %s %n", 5, "text"), "5 text  ");
  EXPECT_EQ(FynFormat("%999999999d", 1).size(), 1000u);
  EXPECT_EQ(FynFormat("%d", INT64_MIN), "-9223372036854775808");
  EXPECT_EQ(FynFormat("%lu", UINT64_MAX), "18446744073709551615");
  // The digits follow the argument's own width: a 32-bit -1 gives eight, even with %lx.
  EXPECT_EQ(FynFormat("%lx %X", std::int32_t{-1}, std::int64_t{-2}), "ffffffff FFFFFFFFFFFFFFFE");
  EXPECT_EQ(FynFormat("100%"), "100");
}

}  // namespace
