// What the house of UEFI needs of its rooms that aren't built for the host.
#include <cstring>

#include "board/firmware_images.h"
#include "common/hash/checksum.h"
#include "efi/disk/disk.h"
#include "efi/efi_loader.h"
#include "efi/fwu/fake_banks.h"
#include "efi/runtime/runtime.h"

namespace tarn {

SystemPartition efi_system_partition = {.uclass_id = UCLASS_INVALID};
efi_runtime_services efi_runtime_services_table;
efi_system_table systab;
efi_status_t efi_convert_pointer(size_t, void **) { return EFI_SUCCESS; }
void efi_memcpy_runtime(void *destination, const void *source, size_t size) {
  for (size_t i = 0; i < size; i++) static_cast<char *>(destination)[i] = static_cast<const char *>(source)[i];
}
u32 efi_crc32_runtime(const void *data, size_t size) { return crc32(0, static_cast<const u8 *>(data), uint(size)); }
void efi_update_table_header_crc32(efi_table_hdr *) {}
void efi_set_bootdev(const char *, const char *, const char *, void *, size_t) {}

// The firmware's images find their places.
static constexpr efi_fw_image fw_images[] = {{kBankImage, u"VEXOR-FIP", 1}};
constinit const efi_capsule_update_info update_info = {.dfu_string = nullptr, .num_images = 1, .images = fw_images};
int dfu_write_by_name(const char *, const void *, uint, const char *, const char *) { return 0; }

}  // namespace tarn
