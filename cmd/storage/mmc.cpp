// The commands "mmc" and "mmcinfo".
#include <cstring>

#include "cmd/memory_operand.h"
#include "common/text/format.h"
#include "drivers/block/blk.h"
#include "drivers/block/partitions/part.h"
#include "drivers/core/device.h"
#include "env/env.h"
#include "mmc_command.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {
namespace {

int curr_device = -1, curr_hwpart = 0;  // selected by "mmc dev" or "mmc partconf", whatever other code accesses

int result(bool success) { return success ? CMD_RET_SUCCESS : CMD_RET_FAILURE; }
const char *ok_or_error(bool ok) { return ok ? "OK" : "ERROR"; }

// Returns the card with this number if it is an eMMC. Otherwise returns null; for an SD card, prints `message`.
mmc *emmc_device(int number, const char *message) {
  mmc *card = init_mmc_device(number, false);
  if (!card || !is_sd(card)) return card;
  printf("%s\n", message);
  return nullptr;
}

int do_mmcinfo(const cmd_tbl *, int, int, char *const[]) {
  mmc *card = init_mmc_device(curr_device, false);
  if (card) print_mmcinfo(card);
  return result(card);
}

// --- Blocks ---

blk_desc *current_area() {
  mmc *card = init_mmc_device(curr_device, false);
  if (!card) return nullptr;
  blk_desc *area = blk_select_area(mmc_get_blk_desc(card), curr_hwpart);
  if (!area) printf("MMC partition switch failed\n");
  return area;
}

struct CardBlocks {
  lbaint_t start = 0, count = 0;

  ulong bytes(const blk_desc *desc) const {
    ulong size;
    return __builtin_mul_overflow(count, desc->blksz, &size) ? ~0ul : size;
  }
  void announce(const char *operation) const {
    printf("\nMMC %s: dev # %d, block # %d, count %d ... ", operation, curr_device, int(start), int(count));
  }
  int report(const char *done, ulong blocks) const {
    printf("%d blocks %s: %s\n", int(blocks), done, ok_or_error(blocks == count));
    return result(blocks == count);
  }
};

bool write_protected(const blk_desc *area) {
  if (mmc_getwp(mmc_get_mmc_dev(dev_get_parent(area->bdev))) != 1) return false;
  printf("Error: card is write protected!\n");
  return true;
}

// Parses the operands, and calls `transfer` with the current hardware partition, the blocks and the memory address.
template <int (*transfer)(blk_desc *area, const CardBlocks &range, ulong address)>
int with_memory(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc != 4) return CMD_RET_USAGE;
  Numbers numbers{argc, argv};
  ulong address = numbers.hex(1);
  CardBlocks range{numbers.hex(2), numbers.hex(3)};
  if (numbers.refused()) return CMD_RET_FAILURE;
  blk_desc *area = current_area();
  return area ? transfer(area, range, address) : CMD_RET_FAILURE;
}

int read_blocks(blk_desc *area, const CardBlocks &range, ulong address) {
  if (!check_target(address, range.bytes(area))) return CMD_RET_FAILURE;
  range.announce("read");
  return range.report("read", blk_dread(area, range.start, range.count, reinterpret_cast<void *>(address)));
}

int write_blocks(blk_desc *area, const CardBlocks &range, ulong address) {
  if (!check_memory(address, range.bytes(area))) return CMD_RET_FAILURE;
  range.announce("write");
  if (write_protected(area)) return CMD_RET_FAILURE;
  ulong written = blk_dwrite(area, range.start, range.count, reinterpret_cast<const void *>(address));
  part_changed(area, range.start, range.count);
  return range.report("written", written);
}

int do_mmc_erase(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc != 3) return CMD_RET_USAGE;
  Numbers numbers{argc, argv};
  CardBlocks range{numbers.hex(1), numbers.hex(2)};
  if (numbers.refused()) return CMD_RET_FAILURE;
  blk_desc *area = current_area();
  if (!area) return CMD_RET_FAILURE;
  range.announce("erase");
  if (write_protected(area)) return CMD_RET_FAILURE;
  ulong erased = blk_derase(area, range.start, range.count);
  part_changed(area, range.start, range.count);
  return range.report("erased", erased);
}

// --- The current device ---

