// Updates of the firmware: capsules from a disk or from memory, and what can be updated.
#pragma once

#include "efi/api/capsule.h"

namespace tarn {

// --- Capsules ---

// The new firmware is only kept when the operating system accepts it.
constexpr u32 CAPSULE_FLAGS_ON_TRIAL = 0x8000;
// Capsules without a payload end a trial, in one way or the other.
inline constexpr efi_guid_t fwu_guid_os_request_fw_accept = "0c996046-bcc0-4d04-85ec-e1fcedf1c6f8"_guid;
inline constexpr efi_guid_t fwu_guid_os_request_fw_revert = "acd58b4b-c0e8-475f-99b5-6b3f7e07aaf0"_guid;
bool fwu_empty_capsule(const efi_capsule_header *capsule);

// Applies one capsule, whose stated size must be there.
[[nodiscard]] efi_status_t efi_capsule_update_firmware(efi_capsule_header *capsule_data);
// Applies capsules in memory; the list of their pieces is not needed.
[[nodiscard]] efi_status_t efi_update_capsule(efi_capsule_header **capsule_header_array, size_t capsule_count,
                                              u64 scatter_gather_list);
// Applies the files that an operating system has left, if it asked for that, and restarts the board.
[[nodiscard]] efi_status_t efi_launch_capsules();

// --- What can be updated ---

[[nodiscard]] efi_status_t efi_load_capsule_drivers();
extern efi_firmware_management_protocol efi_fmp_fit;

// The table for operating systems, kept up to date whenever another protocol instance appears.
[[nodiscard]] efi_status_t efi_esrt_register();
[[nodiscard]] efi_status_t efi_esrt_populate();

}  // namespace tarn
