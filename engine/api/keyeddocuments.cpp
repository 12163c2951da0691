// Adding documents by a key: one that is there already is replaced.
#include <algorithm>
#include <filesystem>
#include <functional>
#include <iterator>
#include <limits>
#include <optional>
#include <ranges>
#include <set>
#include <string>
#include <unordered_map>

#include "documents/components/fyncontainer.h"
#include "documents/framework/fynviewclass.h"
#include "engine/api/documentfiles.h"
#include "engine/fynnextword.h"
#include "index/fynindexwords.h"
#include "platform/fynhost.h"

namespace {

constexpr std::string_view keyedClass = "FynStddoc";  // the one whose documents have fields of their own

// The last field that is marked as one; 0 when there is none. Where it isn't indexed nothing finds it.
std::int32_t keyField(FynClientDatabase& database) {
  const std::span<const FynField> fields = database.fields();
  std::int32_t number = 0;
  for (std::size_t i = 0; i < fields.size(); ++i) {
    if (fields[i].key) number = fields[i].indexed ? static_cast<std::int32_t>(i) + 1 : 0;
  }
  return number;
}

// What stands in the field, in canonical form and without blanks around it.
std::string keyOf(FynClientDatabase& database, const FynView& document, std::int32_t field) {
  const FynView view =
      FynViewClass::CreateViewOn(&database.handler(), FynVykRecordMixin::PROTOCOL, "FYN_ASCII_POL", document);
  auto* record = view.as<FynVykRecordMixin>();
  FynTextBuffer piece(256), key;
  std::uint32_t position = 0;
  for (std::int32_t at = field; record && record->read(piece, at, position) > 0 && at == field;)
    key.put(piece.view());
  key.position(0);
  if (!FynSucceeds([&] { return database.languageSystem().canonize(key); })) return {};
  constexpr std::string_view blanks = " \t\r\n";
  const std::string_view text = key.view();
  const std::size_t begin = text.find_first_not_of(blanks);
  return begin == text.npos ? std::string()
                            : std::string(text.substr(begin, text.find_last_not_of(blanks) + 1 - begin));
}

class KeyedDocuments {
 public:
  KeyedDocuments(FynClientDatabase& database, std::string_view file, std::uint32_t start)
      : database_(database),
        file_(file),
        path_(FynContainer::resolve(database, file)),
        start_(start),
        field_(keyField(database)) {}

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
    const int result =
        FynAddDocuments(database_, file_, keys, end,
                        [this](const FynView& reader, std::uint32_t at) { return addOne(reader, at); });
    return result == 1 && !knowsFields_ ? removeRest() : result;
  }

 private:
  // A document, and the key that its text has now.
  struct Stored {
    std::int32_t docid;
    std::string key;
    bool isReadAgain;  // with its file: it may have had another key when it was indexed
  };

  std::int32_t addOne(const FynView& reader, std::uint32_t at) {
    const std::string key = keyOf(database_, reader, field_);
    std::vector<Stored> same;
    if (!find(key, same)) {
      database_.handler().internal(191, name(), file_, at);
      return 0;
    }
    // Searches don't see yet what this transaction has added.
    if (same.size() > 1 || database_.session.newKeys.contains(key)) {
      database_.handler().internal(187, key, name(), file_);
      return 0;
    }
    std::int32_t result = 0;
    if (same.empty()) {
      result = database_.indexRecord(reader, 0);
      if (result < 1) database_.handler().internal(184, file_, at);
    } else {
      result = replace(same[0].docid, reader, at, same[0].isReadAgain || same[0].key != key);
    }
    if (result > 0) database_.session.newKeys.insert(key);
    return result;
  }

  // The smallest index can't tell which key a text had before it changed, and so may not have found it. Then
  // the same document was added anew, or has left the file.
  int removeRest() {
    std::vector<std::int32_t> documents;
    if (!findStored(documents)) return -1;
    for (const std::int32_t docid : documents) {
      if (database_.locations().isTouched(docid) || !isReadAgain(docid)) continue;
      if (database_.deindexRecord({}, docid) != 1) return -1;
    }
    return 1;
  }

  // What the database has of the file; false when that can't be told.
  bool findStored(std::vector<std::int32_t>& documents) {
    std::vector<std::uint32_t> files;
    for (const std::string& name : names_) {
      if (!database_.locations().containers().lookupPadded(name, files)) return false;
    }
    for (const std::uint32_t file : files) {
      std::ranges::copy(database_.locations().documentsIn(file), std::back_inserter(documents));
    }
    return true;
  }

