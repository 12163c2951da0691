/*
 * Passes a document's text to an indexer and carries over what the indexer hasn't taken yet. The
 * constructor notes which fields are indexed; `indexContents` then reads pieces from the record
 * below, skips the other fields and gathers the rest in `text`. That rest belongs to one field at
 * a time, so it is finished before a new field begins and at the end.
 */
#include "documents/components/fynindexcontents.h"

#include <string_view>

#include "documents/components/fyndatabaseinfo.h"
#include "documents/framework/fynindexermixin.h"
#include "platform/fynerrorhandler.h"

namespace {

constexpr std::int32_t pieceSize = 32768;
// What may stay of a text until more of it has come.
constexpr std::int32_t longestRest = 65536;

}  // namespace

FynIndexContents::FynIndexContents(FynErrorHandler* handler, const FynView& lower)
    : FynObject(handler), lower_(lower), record_(lower.as<FynVykRecordMixin>()) {
  FynDatabaseInfo* const database = lower_->dbhandle();
  if (!record_ || !database) {
    handler->internal(record_ ? 4226 : 4228);
    created(false);
    return;
  }
  // Fields count from 1, so bit 0 stays unset and at most 255 fields fit; `isIndexed` is false for
  // those beyond.
  std::size_t number = 0;
  for (const FynField& field :
       database->fields().first(std::min(database->fields().size(), indexed_.size() - 1))) {
    indexed_[++number] = field.indexed;
  }
}

void* FynIndexContents::asProtocol(const char* protocol) {
  return std::string_view(protocol) == PROTOCOL ? static_cast<FynIndexContentsMixin*>(this) : nullptr;
}

std::int32_t FynIndexContents::indexContents(std::int32_t docid, FynIndexerMixin& indexer, int mode) {
  FynTextBuffer piece(pieceSize), text;  // as it is read, and what is to be indexed
  std::int32_t field = 0, textField = 0, count;
  std::uint32_t position = 0;
  if (piece.capacity() < pieceSize) return -1;  // without room the text would seem to have ended
  // The position the indexer leaves in `text` says how much it has taken; that much is cut off at
  // the front. `whole` tells it that nothing more follows.
  const auto index = [&](bool whole) {
    text.position(0);
    if (indexer.indexText(docid, textField, mode, whole, text) < 0) return false;
    return !text.erase(0, text.position());
  };
  while ((count = record_->read(piece, field, position)) > 0) {
    if (field != textField) {
      // `textField` must still be the old field here, or the rest would be indexed under the new
      // one.
      if (text.length() > 0 && !index(true)) return -1;
      textField = field;
    }
    if (!isIndexed(field)) continue;
    if (text.length() == 0) {
      text.swap(piece);
      // After the swap `piece` has the other buffer, which may be too small for the next read.
      if (piece.capacity() < pieceSize && piece.reserve(pieceSize)) return -1;
    } else {
      text.position(text.length());
      if (text.put(piece.view())) return -1;
    }
    if (!index(false) || (text.length() > longestRest && !index(true))) return -1;
  }
  return count < 0 || (text.length() > 0 && !index(true)) ? -1 : 1;
}
