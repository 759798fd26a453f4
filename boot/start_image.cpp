#include "boot/start_image.h"

#include <algorithm>

#include "arch/global_data.h"
#include "boot/bootm.h"
#include "common/console/console.h"
#include "common/text/format.h"
#include "env/env.h"
#include "memory_map/mapped_flash.h"

namespace tarn {
namespace {

constexpr int kTail = BMST_RAMDISK | BMST_PREP | BMST_FAKE | BMST_GO;
constexpr ulong kLargestExpansion = 10;

void *at(ulong address) { return reinterpret_cast<void *>(address); }

int does_not_fit(ulong address) {
  printf("ERROR: no room for the Image at 0x%lx\n", address);
  return 1;
}

// Unpacks the kernel beside itself and moves it back to where it was loaded, if that is RAM.
int unpack_kernel(int comp, ulong *place) {
  const ulong image = *place, flash = mapped_flash_at(image);
  ulong address = env_get_hex("kernel_comp_addr_r", 0), size = env_get_hex("kernel_comp_size", 0);
  if (!address || !size) {
    puts("kernel_comp_addr_r or kernel_comp_size is not provided!\n");
    return 1;
  }
  // Neither the unpacked kernel nor its final place may reach into the running loader.
  constexpr ulong kLargest = ~0u;
  ulong limit = std::min(size, kLargest / kLargestExpansion) * kLargestExpansion;
  limit = std::min(limit, ulong{lmb_get_free_size(&images.lmb, address)});
  if (!flash) limit = std::min(limit, bootm_room_at(&images, image));
  if (address < gd->ram_base || address > gd->ram_top || !limit) {
    puts("kernel_comp_addr_r is outside of DRAM range!\n");
    return 1;
  }
  size = std::min(size, flash ? flash : bootm_room_at(&images, image));
  // What is still packed must not be written over.
  if (address < image) limit = std::min(limit, image - address);
  else size = std::min(size, address - image);
  ulong end;
  if (image_decomp(comp, 0, image, IH_TYPE_KERNEL, at(address), at(image), size, limit, &end)) {
    printf("ERROR: the Image at 0x%lx is damaged, or reaches into kernel_comp_addr_r (0x%lx)\n", image, address);
    return 1;
  }
  if (flash) {
    *place = address;
    return 0;
  }
  memmove_wd(at(image), at(address), end);
  return 0;
}

// Large kernels don't fit below the secure firmware. Most may also lie elsewhere.
void find_other_place(ulong image, ulong *destination, ulong size) {
  ulong beside_image;
  if (booti_setup(image, &beside_image, &size, false) || beside_image == *destination) return;
  constexpr ulong kAlignment = 2 * MiB;
  const ulong offset = *destination % kAlignment;
  if (ulong place = lmb_alloc(&images.lmb, offset + size, kAlignment)) {
    (void)lmb_free(&images.lmb, place, offset + size);  // it is reserved once the kernel lies there
    *destination = place + offset;
  }
}

// The size is what the kernel needs, with the memory behind its file.
int move_kernel(ulong image, ulong destination, ulong size) {
  printf("Moving Image from 0x%lx to 0x%lx, end=%lx\n", image, destination, destination + size);
  auto is_usable = [size](ulong place) { return size <= bootm_room_at(&images, place); };
  const ulong flash = mapped_flash_at(image);
  if (!flash && !is_usable(image)) return does_not_fit(image);
  if (!is_usable(destination)) return does_not_fit(destination);
  memmove_wd(at(destination), at(image), flash ? std::min(size, flash) : size);
  return 0;
}

// The steps of a boot, and some systems, take these texts in a row.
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

// The kernel lies in its final place: finds what belongs to it and hands over.
int start_kernel(const Operands &operands, ulong start, ulong size, u8 arch) {
  images.ep = images.os.start = start;
  images.os.end = start + size;
  (void)lmb_reserve(&images.lmb, start, size);  // refused when a part of it is reserved already
  if (bootm_find_images(0, operands.count(), operands.words(), start, size)) return 1;
  images.os.os = IH_OS_LINUX;
  images.os.arch = arch;
  return run_states(operands, kTail);
}

}  // namespace

int start_image(const ImageRequest &request) { return run_states(Operands{request}, kWholeBoot); }

int start_arm64_kernel(const ImageRequest &request) {
  Operands operands{request};
  if (run_states(operands, BMST_START)) return 1;
  ulong image = operands.image(), destination, size;
  int comp = image_decomp_type(static_cast<u8 *>(at(image)), 2);
  if (comp > 0 && unpack_kernel(comp, &image)) return 1;
  const bool in_flash = is_in_mapped_flash(image);
  if (booti_setup(image, &destination, &size, in_flash)) return 1;
  if (in_flash && size > bootm_room_at(&images, destination)) find_other_place(image, &destination, size);
  if (destination != image && move_kernel(image, destination, size)) return 1;
  return start_kernel(operands, destination, size, IH_ARCH_ARM64);
}

int start_arm_kernel(const ImageRequest &request) {
  Operands operands{request};
  ulong start, end;
  if (run_states(operands, BMST_START) || bootz_setup(operands.image(), &start, &end)) return 1;
  return start_kernel(operands, operands.image(), end - start, IH_ARCH_ARM);
}

}  // namespace tarn
