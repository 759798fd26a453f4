// "blkcache": shows the statistics of the block cache and limits its size.
#include "common/text/format.h"
#include "drivers/block/blk.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {
namespace {

int blkc_show(const cmd_tbl *, int, int, char *const[]) {
  block_cache_stats stats;
  blkcache_stats(&stats);
  printf("hits: %u\nmisses: %u\nentries: %u\nmax blocks/entry: %u\nmax cache entries: %u\n", stats.hits, stats.misses,
         stats.entries, stats.max_blocks_per_entry, stats.max_entries);
  return CMD_RET_SUCCESS;
}

int blkc_configure(const cmd_tbl *, int, int argc, char *const argv[]) {
  ulong blocks, entries;
  if (argc != 3 || !parse_ulong(argv[1], 0, &blocks) || !parse_ulong(argv[2], 0, &entries)) return CMD_RET_USAGE;
  blkcache_configure(blocks, entries);
  printf("changed to max of %u entries of %u blocks each\n", uint(entries), uint(blocks));
  return CMD_RET_SUCCESS;
}

constexpr cmd_tbl cmd_blkc_sub[] = {
    {.name = "show", .cmd = blkc_show},
    {.name = "configure", .cmd = blkc_configure},
};

int do_blkcache(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  return cmd_run_simple_subcommand(cmdtp, cmd_blkc_sub, flag, argc, argv);
}

}  // namespace

COMMAND(blkcache) = {
    .name = "blkcache",
    .maxargs = 4,
    .cmd_rep = cmd_never_repeatable,
    .cmd = do_blkcache,
    .usage = "block cache diagnostics and control",
    .help =
        "show - show and reset statistics\n"
        "blkcache configure <blocks> <entries> - set max blocks per entry and max cache entries\n",
};

}  // namespace tarn
