/*
 * Checks a message catalog once, as a whole, so that lookups can later read it without further
 * bounds tests. Bytes come from an array built into the library, a symbol exported by a module, or
 * a file; `openNamed` chooses between the first two. They all pass through `open`, which accepts
 * or refuses the image. The resulting catalog is a view, and `copy_` is set beside it when the
 * bytes might otherwise go first. The two registering functions then give the finished catalog to
 * the error context.
 */
#include "platform/vykhzk.h"

#include <algorithm>
#include <cstring>
#include <dlfcn.h>
#include <link.h>

#include "platform/qostring.h"
#include "platform/vykerrorcontext.h"
#include "platform/w32file.h"
#include "resources/catalogs.h"

namespace {

constexpr std::uint32_t magic = 0x4B5A48F1;
constexpr std::size_t headerSize = 24, pairSize = 8;
constexpr std::size_t longestEntry = 512;  // a text with its zero byte

}  // namespace

// Joins single bytes, so neither alignment nor the byte order of the machine matters: F1 48 5A 4B
// gives 0x4B5A48F1. The offset is not tested; four bytes must exist there.
std::uint32_t VykHzkCatalog::number(std::size_t offset) const {
  const unsigned char* bytes = image_.data() + offset;
  return std::uint32_t{bytes[0]} | std::uint32_t{bytes[1]} << 8 | std::uint32_t{bytes[2]} << 16 |
         std::uint32_t{bytes[3]} << 24;
}

VykMsg* VykHzkCatalog::checkHeader(const char* name, std::uint64_t available) const {
  if (image_.size() < headerSize) return VykError(VYK_BAD_FILE_FORMAT, name);
  if (number(0) != magic) {
    return VykError(VYK_BAD_FILE_SIGNATURE, VykString::hex(number(0), true), VykString::hex(magic, true));
  }
  const std::size_t count = number(16), size = number(20);
  // The size is compared with the header first, so the subtraction cannot wrap, and dividing
  // avoids a product of an unchecked count. A size of 40 leaves room for (40 - 24) / 8 = 2 pairs.
  const bool fits = size <= available && size >= headerSize && count <= (size - headerSize) / pairSize;
  return fits && number(12) != 0 ? nullptr : VykError(VYK_BAD_FILE_FORMAT, name);
}

VykMsg* VykHzkCatalog::open(const char* name, std::span<const unsigned char> image, VykHzkCatalog& catalog) {
  VykHzkCatalog result;
  result.image_ = image;
  if (VykMsg* message = result.checkHeader(name, image.size())) return message;
  const std::size_t count = result.number(16), size = result.number(20);
  for (std::size_t i = 0; i < count; ++i) {
    const std::size_t entry = result.number(headerSize + pairSize * i + 4);
    // An entry must start behind the pair table and inside the image; the second test also keeps
    // `size - entry` from wrapping. The zero byte must then come within 512 bytes or before the
    // end, which `text` relies on.
    if (entry < headerSize + pairSize * count || entry >= size ||
        !std::memchr(image.data() + entry, '\0', std::min(size - entry, longestEntry))) {
      return VykError(VYK_BAD_FILE_FORMAT, name);
    }
  }
  // Bytes after the stated size are dropped. The caller's catalog changes only here, so a failed
  // open leaves it as it was.
  result.image_ = image.first(size);
  catalog = result;
  return nullptr;
}

