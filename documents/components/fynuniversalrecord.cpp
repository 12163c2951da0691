/*
 * Recognizes records that begin with a header and a directory, and delivers their text field by
 * field or as raw bytes. The factory checks the header, completes the keys and keeps one field map
 * for each database, which it hands to a new reader. The reader's constructor turns the directory
 * into a list of parts, grouped by field. Later reads rely on that list and the header, and fetch
 * the text itself from the file as it is asked for.
 */
#include "documents/components/fynuniversalrecord.h"

#include <algorithm>
#include <string_view>

#include "documents/components/fyndatabaseinfo.h"
#include "documents/components/fynfieldmap.h"
#include "language/framework/fynlanguagesystem.h"
#include "platform/fynpackedbuffer.h"

namespace {

// The header is 8 bytes of signature, 4 + 4 for offset and length, and 2 for the count. The third
// entry of a directory thus starts at 18 + 2 * 6 = 30.
constexpr std::size_t headerSize = 18, entrySize = 6;
constexpr std::uint16_t unicode = 0xFEFF;

// The names must stay string literals, since typeName gives them out as C strings.
constexpr struct {
  std::uint16_t type;
  std::string_view name;
} types[] = {{unicode, "VykUnicodeReader"},
             {0xFDFF, "VykLatinReader"},
             {0xFCFF, "VykAsciiReader"},
             {0xFBFF, "VykMultiByteReader"}};

std::uint32_t bigEndian(std::string_view bytes) {
  std::uint32_t number = 0;
  // Without the cast, a char above 0x7F could be negative and set all the higher bits. The bytes
  // 01 2C give 1 * 256 + 44 = 300.
  for (const char byte : bytes) number = number << 8 | static_cast<unsigned char>(byte);
  return number;
}

std::uint32_t numberIn(std::string_view bytes, bool isLittleEndian) {
  std::string ordered(bytes);
  if (isLittleEndian) std::reverse(ordered.begin(), ordered.end());
  return bigEndian(ordered);
}

// Of the field with that name, from 1; 0 when the database has none.
std::int32_t fieldNumber(FynDatabaseInfo& database, std::string_view name) {
  // An empty name must not match a field, so it is turned away before the search.
  if (name.empty()) return 0;
  const std::span<const FynField> fields = database.fields();
  const auto found =
      std::find_if(fields.begin(), fields.end(), [&](const FynField& field) { return field.name == name; });
  return found == fields.end() ? 0 : static_cast<std::int32_t>(found - fields.begin()) + 1;
}

std::int32_t asSize(std::uint64_t bytes) {
  // The length of a record may fill 32 bits, and a sum of parts even more, so sizes arrive in 64
  // bits and are capped before they are narrowed.
  return static_cast<std::int32_t>(std::min<std::uint64_t>(bytes, FynTextBuffer::unlimited));
}

}  // namespace

const char* FynVykUniversalRecordHeader::typeName() const {
  const auto* found =
      std::find_if(std::begin(types), std::end(types), [&](const auto& row) { return row.type == type; });
  return found == std::end(types) ? nullptr : found->name.data();
}

bool FynVykUniversalRecordReader::readHeader(FynContainer& file, std::uint32_t at,
                                             FynVykUniversalRecordHeader& header) {
  char bytes[headerSize];
  std::size_t got = 0;
  if (file.read(at, bytes, headerSize, got) || got < headerSize) return false;
  const std::string_view text(bytes, headerSize);
  const std::string_view first = text.substr(2, 2), second = text.substr(6, 2);
  constexpr std::string_view little = "\x88\xFF", big = "\xFF\x88";
  if (!(first == little && second == big) && !(first == big && second == little)) return false;

  // The two marks must differ, and the one in front decides. If it is the little one, the type
  // stands in bytes 0 and 1, otherwise in 4 and 5, with its low byte first in both cases: FF FE is
  // 0xFEFF.
  header.isLittleEndian = first == little;
  header.type = static_cast<std::uint16_t>(numberIn(text.substr(header.isLittleEndian ? 0 : 4, 2), true));
  header.textOffset = bigEndian(text.substr(8, 4));
  header.length = bigEndian(text.substr(12, 4));
  header.fields = static_cast<std::uint16_t>(bigEndian(text.substr(16, 2)));
  // The directory must fit into the record: with two fields the length has to be at least 18 + 12
  // = 30.
  return header.typeName() && headerSize + entrySize * header.fields <= header.length;
}

