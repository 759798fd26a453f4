// The line format of the "bdinfo" command, shared with the architecture's part of its output.
#pragma once

#include "lib/types.h"

namespace tarn {

void bdinfo_print_num_l(const char *name, ulong value);
void bdinfo_print_num_ll(const char *name, unsigned long long value);
void arch_print_bdinfo();

}  // namespace tarn
