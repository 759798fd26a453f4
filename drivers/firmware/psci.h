// Power and reset requests to the secure firmware.
#pragma once

#include "lib/types.h"

namespace tarn {

enum psci_conduit : int { PSCI_CONDUIT_NONE, PSCI_CONDUIT_HVC, PSCI_CONDUIT_SMC };

constexpr u32 PSCI_VERSION = 0x84000000;
constexpr u32 PSCI_SYSTEM_OFF = 0x84000008;
constexpr u32 PSCI_SYSTEM_RESET = 0x84000009;
constexpr u32 PSCI_FEATURES = 0x8400000a;
constexpr u32 PSCI_SYSTEM_RESET2 = 0xc4000012;
constexpr s32 PSCI_RET_NOT_SUPPORTED = -1;

// Also used by a running operating system, through the UEFI run-time services.
extern int psci_method;
ulong invoke_psci_fn(ulong function_id, ulong arg0, ulong arg1, ulong arg2);

void do_psci_probe();
// These return only if the request fails.
void psci_sys_reset(u32 type);
void psci_sys_poweroff();

enum efi_reset_type : int {
  EFI_RESET_COLD,
  EFI_RESET_WARM,
  EFI_RESET_SHUTDOWN,
  EFI_RESET_PLATFORM_SPECIFIC,
};
efi_status_t efi_reset_system_init();
void efi_reset_system(efi_reset_type reset_type, efi_status_t reset_status, ulong data_size, void *reset_data);

}  // namespace tarn