  std::int32_t replace(std::int32_t docid, const FynView& reader, std::uint32_t at, bool isEdited) {
    const FynView before = database_.openDocView(docid, FynRecordMixin::PROTOCOL, "FYN_ASCII_POL");
    if (!before) {
      const FynRecordKeys keys = keysOf(docid);
      database_.handler().internal(185, docid, FynRecordKeys::nameIn(keys.app()),
                                   FynRecordKeys::nameIn(keys.cntnr()));
      return 0;
    }
    const std::int32_t result = database_.reindexRecord(before, reader, docid, isEdited);
    if (result < 1) database_.handler().internal(186, result, file_, at);
    return result;
  }

  FynRecordKeys keysOf(std::int32_t docid) {
    FynRecordKeys keys(&database_.handler());
    database_.locations().find(docid, keys);
    return keys;
  }

  // Whether the file of a document is being read again: its text may have changed since it was indexed.
  bool isReadAgain(std::int32_t docid) {
    const FynRecordKeys keys = keysOf(docid);
    const VykString its = FynContainer::resolve(database_, keys.cntnr());
    std::error_code none;
    return keys.recNumber(0) >= start_ && std::filesystem::equivalent(its.view(), path_.view(), none);
  }

  // Those of the index, which has no stop words.
  bool wordsOf(std::string_view key, std::multiset<std::string>& words) {
    std::string word;
    for (std::size_t position = 0; position < key.size();) {
      const auto next = [&] {
        return FynNextWord(database_.languageSystem(), key, position, database_.searcher().scanFlags(), word);
      };
      if (!FynSucceeds(next)) return false;
      for (const auto part : std::views::split(word, '\0')) {
        if (!part.empty()) words.emplace(part.begin(), part.end());
      }
    }
    return true;
  }

  // Of all these documents in one way through the dictionary. Lists that can't have any of them are not read.
  VykMsg* readKeyLengths(std::vector<std::int32_t> documents) {
    std::erase_if(documents, [this](std::int32_t docid) { return !keyLengths_.try_emplace(docid).second; });
    if (documents.empty()) return nullptr;
    std::ranges::sort(documents, std::greater<>());
    const FynFieldSet field = FynFieldSet().set(static_cast<std::size_t>(field_));
    FynIndexWords words(database_.index());
    VykMsg* cause = words.next();
    for (; !cause && !words.key().empty(); cause = words.next()) {
      std::unique_ptr<FynPostingList> list;
      if ((cause = database_.index().postings(words.value(), nullptr, list))) break;
      auto wanted = std::ranges::lower_bound(documents, list->value().first.doc, std::greater<>());
      while (wanted != documents.end() && *wanted >= list->value().last.doc) {
        if ((cause = list->seek(*wanted))) return cause;
        const std::int32_t docid = list->document();
        // Those between them have no such word.
        const auto most = std::min<std::ptrdiff_t>(*wanted - docid, documents.end() - wanted);
        wanted = std::lower_bound(wanted, wanted + most, docid, std::greater<>());
        if (wanted == documents.end() || *wanted != docid) continue;
        std::int32_t count = 0;
        if ((cause = list->count(field, std::numeric_limits<std::int32_t>::max(), count))) return cause;
        if (count > 0) keyLengths_[docid] += count;
        ++wanted;
      }
    }
    return cause;
  }

  void read(std::int32_t docid, std::vector<Stored>& documents) {
    if (database_.locations().isTouched(docid)) return;
    const FynView document = database_.openDocView(docid, FynRecordMixin::PROTOCOL, "FYN_ASCII_POL");
    documents.push_back(
        {docid, document ? keyOf(database_, document, field_) : std::string(), isReadAgain(docid)});
    if (documents.back().isReadAgain) names_.emplace(FynRecordKeys::nameIn(keysOf(docid).cntnr()));
  }

  // The documents whose keys have these words, with others or without.
  bool findWords(const std::string& key, std::vector<Stored>& found) {
    const VykString quote = FynSystemString(phraseLine);
    FynQueryExpression query;
    FynDynArrayPointer hits;
    const std::string text = std::string(quote.view()) + key + std::string(quote.view());
    if (!FynSucceeds([&] { return database_.searcher().readQuery(text, FynQueryParser::searching, query); }))
      return false;
    if (query.kind == FynQueryExpression::ignored || query.kind == FynQueryExpression::nothing) return false;
    // Without places there are no phrases. Which document it is shows in the text.
    const bool knowsPlaces = FynMemoryIndexer::knowsPlaces(database_.schema().indexSize());
    if (!knowsPlaces && query.kind == FynQueryExpression::chain) query.kind = FynQueryExpression::all;
    query.setFields(FynFieldSet().set(knowsFields_ ? static_cast<std::size_t>(field_) : 1));
    // Nobody stops this search: what it doesn't find would be added a second time.
    if (!FynSucceeds([&] { return database_.searcher().collect(query, FynInterrupt(), hits); })) return false;
    FynDynArrayReader reader(*hits);
    while (const auto* hit = static_cast<const FynHit*>(reader.next())) {
      read(static_cast<std::int32_t>(hit->document), found);
    }
    return true;
  }

