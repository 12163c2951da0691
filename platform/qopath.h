// Names of files: taking them apart, putting them together, and making temporary ones.
//
// Both '/' and '\' separate directories, and a name that begins with either is absolute; what is added here
// is '/'.
#pragma once

#include <memory>
#include <string_view>

#include "platform/export.h"
#include "platform/vykstring.h"
#include "platform/w32file.h"

// Everything before the last separator ("/" for a file in the root); empty for a bare name.
FYN_EXPORT VykString qoSplitPath(std::string_view path);
FYN_EXPORT bool qoIsAbsolute(std::string_view path);
// The name from the root on, wherever the process goes.
VykString qoAbsolutePath(std::string_view path);
// The name within the directory; one separator stands between them.
FYN_EXPORT VykString qoJoinPath(std::string_view directory, std::string_view name);
// The name as seen from the directory of the file `base`.
FYN_EXPORT VykString qoResolvePath(std::string_view base, std::string_view name);

// The directory of the running library; empty when there is none.
FYN_EXPORT VykString qoLibraryDir();
// The directory that the library was given for temporary files, else the system's.
FYN_EXPORT VykString qoTempDir();
// The name itself when there is such a file, else the name within the library directory; false when neither
// exists, with the name as it was.
FYN_EXPORT bool qoLocateFile(std::string_view name, VykString& found);

// Makes a temporary file for this user alone. The template ends in exactly six X, which give way to a letter
// and five characters made from the process id; a name that is taken leads to the next. `suffix` is put
// behind them.
FYN_EXPORT VykMsg* qoCreateTemp(std::string_view directory, std::string_view nameTemplate,
                                std::unique_ptr<VykAbsBinaryFile>& file, std::string_view suffix = {});
// A temporary file in `qoTempDir` that has no name any more; it is gone with the object.
FYN_EXPORT VykMsg* VykBinaryFileCreateTemp(const char* prefix, std::unique_ptr<VykAbsBinaryFile>& file);
// A name from such a template that no file has at this moment; empty when there is none. Whoever makes the
// file must make it exclusively.
FYN_EXPORT VykString qoMakeTemp(std::string_view directory, std::string_view nameTemplate);
