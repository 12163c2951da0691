// How databases protect their documents and access rights.
#pragma once

#include "documents/framework/fynencrypter.h"

// The transform that belongs to no key: every byte above 31 gives way to its mirror image among these, so the
// second time brings the first bytes back, and line ends stay where they are. It hides a text from a glance,
// and from nobody else.
void qoTransformBytes(std::span<char> data);

class FynDbEncrypter : public FynEncrypter {
 public:
  explicit FynDbEncrypter(FynErrorHandler* handler = nullptr) : FynEncrypter(handler) {}

  std::size_t blockSize() const override { return 0; }
  bool encrypt(std::span<char> data) override {
    qoTransformBytes(data);
    return true;
  }
  bool decrypt(std::span<char> data) override { return encrypt(data); }
};

// Transforms a file in its place and then gives it the new name, when there is one. 1 when that was done; 0
// when the file is as it was, and -1 when a part of it stays transformed. Why is reported.
int qoTransformFile(const char* name, const char* newName = nullptr);
