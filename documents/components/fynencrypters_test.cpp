/*
 * Tests both ways to transform documents. The transform without a key has to bring back its input,
 * in memory and in files, also when the renaming fails. The block cipher has to match a known
 * result and to refuse keys and data of the wrong length.
 */
#include "documents/components/fynencrypters.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <set>
#include <string>

#include "documents/components/fynfealencrypter.h"
#include "platform/testing/clientmessages.h"
#include "platform/testing/silence.h"
#include "platform/testing/temporarydirectory.h"

namespace {

std::string hex(std::string_view bytes) {
  std::string text;
  for (const char byte : bytes) {
    // The cast keeps the upper digit from being negative: '\xCE' gives 12 and 14, so "CE".
    for (const int digit : {static_cast<unsigned char>(byte) >> 4, byte & 15}) {
      text += "0123456789ABCDEF"[digit];
    }
  }
  return text;
}

TEST(DbEncrypter, IsUndoneByDoingItAgain) {
  std::string all;
  for (int byte = 0; byte < 256; ++byte) all += static_cast<char>(byte);
  std::string transformed = all;
  FynDbEncrypter encrypter;
  EXPECT_TRUE(encrypter.encrypt(transformed));
  EXPECT_EQ(transformed.substr(0, 32), all.substr(0, 32)) << "line ends stay";
  EXPECT_EQ(transformed[' '], '\xFF');
  // 256 different results mean that no two bytes fall together, without which nothing could be
  // undone.
  EXPECT_EQ(std::set<char>(transformed.begin(), transformed.end()).size(), 256u);
  EXPECT_TRUE(encrypter.decrypt(transformed));
  EXPECT_EQ(transformed, all);
}

// The test vector that was published with the cipher.
TEST(FealEncrypter, DoesWhatWasPublished) {
  using namespace std::string_view_literals;
  FynFealEncrypter encrypter(nullptr, "\x01\x23\x45\x67\x89\xAB\xCD\xEF"sv);
  ASSERT_TRUE(encrypter.created());
  // Two equal blocks: the expected text repeats its first half, because each block is encrypted by
  // itself.
  std::string data(16, '\0');
  ASSERT_TRUE(encrypter.encrypt(data));
  EXPECT_EQ(hex(data), "CEEF2C86F2490752CEEF2C86F2490752");
  data = "sixteen letters!";
  ASSERT_TRUE(encrypter.encrypt(data));
  ASSERT_TRUE(encrypter.decrypt(data));
  EXPECT_EQ(data, "sixteen letters!");
}

TEST(FealEncrypter, TakesWholeKeysAndBlocks) {
  ClientMessages client;
  // The string_view matters: a span made straight from the literal would count its closing zero
  // and have 8 bytes, a valid length.
  FynFealEncrypter encrypter(client.handler(), std::string_view("7 bytes"));
  EXPECT_FALSE(encrypter.created());
  EXPECT_NE(client.take().find("[ERR 3401]"), std::string::npos);
  // A good key sets the created flag again after the constructor has refused one.
  EXPECT_TRUE(encrypter.setKey(std::string_view("8 bytes.")));
  EXPECT_TRUE(encrypter.created());
  // 12 bytes are a block and a half, and even the whole block has to stay as it was.
  std::string data = "twelve bytes";
  EXPECT_FALSE(encrypter.encrypt(data));
  EXPECT_FALSE(encrypter.decrypt(data));
  EXPECT_EQ(data, "twelve bytes");
}

TEST(TransformFile, WorksInPlaceAndRenames) {
  const TemporaryDirectory files;
  const Silence silence;
  // More than six blocks of 16384 bytes, so the loop over the file runs seven times, the last time
  // for a shorter piece.
  const std::string text(100'000, 'a'), name = files.write("plain", text), other = files.path("other");
  EXPECT_EQ(qoTransformFile(name.c_str(), other.c_str()), 1);
  EXPECT_FALSE(std::filesystem::exists(name));
  EXPECT_EQ(files.read("other"), std::string(text.size(), static_cast<char>(31 - 'a')));
  EXPECT_EQ(qoTransformFile(other.c_str()), 1);
  EXPECT_EQ(files.read("other"), text);
  EXPECT_EQ(qoTransformFile(files.write("empty", "").c_str()), 1);

  // The file went away with the renaming, so it can't be opened and nothing is changed.
  EXPECT_EQ(qoTransformFile(name.c_str()), 0);
  // The directory doesn't exist, so the renaming fails after the bytes were transformed; 0
  // promises that they were brought back.
  EXPECT_EQ(qoTransformFile(other.c_str(), files.path("missing/name").c_str()), 0);
  EXPECT_EQ(files.read("other"), text);
}

}  // namespace
