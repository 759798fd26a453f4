// Error numbers in the Linux numbering; functions return them negated.
#pragma once

#include <errno.h>
#undef errno

namespace tarn {

constexpr int EPROBE_DEFER = 517;
constexpr int ENOTSUPP = 524;

}  // namespace tarn
