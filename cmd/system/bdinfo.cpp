// The "bdinfo" command: board information, memory layout and a summary of console, network and display.
#include "cmd/system/bdinfo.h"

#include "arch/arm/cpu/armv8/cpu.h"
#include "arch/global_data.h"
#include "common/text/format.h"
#include "devicetree/fdtdec.h"
#include "drivers/core/device.h"
#include "drivers/serial/serial.h"
#include "drivers/video/video.h"
#include "env/env.h"
#include "memory_map/lmb.h"
#include "net/eth_current.h"
#include "net/net.h"
#include "shell/command.h"

namespace tarn {

// Prints the board's addresses, sizes and settings, one "name = value" line at a time. do_bdinfo
// calls the group printers in a fixed order, and they read the global data `gd`, its board record
// and the drivers without changing them. The two number printers set the layout, names padded to
// 12 columns and values to 16 hex digits, and arch_print_bdinfo uses them too so that its lines
// match. Groups with nothing to show, such as an empty memory bank or a missing console device,
// are left out.
void bdinfo_print_num_l(const char *name, ulong value) { printf("%-12s= 0x%0*lx\n", name, 16, value); }
// Pads with a precision where the `long` version uses a zero-filled width; both give 0x80000000 as
// 0x0000000080000000.
void bdinfo_print_num_ll(const char *name, unsigned long long value) { printf("%-12s= 0x%.*llx\n", name, 16, value); }

namespace {

void print_memory_and_flash(const bd_info *bd) {
  bdinfo_print_num_l("boot_params", bd->bi_boot_params);
  // Only bank 0 is looked at, and a size of 0 means that it isn't in use.
  if (bd->bi_dram[0].size) {
    bdinfo_print_num_l("DRAM bank", 0);
    bdinfo_print_num_ll("-> start", bd->bi_dram[0].start);
    bdinfo_print_num_ll("-> size", bd->bi_dram[0].size);
  }
  bdinfo_print_num_l("flashstart", bd->bi_flashstart);
  bdinfo_print_num_l("flashsize", bd->bi_flashsize);
  bdinfo_print_num_l("flashoffset", bd->bi_flashoffset);
}

void print_ethernet() {
  int index = eth_get_dev_index();
  char name[20] = "ethaddr";
  // Interface 0 keeps the plain name "ethaddr"; interface 1 becomes "eth1addr". The name is only
  // the label here, as the lookup below takes the index.
  if (index) snprintf(name, sizeof(name), "eth%iaddr", index);
  printf("current eth = %s\n", eth_get_name());
  u8 address[ARP_HLEN];
  if (eth_env_get_enetaddr_by_index("eth", index, address)) printf("%-12s= %pM\n", name, address);
  else printf("%-12s= (not set)\n", name);
  printf("IP addr     = %s\n", env_get("ipaddr"));
}

void print_displays() {
  for (udevice &dev : devices(UCLASS_VIDEO)) {
    bool active = device_active(&dev);
    printf("%-12s= %s %sactive\n", "Video", dev.name, active ? "" : "in");
    // An inactive display gets its status line only; its framebuffer data is not read.
    if (!active) continue;
    auto buffer = uclass_plat<video_uc_plat>(&dev);
    auto screen = uclass_priv<video_priv>(&dev);
    bdinfo_print_num_ll("FB base", reinterpret_cast<ulong>(screen->fb));
    if (screen->copy_fb) {
      bdinfo_print_num_ll("FB copy", reinterpret_cast<ulong>(screen->copy_fb));
      bdinfo_print_num_l(" copy size", buffer->copy_size);
    }
    // bpix is the base 2 logarithm of the bits per pixel, so 5 prints as 32.
    printf("%-12s= %dx%dx%d\n", "FB size", screen->xsize, screen->ysize, 1 << screen->bpix);
  }
}

void print_free_memory(const bd_info *bd) {
  // A local map, filled for this dump from the board data and the devicetree and dropped
  // afterwards.
  lmb memory;
  lmb_init_and_reserve(&memory, bd, gd->fdt_blob);
  lmb_dump_all_force(&memory);
  printf("devicetree  = %s\n", fdtdec_get_srcname());
}

void print_console_port() {
  serial_device_info info;
  // A nonzero result from serial_getinfo is a failure, in which case `info` must not be read.
  if (!gd->cur_serial_dev || serial_getinfo(gd->cur_serial_dev, &info)) return;
  bdinfo_print_num_l("serial addr", info.addr);
  bdinfo_print_num_l(" width", info.reg_width);
  bdinfo_print_num_l(" shift", info.reg_shift);
  bdinfo_print_num_l(" offset", info.reg_offset);
  bdinfo_print_num_l(" clock", info.clock);
}

int do_bdinfo(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  const bd_info *bd = gd->bd;
  print_memory_and_flash(bd);
  printf("baudrate    = %u bps\n", gd->baudrate);
  bdinfo_print_num_l("relocaddr", gd->relocaddr);
  bdinfo_print_num_l("reloc off", gd->reloc_off);
  printf("%-12s= %u-bit\n", "Build", 64);
  print_ethernet();
  bdinfo_print_num_l("fdt_blob", reinterpret_cast<ulong>(gd->fdt_blob));
  bdinfo_print_num_l("new_fdt", reinterpret_cast<ulong>(gd->new_fdt));
  bdinfo_print_num_l("fdt_size", gd->fdt_size);
  print_displays();
  // The memory map is built from the devicetree, so without one this part is left out.
  if (gd->fdt_blob) print_free_memory(bd);
  print_console_port();
  // The frame address of this function stands in for the current stack pointer.
  bdinfo_print_num_l("stack ptr", reinterpret_cast<ulong>(__builtin_frame_address(0)));
  bdinfo_print_num_ll("ram_top ptr", gd->ram_top);
  bdinfo_print_num_l("malloc base", gd->malloc_start);
  arch_print_bdinfo();
  return CMD_RET_SUCCESS;
}

}  // namespace

COMMAND(bdinfo) = {
    .name = "bdinfo",
    .maxargs = 1,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_bdinfo,
    .usage = "print Board Info structure",
    .help = "",
};

}  // namespace tarn
