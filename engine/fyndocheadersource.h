// FynDocHeaderSource: the lines that a list of hits shows for a document. The settings of a database say what
// they are: where it stands in a hierarchy, its title, its container, or a record of a file that has one for
// each document.
#pragma once

#include <cstdint>
#include <memory>

#include "platform/fyntextbuffer.h"

class FynClientDatabase;

class FynDocHeaderSource {
 public:
  // As the settings number them.
  enum Kind : std::int32_t { hierarchy = 0, title = 1, container = 2, records = 3 };

  // Null, with a message, when there is no such kind or no such file.
  static std::unique_ptr<FynDocHeaderSource> MakeInstance(FynClientDatabase& database, std::int32_t kind,
                                                          const VykString& file);
  virtual ~FynDocHeaderSource() = default;

  // To the first line of a document; 0 leaves it.
  virtual bool seekDoc(std::int32_t docid) = 0;
  // The next line, cut to the room there is, with a zero byte behind it. Gives -1 at the end; else 0, or the
  // length of a title.
  virtual std::int32_t getLine(FynTextBuffer& line) = 0;
};