int do_mmc_rescan(const cmd_tbl *, int, int, char *const[]) { return result(init_mmc_device(curr_device, true)); }

int do_mmc_part(const cmd_tbl *, int, int, char *const[]) {
  blk_desc *area = current_area();
  if (!area) return CMD_RET_FAILURE;
  if (device_probe(area->bdev) || area->type == DEV_TYPE_UNKNOWN) {
    printf("get mmc type error!\n");
    return CMD_RET_FAILURE;
  }
  blk_forget(area);  // the partition table may have been unreadable before
  part_print(area);
  return CMD_RET_SUCCESS;
}

int do_mmc_dev(const cmd_tbl *, int, int argc, char *const argv[]) {
  constexpr int kHighestPartition = 7;
  Numbers numbers{argc, argv};
  int number = numbers.decimal(1, curr_device), part = numbers.decimal(2);
  if (numbers.refused()) return CMD_RET_FAILURE;
  if (part > kHighestPartition) {
    printf("#part_num shouldn't be larger than %d\n", kHighestPartition);
    return CMD_RET_FAILURE;
  }
  mmc *card = init_mmc_device(number, true);
  if (!card) return CMD_RET_FAILURE;
  blk_desc *desc = blk_get_devnum_by_uclass_id(UCLASS_MMC, number);
  bool selected = desc && blk_select_area(desc, part);
  printf("switch to partitions #%d, %s\n", part, ok_or_error(selected));
  if (!selected) return CMD_RET_FAILURE;

  curr_device = number;
  curr_hwpart = part;
  if (card->part_config == kNoHardwarePartitions) printf("mmc%d is current device\n", number);
  else printf("mmc%d(part %d) is current device\n", number, part);
  return CMD_RET_SUCCESS;
}

int do_mmc_list(const cmd_tbl *, int, int, char *const[]) {
  print_mmc_devices('\n');
  return CMD_RET_SUCCESS;
}

int do_mmc_setdsr(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc != 2) return CMD_RET_USAGE;
  Numbers numbers{argc, argv};
  u16 value = u16(numbers.hex(1));
  if (numbers.refused()) return CMD_RET_FAILURE;
  mmc *card = find_mmc_device(curr_device);
  if (!card) {
    printf("no mmc device at slot %x\n", curr_device);
    return CMD_RET_FAILURE;
  }
  bool set = !mmc_set_dsr(card, value);
  printf("set dsr %s\n", set ? "OK, force rescan" : "ERROR");
  return result(init_mmc_device(curr_device, true));
}

// --- Settings of an eMMC ---

constexpr char kNoEmmc[] = "It is not an eMMC device";

int do_mmc_wp(const cmd_tbl *, int, int argc, char *const argv[]) {
  Numbers numbers{argc, argv};
  int part = numbers.decimal(1);
  if (numbers.refused()) return CMD_RET_FAILURE;
  mmc *card = emmc_device(curr_device, kNoEmmc);
  if (!card) return CMD_RET_FAILURE;
  int ret = argc > 1 ? mmc_boot_wp_single_partition(card, part) : mmc_boot_wp(card);
  if (ret) return CMD_RET_FAILURE;
  printf("boot areas protected\n");
  return CMD_RET_SUCCESS;
}

int do_mmc_hwpartition_command(const cmd_tbl *, int, int argc, char *const argv[]) {
  mmc *card = init_mmc_device(curr_device, false);
  return card ? do_mmc_hwpartition(card, {argv + 1, size_t(argc - 1)}) : CMD_RET_FAILURE;
}

int do_mmc_bootbus(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc != 5) return CMD_RET_USAGE;
  Numbers numbers{argc, argv};
  int number = numbers.decimal(1), width = numbers.decimal(2), reset = numbers.decimal(3), mode = numbers.decimal(4);
  if (numbers.refused()) return CMD_RET_FAILURE;
  mmc *card = emmc_device(number, "BOOT_BUS_WIDTH only exists on eMMC");
  if (!card) return CMD_RET_FAILURE;
  if (width > 2) printf("boot_bus_width %d is invalid\n", width);
  else if (reset > 1) printf("reset_boot_bus_width %d is invalid\n", reset);
  if (width > 2 || reset > 1 || mode > 2) return CMD_RET_FAILURE;
  if (mmc_set_boot_bus_width(card, u8(width), u8(reset), u8(mode))) {
    printf("BOOT_BUS_WIDTH is failed to change.\n");
    return CMD_RET_FAILURE;
  }
  printf("Set to BOOT_BUS_WIDTH = 0x%x, RESET = 0x%x, BOOT_MODE = 0x%x\n", width, reset, mode);
  return CMD_RET_SUCCESS;
}

