/*
 * Encrypts and decrypts in blocks of 8 bytes with FEAL-8. A key is first spread over the eight
 * entries of `keys_`: the first four serve the eight rounds, the others are mixed in before and
 * after them. Both directions run through convert, which differs only in the order of the keys. A
 * key of the wrong length leaves the derived keys alone but clears the created flag.
 */
#include "documents/components/fynfealencrypter.h"

#include <bit>
#include <cstring>
#include <utility>

#include "platform/fynerrorhandler.h"

namespace {

using Half = std::array<std::uint8_t, 4>;

// The sum is cut to a byte before its bits turn: 200 + 100 + 1 = 301 becomes 45, and turned by two
// bits 180.
std::uint8_t substitute(int a, int b, int carry) {
  return std::rotl(static_cast<std::uint8_t>(a + b + carry), 2);
}

Half operator^(const Half& a, const Half& b) {
  Half result;
  for (std::size_t i = 0; i < result.size(); ++i) result[i] = a[i] ^ b[i];
  return result;
}

// One round for a half of a block, with a key of two bytes.
Half mix(const Half& a, std::uint8_t key0, std::uint8_t key1) {
  Half result;
  // The order counts: byte 2 is made from the new byte 1, and the outer bytes from the new inner
  // ones.
  result[1] = substitute(a[0] ^ a[1] ^ key0, a[2] ^ a[3] ^ key1, 1);
  result[2] = substitute(a[2] ^ a[3] ^ key1, result[1], 0);
  result[0] = substitute(a[0], result[1], 0);
  result[3] = substitute(a[3], result[2], 1);
  return result;
}

// The same for the keys themselves.
Half mixKeys(const Half& a, const Half& b) {
  Half result;
  result[1] = substitute(a[0] ^ a[1], a[2] ^ a[3] ^ b[0], 1);
  result[2] = substitute(a[2] ^ a[3], result[1] ^ b[1], 0);
  result[0] = substitute(a[0], result[1] ^ b[2], 0);
  result[3] = substitute(a[3], result[2] ^ b[3], 1);
  return result;
}

}  // namespace

FynFealEncrypter::FynFealEncrypter(FynErrorHandler* handler, std::span<const char> key)
    : FynEncrypter(handler) {
  deriveKeys(key, 3401);
}

bool FynFealEncrypter::setKey(std::span<const char> key) {
  return deriveKeys(key, 3402);
}

bool FynFealEncrypter::deriveKeys(std::span<const char> key, std::int32_t refusal) {
  // The code of the message tells who refused the key: 3401 the constructor, 3402 setKey.
  if (key.size() != blockSize()) {
    if (errHandler()) errHandler()->internal(refusal, blockSize());
    return created(false);
  }
  Half left, right, before{};
  std::memcpy(left.data(), key.data(), 4);
  std::memcpy(right.data(), key.data() + 4, 4);
  for (Half& derived : keys_) {
    derived = mixKeys(left, right ^ before);
    // Moves all three on by one: `before` gets the old left, left the old right, and right the new
    // key. In the first round `before` is zero and changes nothing.
    before = std::exchange(left, std::exchange(right, derived));
  }
  return created(true);
}

bool FynFealEncrypter::encrypt(std::span<char> data) {
  return convert(data, false);
}
bool FynFealEncrypter::decrypt(std::span<char> data) {
  return convert(data, true);
}

bool FynFealEncrypter::convert(std::span<char> data, bool decrypts) const {
  // Checked before any byte changes, so refused data stays whole. Empty data passes and counts as
  // done.
  if (data.size() % blockSize() != 0) return false;
  // Backwards the same steps take the keys in the opposite order.
  const std::size_t first = decrypts ? 6 : 4, last = decrypts ? 4 : 6;
  for (; !data.empty(); data = data.subspan(blockSize())) {
    Half left, right;
    std::memcpy(left.data(), data.data(), 4);
    std::memcpy(right.data(), data.data() + 4, 4);
    left = left ^ keys_[first];
    right = right ^ keys_[first + 1] ^ left;
    for (std::size_t i = 0; i < 8; ++i) {
      // Each entry serves two rounds: round 5 takes bytes 2 and 3 of entry 2. Decrypting gets to
      // it at i = 2.
      const std::size_t round = decrypts ? 7 - i : i, at = round % 2 * 2;
      left = left ^ mix(right, keys_[round / 2][at], keys_[round / 2][at + 1]);
      std::swap(left, right);
    }
    left = left ^ right;
    right = right ^ keys_[last];
    left = left ^ keys_[last + 1];
    // The right half is stored first, to make up for the swap after the last round. Decrypting
    // thus finds the halves where its first round needs them.
    std::memcpy(data.data(), right.data(), 4);
    std::memcpy(data.data() + 4, left.data(), 4);
  }
  return true;
}
