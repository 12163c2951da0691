/*
 * Writes postings as varints and tags, whole or as the change since the one before, and reads
 * whole ones back. The delta writer looks first at the document, then at the field, then at the
 * segment. qoPostingGetDelta in the header undoes each of these cases, so both must change
 * together.
 */
#include "index/postings/fynposting.h"

namespace {

void put(unsigned char*& cursor, std::int32_t value) {
  qoVarintPutWide(cursor, static_cast<std::uint32_t>(value));
}

// The number goes into the tag where it is below the limit. A segment may go back: that is a large number.
void putTag(unsigned char*& cursor, unsigned tag, std::int32_t number, std::uint32_t limit = 32) {
  // A number of 0 must not come here: it would count as inside and leave a bare tag, behind which
  // the reader expects a number.
  const bool isInside = static_cast<std::uint32_t>(number) < limit;
  *cursor++ = static_cast<unsigned char>(isInside ? tag | static_cast<unsigned>(number) : tag);
  if (!isInside) put(cursor, number);
}

}  // namespace

void qoPostingPut(unsigned char*& cursor, const posting& p) {
  put(cursor, p.doc);
  put(cursor, p.field);
  put(cursor, p.segment);
  put(cursor, p.position);
}

void qoPostingPutDelta(unsigned char*& cursor, const posting& previous, const posting& p) {
  const std::int32_t older = previous.doc - p.doc;
  const bool isOtherField = p.field != previous.field, isOtherSegment = p.segment != previous.segment;
  if (older != 0) {
    if (isOtherField) {
      putTag(cursor, isOtherSegment ? 0x00 : 0x20, p.field);
      put(cursor, older);
    } else if (isOtherSegment) {
      // The limit keeps such tags at 0x55 or below, since the reader refuses 0x56 to 0x5F: 21
      // becomes 0x55, 22 becomes 0x40 with 22 behind it.
      putTag(cursor, 0x40, older, 22);
    } else {
      putTag(cursor, 0x60, older);
    }
    if (isOtherSegment) put(cursor, p.segment);
    put(cursor, p.position);
  } else if (isOtherField) {
    putTag(cursor, isOtherSegment ? 0x80 : 0xA0, p.field - previous.field);
    if (isOtherSegment) put(cursor, p.segment);
    put(cursor, p.position);
  } else if (isOtherSegment) {
    putTag(cursor, 0xC0, p.segment - previous.segment);
    put(cursor, p.position - previous.position);
  } else {
    putTag(cursor, 0xE0, p.position - previous.position);
  }
}

bool qoPostingGet(const unsigned char*& cursor, posting& p) {
  const auto next = [&cursor] { return static_cast<std::int32_t>(qoVarintGet32(cursor)); };
  p.doc = next();
  p.field = next();
  p.segment = next();
  p.position = next();
  return !qoPostingIsBad(p);
}
