/*
 * Converts between the tree of settings and the single record that holds the schema of an older
 * database. Reading takes two steps: read fetches the bytes by way of the stored key, and restore
 * takes them apart. write builds the bytes anew, puts them on a newly allocated page and only then
 * points the key to it. restore and write must agree on the order and form of the values, and
 * share the tables of attributes and index sizes for that.
 */
#include "schema/fynoldschemarecord.h"

#include <algorithm>
#include <array>
#include <string>

#include "platform/qostring.h"
#include "schema/fynschema.h"

namespace {

constexpr std::string_view storedName("DB Schema File 1.1", 19);  // with its zero byte
constexpr std::string_view databaseVersion = "DBV. 2.01";
constexpr std::uint32_t majorVersion = 1;
constexpr char blanks[] = " \t\n";

// Bit 16 has no entry, since it says the opposite of its property: the loops over this table would
// give noIndex to the indexed fields.
constexpr struct {
  std::uint8_t bit;
  std::int32_t property;
} attributes[] = {{1, SCHEMA_KEY_Display},
                  {2, SCHEMA_KEY_Title},
                  {4, SCHEMA_KEY_HyperText},
                  {8, SCHEMA_KEY_Search},
                  {32, SCHEMA_KEY_Key}};
constexpr std::uint8_t indexedBit = 16;  // clear: the field has the property noIndex

// The place in this array, 0 to 3, is the number the setting holds, while the record holds the
// name. A new order would change the meaning of the settings.
constexpr std::int32_t indexSizes[] = {SCHEMA_KEY_Full, SCHEMA_KEY_Standard, SCHEMA_KEY_FieldOnly,
                                       SCHEMA_KEY_Tiny};

bool isSet(const FynSchemaElt& value) {
  return !value.isEmpty();
}

// Up to the zero byte.
VykString getText(FynPackedBuffer& buffer) {
  VykString text;
  qoPackGetString(buffer, text);
  return VykString(text.view().substr(0, text.find(std::string_view("", 1))));
}

void putText(FynPackedBuffer& buffer, const VykString& text) {
  // The zero byte behind c_str() is counted and stored too, since getText ends the text there.
  qoPackPutString(buffer, {text.c_str(), text.length() + 1});
}

}  // namespace

struct FynOldSchemaRecord::Place {
  static constexpr std::uint32_t storedSize = FynPageId::storedSize + 4;
  FynPageId page;
  std::uint32_t length = 0;
};

VykMsg* FynOldSchemaRecord::readPlace(Place& place) const {
  std::array<unsigned char, Place::storedSize> value{};
  std::uint32_t length = Place::storedSize;
  if (VykMsg* message = pageManager_.getKey(storedName, value.data(), length)) return message;
  FynPackedBuffer buffer(value);
  qoPackGetU32(qoPackGetPageId(buffer, place.page), place.length);
  return nullptr;
}

VykMsg* FynOldSchemaRecord::read(std::vector<unsigned char>& data) const {
  Place place;
  if (VykMsg* cause = readPlace(place)) return VykError(cause, SCHEMA_OLDSCHEMA_GETKEY_FAIL);
  // Checked before the resize, so that a damaged length cannot ask for a huge buffer: 5000 bytes
  // on a page of 4096 are refused here.
  if (place.length > place.page.size || place.page.size > pageManager_.length()) {
    return VykError(SCHEMA_OLDSCHEMA_GET_FAIL);
  }
  data.resize(place.length);
  VykMsg* cause = pageManager_.get(place.page, 0, data.data(), place.length);
  return cause ? VykError(cause, SCHEMA_OLDSCHEMA_GET_FAIL) : nullptr;
}

// The values are gathered in locals and reach `target` only after the last check, so a refused
// record changes nothing there.
VykMsg* FynOldSchemaRecord::restore(FynPackedBuffer& buffer, FynSchemaElt& target) {
  std::uint32_t major = 0, minor = 0, fieldCount = 0;
  qoPackGetU32(qoPackGetU32(buffer, major), minor);
  if (major != majorVersion) return VykError(SCHEMA_OLDSCHEMA_MAJVERSION, major, majorVersion);
  const VykString version = getText(buffer);
  if (version.compareTo(databaseVersion, true) != 0) {
    return VykError(SCHEMA_OLDSCHEMA_DBVERSION, databaseVersion, version);
  }

  const VykString tokenizer = getText(buffer);
  std::string_view rest = tokenizer.strip(VykString::leading, blanks), word;
  FynSchemaElt language, fields = FynSchemaElt::make(FynSchemaElt::vectorKind);
  qoNextToken(rest, blanks, word);
  language.set(FynSchemaKey(SCHEMA_KEY_Tokenizer), VykString(word));
  if (qoNextToken(rest, blanks, word)) language.set(FynSchemaKey(SCHEMA_KEY_Charset), VykString(word));

  qoPackGetU32(buffer, fieldCount);
  // A damaged count can run into the billions; ok() ends the loop once the bytes run out.
  for (std::uint32_t i = 0; i < fieldCount && buffer.ok(); ++i) {
    std::uint8_t flags = 0;
    qoPackGetU8(buffer, flags);
    FynSchemaElt field = FynSchemaElt::makeBytes(getText(buffer));
    for (const auto& attribute : attributes) {
      if (flags & attribute.bit) field.setProperty(FynSchemaKey(attribute.property), 1);
    }
    // Flags of 26 (2 + 8 + 16) give title and search; flags of 10 give the same two and noIndex.
    if (!(flags & indexedBit)) field.setProperty(FynSchemaKey(SCHEMA_KEY_NoIndex), 1);
    fields.append(field);
  }

  std::uint8_t stemming = 0, encrypted = 0;
  qoPackGetU8(qoPackGetU8(buffer, stemming), encrypted);
  VykString password;
  // The password is taken with all its bytes, whereas getText would cut it at a zero byte.
  if (minor == 1 || (minor == 0 && encrypted)) qoPackGetString(buffer, password);
  // Minor version 0 stores no index size: an encrypted database gets 1, and one that is not keeps
  // whatever `target` has.
  std::int32_t indexSize = minor == 0 && encrypted ? 1 : -1;
  if (minor == 1) {
    const VykString size = getText(buffer);
    const auto found = std::find_if(std::begin(indexSizes), std::end(indexSizes), [&](std::int32_t key) {
      return FynSchemaKeyName(key).compareTo(size, true) == 0;
    });
    if (found == std::end(indexSizes)) return VykError(SCHEMA_OLDSCHEMA_POSTTYPE);
    indexSize = static_cast<std::int32_t>(found - std::begin(indexSizes));
  }
  if (!buffer.ok()) return VykError(SCHEMA_OLDSCHEMA_GET_FAIL);

  target.set(FynSchemaKey(SCHEMA_KEY_LanguageSystem), language);
  target.set(FynSchemaKey(SCHEMA_KEY_DbFields), fields);
  target.set(FynSchemaKey(SCHEMA_KEY_IndexStemming), stemming);
  target.set(FynSchemaKey(SCHEMA_KEY_Encrypted), encrypted);
  if (!password.empty())
    target.set(FynSchemaKey(SCHEMA_KEY_AdminPassword), FynSchemaElt::makeBytes(password));
  if (indexSize >= 0) target.set(FynSchemaKey(SCHEMA_KEY_IndexSize), indexSize);
  return nullptr;
}

