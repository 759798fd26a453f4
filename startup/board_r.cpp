// The second initialisation list: it runs in the relocated program with the full heap, starts the devices and
// subsystems, and ends in the main loop.
#include "api/application_interface.h"
#include "arch/arm/cpu/armv8/cpu.h"
#include "arch/global_data.h"
#include "arch/image_layout.h"
#include "board/board.h"
#include "boot/image.h"
#include "common/console/console.h"
#include "common/console/log.h"
#include "common/events/event.h"
#include "common/heap/heap.h"
#include "common/panic/panic.h"
#include "common/text/format.h"
#include "common/time/bootstage.h"
#include "devicetree/fdtdec.h"
#include "devicetree/live_tree/live_tree.h"
#include "devicetree/ofnode.h"
#include "drivers/core/device.h"
#include "drivers/mmc/mmc.h"
#include "drivers/mtd/flash.h"
#include "drivers/mtd/nand/raw/nand.h"
#include "drivers/serial/serial.h"
#include "drivers/soc/soc.h"
#include "drivers/watchdog/watchdog.h"
#include "efi/efi_loader.h"
#include "env/env.h"
#include "net/eth_current.h"
#include "net/net.h"
#include "startup/run_steps.h"
#include "storage/environment/environment.h"

namespace tarn {

namespace {

// Brings up the relocated program. board_init_r() clears two flags of the early phase and runs
// init_sequence_r, which prepares caches, heap, device tree and devices, then storage,
// environment, console and network. The steps share their state through gd, so each relies on what
// earlier ones left there. The last step, run_main_loop(), doesn't return.
int initr_reloc() {
  // The flag for the full heap is set before initr_malloc() has prepared that heap, so a step
  // placed between the two can't count on allocating memory.
  gd->flags |= GD_FLG_RELOC | GD_FLG_FULL_MALLOC_INIT;
  return 0;
}

int initr_caches() {
  enable_caches();
  return 0;
}

int initr_reloc_global_data() {
  // Records the pointer that efi_restore_gd() puts back, on which the crash dump depends.
  efi_save_gd();
  return 0;
}

int initr_malloc() {
  // This is the block that reserve_malloc() kept free below the program; both must use the same
  // length.
  gd->malloc_start = gd->relocaddr - kHeapLength;
  mem_malloc_init(gd->malloc_start, kHeapLength);
  return 0;
}

int initr_bootstage() {
  bootstage_mark_name(BOOTSTAGE_ID_START_QTARN_R, "board_init_r");
  return 0;
}

int initr_of_live() {
  bootstage_start(BOOTSTAGE_ID_ACCUM_OF_LIVE, "of_live");
  int ret = of_live_build(gd->fdt_blob, &gd->of_root);
  bootstage_accum(BOOTSTAGE_ID_ACCUM_OF_LIVE);
  return ret;
}

// The devices bound before relocation are dropped, and all devices are bound again.
int initr_dm() {
  oftree_reset();
  gd->dm_root_f = gd->dm_root;
  // The scan starts without a root and builds a new one, while dm_root_f still refers to the early
  // devices.
  gd->dm_root = nullptr;
  bootstage_start(BOOTSTAGE_ID_ACCUM_DM_R, "dm_r");
  int ret = dm_init_and_scan(false);
  bootstage_accum(BOOTSTAGE_ID_ACCUM_DM_R);
  return ret;
}

int dm_announce() {
  int device_count, uclass_count;
  dm_get_stats(&device_count, &uclass_count);
  printf("Core:  %d devices, %d uclasses, devicetree: %s\n", device_count, uclass_count, fdtdec_get_srcname());
  if (gd->flags & GD_FLG_OF_TAG_MIGRATE)
    printf("Warning: Device tree includes old 'q-tarn,dm-' tags: please fix by 2023.07!\n");
  return 0;
}

int initr_flash() {
  if (!is_flash_available()) return 0;
  puts("Flash: ");
  ulong size = flash_init();
  print_size(size, "");
  puts("\n");
  gd->bd->bi_flashsize = size;
  return 0;
}

int initr_nand() {
  puts("NAND:  ");
  nand_init();
  // nand_size() counts in KiB: 524288 is shown as 512 MiB.
  printf("%lu MiB\n", nand_size() / 1024);
  return 0;
}

int initr_mmc() {
  puts("MMC:   ");
  mmc_initialize(gd->bd);
  return 0;
}

int initr_env() {
  // Variables are loaded unless the device tree sets this option to 0.
  if (ofnode_conf_read_int("load-environment", 1)) env_relocate();
  else env_set_default(nullptr, 0);
  // Set after loading, so that a stored value can't replace the address of the tree in use.
  env_set_hex("fdtcontroladdr", reinterpret_cast<ulong>(gd->fdt_blob));
  // Read as hexadecimal; without the variable, the address stays as it was.
  image_load_addr = env_get_ulong("loadaddr", 16, image_load_addr);
  return 0;
}

int initr_net() {
  puts("Net:   ");
  eth_initialize();
  return 0;
}

[[noreturn]] int run_main_loop() {
  (void)event_notify_null(EVT_MAIN_LOOP);  // listeners can't prevent it
  for (;;) main_loop();
}

// jumptable_init and stdio_add_devices must come before console_init_r, which fills in the jump
// table and looks for devices by name. initr_env comes earlier still, because the names are
// variables.
constinit const init_fnc_t init_sequence_r[] = {
    initr_reloc,
    event_init,
    initr_caches,
    initr_reloc_global_data,
    initr_malloc,
    log_init,
    initr_bootstage,
    initr_of_live,
    initr_dm,
    board_init,
    efi_memory_init,
    stdio_init_tables,
    serial_initialize,
    dm_announce,
    initr_watchdog,
    init_func_watchdog_reset,
    initr_flash,
    init_func_watchdog_reset,
    efi_init_early,
    initr_nand,
    initr_mmc,
    initr_env,
    init_func_watchdog_reset,
    stdio_add_devices,
    jumptable_init,
    api_init,
    console_init_r,
    arch_misc_init,
    init_func_watchdog_reset,
    interrupt_init,
    board_late_init,
    init_func_watchdog_reset,
    initr_net,
    run_main_loop,
};

}  // namespace

extern "C" [[noreturn]] void board_init_r(global_data *, ulong) {
  // These flags came with the copied global data and describe the early serial port and log, which
  // are set up again here.
  gd->flags &= ~(GD_FLG_SERIAL_READY | GD_FLG_LOG_READY);
  run_steps(init_sequence_r);
  hang();
}

}  // namespace tarn