int do_mmc_bootpart_resize(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc != 4) return CMD_RET_USAGE;
  Numbers numbers{argc, argv};
  int number = numbers.decimal(1), boot_size = numbers.decimal(2), rpmb_size = numbers.decimal(3);
  if (numbers.refused()) return CMD_RET_FAILURE;
  mmc *card = emmc_device(number, kNoEmmc);
  if (!card) return CMD_RET_FAILURE;
  if (mmc_boot_partition_size_change(card, ulong(boot_size), ulong(rpmb_size))) {
    printf("EMMC boot partition Size change Failed.\n");
    return CMD_RET_FAILURE;
  }
  printf("EMMC boot partition Size %d MB\n", boot_size);
  printf("EMMC RPMB partition Size %d MB\n", rpmb_size);
  return CMD_RET_SUCCESS;
}

int show_partconf(const mmc *card, const char *variable) {
  u8 config = card->part_config;
  if (config == kNoHardwarePartitions) {
    printf("No part_config info for ver. 0x%x\n", card->version);
    return CMD_RET_FAILURE;
  }
  uint boot_partition = config >> 3 & 7;
  if (variable) env_set_hex(variable, boot_partition);
  printf("EXT_CSD[179], PARTITION_CONFIG:\nBOOT_ACK: 0x%x\nBOOT_PARTITION_ENABLE: 0x%x\nPARTITION_ACCESS: 0x%x\n",
         config >> 6 & 1, boot_partition, config & 7);
  return CMD_RET_SUCCESS;
}

int do_mmc_partconf(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc != 2 && argc != 3 && argc != 5) return CMD_RET_USAGE;
  Numbers numbers{argc, argv};
  int number = numbers.decimal(1), ack = 0, partition = 0, access = 0;
  if (argc == 5) {
    ack = numbers.decimal(2);
    partition = numbers.decimal(3);
    access = numbers.decimal(4);
  }
  if (numbers.refused()) return CMD_RET_FAILURE;
  mmc *card = emmc_device(number, "PARTITION_CONFIG only exists on eMMC");
  if (!card) return CMD_RET_FAILURE;
  if (argc < 5) return show_partconf(card, argc == 3 ? argv[2] : nullptr);
  if (mmc_set_part_conf(card, u8(ack), u8(partition), u8(access))) return CMD_RET_FAILURE;
  if (number == curr_device) curr_hwpart = access;
  return CMD_RET_SUCCESS;
}

int do_mmc_rst_function(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc != 3) return CMD_RET_USAGE;
  Numbers numbers{argc, argv};
  int number = numbers.decimal(1), enable = numbers.decimal(2);
  if (numbers.refused()) return CMD_RET_FAILURE;
  if (enable > 2) {
    printf("Invalid RST_n_ENABLE value\n");
    return CMD_RET_USAGE;
  }
  mmc *card = emmc_device(number, "RST_n_FUNCTION only exists on eMMC");
  return result(card && !mmc_set_rst_n_function(card, u8(enable)));
}

