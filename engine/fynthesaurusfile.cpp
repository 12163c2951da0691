/*
 * Looks up words in a thesaurus file. open only reads the lines; the first find turns them into a
 * map and lets go of them.
 */
#include "engine/fynthesaurusfile.h"

#include <algorithm>

#include "platform/fynerrorhandler.h"
#include "platform/qostring.h"

std::unique_ptr<FynThesaurusFile> FynThesaurusFile::open(const VykString& name,
                                                         FynLanguageSystem& languageSystem) {
  std::unique_ptr<FynThesaurusFile> file(new FynThesaurusFile(languageSystem));
  if (!file->lines_.read(name)) return file;
  sMessage(fynInternal, 1583, name);
  return nullptr;
}

FynThesaurusFile::Entries FynThesaurusFile::entriesIn(FynTextLines lines) const {
  Entries entries;
  std::string* entry = nullptr;
  for (std::string_view line; lines.next(line);) {
    const std::size_t end = std::min(line.find('\t'), line.size());
    // Lines with a leading tab add to the current entry. They are dropped if there is none, as
    // before the first word or after a word that was passed over.
    if (!line.starts_with('\t')) {
      const VykString word = qoLowerCase(line.substr(0, end));
      // With "Glück" and "Glueck" both have the key "glueck", but only the second equals it and
      // replaces what is there. Of two words not in canonical form the first stays.
      const VykString key = qoLowerCase(languageSystem_.canonicalName(word));
      // An entry that has the canonical form in the file, such as "Glueck", wins over others.
      entry = key == word || !entries.contains(key) ? &(entries[key] = {}) : nullptr;
    }
    if (entry && end < line.size()) entry->append(line.substr(end + 1)) += '\n';
  }
  return entries;
}

bool FynThesaurusFile::find(std::string_view word, std::string& text) {
  if (entries_.empty()) {
    entries_ = entriesIn(lines_);
    lines_ = {};
  }
  const auto entry = entries_.find(qoLowerCase(word));
  if (entry == entries_.end()) return false;
  text = entry->second;
  return true;
}
