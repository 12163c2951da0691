// Documents that the application reads itself.
#include "engine/api/fynhandlerrecord.h"

#include <algorithm>
#include <cstring>
#include <gtest/gtest.h>
#include <string>
#include <utility>

#include "engine/api/testing/apitest.h"
#include "platform/testing/clientmessages.h"

namespace {

// One document that says what is done with it.
struct Document {
  // The text has 15 characters. The log collects close and release calls in the order in which
  // they happen.
  std::string text = "Call me Ishmael", log;
  // Surplus is added to the count that read reports, without more bytes being copied, and field is
  // the number it reports. Tests change both to provoke failures.
  int surplus = 0, field = 1;
};

Document& documentOf(void* handle) {
  return *static_cast<Document*>(handle);
}

// The context is null and has to be set in a copy before use, because release writes to the
// document behind it. Startup and shutdown are null as well, which counts as success.
constexpr FynHandlerRecordDescriptor descriptor = {
    nullptr,
    "letters",
    nullptr,
    nullptr,
    [](void*, sDatabase*, sSTORAGEKEYtag* sizes) { return sizes->recLength = 4; },
    [](void*, sDatabase*, sSTORAGEKEYtag* keys, int) {
      // The class name is written even when the score is 0, which shows that the keys of a format
      // that declines are dropped.
      std::strcpy(keys->className, "letters");
      keys->classLength = 7;
      return std::strcmp(keys->cntnr, "box") == 0 ? 3 : 0;
    },
    [](void* context) { documentOf(context).log += "released "; }};

// Here open accepts only keys without a record part, and keys reports a record length of 101,
// which FynRecordKeys refuses. There is no remove function.
constexpr FynHandlerRecordCallbacks callbacks = {
    [](void* context, sSTORAGEKEYtag* keys) { return keys->recLength == 0 ? context : nullptr; },
    [](void*, sSTORAGEKEYtag* keys) { return keys->recLength = 101; },
    nullptr,
    [](void* instance, char* data, int capacity, int* field, unsigned* position) {
      // At position 15 the copy yields 0 characters, which ends the reading. A position beyond
      // that would make std::string::copy throw.
      const Document& document = documentOf(instance);
      const auto count =
          static_cast<int>(document.text.copy(data, static_cast<std::size_t>(capacity), *position));
      *field = document.field;
      *position += static_cast<unsigned>(count);
      return count + document.surplus;
    },
    [](void* instance, int field) {
      // Only the size of the whole document is known; other fields give -1.
      return field == 0 ? static_cast<int>(documentOf(instance).text.size()) : -1;
    },
    [](void* instance, char* data, int capacity, unsigned offset) {
      return static_cast<int>(
          documentOf(instance).text.copy(data, static_cast<std::size_t>(capacity), offset));
    },
    [](void* instance) { return static_cast<int>(documentOf(instance).text.size()); },
    [](void* instance) { documentOf(instance).log += "closed "; }};

TEST(HandlerRecord, ReadsThroughTheApplication) {
  ClientMessages messages;
  Document document;
  FynHandlerRecordDescriptor ours = descriptor;
  ours.context = &document;
  // Creating the object is enough to register it; the lookups below find it without the pointer.
  new FynHandlerRecordClass(messages.handler(), ours, callbacks);
  EXPECT_TRUE(FynRecordClass::Startup(messages.handler(), nullptr));

  FynRecordKeys keys;
  // The score for this container is 0, so no class is found and the class name in the keys stays
  // empty.
  keys.setCntnr("bag");
  EXPECT_EQ(FynRecordClass::FindRecordClass(nullptr, keys), nullptr);
  EXPECT_EQ(keys.recordClass(), "");
  keys.setCntnr("box");
  EXPECT_NE(FynRecordClass::FindRecordClass(nullptr, keys), nullptr);
  EXPECT_EQ(keys.recordClass(), "letters");

  {
    const FynView reader = FynRecordClass::MakeInstance(keys, nullptr, 5, nullptr);
    auto* record = reader.as<FynVykRecordMixin>();
    FynTextBuffer piece(16);
    std::int32_t field = 0;
    // Starting at 5 leaves 15 - 5 = 10 characters. The callback moves the position to 15, so the
    // second read gets 0 and an empty buffer.
    std::uint32_t position = 5;
    EXPECT_EQ(record->read(piece, field, position), 10);
    EXPECT_EQ(piece.view(), "me Ishmael");
    EXPECT_EQ(record->read(piece, field, position), 0);
    EXPECT_EQ(piece.length(), 0);
    EXPECT_EQ(record->size(), 15);
    // From offset 12 there are 15 - 12 = 3 bytes left.
    EXPECT_EQ(reader.as<FynBlobMixin>()->read(piece, 12), 3);

    FynRecordKeys found;
    EXPECT_FALSE(reader.as<FynRecordMixin>()->getStorageKeys(found)) << "keys that are too long";
    position = 0;
    // The callback copies 15 characters but reports 17, which exceeds the capacity of 16.
    document.surplus = 2;
    EXPECT_EQ(record->read(piece, field, position), -1) << "more bytes than there was room for";
    document.surplus = 0;
    position = 0;
    // 256 is the first number above the permitted fields 1 to 255.
    document.field = 256;
    EXPECT_EQ(record->read(piece, field, position), -1);
  }
  // The reader closes its instance at the end of the block, while release waits for Destruct.
  EXPECT_EQ(document.log, "closed ");

  // A record part makes open return null. No instance means no close, so the log gains only the
  // release below.
  keys.setRec("x");
  EXPECT_FALSE(FynRecordClass::MakeInstance(keys, nullptr, 5, nullptr)) << "it cannot be opened";
  FynRecordClass::Destruct();
  EXPECT_EQ(document.log, "closed released ");
}

// Formats belong to all clients, and outlive the one that brought them.
TEST_F(ApiDatabaseTest, ReadsFormatsOfClientsThatHaveLeft) {
  Document document;
  FynHandlerRecordDescriptor ours = descriptor;
  ours.context = &document;
  FynHandlerRecordCallbacks incomplete = callbacks;
  // One missing required function is enough for a refusal. No class object is made, so nothing is
  // released for this attempt.
  incomplete.read = nullptr;
  EXPECT_EQ(sRegisterRecHandler(environment_, &ours, &incomplete), 0);

  FynHandlerRecordCallbacks complete = callbacks;
  // Unlike the shared open, this one takes any keys. The keys function below it names the
  // container with lengths that fit: 7 for the class and 3 for the box.
  complete.open = [](void* context, sSTORAGEKEYtag*) { return context; };
  complete.keys = [](void*, sSTORAGEKEYtag* keys) {
    *keys = {"letters", "", "box", "", 7, 0, 3, 0};
    return 1;
  };
  sINITtag client = client_;
  // The second client starts before the first one quits, so the formats are still in use at that
  // moment. The empty log afterwards proves that release did not run.
  sEnvironment* second = sInit(FYN_RESOURCES, nullptr, directory_.path().c_str(), &client);
  ASSERT_EQ(sRegisterRecHandler(environment_, &ours, &complete), 1) << messages();
  sQuit(std::exchange(environment_, second));
  EXPECT_EQ(document.log, "");

  // The file and the document behind the callbacks hold different texts. Finding "ishmael" but not
  // "application" shows that the index was built from the callbacks.
  write("box", "It is the application that knows the text.");
  write("plain.txt", "nothing of that");
  sDatabase* database = make("letters");
  add(database, {"box", "plain.txt"});
  EXPECT_EQ(sSearchDB(database, "ishmael", 1), 1) << messages();
  EXPECT_EQ(sSearchDB(database, "application", 1), 0);
  ASSERT_EQ(sSeekToDocDB(database, 1, nullptr), 1) << messages();
  char line[100];
  EXPECT_GT(sGetDocLineDB(database, 0, line, sizeof line), 0);
  EXPECT_STREQ(line, "Call me Ishmael");
  messages();
  // Field 0 lies below the permitted range, so the reader turns each piece into -1 and no line can
  // be fetched.
  document.field = 0;
  EXPECT_EQ(sSeekToDocDB(database, 1, nullptr), 1);
  EXPECT_LE(sGetDocLineDB(database, 0, line, sizeof line), 0);

  // With the last client gone the format is released, after its open document was closed. Indexing
  // may have logged earlier closes, hence the test of the end only.
  sQuit(std::exchange(environment_, nullptr));
  EXPECT_TRUE(document.log.ends_with("closed released ")) << document.log;
}

}  // namespace