VykMsg* FynOldSchemaRecord::write(const FynSchemaElt& root, std::vector<unsigned char>& written) {
  const FynSchemaElt fields = root.lookup(FynSchemaKey(SCHEMA_KEY_DbFields));
  const FynSchemaElt language = root.lookup(FynSchemaKey(SCHEMA_KEY_LanguageSystem));
  const FynSchemaElt charset = language.lookup(FynSchemaKey(SCHEMA_KEY_Charset));
  VykString tokenizer = language.lookup(FynSchemaKey(SCHEMA_KEY_Tokenizer)).string();
  // restore splits this text at blanks again, so a blank inside the tokenizer's name would turn
  // its second word into the charset.
  if (!charset.isNil()) tokenizer = tokenizer + " " + charset.string();
  const VykString password = root.lookup(FynSchemaKey(SCHEMA_KEY_AdminPassword)).string();
  const std::int32_t indexSize = root.lookup(FynSchemaKey(SCHEMA_KEY_IndexSize)).number();
  if (indexSize < 0 || indexSize > 3) return VykError(SCHEMA_OLDSCHEMA_POSTTYPE);

  // Room for what earlier versions reserve, or for what there is.
  std::size_t needed = 100 + tokenizer.length() + password.length();
  // Besides its name a field takes a byte of flags, a u32 length and a zero byte, so TITLE needs
  // 11 bytes. The 100 above covers the fixed values and the lengths and zero bytes of the other
  // strings.
  for (const FynSchemaElt& field : FynSchemaEltIterator(fields)) needed += 6 + field.length();
  // Ten fields with short names get 30 * 10 + 1204 = 1504 bytes. What the values do not fill stays
  // zero and is stored with them.
  std::vector<unsigned char> data(std::max(30 * fields.count() + 1204, needed));
  const auto length = static_cast<std::uint32_t>(data.size());

  FynPackedBuffer buffer(data);
  qoPackPutU32(qoPackPutU32(buffer, majorVersion), 1);
  putText(buffer, databaseVersion);
  putText(buffer, tokenizer);
  qoPackPutU32(buffer, static_cast<std::uint32_t>(fields.count()));
  for (const FynSchemaElt& field : FynSchemaEltIterator(fields)) {
    std::uint8_t flags = isSet(field.getProperty(FynSchemaKey(SCHEMA_KEY_NoIndex))) ? 0 : indexedBit;
    for (const auto& attribute : attributes) {
      if (isSet(field.getProperty(FynSchemaKey(attribute.property)))) flags |= attribute.bit;
    }
    qoPackPutU8(buffer, flags);
    putText(buffer, field.string());
  }
  qoPackPutU8(buffer, isSet(root.lookup(FynSchemaKey(SCHEMA_KEY_IndexStemming))));
  qoPackPutU8(buffer, isSet(root.lookup(FynSchemaKey(SCHEMA_KEY_Encrypted))));
  qoPackPutString(buffer, password);
  putText(buffer, FynSchemaKeyName(indexSizes[indexSize]));

  Place old, place{{}, length};
  // The old page must be known before the key is overwritten, or it could not be given back
  // afterwards.
  if (VykMsg* message = readPlace(old)) return message;
  if (VykMsg* message = pageManager_.allocate(length, place.page)) return message;
  if (VykMsg* message = pageManager_.put(place.page, 0, data.data(), length)) return message;
  std::array<unsigned char, Place::storedSize> value{};
  FynPackedBuffer key(value);
  qoPackPutU32(qoPackPutPageId(key, place.page), length);
  // This step makes the new record the valid one. A failure in the steps before it leaves the key
  // on the old record, whose page is still untouched.
  if (VykMsg* message = pageManager_.setKey(storedName, value.data(), Place::storedSize)) return message;
  pageManager_.deallocate(old.page);  // a page that stays behind costs its room, not the commit
  written = std::move(data);
  return nullptr;
}
