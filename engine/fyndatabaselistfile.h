// The database list file: the databases that a client knows by name, one a line.
//
//   # a comment
//   letters   /data/letters
//   "my mail" "/data/my mail"   mail.def
//
// A line holds the name, the path without an extension and the name of the definition file. Without a path
// the name is the path; without the last one the definition file lies beside the database. A field that holds
// white space stands in quotes, and a quote inside it stands twice.
#pragma once

#include <vector>

#include "platform/fynerrorhandler.h"
#include "platform/vykerror.h"
#include "platform/vykstring.h"

struct FynDatabaseListEntry {
  VykString name, path, definitionFile;
};

// A line that makes no sense is told to the client and passed over. A file that does not exist has no lines.
VykMsg* FynReadDatabaseList(const VykString& file, const FynErrorHandler& client,
                            std::vector<FynDatabaseListEntry>& entries);
// The old file stays as it is until the new one is whole.
VykMsg* FynWriteDatabaseList(const VykString& file, const std::vector<FynDatabaseListEntry>& entries);
