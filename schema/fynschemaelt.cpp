#include "schema/fynschemaelt.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <functional>
#include <utility>

#include "resources/schema.h"
#include "schema/fynschemaeltrep.h"

namespace {

const FynSchemaElt nil;

std::uint32_t hashText(std::string_view text, bool ignoreCase) {
  auto hash = static_cast<std::uint32_t>(text.size());
  for (const char c : text) {
    const bool fold = ignoreCase && c >= 'a' && c <= 'z';
    hash = (std::rotl(hash, 5) ^ static_cast<unsigned char>(fold ? c - 'a' + 'A' : c)) * 0x9E3779B1U;
  }
  return hash ^ hash >> 15;
}

// Without regard to the case of ASCII letters; bytes above 127 sort below the others.
int compareTexts(std::string_view a, std::string_view b) {
  const auto lower = [](char c) {
    return static_cast<signed char>(c >= 'A' && c <= 'Z' ? c - 'A' + 'a' : c);
  };
  const std::size_t common = std::min(a.size(), b.size());
  for (std::size_t i = 0; i < common; ++i) {
    if (lower(a[i]) != lower(b[i])) return lower(a[i]) < lower(b[i]) ? -1 : 1;
  }
  return a.size() == b.size() ? 0 : a.size() < b.size() ? -1 : 1;
}

}  // namespace

std::size_t FynSchemaElt::Rep::findKey(const FynSchemaElt& key) const {
  if (places.empty() || key.isEmpty()) return 0;
  const std::size_t mask = places.size() - 1;
  const std::uint32_t wanted = key.hash();
  for (std::size_t i = wanted & mask; places[i] != 0; i = (i + 1) & mask) {
    const FynSchemaElt& found = items[places[i] - 1].key();
    if (found.isSame(key) || (found.hash() == wanted && found.compare(key) == 0)) return places[i];
  }
  return 0;
}

void FynSchemaElt::Rep::place(std::size_t position) {
  const std::size_t mask = places.size() - 1;
  std::size_t i = items[position - 1].key().hash() & mask;
  while (places[i] != 0) i = (i + 1) & mask;
  places[i] = static_cast<std::uint32_t>(position);
}

void FynSchemaElt::Rep::placeAll() {
  places.assign(std::bit_ceil(std::max<std::size_t>(8, 2 * items.size() + 2)), 0);
  for (std::size_t position = 1; position <= items.size(); ++position) place(position);
}

void FynSchemaElt::Rep::removeItem(std::size_t position) {
  items.erase(items.begin() + static_cast<std::ptrdiff_t>(position - 1));
  if (!places.empty()) placeAll();
}

FynSchemaElt::FynSchemaElt(Rep* rep) noexcept : rep_(rep) {
  if (rep_) ++rep_->references;
}

FynSchemaElt::FynSchemaElt(std::int32_t number) : FynSchemaElt(new Rep(numberKind)) {
  rep_->number = number;
}

FynSchemaElt::FynSchemaElt(const VykString& text) : FynSchemaElt(new Rep(stringKind)) {
  rep_->text = text;
}

FynSchemaElt::FynSchemaElt(const char* text) {
  if (text) *this = FynSchemaElt(VykString(text));
}

FynSchemaElt::FynSchemaElt(const FynSchemaElt& key, const FynSchemaElt& value)
    : FynSchemaElt(new Rep(assocKind)) {
  if (key.isNil()) return;
  rep_->items.push_back(key);
  if (!value.isNil()) rep_->items.push_back(value);
}

FynSchemaElt::FynSchemaElt(const FynSchemaElt& other) noexcept : FynSchemaElt(other.rep_) {}

FynSchemaElt::FynSchemaElt(FynSchemaElt&& other) noexcept : rep_(std::exchange(other.rep_, nullptr)) {}

FynSchemaElt& FynSchemaElt::operator=(FynSchemaElt other) noexcept {
  std::swap(rep_, other.rep_);
  return *this;
}

FynSchemaElt::~FynSchemaElt() {
  if (rep_ && --rep_->references == 0) delete rep_;
}

FynSchemaElt FynSchemaElt::make(Kind kind) {
  return kind == nilKind ? nil : FynSchemaElt(new Rep(kind));
}

FynSchemaElt FynSchemaElt::makeBytes(std::string_view bytes) {
  FynSchemaElt result(new Rep(bytesKind));
  result.rep_->text = bytes;
  return result;
}

FynSchemaElt::Kind FynSchemaElt::kind() const {
  return rep_ ? rep_->kind : nilKind;
}

bool FynSchemaElt::isAtom() const {
  return isNumber() || isString() || isBytes();
}

bool FynSchemaElt::isEmpty() const {
  return !rep_ || (rep_->number == 0 && rep_->text.empty() && rep_->items.empty());
}

