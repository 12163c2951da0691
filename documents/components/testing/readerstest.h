// For tests: the registered formats and views, and documents in a directory of the test's own.
#pragma once

#include <gtest/gtest.h>
#include <string>
#include <utility>
#include <vector>

#include "documents/components/fynregisterreaders.h"
#include "documents/components/testing/testdatabase.h"
#include "documents/framework/fynrecordclass.h"
#include "documents/framework/fynviewclass.h"
#include "platform/fynhost.h"
#include "platform/testing/clientmessages.h"
#include "platform/testing/temporarydirectory.h"

class ReadersEnvironment : public sEnvironment {
 public:
  explicit ReadersEnvironment(FynErrorHandler* handler) : sEnvironment(handler) {}
};

// Formats are registered when the defaults file names them.
struct ReadersHost : FynHost {
  // A line not named here is empty. The Word documents in the tests begin with 42459 and 45, which
  // stand in the first of these lines too, so a change to one needs a change to the other.
  VykString systemString(FynSystemLine line) const override {
    switch (line) {
      case wordVersionsLine:
        return "1,2,42459,45,3";
      case readerLibrariesLine:
        return libraries;
      case endTagLine:
        return "EndDoc";
      case formatsLine:
        return formats;
      default:
        return {};
    }
  }
  VykString libraryDirectory() const override { return directory; }

  // Plain members, so a derived test can pass a host with other formats or libraries to the
  // constructor of ReadersTest.
  VykString formats = "FynAsciiRecord FynStddoc FynVykUniversalRecord FynWordPerfect5_1 FynMSWord",
            libraries = "NULL", directory;
};

class ReadersTest : public testing::Test {
 protected:
  explicit ReadersTest(const ReadersHost& host = {}) : host_(host) {
    // Installs the member and not the argument, which may be a temporary. This comes before
    // registering, which depends on the formats the host names.
    FynHost::install(&host_);
    FynRegisterReaders(&environment_);
    database_.fieldList = {{"TEXT"}};
  }
  // Undoes the constructor's steps in reverse order, while the host and the environment still
  // exist: members are destroyed only after this body.
  ~ReadersTest() override {
    FynUnregisterReaders(&environment_);
    FynHost::install(nullptr);
  }

  FynRecordKeys keysOf(const std::string& container, std::uint32_t start = 0) {
    FynRecordKeys keys(handler_);
    keys.setCntnr(container);
    // A length of 0 leaves it to the reader to go up to the end of the file.
    keys.setRecNumbers({start, 0});
    return keys;
  }
  // Takes a copy because the search writes the class it finds into the keys, and MakeInstance()
  // needs it there. The caller's keys stay without it.
  FynView open(FynRecordKeys keys) {
    return FynRecordClass::FindRecordClass(&database_, keys)
               ? FynRecordClass::MakeInstance(keys, &database_, 1, nullptr)
               : FynView();
  }
  FynView lines(const FynView& reader, const char* policy) {
    return FynViewClass::CreateViewOn(handler_, FynTextLinesMixin::PROTOCOL, policy, reader);
  }

  // The text by fields, read in pieces of that size.
  using Fields = std::vector<std::pair<int, std::string>>;
  static Fields fieldsOf(const FynView& reader, std::int32_t pieceSize) {
    Fields fields;
    FynTextBuffer piece(pieceSize);
    std::int32_t field = 0;
    std::uint32_t position = 0;
    std::int32_t count;
    while ((count = reader.as<FynVykRecordMixin>()->read(piece, field, position)) > 0) {
      EXPECT_EQ(count, piece.length());
      // Pieces of one field that follow one another are joined, so the result is the same for each
      // piece size. A field that comes back after another gets a second entry.
      if (fields.empty() || fields.back().first != field) fields.emplace_back(field, "");
      fields.back().second += piece.view();
    }
    // The loop also ends on a negative count, and this tells a failure from the end.
    EXPECT_EQ(count, 0);
    return fields;
  }
  using Lines = std::vector<std::pair<int, std::string>>;
  static Lines linesOf(const FynView& view, std::int32_t room = 256) {
    Lines found;
    FynTextBuffer line(room);
    std::int32_t field;
    // Each line gets an entry of its own, even if the field repeats.
    while ((field = view.as<FynTextLinesMixin>()->nextLine(line)) > 0) {
      EXPECT_EQ(line.data()[line.length()], '\0');
      found.emplace_back(field, line.view());
    }
    EXPECT_EQ(field, 0);
    return found;
  }

  // The order matters, as members are made from top to bottom: the handler comes from the
  // messages, the environment takes the handler, and the database lies in the directory.
  TemporaryDirectory directory_;
  ReadersHost host_;
  ClientMessages messages_;
  FynErrorHandler* handler_ = messages_.handler();
  ReadersEnvironment environment_{handler_};
  TestDatabase database_{directory_.path("books.db")};
};
