// The arguments of a numbered call, and the storage half of the interface.
#pragma once

#include <cstdarg>

#include "api/application_interface.h"

namespace tarn {

struct Arguments {
  va_list list;
  template <class T>
  T next() {
    return va_arg(list, T);
  }
};

void dev_stor_init();
// Steps to the next storage device; the cookie becomes null after the last one.
[[nodiscard]] int dev_enum_storage(device_info *info);
[[nodiscard]] int dev_open_stor(void *cookie);
// The number of blocks done, 0 for a cookie that is no usable device.
ulong dev_read_stor(void *cookie, void *buffer, ulong count, ulong start);
ulong dev_write_stor(void *cookie, const void *buffer, ulong count, ulong start);

}  // namespace tarn
