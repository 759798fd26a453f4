// Commands for memory-mapped NOR flash: "flinfo", "erase" and "protect".
#include "drivers/mtd/flash.h"

#include <cstring>

#include "common/console/console.h"
#include "common/text/format.h"
#include "drivers/mtd/mtdparts/mtdparts.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {
namespace {

constexpr int kBanks = 1;

int refuse_bank() {
  printf("Only FLASH Banks # 1 ... # %d supported\n", kBanks);
  return CMD_RET_FAILURE;
}

// What part of the flash the operands name.
struct Part {
  enum Form { kEverything, kBank, kSectors, kAddresses, kPartition } form;
  int first_sector, last_sector;
  ulong first, last;  // addresses
  ulong device;       // of a partition
};

// "N:first[-last]", all decimal
bool parse_sectors(const char *text, Part *part) {
  const flash_info_t *info = &flash_info[0];
  NumberParts in{text};
  u32 bank, first, last;
  if (!in.take(10, &bank) || bank != kBanks || !in.take(':') || !flash_is_known(info)) return false;
  if (!in.take(10, &first)) return false;
  last = first;
  if (in.take('-') && !in.take(10, &last)) return false;
  if (!in.at_end() || last < first || last >= info->sector_count) return false;
  part->first_sector = int(first);
  part->last_sector = int(last);
  return true;
}

// "start end" or "start +length", which is rounded up to the end of a sector.
bool parse_addresses(const char *start, const char *end, Part *part) {
  if (!parse_ulong(start, 16, &part->first)) return false;
  if (*end != '+') return parse_ulong(end, 16, &part->last);
  if (!parse_ulong(end + 1, 16, &part->last)) return false;
  part->last += part->first - 1;
  return !flash_sect_roundb(&part->last);
}

int parse_partition(const char *id, const char *action, Part *part) {
  u8 type, number;
  mtd_device *dev;
  part_info *info;
  if (mtd_id_parse(id, nullptr, &type, &number) || mtdparts_init() || find_dev_and_part(id, &dev, &number, &info))
    return CMD_RET_USAGE;
  if (dev->id->type != MTD_DEV_ID_NOR) {
    printf("cannot %s, not a NOR device\n", action);
    return CMD_RET_FAILURE;
  }
  part->device = dev->id->num;
  if (part->device >= kBanks) return refuse_bank();
  part->first = flash_info[0].start[0] + info->offset;
  part->last = part->first + info->size - 1;
  return CMD_RET_SUCCESS;
}

int parse_part(int argc, char *const argv[], const char *action, Part *part) {
  if (argc == 1 && !strcmp(argv[0], "all")) {
    part->form = Part::kEverything;
    return CMD_RET_SUCCESS;
  }
  if (argc == 1 && strchr(argv[0], ':')) {
    part->form = Part::kSectors;
    if (parse_sectors(argv[0], part)) return CMD_RET_SUCCESS;
    puts("Bad sector specification\n");
    return CMD_RET_FAILURE;
  }
  if (argc == 1) {
    part->form = Part::kPartition;
    return parse_partition(argv[0], action, part);
  }
  if (argc != 2) return CMD_RET_USAGE;
  if (!strcmp(argv[0], "bank")) {
    part->form = Part::kBank;
    ulong bank;
    return parse_ulong(argv[1], 16, &bank) && bank == kBanks ? CMD_RET_SUCCESS : refuse_bank();
  }
  part->form = Part::kAddresses;
  if (!parse_addresses(argv[0], argv[1], part)) {
    puts("Bad address format\n");
    return CMD_RET_FAILURE;
  }
  return part->first < part->last ? CMD_RET_SUCCESS : CMD_RET_USAGE;
}

// --- The commands ---

int do_flinfo(const cmd_tbl *, int, int argc, char *const argv[]) {
  Numbers numbers{argc, argv};
  if (numbers.hex(1, kBanks) != kBanks) return refuse_bank();
  printf("\nBank # %ld: ", long(kBanks));
  flash_print_info(&flash_info[0]);
  return CMD_RET_SUCCESS;
}

int do_flerase(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 2) return CMD_RET_USAGE;
  Part part{};
  if (int error = parse_part(argc - 1, argv + 1, "erase", &part)) return error;
  flash_info_t *info = &flash_info[0];
  switch (part.form) {
    case Part::kEverything:
    case Part::kBank:
      printf("Erase Flash Bank # %ld ", long(kBanks));
      return flash_erase(info, 0, info->sector_count - 1);
    case Part::kSectors:
      printf("Erase Flash Sectors %d-%d in Bank # %zu ", part.first_sector, part.last_sector, size_t(kBanks));
      return flash_erase(info, part.first_sector, part.last_sector);
    case Part::kPartition:
      printf("Erase Flash Partition %s, bank %ld, 0x%08lx - 0x%08lx ", argv[1], part.device, part.first, part.last);
      break;
    case Part::kAddresses: break;
  }
  return flash_sect_erase(part.first, part.last);
}

