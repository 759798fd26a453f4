// The events that were created; tests signal them.
#pragma once

#include <vector>

#include "efi/api/boot_services.h"

namespace tarn {

struct EfiNotification {
  u32 type;
  efi_notify_function function;
};
extern std::vector<EfiNotification> efi_notifications;

}  // namespace tarn
