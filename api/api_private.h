// The arguments of a numbered call, and the functions for storage devices.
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
// Describes the storage device after the one in `info`, or the first one if the cookie is null. Sets the cookie to null
// after the last device.
[[nodiscard]] int dev_enum_storage(device_info *info);
[[nodiscard]] int dev_open_stor(void *cookie);
// Return the number of blocks transferred, 0 if the cookie isn't a usable device.
ulong dev_read_stor(void *cookie, void *buffer, ulong count, ulong start);
ulong dev_write_stor(void *cookie, const void *buffer, ulong count, ulong start);

}  // namespace tarn
