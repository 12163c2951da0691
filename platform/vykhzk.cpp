#include "platform/vykhzk.h"

#include <algorithm>
#include <cstring>
#include <dlfcn.h>

#include "platform/qostring.h"
#include "platform/vykerrorcontext.h"
#include "platform/w32file.h"
#include "resources/catalogs.h"

namespace {

constexpr std::uint32_t magic = 0x4B5A48F1;
constexpr std::size_t headerSize = 24, pairSize = 8;

}  // namespace

std::uint32_t VykHzkCatalog::number(std::size_t offset) const {
  const unsigned char* bytes = image_.data() + offset;
  return std::uint32_t{bytes[0]} | std::uint32_t{bytes[1]} << 8 | std::uint32_t{bytes[2]} << 16 |
         std::uint32_t{bytes[3]} << 24;
}

VykMsg* VykHzkCatalog::open(const char* name, std::span<const unsigned char> image, VykHzkCatalog& catalog) {
  VykHzkCatalog result;
  result.image_ = image;
  if (image.size() < headerSize) return VykError(VYK_BAD_FILE_FORMAT, name);
  if (result.number(0) != magic) {
    return VykError(VYK_BAD_FILE_SIGNATURE, VykString::hex(result.number(0), true),
                    VykString::hex(magic, true));
  }
  const std::size_t count = result.number(16), size = result.number(20);
  if (size > image.size() || size < headerSize || count > (size - headerSize) / pairSize ||
      result.number(12) == 0) {
    return VykError(VYK_BAD_FILE_FORMAT, name);
  }
  result.image_ = image.first(size);
  catalog = result;
  return nullptr;
}

VykMsg* VykHzkCatalog::openFile(const char* path, VykHzkCatalog& catalog) {
  std::unique_ptr<VykAbsBinaryFile> file;
  VykFileOffset length;
  if (VykMsg* cause = VykBinaryFileOpenRead(path, file)) return VykError(cause, VYK_CANNOT_OPEN_INPUT, path);
  if (VykMsg* cause = file->getLength(length)) return VykError(cause, VYK_CANNOT_READ, path);
  auto content = std::make_shared<std::string>(length.magnitude(), '\0');
  if (VykMsg* cause = file->read(0, content->data(), content->size()))
    return VykError(cause, VYK_CANNOT_READ, path);
  const auto* bytes = reinterpret_cast<const unsigned char*>(content->data());
  if (VykMsg* message = open(path, {bytes, content->size()}, catalog)) return message;
  catalog.file_ = content;
  return nullptr;
}

std::string_view VykHzkCatalog::text(std::int32_t code) const {
  const auto wanted = static_cast<std::uint32_t>(code);
  if (image_.empty() || wanted < number(8) || wanted > number(12)) return {};
  for (std::size_t i = 0; i < number(16); ++i) {
    if (number(headerSize + pairSize * i) != wanted) continue;
    const std::size_t offset = number(headerSize + pairSize * i + 4);
    if (offset >= image_.size()) return {};
    const auto entry = image_.subspan(offset);
    const auto end = std::find(entry.begin(), entry.end(), '\0');
    return {reinterpret_cast<const char*>(entry.data()), static_cast<std::size_t>(end - entry.begin())};
  }
  return {};
}

namespace {

VykMsg* findImage(const VykString& name, void* module, std::span<const unsigned char>& image) {
  if (!module) {
    for (const FynCatalogImage* own :
         {&fynCatalogVyk, &fynCatalogFyn, &fynCatalogLss, &fynCatalogOli, &fynCatalogIss, &fynCatalogQe2,
          &fynCatalogSchema, &fynCatalogReaders}) {
      if (name == own->name) image = own->bytes;
    }
  } else if (const void* symbol = ::dlsym(module, ("hzk_" + name).c_str())) {
    // The module says no more than where its catalog begins; the header says how long it is.
    const auto* bytes = static_cast<const unsigned char*>(symbol);
    std::uint32_t size = 0;
    std::memcpy(&size, bytes + 20, sizeof size);
    image = {bytes, size};
  }
  return image.empty()
             ? VykError(VYK_CANNOT_FIND_RESOURCE, "HZK", name, module ? "the module" : "the library")
             : nullptr;
}

}  // namespace

void VykErrorRegisterSubsystem(const char* name, void* module) {
  std::span<const unsigned char> image;
  VykHzkCatalog catalog;
  VykMsg* cause = findImage(qoLowerCase(name), module, image);
  if (!cause) cause = VykHzkCatalog::open(name, image, catalog);
  if (cause) {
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
