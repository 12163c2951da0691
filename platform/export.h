// FYN_EXPORT marks what an application or a reader library may use; everything else stays inside
// libfyn24b.so.
#pragma once

#define FYN_EXPORT __attribute__((visibility("default")))
