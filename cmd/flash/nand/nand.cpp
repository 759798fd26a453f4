// The "nand" command: accesses raw NAND flash by offset or partition name.
#include "drivers/mtd/nand/raw/nand.h"

#include <algorithm>
#include <cstring>

#include "cmd/flash/mtd_argument.h"
#include "cmd/flash/nand/nand_command.h"
#include "common/console/console.h"
#include "common/text/format.h"
#include "drivers/mtd/nand/raw/nand_chip.h"
#include "drivers/mtd/nand/raw/nand_util.h"
#include "env/env.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {
namespace {

void nand_print_and_set_info(int device) {
  mtd_info *mtd = get_nand_dev_by_index(device);
  if (!mtd) return;
  const nand_chip *chip = mtd_to_nand(mtd);
  printf("Device %d: ", device);
  if (chip->numchips > 1) printf("%dx ", chip->numchips);
  printf("%s, sector size %u KiB\n", mtd->name, uint(mtd->erasesize / KiB));
  printf("  Page size     %8d b\n", mtd->writesize);
  printf("  OOB size      %8d b\n", mtd->oobsize);
  printf("  Erase size    %8d b\n", mtd->erasesize);
  printf("  ecc strength  %8d bits\n", mtd->ecc_strength);
  printf("  ecc step size %8d b\n", mtd->ecc_step_size);
  printf("  subpagesize   %8d b\n", chip->subpagesize);
  printf("  options       0x%08x\n", chip->options);
  printf("  bbt options   0x%08x\n", chip->bbt_options);
  env_set_hex("nand_writesize", mtd->writesize);
  env_set_hex("nand_oobsize", mtd->oobsize);
  env_set_hex("nand_erasesize", mtd->erasesize);
}

int select_or_show(int argc, char *const argv[]) {
  if (argc > 2) {
    Numbers numbers{argc, argv};
    int device = numbers.decimal(2);
    if (numbers.refused()) return CMD_RET_FAILURE;
    if (set_nand_device(device)) return CMD_RET_SUCCESS;
    printf("There is no NAND device %d\n", device);
    // Scripts must not continue with the previous device. If there is none, they may continue with UBI on a SPI NAND.
    return current_nand() ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
  }
  puts("\n");
  if (nand_curr_device) puts("no devices available\n");
  else nand_print_and_set_info(nand_curr_device);
  return CMD_RET_SUCCESS;
}

int list_bad_blocks(mtd_info *mtd) {
  printf("\nDevice %d bad blocks:\n", nand_curr_device);
  for (u64 offset = 0; offset < mtd->size; offset += mtd->erasesize)
    if (int bad = mtd_block_isbad(mtd, loff_t(offset)))
      printf("  0x%08llx%s\n", offset, bad == 2 ? "\t (bbt reserved)" : "");
  return CMD_RET_SUCCESS;
}

int mark_bad_blocks(mtd_info *mtd, int argc, char *const argv[]) {
  if (argc < 3) return CMD_RET_USAGE;
  int result = CMD_RET_SUCCESS;
  for (int i = 2; i < argc; i++) {
    u64 offset;
    if (!parse_number(argv[i], &offset)) {
      result = CMD_RET_FAILURE;
      continue;
    }
    int error = mtd_block_markbad(mtd, loff_t(offset));
    if (error) {
      printf("block 0x%08llx NOT marked as bad! ERROR %d\n", offset, error);
      result = CMD_RET_FAILURE;
    } else {
      printf("block 0x%08llx successfully marked as bad\n", offset);
    }
  }
  return result;
}

int do_nand(const cmd_tbl *, int flag, int argc, char *const argv[]) {
  if (argc < 2) return CMD_RET_USAGE;
  const char *word = argv[1];
  auto is = [word](const char *name) { return !strcmp(word, name); };
  auto begins = [word](const char *name) { return !strncmp(word, name, strlen(name)); };
  if (flag & CMDF_REPEAT && !begins("dump")) return CMD_RET_SUCCESS;

  if (is("info")) {
    puts("\n");
    nand_print_and_set_info(0);
    return CMD_RET_SUCCESS;
  }
  if (is("device")) return select_or_show(argc, argv);

  mtd_info *mtd = current_nand();
  if (!mtd) {
    puts("\nno devices available\n");
    return CMD_RET_FAILURE;
  }
  if (is("bad")) return list_bad_blocks(mtd);
  if (begins("erase") || begins("scrub")) return nand_erase_or_scrub(mtd, argc, argv);
  if (begins("dump")) return nand_dump(mtd, flag, argc, argv);
  if (begins("read") || begins("write")) return nand_read_or_write(mtd, argc, argv);
  if (is("markbad")) return mark_bad_blocks(mtd, argc, argv);
  if (is("biterr")) return nand_biterr(mtd, argc, argv);
  return CMD_RET_USAGE;
}

}  // namespace

