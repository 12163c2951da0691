// Makes the dictionary with which German compounds are split from its word list:
//
//   arbeit arbeits-            a word and its forms; one with a hyphen only stands in compounds, as ARBEIT
//   staubecken = stau becken   a word that would be split elsewhere
//
// The dictionary holds the words as the German language system leaves them.
#include <iostream>
#include <map>
#include <string>
#include <vector>

#include "language/components/fyncomponents.h"
#include "language/components/fyngermandictionary.h"
#include "language/framework/fynlanguagesystemcreator.h"
#include "language/framework/fynlanguagesystemframe.h"
#include "platform/w32file.h"
#include "resources/schema.h"
#include "schema/fyndeffile.h"
#include "schema/fynschema.h"

namespace {

class WordList {
 public:
  explicit WordList(FynLanguageSystem& german) : german_(german) {}

  VykMsg* read(const VykString& fileName) {
    FynDefFile file(fileName);
    if (VykMsg* message = file.open()) return message;
    int number = 0;
    for (std::string line; file.readLogicalLine(line, number);) {
      if (!add(line)) {
        std::cerr << fileName.c_str() << ":" << number << ": " << line << "\n";
        ++mistakes_;
      }
    }
    return nullptr;
  }
  int mistakes() const { return mistakes_; }
  const std::map<std::string, std::string>& words() const { return words_; }

 private:
  // False where a line has another form, is too long, or contradicts an earlier one.
  bool add(std::string_view line) {
    std::vector<std::string> words;
    for (std::string_view word; !(word = FynTakeWord(line)).empty();) words.push_back(canonical(word));
    if (words.size() > 1 && words[1] == "=") {
      return words.size() > 3 && add(words[0], {words.begin() + 2, words.end()});
    }
    bool isGood = true;
    for (std::string& word : words) {
      const bool isOnlyPart = word.ends_with('-');
      if (isOnlyPart) word.pop_back();
      isGood &= isOnlyPart ? add(word, {words[0]}) : add(word, {});
    }
    return isGood;
  }

  // What is a word as well as a part of compounds stays as it is.
  bool add(const std::string& word, const std::vector<std::string>& parts) {
    static const std::string whole = FynGermanDecomp::record({});
    std::string record = FynGermanDecomp::record(parts);
    if (word.empty() || word.find_first_of("-=") != word.npos ||
        std::max(word.size(), record.size()) > FynGermanDictionary::longestWord) {
      return false;
    }
    std::string& known = words_[word];
    const bool isNew = known.empty(), agrees = known == record || known == whole || record == whole;
    if (isNew || record == whole) known = record;
    return isNew || agrees;
  }

  std::string canonical(std::string_view word) {
    VykString text(word);
    if (german_.canonize(text)) return {};
    return std::string(text.view());
  }

  FynLanguageSystem& german_;
  std::map<std::string, std::string> words_;
  int mistakes_ = 0;
};

// As new databases get it, but without the dictionary that is still to be made.
VykMsg* makeGerman(const VykString& libraryDirectory, FynLanguageSystemFrame& german) {
  FynRegisterComponents();
  FynSchemaElt settings;
  VykMsg* message = settings.set(FynSchemaKey(SCHEMA_KEY_Language), "german");
  if (!message) message = settings.set(FynSchemaKey(SCHEMA_KEY_Charset), "latin1");
  const VykPointer<FynSchema> schema(new FynSchema(nullptr));
  const FynSchemaElt& key = FynSchemaKey(SCHEMA_KEY_LanguageSystem);
  if (!message) message = schema->setValue(key, settings);
  if (!message) message = FynLanguageSystemCreator(libraryDirectory, {}).resolve(*schema);
  if (message) return message;
  FynSchemaElt definition = schema->findEntry(key).deepCopy(false);
  FynSchemaElt components = definition.value();
  message = components.set(FynSchemaKey(SCHEMA_KEY_Decompounder), {});
  return message ? message : german.createFromDef(VykSearchPath(libraryDirectory), definition);
}

VykMsg* makeDictionary(const VykString& libraryDirectory, const VykString& wordList,
                       const VykString& dictionary, int& mistakes) {
  const VykPointer<FynLanguageSystemFrame> german(new FynLanguageSystemFrame);
  if (VykMsg* message = makeGerman(libraryDirectory, *german)) return message;
  WordList list(*german);
  if (VykMsg* message = list.read(wordList)) return message;
  mistakes = list.mistakes();
  if (mistakes > 0) return nullptr;
  if (!VykFileExists(dictionary.c_str())) VykFileRemove(dictionary.c_str());
  VykMsg* const message = FynGermanDictionary::make(dictionary, list.words());
  if (message) VykFileRemove(dictionary.c_str());
  return message;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 4) {
    std::cerr << "usage: make_german_dictionary <library directory> <word list> <dictionary>\n";
    return 1;
  }
  int mistakes = 0;
  VykMsg* const message = makeDictionary(argv[1], argv[2], argv[3], mistakes);
  if (message) std::cerr << VykResultMessage(message, "", ": ", "\n").c_str();
  return message || mistakes > 0 ? 1 : 0;
}
