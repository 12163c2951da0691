/*
 * Empties a used token, flags and source range included, for its owner.
 */
#include "language/framework/fyntoken.h"

void FynToken::reset(FynLanguageSystem* owner) {
  owner_ = owner;
  text_.clear();
  sourcePosition_ = sourceLength_ = 0;
  flags_ = 0;
}
