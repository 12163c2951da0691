/*
 * Tests the identification and storage of components, the registry that makes them, and two of the
 * 8-bit components themselves. Most tests walk a table of cases and print the case that fails. The
 * components are made directly, except in the registry test, which fills a manager of its own and
 * so does not depend on what the process has registered.
 */
#include <gtest/gtest.h>
#include <string>
#include <vector>

#include "language/framework/fyncomponentmanager.h"
#include "language/framework/fynparascanstd8bit.h"
#include "language/framework/fynstringopsstd8bit.h"
#include "resources/lss.h"

namespace {

using namespace std::string_literals;

// Differs from the 8-bit components in its upper limit alone; the lower one stays at the inherited
// 1. That is enough to make it incompatible.
class WideComponent : public FynLangSysRTTI {
 public:
  WideComponent()
      : FynLangSysRTTI(OLI_PROTO_LSS_StringOps, OLI_SUBPROTO_LSS_MultiByte, LSS_Std8Bit_StringOps_NAME,
                       LSS_Std8Bit_StringOps_INFO) {}
  std::uint16_t maxBytesPerChar() const override { return 2; }
};

TEST(FynProtocolInfo, AnswersRequestsThatLeaveThingsOpen) {
  const FynProtocolInfo own{"Name", "Info", "Vendor", "Canonizer", "Standard8Bit", "1", "0"};
  // The third case fails only because its protocol is empty, which is no wildcard. The fourth
  // shows that a beginning is not enough: Standard8 is not Standard8Bit.
  const struct {
    FynProtocolInfo wanted;
    bool matches;
  } cases[] = {
      {{"", "", "", "canonizer", "", "", ""}, true},
      {{"", "", "", "Canonizer", "STANDARD8BIT", "1", ""}, true},
      {{"", "", "", "", "Standard8Bit", "", ""}, false},
      {{"", "", "", "Canonizer", "Standard8", "", ""}, false},
      {{"", "", "", "Canonizer", "", "2", ""}, false},
      {{"Other", "", "", "Canonizer", "", "", ""}, false},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(own.matches(c.wanted), c.matches) << c.wanted.protocol.c_str() << c.wanted.subProtocol.c_str();
  }
}

TEST(FynLangSysRTTI, StoresItsIdentification) {
  const VykPointer<FynStringOpsStd8Bit> component(new FynStringOpsStd8Bit);
  std::vector<unsigned char> stored(component->storedSize());
  FynPackedBuffer out(stored);
  ASSERT_EQ(component->storeOn(out), nullptr);
  // Each text follows its length in four bytes, highest first: 0x24 is 36, the length of the name.
  // The s suffix keeps the zeros, at which a plain C string would end. The literal is split before
  // the version digits because \1 followed by 1 would be read as the single octal escape \11.
  EXPECT_EQ(std::string(stored.begin(), stored.end()),
            "\0\0\0\x24Standard FYN 8-Bit String Operations"
            "\0\0\0\x63Standard FYN 8-Bit String Operations for languages using the ISO 8859.1 and related "
            "character sets."
            "\0\0\0\3FYN\0\0\0\x9StringOps\0\0\0\xCStandard8Bit\0\0\0\1"s
            "1\0\0\0\1"s
            "0");
  // Seven lengths of 4 bytes and 161 bytes of text make 189. Every shorter buffer must be refused,
  // also one that ends exactly between two texts; only the full length succeeds.
  for (std::size_t length = 0; length <= stored.size(); ++length) {
    // Both buffers lie over the same bytes. Storing the same component puts the same content there
    // again, so the next round still has something valid to read.
    FynPackedBuffer in(stored.data(), length), room(stored.data(), length);
    const VykPointer<FynStringOpsStd8Bit> restored(new FynStringOpsStd8Bit);
    const bool whole = length == stored.size();
    EXPECT_EQ(VykResultCode(restored->restoreFrom({}, in)), whole ? 0 : LSS_INBUFF_EMPTY) << length;
    EXPECT_EQ(VykResultCode(component->storeOn(room)), whole ? 0 : LSS_OUTBUFF_FULL) << length;
  }
}

TEST(FynLangSysRTTI, WorksOnlyWithCharactersOfTheSameWidth) {
  const VykPointer<FynLangSysRTTI> narrow(new FynParaScanStd8Bit), other(new FynStringOpsStd8Bit),
      wide(new WideComponent);
  EXPECT_EQ(narrow->checkCompatible(*other), nullptr);
  VykMsg* const message = narrow->checkCompatible(*wide);
  ASSERT_EQ(VykResultCode(message), LSS_CHARSET_SIZE_MISMATCH);
  // The first parameter names the component that was asked, not the one it was compared with.
  EXPECT_EQ(message->parameter(1), narrow->protocolInfo().name);
}

TEST(FynComponentManager, SaysWhichComponentItCannotMake) {
  FynComponentManager manager;
  // Fits the request but makes nothing, so make ends with an empty pointer although a descriptor
  // was found.
  manager.add(
      {{"Broken", "", "", "StringOps", "Standard8Bit", "", ""}, [] { return VykPointer<FynLangSysRTTI>(); }});
  // This one does make a component, but not a FynStringOps: the dynamic_cast in make gives null,
  // and the result is the same code as for a failed factory.
  manager.add(FynDescribe<FynParaScanStd8Bit>());
  const struct {
    const char *protocol, *subProtocol;
    std::int32_t code;
    const char* first;
  } cases[] = {{"stringops", "", LSS_NO_MAKEINSTANCE, "Broken"},
               {"ParagraphScanner", "", LSS_NO_MAKEINSTANCE, "Standard FYN 8-Bit Paragraph Marker Scanner"},
               {"Stemmer", "French", OLI_PROTOCOL_2_NOTFOUND, "Stemmer"},
               {"", "Standard8Bit", OLI_PROTOCOL_2_NOTFOUND, ""}};
  for (const auto& c : cases) {
    VykPointer<FynStringOps> component;
    VykMsg* const message = manager.make({"", "", "", c.protocol, c.subProtocol, "", ""}, component);
    ASSERT_EQ(VykResultCode(message), c.code) << c.protocol;
    // With a descriptor at hand the message begins with its name, otherwise with the protocol that
    // was asked for, even an empty one.
    EXPECT_EQ(message->parameter(1), c.first);
    EXPECT_FALSE(component);
  }
}

TEST(FynStringOpsStd8Bit, ReadsNumbersOf31Bits) {
  const VykPointer<FynStringOpsStd8Bit> operations(new FynStringOpsStd8Bit);
  // The largest value is 2147483647, and one more is refused. 4294967297 would wrap to 1 in 32
  // bits, and the longest text does not fit into 64 bits either. \xB2 is a superscript two in ISO
  // 8859-1 and must not pass for a digit.
  const struct {
    const char* text;
    bool valid;
    std::uint32_t value;
  } cases[] = {{"0", true, 0},
               {"0042", true, 42},
               {"2147483647", true, 2147483647},
               {"2147483648", false, 0},
               {"", false, 0},
               {"12a", false, 0},
               {"-1", false, 0},
               {"4294967297", false, 0},
               {"1 ", false, 0},
               {"\xB2", false, 0},
               {"99999999999999999999999", false, 0}};
  for (const auto& c : cases) {
    std::uint32_t value = 0;
    EXPECT_EQ(operations->parseUnsigned(c.text, value), c.valid) << c.text;
    // The value counts only for a valid text; what a refused one leaves in it is not checked.
    EXPECT_EQ(c.valid ? value : 0, c.value) << c.text;
  }
}

TEST(FynParaScanStd8Bit, TakesPairsOfLineFeeds) {
  const VykPointer<FynParaScanStd8Bit> scanner(new FynParaScanStd8Bit);
  // `from` is included and `to` is not. `lastEnd` is the index in the whole text of the second
  // line feed of the last pair, or 0 without a pair. A line feed is used once: four make two
  // pairs, three make one and leave one over. That one is pending only if the range ends right
  // behind it, as its partner may still follow.
  const struct {
    std::string text;
    std::size_t from, to, count, lastEnd;
    bool pending;
  } cases[] = {{"a\n\nb", 0, 4, 1, 2, false}, {"a\n\n\nb", 0, 5, 1, 2, false},
               {"a\n\n\n", 0, 4, 1, 2, true}, {"\n\n\n\n", 0, 4, 2, 3, false},
               {"a\n", 0, 2, 0, 0, true},     {"a\r\n\r\nb", 0, 6, 0, 0, false},
               {"\n\n\n", 1, 3, 1, 2, false}, {"\n\n", 0, 1, 0, 0, true},
               {"\n\n", 1, 1, 0, 0, false},   {"a\nb\n\nc", 0, 6, 1, 4, false}};
  for (const auto& c : cases) {
    const FynParagraphScanner::Markers markers = scanner->scanParagraphs(c.text, c.from, c.to);
    EXPECT_EQ(markers.count, c.count) << testing::PrintToString(c.text);
    EXPECT_EQ(markers.lastEnd, c.lastEnd) << testing::PrintToString(c.text);
    EXPECT_EQ(markers.pending, c.pending) << testing::PrintToString(c.text);
  }
}

}  // namespace
