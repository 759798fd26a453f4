// Programs that return, that call Exit, and that crash.
#include "efi/selftest/units/program_image.h"

namespace tarn {
namespace {

// Shared by the units below: a set-up function fills it with one of three programs, load passes
// its bytes to the firmware, and tear_down frees it.
ProgramImage program;

int set_up_returning() { return program.expand(SelfTestProgram::kReturns); }
int set_up_exiting() { return program.expand(SelfTestProgram::kExits); }
int set_up_crashing() { return program.expand(SelfTestProgram::kCrashes); }

// Loads from memory, not from a disk: the source is the buffer in `program`, which must have been
// expanded before. `path` only tells the firmware where the image supposedly came from, and may be
// null.
int load(efi_handle_t &image, efi_device_path *path = nullptr) {
  image = nullptr;
  return efi_st.boot->load_image(false, efi_st.image, path, program.data, program.kSize, &image)
             ? efi_st_error("Failed to load image\n")
             : 0;
}

int execute_returning() {
  efi_handle_t image;
  if (load(image)) return 1;
  // This status is the program's own return value, passed on by StartImage, so EFI_SUCCESS would
  // count as a failure here.
  return efi_st.boot->start_image(image, nullptr, nullptr) == EFI_INCOMPATIBLE_VERSION
             ? 0
             : efi_st_error("Wrong return value from application\n");
}

int execute_exiting() {
  efi_handle_t image;
  return load(image) || efi_st_start_exiting_program(image);
}

int execute_crashing() {
  static const FilePath<8> path{u"bug.efi"};
  efi_handle_t image;
  if (load(image, as_device_path(path))) return 1;
  // The crash should keep this call from returning, so getting to the next line is itself the
  // failure.
  efi_st.boot->start_image(image, nullptr, nullptr);
  return efi_st_error("Exception not triggered\n");
}

int tear_down() { return program.free(); }

}  // namespace

EFI_UNIT_TEST(startimage) = {
    .name = "start image return", .setup = set_up_returning, .execute = execute_returning, .teardown = tear_down};
EFI_UNIT_TEST(startimage_exit) = {
    .name = "start image exit", .setup = set_up_exiting, .execute = execute_exiting, .teardown = tear_down};
// Has no tear-down, since control doesn't come back when the test works.
EFI_UNIT_TEST(exception) = {
    .name = "exception", .setup = set_up_crashing, .execute = execute_crashing, .on_request = true};

}  // namespace tarn
