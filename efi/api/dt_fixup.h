// The protocol that applies the firmware's fix-ups and reservations to an application's own device tree.
#pragma once

#include "efi/api/types.h"

namespace tarn {

constexpr u32 EFI_DT_APPLY_FIXUPS = 1, EFI_DT_RESERVE_MEMORY = 2, EFI_DT_INSTALL_TABLE = 4;

struct efi_dt_fixup_protocol {
  u64 revision;
  efi_status_t (*fixup)(efi_dt_fixup_protocol *self, void *dtb, size_t *buffer_size, u32 flags);
};
constexpr u64 EFI_DT_FIXUP_PROTOCOL_REVISION = 0x10000;

inline constexpr efi_guid_t efi_dt_fixup_protocol_guid = "e617d64c-fe08-46da-f4dc-bbd5870c7300"_guid;

}  // namespace tarn
