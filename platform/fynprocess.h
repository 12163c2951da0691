// Which process this is. Storage files ask at each step, so this costs a call to the system only once.
#pragma once

#include <sys/types.h>

pid_t FynCurrentProcess();
