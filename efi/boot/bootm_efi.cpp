// Lets "bootm" start images that contain a UEFI program.
#include "boot/bootm.h"
#include "boot/os_place.h"
#include "common/text/format.h"
#include "efi/efi_loader.h"
#include "efi/memory/held_pages.h"

namespace tarn {

static int efi_failed(const char *action, efi_status_t status) {
  printf("## Failed to %s: r = %lu\n", action, efi_error_number(status));
  return 1;
}

static int do_bootm_efi(int state, int argc, char *const argv[], bootm_headers *images) {
  if (state != BMST_GO) return 0;
  if (int error = bootm_find_images(BMST_GO, argc, argv)) return error;
  if (bootm_check_os_place(images, images->os.load, images->os.image_len)) return 1;
  const HeldPages loadables{images->loadables};
  {
    // The program and the device tree have been checked, but may be in memory that UEFI's allocator considers free:
    // keep it away from them.
    const HeldPages program{reinterpret_cast<void *>(images->ep), images->os.image_len};
    const HeldPages tree{images->ft_addr, images->ft_content_len};
    if (efi_status_t status = efi_init_obj_list()) return efi_failed("initialize UEFI sub-system", status);
    if (efi_status_t status = efi_install_fdt(images->ft_len ? images->ft_addr : nullptr))
      return efi_failed("install device tree", status);
  }
  announce_system("EFI", "do_bootm_efi", images->ep);
  images->os.type = IH_TYPE_STANDALONE;  // "bootm" must not reset the board when the program returns
  return efi_run_image(reinterpret_cast<void *>(images->ep), images->os.image_len) ? 1 : 0;
}

BOOT_OS(efi) = {IH_OS_EFI, do_bootm_efi};

}  // namespace tarn
