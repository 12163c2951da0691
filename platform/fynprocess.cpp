/*
 * Asks the system once for the process id and forgets it in a forked child, which would otherwise
 * answer with its parent's.
 */
#include "platform/fynprocess.h"

#include <pthread.h>
#include <unistd.h>

namespace {

pid_t process = 0;  // until somebody asks

}  // namespace

pid_t FynCurrentProcess() {
  if (process == 0) {
    [[maybe_unused]] static const int once = ::pthread_atfork(nullptr, nullptr, [] { process = 0; });
    process = ::getpid();
  }
  return process;
}
