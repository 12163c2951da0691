// The named records of a storage file, all in one page:
//
//   0  u32   used length, with these four bytes
//   4  ...   records of {u32 key length, u32 data length, key, data}, in the order in which they were first
//   set
//
// The page is read whole for every record that is wanted; a file has few of them. The first change in a
// transaction moves it to a new page, later ones change that page in place.
#include <algorithm>
#include <array>

#include "resources/iss.h"
#include "storage/fynpagemanager.h"

namespace {

// A key as a message shows it, without the terminating zero that most callers count.
std::string_view keyText(std::string_view key) {
  return key.substr(0, key.find('\0'));
}

}  // namespace

VykMsg* FynPageManager::readKeyPage(std::vector<unsigned char>& page) {
  if (interop_.keyCount == 0) return VykError(ISS_PGMNGR_NO_KEY, name_);
  std::array<unsigned char, 4> length;
  if (VykMsg* cause = get(interop_.keyPage, 0, length.data(), length.size())) return cause;
  FynPackedBuffer buffer(length);
  std::uint32_t used = 0;
  qoPackGetU32(buffer, used);
  if (used < length.size() || used > interop_.keyPage.size) {
    return VykError(ISS_PGMNGR_EOP, qoPageIdText(interop_.keyPage));
  }
  page.resize(used);
  return get(interop_.keyPage, 0, page.data(), used);
}

// Reads the record at the cursor and moves past it.
VykMsg* FynPageManager::nextKey(FynPackedBuffer& records, std::string_view& key,
                                std::span<unsigned char>& data) const {
  std::uint32_t keyLength = 0, dataLength = 0;
  qoPackGetU32(qoPackGetU32(records, keyLength), dataLength);
  const unsigned char* keyBytes = records.take(keyLength);
  unsigned char* dataBytes = records.take(dataLength);
  if (!records.ok()) return VykError(ISS_PGMNGR_EOP, qoPageIdText(interop_.keyPage));
  key = {reinterpret_cast<const char*>(keyBytes), keyLength};
  data = {dataBytes, dataLength};
  return nullptr;
}

// `data` is the record's part of the page, or without memory when there is no such record.
VykMsg* FynPageManager::findKey(std::string_view key, std::vector<unsigned char>& page,
                                std::span<unsigned char>& data) {
  if (VykMsg* cause = readKeyPage(page)) return cause;
  FynPackedBuffer records(page);
  records.seek(sizeof(std::uint32_t));
  while (records.left() > 0) {
    std::string_view stored;
    if (VykMsg* cause = nextKey(records, stored, data)) return cause;
    if (stored == key) return nullptr;
  }
  data = {};
  return nullptr;
}

VykMsg* FynPageManager::setKey(std::string_view key, const void* data, std::uint32_t dataLength) {
  if (VykMsg* cause = checkWritable()) return cause;
  std::vector<unsigned char> page(sizeof(std::uint32_t));
  std::span<unsigned char> stored;
  if (interop_.keyCount > 0) {
    if (interop_.keyPage.offset < header_.headerLength) {
      return VykError(ISS_PGMNGR_PROTECTED_PAGE_ACCESS_DENIED, qoPageIdText(interop_.keyPage));
    }
    if (VykMsg* cause = findKey(key, page, stored)) return cause;
  }
  const bool isNew = stored.data() == nullptr;
  if (isNew) {
    const std::size_t end = page.size();
    page.resize(end + 2 * sizeof(std::uint32_t) + key.size() + dataLength);
    FynPackedBuffer record(page);
    record.seek(end);
    qoPackPutU32(qoPackPutU32(record, static_cast<std::uint32_t>(key.size())), dataLength);
    qoPackPutBytes(qoPackPutBytes(record, key.data(), key.size()), data, dataLength);
  } else if (stored.size() == dataLength) {
    std::copy_n(static_cast<const unsigned char*>(data), dataLength, stored.data());
  } else {
    return VykError(ISS_PGMNGR_INVALID_REQUEST, keyText(key));
  }
  FynPackedBuffer start(page);
  const auto used = static_cast<std::uint32_t>(page.size());
  qoPackPutU32(start, used);

  if (keyPageMoved_ && used <= interop_.keyPage.size) {
    if (VykMsg* cause = put(interop_.keyPage, 0, page.data(), used)) return cause;
  } else {
    FynPageId moved;
    if (VykMsg* cause = allocate(used, moved))
      return VykError(cause, ISS_PGMNGR_PAGE_ALLOC_FAILURE, used, name_);
    if (VykMsg* cause = put(moved, 0, page.data(), used)) return cause;
    if (interop_.keyCount > 0) {
      if (VykMsg* cause = deallocate(interop_.keyPage)) return cause;
    }
    interop_.keyPage = moved;
    keyPageMoved_ = true;
  }
  if (isNew) ++interop_.keyCount;
  return nullptr;
}

VykMsg* FynPageManager::getKey(std::string_view key, void* data, std::uint32_t& dataLength) {
  std::vector<unsigned char> page;
  std::span<unsigned char> stored;
  if (VykMsg* cause = findKey(key, page, stored)) return cause;
  if (!stored.data()) return VykError(ISS_PGMNGR_KEY_NOT_FOUND, keyText(key));
  if (stored.size() > dataLength) return VykError(ISS_PGMNGR_INVALID_REQUEST, keyText(key));
  std::ranges::copy(stored, static_cast<unsigned char*>(data));
  dataLength = static_cast<std::uint32_t>(stored.size());
  return nullptr;
}

VykMsg* FynPageManager::getKeyAt(std::uint32_t n, VykString& key, std::vector<unsigned char>& data) {
  std::vector<unsigned char> page;
  if (VykMsg* cause = readKeyPage(page)) return cause;
  FynPackedBuffer records(page);
  records.seek(sizeof(std::uint32_t));
  std::string_view stored;
  std::span<unsigned char> bytes;
  for (std::uint32_t i = 0; records.left() > 0; ++i) {
    if (VykMsg* cause = nextKey(records, stored, bytes)) return cause;
    if (i == n) {
      key = stored;
      data.assign(bytes.begin(), bytes.end());
      return nullptr;
    }
  }
  return VykError(ISS_PGMNGR_KEY_NOT_FOUND, keyText(key));
}
