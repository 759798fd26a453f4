// Error numbers in the Linux numbering; functions return them negated.
#pragma once

#include <errno.h>
#ifdef __aarch64__
#undef errno  // the macro of the C library; nothing in the loader stands behind it
#endif

namespace tarn {

constexpr int EPROBE_DEFER = 517;
constexpr int ENOTSUPP = 524;
constexpr int ETOOSMALL = 525;

}  // namespace tarn
