// Lower floors don't call UEFI, they announce events: efi/listeners.cpp listens. EVT_DM_POST_PROBE tells of new disks,
// EVT_DM_PRE_REMOVE of those that go.
//
// The UEFI firmware interface as start-up, the boot commands and the crash dump see it.
#pragma once

#include "board/firmware_images.h"
#include "efi/api/memory.h"
#include "efi/api/types.h"

namespace tarn {

struct cmd_tbl;
struct efi_device_path;

// Start-up and crash handling. The reserved register may hold an application's value when an exception arrives.
void efi_save_gd();
void efi_restore_gd();
[[nodiscard]] int efi_memory_init();
[[nodiscard]] int efi_init_early();
void efi_print_image_infos(void *pc);
[[nodiscard]] efi_status_t efi_add_memory_map(u64 start, u64 size, int memory_type);

[[nodiscard]] efi_status_t efi_init_obj_list();
[[nodiscard]] efi_status_t efi_launch_capsules();
[[nodiscard]] efi_status_t efi_install_fdt(void *fdt);
[[nodiscard]] efi_status_t efi_run_image(void *source_buffer, size_t source_size);
void efi_set_bootdev(const char *dev, const char *devnr, const char *path, void *buffer, size_t buffer_size);
void efi_net_set_dhcp_ack(const void *pkt, int len);
efi_status_t efi_free_pool(void *buffer);
char16_t *efi_dp_str(const efi_device_path *dp);

}  // namespace tarn
