#include "boot/start_image.h"

#include <algorithm>

#include "arch/global_data.h"
#include "boot/bootm.h"
#include "boot/os_place.h"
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

struct PackedKernel {
  int comp;
  ulong start, size;  // the size is a guess, and not too small
};

// Returns the length, 0 on failure.
ulong unpack_to(ulong address, const PackedKernel &kernel) {
  constexpr ulong kLargest = ~0u;
  ulong room = std::min(kernel.size, kLargest / kLargestExpansion) * kLargestExpansion, length;
  room = std::min(room, bootm_room_at(&images, address));
  const bool failed = !room || image_decomp(kernel.comp, 0, kernel.start, IH_TYPE_KERNEL, at(address), at(kernel.start),
                                            kernel.size, room, &length);
  return failed ? 0 : length;
}

// Where a kernel may also stay.
ulong largest_free_place() {
  boot_fdt_add_mem_rsv_regions(&images.lmb, images.ft_addr);
  return align_up(lmb_largest_gap(&images.lmb).base, kArm64KernelAlignment);
}

// Unpacks the kernel beside itself and moves it back to where it was loaded, if that is RAM with enough room.
int unpack_kernel(int comp, ulong *place) {
  const ulong image = *place, flash = mapped_flash_at(image);
  ulong address = env_get_hex("kernel_comp_addr_r", 0), size = env_get_hex("kernel_comp_size", 0);
  if (!address || !size) {
    puts("kernel_comp_addr_r or kernel_comp_size is not provided!\n");
    return 1;
  }
  const PackedKernel kernel{comp, image, std::min(size, flash ? flash : bootm_room_at(&images, image))};
  ulong length;
  {
    HeldMemory packed{&images.lmb, image, kernel.size};
    length = unpack_to(address, kernel);
    if (!length) {  // something may lie there, or it is the address of a board with its memory elsewhere
      address = largest_free_place();
      length = unpack_to(address, kernel);
    }
  }
  if (!length) {
    printf("ERROR: the Image at 0x%lx is damaged, or there is no room to unpack it\n", image);
    return 1;
  }
  if (flash || std::max(length, booti_memory_size(address)) > bootm_room_at(&images, image)) *place = address;
  else memmove_wd(at(image), at(address), length);
  return 0;
}

// What was loaded into the memory behind the kernel's file may also have damaged the file.
int check_loaded_kernel(ulong image) {
  const bool is_loaded = !mapped_flash_at(image) && is_arm64_kernel(image) && booti_may_lie_anywhere(image);
  return is_loaded && bootm_check_os_place(&images, image, booti_memory_size(image));
}

// Brings the kernel to where it can run, and spares what belongs to it. The size is what it needs, with the memory
// behind its file.
int place_kernel(ulong image, ulong *destination, ulong *size) {
  const int comp = image_decomp_type(static_cast<u8 *>(at(image)), 2);
  if (comp <= 0 && check_loaded_kernel(image)) return 1;
  HeldCompanions companions{&images};
  if (comp > 0 && unpack_kernel(comp, &image)) return 1;
  const ulong flash = mapped_flash_at(image), there = flash ? flash : bootm_room_at(&images, image);
  if (booti_setup(image, destination, size, flash)) return 1;
  bool may_go_there = *size <= bootm_room_at(&images, *destination);
  // Large kernels don't fit below the secure firmware, and others reach into memory that is reserved.
  if (!may_go_there || fdt_reserves_any(images.ft_addr, *destination, *size)) {
    const ulong elsewhere = bootm_other_place(&images, image, *destination, *size);
    may_go_there |= elsewhere != *destination;
    *destination = elsewhere;
  }
  if (*destination == image) return 0;

  printf("Moving Image from 0x%lx to 0x%lx, end=%lx\n", image, *destination, *destination + *size);
  if (!there) return does_not_fit(image);
  if (!may_go_there) return does_not_fit(*destination);
  memmove_wd(at(*destination), at(image), std::min(*size, there));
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

int find_companions(const Operands &operands) { return bootm_find_images(0, operands.count(), operands.words()); }

// The kernel lies in its final place.
int start_kernel(const Operands &operands, ulong start, ulong size, u8 arch) {
  if (bootm_check_os_place(&images, start, size)) return 1;
  images.ep = images.os.start = start;
  images.os.end = start + size;
  lmb_reserve_rest(&images.lmb, start, size);
  images.os.os = IH_OS_LINUX;
  images.os.arch = arch;
  return run_states(operands, kTail);
}

}  // namespace

int start_image(const ImageRequest &request) { return run_states(Operands{request}, kWholeBoot); }

int start_arm64_kernel(const ImageRequest &request) {
  Operands operands{request};
  if (run_states(operands, BMST_START)) return 1;
  const ulong image = operands.image();
  images.os.start = image;
  images.os.end = image + std::max(booti_memory_size(image), kArm64KernelHeader);  // at least, when it is packed
  ulong destination, size;
  if (find_companions(operands)) return 1;
  images.os.end = image;  // the kernel may also be moved over itself
  if (place_kernel(image, &destination, &size)) return 1;
  return start_kernel(operands, destination, size, IH_ARCH_ARM64);
}

int start_arm_kernel(const ImageRequest &request) {
  Operands operands{request};
  ulong start, end;
  if (run_states(operands, BMST_START) || bootz_setup(operands.image(), &start, &end)) return 1;
  images.os.start = operands.image();
  images.os.end = images.os.start + end - start;
  if (find_companions(operands)) return 1;
  return start_kernel(operands, operands.image(), end - start, IH_ARCH_ARM);
}

}  // namespace tarn
