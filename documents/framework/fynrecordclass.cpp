/*
 * Puts questions to the whole list of record classes, from the newest to the oldest. A new
 * document goes to the highest bidder, which also completes its keys; later the class name in
 * those keys leads `MakeInstance` back to the same class. Looks give the stretch of such a search
 * a number that others can compare.
 */
#include "documents/framework/fynrecordclass.h"

#include <algorithm>

#include "platform/fynerrorhandler.h"

namespace {

std::uint32_t looks = 0, nestedLooks = 0;

}  // namespace

FynRecordClass::Look::Look() {
  // Only the outermost look gets a new number. When the counter runs over to 0 it becomes 1, as 0
  // means that none is under way.
  if (nestedLooks++ == 0) looks = std::max(looks + 1, 1U);
}

FynRecordClass::Look::~Look() {
  --nestedLooks;
}

std::uint32_t FynRecordClass::currentLook() {
  return nestedLooks > 0 ? looks : 0;
}

FynRecordClass* FynRecordClass::FindRecordClass(FynDatabaseInfo* database, FynRecordKeys& keys) {
  const Look look;
  FynRecordClass* chosen = nullptr;
  FynRecordKeys completed = keys;
  int best = 0;
  for (FynRecordClass* each = FirstRecordClass(); each; each = each->nextRecordClass()) {
    // Each class fills in a fresh copy, so nothing that a loser wrote reaches the next class or
    // the caller.
    FynRecordKeys trial = keys;
    const int score = each->canInstantiate(database, trial, 0);
    if (score <= best) continue;
    best = score;
    chosen = each;
    completed = trial;
  }
  keys = completed;
  return chosen;
}

FynView FynRecordClass::MakeInstance(const FynRecordKeys& keys, FynDatabaseInfo* database, std::int32_t docid,
                                     FynEncrypter* encrypter) {
  // The stored name may fill all its 100 bytes without a zero behind it, so it is copied before it
  // is used as a C string.
  const std::string name(FynRecordKeys::nameIn(keys.recordClass()));
  FynRecordClass* found = FindRecordClass(name.c_str());
  return found ? found->makeInstance(keys, database, docid, encrypter) : FynView();
}

void FynRecordClass::MaxKeySizes(FynDatabaseInfo* database, sSTORAGEKEYtag& sizes) {
  sizes.appLength = sizes.cntnrLength = sizes.recLength = 0;
  const auto raise = [](int& length, int needed, std::size_t room) {
    // Limited to the room in the structure: a class that asks for 3000 bytes of container name
    // counts as 240.
    length = std::max(length, std::min(needed, static_cast<int>(room)));
  };
  for (FynRecordClass* each = FirstRecordClass(); each; each = each->nextRecordClass()) {
    sSTORAGEKEYtag needed{};
    if (!each->keySizes(database, needed)) continue;
    raise(sizes.appLength, needed.appLength, sizeof sizes.app);
    raise(sizes.cntnrLength, needed.cntnrLength, sizeof sizes.cntnr);
    raise(sizes.recLength, needed.recLength, sizeof sizes.rec);
  }
}

bool FynRecordClass::Startup(FynErrorHandler* handler, FynDatabaseInfo* database) {
  for (FynRecordClass* each = FirstRecordClass(); each; each = each->nextRecordClass()) {
    if (each->startup(database)) continue;
    handler->internal(4194);
    return false;
  }
  return true;
}

bool FynRecordClass::Shutdown(FynErrorHandler* handler, FynDatabaseInfo* database) {
  bool done = true;
  for (FynRecordClass* each = FirstRecordClass(); each; each = each->nextRecordClass()) {
    if (each->shutdown(database)) continue;
    handler->internal(4195);
    done = false;
  }
  return done;
}
