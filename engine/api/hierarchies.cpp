// Hierarchies: tables of contents over the documents of a database, and searching below one of their entries.
#include <cstring>

#include "engine/api/boundary.h"
#include "engine/fynheirfile.h"

namespace {

// Reported for each hierarchy alike, not worked out from its entries.
constexpr int deepestShown = 7;

// Runs a function on an open hierarchy.
template <typename Function>
int withHierarchy(sHierarchy* handle, Function&& function) noexcept {
  // A null handle and a closed hierarchy give 0, the same answer as a function that returns false.
  // Callers cannot tell these cases apart by the result.
  return FynCall(0, [&] { return handle && handle->isOpen() ? static_cast<int>(function(*handle)) : 0; });
}

int fillStatus(std::string_view name, sHEIRSTATtag* status) {
  if (!status) return 0;
  FynPut(status->name, name);
  status->deepestLevel = deepestShown;
  status->reserved = 3;
  status->entrySize = FynHeirFile::entrySize;
  return 1;
}

}  // namespace

// Needs an open database but uses nothing of it. Missing names give -1, as a wrong outline does.
int sCreateHeirDB(sDatabase* handle, const char* outline, const char* file) {
  return FynWithDatabase(handle, -1, [&](FynClientDatabase&) {
    return outline && file ? FynHeirFile::create(outline, file) : -1;
  });
}

int sOpenHeirDB(sDatabase* handle, const char* file, sHEIRtag* hierarchy) {
  return FynWithDatabase(handle, 0, [&](FynClientDatabase& database) {
    FynHeirFile& own = database.session.hierarchy;
    // The database's own hierarchy is meant when no file is given or when the name matches it
    // without regard to case. It is then shared instead of being opened a second time.
    const bool isOwn = own.isOpen() && (!file || own.name().compareTo(file, true) == 0);
    if (!hierarchy || !(isOwn || file)) return 0;
    std::unique_ptr<FynHeirFile> opened;
    if (!isOwn) {
      // Held by a unique_ptr until the end, so a file that fails to open leaves nothing behind.
      opened = std::make_unique<FynHeirFile>();
      if (!opened->open(file)) {
        database.handler().internal(1146, file, database.name());
        return 0;
      }
    }
    FynPut(hierarchy->name, isOwn ? own.name() : VykString(file));
    // The own hierarchy stays with the session, while any other now belongs to the caller, who
    // must pass it to sCloseHeirDB.
    hierarchy->handle = isOwn ? &own : opened.release();
    hierarchy->numEntries = static_cast<int>(hierarchy->handle->count());
    return 1;
  });
}

int sCloseHeirDB(sHierarchy* hierarchy) {
  // A kept hierarchy, such as the one of a session, is left open, yet the call still returns 1.
  if (hierarchy && !hierarchy->isKept()) delete hierarchy;
  return int{hierarchy != nullptr};
}

// Reads the entry under the cursor without moving it. The text buffer must hold the whole text and
// one more character, as no capacity is passed; each of the three targets may be null.
int sFetchSibHeirDB(sHierarchy* handle, short level, char* text, int* first, int* last) {
  return withHierarchy(handle, [&](FynHeirFile& hierarchy) {
    const FynHeirFile::Entry* entry = hierarchy.current(level);
    if (!entry) return false;
    if (text) FynPut(text, entry->text().size() + 1, entry->text());
    if (first) *first = entry->firstDocument();
    if (last) *last = entry->lastDocument();
    return true;
  });
}

// Returns the current entry and then steps on. The result is that of the fetch, so the last
// sibling still gives 1 and only the following call gives 0.
int sGetSibHeirDB(sHierarchy* handle, short level, char* text, int* first, int* last) {
  const int result = sFetchSibHeirDB(handle, level, text, first, last);
  withHierarchy(handle, [level](FynHeirFile& hierarchy) { return hierarchy.next(level); });
  return result;
}

// Supports an absolute position, counted from 0, and a single step forward. Anything else reports
// 1089 and does not touch the cursor.
int sSeekSibHeirDB(sHierarchy* handle, short level, int whence, int offset) {
  return withHierarchy(handle, [&](FynHeirFile& hierarchy) {
    if (whence == QOSEEK_SET) return hierarchy.seek(level, offset);
    if (whence == QOSEEK_CUR && offset == 1) return hierarchy.next(level);
    sMessage(fynInternal, 1089, whence);
    return false;
  });
}

int sTellAbsHeirDB(sHierarchy* handle, short level) {
  return withHierarchy(handle, [level](FynHeirFile& hierarchy) {
    const FynHeirFile::Entry* entry = hierarchy.current(level);
    // Entries are numbered from 1, which leaves 0 free for a level without a current entry.
    return entry ? entry->number : 0;
  });
}

int sSetCurrentHeirDB(sHierarchy* handle, int entry) {
  return withHierarchy(handle, [entry](FynHeirFile& hierarchy) {
    return hierarchy.seekEntry(static_cast<std::uint32_t>(entry));
  });
}

// Returns the level of the deepest entry that covers the document, 0 if there is none, and leaves
// the cursor there for sFetchSibHeirDB.
int sFindHeirDB(sHierarchy* handle, int docid) {
  return withHierarchy(handle, [docid](FynHeirFile& hierarchy) { return hierarchy.find(docid); });
}

// The name is only copied into the status and not looked up, so a result of 1 does not show that
// such a hierarchy exists.
int sFindHeirListMDB(sDatabase* handle, const char* name, sHEIRSTATtag* status) {
  return FynWithDatabase(handle, 0, [&](FynClientDatabase&) { return name ? fillStatus(name, status) : 0; });
}

int sStatHeirMDB(sHierarchy* handle, sHEIRSTATtag* status) {
  return withHierarchy(handle,
                       [status](FynHeirFile& hierarchy) { return fillStatus(hierarchy.name(), status); });
}

int sAddCurToDomainDB(sDatabase* handle, sHierarchy* hierarchy, short level) {
  return FynWithDatabase(handle, -1, [&](FynClientDatabase& database) {
    const FynHeirFile::Entry* entry = hierarchy ? hierarchy->current(level) : nullptr;
    if (!entry) return -1;
    // The entry's number doubles as the id in the domain, which is what sDelFromDomainDB expects
    // later.
    const auto id = static_cast<std::int32_t>(entry->number);
    database.session.domain.add({id, entry->firstDocument(), entry->lastDocument()});
    return id;
  });
}

int sDelFromDomainDB(sDatabase* handle, sHierarchy*, int id) {
  // The comma drops the result of remove, so 1 comes back even for an id that was not in the
  // domain.
  return FynWithDatabase(handle, 0,
                         [id](FynClientDatabase& database) { return database.session.domain.remove(id), 1; });
}
