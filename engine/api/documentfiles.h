// Files with documents in them, as applications name them: a relative name begins in the directory of the
// database.
#pragma once

#include <cstdint>
#include <functional>
#include <string_view>

#include "engine/api/transaction.h"

// As it was when it was looked at.
struct FynDocumentFile {
  VykString path;
  std::uint32_t length = 0;
};

// False, with a message, when there is no such file, or when storage keys can't hold its length.
bool FynFindFile(sTRANStag& transaction, iDB& database, std::string_view name, std::int32_t failure,
                 FynDocumentFile& found);
// Adds a file to the end of another, which stays as it was after a failure.
bool FynAppendFile(const iDB& database, const FynDocumentFile& source, const FynDocumentFile& target);

// Appends a file to a container and calls `add` with the beginning and the end of that part. Unless this
// gives 1 or more the container is cut back, also when memory runs out.
struct FynAppendMessages {
  std::int32_t noContainer, noSource, notAppended;
};
using FynAddPart = std::function<int(std::uint32_t start, std::uint32_t end)>;
int FynAddAppended(sTRANStag& transaction, iDB& database, const char* container, const char* source,
                   const FynAppendMessages& messages, const FynAddPart& add);

bool FynSetFile(FynRecordKeys& keys, std::string_view name, std::uint32_t start, std::uint32_t length);

// Calls `add` with a reader for each of the documents that stand one behind the other in a part of a file. It
// gives the document's id, 0 when it failed and changed nothing, or -1; and so does this, with 1 for success.
using FynAddDocument = std::function<std::int32_t(const FynView& reader, std::uint32_t at)>;
int FynAddDocuments(iDB& database, std::string_view name, FynRecordKeys& keys, std::uint32_t end,
                    const FynAddDocument& add);
// Finds the format of a file's first document, with a message when there is none.
bool FynFindFormat(iDB& database, std::string_view name, std::uint32_t start, FynRecordKeys& keys);