VykMsg* VykHzkCatalog::openFile(const char* path, VykHzkCatalog& catalog) {
  std::unique_ptr<VykAbsBinaryFile> file;
  VykFileOffset length;
  if (VykMsg* cause = VykBinaryFileOpenRead(path, file)) return VykError(cause, VYK_CANNOT_OPEN_INPUT, path);
  unsigned char header[headerSize];
  std::size_t got = 0;
  VykMsg* cause = file->getLength(length);
  if (!cause) cause = file->readUpTo(0, header, sizeof header, got);
  if (cause) return VykError(cause, VYK_CANNOT_READ, path);
  VykHzkCatalog start;
  start.image_ = {header, got};
  // A short file shows up as `got` below 24 and is refused here. The stated size is held against
  // the real file length before that much memory is taken.
  if (VykMsg* message = start.checkHeader(path, length.magnitude())) return message;

  const auto content = std::make_shared<std::vector<unsigned char>>(start.number(20));
  cause = file->read(0, content->data(), content->size());
  if (cause) return VykError(cause, VYK_CANNOT_READ, path);
  if (VykMsg* message = open(path, *content, catalog)) return message;
  // Must follow `open`, which replaces the whole catalog and would clear the pointer. Copies of
  // the catalog share this buffer, so their views stay valid.
  catalog.copy_ = content;
  return nullptr;
}

void VykHzkCatalog::keepCopy() {
  // The new vector is complete before the old one is let go, so this also works when the image
  // already lies in `copy_`.
  copy_ = std::make_shared<const std::vector<unsigned char>>(image_.begin(), image_.end());
  image_ = *copy_;
}

std::string_view VykHzkCatalog::text(std::int32_t code) const {
  // Codes are compared unsigned, so -1 is looked up as 0xFFFFFFFF. The scan does not need sorted
  // pairs, and the first of equal codes wins.
  const auto wanted = static_cast<std::uint32_t>(code);
  if (image_.empty() || wanted < number(8) || wanted > number(12)) return {};
  for (std::size_t i = 0; i < number(16); ++i) {
    if (number(headerSize + pairSize * i) != wanted) continue;
    return reinterpret_cast<const char*>(image_.data() + number(headerSize + pairSize * i + 4));
  }
  return {};
}

namespace {

VykMsg* openNamed(const char* name, void* module, VykHzkCatalog& catalog) {
  const VykString family = qoLowerCase(name);
  if (!module) {
    for (const FynCatalogImage* own :
         {&fynCatalogVyk, &fynCatalogFyn, &fynCatalogLss, &fynCatalogOli, &fynCatalogIss, &fynCatalogQe2,
          &fynCatalogSchema, &fynCatalogReaders}) {
      if (family == own->name) return VykHzkCatalog::open(name, own->bytes, catalog);
    }
  }
  // For dlsym, no module means the whole program.
  const auto* image = static_cast<const unsigned char*>(::dlsym(module, ("hzk_" + family).c_str()));
  if (!image) {
    const link_map* loaded = nullptr;
    const bool known = module && ::dlinfo(module, RTLD_DI_LINKMAP, &loaded) == 0;
    return VykError(VYK_CANNOT_FIND_RESOURCE, "HZK", name, known ? loaded->l_name : "the program");
  }
  // A module says no more than where its catalog begins; the header says how long it is.
  std::uint32_t size = 0;
  // The length is needed to form the span, so it is read before any check; the exported bytes must
  // at least hold a full header.
  std::memcpy(&size, image + 20, sizeof size);
  if (VykMsg* message = VykHzkCatalog::open(name, {image, size}, catalog)) return message;
  catalog.keepCopy();  // the module may be unloaded before the last message is shown
  return nullptr;
}

}  // namespace

void VykErrorRegisterSubsystem(const char* name, void* module) {
  VykHzkCatalog catalog;
  if (VykMsg* cause = openNamed(name, module, catalog)) {
    VykReportTrouble(VykError(cause, VYK_CANNOT_REGISTER_SUB, name));
  } else {
    VykGetErrorContext()->addCatalog(catalog);
  }
}

VykMsg* VykErrorRegisterCatalogFile(const char* path) {
  VykHzkCatalog catalog;
  if (VykMsg* message = VykHzkCatalog::openFile(path, catalog)) return message;
  VykGetErrorContext()->addCatalog(catalog);
  return nullptr;
}
