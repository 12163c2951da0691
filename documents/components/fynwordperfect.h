// FynWordPerfect5_1: reads the text of word-processor documents, as one field.
//
// The text is decoded a window at a time. Where each window begins is remembered, so the text can be read
// from any place, and is the same whatever pieces a caller asks for. Formats that keep their text in another
// way derive from this and decode it themselves.
//
//   0    FF 'W' 'P' 'C'
//   4    u32 where the text starts, u8 1, u8 10, u8 major version 0, u8 minor version 0 or 1
//   ..   text: characters and codes, up to the end
//
// Numbers are little-endian; offsets count from the start of the document in its file. Storage keys: the
// file, and in `rec` that start, the length in the file and the length of the text, each 0 when nobody knows
// yet.
#pragma once

#include <string>
#include <vector>

#include "documents/components/fyncontainer.h"
#include "documents/framework/fynabstractrcareader.h"
#include "documents/framework/fynrecordkeys.h"

class FynWordPerfect5_1 : public FynAbstractRCAReader {
 public:
  static constexpr const char *NAME = "FynWordPerfect5_1", *APP = "WordPerfect 5.1";
  static constexpr int REC_NUMBERS = 3, SCORE = 3, MOST_LEVEL = 2, NOT_MADE = 4106;

  FynWordPerfect5_1(FynErrorHandler* handler, const FynRecordKeys& keys, FynDatabaseInfo* database,
                    std::int32_t docid, FynEncrypter*, bool report);

  bool getStorageKeys(FynRecordKeys& keys) override;
  std::int32_t read(FynTextBuffer& piece, std::int32_t& field, std::uint32_t& position) override;
  std::int32_t size(std::int32_t field) override { return field == 1 ? size() : 0; }
  std::int32_t size() override;
  std::int32_t read(FynTextBuffer& bytes, std::uint32_t offset) override;
  std::int32_t rawsize() override;

 protected:
  enum Note : std::uint8_t { noNote, footnote, endnote, comment };
  // How far the text has been decoded, and all that it takes to go on.
  struct State {
    std::uint32_t text = 0;  // bytes of text before
    std::uint32_t at = 0;    // of the next byte in the file
    std::uint32_t noteEnd = 0;
    std::int32_t column = 0;
    Note note = noNote;
  };

  // Opens the file and looks at nothing.
  FynWordPerfect5_1(FynErrorHandler* handler, const char* name, const char* app, const FynRecordKeys& keys,
                    FynDatabaseInfo* database, std::int32_t docid, bool report);

  // Adds text, some `windowSize` bytes where there is so much, and moves the state behind it. None is the
  // end.
  virtual VykMsg* decode(State& state, std::string& text);

  static constexpr std::size_t windowSize = 4096;
  const std::string& container() const { return container_; }
  std::uint32_t start() const { return start_; }
  // Of the document, in the file.
  std::uint32_t end() const { return end_; }
  void textStart(std::uint32_t at) { windows_.front().at = at; }
  static std::uint32_t littleEndian(std::string_view bytes);
  // The bytes from a place on, without those behind the document. They stay until the next call.
  VykMsg* bytesAt(std::uint32_t at, std::size_t most, std::string_view& bytes);

 private:
  // What a note ends with behind its text.
  static constexpr std::uint32_t endOfNote = 4;
  VykMsg* decodeCode(unsigned char code, State& state, std::string& text);
  VykMsg* beginNote(unsigned char code, State& state, std::string& text);
  VykMsg* goTo(std::uint32_t position);

  const char *name_, *app_;
  std::string container_;
  FynContainer file_;
  std::uint32_t start_, end_ = 0, textLength_;

  std::vector<State> windows_;  // where each begins that was reached, the first the start of the text
  std::size_t current_ = 0;     // the window that is decoded ...
  std::string window_;          // ... and its text
  bool isDecoded_ = false;
  std::string bytes_;  // of the file, from bytesAt_ on
  std::uint32_t bytesAt_ = 0;
};
