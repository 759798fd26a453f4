// Firmware updates: applying capsules from a disk or from memory, and listing what can be updated.
#pragma once

#include "efi/api/capsule.h"

namespace tarn {

// --- Capsules ---

// The new firmware is on trial: it is only kept if the operating system accepts it.
constexpr u32 CAPSULE_FLAGS_ON_TRIAL = 0x8000;
// Capsules with these GUIDs bring no firmware. They end a trial by accepting the new firmware, or by going back to the
// old one.
inline constexpr efi_guid_t fwu_guid_os_request_fw_accept = "0c996046-bcc0-4d04-85ec-e1fcedf1c6f8"_guid;
inline constexpr efi_guid_t fwu_guid_os_request_fw_revert = "acd58b4b-c0e8-475f-99b5-6b3f7e07aaf0"_guid;
bool fwu_empty_capsule(const efi_capsule_header *capsule);

// Applies one capsule. All its `capsule_image_size` bytes must be in memory.
[[nodiscard]] efi_status_t efi_capsule_update_firmware(efi_capsule_header *capsule_data);
// Applies capsules in memory. `scatter_gather_list` is ignored.
[[nodiscard]] efi_status_t efi_update_capsule(efi_capsule_header **capsule_header_array, size_t capsule_count,
                                              u64 scatter_gather_list);
// If an operating system has requested it, applies the capsule files that it has stored on the boot disk, and resets
// the board.
[[nodiscard]] efi_status_t efi_launch_capsules();

// --- What can be updated ---

[[nodiscard]] efi_status_t efi_load_capsule_drivers();
extern efi_firmware_management_protocol efi_fmp_fit;

// The ESRT, which tells operating systems what firmware can be updated. It is rebuilt whenever another instance of the
// firmware management protocol is installed.
[[nodiscard]] efi_status_t efi_esrt_register();
[[nodiscard]] efi_status_t efi_esrt_populate();

}  // namespace tarn
