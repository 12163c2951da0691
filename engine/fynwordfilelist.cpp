/*
 * Fills a list with the lines of a text file, up to a fixed number and length; the old words go
 * first, so a failure leaves it empty.
 */
#include "engine/fynwordfilelist.h"

#include "platform/fynerrorhandler.h"
#include "schema/fyndeffile.h"

bool FynWordFileList::load(const VykString& file) {
  words_.clear();
  FynTextLines lines;
  if (lines.read(file)) {
    sMessage(fynInternal, 1605, file);
    return false;
  }
  for (std::string_view line; words_.size() < mostWords && lines.next(line);) {
    words_.emplace_back(line.substr(0, longestWord));
  }
  return true;
}
