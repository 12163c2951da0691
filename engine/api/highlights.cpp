// Where the words of a query stand in documents.
#include <algorithm>
#include <cstring>

#include "engine/api/boundary.h"
#include "engine/fynhighlighter.h"

// The handle of the application. Who uses it shares the highlighter, as callbacks may free the handle.
struct sHighlighter {
  std::shared_ptr<FynHighlighter> highlighter;
};

namespace {

using Highlight = FynHighlighter::Highlight;

constexpr int fieldsMask = 0x0f, keepStopWordsFlag = 0x40, displaysAllFlag = 0x80;

// The low four bits choose the fields and two higher ones are switches: 0xC1 gives fields 1 with
// both switches on.
FynDocumentWords::Options optionsOf(int flags) {
  return {static_cast<FynDocumentWords::Fields>(flags & fieldsMask), (flags & keepStopWordsFlag) != 0,
          (flags & displaysAllFlag) != 0};
}

// What the last search of the database found in a document; null without one, with that message.
const FynHighlighter::Highlights* hitsIn(FynClientDatabase& database, int docid, std::int32_t message) {
  // Null has two causes, no highlighter or nothing for this document. Callers tell them apart by
  // asking database.hits().
  FynHighlighter* highlighter = database.hitHighlighter();
  if (!highlighter) database.handler().internal(message);
  return highlighter ? highlighter->inDocument(docid) : nullptr;
}

// Copies a part of a list that the caller has room for: how many that are.
template <typename Source, typename Target, typename Convert>
int copyPart(const Source* source, Target* target, int first, int most, Convert convert) {
  // A missing list gives -1 whatever the other arguments are. With a list, a null target or a
  // negative number gives 0.
  if (!source || !target || first < 0 || most < 0) return source ? 0 : -1;
  // Limiting the start first keeps the subtraction below from wrapping around. Of 10 hits, first 8
  // and most 5 give 2, and first 12 gives 0.
  const auto begin = std::min(static_cast<std::size_t>(first), source->size());
  const auto count = std::min(static_cast<std::size_t>(most), source->size() - begin);
  for (std::size_t i = 0; i < count; ++i) target[i] = convert((*source)[begin + i]);
  return static_cast<int>(count);
}

// Line offset and length are narrowed to 16 bits, so values above 65535 do not survive unchanged.
sHIGHLIGHTtag highlightOf(const Highlight& highlight) {
  const FynTextPlace& at = highlight.textPlace;
  return {highlight.place.field, at.line, at.fieldOffset, static_cast<unsigned short>(at.lineOffset),
          static_cast<unsigned short>(at.length)};
}

}  // namespace

int sNumDocHitsDB(sDatabase* handle, int docid) {
  return FynWithReading(handle, -1, [docid](FynClientDatabase& database) {
    const auto* hits = hitsIn(database, docid, 1046);
    // After a search, a document without hits counts 0; without a search the answer is -1.
    return hits ? static_cast<int>(hits->size()) : database.hits() ? 0 : -1;
  });
}

int sGetDocHitsDB(sDatabase* handle, int docid, sDOCHITtag* target, int first, int count) {
  return FynWithReading(handle, -1, [&](FynClientDatabase& database) {
    const auto* hits = hitsIn(database, docid, 1047);
    // Tested before copyPart, which would turn a missing list into -1 even though a search was
    // made.
    if (!hits && database.hits()) return 0;
    return copyPart(hits, target, first, count, [](const Highlight& hit) {
      // Positions start at 0 in the engine and at 1 for the application.
      return sDOCHITtag{static_cast<unsigned>(hit.place.field),
                        static_cast<unsigned short>(hit.place.position + 1)};
    });
  });
}

