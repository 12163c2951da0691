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
