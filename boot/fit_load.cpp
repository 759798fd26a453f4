// Loads one image of a FIT image.
#include "error_codes.h"
#include "fit.h"
#include "image_signature.h"

namespace tarn {

int fit_image_load(bootm_headers *, ulong, const char **, const char **, int, int, int, fit_load_op, ulong *, ulong *) {
  return -ENOSYS;
}
int boot_get_fdt_fit(bootm_headers *, ulong, const char **, const char **, int, ulong *, ulong *) { return -ENOSYS; }
int boot_get_setup_fit(bootm_headers *, u8, ulong *, ulong *) { return -ENOSYS; }
int fit_image_verify(const void *, int) { return 0; }
int fit_all_image_verify(const void *) { return 0; }
void fit_print_contents(const void *) {}
int fit_config_verify(const void *, int) { return -1; }

}  // namespace tarn
