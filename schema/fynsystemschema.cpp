/*
 * Loads a text file whose lines serve as numbered strings and turns some of them into the settings
 * of a schema that the process shares. Construction puts the object into a process-wide slot, and
 * load then fills it in a fixed order: the lines, the settings that a definition file parser makes
 * from them, and last the default operator, which replaces a setting made before. System strings,
 * system numbers and the character map are served from the object found in that slot; without one,
 * the answer is empty or the caller's fallback.
 */
#include "schema/fynsystemschema.h"

#include <algorithm>

#include "platform/fynresourcedictionary.h"
#include "platform/qopath.h"
#include "platform/vykerrorprocessor.h"
#include "platform/vyksearchpath.h"
#include "schema/fyncharmap.h"
#include "schema/fyndeffile.h"
#include "schema/fyndeffileparser.h"

namespace {

constexpr int resourceSlot = 2;
constexpr std::size_t mostLines = 301;

enum class Form { text, yesNo, number, numbers, thesaurus };

constexpr std::uint32_t persistent = FynSchemaElt::persistent;
constexpr std::uint32_t preferred = FynSchemaElt::preference | FynSchemaElt::persistent;

// A row gives a line its key, the form that selects the parser method, and the flags of the
// setting. Lines without a row stay plain strings unless bindKeys names them itself. For the
// thesaurus row the key is not handed to the parser.
constexpr struct {
  int line;
  std::int32_t key;
  Form form;
  std::uint32_t flags = 0;
} bindings[] = {
    {versionLine, SCHEMA_KEY_SchemaVersion, Form::text},
    {defaultOperatorLine, SCHEMA_KEY_DefSearchOp, Form::text, preferred},
    {openFilesLine, SCHEMA_KEY_MaxSrcFilesCached, Form::number},
    {pageMemoryLine, SCHEMA_KEY_DbCacheBytes, Form::number},
    {readBufferLine, SCHEMA_KEY_StdRecBackReadBytes, Form::numbers},
    {extensionLine, SCHEMA_KEY_FileExtendKB, Form::number},
    {wordVersionsLine, SCHEMA_KEY_MsWordKeyStr, Form::numbers},
    {lineLengthLine, SCHEMA_KEY_EstLengthRead, Form::number},
    {fileLockLine, SCHEMA_KEY_FileLock, Form::yesNo},
    {indexBlockLine, SCHEMA_KEY_IndexBlockSize, Form::number, persistent},
    {stopWordFileLine, SCHEMA_KEY_StopWordFile, Form::text},
    {queryFileLine, SCHEMA_KEY_TempFileQuery, Form::text},
    {indexStemmingLine, SCHEMA_KEY_IndexStemming, Form::yesNo, persistent},
    {arrayChunkLine, SCHEMA_KEY_ChunkSizeDynArray, Form::number},
    {cacheChunkLine, SCHEMA_KEY_ChunkSizeDCache, Form::number},
    {namesChunkLine, SCHEMA_KEY_ChunkSizeNameVal, Form::number},
    {historyChunkLine, SCHEMA_KEY_ChunkSizeQHist, Form::number},
    {domainsChunkLine, SCHEMA_KEY_ChunkSizeDomains, Form::number},
    {listChunkLine, SCHEMA_KEY_ChunkSizeDbList, Form::number},
    {auditingLine, SCHEMA_KEY_APICallAuditing, Form::yesNo},
    {overflowFileLine, SCHEMA_KEY_TempFileOverflow, Form::text},
    {fuzzyChunkLine, SCHEMA_KEY_FuzzyBytesDb, Form::number},
    {fuzzyThresholdLine, SCHEMA_KEY_FuzzyThreshold, Form::number},
    {keyPagesLine, SCHEMA_KEY_PageSetsLoc, Form::numbers},
    {wordPagesLine, SCHEMA_KEY_PageSetsDic, Form::numbers},
    {wordBlockLine, SCHEMA_KEY_DicBlockSizeInv, Form::numbers},
    {encryptedLine, SCHEMA_KEY_Encrypted, Form::yesNo, persistent},
    {thesaurusFileLine, SCHEMA_KEY_Thesaurus, Form::thesaurus, preferred},
    {hidesLabelsLine, SCHEMA_KEY_HideFieldLabels, Form::yesNo, preferred},
    {adminPasswordLine, SCHEMA_KEY_AdminPassword, Form::text},
    {likeWordsLine, SCHEMA_KEY_MaxQueryDocWords, Form::number},
    {likeLeastLine, SCHEMA_KEY_MinQueryDocWords, Form::number},
    {mostPlacesLine, SCHEMA_KEY_MaxQueryDocPercent, Form::number},
    {newWordsLine, SCHEMA_KEY_MaxExpandDocWords, Form::number},
    {feedbackLeastLine, SCHEMA_KEY_MinExpandWordOccur, Form::number},
    {feedbackCountLine, SCHEMA_KEY_MinExpandDbWords, Form::number},
    {feedbackWordsLine, SCHEMA_KEY_MaxExpandWordInclude, Form::number},
    {queryMemoryLine, SCHEMA_KEY_QueryMemMax, Form::number},
    {alignmentLine, SCHEMA_KEY_PgMngrAlignSize, Form::number},
    {initialSizeLine, SCHEMA_KEY_FileInitKB, Form::number},
    {nameBlocksLine, SCHEMA_KEY_CntnrBlockSize, Form::numbers},
    {locationBlocksLine, SCHEMA_KEY_LocBlockSize, Form::numbers},
    {thesaurusLine, SCHEMA_KEY_ThesaurusOn, Form::yesNo},
    {titleScanLine, SCHEMA_KEY_HitLinesDocTop, Form::number},
    {titleLinesLine, SCHEMA_KEY_HitLinesPerRec, Form::number},
    {titleRunLine, SCHEMA_KEY_HitLinesPerField, Form::number},
    {referenceScanLine, SCHEMA_KEY_HyperDocTopLines, Form::number},
    {upperCase128Line, SCHEMA_KEY_CharMap_128_191, Form::text},
    {upperCase192Line, SCHEMA_KEY_CharMap_192_255, Form::text},
    {sortFileLine, SCHEMA_KEY_TempFileSortHits, Form::text},
    {hitsInMemoryLine, SCHEMA_KEY_PostMax, Form::number},
    {sortBlocksLine, SCHEMA_KEY_SortHitsBlocks, Form::number},
    {queryStemmingLine, SCHEMA_KEY_QueryStemming, Form::yesNo, preferred},
    {pageSizesLine, SCHEMA_KEY_PgMngrPageSizes, Form::numbers},
    {numberListsLine, SCHEMA_KEY_NumericPostLists, Form::number},
    {segmentLine, SCHEMA_KEY_SegFileSize, Form::number},
    {noProgressLine, SCHEMA_KEY_NoProgressMsg, Form::yesNo},
    {indexMemoryLine, SCHEMA_KEY_IndexMemMax, Form::number},
    {arityWhileAddingLine, SCHEMA_KEY_MergeArityCreate, Form::number},
    {arityAtEndLine, SCHEMA_KEY_MergeArityAppend, Form::number},
    {smallPostingsLine, SCHEMA_KEY_MaxSmallPost, Form::number},
    {pagePostingsLine, SCHEMA_KEY_MaxMediumPost, Form::number},
    {sharpSLine, SCHEMA_KEY_SharpS, Form::number},
};

}  // namespace

