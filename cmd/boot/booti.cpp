// "booti" and "bootz" start a raw kernel: the arm64 Image, compressed or not, and the 32-bit zImage.
#include "boot/bootm.h"
#include "boot/start_image.h"
#include "cmd/memory_operand.h"

namespace tarn {
namespace {

// Checks that the header of a raw kernel lies in memory and then hands the command's words to the
// starter for its kind of kernel. Both commands share this path and differ only in the function
// passed as start. The words are passed on as text, and absent ones as null: "booti 80080000 -
// 83000000" gives an image, the ramdisk "-" and a device tree. The starter parses them again and,
// if it succeeds, doesn't come back for a Linux kernel, so a return to the shell with 1 means
// failure.
int start_kernel(int (*start)(const ImageRequest &), int argc, char *const argv[]) {
  // The starters read the kernel's header without a check of their own at that point, so at least
  // this many bytes must be within memory before either is called.
  constexpr ulong kHeader = 64;
  // The bound keeps the access inside argv when trailing words are left out; a null image then
  // stands for the default load address.
  auto operand = [&](int index) { return index < argc ? argv[index] : nullptr; };
  // Parsed here only for the range check. The starter gets the unchanged word, including what
  // follows the number.
  ulong image = argc > 1 ? leading_hex(argv[1]) : image_load_addr;  // may be followed by the name of a configuration
  return check_range(image, kHeader, memory_at(image)) ? start({operand(1), operand(2), operand(3)}) : 1;
}

int do_bootz(const cmd_tbl *, int, int argc, char *const argv[]) { return start_kernel(start_arm_kernel, argc, argv); }
// For a compressed kernel, start_arm64_kernel() takes kernel_comp_size as the upper limit of the
// compressed input, cut to the memory that follows the image. A value smaller than the compressed
// file would cut off its end.
int do_booti(const cmd_tbl *, int, int argc, char *const argv[]) {
  return start_kernel(start_arm64_kernel, argc, argv);
}

}  // namespace

// The command takes up to 16 words, but start_kernel() looks at three operands, so further ones
// are ignored without a message.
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
