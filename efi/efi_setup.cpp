// The UEFI firmware interface. Not offered yet: start-up passes, and whoever asks for UEFI is told so.
#include "common/text/format.h"
#include "efi/efi_loader.h"
#include "shell/command.h"

namespace tarn {

// The run-time services are relocated with the rest of the image.
void efi_runtime_relocate(ulong offset, efi_mem_desc *map) {}

int efi_memory_init() {
  efi_add_known_memory();
  return 0;
}
int efi_init_early() { return 0; }
void efi_print_image_infos(void *pc) {}
efi_status_t efi_add_memory_map(u64 start, u64 size, int memory_type) { return EFI_SUCCESS; }

efi_status_t efi_init_obj_list() { return EFI_UNSUPPORTED; }
efi_status_t efi_install_fdt(void *fdt) { return EFI_UNSUPPORTED; }
efi_status_t efi_run_image(void *source_buffer, size_t source_size) { return EFI_UNSUPPORTED; }
void efi_set_bootdev(const char *dev, const char *devnr, const char *path, void *buffer, size_t buffer_size) {}

efi_status_t efi_get_memory_map_alloc(size_t *map_size, efi_mem_desc **memory_map) {
  *map_size = 0;
  *memory_map = nullptr;
  return EFI_UNSUPPORTED;
}

efi_status_t efi_free_pool(void *buffer) {
  printf("%s: illegal free 0x%p\n", __func__, buffer);
  return EFI_INVALID_PARAMETER;
}

char16_t *efi_dp_str(const efi_device_path *dp) { return nullptr; }

static int unsupported() {
  printf("UEFI is not supported\n");
  return CMD_RET_FAILURE;
}
int do_bootefi(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) { return unsupported(); }
int do_env_print_efi(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) { return unsupported(); }
int do_env_set_efi(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) { return unsupported(); }

}  // namespace tarn
