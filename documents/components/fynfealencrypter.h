// FynFealEncrypter: the FEAL-8 block cipher. It was broken long ago, so nothing is secret that it encrypts.
#pragma once

#include <array>
#include <cstdint>

#include "documents/framework/fynencrypter.h"

class FynFealEncrypter : public FynEncrypter {
 public:
  // A key has 8 bytes; another length is reported, and clears the created flag.
  FynFealEncrypter(FynErrorHandler* handler, std::span<const char> key);
  bool setKey(std::span<const char> key);

  std::size_t blockSize() const override { return 8; }
  // Each block by itself.
  bool encrypt(std::span<char> data) override;
  bool decrypt(std::span<char> data) override;

 private:
  using Half = std::array<std::uint8_t, 4>;

  bool deriveKeys(std::span<const char> key, std::int32_t refusal);
  bool convert(std::span<char> data, bool decrypts) const;

  std::array<Half, 8> keys_{};  // sixteen keys of two bytes, two and two
};
