// Called by the C++ library's headers for an index out of range. There are no exceptions, so it panics.
#include "common/panic/panic.h"

namespace std {

[[noreturn]] void __throw_out_of_range_fmt(const char *message, ...) { ::tarn::panic_str(message); }

}  // namespace std
