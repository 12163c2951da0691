// How documents go into a database, out of it, and are opened.
#include <string>

#include "database/idb.h"
#include "documents/framework/fynrecordclass.h"
#include "platform/fynhost.h"

// Lets a document be changed only once while its mark stands: a second change of the same id is
// refused with a warning. `failure` is the number of the message for a mark that can't be set, so
// that the log tells which caller it was.
bool iDB::touch(std::int32_t docid, std::int32_t failure) {
  if (locations().isTouched(docid)) {
    handler().internal(2876, docid);
    handler().warning(FynSystemString(handledLine).view(), docid);
    return false;
  }
  if (locations().touch(docid)) return true;
  handler().internal(failure, docid);
  return false;
}

// Makes the indexer at the first change and keeps it for the following ones. The interrupt is
// stored beside it because the indexer gets a pointer to it, so it must not be replaced while the
// indexer lives.
bool iDB::makeIndexer() {
  if (open_->indexer) return true;
  open_->interrupt = client_.interrupt();
  const FynMemoryIndexer::Options options = {
      .indexSize = schema().indexSize(), .stem = schema().isIndexStemming(), .decompound = decompounds()};
  open_->indexer = std::make_unique<FynMemoryIndexer>(index(), languageSystem(), options, &*open_->interrupt);
  if (open_->indexer->created()) return true;
  // Line by line the callers test only the pointer, so an indexer that was not fully created must
  // not stay.
  open_->indexer.reset();
  handler().warning("Not enough memory for indexing.");
  return false;
}

// A view that can't give its contents to an indexer is turned into an empty one. Callers therefore
// test the view alone before they use the mixin.
FynView iDB::indexView(const FynView& reader, std::int32_t docid, std::int32_t failure) {
  FynView view = FynViewClass::CreateViewOn(&handler(), FynIndexContentsMixin::PROTOCOL,
                                            "FYN_ASCII_POL/FYN_INDEX_POL", reader);
  if (view.as<FynIndexContentsMixin>()) return view;
  handler().internal(failure, docid, path_);
  return {};
}

// Returns the id on success, 0 when the document is refused before anything reaches the indexer,
// and -1 when something fails after the id was touched. After -1, nothing here takes back what was
// already done. A `docid` of 0 asks for the next free id.
std::int32_t iDB::indexRecord(const FynView& reader, std::int32_t docid) {
  if (docid != 0 && locations().has(docid)) {
    handler().internal(1910, docid);
    return 0;
  }
  const std::int32_t highest = locations().highestId();
  if (docid == 0) {
    // At the highest possible id, adding one would leave the range.
    if (highest < 0 || highest == FynDocumentWalk::highest) {
      handler().internal(highest < 0 ? 1911 : 2880, path_);
      return 0;
    }
    docid = highest + 1;
  }
  // Only an id up to the highest can have postings left from an earlier document. With 7 as the
  // highest, a new document gets 8 and skips the removal, while an unused 5 asked for by the
  // caller goes through it.
  const bool mayHaveBeenUsed = index().deletions() == FynInvFile::withPostingsLeft && docid <= highest;
  const FynView view = indexView(reader, docid, 65);
  if (!view || !touch(docid, 2877)) return 0;
  if (!makeIndexer()) return -1;
  if (mayHaveBeenUsed) open_->indexer->removeStored(docid);  // what is left of another document

  // The indexer counts over all its documents, so the length of this one is a difference: 120
  // before and 150 after make 30.
  const std::int32_t before = open_->indexer->wordsAdded();
  const std::int32_t result =
      view.as<FynIndexContentsMixin>()->indexContents(docid, *open_->indexer, FynIndexerMixin::add);
  if (result < 0) handler().internal(1912, docid, path_);
  if (result == 0) handler().warning(FynSystemString(nothingToIndexLine).view());
  // A document without words fails as well, since its id is touched by now.
  if (result <= 0) return -1;
  if (!storeLocation(reader, open_->indexer->wordsAdded() - before, docid)) {
    handler().internal(1913, path_);
    return -1;
  }
  // Encrypting comes last, after the text has been read.
  if (!encrypt(reader)) {
    handler().internal(1546, docid, path_);
    return -1;
  }
  showProgress();
  return docid;
}

