// Adding documents by a key: one that is there already is replaced.
//
// A stored document has a key when the index has the words of that key for it, and no others. It knows
// neither stop words nor the zeros in front of a number: those the text tells, as long as it stands at its
// place. Where others stand there now, two keys with the same words are one.
//
// The smallest index doesn't know which words are those of a key. There only the text tells, and what a file
// had that isn't found when it is read again is taken out.
#include <algorithm>
#include <filesystem>
#include <functional>
#include <map>
#include <optional>
#include <ranges>
#include <string>
#include <unordered_map>

#include "documents/components/fyncontainer.h"
#include "documents/framework/fynviewclass.h"
#include "engine/api/documentfiles.h"
#include "index/fynstoredremovals.h"
#include "index/fynterm.h"
#include "platform/fynhost.h"
#include "query/evaluation/fyntermmatcher.h"

namespace {

constexpr std::string_view keyedClass = "FynStddoc";  // the one whose documents have fields of their own

// The last field that is marked as one; 0 when there is none. Where it isn't indexed nothing finds it.
std::int32_t keyField(FynClientDatabase& database) {
  const std::span<const FynField> fields = database.fields();
  const auto last =
      std::find_if(fields.rbegin(), fields.rend(), [](const FynField& field) { return field.key; });
  return last != fields.rend() && last->indexed ? static_cast<std::int32_t>(fields.rend() - last) : 0;
}

// What stands in the field, in canonical form and without blanks around it. Nothing where there is no text.
std::string keyOf(FynClientDatabase& database, const FynView& document, std::int32_t field) {
  if (!document) return {};
  const FynView view =
      FynViewClass::CreateViewOn(&database.handler(), FynVykRecordMixin::PROTOCOL, "FYN_ASCII_POL", document);
  auto* record = view.as<FynVykRecordMixin>();
  FynTextBuffer piece(256), key;
  std::uint32_t position = 0;
  for (std::int32_t at = field; record && record->read(piece, at, position) > 0 && at == field;)
    key.put(piece.view());
  key.position(0);
  if (!FynSucceeds([&] { return database.languageSystem().canonize(key); })) return {};
  key.strip(VykString::both);
  return std::string(key.view());
}

// Makes a query look for just its words, and for none with the same stems.
void takeWords(FynQueryExpression& query, std::vector<std::string>& words) {
  if (!query.text.empty()) {
    query.kind = FynQueryExpression::word;
    words.push_back(query.text);
  }
  for (FynQueryExpression& part : query.parts) takeWords(part, words);
}

class KeyedDocuments {
 public:
  KeyedDocuments(FynClientDatabase& database, std::string_view file, std::uint32_t start)
      : database_(database), file_(file), start_(start), field_(keyField(database)) {}

  // From the start up to there.
  int add(std::uint32_t end) {
    FynRecordKeys keys(&database_.handler());
    if (field_ == 0) {
      database_.handler().internal(193);
      return 0;
    }
    if (!FynFindFormat(database_, file_, start_, keys)) return 0;
    if (FynRecordKeys::nameIn(keys.recordClass()) != keyedClass) {
      database_.handler().warning(FynSystemString(noReaderLine).view(), file_);
      database_.handler().internal(194, keyedClass);
      return 0;
    }
    // All keys are looked for before a document is stored: one way through the dictionary tells them apart.
    const auto forEach = [&](auto use) {
      keys.setRecNumbers({start_, 0});
      return FynAddDocuments(database_, file_, keys, end, std::bind_front(use, this));
    };
    int result = forEach(&KeyedDocuments::find);
    if (result == 1 && knowsFields_ && !FynSucceeds([this] { return compareLengths(); })) result = 0;
    if (result == 1) result = forEach(&KeyedDocuments::store);
    return result == 1 && !knowsFields_ && start_ == 0 ? removeRest() : result;
  }

 private:
  using Documents = std::vector<std::int32_t>;
  using Words = std::vector<std::string>;  // as the index has them
  struct Key {
    Words words;
    Documents found;
  };
  // A stored document with the words of a key. Its doubt is 0 where its text says that it has the key, and
  // grows by the chance that others stand at its place: 1 for such a text in a file that is read again, 2 for
  // any other one there, and 3 for one elsewhere.
  struct Candidate {
    int doubt;
    std::int32_t docid;
    auto operator<=>(const Candidate&) const = default;
  };
  // What stands at the place of a stored document now.
  struct Stored {
    bool isHere = false;  // its file is read again
    std::string key;
    std::optional<Words> words;  // of that key, where no other document can stand
  };

