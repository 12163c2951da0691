/*
 * Runs a record through growing and shrinking keys and data, checking the whole buffer each time.
 */
#include "language/framework/fynkeyedrecord.h"

#include <gtest/gtest.h>
#include <string>

namespace {

TEST(FynKeyedRecord, ChangesEachPartAlone) {
  FynByteBuffer bytes;
  FynKeyedRecord record(bytes);
  EXPECT_EQ(record.getFlag(), 0);
  EXPECT_EQ(record.dataLength(), 0U);
  const std::string longKey(3000, 'k');
  // The key grows from 3 to 3000 bytes, vanishes, and ends as one byte.
  for (const std::string& key : {std::string("key"), longKey, std::string(), std::string("k")}) {
    for (const std::string& data : {std::string("data"), std::string(5000, 'd'), std::string()}) {
      ASSERT_EQ(record.setFlag(7), nullptr);
      ASSERT_EQ(record.setData(data), nullptr);
      ASSERT_EQ(record.setKey(key), nullptr);
      EXPECT_EQ(bytes.view(), key + "\x07" + data);
      EXPECT_EQ(record.getKey(), key);
      EXPECT_EQ(record.getData(), data);
    }
  }
  // One byte over the limit is refused before anything changes, so the key is still "k".
  EXPECT_NE(record.setKey(std::string(65536, 'k')), nullptr);
  EXPECT_EQ(record.keyLength(), 1);
}

}  // namespace