// The reader may be empty, as when the file is lost; the stored postings then tell what to remove.
// Returns 1 on success, 0 if refused, -1 if it fails on the way.
std::int32_t iDB::deindexRecord(const FynView& reader, std::int32_t docid) {
  // An id that was already handled counts as there, so that `touch` can report it. An unknown id
  // gives 0 without a message.
  const bool wasThere = locations().has(docid) || locations().isTouched(docid);
  if (!wasThere || !touch(docid, 2878)) return 0;
  if (!makeIndexer()) return -1;
  const FynView view = reader ? indexView(reader, docid, 66) : FynView();
  // `takeOut` reads the old text, so it has to be decrypted first.
  if (view && !decrypt(reader)) {
    handler().internal(67, docid, path_);
    return -1;
  }
  if (!takeOut(view, docid) || !removeLocation(docid)) {
    handler().internal(1914, docid, path_);
    return -1;
  }
  // The record itself goes last, because `takeOut` still needs its text.
  if (view && !reader.as<FynRecordMixin>()->remove()) {
    handler().internal(68, docid, path_);
    return -1;
  }
  showProgress();
  return 1;
}

std::int32_t iDB::reindexRecord(const FynView& before, const FynView& after, std::int32_t docid) {
  if (!locations().has(docid) || !touch(docid, 2879)) return 0;
  // With the same record on both sides, the old reader would deliver the new words, and the wrong
  // ones would be taken out. An empty old view makes `takeOut` go by the stored postings.
  const bool hasOldText = before && !isSameRecord(before, after);
  const FynView oldView = hasOldText ? indexView(before, docid, 69) : FynView();
  const FynView newView = indexView(after, docid, 70);
  if (!newView) {
    // Nothing has changed yet, so the mark is taken back and the document can be tried again.
    locations().untouch(docid);
    return 0;
  }
  if (!makeIndexer()) return -1;
  if (before && !decrypt(before)) {
    handler().internal(1547, docid, path_);
    return -1;
  }
  if (!takeOut(oldView, docid)) {
    handler().internal(1916, docid, path_);
    return -1;
  }
  // The old text may have been edited to as many words. When the flush finds that out, the new one stands in
  // the index, too, so all of the old one goes now. Where the index knows no places, that would cost the way
  // through the dictionary each time, and what such an edit has left stays.
  if (FynMemoryIndexer::knowsPlaces(schema().indexSize())) open_->indexer->removeStored(docid);
  const std::int32_t wordsBefore = open_->indexer->wordsAdded();
  if (newView.as<FynIndexContentsMixin>()->indexContents(docid, *open_->indexer, FynIndexerMixin::add) < 1) {
    handler().internal(1916, docid, path_);
    return -1;
  }
  const std::int32_t length = open_->indexer->wordsAdded() - wordsBefore;
  // The old length and location must go before the new ones are stored under the same id.
  if (!removeLocation(docid) || !storeLocation(after, length, docid)) {
    handler().internal(1917, docid, path_);
    return -1;
  }
  if (!encrypt(after)) {
    handler().internal(1547, docid, path_);
    return -1;
  }
  showProgress();
  return 1;
}

// What a protected database stores of its documents, readers may encrypt.
bool iDB::encrypt(const FynView& document) const {
  // Without an encrypter this succeeds at once, so callers need not ask whether the database is
  // protected.
  return !open_->encrypter || document.as<FynRecordMixin>()->encrypt(*open_->encrypter);
}