bool FynSchemaElt::getNumber(std::int32_t& number) const {
  number = 0;
  if (isNumber()) {
    number = rep_->number;
    return true;
  }
  const std::string_view text = rep_ ? rep_->text.view() : std::string_view();
  if (text == "-") return true;
  std::int32_t value = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  if (error != std::errc() || end != text.data() + text.size()) return false;
  number = value;
  return true;
}

bool FynSchemaElt::getString(VykString& text) const {
  text = isNumber() ? decimal(rep_->number) : rep_ ? rep_->text : VykString();
  return isAtom();
}

VykString FynSchemaElt::string() const {
  VykString text;
  getString(text);
  return text;
}

std::int32_t FynSchemaElt::number(std::int32_t missing) const {
  std::int32_t value = 0;
  return getNumber(value) ? value : missing;
}

std::size_t FynSchemaElt::length() const {
  if (!rep_) return 0;
  return isNumber() ? 4 : isAtom() ? rep_->text.length() : count();
}

std::size_t FynSchemaElt::count() const {
  return rep_ ? rep_->items.size() : 0;
}

const FynSchemaElt& FynSchemaElt::at(std::size_t position) const {
  return position >= 1 && position <= count() ? rep_->items[position - 1] : nil;
}

FynSchemaElt FynSchemaElt::rest() const {
  if (count() < 2) return {};
  if (isAssoc()) {
    FynSchemaElt list = make(listKind);
    list.rep_->items.push_back(value());
    return list;
  }
  FynSchemaElt result = copy(true);
  result.rep_->removeItem(1);
  return result;
}

std::size_t FynSchemaElt::indexOf(const FynSchemaElt& item) const {
  if (item.isNil() || isAssocList()) return 0;
  for (std::size_t i = 1; i <= count(); ++i) {
    if (at(i).compare(item) == 0) return i;
  }
  return 0;
}

FynSchemaElt FynSchemaElt::find(const FynSchemaElt& item) const {
  return item.isEmpty() ? FynSchemaElt() : at(indexOf(item));
}

VykMsg* FynSchemaElt::append(const FynSchemaElt& item) {
  if (isNil() && !item.isNil()) *this = make(listKind);
  if (isAssocList()) return insertEntry(item);
  if (isReadOnly() && !isAtom()) return VykError(SCHEMA_READONLY);
  if (!item.isNil() && !isAtom()) rep_->items.push_back(item);
  return nullptr;
}

VykMsg* FynSchemaElt::removeAt(std::size_t position) {
  return replaceAt(position, nil);
}

VykMsg* FynSchemaElt::replaceAt(std::size_t position, const FynSchemaElt& item) {
  if (isNil() || isAtom()) return nullptr;
  if (isReadOnly()) return VykError(SCHEMA_READONLY);
  if (position < 1 || position > count()) return nullptr;
  if (item.isNil()) {
    rep_->removeItem(position);
  } else if (!isAssocList()) {
    rep_->items[position - 1] = item;
  }
  return nullptr;
}

VykMsg* FynSchemaElt::merge(const FynSchemaElt& other) {
  if (isNil()) {
    *this = other.copy(true);
    return nullptr;
  }
  if (isAtom()) return nullptr;
  if (isReadOnly()) return VykError(SCHEMA_READONLY);
  if (isAssocList() && isSame(other)) return nullptr;
  const FynSchemaElt source =
      isAssocList() && !other.isAssocList() ? other.converted(assocListKind) : other.copy(false);
  for (const FynSchemaElt& item : FynSchemaEltIterator(source)) {
    if (VykMsg* message = append(item)) return message;
  }
  return nullptr;
}

VykMsg* FynSchemaElt::overlay(const FynSchemaElt& other) {
  if (isNil()) {
    *this = other.copy(true);
    return nullptr;
  }
  if (isReadOnly()) return VykError(SCHEMA_READONLY);
  if (isAtom() || isSame(other) || other.isEmpty() || other.isAtom()) return nullptr;
  if (!isAssocList()) return overlayList(other);

  const FynSchemaElt source = other.isAssocList() ? other : other.converted(assocListKind);
  for (const FynSchemaElt& entry : FynSchemaEltIterator(source)) {
    const FynSchemaElt mine = findEntry(entry.key());
    if (mine.isSame(entry) || (!mine.isNil() && mine.value().isSame(entry.value()))) continue;
    VykMsg* message = nullptr;
    if (mine.value().isAssocList()) {
      message = FynSchemaElt(mine.value()).overlay(entry.value());
    } else if (mine.isNil() ||
               (entry.hasFlag(preference) && (entry.hasFlag(database) || entry.hasFlag(user)))) {
      message = fileEntry(entry);
    }
    if (message) return message;
  }
  return nullptr;
}

