#include "language/framework/fynlanguagesystem.h"

#include "platform/vykerrorprocessor.h"

VykMsg* FynLanguageSystem::canonize(VykString& text) {
  FynTextBuffer buffer(text.data(), static_cast<std::int32_t>(text.length()), 0x7fffffff);
  if (VykMsg* message = canonize(buffer)) return message;
  text = VykString(buffer.data(), static_cast<std::size_t>(buffer.length()));
  return nullptr;
}

VykString FynLanguageSystem::canonicalName(const VykString& name) {
  VykString canonical(name);
  if (VykMsg* message = canonize(canonical)) VykReportWarning(message);
  return canonical;
}