FynVykUniversalRecordReader::FynVykUniversalRecordReader(FynErrorHandler* handler, const FynRecordKeys& keys,
                                                         FynDatabaseInfo* database, std::int32_t docid,
                                                         const FynFieldMap& fieldMap)
    : FynAbstractRCAReader(handler, database, docid), keys_(keys), start_(keys.recNumber(0)) {
  VykMsg* cause = file_.open(*database, keys.cntnr());
  // Where no valid header stands, creation fails without a warning. A file that cannot be opened,
  // or a directory that cannot be read, is reported as well.
  if (!cause && readHeader(file_, start_, header_)) {
    cause = readDirectory(*database, fieldMap);
  } else {
    created(false);
  }
  if (!cause) return;
  VykReportWarning(cause);
  created(false);
}

FynVykUniversalRecordReader::~FynVykUniversalRecordReader() = default;

VykMsg* FynVykUniversalRecordReader::readDirectory(FynDatabaseInfo& database, const FynFieldMap& fieldMap) {
  std::string directory(entrySize * header_.fields, '\0');
  std::size_t got = 0;
  if (VykMsg* cause =
          file_.read(std::uint64_t{start_} + headerSize, directory.data(), directory.size(), got)) {
    return cause;
  }
  // A file that ends early may cut an entry, so only whole ones are kept: of 20 bytes, 18.
  directory.resize(got - got % entrySize);
  const auto number = [&](std::size_t at, std::size_t size) {
    return numberIn(std::string_view(directory).substr(at, size), header_.isLittleEndian);
  };
  for (std::size_t at = 0; at < directory.size(); at += entrySize) {
    const std::int32_t field = fieldNumber(database, fieldMap.nameForId(number(at, 2)));
    const std::uint32_t from = number(at + 2, 4);
    // A text ends where the next entry's begins, even if that entry names no known field. With
    // offsets 30 and 50 and a length of 80, the parts are 30 to 50 and 50 to 80. Offsets that run
    // backwards or past the record leave nothing and are skipped.
    const std::uint32_t to = std::min(
        at + entrySize < directory.size() ? number(at + entrySize + 2, 4) : header_.length, header_.length);
    if (field == 0 || from >= to) continue;

    // Behind the other parts of the field, if there are any.
    auto place =
        std::find_if(parts_.rbegin(), parts_.rend(), [&](const Part& part) { return part.field == field; });
    // The search runs from the back, so it meets the last part of the field, and base() is the
    // place right behind it. Fields 2, 1, 2 with sizes 20, 30, 10 are stored as 2 at 0, 2 at 20, 1
    // at 0. The reading of pieces depends on this grouping.
    const std::uint32_t position = place == parts_.rend() ? 0 : place->position + place->size;
    parts_.insert(place == parts_.rend() ? parts_.end() : place.base(), {field, position, from, to - from});
  }
  return nullptr;
}

bool FynVykUniversalRecordReader::getStorageKeys(FynRecordKeys& keys) {
  keys.reset();
  // The length comes from the header, whatever the keys of the constructor said.
  keys.setRecNumbers({start_, header_.length});
  return keys.setClass(header_.typeName()) &&
         keys.setApp(FynVykUniversalRecordFactory::FynVykUniRecAppname) && keys.setCntnr(keys_.cntnr());
}

std::int32_t FynVykUniversalRecordReader::read(FynTextBuffer& piece, std::int32_t& field,
                                               std::uint32_t& position) {
  piece.clear();
  auto part = parts_.begin();
  if (field != 0) {
    // Parts that end at or before the position are passed over. At the end of a field this leads
    // to the first part of the next one, which is then read from its start. A field without parts
    // gives 0, as does the end of the record.
    part = std::find_if(parts_.begin(), parts_.end(), [&](const Part& each) { return each.field == field; });
    while (part != parts_.end() && part->field == field && position >= part->position + part->size) ++part;
  }
  if (part == parts_.end()) return 0;
  const std::uint32_t from = part->field == field ? position - part->position : 0;
  std::uint32_t wanted = std::min(part->size - from, static_cast<std::uint32_t>(piece.capacity()));
  // A piece that stops short of the part's end must not split a 16-bit character: room for 5 bytes
  // takes 4.
  if (header_.type == unicode && wanted < part->size - from) wanted &= ~1U;
  // With too little room for any text, 0 would look like the end.
  if (wanted == 0) return -1;

  std::size_t got = 0;
  if (VykMsg* cause = file_.read(std::uint64_t{start_} + part->offset + from, piece.data(), wanted, got)) {
    VykReportTrouble(cause);
    return -1;
  }
  transform(header_, piece.data(), got);
  piece.length(static_cast<std::int32_t>(got));
  field = part->field;
  // The caller passes field and position back to go on from here. After a failure both are
  // unchanged.
  position = part->position + from + static_cast<std::uint32_t>(got);
  return piece.length();
}

