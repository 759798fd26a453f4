// What the C++ library's headers call when a range is violated. Without exceptions this is a defect like any other.
#include "common/panic/panic.h"

namespace std {

[[noreturn]] void __throw_out_of_range_fmt(const char *message, ...) { ::tarn::panic_str(message); }

}  // namespace std
