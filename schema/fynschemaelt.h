// FynSchemaElt: one value of the configuration: a number, a text, bytes, or a collection of such values.
//
// Every setting, configuration file and database schema is a tree of these. A handle is one pointer, copied
// at the cost of a counter; copies share the element, and a change made through one is seen through all.
// `deepCopy` makes a tree of its own. The handle of nothing is nil: it answers every question with nothing.
//
// Texts compare without regard to the case of ASCII letters, so the keys of settings match in any case.
// Entries of an association list keep the order in which they were filed. Two collections are equal only when
// they are the same one.
//
// Any element may carry properties (a small association list of its own) and flags. A readonly collection
// refuses changes to its items; an immutable element refuses changes to its properties and flags too.
#pragma once

#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <string_view>

#include "platform/fynpackedbuffer.h"
#include "platform/vykerror.h"
#include "platform/vykstring.h"

class FynTextBuffer;

class FynSchemaElt {
 public:
  // As stored. A property list occurs only as the properties of an element.
  enum Kind : std::uint32_t {
    nilKind = 1,
    numberKind = 2,
    stringKind = 3,
    bytesKind = 4,
    listKind = 5,
    vectorKind = 6,
    assocKind = 7,  // a key and its value
    assocListKind = 8,
    propListKind = 9,
  };
  // Also as stored.
  enum Flag : std::uint32_t {
    readonly = 1,
    immutable = 2,
    preference = 4,  // replaces an equal entry of what it is laid over ...
    persistent = 8,  // the environment hands the entry on to its databases
    user = 16,       // ... when it comes from the user
    database = 32,   // ... or from a database
    global = 64,
  };

  FynSchemaElt() noexcept = default;
  FynSchemaElt(std::int32_t number);
  FynSchemaElt(const VykString& text);
  FynSchemaElt(const char* text);  // null gives nil, "" an empty text
  FynSchemaElt(const FynSchemaElt& key, const FynSchemaElt& value);
  FynSchemaElt(const FynSchemaElt& other) noexcept;
  FynSchemaElt(FynSchemaElt&& other) noexcept;
  FynSchemaElt& operator=(FynSchemaElt other) noexcept;
  ~FynSchemaElt();

  // A new empty element; nil for nilKind.
  static FynSchemaElt make(Kind kind);
  static FynSchemaElt makeBytes(std::string_view bytes);

  Kind kind() const;
  bool isNil() const { return !rep_; }
  bool isAtom() const;  // a number, a text or bytes
  bool isNumber() const { return kind() == numberKind; }
  bool isString() const { return kind() == stringKind; }
  bool isBytes() const { return kind() == bytesKind; }
  bool isList() const { return kind() == listKind || kind() == assocKind; }
  bool isVector() const { return kind() == vectorKind; }
  bool isAssoc() const { return kind() == assocKind; }
  bool isAssocList() const { return kind() == assocListKind || kind() == propListKind; }
  // Nil, the number 0, no characters, no items.
  bool isEmpty() const;

  // The value, where it can be given; otherwise false, with 0 or the empty text. A text counts as a number
  // when it is an optional '-' and digits, and fits 32 bits.
  bool getNumber(std::int32_t& number) const;
  bool getString(VykString& text) const;
  VykString string() const;
  std::int32_t number(std::int32_t missing = 0) const;
  std::size_t length() const;  // of a text or bytes; 4 for a number; else `count`

  // Items, from 1. Nil where there is none.
  std::size_t count() const;
  const FynSchemaElt& at(std::size_t position) const;
  const FynSchemaElt& key() const { return at(1); }
  const FynSchemaElt& value() const { return at(2); }
  // All items but the first.
  FynSchemaElt rest() const;
  // The first equal item; an empty one is never found, though `indexOf` (0 for none) finds it.
  FynSchemaElt find(const FynSchemaElt& item) const;
  std::size_t indexOf(const FynSchemaElt& item) const;

  // Changes to the items. Nil becomes a list, or an association list, first. Atoms ignore them.
  VykMsg* append(const FynSchemaElt& item);
  VykMsg* removeAt(std::size_t position);
  VykMsg* replaceAt(std::size_t position, const FynSchemaElt& item);  // nil removes
  // Adds the items of the other one.
  VykMsg* merge(const FynSchemaElt& other);
  // Adds what is missing here, and replaces what the other one may replace: see `Flag`.
  VykMsg* overlay(const FynSchemaElt& other);

  // Entries by key: one hash look-up in an association list. An empty key is never found, and refused when
  // filed.
  FynSchemaElt findEntry(const FynSchemaElt& key) const;
  FynSchemaElt lookup(const FynSchemaElt& key) const;
  FynSchemaElt lookupByPath(std::initializer_list<FynSchemaElt> keys) const;
  // `flags` are those of the entry. A nil value removes the key.
  VykMsg* set(const FynSchemaElt& key, const FynSchemaElt& value, std::uint32_t flags = 0);
  // The entry itself is shared, not copied.
  VykMsg* insertEntry(const FynSchemaElt& entry);
  // The entries that carry the property, or the flag.
  FynSchemaElt selectByProperty(const FynSchemaElt& key) const;
  FynSchemaElt selectByFlag(Flag flag) const;

