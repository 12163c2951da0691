/*
 * Uses the bytes of a word as its sort key, so that words compare byte by byte and a key leads
 * straight back to its text.
 */
#include "language/components/fyncollatorstd8bit.h"

#include "resources/lss.h"

FynCollatorStd8Bit::FynCollatorStd8Bit()
    : FynCollator(OLI_SUBPROTO_LSS_Standard8Bit, LSS_Std8Bit_Collator_NAME, LSS_Std8Bit_Collator_INFO) {}

FynLocale FynCollatorStd8Bit::locale() const {
  return {{}, {}, VykResultString(LSS_ISO_8859_1, true)};
}

VykMsg* FynCollatorStd8Bit::sortableKey(std::string_view text, std::string& key, std::size_t maximum) {
  // A maximum of 0 sets no limit. From a cut key only the start of the word comes back.
  key = maximum > 0 ? text.substr(0, maximum) : text;
  return nullptr;
}

VykMsg* FynCollatorStd8Bit::textFromKey(std::string_view key, FynTextBuffer& text) {
  return text.assign(key.data(), static_cast<std::int32_t>(key.size()));
}
