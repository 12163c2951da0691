// The stored form of schema elements.
//
//   element        u32 kind, body, properties, u32 flags          nil is its kind alone
//   properties     u32 1 for none, or u32 9 and the body of an association list
//
//   number         i32
//   string, bytes  u32 length, the bytes
//   list, vector   u32 count, that many elements
//   association    key element, value element
//   assoc. list    u32 count, that many elements of the association kind
//
// All numbers are big-endian.
#include "resources/schema.h"
#include "schema/fynschemaelt.h"
#include "schema/fynschemaeltrep.h"

// Writes elements into a buffer and builds them from one. store and restore handle what stands
// around the body of an element, and are called again by the body functions for the elements
// inside it. Both directions must keep the same order of values and count the depth alike, or a
// stored tree could not be read back.
struct FynSchemaStoredForm {
  using Elt = FynSchemaElt;

  // Deeper trees are neither written nor read: reading is recursive.
  static constexpr int deepest = 200;

  static std::size_t bodySize(const Elt& element);
  static VykMsg* store(FynPackedBuffer& buffer, const Elt& element, int depth);
  static VykMsg* storeBody(FynPackedBuffer& buffer, const Elt& element, int depth);
  static VykMsg* restore(FynPackedBuffer& buffer, Elt& element, int depth);
  static VykMsg* restoreBody(FynPackedBuffer& buffer, Elt& element, int depth);
  static VykMsg* restoreItems(FynPackedBuffer& buffer, Elt& element, int depth);
  static VykMsg* restoreEntries(FynPackedBuffer& buffer, Elt& list, int depth);
  static VykMsg* restoreTail(FynPackedBuffer& buffer, Elt& element, int depth);
};

// Counts what storeBody writes, so a change to one needs the same change in the other. A property
// list is measured by the loop, like a list.
std::size_t FynSchemaStoredForm::bodySize(const Elt& element) {
  if (element.isNumber()) return 4;
  if (element.isAtom()) return 4 + element.length();
  if (element.isAssoc()) return element.key().interopSize() + element.value().interopSize();
  std::size_t size = 4;
  for (const Elt& item : FynSchemaEltIterator(element)) size += item.interopSize();
  return size;
}

std::size_t FynSchemaElt::interopSize() const {
  if (isNil()) return 4;
  const FynSchemaElt list = properties();
  // The three fours are the kind, the kind of the properties and the flags. Without properties the
  // number 5 takes 16 bytes, the string "AB" 18, and an association of the two 4 + 18 + 16 + 4 + 4
  // = 46.
  return 4 + FynSchemaStoredForm::bodySize(*this) + 4 +
         (list.isEmpty() ? 0 : FynSchemaStoredForm::bodySize(list)) + 4;
}

VykMsg* FynSchemaStoredForm::storeBody(FynPackedBuffer& buffer, const Elt& element, int depth) {
  if (element.isNumber()) {
    qoPackPutU32(buffer, static_cast<std::uint32_t>(element.number()));
    return nullptr;
  }
  if (element.isAtom()) {
    qoPackPutString(buffer, element.string());
    return nullptr;
  }
  if (element.isAssoc()) {
    // A reader would refuse it, and the database could never be opened again.
    if (element.value().isNil()) return VykError(SCHEMA_EMPTY_ASSOCVALUE, element.key().string());
    VykMsg* message = store(buffer, element.key(), depth + 1);
    return message ? message : store(buffer, element.value(), depth + 1);
  }
  // Lists, vectors, association lists and property lists all come here. Nothing marks their end,
  // so the reader depends on this count.
  qoPackPutU32(buffer, static_cast<std::uint32_t>(element.count()));
  for (const Elt& item : FynSchemaEltIterator(element)) {
    if (VykMsg* message = store(buffer, item, depth + 1)) return message;
  }
  return nullptr;
}

VykMsg* FynSchemaStoredForm::store(FynPackedBuffer& buffer, const Elt& element, int depth) {
  // The root has depth 0, so 201 levels fit. What surrounds a refused element is in the buffer
  // already, so after a failure its contents are incomplete.
  if (depth > deepest) return VykError(SCHEMA_RESTORE_VALIDATE, VykString::hex(element.kind(), true));
  qoPackPutU32(buffer, element.kind());
  if (element.isNil()) return nullptr;
  if (VykMsg* message = storeBody(buffer, element, depth)) return message;
  const Elt list = element.properties();
  qoPackPutU32(buffer, list.isEmpty() ? Elt::nilKind : Elt::propListKind);
  if (!list.isEmpty()) {
    // The property list counts as a level of its own, which puts its entries at depth + 2.
    // restoreTail counts in the same way.
    if (VykMsg* message = storeBody(buffer, list, depth + 1)) return message;
  }
  qoPackPutU32(buffer, element.flags());
  return nullptr;
}

VykMsg* FynSchemaElt::interopStore(FynPackedBuffer& buffer) const {
  return FynSchemaStoredForm::store(buffer, *this, 0);
}

VykMsg* FynSchemaElt::interopRestore(FynPackedBuffer& buffer) {
  // Built aside, so that a failure leaves this element as it was.
  FynSchemaElt element;
  if (VykMsg* message = FynSchemaStoredForm::restore(buffer, element, 0)) return message;
  *this = element;
  return nullptr;
}

