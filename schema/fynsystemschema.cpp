#include "schema/fynsystemschema.h"

#include <algorithm>

#include "platform/fynresourcedictionary.h"
#include "platform/vykerrorprocessor.h"
#include "platform/vyksearchpath.h"
#include "schema/fyncharmap.h"
#include "schema/fyndeffile.h"
#include "schema/fyndeffileparser.h"

namespace {

constexpr int resourceSlot = 2;
constexpr std::size_t mostLines = 301;
constexpr int nullMarkerLine = 149;
constexpr int defaultOperatorLine = 3;

enum class Form { text, yesNo, number, numbers, thesaurus };

constexpr std::uint32_t persistent = FynSchemaElt::persistent;
constexpr std::uint32_t preferred = FynSchemaElt::preference | FynSchemaElt::persistent;

constexpr struct {
  int line;
  std::int32_t key;
  Form form;
  std::uint32_t flags = 0;
} bindings[] = {
    {2, SCHEMA_KEY_SchemaVersion, Form::text},
    {3, SCHEMA_KEY_DefSearchOp, Form::text, preferred},
    {6, SCHEMA_KEY_MaxSrcFilesCached, Form::number},
    {8, SCHEMA_KEY_DbCacheBytes, Form::number},
    {10, SCHEMA_KEY_StdRecBackReadBytes, Form::numbers},
    {15, SCHEMA_KEY_FileExtendKB, Form::number},
    {17, SCHEMA_KEY_MsWordKeyStr, Form::numbers},
    {63, SCHEMA_KEY_EstLengthRead, Form::number},
    {65, SCHEMA_KEY_FileLock, Form::yesNo},
    {76, SCHEMA_KEY_IndexBlockSize, Form::number, persistent},
    {81, SCHEMA_KEY_StopWordFile, Form::text},
    {89, SCHEMA_KEY_TempFileQuery, Form::text},
    {104, SCHEMA_KEY_IndexStemming, Form::yesNo, persistent},
    {119, SCHEMA_KEY_ChunkSizeDynArray, Form::number},
    {122, SCHEMA_KEY_ChunkSizeDCache, Form::number},
    {123, SCHEMA_KEY_ChunkSizeNameVal, Form::number},
    {124, SCHEMA_KEY_ChunkSizeQHist, Form::number},
    {127, SCHEMA_KEY_ChunkSizeDomains, Form::number},
    {128, SCHEMA_KEY_ChunkSizeDbList, Form::number},
    {130, SCHEMA_KEY_APICallAuditing, Form::yesNo},
    {131, SCHEMA_KEY_TempFileOverflow, Form::text},
    {137, SCHEMA_KEY_FuzzyBytesDb, Form::number},
    {138, SCHEMA_KEY_FuzzyThreshold, Form::number},
    {175, SCHEMA_KEY_PageSetsLoc, Form::numbers},
    {176, SCHEMA_KEY_PageSetsDic, Form::numbers},
    {177, SCHEMA_KEY_DicBlockSizeInv, Form::numbers},
    {180, SCHEMA_KEY_Encrypted, Form::yesNo, persistent},
    {182, SCHEMA_KEY_Thesaurus, Form::thesaurus, preferred},
    {185, SCHEMA_KEY_HideFieldLabels, Form::yesNo, preferred},
    {190, SCHEMA_KEY_AdminPassword, Form::text},
    {198, SCHEMA_KEY_MaxQueryDocWords, Form::number},
    {199, SCHEMA_KEY_MinQueryDocWords, Form::number},
    {200, SCHEMA_KEY_MaxQueryDocPercent, Form::number},
    {202, SCHEMA_KEY_MaxExpandDocWords, Form::number},
    {204, SCHEMA_KEY_MinExpandWordOccur, Form::number},
    {207, SCHEMA_KEY_MinExpandDbWords, Form::number},
    {209, SCHEMA_KEY_MaxExpandWordInclude, Form::number},
    {220, SCHEMA_KEY_QueryMemMax, Form::number},
    {222, SCHEMA_KEY_PgMngrAlignSize, Form::number},
    {223, SCHEMA_KEY_FileInitKB, Form::number},
    {224, SCHEMA_KEY_CntnrBlockSize, Form::numbers},
    {225, SCHEMA_KEY_LocBlockSize, Form::numbers},
    {227, SCHEMA_KEY_ThesaurusOn, Form::yesNo},
    {238, SCHEMA_KEY_HitLinesDocTop, Form::number},
    {239, SCHEMA_KEY_HitLinesPerRec, Form::number},
    {240, SCHEMA_KEY_HitLinesPerField, Form::number},
    {257, SCHEMA_KEY_HyperDocTopLines, Form::number},
    {264, SCHEMA_KEY_CharMap_128_191, Form::text},
    {265, SCHEMA_KEY_CharMap_192_255, Form::text},
    {270, SCHEMA_KEY_TempFileSortHits, Form::text},
    {272, SCHEMA_KEY_PostMax, Form::number},
    {273, SCHEMA_KEY_SortHitsBlocks, Form::number},
    {287, SCHEMA_KEY_QueryStemming, Form::yesNo, preferred},
    {290, SCHEMA_KEY_PgMngrPageSizes, Form::numbers},
    {291, SCHEMA_KEY_NumericPostLists, Form::number},
    {292, SCHEMA_KEY_SegFileSize, Form::number},
    {294, SCHEMA_KEY_NoProgressMsg, Form::yesNo},
    {295, SCHEMA_KEY_IndexMemMax, Form::number},
    {296, SCHEMA_KEY_MergeArityCreate, Form::number},
    {297, SCHEMA_KEY_MergeArityAppend, Form::number},
    {298, SCHEMA_KEY_MaxSmallPost, Form::number},
    {299, SCHEMA_KEY_MaxMediumPost, Form::number},
    {300, SCHEMA_KEY_SharpS, Form::number},
};

}  // namespace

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

