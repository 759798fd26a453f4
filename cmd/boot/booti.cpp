// "booti" and "bootz" start a raw kernel: the arm64 Image, packed or not, and the 32-bit zImage.
#include <algorithm>

#include "arch/global_data.h"
#include "arch/init.h"
#include "boot/bootm.h"
#include "cmd/memory_operand.h"
#include "common/console/console.h"
#include "common/text/format.h"
#include "env/env.h"

namespace tarn {
namespace {

constexpr int kTail = BMST_RAMDISK | BMST_PREP | BMST_FAKE | BMST_GO;
constexpr ulong kLargestExpansion = 10;
constexpr ulong kHeader = 64;

void *at(ulong address) { return reinterpret_cast<void *>(address); }

int does_not_fit(ulong address) {
  printf("ERROR: no room for the Image at 0x%lx\n", address);
  return 1;
}

// Unpacks the kernel beside itself and moves it back to where it was loaded.
int unpack_kernel(int comp, ulong image) {
  ulong address = env_get_hex("kernel_comp_addr_r", 0), size = env_get_hex("kernel_comp_size", 0);
  if (!address || !size) {
    puts("kernel_comp_addr_r or kernel_comp_size is not provided!\n");
    return 1;
  }
  // Neither the unpacked kernel nor its final place may reach into the running loader.
  constexpr ulong kLargest = ~0u;
  ulong limit = std::min(size, kLargest / kLargestExpansion) * kLargestExpansion;
  limit = std::min({limit, ulong{lmb_get_free_size(&images.lmb, address)}, bootm_room_at(&images, image)});
  if (address < gd->ram_base || address > gd->ram_top || !limit || !dram_make_usable(address, limit)) {
    puts("kernel_comp_addr_r is outside of DRAM range!\n");
    return 1;
  }
  size = std::min(size, bootm_room_at(&images, image));
  ulong end;
  if (image_decomp(comp, 0, image, IH_TYPE_KERNEL, at(address), at(image), size, limit, &end)) return 1;
  if (!dram_make_usable(image, end)) return does_not_fit(image);
  memmove_wd(at(image), at(address), end);
  return 0;
}

// The size is what the kernel needs, with the memory behind its file.
int move_kernel(ulong image, ulong destination, ulong size) {
  printf("Moving Image from 0x%lx to 0x%lx, end=%lx\n", image, destination, destination + size);
  for (ulong place : {image, destination})
    if (size > bootm_room_at(&images, place) || !dram_make_usable(place, size)) return does_not_fit(place);
  memmove_wd(at(destination), at(image), size);
  return 0;
}

int prepare_image(int flag, int argc, char *const argv[]) {
  ulong image = argc ? hextoul(argv[0], nullptr) : image_load_addr;
  if (!check_ram(image, kHeader)) return 1;
  int comp = image_decomp_type(static_cast<u8 *>(at(image)), 2);
  if (comp > 0 && unpack_kernel(comp, image)) return 1;

  ulong destination, size;
  if (booti_setup(image, &destination, &size, false)) return 1;
  if (destination != image && move_kernel(image, destination, size)) return 1;
  images.ep = images.os.start = destination;
  images.os.end = destination + size;
  lmb_reserve(&images.lmb, destination, u32(size));
  return bootm_find_images(flag, argc, argv, destination, size);
}

int prepare_zimage(int flag, int argc, char *const argv[]) {
  ulong image = argc ? hextoul(argv[0], nullptr) : image_load_addr;
  ulong start, end;
  if (!check_ram(image, kHeader) || bootz_setup(image, &start, &end)) return 1;
  images.ep = images.os.start = image;
  images.os.end = image + (end - start);
  lmb_reserve(&images.lmb, image, end - start);
  return bootm_find_images(flag, argc, argv, image, end - start);
}

int do_bootz(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  argc--;
  argv++;
  if (do_bootm_states(cmdtp, flag, argc, argv, BMST_START, &images, 0) || prepare_zimage(flag, argc, argv)) return 1;
  bootm_disable_interrupts();
  images.os.os = IH_OS_LINUX;
  images.os.arch = IH_ARCH_ARM;  // the format exists for 32-bit kernels only
  return do_bootm_states(cmdtp, flag, argc, argv, kTail, &images, 0);
}

}  // namespace

int do_booti(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  argc--;
  argv++;
  if (do_bootm_states(cmdtp, flag, argc, argv, BMST_START, &images, 0) || prepare_image(flag, argc, argv)) return 1;
  bootm_disable_interrupts();
  images.os.os = IH_OS_LINUX;
  images.os.arch = IH_ARCH_ARM64;
  return do_bootm_states(cmdtp, flag, argc, argv, kTail, &images, 0);
}

COMMAND(booti) = {.name = "booti",
                  .maxargs = 16,
                  .cmd_rep = cmd_always_repeatable,
                  .cmd = do_booti,
                  .usage = "boot Linux kernel 'Image' format from memory",
                  .help =
                      "[addr [initrd[:size]] [fdt]]\n"
                      "    - boot Linux flat or compressed 'Image' stored at 'addr'\n"
                      "\tThe argument 'initrd' is optional and specifies the address\n"
                      "\tof an initrd in memory. The optional parameter ':size' allows\n"
                      "\tspecifying the size of a RAW initrd.\n"
                      "\tCurrently only booting from gz, bz2, lzma and lz4 compression\n"
                      "\ttypes are supported. In order to boot from any of these compressed\n"
                      "\timages, user have to set kernel_comp_addr_r and kernel_comp_size environment\n"
                      "\tvariables beforehand.\n"
                      "\tSince booting a Linux kernel requires a flat device-tree, a\n"
                      "\tthird argument providing the address of the device-tree blob\n"
                      "\tis required. To boot a kernel with a device-tree blob but\n"
                      "\twithout an initrd image, use a '-' for the initrd argument.\n"};

COMMAND(bootz) = {.name = "bootz",
                  .maxargs = 16,
                  .cmd_rep = cmd_always_repeatable,
                  .cmd = do_bootz,
                  .usage = "boot Linux zImage image from memory",
                  .help =
                      "[addr [initrd[:size]] [fdt]]\n"
                      "    - boot Linux zImage stored in memory\n"
                      "\tThe argument 'initrd' is optional and specifies the address\n"
                      "\tof the initrd in memory. The optional argument ':size' allows\n"
                      "\tspecifying the size of RAW initrd.\n"
                      "\tWhen booting a Linux kernel which requires a flat device-tree\n"
                      "\ta third argument is required which is the address of the\n"
                      "\tdevice-tree blob. To boot that kernel without an initrd image,\n"
                      "\tuse a '-' for the second argument. If you do not pass a third\n"
                      "\ta bd_info struct will be passed instead\n"};

}  // namespace tarn
