/*
 * Sets up the record formats and views for all clients of the process, and takes them down again.
 * The first client to register has the wanted formats made, then the views, then the reader
 * libraries loaded; later ones are only added to the list of clients. When one leaves and others
 * remain, the classes that report to its handler are passed to the first client left. When the
 * last one leaves, the classes are destroyed and the libraries closed.
 */
#include "documents/components/fynregisterreaders.h"

#include <dlfcn.h>
#include <string>
#include <string_view>
#include <vector>

#include "documents/components/fynasciirecord.h"
#include "documents/components/fynfieldlines.h"
#include "documents/components/fynfileformat.h"
#include "documents/components/fynindexcontents.h"
#include "documents/components/fynmsword.h"
#include "documents/components/fynreaderlibrary.h"
#include "documents/components/fynrecordlines.h"
#include "documents/components/fynstddoc.h"
#include "documents/components/fynuniversalrecord.h"
#include "documents/components/fynwordperfect.h"
#include "documents/framework/fynviewclass.h"
#include "platform/fynerrorhandler.h"
#include "platform/fynhost.h"
#include "platform/qopath.h"

namespace {

// How a view is made, with the handler of the client that reads.
using CreateView = FynView (*)(FynErrorHandler*, const FynView& lower);

// Turns a maker into the kind of function the factory calls. As a template argument the maker
// needs no storage, so the table below can hold plain function pointers. The view reports to the
// handler found through the database, not simply to that of the class.
template <CreateView create>
FynView createView(FynErrorHandler* ofClass, const char*, const char*, const FynView& lower) {
  return create(FynHandlerOf(lower->dbhandle(), ofClass), lower);
}

// The empty view is still returned, so the caller learns of the failure as well as the log.
FynView reported(FynErrorHandler* handler, std::int32_t message, FynView view) {
  if (!view) handler->internal(message);
  return view;
}

// The mark decides which fields are shown. It is known at compile time, and so are the message
// number and the pairs that go with it.
template <bool FynField::*mark>
FynView createFieldLines(FynErrorHandler* handler, const FynView& lower) {
  constexpr bool isIndexed = mark == &FynField::indexed;
  return reported(handler, isIndexed ? 3000 : 4444,
                  FynViewOf(new FynDisplayView(handler,
                                               isIndexed ? "FYN_TEXT_LINES_PROTOCOL/FYN_INDEX_POL"
                                                         : "FYN_TEXT_LINES_PROTOCOL/FYN_DISP_POL",
                                               lower, mark)));
}

FynView createTitles(FynErrorHandler* handler, const FynView& lower) {
  const FynSummaryView::Limits limits = {FynSystemNumber(titleScanLine, 100),
                                         FynSystemNumber(titleLinesLine, 5),
                                         FynSystemNumber(titleRunLine, 2)};
  return reported(handler, 3000,
                  FynViewOf(new FynSummaryView(handler, "FYN_TEXT_LINES_PROTOCOL/FYN_TITLE_POL", lower,
                                               &FynField::title, limits)));
}

// Gives only the first limit; the others keep what `Limits` sets for them.
FynView createReferences(FynErrorHandler* handler, const FynView& lower) {
  return reported(
      handler, 3000,
      FynViewOf(new FynSummaryView(handler, "FYN_TEXT_LINES_PROTOCOL/FYN_HYPER_POL", lower,
                                   &FynField::hypertext, {FynSystemNumber(referenceScanLine, 200)})));
}

FynView createRecordLines(FynErrorHandler* handler, const FynView& lower) {
  return reported(handler, 4233,
                  FynViewOf(new FynRecordLines(handler, "FYN_TEXT_LINES_PROTOCOL/FYN_ASCII_POL", lower)));
}

FynView createIndexContents(FynErrorHandler* handler, const FynView& lower) {
  return FynViewOf(new FynIndexContents(handler, lower));
}

// The last is asked first.
constexpr struct {
  // `protocolOn` is what the view below must offer. Two entries stand on a record and the others
  // on lines, so "FYN_ASCII_POL/FYN_DISP_POL" gets record lines first and field lines on top of
  // them.
  const char *name, *pairs, *protocolOn;
  FynGenericViewFactory::CreateFunction create;
} views[] = {
    {"Fyn_TextLines_TextLines_Hypertext", "FYN_TEXT_LINES_PROTOCOL/FYN_HYPER_POL",
     FynTextLinesMixin::PROTOCOL, createView<createReferences>},
    {"Fyn_IndxCntnts_VykRcrd_IndxFlds", "FYN_INDEX_PROTOCOL/FYN_INDEX_POL", FynVykRecordMixin::PROTOCOL,
     createView<createIndexContents>},
    {"Fyn_TextLines_TextLines_Indexable", "FYN_TEXT_LINES_PROTOCOL/FYN_INDEX_POL",
     FynTextLinesMixin::PROTOCOL, createView<createFieldLines<&FynField::indexed>>},
    {"Fyn_TextLines_TextLines_Summary", "FYN_TEXT_LINES_PROTOCOL/FYN_TITLE_POL", FynTextLinesMixin::PROTOCOL,
     createView<createTitles>},
    {"Fyn_TextLines_TextLines_Expand", "FYN_TEXT_LINES_PROTOCOL/FYN_EXPAND_POL", FynTextLinesMixin::PROTOCOL,
     createView<createFieldLines<&FynField::display>>},
    {"Fyn_TextLines_TextLines_Display", "FYN_TEXT_LINES_PROTOCOL/FYN_DISP_POL", FynTextLinesMixin::PROTOCOL,
     createView<createFieldLines<&FynField::display>>},
    {"FYN_TEXTLIN_VYKREC_TRANSDUCER", "FYN_TEXT_LINES_PROTOCOL/FYN_ASCII_POL", FynVykRecordMixin::PROTOCOL,
     createView<createRecordLines>},
};

// A constructor has no address, so the table points to this instead. The pointer it returns is not
// kept here: the classes are found again through their own list.
template <typename Class>
FynRecordClass* make(FynErrorHandler* handler) {
  return new Class(handler);
}

// Made when the defaults file names them.
constexpr struct {
  const char* name;
  FynRecordClass* (*make)(FynErrorHandler*);
} formats[] = {
    {FynAsciiRecord::NAME, make<FynFileFormat<FynAsciiRecord>>},
    {FynStddoc::NAME, make<FynStddocFormat>},
    {FynVykUniversalRecordFactory::NAME, make<FynVykUniversalRecordFactory>},
    {FynWordPerfect5_1::NAME, make<FynFileFormat<FynWordPerfect5_1>>},
    {FynMSWord::NAME, make<FynFileFormat<FynMSWord>>},
};

// The libraries that are in use.
std::vector<void*>& readerLibraries() {
  // Made at the first call. The handles stay here until the last client leaves.
  static std::vector<void*> libraries;
  return libraries;
}

void loadReaderLibrary(sEnvironment* environment, std::string_view name) {
  constexpr const char* entry = "registerDLLReader";
  // A bare name is taken from the library directory and so becomes a path, which keeps `dlopen`
  // from looking through the system's directories.
  const VykString path = qoIsAbsolute(name) ? VykString(name) : qoJoinPath(qoLibraryDir(), name);
  // RTLD_NOW lets a library with unresolved functions fail here instead of in the middle of
  // reading. RTLD_LOCAL keeps its names to itself, so that several libraries can each have a
  // `registerDLLReader`.
  void* library = ::dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
  if (void* function = library ? ::dlsym(library, entry) : nullptr) {
    readerLibraries().push_back(library);
    reinterpret_cast<decltype(&registerDLLReader)>(function)(environment);
    return;
  }
  // `dlerror` has to be asked before `dlclose`, which may replace the message. It serves both
  // cases, a library that did not load and one without the entry.
  environment->errHandler()->warning("%s %s", FynSystemString(noReaderLibraryLine), ::dlerror());
  if (library) ::dlclose(library);
  environment->errHandler()->internal(355, name, entry);
}

void loadReaderLibraries(sEnvironment* environment) {
  const VykString names = FynSystemString(readerLibrariesLine);
  if (names.compareTo("NULL", true) == 0 || names.compareTo("(null)", true) == 0) return;
  constexpr std::string_view separators = " ,\t";
  // Only a view into `names`, which therefore has to live as long as the loop.
  std::string_view rest = names;
  // With nothing but separators left, the search gives `npos`; the minimum turns that into an
  // empty rest, which ends the loop. From "a.so, ,b.so" it takes "a.so", then skips ", ," and
  // takes "b.so".
  while ((rest = rest.substr(std::min(rest.find_first_not_of(separators), rest.size()))) != "") {
    const std::string_view name = rest.substr(0, rest.find_first_of(separators));
    loadReaderLibrary(environment, name);
    rest.remove_prefix(name.size());
  }
}

// Those that have registered, the first in front.
std::vector<FynErrorHandler*>& clients() {
  static std::vector<FynErrorHandler*> handlers;
  return handlers;
}

// What one client brought reports to another when it leaves.
void handOver(FynErrorHandler* from, FynErrorHandler* to) {
  // Classes that report to somebody else are left as they are.
  const auto replace = [&](FynClass& each) {
    if (each.errHandler() == from) each.errHandler(to);
  };
  for (auto* each = FynRecordClass::FirstRecordClass(); each; each = each->nextRecordClass()) replace(*each);
  for (auto* each = FynViewClass::FirstViewClass(); each; each = each->nextViewClass()) replace(*each);
}

}  // namespace

void FynRegisterReaders(sEnvironment* environment) {
  FynErrorHandler* handler = environment->errHandler();
  clients().push_back(handler);
  // The formats and views are shared, so a second set would only double them.
  if (clients().size() > 1) return;
  const VykString wanted = FynSystemString(formatsLine);
  for (const auto& format : formats) {
    // A name counts wherever it stands in the line, whatever separates it from the next.
    if (wanted.find(format.name) != VykString::npos) format.make(handler);
  }
  for (const auto& view : views) {
    new FynGenericViewFactory(handler, view.name, view.pairs, view.protocolOn, view.create);
  }
  loadReaderLibraries(environment);
}

void FynUnregisterReaders(sEnvironment* environment) {
  // A handler that is not in the list changes nothing, so a second call does no harm. One that
  // registered twice is taken out with a single call.
  if (std::erase(clients(), environment->errHandler()) == 0) return;
  if (!clients().empty()) return handOver(environment->errHandler(), clients().front());
  // The classes go before the libraries: destroying a class that a library brought runs code of
  // that library, which must still be loaded.
  FynViewClass::Destruct();
  FynRecordClass::Destruct();
  FynContainer::endSharing();
  for (void* library : readerLibraries()) ::dlclose(library);
  readerLibraries().clear();
}
