// Creating and opening a storage file, its headers, and the bytes of its pages.
#include "storage/fynpagemanager.h"

#include <algorithm>
#include <array>

#include "resources/iss.h"

namespace {

using StoredHeader = std::array<unsigned char, FynPageManagerHeader::storedSize>;

}  // namespace

// The layout is settled before the file is made, so a layout that is refused leaves no file
// behind.
FynPageManager::FynPageManager(const VykString& name, const FynPageManagerLayout& layout,
                               std::uint32_t extendKB)
    : name_(name), openMode_(fynWrite), extension_(extendKB * 1024) {
  VykMsg* cause = layOut(layout);
  if (!cause) cause = create();
  logicalEnd_ = interop_.committedLength;
  makePool();
  ctError(cause);
}

FynPageManager::FynPageManager(const VykString& name, FynMode mode, std::uint32_t extendKB)
    : name_(name), openMode_(mode), extension_(extendKB * 1024) {
  VykMsg* cause = mode == fynWrite ? VykBinaryFileOpenReadWrite(name_.c_str(), file_)
                                   : VykBinaryFileOpenRead(name_.c_str(), file_);
  // The members still have their defaults here, so this first refresh is what fills the headers
  // and the logical end.
  if (!cause && (cause = refreshHeaders())) cause = VykError(cause, ISS_PGMNGR_READ_HEADER_FAILURE, name_);
  ctError(cause);
}

FynPageManager::~FynPageManager() = default;

void FynPageManager::makePool() {
  constexpr std::size_t readerMemory = 32 * 1024, writerMemory = 4 * 1024 * 1024;
  const std::size_t memory = openMode_ == fynWrite ? writerMemory : readerMemory;
  // A block is as large as the alignment. With 4096 a reader keeps 8 blocks and a writer 1024; at
  // least one is kept in any case. Without page sets both numbers are 0.
  const std::uint32_t blockSize = noPageSets() ? 0 : header_.alignment;
  pool_ = FynBufferPagePool(blockSize, blockSize == 0 ? 0 : std::max<std::size_t>(memory / blockSize, 1));
}

// Fills the headers of a new file.
VykMsg* FynPageManager::layOut(const FynPageManagerLayout& layout) {
  const std::uint32_t alignment = layout.alignment;
  interop_.pageSets = layout.pageSets;
  std::ranges::sort(interop_.pageSets);
  // Checked before the sizes are used, because the rest of the layout is rounded to these page
  // sets.
  if (const auto size = qoMisalignedPageSet(interop_.pageSets, alignment)) {
    return VykError(ISS_PGMNGR_INVALID_PAGESET, *size, name_, alignment);
  }
  header_.headerLength = static_cast<std::uint32_t>(qoAlignUp(FynPageManagerHeader::storedSize, alignment));
  header_.noPageSets = layout.pageSets.empty();
  header_.freeTableCapacity = layout.freeTableCapacity;
  header_.alignment = alignment;
  // In bytes this is 2^39 - 1024, just below the largest offset that can be stored. A negative
  // size counts as 0.
  constexpr std::int32_t mostKB = (1 << 29) - 1;  // that the header can tell
  header_.initialLength = std::int64_t{std::clamp(layout.initialKB, 0, mostKB)} * 1024;
  header_.interopLength = interop_.storedSize();
  header_.interopPage.offset = header_.headerLength;
  if (noPageSets()) {
    header_.freeTablePageSize = alignment;
    // With an alignment of 0 the page is exactly as long as its header: 315:321, and the committed
    // length is 636.
    header_.interopPage.size = static_cast<std::uint32_t>(qoAlignUp(header_.interopLength, alignment));
  } else {
    // Table pages, and the page that follows the file header, fill whole blocks.
    const std::uint64_t listSize = FynFreePageTable::storedSize(layout.freeTableCapacity);
    const auto tableSize =
        static_cast<std::uint32_t>(std::clamp<std::uint64_t>(listSize, alignment, UINT32_MAX));
    VykMsg* cause = pageSetSize(tableSize, header_.freeTablePageSize);
    // With sets of 512 and 4096 and an alignment of 512, the header takes 321 + 8 = 329 bytes and
    // gets a page of 512. It lies at 512, so the first page for data starts at 1024.
    if (!cause) cause = pageSetSize(std::max(header_.interopLength, alignment), header_.interopPage.size);
    if (cause) return cause;
  }
  interop_.committedLength = header_.interopPage.end();
  // The same check that opening makes, so a file that could not be opened again is never created.
  // No file exists yet, so the committed length stands in for its length.
  const bool sound = qoPageHeadersAreSound(header_, header_.interopPage, interop_, interop_.committedLength);
  return sound ? nullptr : VykError(ISS_INVALID_PAGE_SIZE, alignment);
}

