/*
 * Sends each key to one of two places: the five-byte keys of the other lists to a single block
 * beside the postings, the rest to the B-tree. The block is read at the first use of a list,
 * changed in memory and written at commit, followed by the state record that names its page, and
 * then the dictionary commits. An abort empties the block and makes the next start read the record
 * again, so `total_`, `listsPage_` and the rest agree with the file once more.
 */
#include "index/fyninvfile.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "platform/fynhost.h"
#include "platform/fynpackedbuffer.h"
#include "resources/iss.h"
#include "resources/qe2.h"

namespace {

constexpr std::uint32_t majorVersion = 2, minorVersion = 1;
// Five u32 take 20 bytes and the total 4, which leaves 9 of the 33 for the page id. The older
// record ends behind the fourth u32, at 16.
constexpr std::size_t oldStateSize = 16, stateSize = 33;
constexpr std::uint16_t longest = 255;  // key and value
constexpr std::uint32_t firstBlockSize = 1024;

VykString dictionaryName(const VykString& name) {
  return name + " FynBTreeFile Ver 3.0";
}

// The file counts the zero byte behind the name.
std::string_view stateKey(const VykString& name) {
  return {name.c_str(), name.length() + 1};
}

// The length 4 must be given: a view made from the bare literal would end at its first zero byte,
// be empty, and let each key of five bytes pass for a list.
bool isList(std::string_view key) {
  return key.size() == 5 && key.starts_with(std::string_view("\0\0\0\0", 4));
}

}  // namespace

FynInvFile::FynInvFile(const VykString& name, FynPageManager& postings, FynPageManager& dictionary,
                       std::uint16_t blockSize, std::uint16_t nodeSize, std::int32_t memory)
    : name_(name), postings_(postings), lists_(FynSystemNumber(numberListsLine, 0) != 0 ? 3 : 1) {
  dictionary_.reset(
      new FynBTreeFile(dictionaryName(name), &dictionary, longest, longest, blockSize, nodeSize, memory));
  // The state is written only when the dictionary could be made, so a failure there writes no
  // record.
  VykMsg* cause = checkDictionary(QE2_INVFILE_1357);
  if (!cause && (cause = writeState())) cause = VykError(cause, QE2_INVFILE_1358, name);
  ctError(cause);
}

FynInvFile::FynInvFile(const VykString& name, FynPageManager& postings, FynPageManager& dictionary,
                       std::int32_t memory)
    : name_(name), postings_(postings) {
  // Without a readable state `dictionary_` stays null, and nearly every other method uses it
  // unchecked. A caller has to look at `ctError` first.
  if (VykMsg* cause = readState()) {
    ctError(VykError(cause, QE2_INVFILE_2607, name));
    return;
  }
  dictionary_.reset(new FynBTreeFile(dictionaryName(name), &dictionary, memory));
  ctError(checkDictionary(QE2_INVFILE_1361));
}

VykMsg* FynInvFile::checkDictionary(std::int32_t failure) const {
  VykMsg* cause = dictionary_->ctError();
  return cause ? VykError(cause, failure, name_) : nullptr;
}

VykMsg* FynInvFile::readState() {
  unsigned char state[stateSize];
  std::uint32_t size = sizeof state;
  if (VykMsg* cause = postings_.getKey(stateKey(name_), state, size)) {
    return VykError(cause, QE2_INVFILE_4603, name_);
  }
  FynPackedBuffer buffer(state, size);
  std::uint32_t major = 0, minor = 0, deletions = 0;
  qoPackGetU32(qoPackGetU32(buffer, major), minor);
  qoPackGetU32(qoPackGetU32(buffer, deletions), form_);
  // These must be cleared even though the members have defaults: after an abort this runs on an
  // object that still holds the values of the lost transaction, and a record with minor version 0
  // doesn't overwrite them.
  lists_ = 0;
  listsPage_ = {};
  total_ = 0;
  if (minor == minorVersion) {
    qoPackGetU32(buffer, lists_);
    qoPackGetI32(qoPackGetPageId(buffer, listsPage_), total_);
  }
  if (!buffer.ok() || major != majorVersion || minor > minorVersion) {
    return VykError(QE2_INVFILE_4605, major, minor, majorVersion, 0);
  }
  // Numbers above 2 count as `withoutPostings`, so 7 becomes 2.
  deletions_ = static_cast<Deletions>(std::min<std::uint32_t>(deletions, withoutPostings));
  listsBlock_.reset(0);
  return nullptr;
}

VykMsg* FynInvFile::writeState() {
  unsigned char state[stateSize];
  FynPackedBuffer buffer(state);
  qoPackPutU32(qoPackPutU32(buffer, majorVersion), lists_ ? minorVersion : 0);
  qoPackPutU32(qoPackPutU32(buffer, deletions_), form_);
  qoPackPutPageId(qoPackPutU32(buffer, lists_), listsPage_);
  qoPackPutU32(buffer, static_cast<std::uint32_t>(total_));
  // The buffer is filled in full either way, but without lists just the first 16 bytes are stored,
  // together with minor version 0. So an older file keeps its layout, and its total isn't kept.
  VykMsg* cause =
      postings_.setKey(stateKey(name_), state, static_cast<std::uint32_t>(lists_ ? stateSize : oldStateSize));
  return cause ? VykError(cause, QE2_INVFILE_4604, name_) : nullptr;
}

