// Readers of settings that are written as words. A word may stand in double quotes.
#include <algorithm>

#include "platform/vykerrorprocessor.h"
#include "resources/schema.h"
#include "schema/fyndeffile.h"
#include "schema/fynschemaelt.h"

namespace {

constexpr std::string_view blanks = " \t\r\n", listSeparators = " \t\r\n,";

// Takes the word off the front of `text`, so successive calls give successive words.
FynSchemaElt takeWord(std::string_view& text, std::string_view separators) {
  return FynSchemaElt(VykString(FynUnquote(FynTakeWord(text, separators))));
}

}  // namespace

// Converts a deep copy, so the element itself keeps its kind. Nil is refused here, with a message
// of its own.
FynSchemaElt FynSchemaElt::asString(VykMsg*& message) const {
  FynSchemaElt result = deepCopy(true);
  message = isNil() ? VykError(SCHEMA_EMPTY_ELT) : result.become(stringKind);
  return message ? FynSchemaElt() : result;
}

FynSchemaElt FynSchemaElt::asNumber(VykMsg*& message) const {
  FynSchemaElt result = deepCopy(true);
  message = isNil() ? VykError(SCHEMA_EMPTY_ELT) : result.become(numberKind);
  return message ? FynSchemaElt() : result;
}

FynSchemaElt FynSchemaElt::asStringList(VykMsg*& message) const {
  const VykString text = asString(message).string();
  std::string_view rest = text;
  FynSchemaElt list;
  // The test for the end looks at the word before its quotes are removed, so "" in quotes is filed
  // as an empty item. Without any word, as in ",", the list stays nil and there is no message.
  for (std::string_view word = FynTakeWord(rest, listSeparators); !message && !word.empty();
       word = FynTakeWord(rest, listSeparators)) {
    message = list.append(VykString(FynUnquote(word)));
  }
  return message ? FynSchemaElt() : list;
}

FynSchemaElt FynSchemaElt::asNumberList(VykMsg*& message) const {
  const FynSchemaElt words = asStringList(message);
  FynSchemaElt list;
  // The loop variable is a handle of its own: `become` converts it and leaves `words` as it was.
  for (FynSchemaElt number : FynSchemaEltIterator(words)) {
    const VykString word = number.string();
    if (VykMsg* cause = number.become(numberKind)) message = VykError(cause, SCHEMA_INVALID_NUM, word);
    if (!message) message = list.append(number);
    if (message) return {};
  }
  return list;
}

FynSchemaElt FynSchemaElt::asIncreasingNumberList(VykMsg*& message) const {
  const FynSchemaElt list = asNumberList(message);
  bool increases = !message;
  // Starting from 0 makes 1 the least first number; "0 1" fails at once and "3 3" at its second
  // number.
  std::int32_t last = 0;
  for (const FynSchemaElt& number : FynSchemaEltIterator(list)) {
    increases &= number.number() > last;
    last = number.number();
  }
  if (!increases) message = VykError(message, SCHEMA_INVALID_NUMLIST, string());
  return increases ? list : FynSchemaElt();
}

FynSchemaElt FynSchemaElt::asAssoc(VykMsg*& message) const {
  const VykString text = asString(message).string();
  if (message) return {};
  std::string_view rest = text;
  // Declarators are initialised from left to right, so the key gets the first word.
  const FynSchemaElt key = takeWord(rest, blanks), value = takeWord(rest, blanks);
  if (key.isEmpty()) {
    message = VykError(SCHEMA_EMPTY_ASSOCKEY, text);
  } else if (value.isEmpty()) {
    message = VykError(SCHEMA_EMPTY_ASSOCVALUE, text);
  } else if (!FynTakeWord(rest).empty()) {
    message = VykError(SCHEMA_ASSOCEXTRA, text);
  }
  return message ? FynSchemaElt() : FynSchemaElt(key, value);
}

FynSchemaElt FynSchemaElt::asKeyedList(VykMsg*& message) const {
  const VykString text = asString(message).string();
  if (message) return {};
  std::string_view rest = text;
  const FynSchemaElt key = takeWord(rest, " \t\r\n=:");
  // Skips what is left of the separator, since a remaining '=' would be read as a value. With
  // nothing behind it the search gives npos, which is cut to the size because `remove_prefix` may
  // not go past the end.
  rest.remove_prefix(std::min(rest.find_first_not_of(" \t\r\n=:"), rest.size()));
  if (key.isEmpty()) message = VykError(SCHEMA_EMPTY_ASSOCKEY, text);
  if (message) return {};
  const FynSchemaElt values = FynSchemaElt(VykString(rest)).asStringList(message);
  // "a =" gets here with an empty text, which yields a nil list but no message.
  if (!message && values.isEmpty()) message = VykError(SCHEMA_EMPTY_ASSOCVALUE, text);
  return message ? FynSchemaElt() : FynSchemaElt(key, values);
}

// Does nothing without a message. Otherwise the result shares its element with `missing`, so a
// later change to one shows in the other, and the message is cleared so that the caller carries on
// as after success.
void FynSchemaValueOrDefault(const VykString& name, FynSchemaElt& result, VykMsg*& message,
                             const FynSchemaElt& missing) {
  if (!message) return;
  VykReportWarning(VykError(message, SCHEMA_INVALID_ELEMENT, name));
  result = missing;
  message = nullptr;
}