VykMsg* FynPageManager::create() {
  if (!VykFileExists(name_.c_str())) return VykError(ISS_PGMNGR_FILE_EXISTS, name_);
  if (VykMsg* cause = VykBinaryFileCreate(name_.c_str(), file_)) {
    return VykError(cause, ISS_PGMNGR_FILE_OPEN_FAILURE, name_);
  }
  header_.creationTime = nextCommit().time;
  // Both headers carry the same commit, with the number 0 of a new file.
  interop_.commit = header_.lastCommit = {header_.creationTime, 0};
  VykMsg* cause = file_->setLength(header_.initialLength);
  // Both headers at once: a file that somebody was killed over holds nothing, or is whole.
  std::vector<unsigned char> headers(header_.headerLength + interop_.storedSize());
  // The vector starts out as zeros, so the gap between the file header and the interop header is
  // zero too.
  FynPackedBuffer buffer(headers);
  header_.storeOn(buffer);
  buffer.seek(header_.headerLength);
  interop_.storeOn(buffer, FynInteropState::committed);
  if (!cause) cause = file_->write(0, headers.data(), headers.size());
  if (!cause) cause = file_->flush();
  if (!cause) {
    // Set only after the flush: it names the commit that is known to be on the disk.
    syncedCommit_ = header_.lastCommit;
    return nullptr;
  }
  VykFileRemove(name_.c_str());
  return VykError(cause, ISS_PGMNGR_SAVE_HEADER_FAILURE, name_);
}

VykMsg* FynPageManager::readFileHeader(FynPageManagerHeader& header) {
  StoredHeader stored;
  if (VykMsg* cause = file_->read(0, stored.data(), stored.size())) {
    return VykError(cause, ISS_PGMNGR_FILE_READ_FAILURE, name_);
  }
  // Compared before the other fields are read, as another banner may mean another layout. The view
  // points into `stored`, which is still alive when the message is made.
  const std::string_view banner = FynPageManagerHeader::banner(stored);
  if (banner != FynPageManagerHeader::currentBanner) {
    return VykError(ISS_PGMNGR_VERSION_MISMATCH, banner, FynPageManagerHeader::currentBanner);
  }
  FynPackedBuffer buffer(stored);
  header.restoreFrom(buffer);
  return nullptr;
}

// Uses buffer_, which writeShadow() uses as well, and sets physicalLength_ to the file's present
// length, even when the header then turns out to be unsound.
VykMsg* FynPageManager::readInteropHeader(const FynPageManagerHeader& header, const FynPageId& page,
                                          FynPageManagerInteropHeader& interop) {
  const std::uint32_t length = header.interopLength;
  // The length comes from the file and is limited to 321 + 4 * 1000 = 4321 bytes before memory is
  // taken for it.
  if (length > FynPageManagerInteropHeader::largestSize) return VykError(ISS_PGMNGR_INTOP_FAILURE, name_);
  buffer_.resize(length);
  VykMsg* cause = file_->read(page.offset, buffer_.data(), length);
  if (!cause) cause = file_->getLength(physicalLength_);
  if (cause) return VykError(cause, ISS_PGMNGR_FILE_READ_FAILURE, name_);
  FynPackedBuffer buffer(buffer_);
  interop.restoreFrom(buffer);
  const bool sound = buffer.ok() && qoPageHeadersAreSound(header, page, interop, physicalLength_);
  return sound ? nullptr : VykError(ISS_PGMNGR_INTOP_FAILURE, name_);
}

// Reads the file header and the interop header that it names; with `pending` the shadow page's, if there is
// one. While they are read another process may commit, and the next one use the page again: then the file
// header has changed, and both are read anew.
VykMsg* FynPageManager::readHeaders(bool pending, FynPageManagerHeader& header,
                                    FynPageManagerInteropHeader& interop) {
  if (VykMsg* cause = readFileHeader(header)) return cause;
  // The limit keeps a file that changes all the time from holding the caller forever.
  for (int attempt = 0; attempt < 100; ++attempt) {
    const bool shadow = pending && !header.shadowPage.isNull();
    VykMsg* failure = readInteropHeader(header, shadow ? header.shadowPage : header.interopPage, interop);
    FynPageManagerHeader now;
    if (VykMsg* cause = readFileHeader(now)) return cause;
    // An interop header counts, and so does a failure to read it, only if the file header was the
    // same before and after. Otherwise the failure may come from a page that was being written
    // over, and is dropped.
    if (now == header) return failure;
    header = now;
  }
  return VykError(ISS_PGMNGR_INTOP_FAILURE, name_);
}

// Reads into locals first, so a failure leaves the present headers in use. The comparisons with
// the old headers have to come before these are replaced.
VykMsg* FynPageManager::refreshHeaders() {
  FynPageManagerHeader header;
  FynPageManagerInteropHeader interop;
  if (VykMsg* cause = readHeaders(false, header, interop)) return cause;
  if (interop.state != FynInteropState::committed) return VykError(ISS_PGMNGR_INTOP_FAILURE, name_);
  // A backup that was copied over the file may have another layout.
  const bool sameLayout = header.alignment == header_.alignment && interop.pageSets == interop_.pageSets;
  // The pooled blocks belong to the old commit, and the same offsets may hold other bytes now.
  if (interop.commit != interop_.commit) pool_.reset();
  header_ = header;
  interop_ = std::move(interop);
  if (!sameLayout) makePool();
  // Pages behind the committed length belong to no committed state, so checkPage() is to refuse
  // them.
  logicalEnd_ = interop_.committedLength;
  return nullptr;
}

