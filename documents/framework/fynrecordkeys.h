// FynRecordKeys: where a document is found again. Four names:
//
//   class      the record class that reads it                         up to 100 bytes
//   app        what the class makes of it, such as a format's name    up to 100
//   cntnr      the container; for documents in files the file's name  up to 240
//   rec        the place in the container, mostly numbers             up to 100
//
// Readers of files keep 32-bit numbers in `rec`, the high byte first: where the document starts, and how long
// it is (0 when nobody knows yet).
#pragma once

#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <string_view>

#include "platform/export.h"
#include "platform/fynobject.h"

// The keys as applications pass them; fyn24b.h declares them in the same way.
#ifndef FYN_STORAGE_KEYS
#define FYN_STORAGE_KEYS
extern "C" {
struct sSTORAGEKEYtag {
  char className[100], app[100], cntnr[240], rec[100]; /* zeros behind the name */
  int classLength, appLength, cntnrLength, recLength;
};
}
#endif

class FYN_EXPORT FynRecordKeys : public FynObject {
 public:
  explicit FynRecordKeys(FynErrorHandler* handler = nullptr) : FynObject(handler) {}

  // The exact bytes, which may end with a zero byte: some classes count the one behind a name.
  std::string_view recordClass() const { return {keys_.className, length(keys_.classLength)}; }
  std::string_view app() const { return {keys_.app, length(keys_.appLength)}; }
  std::string_view cntnr() const { return {keys_.cntnr, length(keys_.cntnrLength)}; }
  std::string_view rec() const { return {keys_.rec, length(keys_.recLength)}; }
  // As names are compared: up to the first zero byte.
  static std::string_view nameIn(std::string_view key) { return key.substr(0, key.find('\0')); }

  // False for a key that is too long: the name is empty then, never cut.
  bool setClass(std::string_view key);
  bool setApp(std::string_view key);
  bool setCntnr(std::string_view key);
  bool setRec(std::string_view key);
  void reset() { keys_ = {}; }

  // Number n of `rec`, from 0; 0 where it has none.
  std::uint32_t recNumber(std::size_t n) const;
  void setRecNumbers(std::initializer_list<std::uint32_t> numbers);
  // Where a text stands in its file. As a length of 0 means up to the end, an empty one begins behind all
  // that may still come.
  void setPart(std::uint32_t start, std::uint32_t length) {
    setRecNumbers({length == 0 ? UINT32_MAX : start, length});
  }

  // False, with no keys, when a length is out of range.
  bool set(const sSTORAGEKEYtag& keys);
  const sSTORAGEKEYtag& get() const { return keys_; }

 private:
  static std::size_t length(int stored) { return static_cast<std::size_t>(stored); }

  sSTORAGEKEYtag keys_{};
};