  // Properties take no part in comparisons and are no items.
  FynSchemaElt getProperty(const FynSchemaElt& key) const;
  VykMsg* setProperty(const FynSchemaElt& key, const FynSchemaElt& value);
  void clearProperties();
  // The properties and the flags of the other one in place of its own.
  VykMsg* copyProperties(const FynSchemaElt& other);

  std::uint32_t flags() const;
  bool hasFlag(Flag flag) const { return (flags() & flag) != 0; }
  bool isReadOnly() const { return (flags() & (readonly | immutable)) != 0; }
  VykMsg* setFlag(Flag flag, bool on);
  // On this element and everything below it.
  VykMsg* setFlagDeep(Flag flag, bool on);

  FynSchemaElt deepCopy(bool withFlags) const;
  // Makes this handle's element its own, if others share it.
  void makeUnique();
  // This handle takes a converted copy; the others keep what they have. Fails only where there is no number.
  VykMsg* become(Kind kind);

  // The value as settings are written, in a text of words. Each gives an element of its own, or nil and a
  // message: see fynschemareaders.cpp.
  FynSchemaElt asString(VykMsg*& message) const;
  FynSchemaElt asNumber(VykMsg*& message) const;
  FynSchemaElt asStringList(VykMsg*& message) const;
  FynSchemaElt asNumberList(VykMsg*& message) const;
  FynSchemaElt asIncreasingNumberList(VykMsg*& message) const;  // from 1 on
  FynSchemaElt asAssoc(VykMsg*& message) const;                 // "key value"
  FynSchemaElt asKeyedList(VykMsg*& message) const;             // "key = value, value"

  // Orders by kind, then by value; 0 when equal.
  int compare(const FynSchemaElt& other) const;
  std::uint32_t hash() const;
  bool isSame(const FynSchemaElt& other) const { return rep_ == other.rep_; }

  // Calls visit(element) for this element and everything below it, until one returns a message.
  template <typename Visit>
  VykMsg* walk(Visit&& visit) const {
    if (VykMsg* message = visit(*this)) return message;
    for (std::size_t i = 1; i <= count(); ++i) {
      if (VykMsg* message = at(i).walk(visit)) return message;
    }
    return nullptr;
  }

  // The stored form: see fynschemabinary.cpp. `interopSize` is the number of bytes that are written.
  std::size_t interopSize() const;
  VykMsg* interopStore(FynPackedBuffer& buffer) const;
  VykMsg* interopRestore(FynPackedBuffer& buffer);

  // The form in which people write configuration: see fynschematext.cpp. Reading begins at the buffer's
  // position and ends behind the element; where no element begins the result is nil, and that is no error.
  // Writing with detail 1 shows properties, with 2 flags too.
  VykMsg* readText(FynTextBuffer& buffer);
  VykMsg* writeText(FynTextBuffer& buffer, int detail, int depth = 0) const;

 private:
  struct Rep;
  friend class FynSchemaTextReader;
  friend class FynSchemaTextWriter;
  friend struct FynSchemaStoredForm;
  explicit FynSchemaElt(Rep* rep) noexcept;

  // The copy shares the items.
  FynSchemaElt copy(bool withFlags) const;
  FynSchemaElt converted(Kind kind) const;
  VykMsg* fileEntry(const FynSchemaElt& entry);
  VykMsg* overlayList(const FynSchemaElt& other);
  FynSchemaElt properties() const;
  void setProperties(const FynSchemaElt& list);
  void setFlags(std::uint32_t flags);

  Rep* rep_ = nullptr;
};

// After a reader has failed: warns of the setting of that name, and takes its default.
void FynSchemaValueOrDefault(const VykString& name, FynSchemaElt& result, VykMsg*& message,
                             const FynSchemaElt& missing);

// Walks the items of an element, which lives at least as long:
//   for (const FynSchemaElt& field : FynSchemaEltIterator(schema.lookup(key))) ...
class FynSchemaEltIterator {
 public:
  explicit FynSchemaEltIterator(FynSchemaElt element) : element_(std::move(element)) {}

  // The next item; nil at the end.
  FynSchemaElt next() { return position_ < element_.count() ? element_.at(++position_) : FynSchemaElt(); }

  struct Place {
    const FynSchemaElt& element;
    std::size_t position;
    const FynSchemaElt& operator*() const { return element.at(position); }
    void operator++() { ++position; }
    bool operator!=(const Place& other) const { return position != other.position; }
  };
  Place begin() const { return {element_, 1}; }
  Place end() const { return {element_, element_.count() + 1}; }

 private:
  FynSchemaElt element_;
  std::size_t position_ = 0;
};
