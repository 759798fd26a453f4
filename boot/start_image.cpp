#include "boot/start_image.h"

#include <algorithm>

#include "boot/bootm.h"
#include "boot/os_place.h"
#include "common/console/console.h"
#include "common/text/format.h"
#include "env/env.h"
#include "memory_map/mapped_flash.h"
#include "memory_map/ram.h"

namespace tarn {
namespace {

constexpr int kTail = BMST_RAMDISK | BMST_PREP | BMST_FAKE | BMST_GO;

int unpack_kernel(int comp) {
  image_info &os = images.os;
  os.load = env_get_hex("kernel_comp_addr_r", 0);
  const ulong size = env_get_hex("kernel_comp_size", 0);
  if (!os.load || !size) {
    puts("kernel_comp_addr_r or kernel_comp_size is not provided!\n");
    return 1;
  }
  os.image_len = std::min(size, memory_at(os.start));
  os.comp = u8(comp);
  os.type = IH_TYPE_KERNEL;
  if (!bootm_unpack_os(&images, 0)) return 0;
  printf("ERROR: the Image at 0x%lx is damaged, or there is not enough free memory to decompress it\n", os.start);
  return 1;
}

// Fails if something else was loaded into the memory that the kernel needs: that may have overwritten the end of the
// kernel's file, so moving the kernel wouldn't help.
int check_loaded_kernel(ulong image) {
  const bool is_loaded = !mapped_flash_at(image) && booti_runs_anywhere(image);
  return is_loaded && bootm_check_os_place(&images, image, booti_memory_size(image));
}

// An image request as an argument list, which the boot steps and some systems expect.
class Operands {
 public:
  explicit Operands(const ImageRequest &request)
      : words_{request.image, request.ramdisk ? request.ramdisk : "-", request.device_tree},
        count_{request.device_tree ? 3
               : request.ramdisk   ? 2
               : request.image     ? 1
                                   : 0} {}
  int count() const { return count_; }
  char *const *words() const { return const_cast<char *const *>(words_); }
  ulong image() const { return count_ ? hextoul(words_[0], nullptr) : image_load_addr; }

 private:
  const char *words_[4];
  int count_;
};

int run_states(const Operands &operands, int states) {
  return do_bootm_states(nullptr, 0, operands.count(), operands.words(), states, &images, 0);
}

int find_companions(const Operands &operands) { return bootm_find_images(0, operands.count(), operands.words()); }

// `size` is all the memory that the kernel needs at `place`.
int start_kernel(const Operands &operands, ulong place, ulong size, u8 arch) {
  if (bootm_move_os(&images, place, size) || bootm_check_os_place(&images, place, size)) return 1;
  images.ep = images.os.start = place;
  images.os.end = place + size;
  images.os.os = IH_OS_LINUX;
  images.os.arch = arch;
  return run_states(operands, kTail);
}

}  // namespace

int start_image(const ImageRequest &request) { return run_states(Operands{request}, kWholeBoot); }

int start_arm64_kernel(const ImageRequest &request) {
  Operands operands{request};
  if (run_states(operands, BMST_START)) return 1;
  image_info &os = images.os;
  os.start = os.image_start = operands.image();
  os.end = os.start + std::max(booti_memory_size(os.start), kArm64KernelHeader);  // a minimum if it is compressed
  if (find_companions(operands)) return 1;
  const int comp = image_decomp_type(reinterpret_cast<u8 *>(os.start), 2);
  if (comp > 0 ? unpack_kernel(comp) : check_loaded_kernel(os.start)) return 1;

  // A decompressed kernel goes to where the compressed one was, if that is RAM.
  const ulong image = mapped_flash_at(os.start) ? os.image_start : os.start;
  ulong place = image, size;
  if (booti_setup(os.image_start, &place, &size, mapped_flash_at(image))) return 1;
  if (comp <= 0) os.image_len = std::min(size, memory_at(image));
  place = bootm_place_with_room(&images, place, size);
  if (place != image) printf("Moving Image from 0x%lx to 0x%lx, end=%lx\n", image, place, place + size);
  return start_kernel(operands, place, size, IH_ARCH_ARM64);
}

int start_arm_kernel(const ImageRequest &request) {
  Operands operands{request};
  ulong start, end;
  if (run_states(operands, BMST_START) || bootz_setup(operands.image(), &start, &end)) return 1;
  images.os.start = images.os.image_start = operands.image();
  images.os.end = images.os.start + end - start;
  if (find_companions(operands)) return 1;
  return start_kernel(operands, operands.image(), end - start, IH_ARCH_ARM);
}

}  // namespace tarn
