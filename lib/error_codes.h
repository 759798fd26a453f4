// Error numbers in the Linux numbering; functions return them negated.
#pragma once

#include <errno.h>
#ifdef __aarch64__
#undef errno  // the C library's macro; the loader has no such variable
#endif

namespace tarn {

constexpr int EPROBE_DEFER = 517;
constexpr int ENOTSUPP = 524;
constexpr int ETOOSMALL = 525;

}  // namespace tarn