bool iDB::decrypt(const FynView& document) const {
  return !open_->encrypter || document.as<FynRecordMixin>()->decrypt(*open_->encrypter);
}

// An old and a new reader of one record see the same text: that of now.
bool iDB::isSameRecord(const FynView& before, const FynView& after) const {
  FynRecordKeys old(&handler()), now(&handler());
  if (!before.as<FynRecordMixin>()->getStorageKeys(old) || !after.as<FynRecordMixin>()->getStorageKeys(now)) {
    // If the keys can't be read, "same" is the careful answer: the old text is then not relied on.
    return true;
  }
  return FynRecordKeys::nameIn(old.cntnr()) == FynRecordKeys::nameIn(now.cntnr()) &&
         old.recNumber(0) == now.recNumber(0);
}

// Where the text was edited to as many words, the flush finds out.
bool iDB::takeOut(const FynView& view, std::int32_t docid) {
  FynMemoryIndexer& indexer = *open_->indexer;
  if (view) {
    const std::int32_t before = indexer.wordsDeleted();
    if (view.as<FynIndexContentsMixin>()->indexContents(docid, indexer, FynIndexerMixin::remove) < 0) {
      return false;
    }
    // If 30 words are stored and the text now gives 28, it was edited, and all that is stored of
    // the document is removed below.
    if (indexer.wordsDeleted() - before == indexer.storedLength(docid)) return true;
  }
  indexer.removeStored(docid);
  return true;
}

// Needs the indexer, which the callers make first. The length goes to the indexer, the storage
// keys to the locations.
bool iDB::storeLocation(const FynView& reader, std::int32_t length, std::int32_t docid) {
  if (VykMsg* cause = open_->indexer->recordIndexed(length, docid)) {
    VykReportTrouble(cause);
    return false;
  }
  FynRecordKeys keys(&handler());
  if (!reader.as<FynRecordMixin>()->getStorageKeys(keys)) {
    handler().internal(72, docid, path_);
    return false;
  }
  return locations().store(docid, keys);
}

bool iDB::removeLocation(std::int32_t docid) {
  VykMsg* cause = open_->indexer->recordRemoved(docid);
  VykReportTrouble(cause);
  // The location stays if the indexer could not record the removal.
  return !cause && locations().remove(docid);
}

void iDB::showProgress() const {
  if (FynSystemYes(noProgressLine)) return;
  const FynMemoryIndexer& indexer = *open_->indexer;
  handler().information(FynSystemString(indexedLine).view(), indexer.wordsAdded() + indexer.wordsDeleted(),
                        indexer.recordsProcessed());
}

FynView iDB::openDocView(std::int32_t docid, const char* protocol, const char* policies) {
  // This is asked before `has`, so a document that was removed in this transaction is reported as
  // touched and not as unknown.
  if (transactionMode() == fynWrite && locations().isTouched(docid)) {
    handler().internal(3152, docid, path_);
    return {};
  }
  if (!locations().has(docid)) {
    handler().internal(1903, docid, path_);
    return {};
  }
  FynRecordKeys keys(&handler());
  // Reached only for an id that `has` knows; if its keys still can't be found, that gets a message
  // of its own.
  if (locations().find(docid, keys)) return openRecordView(keys, protocol, policies, docid);
  handler().internal(1919, docid, path_);
  return {};
}

FynView iDB::openRecordView(const FynRecordKeys& keys, const char* protocol, const char* policies,
                            std::int32_t docid) {
  const FynView reader = openReader(keys, docid);
  return reader ? FynViewClass::CreateViewOn(&handler(), protocol, policies, reader) : FynView();
}

// Reports a failure itself, so `openRecordView` just passes the empty view on.
FynView iDB::openReader(const FynRecordKeys& keys, std::int32_t docid) {
  FynView reader = FynRecordClass::MakeInstance(keys, this, docid, open_->encrypter.get());
  if (!reader) handler().internal(4635);
  return reader;
}
