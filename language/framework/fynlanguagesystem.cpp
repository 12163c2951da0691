#include "language/framework/fynlanguagesystem.h"

#include "platform/vykerrorprocessor.h"

VykMsg* FynLanguageSystem::canonize(VykString& text) {
  FynTextBuffer buffer;
  if (VykMsg* message = buffer.assign(text.view())) return message;
  if (VykMsg* message = canonize(buffer)) return message;
  text = VykString(buffer.view());
  return nullptr;
}

VykString FynLanguageSystem::canonicalName(const VykString& name) {
  VykString canonical(name);
  if (VykMsg* message = canonize(canonical)) VykReportWarning(message);
  return canonical;
}