VykMsg* FynInvFile::find(std::string_view key, std::string_view& value) {
  value = {};
  if (isList(key)) {
    if (lists_ == 0) return nullptr;
    if (VykMsg* message = loadLists()) return message;
    std::uint32_t i = 0;
    if (listsBlock_.search(key.substr(4), i)) value = listsBlock_.value(i);
    // Where words stand there are documents.
    const bool isMissing = value.empty() && key.back() == 0 && total_ > 0 && deletions_ != withPostingsLeft;
    // A writer may have raised the total before list 0 is stored, as `recordIndexed` does long
    // before `flush`. So the missing list counts as damage in a read transaction only.
    return isMissing && postings_.transactionMode() == fynRead ? VykError(QE2_BAD_DATA) : nullptr;
  }
  VykMsg* message = dictionary_->find(key, value);
  if (!FynBTreeFile::isAbsence(message)) return message;
  value = {};
  return nullptr;
}

VykMsg* FynInvFile::store(std::string_view key, std::string_view value) {
  if (isList(key)) return storeList(key.substr(4), value);
  if (!value.empty()) return dictionary_->replace(key, value);
  VykMsg* message = dictionary_->remove(key);
  return FynBTreeFile::isAbsence(message) ? nullptr : message;
}

VykMsg* FynInvFile::current(std::string_view& key, std::string_view& value) {
  VykMsg* message = dictionary_->current(key, value);
  // Both are emptied on real failures too, so a loop that runs until the key is empty ends there
  // as well.
  if (message) key = value = {};
  return FynBTreeFile::isAbsence(message) ? nullptr : message;
}

VykMsg* FynInvFile::next(std::string_view& key, std::string_view& value) {
  VykMsg* message = dictionary_->next(key, value);
  if (message) key = value = {};
  return FynBTreeFile::isAbsence(message) ? nullptr : message;
}

// The sum is made in 64 bits and then cut to 0 ... 2147483647. Once cut it is no longer exact:
// 2147483640 + 10 gives 2147483647, and taking 10 away again gives 2147483637.
void FynInvFile::addToTotal(std::int64_t count) {
  total_ = static_cast<std::int32_t>(
      std::clamp<std::int64_t>(total_ + count, 0, std::numeric_limits<std::int32_t>::max()));
}

VykMsg* FynInvFile::loadLists() {
  if (listsBlock_.size() > 0 || listsPage_.isNull()) return nullptr;
  const std::uint32_t size = std::min(listsPage_.size, FynBTreePage::maxSize);
  // Read into a block of its own, so that a failure leaves `listsBlock_` empty and the next call
  // tries again.
  FynBTreePage block;
  if (VykMsg* message = postings_.get(listsPage_, 0, block.room(size), size)) return message;
  if (!block.restore() || !block.isSorted()) return VykError(QE2_BAD_DATA);
  listsBlock_ = std::move(block);
  return nullptr;
}

VykMsg* FynInvFile::storeList(std::string_view list, std::string_view value) {
  if (lists_ == 0) return VykError(QE2_BAD_DATA);
  if (VykMsg* message = loadLists()) return message;
  if (listsBlock_.size() == 0) listsBlock_.reset(firstBlockSize);
  std::uint32_t i = 0;
  if (value.empty()) {
    if (listsBlock_.search(list, i)) listsBlock_.remove(i);
    return nullptr;
  }
  // The size doubles from 1024 to 2048, 4096 and so on until the value fits. At `maxSize` it can't
  // grow, `larger` equals the old size, and the loop ends with a failure.
  while (!listsBlock_.update(list, value)) {
    const std::uint32_t larger = std::min(2 * listsBlock_.size(), FynBTreePage::maxSize);
    if (larger == listsBlock_.size() || !listsBlock_.resize(larger)) return VykError(ISS_BLOCK_FULL);
  }
  return nullptr;
}

VykMsg* FynInvFile::writeLists() {
  if (listsBlock_.size() == 0 || !listsBlock_.dirty()) return nullptr;
  FynPageId page;
  if (VykMsg* message = postings_.allocate(listsBlock_.size(), page)) return message;
  // The image fills the page, as its end is where a reader begins.
  if (!listsBlock_.resize(std::min(page.size, FynBTreePage::maxSize))) return VykError(ISS_BLOCK_FULL);
  if (VykMsg* message = postings_.put(page, 0, listsBlock_.image().data(), listsBlock_.size()))
    return message;
  // The old page is given back only when the new one has been written. As `listsPage_` changes
  // here, `writeState` has to come afterwards.
  if (!listsPage_.isNull()) postings_.deallocate(listsPage_);
  listsPage_ = page;
  listsBlock_.dirty(false);
  return nullptr;
}

VykMsg* FynInvFile::start(FynMode mode, bool reload) {
  reload |= mustReload_;
  if (reload) {
    if (VykMsg* message = readState()) return message;
    // Cleared only after a successful read; otherwise the next start tries again, even if its
    // caller asks for no reload.
    mustReload_ = false;
  }
  return dictionary_->start(mode, reload);
}

VykMsg* FynInvFile::commit() {
  if (postings_.transactionMode() == fynWrite) {
    VykMsg* cause = writeLists();
    if (!cause) cause = writeState();
    if (cause) return VykError(cause, QE2_INVFILE_2344, name_);
  }
  return dictionary_->commit();
}

VykMsg* FynInvFile::abort() {
  mustReload_ = true;
  listsBlock_.reset(0);
  return dictionary_->abort();
}
