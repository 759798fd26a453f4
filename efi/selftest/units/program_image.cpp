#include "efi/selftest/units/program_image.h"

#include <cstring>

namespace tarn {

int ProgramImage::expand(SelfTestProgram program) {
  data = efi_st_allocate<u8>(kSize);
  if (!data) return efi_st_error("Out of memory\n");
  efi_st.boot->copy_mem(data, efi_selftest_program(program).data(), kSize);
  return 0;
}

int ProgramImage::free() { return data && efi_st.boot->free_pool(data) ? efi_st_error("Failed to free image\n") : 0; }

int efi_st_start_exiting_program(efi_handle_t image) {
  size_t exit_data_size = 0;
  char16_t *exit_data = nullptr;
  if (efi_st.boot->start_image(image, &exit_data_size, &exit_data) != EFI_UNSUPPORTED)
    return efi_st_error("Wrong return value from application\n");
  constexpr char16_t expected[] = u"SUCCESS";
  if (!exit_data || exit_data_size != sizeof expected || memcmp(exit_data, expected, sizeof expected))
    return efi_st_error("Incorrect exit data\n");
  return efi_st.boot->free_pool(exit_data) ? efi_st_error("Failed to free exit data\n") : 0;
}

}  // namespace tarn
