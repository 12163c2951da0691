#include "database/fynaccessrights.h"

#include <algorithm>
#include <crypt.h>
#include <map>
#include <memory>

#include "index/fynmemoryindexer.h"
#include "platform/fynerrorhandler.h"
#include "platform/fynhost.h"
#include "platform/qostream.h"
#include "resources/fyn.h"

namespace {

constexpr std::string_view mark = "#protected";
constexpr std::string_view blanks = " \t\r\v\f";
// Records of earlier versions have another beginning. They tell of a password that may not be in the file.
constexpr std::string_view recordMark = "00";
constexpr std::size_t recordSize = 16;

std::string upperCase(std::string_view text) {
  std::string upper(text);
  std::ranges::transform(upper, upper.begin(),
                         [](char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c; });
  return upper;
}

bool isWord(std::string_view text, FynSystemLine line) {
  return upperCase(text) == upperCase(FynSystemString(line));
}

// The third one, which may be the name of a field, may stand in quotes and have blanks in it.
std::vector<std::string> wordsOf(std::string_view line) {
  std::vector<std::string> words;
  for (std::size_t begin; (begin = line.find_first_not_of(blanks)) != line.npos;) {
    line.remove_prefix(begin);
    std::size_t end = std::min(line.find_first_of(blanks), line.size());
    const std::size_t quote = words.size() == 2 && line[0] == '"' ? line.find('"', 1) : line.npos;
    if (quote != line.npos) end = quote + 1;
    words.emplace_back(quote == line.npos ? line.substr(0, end) : line.substr(1, quote - 1));
    line.remove_prefix(end);
  }
  return words;
}

bool grants(const std::vector<std::string>& line, FynSystemLine right) {
  return line.size() > 3 && (isWord(line[3], rightsFullLine) || isWord(line[3], right) ||
                             (right == rightsReadLine && isWord(line[3], rightsWriteLine)));
}

// Empty for a failure.
std::string hashOf(std::string_view password, const std::string& salt) {
  const auto memory = std::make_unique<crypt_data>();
  const char* hash = crypt_r(upperCase(password).c_str(), salt.c_str(), memory.get());
  if (!hash || hash[0] == '*') return {};
  // The salt stands in front, and once in the file is enough.
  const std::string_view text(hash);
  return std::string(text.substr(text.rfind('$') + 1));
}

// Empty for a failure. A fast method will do: nobody can guess a salt.
std::string recordOf(std::string_view salt) {
  std::string record(recordMark);
  for (const char c : hashOf(salt, "$5$")) {
    constexpr std::string_view digits = "0123456789abcdef";
    if (record.size() == recordSize) return record;
    record += digits[static_cast<unsigned char>(c) >> 4];
    record += digits[static_cast<unsigned char>(c) & 15];
  }
  return {};
}

}  // namespace

VykMsg* FynAccessRights::read(const VykString& file) {
  std::string text;
  if (VykMsg* cause = qoReadFile(file.c_str(), text)) return cause;
  std::string_view rest = text;
  while (!rest.empty()) {
    const std::size_t end = std::min(rest.find('\n'), rest.size());
    Line words = wordsOf(rest.substr(0, end));
    rest.remove_prefix(std::min(end + 1, rest.size()));
    if (words.size() == 2 && words[0] == mark && lines_.empty()) {
      isProtected_ = true;
      salt_ = words[1];
    } else if (!words.empty()) {
      lines_.push_back(std::move(words));
    }
  }
  return nullptr;
}

std::string FynAccessRights::text() const {
  std::string text = isProtected_ ? std::string(mark) + ' ' + salt_ + '\n' : "";
  for (const Line& line : lines_) {
    for (const std::string& word : line) {
      const bool hasBlanks = word.find_first_of(blanks) != word.npos;
      text += hasBlanks ? '"' + word + "\" " : word + ' ';
    }
    text.back() = '\n';
  }
  return text;
}

