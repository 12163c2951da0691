/*
 * Reads a rule file line by line, turns each line into byte values and hands them to the caller's
 * function. Rules before a bad one have then already been applied.
 */
#include "language/framework/fynrulefile.h"

#include <string>
#include <vector>

#include "platform/fynnumericliteral.h"
#include "platform/fyntextbuffer.h"
#include "resources/lss.h"
#include "schema/fyndeffile.h"

namespace {

VykMsg* parse(const std::string& rule, std::size_t fewest, std::size_t most,
              std::vector<std::uint8_t>& values) {
  values.clear();
  FynTextBuffer text{std::string_view(rule)};
  VykString field;
  // Stops at `most`, so surplus fields stay unread and are found below: with a most of 2, "65 97
  // 98" leaves 98 and fails.
  while (values.size() < most && text.nextToken(field, nullptr, '"', '\\') > 0) {
    const std::int32_t value = FynNumericLiteral(field);
    if (value < 0 || value > 255) return VykError(LSS_RANGE_ERROR, value, 0, 255);
    values.push_back(static_cast<std::uint8_t>(value));
  }
  if (values.size() < fewest) return VykError(LSS_MISSING_DATA);
  text.skip();
  return text.position() < text.length() ? VykError(LSS_UNEXPECTED_DATA) : nullptr;
}

}  // namespace

VykMsg* FynReadRules(const VykString& fileName, std::size_t fewestValues, std::size_t mostValues,
                     const std::function<void(std::span<const std::uint8_t>)>& apply) {
  FynDefFile file(fileName);
  if (VykMsg* message = file.open()) return message;
  std::string rule;
  std::vector<std::uint8_t> values;
  for (int number = 1, line = 0; file.readLogicalLine(rule, line); ++number) {
    if (VykMsg* cause = parse(rule, fewestValues, mostValues, values)) {
      // The message names both the rule's number and its line, which differ once comments or
      // continued lines occur.
      return VykError(cause, LSS_DATA_ERROR, number, line, fileName, rule);
    }
    apply(values);
  }
  return nullptr;
}