VykMsg* FynSchemaElt::overlayList(const FynSchemaElt& other) {
  for (const FynSchemaElt& item : FynSchemaEltIterator(other)) {
    FynSchemaElt mine = find(item);
    VykMsg* message = nullptr;
    if (mine.isNil()) {
      message = append(item);
    } else if (!mine.isSame(item)) {
      message = item.hasFlag(preference) ? replaceAt(indexOf(mine), item) : mine.overlay(item);
    }
    if (message) return message;
  }
  return nullptr;
}

FynSchemaElt FynSchemaElt::findEntry(const FynSchemaElt& key) const {
  if (isAssocList()) return at(rep_->findKey(key));
  if (key.isNil()) return {};
  for (const FynSchemaElt& item : FynSchemaEltIterator(*this)) {
    if (!item.key().isNil() && item.key().compare(key) == 0) return item;
  }
  return {};
}

FynSchemaElt FynSchemaElt::lookup(const FynSchemaElt& key) const {
  return findEntry(key).value();
}

FynSchemaElt FynSchemaElt::lookupByPath(std::initializer_list<FynSchemaElt> keys) const {
  FynSchemaElt result = keys.size() == 0 ? nil : *this;
  for (const FynSchemaElt& key : keys) result = result.lookup(key);
  return result;
}

VykMsg* FynSchemaElt::set(const FynSchemaElt& key, const FynSchemaElt& value, std::uint32_t flags) {
  if (isNil()) *this = make(assocListKind);
  if (isAtom() || key.isNil()) return nullptr;
  FynSchemaElt entry(key, value);
  entry.rep_->flags = flags;
  return insertEntry(entry);
}

VykMsg* FynSchemaElt::insertEntry(const FynSchemaElt& entry) {
  if (isNil()) *this = make(assocListKind);
  if (!isAssocList()) return append(entry);
  if (isReadOnly()) return VykError(SCHEMA_READONLY);
  return entry.key().isNil() ? nullptr : fileEntry(entry);
}

VykMsg* FynSchemaElt::fileEntry(const FynSchemaElt& entry) {
  const FynSchemaElt& key = entry.key();
  if (key.isEmpty()) return VykError(SCHEMA_EMPTY_ASSOCKEY, entry.value().string());
  const std::size_t position = rep_->findKey(key);
  if (at(position).isReadOnly()) return VykError(SCHEMA_READONLY);
  if (entry.value().isNil()) {
    if (position != 0) rep_->removeItem(position);
    return nullptr;
  }
  const FynSchemaElt filed = entry.isAssoc() ? entry : entry.converted(assocKind);
  if (position != 0) {
    rep_->items[position - 1] = filed;
    return nullptr;
  }
  rep_->items.push_back(filed);
  if (rep_->places.size() < 2 * rep_->items.size()) {
    rep_->placeAll();
  } else {
    rep_->place(rep_->items.size());
  }
  return nullptr;
}

FynSchemaElt FynSchemaElt::selectByProperty(const FynSchemaElt& key) const {
  if (!isAssocList() || key.isNil()) return {};
  FynSchemaElt result = make(assocListKind);
  for (const FynSchemaElt& entry : FynSchemaEltIterator(*this)) {
    if (!entry.getProperty(key).isNil()) result.fileEntry(entry);
  }
  result.copyProperties(*this);
  return result;
}

FynSchemaElt FynSchemaElt::selectByFlag(Flag flag) const {
  if (!isAssocList()) return {};
  FynSchemaElt result = make(assocListKind);
  for (const FynSchemaElt& entry : FynSchemaEltIterator(*this)) {
    if (entry.hasFlag(flag)) result.fileEntry(entry);
  }
  result.copyProperties(*this);
  return result;
}

FynSchemaElt FynSchemaElt::getProperty(const FynSchemaElt& key) const {
  return properties().lookup(key);
}

VykMsg* FynSchemaElt::setProperty(const FynSchemaElt& key, const FynSchemaElt& value) {
  if (isNil() || key.isNil()) return nullptr;
  if (hasFlag(immutable)) return VykError(SCHEMA_READONLY);
  if (rep_->properties.isNil() && !value.isEmpty()) rep_->properties = make(propListKind);
  if (rep_->properties.isNil()) return nullptr;
  VykMsg* message = rep_->properties.set(key, value);
  if (rep_->properties.isEmpty()) clearProperties();
  return message;
}

void FynSchemaElt::clearProperties() {
  if (rep_) rep_->properties = nil;
}

VykMsg* FynSchemaElt::copyProperties(const FynSchemaElt& other) {
  if (isNil() || other.isNil()) return nullptr;
  if (hasFlag(immutable)) return VykError(SCHEMA_READONLY);
  if (!isSame(other)) rep_->properties = other.rep_->properties.copy(false);
  rep_->flags = other.rep_->flags;
  return nullptr;
}

