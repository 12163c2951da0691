/*
 * Compares the stored bytes of each kind of value with what is expected, and checks how a buffer
 * refuses. Writing and reading go through separate buffers over the same bytes, as each has its
 * own cursor and `ok`.
 */
#include "platform/fynpackedbuffer.h"

#include <gtest/gtest.h>
#include <vector>

namespace {

using Bytes = std::vector<unsigned char>;

TEST(FynPackedBuffer, WritesExactBytesAndReadsThemBack) {
  // Exactly what is written below: 1 + 2 + 4 + 4 for the numbers, 5 + 5 for the offsets, 6 + 4 for
  // the strings.
  Bytes bytes(31);
  // The high word 18 is stored as 0x12; with the sign in bit 7 it becomes 0x92.
  const VykFileOffset offset = (std::int64_t{18} << 32) + 5;
  FynPackedBuffer out(bytes);
  qoPackPutU8(out, 0xFE);
  qoPackPutU16(out, 0x0102);
  qoPackPutU32(out, 0x01020304);
  qoPackPutU32(out, static_cast<std::uint32_t>(-2));
  qoPackPutOffset5(out, offset);
  qoPackPutOffset5(out, VykFileOffset() - offset);
  qoPackPutString(out, "ab");
  qoPackPutString(out, "");
  EXPECT_TRUE(out.ok());
  EXPECT_EQ(out.left(), 0u);
  EXPECT_EQ(bytes, (Bytes{0xFE, 1, 2, 1, 2, 3, 4, 0xFF, 0xFF, 0xFF, 0xFE, 0x12, 0, 0, 0, 5,
                          0x92, 0, 0, 0, 5, 0, 0, 0,    2,    'a',  'b',  0,    0, 0, 0}));

  FynPackedBuffer in(bytes);
  std::uint8_t u8 = 0;
  std::uint16_t u16 = 0;
  std::uint32_t u32 = 0;
  std::int32_t i32 = 0;
  VykFileOffset positive, negative;
  VykString text, empty("previous");
  qoPackGetU32(qoPackGetU16(qoPackGetU8(in, u8), u16), u32);
  qoPackGetOffset5(qoPackGetOffset5(qoPackGetI32(in, i32), positive), negative);
  qoPackGetString(qoPackGetString(in, text), empty);
  EXPECT_TRUE(in.ok());
  EXPECT_EQ(u8, 0xFE);
  EXPECT_EQ(u16, 0x0102);
  EXPECT_EQ(u32, 0x01020304u);
  EXPECT_EQ(i32, -2);
  EXPECT_EQ(positive, offset);
  EXPECT_EQ(negative, VykFileOffset() - offset);
  EXPECT_EQ(text, "ab");
  EXPECT_EQ(empty, "");
}

TEST(FynPackedBuffer, KeepsNegativeZeroAndRefusesWhatTheFormCannotHold) {
  Bytes bytes(5);
  FynPackedBuffer out(bytes);
  // The shift leaves the magnitude 0 but keeps the sign, so only bit 7 is stored.
  qoPackPutOffset5(out, VykFileOffset(-1) >> 1);
  EXPECT_EQ(bytes, (Bytes{0x80, 0, 0, 0, 0}));
  FynPackedBuffer in(bytes);
  VykFileOffset read;
  qoPackGetOffset5(in, read);
  EXPECT_EQ(read.sign(), -1);

  out.seek(0);
  // The high word would be 0x80, which is the place of the sign.
  qoPackPutOffset5(out, std::int64_t{1} << 39);
  EXPECT_FALSE(out.ok());
  EXPECT_EQ(bytes[0], 0x80) << "nothing written";
}

TEST(FynPackedBuffer, RefusesEverythingAfterTheFirstAccessThatDoesNotFit) {
  Bytes bytes(10);
  FynPackedBuffer out(bytes);
  qoPackPutU32(qoPackPutU32(out, 1), 2);
  EXPECT_TRUE(out.ok());
  // Four bytes do not fit into the two that are left. The single byte would, but is refused
  // because `ok` is already cleared.
  qoPackPutU8(qoPackPutU32(out, 0xFFFFFFFF), 0xFF);
  EXPECT_FALSE(out.ok());
  EXPECT_EQ(out.cursor(), 8u);
  EXPECT_EQ(bytes, (Bytes{0, 0, 0, 1, 0, 0, 0, 2, 0, 0}));

  FynPackedBuffer in(bytes);
  std::uint32_t value = 7;
  // Seeking behind the end stops at the end and does not clear `ok`; the read after it does.
  in.seek(100);
  EXPECT_EQ(in.cursor(), 10u);
  qoPackGetU32(in, value);
  EXPECT_FALSE(in.ok());
  EXPECT_EQ(value, 7u);

  // Its first byte is there, the other four are not.
  FynPackedBuffer cut(bytes.data(), 4);
  VykFileOffset offset = std::int64_t{7} << 32;
  qoPackGetOffset5(cut, offset);
  EXPECT_FALSE(cut.ok());
  EXPECT_EQ(offset, std::int64_t{7} << 32);
}

TEST(FynPackedBuffer, TrustsNoStoredLength) {
  for (const Bytes& bytes : {Bytes{0, 0, 0, 20, 'a', 'b'}, Bytes{0xFF, 0xFF, 0xFF, 0xFF, 'a'}, Bytes{0, 0}}) {
    FynPackedBuffer in(bytes);
    VykString text("previous");
    qoPackGetString(in, text);
    EXPECT_FALSE(in.ok());
    EXPECT_EQ(text, "");
  }
}

TEST(FynPackedBuffer, WithoutMemoryOnlyChecksTheSize) {
  FynPackedBuffer out(nullptr, 4);
  // The cursor does not move without memory, so each access is measured against the whole size: 4
  // bytes fit twice, 5 do not.
  qoPackPutU32(qoPackPutU32(out, 1), 2);
  EXPECT_TRUE(out.ok());
  EXPECT_EQ(out.cursor(), 0u);
  qoPackPutBytes(out, "12345", 5);
  EXPECT_FALSE(out.ok());
}

}  // namespace