mtd_info *current_nand() { return get_nand_dev_by_index(nand_curr_device); }

bool set_nand_device(int device) {
  mtd_info *mtd = get_nand_dev_by_index(device);
  if (!mtd) return false;
  if (nand_curr_device == device) return true;
  printf("Device %d: %s", device, mtd->name);
  puts("... is now current device\n");
  nand_curr_device = device;
  return true;
}

int nand_erase_or_scrub(mtd_info *mtd, int argc, char *const argv[]) {
  const char *word = argv[1], *suffix = word + 5;
  const bool scrub = !strncmp(word, "scrub", 5);
  const bool clean = argc > 2 && !strcmp(argv[2], "clean"), sure = argc > 2 && !strcmp(argv[2], "-y");
  const int first = clean || sure ? 3 : 2;

  constexpr struct {
    const char *suffix;
    int range_words;
    bool spread;
  } kForms[] = {{"", 2, false}, {".spread", 2, true}, {".part", 1, false}, {".chip", 0, false}};
  auto form = std::ranges::find_if(kForms, [&](auto &known) { return !strcmp(known.suffix, suffix); });
  if (form == std::end(kForms) || argc != first + form->range_words) return CMD_RET_USAGE;

  printf("\nNAND %s: ", word);
  int device = nand_curr_device;
  u64 offset, size, limit;
  // Only a partition's name is valid here: a number would be an offset, and everything after it would be erased.
  if (form->range_words == 1 && parse_ulong(argv[first], 16, &offset)) {
    printf("'%s' is not a partition\n", argv[first]);
    return CMD_RET_FAILURE;
  }
  if (mtd_arg_off_size(argc - first, argv + first, &device, &offset, &size, &limit, MTD_DEV_TYPE_NAND, mtd->size,
                       mtd) ||
      !set_nand_device(device))
    return CMD_RET_FAILURE;

  if (scrub && !sure) {
    puts(
        "Warning: scrub option will erase all factory set bad blocks!\n"
        "         There is no reliable way to recover them.\n"
        "         Use this command only for testing purposes if you\n"
        "         are sure of what you are doing!\n"
        "\nReally scrub this NAND flash? <y/N>\n");
    if (!confirm_yesno()) {
      puts("scrub aborted\n");
      return CMD_RET_FAILURE;
    }
  }
  const nand_erase_options_t options = {.length = loff_t(size),
                                        .offset = loff_t(offset),
                                        .quiet = env_get_ulong("quiet", 0, 0) != 0,
                                        .jffs2 = clean,
                                        .scrub = scrub,
                                        .spread = form->spread,
                                        .lim = loff_t(limit)};
  int error = nand_erase_opts(current_nand(), &options);
  printf("%s\n", error ? "ERROR" : "OK");
  return error ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
}

COMMAND(nand) = {
    .name = "nand",
    .maxargs = 16,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_nand,
    .usage = "NAND sub-system",
    .help =
        "info - show available NAND devices\n"
        "nand device [dev] - show or set current device\n"
        "nand read - addr off|partition size\n"
        "nand write - addr off|partition size\n"
        "    read/write 'size' bytes starting at offset 'off'\n"
        "    to/from memory address 'addr', skipping bad blocks.\n"
        "nand read.raw - addr off|partition [count]\n"
        "nand write.raw[.noverify] - addr off|partition [count]\n"
        "    Use read.raw/write.raw to avoid ECC and access the flash as-is.\n"
        "nand erase[.spread] [clean] off size - erase 'size' bytes from offset 'off'\n"
        "    With '.spread', erase enough for given file size, otherwise,\n"
        "    'size' includes skipped bad blocks.\n"
        "nand erase.part [clean] partition - erase entire mtd partition'\n"
        "nand erase.chip [clean] - erase entire chip'\n"
        "nand bad - show bad blocks\n"
        "nand dump[.oob] off - dump page\n"
        "nand scrub [-y] off size | scrub.part partition | scrub.chip\n"
        "    really clean NAND erasing bad blocks (UNSAFE)\n"
        "nand markbad off [...] - mark bad block(s) at offset (UNSAFE)\n"
        "nand biterr off bit - make a bit error at offset and bit position (UNSAFE)",
};

}  // namespace tarn