FynSchemaElt FynSchemaElt::properties() const {
  return rep_ ? rep_->properties : nil;
}

void FynSchemaElt::setProperties(const FynSchemaElt& list) {
  rep_->properties = list;
}

std::uint32_t FynSchemaElt::flags() const {
  return rep_ ? rep_->flags : 0;
}

void FynSchemaElt::setFlags(std::uint32_t flags) {
  rep_->flags = flags;
}

VykMsg* FynSchemaElt::setFlag(Flag flag, bool on) {
  if (isNil()) return VykError(SCHEMA_INVALID_MODIF_NIL);
  if (hasFlag(immutable)) return VykError(SCHEMA_READONLY);
  rep_->flags = on ? rep_->flags | flag : rep_->flags & ~std::uint32_t{flag};
  return nullptr;
}

VykMsg* FynSchemaElt::setFlagDeep(Flag flag, bool on) {
  return walk([&](FynSchemaElt element) { return element.setFlag(flag, on); });
}

FynSchemaElt FynSchemaElt::copy(bool withFlags) const {
  if (isNil()) return {};
  FynSchemaElt result = make(kind());
  result.rep_->number = rep_->number;
  result.rep_->text = rep_->text;
  result.rep_->hash = rep_->hash;
  result.rep_->items = rep_->items;
  result.rep_->places = rep_->places;
  result.rep_->properties = rep_->properties.copy(false);
  if (withFlags) result.rep_->flags = rep_->flags;
  return result;
}

FynSchemaElt FynSchemaElt::deepCopy(bool withFlags) const {
  FynSchemaElt result = copy(withFlags);
  if (isNil()) return result;
  for (FynSchemaElt& item : result.rep_->items) item = item.deepCopy(withFlags);
  if (isAssocList()) result.rep_->placeAll();  // a collection that serves as a key hashes anew
  return result;
}

void FynSchemaElt::makeUnique() {
  if (rep_ && rep_->references > 1) *this = deepCopy(true);
}

FynSchemaElt FynSchemaElt::converted(Kind kind) const {
  FynSchemaElt result = make(kind);
  const bool ordered = kind == listKind || kind == vectorKind;
  if (kind == stringKind || kind == bytesKind) {
    result.rep_->text = string();
  } else if (kind == assocKind) {
    for (std::size_t i = 1; i <= std::min<std::size_t>(count(), 2); ++i) result.rep_->items.push_back(at(i));
  } else if (kind == assocListKind) {
    for (const FynSchemaElt& item : FynSchemaEltIterator(*this)) {
      if (item.count() == 2) result.fileEntry(item);
    }
  } else if (ordered && isAssocList()) {
    for (const FynSchemaElt& entry : FynSchemaEltIterator(*this)) {
      result.rep_->items.push_back(entry.key());
      result.rep_->items.push_back(entry.value());
    }
  } else if (ordered && rep_) {
    result.rep_->items = rep_->items;
  }
  result.copyProperties(*this);
  return result;
}

VykMsg* FynSchemaElt::become(Kind kind) {
  const bool already =
      this->kind() == kind || (kind == listKind && isList()) || (kind == assocListKind && isAssocList());
  if (already) return nullptr;
  if (kind == numberKind) {
    std::int32_t value = 0;
    if (!isNil() && !getNumber(value)) return VykError(SCHEMA_FAIL_BECOME_NUM);
    *this = FynSchemaElt(value);
  } else {
    *this = isNil() ? make(kind) : converted(kind);
  }
  return nullptr;
}

int FynSchemaElt::compare(const FynSchemaElt& other) const {
  if (isSame(other)) return 0;
  if (isNil() || other.isNil()) return isNil() ? -1 : 1;
  const bool alike =
      kind() == other.kind() || (isList() && other.isList()) || (isAssocList() && other.isAssocList());
  if (!alike) return static_cast<int>(kind()) - static_cast<int>(other.kind());
  if (isNumber()) return (rep_->number > other.rep_->number) - (rep_->number < other.rep_->number);
  if (isString()) return compareTexts(rep_->text, other.rep_->text);
  if (isBytes()) return rep_->text.compareTo(other.rep_->text);
  if (isEmpty() || other.isEmpty()) return static_cast<int>(other.isEmpty()) - static_cast<int>(isEmpty());
  return std::less<>()(rep_, other.rep_) ? -1 : 1;
}

std::uint32_t FynSchemaElt::hash() const {
  if (isEmpty()) return 0;
  if (isNumber()) return static_cast<std::uint32_t>(rep_->number);
  if (!isAtom()) return static_cast<std::uint32_t>(std::hash<const void*>()(rep_) >> 4);
  if (rep_->hash == 0) rep_->hash = hashText(rep_->text, isString());
  return rep_->hash;
}
