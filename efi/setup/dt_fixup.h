// The protocol that prepares an application's device tree.
#pragma once

#include "efi/api/dt_fixup.h"

namespace tarn {

extern efi_dt_fixup_protocol efi_dt_fixup_prot;

}  // namespace tarn