VykMsg* FynSchemaStoredForm::restore(FynPackedBuffer& buffer, Elt& element, int depth) {
  std::uint32_t kind = 0;
  qoPackGetU32(buffer, kind);
  // A buffer that ends before the kind gives nil without a message, just as a stored nil does.
  // restoreItems and restoreEntries refuse a nil item themselves.
  if (!buffer.ok() || kind == Elt::nilKind) return nullptr;
  if (kind < Elt::numberKind || kind > Elt::assocListKind || depth > deepest) {
    return VykError(SCHEMA_RESTORE_VALIDATE, VykString::hex(kind, true));
  }
  // The kind is known to be in range by now, which the cast relies on. The element is new, so the
  // body functions may write straight into its rep_.
  element = Elt::make(static_cast<Elt::Kind>(kind));
  if (VykMsg* message = restoreBody(buffer, element, depth)) return message;
  return restoreTail(buffer, element, depth);
}

VykMsg* FynSchemaStoredForm::restoreBody(FynPackedBuffer& buffer, Elt& element, int depth) {
  if (element.isNumber()) {
    qoPackGetI32(buffer, element.rep_->number);
    return buffer.ok() ? nullptr : VykError(SCHEMA_RESTORE_BADNUM_ELT);
  }
  if (element.isAtom()) {
    qoPackGetString(buffer, element.rep_->text);
    if (buffer.ok()) return nullptr;
    return VykError(element.isString() ? SCHEMA_RESTORE_BADSTR_ELT : SCHEMA_RESTORE_BADBYTES_ELT);
  }
  return element.isAssocList() ? restoreEntries(buffer, element, depth)
                               : restoreItems(buffer, element, depth);
}

VykMsg* FynSchemaStoredForm::restoreItems(FynPackedBuffer& buffer, Elt& element, int depth) {
  const std::int32_t failure = element.isAssoc()    ? SCHEMA_RESTORE_BADASSOC
                               : element.isVector() ? SCHEMA_RESTORE_BADVEC_ELT
                                                    : SCHEMA_RESTORE_BADLIST_ELT;
  // An association is read like a list of two, its key and then its value, but no count is stored
  // for it.
  std::uint32_t count = 2;
  if (!element.isAssoc()) qoPackGetU32(buffer, count);
  // An element takes at least the 4 bytes of its kind. With 80 bytes left, a count of 21 cannot be
  // true and is refused before the loop starts.
  if (!buffer.ok() || count > buffer.left() / 4) return VykError(failure);
  for (std::uint32_t i = 0; i < count; ++i) {
    Elt item;
    VykMsg* message = restore(buffer, item, depth + 1);
    // Lists and vectors pass on the message of the item that failed; an association replaces it
    // with SCHEMA_RESTORE_BADASSOC.
    if (message && !element.isAssoc()) return message;
    if (message || item.isNil()) return VykError(failure);
    element.rep_->items.push_back(item);
  }
  return nullptr;
}

VykMsg* FynSchemaStoredForm::restoreEntries(FynPackedBuffer& buffer, Elt& list, int depth) {
  std::uint32_t count = 0;
  qoPackGetU32(buffer, count);
  if (!buffer.ok() || count > buffer.left() / 4) return VykError(SCHEMA_RESTORE_BADALIST_ELT);
  for (std::uint32_t i = 0; i < count; ++i) {
    Elt entry;
    if (VykMsg* message = restore(buffer, entry, depth + 1)) return message;
    // Must come before key() is asked for, as only an association has one. A nil entry ends here
    // too.
    if (!entry.isAssoc()) return VykError(SCHEMA_RESTORE_BADASSOC);
    // The entry has been read to its end by now, so the next one starts at the right place.
    if (entry.key().isEmpty()) continue;  // such an entry could never be found
    // Tested before the entry is filed, so that a key stands for one value only.
    if (!list.findEntry(entry.key()).isNil()) return VykError(SCHEMA_RESTORE_DUP_KEY);
    if (VykMsg* message = list.fileEntry(entry)) return message;
  }
  return nullptr;
}

VykMsg* FynSchemaStoredForm::restoreTail(FynPackedBuffer& buffer, Elt& element, int depth) {
  std::uint32_t kind = 0, flags = 0;
  qoPackGetU32(buffer, kind);
  const VykString code = VykString::hex(element.kind(), true);
  // Tested before `kind` is judged, so that a buffer cut short is reported as such and not as bad
  // properties.
  if (!buffer.ok()) return VykError(SCHEMA_RESTORE_UNEXPECTED_EOF, code);
  if (kind == Elt::propListKind) {
    Elt list = Elt::make(Elt::propListKind);
    if (VykMsg* message = restoreEntries(buffer, list, depth + 1)) return message;
    element.setProperties(list);
  } else if (kind != Elt::nilKind) {
    return VykError(SCHEMA_RESTORE_BADPROPS, code);
  }
  qoPackGetU32(buffer, flags);
  if (!buffer.ok()) return VykError(SCHEMA_RESTORE_UNEXPECTED_EOF, code);
  // The flags are taken over as stored, without a check of single bits.
  element.setFlags(flags);
  return nullptr;
}
