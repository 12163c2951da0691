// VykWin32Error: a failure of the operating system as a message. The name is historic; the codes are errno
// values.
#pragma once

#include "platform/vykerror.h"

// Code 0 stands for the calling thread's errno, which must not have been disturbed since the failed call.
FYN_EXPORT VykMsg* VykWin32Error(std::uint32_t code = 0);