void FynVykUniversalRecordReader::transform(const FynVykUniversalRecordHeader& header, char* text,
                                            std::size_t count) {
  if (header.type != unicode || header.isLittleEndian) return;
  // A last odd byte has no partner and stays as it is.
  for (std::size_t i = 1; i < count; i += 2) std::swap(text[i - 1], text[i]);
}

std::int32_t FynVykUniversalRecordReader::size(std::int32_t field) {
  std::uint64_t bytes = 0;
  for (const Part& part : parts_) {
    if (part.field == field) bytes += part.size;
  }
  return asSize(bytes);
}

std::int32_t FynVykUniversalRecordReader::size() {
  // The cap keeps an offset behind the end from wrapping around: length 100 and offset 120 give 0.
  return asSize(header_.length - std::min(header_.textOffset, header_.length));
}

std::int32_t FynVykUniversalRecordReader::read(FynTextBuffer& bytes, std::uint32_t offset) {
  bytes.clear();
  if (offset >= header_.length) return 0;
  std::size_t got = 0;
  const auto room = static_cast<std::uint32_t>(bytes.capacity());
  // These bytes count from the start of the record, so header and directory are included and
  // transform is not applied. The limit keeps the next record out.
  if (VykMsg* cause = file_.read(std::uint64_t{start_} + offset, bytes.data(),
                                 std::min(room, header_.length - offset), got)) {
    VykReportTrouble(cause);
    return -1;
  }
  bytes.length(static_cast<std::int32_t>(got));
  return bytes.length();
}

std::int32_t FynVykUniversalRecordReader::rawsize() {
  return asSize(header_.length);
}

FynVykUniversalRecordFactory::FynVykUniversalRecordFactory(FynErrorHandler* handler)
    : FynRecordClass(handler) {}

// This stands here because the header only declares FynFieldMap, and destroying the maps needs the
// whole type.
FynVykUniversalRecordFactory::~FynVykUniversalRecordFactory() = default;

bool FynVykUniversalRecordFactory::hasName(const char* name) const {
  return std::any_of(std::begin(types), std::end(types), [&](const auto& row) { return row.name == name; });
}

bool FynVykUniversalRecordFactory::shutdown(FynDatabaseInfo* database) {
  // Readers use the map only while they are constructed, so it can go before they do. Were it
  // kept, a later database at the same address would get it.
  std::erase_if(fieldMaps_, [&](const auto& each) { return each.first == database; });
  return true;
}

const FynFieldMap* FynVykUniversalRecordFactory::fieldMapper(FynDatabaseInfo* database) {
  const auto found = std::find_if(fieldMaps_.begin(), fieldMaps_.end(),
                                  [&](const auto& each) { return each.first == database; });
  if (found != fieldMaps_.end()) return found->second.get();

  auto fieldMap = std::make_unique<FynFieldMap>();
  // A failed load is not remembered, so the next call tries again.
  if (VykMsg* message = fieldMap->load(database->path() + ".fmp")) {
    VykReportWarning(message);
    return nullptr;
  }
  // fieldNumber compares names exactly, so they are brought into canonical form once, before the
  // map is kept.
  for (auto& entry : fieldMap->entries) entry.second = database->languageSystem().canonicalName(entry.second);
  return fieldMaps_.emplace_back(database, std::move(fieldMap)).second.get();
}

FynView FynVykUniversalRecordFactory::makeInstance(const FynRecordKeys& keys, FynDatabaseInfo* database,
                                                   std::int32_t docid, FynEncrypter*) {
  const FynFieldMap* fieldMap = fieldMapper(database);
  if (!fieldMap) return {};
  return FynViewOf(new FynVykUniversalRecordReader(FynHandlerOf(database, errHandler()), keys, database,
                                                   docid, *fieldMap));
}

bool FynVykUniversalRecordFactory::keySizes(FynDatabaseInfo*, sSTORAGEKEYtag& sizes) {
  sizes.appLength = sizeof sizes.app;
  sizes.cntnrLength = sizeof sizes.cntnr;
  sizes.recLength = 2 * sizeof(std::uint32_t);
  return true;
}

int FynVykUniversalRecordFactory::canInstantiate(FynDatabaseInfo* database, FynRecordKeys& keys, int) {
  const std::string_view app = FynRecordKeys::nameIn(keys.app());
  FynVykUniversalRecordHeader header;
  FynContainer file;
  // The order matters: the file must be open before its header can be read. The keys are changed
  // after all of this holds, and just where they were empty.
  if ((!app.empty() && app != FynVykUniRecAppname) || keys.cntnr().empty() ||
      file.open(*database, keys.cntnr()) ||
      !FynVykUniversalRecordReader::readHeader(file, keys.recNumber(0), header)) {
    return 0;
  }
  if (keys.recordClass().empty()) keys.setClass(header.typeName());
  if (app.empty()) keys.setApp(FynVykUniRecAppname);
  return 3;
}
