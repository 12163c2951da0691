/*
 * Keeps a language system in the page file under one key and makes it again from there. The key's
 * value is a packed page id, and that page holds the bytes that storeOn wrote. Both directions go
 * through getPage: restore finds the page to read, commit the old page to free.
 */
#include "language/framework/fynstoredlanguagesystem.h"

#include <array>
#include <vector>

#include "language/framework/fyncomponentmanager.h"
#include "resources/fyn.h"

namespace {

constexpr std::string_view storedName = "FynLanguageSystemPageMgrIOv1.0";
using StoredId = std::array<unsigned char, FynPageId::storedSize>;

VykMsg* getPage(FynPageManager& pageManager, FynPageId& page) {
  StoredId id{};
  std::uint32_t length = FynPageId::storedSize;
  if (VykMsg* message = pageManager.getKey(storedName, id.data(), length)) return message;
  FynPackedBuffer buffer(id);
  qoPackGetPageId(buffer, page);
  return nullptr;
}

}  // namespace

VykMsg* FynLanguageSystemPageMgrIO::restore() {
  languageSystem_ = {};
  FynPageId page;
  if (VykMsg* message = getPage(pageManager_, page)) return message;
  // The size was read from the file. One larger than the whole file is turned away before memory
  // of that size is taken.
  if (page.size > pageManager_.length()) return VykError(VYK_BAD_FILE_FORMAT, pageManager_.fileName());
  std::vector<unsigned char> body(page.size);
  if (VykMsg* message = pageManager_.get(page, 0, body.data(), page.size)) return message;

  FynPackedBuffer buffer(body);
  FynProtocolInfo stored;
  stored.restoreFrom(buffer);
  // The protocol info at the start only tells make which component to create; the component then
  // gets the buffer from its beginning, info included.
  buffer.seek(0);
  VykPointer<FynLanguageSystem> restored;
  if (VykMsg* message = FynGetComponentManager().make(stored, restored)) return message;
  if (VykMsg* message = restored->restoreFrom(path_, buffer)) return message;
  languageSystem_ = restored;
  return nullptr;
}

VykMsg* FynLanguageSystemPageMgrIO::commit() {
  if (!languageSystem_) return VykError(FYN_LSS_COMMIT_NOLANGSYS);
  std::vector<unsigned char> body(languageSystem_->storedSize());
  FynPackedBuffer buffer(body);
  if (VykMsg* message = languageSystem_->storeOn(buffer)) return message;
  const auto length = static_cast<std::uint32_t>(buffer.cursor());

  // Read afresh each time: another transaction may have moved the system, or this one's last page may be
  // gone.
  FynPageId old, page;
  // A message from getPage counts as having no old page, and the commit goes on.
  const bool hasOld = !getPage(pageManager_, old) && !old.isNull();
  // The new page is filled before the key names it, and the old one is freed only after that, so
  // that the key does not name a page that is unfinished or gone.
  if (VykMsg* message = pageManager_.allocate(length, page)) return message;
  if (VykMsg* message = pageManager_.put(page, 0, body.data(), length)) return message;
  StoredId id{};
  FynPackedBuffer key(id);
  qoPackPutPageId(key, page);
  if (VykMsg* message = pageManager_.setKey(storedName, id.data(), FynPageId::storedSize)) {
    pageManager_.deallocate(page);
    return message;
  }
  if (hasOld) pageManager_.deallocate(old);  // a page that stays behind costs its room, not the commit
  return nullptr;
}