// Registers before load, so the object can be found while it is still empty. It stays registered
// when load fails, until the destructor frees the slot.
FynSystemSchema::FynSystemSchema(const VykString& searchPath, const VykString& fileName)
    : FynSchema(nullptr), searchPath_(searchPath), fileName_(fileName) {
  qoResourceRegister(resourceSlot, this);
}

FynSystemSchema::~FynSystemSchema() {
  qoResourceUnregister(resourceSlot);
}

FynSystemSchema* FynGetSystemSchema() {
  return static_cast<FynSystemSchema*>(qoResourceLookup(resourceSlot));
}

// bindKeys needs the lines and replaces the whole root, so checkDefaults has to come after it, or
// its setting would be lost. A failure is wrapped in a message of its own, and the cause is
// reached through previous.
VykMsg* FynSystemSchema::load() {
  VykMsg* cause = readFile();
  if (!cause) {
    bindKeys();
    cause = checkDefaults();
  }
  return cause ? VykError(cause, SCHEMA_SYSSCHEMA_LOAD_FAILED) : nullptr;
}

// A negative line becomes a huge index and so gets the empty string too. The reference holds until
// the next load clears the lines; the empty string is static so that it outlives the call.
const VykString& FynSystemSchema::string(int line) const {
  static const VykString none;
  const auto index = static_cast<std::size_t>(line);
  return index < lines_.size() ? lines_[index] : none;
}

VykMsg* FynSystemSchema::readFile() {
  lines_.clear();
  const VykString path = VykSearchPath(searchPath_).resolve(fileName_);
  if (path.empty()) return VykError(SCHEMA_SYSSCHEMA_FILE_NOTFOUND, qoJoinPath(searchPath_, fileName_));
  FynTextLines file;
  if (VykMsg* cause = file.read(path)) return VykError(cause, SCHEMA_SYSSCHEMA_FILEOPEN_FAILED, path);
  std::string_view line;
  while (file.next(line)) {
    if (lines_.size() == mostLines) return VykError(SCHEMA_SYSSCHEMA_STRINGID_INVALID, mostLines);
    // Without min, a line of digits alone would pass npos to remove_prefix, which is undefined.
    // One run of digits goes, so 008 5000 leaves 5000, but a line that is just 5000 leaves
    // nothing.
    line.remove_prefix(std::min(line.find_first_not_of("0123456789"), line.size()));
    line.remove_prefix(std::min(line.find_first_not_of(" \t\n\v\f\r"), line.size()));
    // Empty lines are stored as well, or the index would no longer be the line number.
    lines_.emplace_back(line);
  }
  return nullptr;
}