  // Those whose keys have no words, such as "The Who": no search finds them.
  bool findWordless(std::vector<Stored>& found) {
    FynLocations& all = database_.locations();
    if (!wordless_) {
      std::vector<std::int32_t> documents;
      for (std::int32_t docid = all.first(); docid > 0; docid = docid < all.last() ? all.step(docid, 1) : 0) {
        documents.push_back(docid);
      }
      if (knowsFields_ && !FynSucceeds([&] { return readKeyLengths(documents); })) return false;
      wordless_.emplace();
      for (const std::int32_t docid : documents) {
        if (!knowsFields_ || keyLengths_[docid] == 0) read(docid, *wordless_);
      }
      // Nobody can tell whether the others have a key at all.
      std::erase_if(*wordless_,
                    [](const Stored& stored) { return stored.key.empty() && !stored.isReadAgain; });
    }
    std::ranges::copy_if(*wordless_, std::back_inserter(found),
                         [&all](const Stored& stored) { return !all.isTouched(stored.docid); });
    return true;
  }

  // The documents with that key; false when it can't be looked for.
  bool find(const std::string& key, std::vector<Stored>& found) {
    std::multiset<std::string> words;
    if (key.empty() || key.find(FynSystemString(phraseLine).view()) != key.npos) return false;
    if (!wordsOf(key, words)) return false;
    if (!(words.empty() ? findWordless(found) : findWords(key, found))) return false;
    // Which one it is shows in the text. Where that has changed, or may have, only the index knows.
    const auto isOther = [&key](const Stored& stored) { return stored.key != key; };
    const auto isEdited = [&](const Stored& stored) {
      std::multiset<std::string> now;
      return stored.isReadAgain || !wordsOf(stored.key, now) || !std::ranges::includes(now, words);
    };
    std::erase_if(
        found, [&](const Stored& stored) { return isOther(stored) && !(knowsFields_ && isEdited(stored)); });
    const bool isOne = found.size() == 1 && !isOther(found[0]);
    if (isOne || !knowsFields_ || std::ranges::none_of(found, isEdited)) return true;
    std::vector<std::int32_t> documents;
    const auto isKnown = [this](const Stored& stored) { return keyLengths_.contains(stored.docid); };
    // The keys of all others in the file will be asked for, too.
    if (start_ == 0 && !std::ranges::all_of(found, isKnown)) findStored(documents);
    for (const Stored& stored : found) documents.push_back(stored.docid);
    if (!FynSucceeds([&] { return readKeyLengths(std::move(documents)); })) return false;
    std::erase_if(found,
                  [&](const Stored& stored) { return keyLengths_[stored.docid] != std::ssize(words); });
    // A stop word makes no difference there. Surest is a text with the key where no file is read again, then
    // one where it is, and then any that is read again.
    const auto doubtOf = [&isOther](const Stored& stored) {
      return isOther(stored) ? 3 - stored.isReadAgain : int{stored.isReadAgain};
    };
    if (found.size() > 1 && std::ranges::count(found, 0, doubtOf) < 2) {
      found = {*std::ranges::min_element(
          found, {}, [&](const Stored& stored) { return std::pair(doubtOf(stored), stored.docid); })};
    }
    return true;
  }

  const VykString& name() { return database_.fields()[static_cast<std::size_t>(field_) - 1].name; }

  FynClientDatabase& database_;
  std::string_view file_;
  std::set<std::string> names_{std::string(file_)};  // those that the database is known to have for it
  VykString path_;                                   // by which the system knows it
  std::uint32_t start_;
  std::int32_t field_;
  // The smallest index doesn't know in which field a word stands.
  const bool knowsFields_ = database_.schema().indexSize() != FynMemoryIndexer::tiny;
  // These are read when they are needed.
  std::unordered_map<std::int32_t, std::int32_t> keyLengths_;  // in words
  std::optional<std::vector<Stored>> wordless_;                // the documents without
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
