// Time stamps of start-up and boot: when named points were reached, and how long repeated activities took in total.
#pragma once

#include "lib/types.h"

namespace tarn {

enum bootstage_id : int {
  BOOTSTAGE_ID_START = 0,
  BOOTSTAGE_ID_CHECK_MAGIC = 1,
  BOOTSTAGE_ID_DECOMP_UNIMPL = 7,
  BOOTSTAGE_ID_CHECK_BOOT_OS = 8,
  BOOTSTAGE_ID_BOOT_OS_RETURNED = 9,
  BOOTSTAGE_ID_CHECK_RAMDISK = 9,
  BOOTSTAGE_ID_COPY_RAMDISK = 12,
  BOOTSTAGE_ID_RAMDISK = 13,
  BOOTSTAGE_ID_NO_RAMDISK = 14,
  BOOTSTAGE_ID_RUN_OS = 15,
  BOOTSTAGE_ID_NEED_RESET = 30,
  BOOTSTAGE_ID_NET_ETH_START = 64,
  BOOTSTAGE_ID_NET_ETH_INIT = 65,
  BOOTSTAGE_ID_NET_START = 80,
  BOOTSTAGE_ID_NET_NETLOOP_OK = 81,
  BOOTSTAGE_ID_NET_LOADED = 82,
  BOOTSTAGE_ID_NET_DONE_ERR = 83,
  BOOTSTAGE_ID_NET_DONE = 84,
  BOOTSTAGE_ID_FIT_FDT_START = 90,
  BOOTSTAGE_ID_FIT_KERNEL_START = 100,
  BOOTSTAGE_ID_FIT_CONFIG = 110,
  BOOTSTAGE_ID_FIT_KERNEL_INFO = 112,
  BOOTSTAGE_ID_OVERWRITTEN = 116,
  BOOTSTAGE_ID_FIT_RD_START = 120,
  BOOTSTAGE_ID_FIT_SETUP_START = 130,
  BOOTSTAGE_ID_FIT_LOADABLE_START = 160,
  BOOTSTAGE_ID_AWAKE = 171,
  BOOTSTAGE_ID_START_QTARN_F = 178,
  BOOTSTAGE_ID_START_QTARN_R = 179,
  BOOTSTAGE_ID_BOOTM_START = 184,
  BOOTSTAGE_ID_BOOTM_HANDOFF = 185,
  BOOTSTAGE_ID_MAIN_LOOP = 186,
  BOOTSTAGE_ID_ENTER_CLI_LOOP = 187,
  BOOTSTAGE_ID_ETH_START = 188,
  BOOTSTAGE_ID_BOOTP_START = 189,
  BOOTSTAGE_ID_BOOTP_STOP = 190,
  BOOTSTAGE_KERNELREAD_START = 191,
  BOOTSTAGE_KERNELREAD_STOP = 192,
  BOOTSTAGE_ID_ACCUM_OF_LIVE = 199,
  BOOTSTAGE_ID_ACCUM_DM_F = 202,
  BOOTSTAGE_ID_ACCUM_DM_R = 203,
  BOOTSTAGE_ID_USER = 207,   // ids from here on are assigned at run time
  BOOTSTAGE_ID_ALLOC = 208,  // requests such an id
};

enum bootstage_flags : int {
  BOOTSTAGEF_ERROR = 1,
  BOOTSTAGEF_ALLOC = 2,
};

// The ids are plain numbers, because code that loads images adds the number of its current step to a base id.
[[nodiscard]] int bootstage_init(bool first);
ulong bootstage_add_record(int id, const char *name, int flags, ulong mark);
ulong bootstage_mark_name(int id, const char *name);
ulong bootstage_error_name(int id, const char *name);
u32 bootstage_start(int id, const char *name);
u32 bootstage_accum(int id);
int bootstage_get_size();
int bootstage_relocate();
void bootstage_report();
// The stash is a self-contained copy for a later boot stage. Names that are read from it stay there, so it must not be
// overwritten.
[[nodiscard]] int bootstage_stash(void *base, int size);
[[nodiscard]] int bootstage_unstash(const void *base, int size);

}  // namespace tarn