VykMsg* FynPageManager::writeFileHeader(const FynPageManagerHeader& header) {
  StoredHeader stored;
  FynPackedBuffer buffer(stored);
  header.storeOn(buffer);
  VykMsg* cause = file_->write(0, stored.data(), stored.size());
  return cause ? VykError(cause, ISS_PGMNGR_FILE_WRITE_FAILURE, name_) : nullptr;
}

// Writes the file header and waits until it is on the disk.
VykMsg* FynPageManager::saveFileHeader(const FynPageManagerHeader& header) {
  // Cleared first: if the write or the flush fails, it is not known which header the disk holds.
  // The member header_ keeps its old value in that case.
  syncedCommit_ = {};
  if (VykMsg* cause = writeFileHeader(header)) return cause;
  if (VykMsg* cause = file_->flush()) return cause;
  syncedCommit_ = header.lastCommit;
  header_ = header;
  return nullptr;
}

// The file header is not touched, so the committed state remains the current one.
VykMsg* FynPageManager::writeShadow(const FynPageId& page, const FynCommit& commit) {
  FynPageManagerInteropHeader shadow = interop_;
  shadow.commit = shadowCommit_ = commit;
  buffer_.resize(shadow.storedSize());
  FynPackedBuffer buffer(buffer_);
  // Marked as running, so that refreshHeaders() would not accept it as a committed header.
  shadow.storeOn(buffer, FynInteropState::running);
  VykMsg* cause = file_->write(page.offset, buffer_.data(), buffer_.size());
  return cause ? VykError(cause, ISS_PGMNGR_FILE_WRITE_FAILURE, name_) : nullptr;
}

VykMsg* FynPageManager::checkPage(const FynPageId& page) const {
  if (page.offset >= header_.headerLength && page.end() <= logicalEnd_) return nullptr;
  return VykError(ISS_PGMNGR_INVALID_PAGEID, qoPageIdText(page));
}

VykMsg* FynPageManager::checkBytes(const FynPageId& page, std::uint32_t offset, std::uint32_t length) const {
  if (VykMsg* cause = checkPage(page)) return cause;
  // Compares without adding, as offset + length could wrap around. In a page of 512, 100 bytes may
  // start at 412 but not at 413. The length is tested first, so the subtraction cannot go below
  // zero.
  if (length == 0 || (length <= page.size && offset <= page.size - length)) return nullptr;
  return VykError(ISS_PGMNGR_EOP, qoPageIdText(page));
}

// A length of 0 reads nothing, but the page must still be a valid one.
VykMsg* FynPageManager::get(const FynPageId& page, std::uint32_t offset, void* buffer, std::uint32_t length) {
  if (VykMsg* cause = checkBytes(page, offset, length)) return cause;
  // Tells the message how many bytes arrived before a failure.
  std::size_t got = 0;
  VykMsg* cause = length > 0 ? pool_.get(*file_, page, offset, buffer, length, got) : nullptr;
  return cause ? VykError(cause, ISS_PGMNGR_READ_FAILURE, length, got, qoPageIdText(page), name_) : nullptr;
}

VykMsg* FynPageManager::put(const FynPageId& page, std::uint32_t offset, const void* buffer,
                            std::uint32_t length) {
  // The write mode is checked before the page, so a reader gets that failure whatever page it
  // names.
  if (VykMsg* cause = checkWritable()) return cause;
  if (VykMsg* cause = checkBytes(page, offset, length)) return cause;
  std::size_t done = 0;
  VykMsg* cause = length > 0 ? pool_.put(*file_, page, offset, buffer, length, done) : nullptr;
  return cause ? VykError(cause, ISS_PGMNGR_WRITE_FAILURE, length, done, qoPageIdText(page), name_) : nullptr;
}

// Compares with the time the caller saw last and replaces it when there is a new one, so the same
// commit is reported once. A header that cannot be read counts as unchanged and leaves the time
// alone.
bool FynPageManager::headerChanged(std::uint32_t& commitTime) {
  FynPageManagerHeader header;
  if (readFileHeader(header) || header.lastCommit.time == commitTime) return false;
  commitTime = header.lastCommit.time;
  return true;
}

bool FynPageManager::refresh() {
  // Within a transaction the headers hold its own changes and its logical end; reading them from
  // the file would lose these.
  if (!inTransaction()) {
    if (VykMsg* cause = refreshHeaders()) {
      VykReportTrouble(cause);
      return false;
    }
  }
  // A new file has no name until setName() gives it one, and gives false here even though it was
  // read.
  return !interop_.name.empty();
}

// Changes only the header in memory. Outside a write transaction it does nothing and still reports
// success.
VykMsg* FynPageManager::setName(const VykString& name) {
  if (transactionMode() != fynWrite) return nullptr;
  // The room includes the terminating zero, so a name has at most 239 characters.
  if (name.length() >= FynPageManagerInteropHeader::nameRoom) {
    return VykError(ISS_PGMNGR_SAVE_SHADOWHEADER_FAILURE, name_);
  }
  interop_.name = name;
  return nullptr;
}
