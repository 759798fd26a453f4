// The global state, in a single record. It exists before zero-initialised variables may be written, and is copied
// during relocation. Register x18 always holds its address.
#pragma once

#include "lib/containers/list.h"
#include "lib/types.h"

namespace tarn {

struct bootstage_data;
struct device_node;
struct jt_funcs;
struct udevice;
enum fdt_source_t : int;

// Listeners registered at run time, in order of registration.
struct event_state {
  list_head spy_head;
};

// Information about the board for the code that starts operating systems.
struct bd_info {
  ulong bi_flashstart, bi_flashsize, bi_flashoffset;
  ulong bi_sramstart, bi_sramsize;
  ulong bi_arm_freq, bi_dsp_freq, bi_ddr_freq;
  ulong bi_bootflags;
  ulong bi_ip_addr;
  unsigned short bi_ethspeed;
  ulong bi_intfreq, bi_busfreq;
  ulong bi_arch_number, bi_boot_params;
  struct {
    phys_addr_t start;
    phys_size_t size;
  } bi_dram[1];
};

struct arch_global_data {
  ulong timer_rate_hz;
  uint tbu, tbl;
  ulong lastinc;
  unsigned long long timer_reset_value;
  ulong tlb_addr, tlb_size;
  ulong tlb_fillptr;  // where the next table is created; 0 forces a rebuild of all
  ulong tlb_emerg;    // the second set of tables, used while the first is changed
  uint first_block_level;
  bool has_hafdbs;
};

// The early heap begins directly after this record, so the record's size must keep it aligned.
struct alignas(16) global_data {
  bd_info *bd;
  ulong flags;
  uint baudrate;
  ulong cpu_clk, bus_clk, pci_clk, mem_clk;
  ulong fb_base;
  ulong have_console;
  ulong env_addr, env_valid, env_has_init;
  int env_load_prio;
  ulong ram_base;
  phys_addr_t ram_top;
  ulong relocaddr;
  phys_size_t ram_size;
  ulong mon_len;
  ulong irq_sp, start_addr_sp;
  ulong reloc_off;
  global_data *new_gd;
  udevice *dm_root, *dm_root_f;
  list_head uclass_root_s, *uclass_root;
  void *fdt_blob, *new_fdt;
  ulong fdt_size;
  fdt_source_t fdt_src;
  device_node *of_root;
  jt_funcs *jt;
  char env_buf[32];
  uint timebase_h, timebase_l;
  ulong malloc_start;
  ulong malloc_base, malloc_limit, malloc_ptr;
  udevice *cur_serial_dev;
  arch_global_data arch;
  ulong video_top, video_bottom;
  bootstage_data *bootstage, *new_bootstage;
  int log_drop_count, default_log_level;
  list_head log_head;
  int log_fmt;
  bool processing_msg;
  int logc_prev, logl_prev;
  bool log_cont;
  char *smbios_version;
  struct event_state event_state;
  hlist_head cyclic_list;
  list_head dmtag_list;
};

enum gd_flags : ulong {
  GD_FLG_RELOC = 0x1,
  GD_FLG_DEVINIT = 0x2,
  GD_FLG_SILENT = 0x4,
  GD_FLG_POSTFAIL = 0x8,
  GD_FLG_POSTSTOP = 0x10,
  GD_FLG_LOGINIT = 0x20,
  GD_FLG_DISABLE_CONSOLE = 0x40,
  GD_FLG_ENV_READY = 0x80,
  GD_FLG_SERIAL_READY = 0x100,
  GD_FLG_FULL_MALLOC_INIT = 0x200,
  GD_FLG_SPL_INIT = 0x400,
  GD_FLG_SKIP_RELOC = 0x800,
  GD_FLG_RECORD = 0x1000,
  GD_FLG_RECORD_OVF = 0x2000,
  GD_FLG_ENV_DEFAULT = 0x4000,
  GD_FLG_SPL_EARLY_INIT = 0x8000,
  GD_FLG_LOG_READY = 0x10000,
  GD_FLG_CYCLIC_RUNNING = 0x20000,
  GD_FLG_SKIP_LL_INIT = 0x40000,
  GD_FLG_SMP_READY = 0x80000,
  GD_FLG_FDT_CHANGED = 0x100000,
  GD_FLG_OF_TAG_MIGRATE = 0x200000,
};

using gd_t = global_data;

#ifdef __aarch64__
register global_data *gd asm("x18");
#else
extern global_data *gd;
#endif

}  // namespace tarn