// Ignores case, so null equals a marker NULL. The view points to text that the schema holds and
// must not be kept across another readFile.
std::string_view FynSystemSchema::boundText(int line) const {
  const VykString& text = string(line);
  return text.compareTo(string(nullMarkerLine), true) == 0 ? std::string_view() : text.view();
}

// A line that its handler rejects leaves its setting unset.
void FynSystemSchema::bindKeys() {
  FynDefFileParser parser;
  for (const auto& binding : bindings) {
    const FynDefFileParser::Value value{boundText(binding.line), binding.line};
    // Skipping leaves the key without an entry, instead of one with an empty text.
    if (value.text.empty()) continue;
    switch (binding.form) {
      case Form::text:
        parser.simpleValue(FynSchemaKey(binding.key), binding.flags, value);
        break;
      case Form::yesNo:
        parser.yesNo(binding.key, binding.flags, value);
        break;
      case Form::number:
        parser.number(binding.key, binding.flags, value, 0);
        break;
      case Form::numbers:
        parser.numberList(binding.key, binding.flags, value);
        break;
      case Form::thesaurus:
        parser.thesaurus(binding.flags, value);
        break;
    }
  }
  // These lines read like values of a definition file. The fields come before the lists that name them.
  for (const FynSystemLine line :
       {languageLine, indexSizeLine, hitListLine, fieldsLine, partitionLine, fieldListLine}) {
    if (!boundText(line).empty()) bindLine(parser, line);
  }
  // Replaces the former settings as a whole, also when load is called again.
  root() = parser.result();
}

void FynSystemSchema::bindLine(FynDefFileParser& parser, FynSystemLine line) {
  const FynDefFileParser::Value value{boundText(line), line};
  bool isField = false;
  switch (line) {
    case languageLine:
      parser.tokenizer(value);
      break;
    case indexSizeLine:
      parser.indexSize(value);
      break;
    case hitListLine:
      parser.hitList(value);
      break;
    case fieldsLine:
      parser.fieldDefinition(value.text, line, isField);
      break;
    case partitionLine:
      parser.partition(value);
      break;
    default:
      parser.defaultFieldList(value);
      break;
  }
}

// Compares the word with the operator words of the same file, ignoring case. If adjacentLine holds
// adj, a default of ADJ is kept as 2. A word that matches none causes a warning and counts as 1,
// the number of orLine, and loading goes on.
VykMsg* FynSystemSchema::checkDefaults() {
  // The default search operator is written as the word of an operator and kept as its number.
  const VykString& word = string(defaultOperatorLine);
  constexpr struct {
    int line;
    std::int32_t number;
  } operators[] = {{orLine, 1}, {adjacentLine, 2}, {andLine, 0}, {nearLine, 3}, {sameLine, 4}};
  const auto found = std::find_if(std::begin(operators), std::end(operators), [&](const auto& known) {
    return word.compareTo(string(known.line), true) == 0;
  });
  const bool known = found != std::end(operators);
  if (!known) VykReportWarning(VykError(SCHEMA_DB_DEFOP_INVALID, word));
  if (VykMsg* message = setValue(FynSchemaKey(SCHEMA_KEY_DefSearchOp), known ? found->number : 1,
                                 FynSchemaElt::preference)) {
    return message;
  }
  // The class name matters: without it the call would reach this class's own method, which returns
  // the very member being set.
  apiCallAuditing_ = FynSchema::apiCallAuditing();
  return nullptr;
}

VykString FynSchemaHost::systemString(FynSystemLine line) const {
  const FynSystemSchema* schema = FynGetSystemSchema();
  return schema ? schema->string(line) : VykString();
}

// The fallback also covers a value that is no number, such as a list, and not just a missing
// schema.
std::int32_t FynSchemaHost::systemNumber(std::int32_t keyCode, std::int32_t missing) const {
  const FynSystemSchema* schema = FynGetSystemSchema();
  return schema ? schema->value(keyCode).number(missing) : missing;
}

unsigned char FynSchemaHost::upperCase(unsigned char byte) const {
  return FynCharMap::fold(byte);
}

unsigned char FynCharMap::folds_[256];

// Needs a loaded system schema and returns 1 when at least one of the two texts is there. Each
// text covers 64 bytes behind its marker, 128 to 191 and 192 to 255, hence the bound of 65. A
// shorter one leaves the remaining bytes as they were.
int FynInitCharMap() {
  bool any = false;
  const auto apply = [&](std::int32_t key, std::size_t byte) {
    const FynSystemSchema* schema = FynGetSystemSchema();
    const VykString text = schema ? schema->value(key).string() : VykString();
    // The first character marks a byte that is no letter.
    for (std::size_t i = 1; i < std::min<std::size_t>(text.length(), 65); ++i, ++byte) {
      // With the text -A-B the marker is the minus sign: byte 128 gets A, 129 is passed over and
      // 130 gets B.
      if (text[i] != text[0]) FynCharMap::folds_[byte] = static_cast<unsigned char>(text[i]);
    }
    any |= !text.empty();
  };
  apply(SCHEMA_KEY_CharMap_128_191, 128);
  apply(SCHEMA_KEY_CharMap_192_255, 192);
  return any;
}