// Moves to the next line with a hit and returns the field of that hit, or 0 if there is none to go
// to. The document must be the one whose lines are open, otherwise 2515 is reported.
int sJmpDocDB(sDatabase* handle, int docid) {
  return FynWithReading(handle, -1, [docid](FynClientDatabase& database) {
    FynTextLinesMixin* lines = database.lines();
    if (!lines || lines->docid() != docid) {
      database.handler().internal(2515);
      return -1;
    }
    // Asking for the hits first means that a database without a search gives 0 and no message.
    const auto* hits = database.hits() ? hitsIn(database, docid, 1047) : nullptr;
    if (!hits) return 0;
    // Only lines after the current one count, so repeated calls advance and several hits on one
    // line make a single stop.
    const auto next = std::ranges::find_if(
        *hits, [line = lines->tellLine()](const Highlight& hit) { return hit.textPlace.line > line; });
    if (next == hits->end() || lines->seekLine(QOSEEK_SET, next->textPlace.line) < 0) return 0;
    return next->place.field;
  });
}

int sLocateDocHitsDB(sDatabase* handle, int docid, int field, int, int window, unsigned* position,
                     int* length, int* advanced) {
  return FynWithReading(handle, 1, [&](FynClientDatabase& database) {
    // First steps over the hit of the previous call, so a caller can loop with the same variables.
    // With position 100, length 5 and advanced 20 it goes on from position 105 and advanced 25.
    if (!position || !length || !advanced) return 1;
    *advanced = static_cast<int>(std::int64_t{*advanced} + *length);
    *position += static_cast<unsigned>(*length);
    *length = 0;
    const auto* hits = database.hits() ? hitsIn(database, docid, 1047) : nullptr;
    if (!hits || hits->empty()) return 1;
    // The window began at position minus advanced, so its end stays put from call to call: with a
    // window of 80 the example gives 105 + 80 - 25 = 160.
    const std::int64_t begin = *position, end = begin + window - *advanced;
    for (const Highlight& hit : *hits) {
      const std::int64_t at = hit.textPlace.fieldOffset;
      // The end is exclusive. In the example a hit at 120 moves advanced from 25 to 40 and returns
      // 2, while one at 160 is left to the next piece.
      if (hit.place.field != field || at < begin || at >= end) continue;
      *advanced += static_cast<int>(at - begin);
      *position = static_cast<unsigned>(at);
      *length = hit.textPlace.length;
      return 2;
    }
    // The last hit may reach into the next piece, which begins where this one ends.
    *position = static_cast<unsigned>(end);
    *advanced = window;
    return 1;
  });
}

// Gives null for a missing query or one that cannot be turned into a highlighter. The caller owns
// the handle and frees it with sFreeHighlighter.
sHighlighter* sCreateHighlighterDB(sDatabase* handle, const char* query, int keepStopWords) {
  return FynWithReading<sHighlighter*>(handle, nullptr, [&](FynClientDatabase& database) -> sHighlighter* {
    std::unique_ptr<FynHighlighter> highlighter;
    if (!query || !FynSucceeds([&] {
          return FynHighlighter::create(database.searcher(), query, keepStopWords != 0, highlighter);
        })) {
      return nullptr;
    }
    return new sHighlighter{std::move(highlighter)};
  });
}

int sGetDocHighlights(sHighlighter* handle, int docid, int flags, sHIGHLIGHTtag* target, int first,
                      int most) {
  return FynCall(-1, [&] {
    if (!handle) return -1;
    // This copy has to live until copyPart is done, because the list belongs to the highlighter
    // and not to the caller.
    const std::shared_ptr<FynHighlighter> highlighter = handle->highlighter;
    const auto* found = highlighter->inDocument(docid, optionsOf(flags));
    return copyPart(found, target, first, most, highlightOf);
  });
}

int sGetFileHighlights(sHighlighter* handle, const char* file, int flags, sHIGHLIGHTtag* target, int first,
                       int most) {
  return FynCall(-1, [&] {
    if (!handle || !file) return -1;
    const std::shared_ptr<FynHighlighter> highlighter = handle->highlighter;
    // For files the switch to display everything is always on, whatever the flags say. Only a
    // request that starts at 0 passes true, which sets it apart from requests for later parts.
    const auto* found = highlighter->inFile(file, optionsOf(flags | displaysAllFlag), first == 0);
    return copyPart(found, target, first, most, highlightOf);
  });
}

// Unlike most calls here, success is 0. A null handle gives -1, and deleting it does nothing.
int sFreeHighlighter(sHighlighter* handle) {
  delete handle;
  return handle ? 0 : -1;
}