constexpr cmd_tbl mmc_subcommands[] = {
    {.name = "info", .maxargs = 1, .cmd_rep = cmd_never_repeatable, .cmd = do_mmcinfo},
    {.name = "read", .maxargs = 4, .cmd_rep = cmd_always_repeatable, .cmd = with_memory<read_blocks>},
    {.name = "wp", .maxargs = 2, .cmd_rep = cmd_never_repeatable, .cmd = do_mmc_wp},
    {.name = "write", .maxargs = 4, .cmd_rep = cmd_never_repeatable, .cmd = with_memory<write_blocks>},
    {.name = "erase", .maxargs = 3, .cmd_rep = cmd_never_repeatable, .cmd = do_mmc_erase},
    {.name = "rescan", .maxargs = 2, .cmd_rep = cmd_always_repeatable, .cmd = do_mmc_rescan},
    {.name = "part", .maxargs = 1, .cmd_rep = cmd_always_repeatable, .cmd = do_mmc_part},
    {.name = "dev", .maxargs = 4, .cmd_rep = cmd_never_repeatable, .cmd = do_mmc_dev},
    {.name = "list", .maxargs = 1, .cmd_rep = cmd_always_repeatable, .cmd = do_mmc_list},
    {.name = "hwpartition", .maxargs = 28, .cmd_rep = cmd_never_repeatable, .cmd = do_mmc_hwpartition_command},
    {.name = "bootbus", .maxargs = 5, .cmd_rep = cmd_never_repeatable, .cmd = do_mmc_bootbus},
    {.name = "bootpart-resize", .maxargs = 4, .cmd_rep = cmd_never_repeatable, .cmd = do_mmc_bootpart_resize},
    {.name = "partconf", .maxargs = 5, .cmd_rep = cmd_never_repeatable, .cmd = do_mmc_partconf},
    {.name = "rst-function", .maxargs = 3, .cmd_rep = cmd_never_repeatable, .cmd = do_mmc_rst_function},
    {.name = "setdsr", .maxargs = 2, .cmd_rep = cmd_never_repeatable, .cmd = do_mmc_setdsr},
};

bool pick_device() {
  if (curr_device < 0 && get_mmc_num() > 0) curr_device = curr_hwpart = 0;
  if (curr_device < 0) printf("No MMC device available\n");
  return curr_device >= 0;
}

int do_mmc(const cmd_tbl *, int flag, int argc, char *const argv[]) {
  const cmd_tbl *sub = argc > 1 ? find_cmd_tbl(argv[1], mmc_subcommands, int(std::size(mmc_subcommands))) : nullptr;
  if (!sub || argc - 1 > sub->maxargs) return CMD_RET_USAGE;
  if ((flag & CMDF_REPEAT) && sub->cmd_rep != cmd_always_repeatable) return CMD_RET_SUCCESS;
  if (!pick_device()) return CMD_RET_FAILURE;
  return sub->cmd(sub, flag, argc - 1, argv + 1);
}

int do_mmcinfo_command(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  return pick_device() ? do_mmcinfo(cmdtp, flag, argc, argv) : CMD_RET_FAILURE;
}

}  // namespace

COMMAND(mmc) = {
    .name = "mmc",
    .maxargs = 29,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_mmc,
    .usage = "MMC sub system",
    .help =
        "info - display info of the current MMC device\n"
        "mmc read addr blk# cnt\n"
        "mmc write addr blk# cnt\n"
        "mmc erase blk# cnt\n"
        "mmc rescan [mode]\n"
        "mmc part - lists available partition on current mmc device\n"
        "mmc dev [dev] [part] [mode] - show or set current mmc device [partition] and set mode\n"
        "mmc list - lists available devices\n"
        "mmc wp [PART] - power on write protect boot partitions\n"
        "mmc hwpartition <USER> <GP> <MODE> - does hardware partitioning\n"
        "  arguments (sizes in 512-byte blocks):\n"
        "    USER: user [enh <start> {<size>|-}] [wrrel {on|off}]\n"
        "    GP: {gp1|gp2|gp3|gp4} <size> [enh] [wrrel {on|off}]\n"
        "    MODE: {check|set|complete}\n"
        "  WARNING: Partitioning is a write-once setting once it is set to complete.\n"
        "  Power cycling is required to initialize partitions after set to complete.\n"
        "mmc bootbus <dev> <boot_bus_width> <reset_boot_bus_width> <boot_mode>\n"
        "mmc bootpart-resize <dev> <boot part size MB> <RPMB part size MB>\n"
        "mmc partconf <dev> [[varname] | [<boot_ack> <boot_partition> <partition_access>]]\n"
        "mmc rst-function <dev> <value>\n"
        "  WARNING: This is a write-once field and 0 / 1 / 2 are the only valid values.\n"
        "mmc setdsr <value> - set DSR register value",
};

COMMAND(mmcinfo) = {
    .name = "mmcinfo",
    .maxargs = 1,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_mmcinfo_command,
    .usage = "display MMC info",
    .help = "- display info of the current MMC device",
};

}  // namespace tarn
