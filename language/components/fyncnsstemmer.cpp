/*
 * Stems words by rules read from a file, and keeps the text of that file beside them so that it
 * can be stored and read again. createFromDef or restoreData supplies the rules and
 * setLanguageSystem the system; both must have happened before stem meets a word long enough to
 * work on. A successful stem marks the token, so a second call leaves it alone.
 */
#include "language/components/fyncnsstemmer.h"

#include <algorithm>
#include <memory>

#include "platform/w32file.h"
#include "resources/lss.h"

namespace {

// The numbers stand in the files, too.
constexpr struct {
  std::int32_t name;
  // Must equal what FynStemRules reports as the language of the file.
  std::uint16_t number;
  const char* fileName;
} languages[] = {{LSS_French, 4, "french.cns"}, {LSS_Spanish, 1, "spanish.cns"}};

VykMsg* readFile(const VykString& name, std::string& text) {
  std::unique_ptr<VykAbsBinaryFile> file;
  VykFileOffset length;
  if (VykMsg* message = VykBinaryFileOpenRead(name.c_str(), file)) return message;
  if (VykMsg* message = file->getLength(length)) return message;
  text.resize(length.magnitude());
  std::size_t got = 0;
  VykMsg* message = file->readUpTo(0, text.data(), text.size(), got);
  // The file may yield less than its length promised; the rest must not stay behind as zeros.
  text.resize(got);
  return message;
}

}  // namespace

VykMsg* FynCNSMorphology::load(const VykSearchPath& path, const VykString& language,
                               const VykString& fileName) {
  const auto known = std::find_if(std::begin(languages), std::end(languages), [&](const auto& one) {
    return language.compareTo(VykResultString(one.name, true), true) == 0;
  });
  if (known == std::end(languages)) return VykError(LSS_CNS_LANGUAGE, "FynCNSMorphology", language);
  const VykString name = fileName.empty() ? VykString(known->fileName) : fileName;
  VykString found;
  if (VykMsg* message = FynLangSysRTTI::findDataFile(path, name, found)) return message;
  std::string text;
  if (VykMsg* cause = readFile(found, text)) return VykError(cause, VYK_FAILED_FILE_OPEN, found);
  FynStemRules rules;
  // The number keeps a Spanish file from serving as the French one. Until this test is passed,
  // text_ and rules_ keep their former state.
  if (!rules.read(text) || rules.language() != known->number) return VykError(VYK_BAD_FILE_FORMAT, found);
  text_ = text;
  rules_ = rules;
  return nullptr;
}

VykMsg* FynCNSMorphology::stem(FynTextBuffer& word) {
  return word.length() == 0 ? nullptr : word.assign(rules_.stem(word.view()));
}

void FynCNSMorphology::storeOn(FynPackedBuffer& out) const {
  qoPackPutString(out, text_);
}

VykMsg* FynCNSMorphology::restoreFrom(FynPackedBuffer& in) {
  VykString text;
  qoPackGetString(in, text);
  if (!in.ok()) return nullptr;  // the caller says so
  // Kept so that storeOn can write the same bytes again.
  text_ = text.view();
  return rules_.read(text_) ? nullptr : VykError(LSS_CNS_RESTOREFROMDATA, "FynCNSMorphology");
}

FynStemCircleNoetics::FynStemCircleNoetics()
    : FynStemmerProtocol(OLI_SUBPROTO_LSS_CircleNoetic, LSS_CircleNoetic8BitStem_NAME,
                         LSS_CircleNoetic8BitStem_INFO, LSS_CircleNoetic8BitStem_VENDOR) {}

FynLocale FynStemCircleNoetics::locale() const {
  return {VykResultString(LSS_LocaleLanguage_English, true), VykResultString(LSS_LocaleTerritory_USA, true),
          VykResultString(LSS_LocaleCharSet_USA, true)};
}

VykMsg* FynStemCircleNoetics::createFromDef(const VykSearchPath& path, const FynSchemaElt& definition) {
  const VykString language = parameter(definition).string();
  if (language.empty()) return VykError(LSS_CNS_MORPHER_NOLANGUAGE, definition.key().string());
  // When element 3 is empty, load takes the file name from its table.
  return morphology_.load(path, language, definition.value().at(3).string());
}

VykMsg* FynStemCircleNoetics::setLanguageSystem(FynLanguageSystem& system) {
  // Borrowed, so the system has to live as long as words are stemmed.
  system_ = &system;
  return nullptr;
}

VykMsg* FynStemCircleNoetics::stem(FynToken& token) {
  // Words under three bytes stay as they are but are marked as well. After an error the mark is
  // missing, though the text may have changed already.
  if (!token.is(FynToken::stemmed) && token.view().size() >= minimumLength()) {
    if (VykMsg* message = morphology_.stem(token.text())) return message;
    if (VykMsg* message = system_->canonize(token.text())) return message;
  }
  token.set(FynToken::stemmed, true);
  return nullptr;
}

VykMsg* FynStemCircleNoetics::storeData(FynPackedBuffer& out) const {
  // Has to write as many bytes as dataSize tells: 4 and the length of the text.
  morphology_.storeOn(out);
  return nullptr;
}

VykMsg* FynStemCircleNoetics::restoreData(const VykSearchPath&, FynPackedBuffer& in) {
  return morphology_.restoreFrom(in);
}
