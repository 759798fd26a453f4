// Replaces functions and data of other folders that the UEFI code uses.
#include "board/firmware_images.h"
#include "efi/fwu/fake_banks.h"

namespace tarn {

// There is one firmware image, and writing it always succeeds.
static constexpr efi_fw_image fw_images[] = {{kBankImage, u"VEXOR-FIP", 1}};
constinit const efi_capsule_update_info update_info = {.dfu_string = nullptr, .num_images = 1, .images = fw_images};
int dfu_write_by_name(const char *, const void *, uint, const char *, const char *) { return 0; }
int dfu_check_by_name(const char *, uint, const char *, const char *) { return 0; }

}  // namespace tarn