  std::int32_t find(const FynView& reader, std::uint32_t at) {
    const std::string text = keyOf(database_, reader, field_);
    Key& key = keys_[text] = {};
    const bool isKey = !text.empty() && text.find(quote_) == text.npos;
    if (isKey && FynSucceeds([&] { return search(text, key); })) return 1;
    database_.handler().internal(191, fieldName(), file_, at);
    return 0;
  }

  // Leaves the documents whose keys have no further words. That takes a way through the dictionary, but not
  // for a key that is where the only document with its words was: then it is believed to be that one.
  VykMsg* compareLengths() {
    std::unordered_map<std::int32_t, std::size_t> lengths;
    for (const auto& [text, key] : keys_) {
      if (key.found.size() == 1 && read(key.found[0]).key == text) continue;
      for (const std::int32_t docid : key.found) lengths[docid] = 0;
    }
    if (lengths.empty()) return nullptr;
    const auto documents = std::views::keys(lengths);
    FynStoredRemovals stored(database_.index(), nullptr, {}, {documents.begin(), documents.end()});
    VykMsg* cause = nullptr;
    while (!(cause = stored.nextWord()) && !stored.key().empty()) {
      const bool isWord = stored.key() > FynInvFile::listKey(255);
      const posting* found = nullptr;
      while (!(cause = stored.next(found)) && found) lengths[found->doc] += isWord && found->field == field_;
      if (cause) break;
    }
    for (auto& [text, key] : keys_) {
      std::erase_if(key.found, [&](std::int32_t docid) {
        return lengths.contains(docid) && lengths[docid] != key.words.size();
      });
    }
    return cause;
  }

  std::int32_t store(const FynView& reader, std::uint32_t at) {
    const std::string text = keyOf(database_, reader, field_);
    const Key& key = keys_[text];
    std::vector<Candidate> found;
    for (const std::int32_t docid : key.found) {
      if (database_.locations().isTouched(docid)) continue;
      const Stored& stored = read(docid);
      // A text elsewhere may tell another key with the same words.
      if (stored.key == text) {
        found.push_back({stored.isHere, docid});
      } else if (knowsFields_ && stored.words != key.words) {
        found.push_back({3 - stored.isHere, docid});
      }
    }
    std::ranges::sort(found);
    // Searches don't see yet what this transaction has added.
    if ((found.size() > 1 && found[1].doubt == 0) || database_.session.newKeys.contains(text)) {
      database_.handler().internal(187, text, fieldName(), file_);
      return 0;
    }
    std::int32_t result = 0;
    if (found.empty()) {
      result = database_.indexRecord(reader, 0);
      if (result < 1) database_.handler().internal(184, file_, at);
    } else {
      result = replace(found.front(), reader, at);
    }
    if (result > 0) database_.session.newKeys.insert(text);
    return result;
  }

  std::int32_t replace(const Candidate& old, const FynView& reader, std::uint32_t at) {
    const FynView before = old.doubt > 0 ? FynView() : textOf(old.docid);  // or others may stand there
    const std::int32_t result = database_.reindexRecord(before, reader, old.docid);
    if (result < 1) database_.handler().internal(186, result, file_, at);
    return result;
  }

  int removeRest() {
    std::vector<std::uint32_t> containers;
    for (const auto& [name, isThis] : names_) {
      if (isThis && !database_.locations().containers().lookupPadded(name, containers)) return -1;
    }
    for (const std::uint32_t container : containers) {
      for (const std::int32_t docid : database_.locations().documentsIn(container)) {
        if (!database_.locations().isTouched(docid) && database_.deindexRecord({}, docid) != 1) return -1;
      }
    }
    return 1;
  }

  // Documents may have been added under another name of it.
  bool isThisFile(std::string_view name) {
    const auto [known, isNew] = names_.try_emplace(std::string(name));
    const auto pathOf = [this](std::string_view of) { return FynContainer::resolve(database_, of); };
    std::error_code none;
    if (isNew) known->second = std::filesystem::equivalent(pathOf(name).view(), pathOf(file_).view(), none);
    return known->second;
  }

  FynView textOf(std::int32_t docid) {
    return database_.openDocView(docid, FynRecordMixin::PROTOCOL, "FYN_ASCII_POL");
  }

  // Once for all keys: each one without words asks for every document that has none there.
  const Stored& read(std::int32_t docid) {
    const auto [known, isNew] = stored_.try_emplace(docid);
    Stored& stored = known->second;
    if (!isNew) return stored;
    const FynView document = textOf(docid);
    stored.isHere = start_ == 0 && isThisFile(FynRecordKeys::nameIn(placeOf(docid).cntnr()));
    stored.key = keyOf(database_, document, field_);
    if (stored.isHere || !isAtItsPlace(document)) return stored;
    FynQueryExpression query;
    if (VykResultCode(readWords(stored.key, query, stored.words.emplace()))) stored.words.reset();
    return stored;
  }

