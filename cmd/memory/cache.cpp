// The "icache" and "dcache" commands.
#include <cstring>

#include "arch/arm/cpu/armv8/cpu.h"
#include "common/text/format.h"
#include "shell/command.h"

namespace tarn {
namespace {

// Lets both commands share one parser. The entries are filled in by position, and enable, disable
// and flush have the same type, so swapping two of them would still compile.
struct CacheControl {
  const char *title;
  int (*status)();
  void (*enable)();
  void (*disable)();
  void (*flush)();
};

// Without an argument it only reports the state. An unknown word returns the usage code before any
// cache function has been called.
int control_cache(const CacheControl &cache, int argc, char *const argv[]) {
  if (argc == 1) {
    printf("%s Cache is %s\n", cache.title, cache.status() ? "ON" : "OFF");
    return CMD_RET_SUCCESS;
  }
  if (argc != 2) return CMD_RET_USAGE;
  if (!strcmp(argv[1], "on")) cache.enable();
  else if (!strcmp(argv[1], "off")) cache.disable();
  else if (!strcmp(argv[1], "flush")) cache.flush();
  else return CMD_RET_USAGE;
  return CMD_RET_SUCCESS;
}

int do_icache(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  // An instruction cache holds no modified data to write back, so "flush" just invalidates it.
  return control_cache({"Instruction", icache_status, icache_enable, icache_disable, invalidate_icache_all}, argc,
                       argv);
}

int do_dcache(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  // Here "off" runs dcache_bypass(), and "flush" runs flush_dcache_all(), since a data cache can
  // hold data that memory lacks.
  return control_cache({"Data (writethrough)", dcache_status, dcache_enable, dcache_bypass, flush_dcache_all}, argc,
                       argv);
}

}  // namespace

COMMAND(icache) = {
    .name = "icache",
    .maxargs = 2,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_icache,
    .usage = "enable or disable instruction cache",
    .help = "[on, off, flush]\n    - enable, disable, or flush instruction cache",
};

COMMAND(dcache) = {
    .name = "dcache",
    .maxargs = 2,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_dcache,
    .usage = "enable or disable data cache",
    .help = "[on, off, flush]\n    - enable, disable, or flush data (writethrough) cache",
};

}  // namespace tarn
