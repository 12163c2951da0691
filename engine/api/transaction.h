// Functions that change a database in the application's transaction.
#pragma once

#include <algorithm>
#include <utility>

#include "engine/api/boundary.h"

// What a handle keeps of the last failure.
enum FynTransactionCode {
  transactionOk = 1000,
  transactionFailed = 1001,
  transactionNoKeys = 1002,
  transactionNoFile = 1003
};

// Once the changes are ready to be committed there is nothing left but the end.
enum class FynStep { change, end };

// Runs a function on the transaction's database. It gives 1 or more for success, 0 when it failed and changed
// nothing, and less when only the abort is left, as after running out of memory. The result is 0 for
// failures, and the handle's code is `transactionFailed` unless the function says more.
template <FynStep step = FynStep::change, typename Function>
int FynWithTransaction(sTRANStag* handle, Function&& function) noexcept {
  return FynWithDatabase(handle ? handle->db : nullptr, 0, [&](FynClientDatabase& database) {
    if (handle->state != 0) {
      database.handler().internal(161);
      return 0;
    }
    const int before = std::exchange(handle->code, transactionFailed);
    if (step == FynStep::change && database.isReady()) {
      database.handler().internal(162);
      return 0;
    }
    const int result = FynTry(-1, [&] { return function(database); });
    if (result > 0) handle->code = before;
    if (result < 0) handle->state = 2;
    return std::max(result, 0);
  });
}
