// FynKeyedRecord: a record in a buffer of the caller's: the bytes of its key, a flag, and its data.
#pragma once

#include <cstdint>
#include <string_view>

#include "platform/fynbytebuffer.h"
#include "platform/vykerror.h"

class FynKeyedRecord {
 public:
  // Begins without a key; what the buffer holds is flag and data.
  explicit FynKeyedRecord(FynByteBuffer& bytes) : bytes_(bytes) {}

  std::uint16_t keyLength() const { return keyLength_; }
  std::size_t dataOffset() const { return std::size_t{keyLength_} + 1; }
  std::size_t dataLength() const { return getData().size(); }

  // Views hold until the next change.
  std::string_view getKey() const { return bytes_.view().substr(0, keyLength_); }
  std::string_view getData() const {
    return bytes_.length() > keyLength_ ? bytes_.view().substr(dataOffset()) : "";
  }
  std::uint8_t getFlag() const { return bytes_.length() > keyLength_ ? bytes_.data()[keyLength_] : 0; }

  // Each leaves the other two parts as they are. VYK_MEMORY also for a key of more than 65535 bytes.
  VykMsg* setKey(std::string_view key);
  VykMsg* setData(std::string_view data);
  VykMsg* setFlag(std::uint8_t flag);

 private:
  FynByteBuffer& bytes_;
  std::uint16_t keyLength_ = 0;
};