void protect_sectors(bool protect, int first, int last) {
  memset(flash_info[0].protect + first, protect, size_t(last - first + 1));
}

int do_protect(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 3) return CMD_RET_USAGE;
  const bool protect = !strcmp(argv[1], "on");
  if (!protect && strcmp(argv[1], "off")) return CMD_RET_USAGE;
  Part part{};
  if (int error = parse_part(argc - 2, argv + 2, protect ? "protect" : "unprotect", &part)) return error;
  const char *prefix = protect ? "" : "Un-";
  const flash_info_t *info = &flash_info[0];
  switch (part.form) {
    case Part::kEverything:
    case Part::kBank:
      if (part.form == Part::kEverything && !flash_is_known(info)) return CMD_RET_SUCCESS;
      printf("%sProtect Flash Bank # %ld\n", prefix, long(kBanks));
      if (!flash_is_known(info)) {
        puts("missing or unknown FLASH type\n");
        return CMD_RET_FAILURE;
      }
      protect_sectors(protect, 0, info->sector_count - 1);
      return CMD_RET_SUCCESS;
    case Part::kSectors:
      printf("%sProtect Flash Sectors %d-%d in Bank # %zu\n", prefix, part.first_sector, part.last_sector,
             size_t(kBanks));
      protect_sectors(protect, part.first_sector, part.last_sector);
      return CMD_RET_SUCCESS;
    case Part::kPartition:
      printf("%sProtect Flash Partition %s, bank %ld, 0x%08lx - 0x%08lx\n", protect ? "" : "Un", argv[2], part.device,
             part.first, part.last);
      break;
    case Part::kAddresses: break;
  }
  return flash_sect_protect(protect, part.first, part.last);
}

}  // namespace

COMMAND(flinfo) = {
    .name = "flinfo",
    .maxargs = 2,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_flinfo,
    .usage = "print FLASH memory information",
    .help =
        "\n    - print information for all FLASH memory banks\n"
        "flinfo N\n    - print information for FLASH memory bank # N",
};

COMMAND(erase) = {
    .name = "erase",
    .maxargs = 3,
    .cmd_rep = cmd_never_repeatable,
    .cmd = do_flerase,
    .usage = "erase FLASH memory",
    .help =
        "start end\n    - erase FLASH from addr 'start' to addr 'end'\n"
        "erase start +len\n    - erase FLASH from addr 'start' to the end of sect w/addr 'start'+'len'-1\n"
        "erase N:SF[-SL]\n    - erase sectors SF-SL in FLASH bank # N\n"
        "erase bank N\n    - erase FLASH bank # N\n"
        "erase <part-id>\n    - erase partition\n"
        "erase all\n    - erase all FLASH banks",
};

COMMAND(protect) = {
    .name = "protect",
    .maxargs = 4,
    .cmd_rep = cmd_never_repeatable,
    .cmd = do_protect,
    .usage = "enable or disable FLASH write protection",
    .help =
        "on  start end\n    - protect FLASH from addr 'start' to addr 'end'\n"
        "protect on start +len\n    - protect FLASH from addr 'start' to end of sect w/addr 'start'+'len'-1\n"
        "protect on  N:SF[-SL]\n    - protect sectors SF-SL in FLASH bank # N\n"
        "protect on  bank N\n    - protect FLASH bank # N\n"
        "protect on <part-id>\n    - protect partition\n"
        "protect on  all\n    - protect all FLASH banks\n"
        "protect off start end\n    - make FLASH from addr 'start' to addr 'end' writable\n"
        "protect off start +len\n    - make FLASH from addr 'start' to end of sect w/addr 'start'+'len'-1 wrtable\n"
        "protect off N:SF[-SL]\n    - make sectors SF-SL writable in FLASH bank # N\n"
        "protect off bank N\n    - make FLASH bank # N writable\n"
        "protect off <part-id>\n    - make partition writable\n"
        "protect off all\n    - make all FLASH banks writable",
};

}  // namespace tarn