  FynRecordKeys placeOf(std::int32_t docid) {
    FynRecordKeys keys(&database_.handler());
    database_.locations().find(docid, keys);
    return keys;
  }

  // Whether some document begins where it did, behind the end of another. Nobody can tell that of other
  // formats, and where the file is away.
  bool isAtItsPlace(const FynView& document) {
    FynRecordKeys place(&database_.handler());
    if (document) document.as<FynRecordMixin>()->getStorageKeys(place);
    const std::uint32_t start = place.recNumber(0);
    if (FynRecordKeys::nameIn(place.recordClass()) != keyedClass || start == 0) return true;
    // No document is shorter than that.
    const auto before = std::min(start, static_cast<std::uint32_t>(FynSystemString(endTagLine).length()) + 4);
    place.setRecNumbers({start - before, 0});
    const FynView end = database_.openReader(place, 0);
    return end && end.as<FynRecordMixin>()->getStorageKeys(place) && place.recNumber(1) == before;
  }

  VykMsg* readWords(const std::string& text, FynQueryExpression& query, Words& words) {
    FynSearcher& searcher = database_.searcher();
    if (VykMsg* cause = searcher.readQuery(quote_ + text + quote_, FynQueryParser::searching, query))
      return cause;
    takeWords(query, words);
    for (std::string& word : words) {
      if (VykMsg* cause = database_.languageSystem().sortableKey(std::string(word), word, fynLongestKey))
        return cause;
    }
    if (FynMemoryIndexer::knowsPlaces(database_.schema().indexSize())) return nullptr;
    // Without places a field has each word once, and there are no phrases.
    std::ranges::sort(words);
    words.erase(std::unique(words.begin(), words.end()), words.end());
    if (query.kind == FynQueryExpression::chain) query.kind = FynQueryExpression::all;
    return nullptr;
  }

  // The documents whose keys have these words, with others or without.
  VykMsg* search(const std::string& text, Key& key) {
    FynQueryExpression query;
    if (VykMsg* cause = readWords(text, query, key.words)) return cause;
    if (key.words.empty() && wordless_) {
      key.found = *wordless_;
      return nullptr;
    }
    if (key.words.empty()) {
      // As "The Who": all others have some word.
      const FynKeyRangeMatcher::Bound none;
      query = FynQueryExpression(FynQueryExpression::without);
      query.parts.emplace_back(FynQueryExpression::everything);
      if (knowsFields_)
        query.parts.emplace_back(FynQueryExpression::words).matcher =
            std::make_shared<FynKeyRangeMatcher>(database_.languageSystem(), none, none);
    }
    query.setFields(FynFieldSet().set(knowsFields_ ? static_cast<std::size_t>(field_) : 1));
    // Nobody stops this search: what it doesn't find would be added a second time.
    FynDynArrayPointer hits;
    if (VykMsg* cause = database_.searcher().collect(query, FynInterrupt(), hits)) return cause;
    FynDynArrayReader reader(*hits);
    while (const auto* hit = static_cast<const FynHit*>(reader.next())) {
      const auto docid = static_cast<std::int32_t>(hit->document);
      if (!database_.locations().isTouched(docid)) key.found.push_back(docid);  // the others are replaced
    }
    if (key.words.empty()) wordless_ = key.found;
    return nullptr;
  }

  const VykString& fieldName() { return database_.fields()[static_cast<std::size_t>(field_) - 1].name; }

  FynClientDatabase& database_;
  std::string_view file_;
  std::uint32_t start_;
  std::int32_t field_;
  const bool knowsFields_ = database_.schema().indexSize() != FynMemoryIndexer::tiny;
  const std::string quote_{FynSystemString(phraseLine).view()};
  std::unordered_map<std::string, Key> keys_;  // of the file
  std::unordered_map<std::int32_t, Stored> stored_;
  std::optional<Documents> wordless_;  // those without a word in their keys
  // Of the files with documents that were found, and whether it is this one.
  std::map<std::string, bool> names_{{std::string(file_), true}};
};

}  // namespace

int sAddFileByKeyDB(sTRANStag* transaction, const char* file) {
  return FynWithTransaction(transaction, [&](FynClientDatabase& database) {
    FynDocumentFile found;
    if (!file || !FynFindFile(*transaction, database, file, 180, found)) return 0;
    return KeyedDocuments(database, file, 0).add(found.length);
  });
}

int sAddFileIntoByKeyDB(sTRANStag* transaction, const char* container, const char* source) {
  return FynWithTransaction(transaction, [&](FynClientDatabase& database) {
    return FynAddAppended(*transaction, database, container, source, {189, 189, 188},
                          [&](std::uint32_t start, std::uint32_t end) {
                            return KeyedDocuments(database, container, start).add(end);
                          });
  });
}