VykMsg* FynSystemSchema::load() {
  VykMsg* cause = readFile();
  if (!cause) {
    bindKeys();
    cause = checkDefaults();
  }
  return cause ? VykError(cause, SCHEMA_SYSSCHEMA_LOAD_FAILED) : nullptr;
}

const VykString& FynSystemSchema::string(int line) const {
  static const VykString none;
  const auto index = static_cast<std::size_t>(line);
  return index < lines_.size() ? lines_[index] : none;
}

VykMsg* FynSystemSchema::readFile() {
  lines_.clear();
  const VykString path = VykSearchPath(searchPath_).resolve(fileName_);
  if (path.empty()) return VykError(SCHEMA_SYSSCHEMA_FILE_NOTFOUND, fileName_);
  FynTextLines file;
  if (VykMsg* cause = file.read(path)) return VykError(cause, SCHEMA_SYSSCHEMA_FILEOPEN_FAILED, path);
  std::string_view line;
  while (file.next(line)) {
    if (lines_.size() == mostLines) return VykError(SCHEMA_SYSSCHEMA_STRINGID_INVALID, mostLines);
    line.remove_prefix(std::min(line.find_first_not_of("0123456789"), line.size()));
    line.remove_prefix(std::min(line.find_first_not_of(" \t\n\v\f\r"), line.size()));
    lines_.emplace_back(line);
  }
  return nullptr;
}

std::string_view FynSystemSchema::boundText(int line) const {
  const VykString& text = string(line);
  return text.compareTo(string(nullMarkerLine), true) == 0 ? std::string_view() : text.view();
}

// A line that its handler rejects leaves its setting unset.
void FynSystemSchema::bindKeys() {
  FynDefFileParser parser;
  for (const auto& binding : bindings) {
    const FynDefFileParser::Value value{boundText(binding.line), binding.line};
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
  for (const int line : {33, 167, 179, 181, 183, 184}) {
    if (!boundText(line).empty()) bindLine(parser, line);
  }
  root() = parser.result();
}

void FynSystemSchema::bindLine(FynDefFileParser& parser, int line) {
  const FynDefFileParser::Value value{boundText(line), line};
  bool isField = false;
  switch (line) {
    case 33:
      parser.tokenizer(value);
      break;
    case 167:
      parser.indexSize(value);
      break;
    case 179:
      parser.hitList(value);
      break;
    case 181:
      parser.fieldDefinition(value.text, line, isField);
      break;
    case 183:
      parser.partition(value);
      break;
    default:
      parser.defaultFieldList(value);
      break;
  }
}

VykMsg* FynSystemSchema::checkDefaults() {
  // The default search operator is written as the word of an operator and kept as its number.
  const VykString& word = string(defaultOperatorLine);
  constexpr struct {
    int line;
    std::int32_t number;
  } operators[] = {{53, 1}, {56, 2}, {54, 0}, {234, 3}, {236, 4}};
  const auto found = std::find_if(std::begin(operators), std::end(operators), [&](const auto& known) {
    return word.compareTo(string(known.line), true) == 0;
  });
  const bool known = found != std::end(operators);
  if (!known) VykReportWarning(VykError(SCHEMA_DB_DEFOP_INVALID, word));
  if (VykMsg* message = setValue(FynSchemaKey(SCHEMA_KEY_DefSearchOp), known ? found->number : 1,
                                 FynSchemaElt::preference)) {
    return message;
  }
  apiCallAuditing_ = FynSchema::apiCallAuditing();
  return nullptr;
}

VykString FynSchemaHost::systemString(int line) const {
  const FynSystemSchema* schema = FynGetSystemSchema();
  return schema ? schema->string(line) : VykString();
}

std::int32_t FynSchemaHost::systemNumber(std::int32_t keyCode, std::int32_t missing) const {
  const FynSystemSchema* schema = FynGetSystemSchema();
  return schema ? schema->value(keyCode).number(missing) : missing;
}

unsigned char FynSchemaHost::upperCase(unsigned char byte) const {
  return FynCharMap::fold(byte);
}

unsigned char FynCharMap::folds_[256];

int FynInitCharMap() {
  bool any = false;
  const auto apply = [&](std::int32_t key, std::size_t byte) {
    const FynSystemSchema* schema = FynGetSystemSchema();
    const VykString text = schema ? schema->value(key).string() : VykString();
    // The first character marks a byte that is no letter.
    for (std::size_t i = 1; i < std::min<std::size_t>(text.length(), 65); ++i, ++byte) {
      if (text[i] != text[0]) FynCharMap::folds_[byte] = static_cast<unsigned char>(text[i]);
    }
    any |= !text.empty();
  };
  apply(SCHEMA_KEY_CharMap_128_191, 128);
  apply(SCHEMA_KEY_CharMap_192_255, 192);
  return any;
}
