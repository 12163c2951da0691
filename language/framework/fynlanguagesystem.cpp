#include "language/framework/fynlanguagesystem.h"

#include <algorithm>
#include <new>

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
  VykMsg* message = canonize(canonical);
  // Whoever keeps the name as it is would never find it again.
  if (VykResultCode(message) == VYK_MEMORY) throw std::bad_alloc();
  VykReportWarning(message);
  return canonical;
}

std::string_view FynLanguageSystem::beginningOf(std::string_view stem, std::string_view word) {
  const auto shared = static_cast<std::size_t>(std::ranges::mismatch(stem, word).in1 - stem.begin());
  // Of a short stem only the last letter: too many words begin like the rest.
  const std::size_t kept = stem.size() > 5 ? stem.size() - 2 : std::max<std::size_t>(stem.size(), 1) - 1;
  return stem.substr(0, std::max<std::size_t>(std::min(shared, kept), 1));
}
