/*
 * Connects the German cracker to the framework: reads the settings, opens the dictionary and hands
 * over the parts of each word. Both createFromDef() and restoreData() set the dictionary's name
 * and then call open(), which makes the cracker; decompound() must not be called before one of
 * them has succeeded.
 */
#include "language/components/fyngermandecompounder.h"

#include "resources/lss.h"
#include "resources/schema.h"
#include "schema/fynschema.h"

FynGermanDecompounder::FynGermanDecompounder()
    : FynDecompounder(OLI_SUBPROTO_LSS_German, LSS_GermanDecompound_NAME, LSS_GermanDecompound_INFO) {}

FynLocale FynGermanDecompounder::locale() const {
  return {VykResultString(LSS_LocaleLanguage_German, true), {}, VykResultString(LSS_ISO_8859_1, true)};
}

VykMsg* FynGermanDecompounder::createFromDef(const VykSearchPath& path, const FynSchemaElt& definition) {
  const FynSchemaElt& settings = parameter(definition);
  dictionary_ = settings.lookup(FynSchemaKey(SCHEMA_KEY_Dictionary)).string();
  // open() runs before readSplits() is entered and needs the name set above. Its error is passed
  // along as the cause, so that a wrong setting is reported together with a missing dictionary.
  return readSplits(settings.lookup(FynSchemaKey(SCHEMA_KEY_Splits)), open(path));
}

VykMsg* FynGermanDecompounder::open(const VykSearchPath& path) {
  VykString fileName;
  if (VykMsg* message = findDataFile(path, dictionary_, fileName)) return message;
  const FynGermanDictionary* dictionary = nullptr;
  if (VykMsg* message = FynGermanDictionary::open(fileName, dictionary)) return message;
  // The cracker keeps a reference; FynGermanDictionary::open() holds the dictionary for as long as
  // the program runs.
  cracker_.emplace(*dictionary);
  return nullptr;
}

VykMsg* FynGermanDecompounder::readSplits(const FynSchemaElt& setting, VykMsg* cause) {
  if (setting.isEmpty()) return cause;
  const VykString text = setting.string(), lookUp = VykResultString(SCHEMA_KEY_LookUp, true),
                  noLimit = VykResultString(SCHEMA_KEY_Unlimited, true);
  if (setting.getNumber(splits_) && splits_ >= 0) return cause;
  // This also overwrites a negative number that getNumber() may have stored. Text that is neither
  // of the two words leaves no limit and is reported below.
  splits_ = text.compareTo(lookUp, true) == 0 ? 0 : unlimited;
  if (splits_ == 0 || text.compareTo(noLimit, true) == 0) return cause;
  return VykError(cause, LSS_DECOMPOUND_SPLITS, text, lookUp, noLimit);
}

VykMsg* FynGermanDecompounder::decompound(const FynToken& word, FynTokenList& parts) {
  constexpr std::size_t shortestWord = 7;
  parts.rewind();
  // Shorter words yield an empty list without a look into the dictionary.
  if (word.view().size() < shortestWord) return nullptr;
  cracker_->crack(word.view(), splits_, texts_);
  // The texts point into the word or the dictionary, so they are used up before the word goes
  // away.
  for (const std::string_view text : texts_) {
    if (VykMsg* message = parts.next().takePart(word, text)) return message;
  }
  return nullptr;
}

VykMsg* FynGermanDecompounder::storeData(FynPackedBuffer& out) const {
  // No limit, -1, is stored as 0xFFFFFFFF and read back as -1.
  qoPackPutU32(qoPackPutString(out, dictionary_), static_cast<std::uint32_t>(splits_));
  return nullptr;
}

VykMsg* FynGermanDecompounder::restoreData(const VykSearchPath& path, FynPackedBuffer& in) {
  qoPackGetI32(qoPackGetString(in, dictionary_), splits_);
  // A name that could not be read in full is not looked for.
  return in.ok() ? open(path) : nullptr;
}
