// The UEFI functions that start-up, "bootm" and the crash dump use.
//
// Lower layers don't call UEFI, but announce events. The listeners are in efi/listeners.cpp and other files of this
// layer. EVT_DM_POST_PROBE reports new disks, EVT_DM_PRE_REMOVE those that are removed.
#pragma once

#include "board/firmware_images.h"
#include "efi/api/memory.h"
#include "efi/api/types.h"

namespace tarn {

struct cmd_tbl;
struct efi_device_path;

// For start-up and exception handlers. When an exception occurs, register x18 may have an application's value.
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