bool FynAccessRights::isSound() const {
  bool isForSomebody = false;
  for (const Line& line : lines_) {
    if (line.size() < 2 || !isWord(line[1], rightsDatabaseLine)) continue;
    if (line.size() < 4 || !isWord(line[2], rightsAllLine)) return false;
    if (!grants(line, rightsReadLine) && !isWord(line[3], rightsNoneLine)) return false;
    isForSomebody |= grants(line, rightsReadLine);
  }
  return isForSomebody;
}

VykMsg* FynAccessRights::protect(std::string& record) {
  if (!isProtected_) {
    char salt[CRYPT_GENSALT_OUTPUT_SIZE];
    // The strongest method that this system has.
    if (!crypt_gensalt_rn(nullptr, 0, nullptr, 0, salt, sizeof salt))
      return VykError(FYN_IDB_CREATEENCRYPTER, "crypt");
    salt_ = salt;
    std::map<std::string, std::string> hashes;
    for (Line& line : lines_) {
      std::string& hash = hashes[upperCase(line[0])];
      if (hash.empty()) hash = hashOf(line[0], salt_);
      if (hash.empty()) return VykError(FYN_IDB_CREATEENCRYPTER, "crypt");
      line[0] = hash;
    }
    isProtected_ = true;
  }
  record = recordOf(salt_);
  return record.empty() ? VykError(FYN_IDB_CREATEENCRYPTER, "crypt") : nullptr;
}

bool FynAccessRights::isFor(std::string_view record) const {
  return !record.starts_with(recordMark) || record.substr(0, recordSize) == recordOf(salt_);
}

VykMsg* FynAccessRights::identify(std::string_view password, std::string& user) const {
  user.clear();
  if (!isProtected_ || password.empty() || password.find_first_of(blanks) != password.npos) return nullptr;
  user = hashOf(password, salt_);
  return user.empty() ? VykError(FYN_IDB_CREATEENCRYPTER, "crypt") : nullptr;
}

VykMsg* FynAccessRights::apply(const std::string& user, FynMode mode, FynNameCanonizer& canonizer,
                               FynSchema_Db& schema, Answer& answer) const {
  answer = refused;
  if (!isProtected_ || user.empty()) return nullptr;

  std::vector<std::pair<std::size_t, const Line*>> fields;
  for (const Line& line : lines_) {
    if (line[0] != user || line.size() < 2) continue;
    const std::string what = line.size() > 2 ? line[2] : "";
    const bool isForAll = isWord(what, rightsAllLine);
    if (isWord(line[1], rightsDatabaseLine) && isForAll &&
        grants(line, mode == fynWrite ? rightsWriteLine : rightsReadLine)) {
      answer = granted;
    }
    if (!isWord(line[1], rightsFieldLine)) continue;
    if (isForAll) sMessage(fynInternal, 1610);
    if (isForAll && line.size() > 3 && isWord(line[3], rightsFullLine)) continue;
    const auto name = FynSchemaElt::makeBytes(canonizer.canonicalName(VykString(what)));
    const std::size_t field = line.size() > 4 ? 0 : schema.fields().indexOf(name);
    if (field == 0) {
      // Nobody sees a field because the line that hides it has a mistake.
      sMessage(fynInternal, 1316, what);
      answer = refused;
      return nullptr;
    }
    fields.emplace_back(field, &line);
  }
  if (answer == refused) return nullptr;

  // What the user before may not do stays withdrawn until all of this is known.
  FynSchemaElt withdrawn;
  const auto withdraw = [&](std::size_t field, FynSchema_Db::Right right) {
    const FynSchemaElt& name = schema.fields().at(field);
    return withdrawn.set(name, withdrawn.lookup(name).number() | right);
  };
  for (const auto& [number, line] : fields) {
    VykMsg* cause = nullptr;
    if (!grants(*line, rightsSearchLine)) {
      cause = withdraw(number, FynSchema_Db::searchRight);
      // An index that doesn't know the fields can't leave out one of them: all words stand in the first.
      if (!cause && schema.indexSize() == FynMemoryIndexer::tiny)
        cause = withdraw(1, FynSchema_Db::searchRight);
    }
    if (!cause && !grants(*line, rightsDisplayLine)) cause = withdraw(number, FynSchema_Db::displayRight);
    if (cause) return cause;
  }
  schema.withdraw(withdrawn);
  return nullptr;
}
