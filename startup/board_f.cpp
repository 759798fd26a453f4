// The first initialisation list. It runs before relocation, detects the board and its devices, and plans the memory
// layout after relocation to the top of memory.
#include <bit>
#include <cstring>

#include <libfdt.h>

#include "arch/arm/cpu/armv8/cpu.h"
#include "arch/global_data.h"
#include "arch/image_layout.h"
#include "board/board.h"
#include "common/console/console.h"
#include "common/console/log.h"
#include "common/events/event.h"
#include "common/heap/heap.h"
#include "common/panic/panic.h"
#include "common/text/format.h"
#include "common/time/bootstage.h"
#include "common/time/cyclic.h"
#include "common/time/timing.h"
#include "devicetree/fdtdec.h"
#include "devicetree/flat_tree_map.h"
#include "drivers/core/device.h"
#include "drivers/serial/serial.h"
#include "drivers/soc/soc.h"
#include "drivers/sysreset/sysreset.h"
#include "drivers/video/video.h"
#include "env/env.h"
#include "memory_map/ram.h"
#include "startup/run_steps.h"
#include "storage/environment/environment.h"

namespace tarn {

// Runs lists of start-up steps, and holds the list for the time before relocation. board_init_f()
// stores the boot flags and runs that list, whose steps pass results on through gd. The layout
// steps lower gd->relocaddr, then gd->start_addr_sp, to reserve one block below another; the last
// steps copy the device tree, the boot stage records and the global data into their blocks.
// relocation_layout() then hands the plan to the entry code. A step that returns anything but 0
// stops the board.
void run_steps(std::span<const init_fnc_t> steps) {
  for (const init_fnc_t &step : steps) {
    // In the relocated program, the failed step's address is turned back into its linked address,
    // which can be found in the symbol table.
    ulong offset = gd->flags & GD_FLG_RELOC ? gd->reloc_off : 0;
    if (int ret = step()) {
      printf("initcall sequence %p failed at call %p (err=%d)\n", steps.data(),
             reinterpret_cast<void *>(reinterpret_cast<ulong>(step) - offset), ret);
      hang();
    }
  }
}

int init_func_watchdog_reset() {
  schedule();
  return 0;
}

namespace {

// Rounds down because the blocks are reserved downwards: rounding can only enlarge a block, not
// let it overlap the one above.
ulong align_stack(ulong address) { return align_down(address, kStackAlignment); }

int setup_mon_len() {
  // Includes the zero-initialised data, which needs room after relocation as well.
  gd->mon_len = __bss_end - __image_copy_start;
  return 0;
}

int initf_bootstage() {
  int ret = bootstage_init(true);
  if (!ret) bootstage_mark_name(BOOTSTAGE_ID_START_QTARN_F, "board_init_f");
  return ret;
}

int initf_dm() {
  bootstage_start(BOOTSTAGE_ID_ACCUM_DM_F, "dm_f");
  map_flat_tree(gd->fdt_blob);
  int ret = dm_init_and_scan(true);
  bootstage_accum(BOOTSTAGE_ID_ACCUM_DM_F);
  return ret;
}

int init_baud_rate() {
  gd->baudrate = env_get_ulong("baudrate", 10, kUsualBaudrate);
  return 0;
}

int print_resetinfo() {
  const char *separator = "";
  for (udevice &dev : probed_devices(UCLASS_SYSRESET)) {
    char status[256];
    if (sysreset_get_status(&dev, status, sizeof status)) continue;
    printf("%s%s", separator, status);
    // Changes only once a status has been printed, so it also tells whether the line must be
    // ended.
    separator = " ";
  }
  if (*separator) printf("\n");
  return 0;
}

int show_board_info() {
  const char *model = static_cast<const char *>(fdt_getprop(gd->fdt_blob, 0, "model", nullptr));
  if (model) printf("Model: %s\n", model);
  return checkboard();
}

int misc_init_f() { return event_notify_null(EVT_MISC_INIT_F); }

int announce_dram_init() {
  puts("DRAM:  ");
  return 0;
}

int setup_dest_addr() {
  gd->ram_base = kDramBase;
  gd->ram_top = gd->ram_base + get_effective_memsize();
  // Replaces the end of the effective memory by the limit that the board sets for a program of
  // this length. The layout steps then start from there.
  gd->ram_top = board_get_usable_ram_top(gd->mon_len);
  gd->relocaddr = gd->ram_top;
  return 0;
}

int fix_fdt() { return board_fix_fdt(gd->fdt_blob); }

int reserve_round_4k() {
  gd->relocaddr = align_down(gd->relocaddr, 4 * KiB);
  return 0;
}

int arch_reserve_mmu() {
  plan_dram_map(get_otp_mirror());
  gd->arch.tlb_size = get_page_table_size();
  // With relocaddr at 0xfffff000 and tables of 0x10000 bytes, the difference 0xfffef000 is rounded
  // down to 0xfffe0000. The gap above the tables stays unused.
  gd->relocaddr = align_down(gd->relocaddr - gd->arch.tlb_size, 64 * KiB);
  gd->arch.tlb_addr = gd->relocaddr;
  return 0;
}

int reserve_video() {
  ulong address = gd->relocaddr;
  int ret = video_reserve(&address);
  if (!ret) gd->relocaddr = address;
  return ret;
}

int reserve_qtarn() {
  // A program that isn't relocated needs no room here. In both cases the heap and the other blocks
  // follow below relocaddr.
  if (!(gd->flags & GD_FLG_SKIP_RELOC)) gd->relocaddr = align_down(gd->relocaddr - gd->mon_len, 4 * KiB);
  gd->start_addr_sp = gd->relocaddr;
  return 0;
}

// The heap must lie directly below relocaddr: initr_malloc() doesn't get its address from here,
// but calculates it again from relocaddr and kHeapLength.
int reserve_malloc() {
  gd->start_addr_sp = align_stack(gd->start_addr_sp - kHeapLength);
  return 0;
}

int reserve_board() {
  // Board information that exists already is kept. Otherwise it is created in its final place,
  // since memory works by now, and later steps fill it in before relocation.
  if (gd->bd) return 0;
  gd->start_addr_sp = align_stack(gd->start_addr_sp - sizeof(bd_info));
  gd->bd = reinterpret_cast<bd_info *>(gd->start_addr_sp);
  memset(gd->bd, 0, sizeof(bd_info));
  return 0;
}

// Only reserves the place; setup_reloc() fills it once the other steps have made their changes.
int reserve_global_data() {
  gd->start_addr_sp = align_stack(gd->start_addr_sp - sizeof(global_data));
  gd->new_gd = reinterpret_cast<global_data *>(gd->start_addr_sp);
  return 0;
}

int reserve_fdt() {
  if (!gd->fdt_blob) return 0;
  gd->fdt_size = align_up(fdt_totalsize(gd->fdt_blob), 32);
  gd->start_addr_sp = align_stack(gd->start_addr_sp - gd->fdt_size);
  gd->new_fdt = reinterpret_cast<void *>(gd->start_addr_sp);
  return 0;
}

int reserve_bootstage() {
  gd->start_addr_sp = align_stack(gd->start_addr_sp - bootstage_get_size());
  gd->new_bootstage = reinterpret_cast<bootstage_data *>(gd->start_addr_sp);
  return 0;
}

// Must be the last reservation: what remains in start_addr_sp is the stack address that
// relocation_layout() reports.
int reserve_stacks() {
  gd->start_addr_sp = align_stack(gd->start_addr_sp - 16);
  return arch_reserve_stacks();
}

// A size as print_size() shows it: in tenths of the largest unit that fits.
struct ShownSize {
  int unit;
  u64 tenths;
  bool operator==(const ShownSize &) const = default;
};

// Units are powers of 1024, given as the exponents 0, 10, 20 and so on: 1.5 GiB gives unit 30 and
// 15 tenths. 4 KiB less than 1 GiB rounds to 10240 tenths of a MiB, which becomes 1.0 GiB. A size
// of 0 has exponent -1, which the division turns into unit 0.
ShownSize shown(phys_size_t size) {
  int exponent = int(std::bit_width(size)) - 1, unit = exponent / 10 * 10;
  u64 tenths = (size * 10 + (u64{1} << unit) / 2) >> unit;
  return tenths == 10240 ? ShownSize{unit + 10, 10} : ShownSize{unit, tenths};
}

int show_dram_config() {
  phys_size_t effective = gd->bd->bi_dram[0].size;
  print_size(gd->ram_size, "");
  // Compares what would be printed, not bytes: of 4 GiB, an effective 4080 MiB also shows as 4.0
  // and isn't mentioned, but 3968 MiB shows as 3.9 and is.
  if (shown(effective) != shown(gd->ram_size)) {
    printf(" (effective ");
    print_size(effective, ")");
  }
  printf("\n");
  return 0;
}

// After this, the tree that follows the loaded image is no longer needed, and can be overwritten by zero-initialised
// data.
int reloc_fdt() {
  // The map was made for the tree at its old address, so it must go before fdt_blob changes.
  forget_flat_tree_map();
  if (!gd->new_fdt) return 0;
  memcpy(gd->new_fdt, gd->fdt_blob, fdt_totalsize(gd->fdt_blob));
  gd->fdt_blob = gd->new_fdt;
  return 0;
}

int reloc_bootstage() {
  if (gd->flags & GD_FLG_SKIP_RELOC || !gd->new_bootstage) return 0;
  memcpy(gd->new_bootstage, gd->bootstage, bootstage_get_size());
  gd->bootstage = gd->new_bootstage;
  bootstage_relocate();
  return 0;
}

// Must be the last step that changes the early global data: later changes don't reach the copy.
int setup_reloc() {
  // The distance from the linked to the final address: a text base of 0x84000000 and a relocaddr
  // of 0xfdf00000 give 0x79f00000.
  if (!(gd->flags & GD_FLG_SKIP_RELOC)) gd->reloc_off = gd->relocaddr - kTextBase;
  memcpy(gd->new_gd, gd, sizeof(global_data));
  // The periodic functions are in the early heap, and are unregistered after this step. The copy must not refer to
  // them.
  gd->new_gd->cyclic_list = {};
  return 0;
}

// The order follows the data. setup_mon_len supplies the length that setup_dest_addr and
// reserve_qtarn use, dram_init comes before the layout, and reserve_board before show_dram_config,
// which reads the board information. The copies are made only when every block has its place.
constinit const init_fnc_t init_sequence_f[] = {
    setup_mon_len,
    fdtdec_setup,
    initf_malloc,
    log_init,
    initf_bootstage,
    event_init,
    arch_cpu_init,
    mach_cpu_init,
    initf_dm,
    timer_init,
    env_init,
    init_baud_rate,
    serial_init,
    console_init_f,
    unmask_serrors,  // not before: one that the earlier boot stage has caused stays pending until it can be reported
    display_options,
    print_resetinfo,
    print_cpuinfo,
    show_board_info,
    init_func_watchdog_reset,
    misc_init_f,
    init_func_watchdog_reset,
    announce_dram_init,
    dram_init,
    init_func_watchdog_reset,
    setup_dest_addr,
    fix_fdt,
    reserve_round_4k,
    arch_reserve_mmu,
    reserve_video,
    reserve_qtarn,
    reserve_malloc,
    reserve_board,
    reserve_global_data,
    reserve_fdt,
    reserve_bootstage,
    reserve_stacks,
    dram_init_banksize,
    show_dram_config,
    init_func_watchdog_reset,
    arch_setup_bdinfo,
    init_func_watchdog_reset,
    reloc_fdt,
    reloc_bootstage,
    setup_reloc,
    cyclic_unregister_all,
};

}  // namespace

extern "C" void board_init_f(ulong boot_flags) {
  gd->flags = boot_flags;
  gd->have_console = 0;
  run_steps(init_sequence_f);
}

// What the entry code needs for relocation.
struct relocation {
  ulong address, offset, stack;
  global_data *new_gd;
};

// Skipped relocation is reported as offset 0, because setup_reloc() doesn't set reloc_off in that
// case.
extern "C" void relocation_layout(relocation *move) {
  *move = {gd->relocaddr, gd->flags & GD_FLG_SKIP_RELOC ? 0 : gd->reloc_off, gd->start_addr_sp, gd->new_gd};
}

}  // namespace tarn
