// Ends by calling Exit, with data for the program that has started it.
#include "efi/api/boot_services.h"
#include "efi/api/console.h"
#include "efi/api/image.h"
#include "efi/api/system_table.h"

using namespace tarn;

namespace {

void print(efi_system_table *system, const char16_t *text) { system->con_out->output_string(system->con_out, text); }

// Whether the loaded image protocol gives the right address range for this program.
bool knows_own_place(efi_handle_t image, efi_system_table *system) {
  void *interface;
  if (system->boottime->open_protocol(image, &efi_guid_loaded_image, &interface, image, nullptr,
                                      EFI_OPEN_PROTOCOL_GET_PROTOCOL)) {
    print(system, u"Could not open loaded image protocol");
    return false;
  }
  auto *info = static_cast<efi_loaded_image *>(interface);
  u64 here = reinterpret_cast<u64>(&knows_own_place), start = reinterpret_cast<u64>(info->image_base);
  if (here >= start && here - start < info->image_size) return true;
  print(system, u"Incorrect image_base or image_size\n");
  return false;
}

}  // namespace

extern "C" efi_status_t efi_main(efi_handle_t image, efi_system_table *system) {
  asm volatile("mov x18, #0" ::: "x18");  // programs may change x18
  print(system, u"EFI application calling Exit\n");
  if (!knows_own_place(image, system)) {
    print(system, u"Loaded image protocol missing\n");
    system->boottime->exit(image, EFI_NOT_FOUND, 0, nullptr);
    return EFI_NOT_FOUND;
  }
  static char16_t data[] = u"SUCCESS";
  system->boottime->exit(image, EFI_UNSUPPORTED, sizeof data, data);
  return EFI_SUCCESS;
}
