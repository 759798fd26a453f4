// What the running application's loaded image protocol contains.
#include <algorithm>

#include "efi/api/image.h"
#include "efi/selftest/unit_test.h"

namespace tarn {
namespace {

int execute() {
  efi_guid_t **protocols = nullptr;
  size_t count = 0;
  if (efi_st.boot->protocols_per_handle(efi_st.image, &protocols, &count))
    return efi_st_error("ProtocolsPerHandle failed\n");
  if (!protocols || !count) return efi_st_error("ProtocolsPerHandle returned no protocol\n");
  efi_st_printf("%u protocols installed on image handle\n", u32(count));
  bool found = std::any_of(protocols, protocols + count, [](auto *guid) { return *guid == efi_guid_loaded_image; });
  if (!found) {
    efi_st_printf("LoadedImageProtocol not found\n");
    return 1;
  }
  if (efi_st.boot->free_pool(protocols)) return efi_st_error("FreePool failed\n");

  auto *info = efi_st_open<efi_loaded_image>(efi_st.image, efi_guid_loaded_image);
  if (!info) return efi_st_error("OpenProtocol failed\n");
  if (info->revision != EFI_LOADED_IMAGE_PROTOCOL_REVISION) {
    efi_st_printf("Incorrect revision\n");
    return 1;
  }
  if (!info->system_table || info->system_table->hdr.signature != EFI_SYSTEM_TABLE_SIGNATURE) {
    efi_st_printf("System table reference missing\n");
    return 1;
  }
  return 0;
}

}  // namespace

EFI_UNIT_TEST(loadedimage) = {.name = "loaded image", .setup = efi_st_nothing_to_do, .execute = execute};

}  // namespace tarn
