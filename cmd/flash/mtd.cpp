// The "mtd" command: accesses flash memories and their partitions by name.
#include <algorithm>
#include <cstring>

#include "cmd/flash/mtd_list.h"
#include "cmd/memory_operand.h"
#include "common/console/console.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "common/time/cyclic.h"
#include "drivers/mtd/mtd_partitions.h"
#include "lib/error_codes.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {
namespace {

// Holds a reference to the device with this name while the command uses it. Prints a message if there is no such
// device.
class Device {
 public:
  explicit Device(const char *name) {
    mtd_probe_devices();
    mtd_ = get_mtd_device_nm(name);
    if (is_error(mtd_)) printf("MTD device %s not found, ret %ld\n", name, long(pointer_error(mtd_)));
  }
  Device(const Device &) = delete;
  ~Device() {
    if (*this) put_mtd_device(mtd_);
  }
  explicit operator bool() const { return !is_error(mtd_); }
  mtd_info *operator->() const { return mtd_; }
  mtd_info *get() const { return mtd_; }

 private:
  mtd_info *mtd_;
};

struct Transfer {
  mtd_info *mtd;
  bool write, raw, oob, paged, skip_empty, to_the_end;
  u64 offset, length;
  u8 *data, *spare;
};

bool is_empty(const u8 *bytes, size_t length) {
  return std::all_of(bytes, bytes + length, [](u8 byte) { return byte == 0xff; });
}

// Moves `offset` to the next good block, unless it is in one already. Returns 0, -ENOSPC at the end of the device, or
// the error of mtd_block_isbad().
int skip_bad_blocks(const mtd_info *mtd, u64 *offset) {
  while (*offset < mtd->size) {
    int bad = mtd_block_isbad(const_cast<mtd_info *>(mtd), loff_t(*offset));
    if (bad <= 0) return bad;
    *offset += mtd->erasesize;
  }
  return -ENOSPC;
}

int transfer_once(const Transfer &job, mtd_oob_ops *ops) {
  if (!job.write) {
    int error = mtd_read_oob(job.mtd, loff_t(job.offset), ops);
    return error == -EUCLEAN ? 0 : error;  // corrected data, from a block that is wearing out
  }
  bool empty = is_empty(ops->datbuf, ops->len) && (!ops->oobbuf || is_empty(ops->oobbuf, ops->ooblen));
  if (!job.skip_empty || !empty) return mtd_write_oob(job.mtd, loff_t(job.offset), ops);
  ops->retlen = ops->len;
  return 0;
}

int transfer(Transfer job) {
  const mtd_info *mtd = job.mtd;
  u32 spare_length = !job.oob ? 0 : job.raw ? mtd->oobsize : mtd->oobavail;
  if (job.oob && !job.write) memset(job.spare, 0xff, job.length / mtd->writesize * mtd->oobsize);
  int error = skip_bad_blocks(mtd, &job.offset);
  while (!error && job.length) {
    if (job.paged && !mtd_mod_by_eb(job.offset, mtd)) {
      if ((error = skip_bad_blocks(mtd, &job.offset))) break;
      schedule();
    }
    mtd_oob_ops ops = {.mode = job.raw ? MTD_OPS_RAW : MTD_OPS_AUTO_OOB,
                       .len = job.paged ? mtd->writesize : job.length,
                       .ooblen = spare_length,
                       .datbuf = job.data,
                       .oobbuf = spare_length ? job.spare : nullptr};
    if ((error = transfer_once(job, &ops))) break;
    if (!ops.retlen) {
      error = -EIO;
      break;
    }
    job.offset += ops.retlen;
    job.length -= std::min<u64>(ops.retlen, job.length);
    job.data += ops.retlen;
    if (job.oob) job.spare += mtd->oobsize;
  }
  // Without a size operand, it isn't an error if skipped bad blocks leave less data than expected.
  if (error == -ENOSPC && job.to_the_end && job.offset >= mtd->size) return 0;
  if (error) printf("Failure while %s at offset 0x%llx\n", job.write ? "writing" : "reading", job.offset);
  return error;
}

// Returns false if the user pressed Ctrl-C.
bool dump_lines(const u8 *bytes, u64 length) {
  for (u64 line = 0; line < length; line += 16) {
    printf("0x%08llx:\t", line);
    for (u64 i = line; i < std::min(line + 16, length); i++)
      printf(runtime_format(i == line + 8 ? " %02x " : "%02x "), bytes[i]);
    puts("\n");
    if (ctrlc()) return false;
  }
  return true;
}

void dump(const Transfer &job) {
  const mtd_info *mtd = job.mtd;
  if (!job.paged) {
    printf("\nDump %lld data bytes from 0x%llx:\n", job.length, job.offset);
    dump_lines(job.data, job.length);
    return;
  }
  for (u64 page = 0; page < job.length / mtd->writesize; page++) {
    u64 offset = job.offset + page * mtd->writesize;
    printf("\nDump %d data bytes from 0x%08llx:\n", mtd->writesize, offset);
    if (!dump_lines(job.data + page * mtd->writesize, mtd->writesize)) return;
    if (!job.oob) continue;
    printf("Dump %d OOB bytes from page at 0x%08llx:\n", mtd->oobsize, offset);
    if (!dump_lines(job.spare + page * mtd->oobsize, mtd->oobsize)) return;
  }
}

void announce(const Transfer &job) {
  const char *what = job.write ? "Writing" : "Reading";
  if (!job.paged) {
    printf("%s %lld byte(s) at offset 0x%08llx\n", what, job.length, job.offset);
    return;
  }
  printf("%s %lld byte(s) (%d page(s)) at offset 0x%08llx%s%s%s\n", what, job.length,
         int(job.length / job.mtd->writesize), job.offset, job.raw ? " [raw]" : "", job.oob ? " [oob]" : "",
         job.write && !job.skip_empty ? " [dontskipff]" : "");
}

// Sets offset and length from the optional operands. Returns false after printing a message.
bool choose_range(Transfer *job, int argc, char *const argv[], bool dumps) {
  const mtd_info *mtd = job->mtd;
  if (argc > 0 && !parse_number(argv[0], &job->offset)) return false;
  if (mtd_mod_by_ws(job->offset, mtd)) {
    printf("Offset not aligned with a page (0x%x)\n", mtd->writesize);
    return false;
  }
  job->to_the_end = argc < 2 && !dumps;
  job->length = job->offset < mtd->size ? mtd->size - job->offset : 0;
  if (dumps) job->length = mtd->writesize;
  if (argc > 1 && !parse_number(argv[1], &job->length)) return false;
  if (job->offset >= mtd->size || job->length > mtd->size - job->offset) {
    printf("Failure while %s at offset 0x%llx\n", job->write ? "writing" : "reading", job->offset);
    return false;
  }
  if (u32 rest = mtd_mod_by_ws(job->length, mtd)) {
    job->length += mtd->writesize - rest;
    printf("Size not on a page boundary (0x%x), rounding to 0x%llx\n", mtd->writesize, job->length);
  }
  return true;
}

int do_mtd_io(const cmd_tbl *, int, int argc, char *const argv[]) {
  bool dumps = !strncmp(argv[0], "dump", 4), writes = !strncmp(argv[0], "write", 5);
  int operands = dumps ? 2 : 3;
  if (argc < operands) return CMD_RET_USAGE;
  Device mtd{argv[1]};
  if (!mtd) return CMD_RET_FAILURE;

  bool paged = mtd->type == MTD_NANDFLASH || mtd->type == MTD_MLCNANDFLASH;
  Transfer job = {
      .mtd = mtd.get(),
      .write = writes,
      .raw = bool(strstr(argv[0], ".raw")),
      .oob = strstr(argv[0], ".oob") && mtd->oobsize,
      .paged = paged,
      .skip_empty = paged && !strstr(argv[0], ".dontskipff"),
  };
  if (!choose_range(&job, argc - operands, argv + operands, dumps)) return CMD_RET_FAILURE;

  u64 spare_bytes = job.oob ? job.length / mtd->writesize * mtd->oobsize : 0;
  HeapPtr<u8> buffer;
  if (dumps) {
    buffer = HeapPtr<u8>{static_cast<u8 *>(malloc(job.length + spare_bytes))};
    if (!buffer) {
      printf("Could not map/allocate the user buffer\n");
      return CMD_RET_FAILURE;
    }
    job.data = buffer.get();
  } else {
    ulong address;
    if (!parse_number(argv[2], &address) || !(writes ? check_memory : check_target)(address, job.length + spare_bytes))
      return CMD_RET_FAILURE;
    job.data = reinterpret_cast<u8 *>(address);
  }
  job.spare = job.data + job.length;

  announce(job);
  int error = transfer(job);
  if (error) printf("%s on %s failed with error %d\n", writes ? "Write" : "Read", mtd->name, error);
  else if (dumps) dump(job);
  return error ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
}

// Continues after a block that can't be erased: it is worn out or protected, and the next one may be fine. This is only
// an error if no block was erased.
int erase_blocks(mtd_info *mtd, u64 offset, u64 length, bool skip_bad) {
  int failure = 0;
  bool erased = false;
  for (u64 end = offset + length; offset < end; offset += mtd->erasesize) {
    schedule();
    int bad = skip_bad ? mtd_block_isbad(mtd, loff_t(offset)) : 0;
    if (bad < 0) {
      printf("Failed to get bad block at 0x%08llx\n", offset);
      return bad;
    }
    if (bad) {
      printf("Skipping bad block at 0x%08llx\n", offset);
      continue;
    }
    erase_info erase = {.mtd = mtd, .addr = offset, .len = mtd->erasesize};
    int error = mtd_erase(mtd, &erase);
    if (error && error != -EIO) return error;
    if (error) {
      printf("Failure while erasing at offset 0x%llx\n", offset);
      failure = error;
    } else {
      erased = true;
    }
  }
  return erased ? 0 : failure;
}

int do_mtd_erase(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 2) return CMD_RET_USAGE;
  Device mtd{argv[1]};
  if (!mtd) return CMD_RET_FAILURE;
  u64 offset = 0;
  if (argc > 2 && !parse_number(argv[2], &offset)) return CMD_RET_FAILURE;
  u64 length = offset < mtd->size ? mtd->size - offset : 0;
  if (argc > 3 && !parse_number(argv[3], &length)) return CMD_RET_FAILURE;
  if (mtd_mod_by_eb(offset, mtd.get())) {
    printf("Offset not aligned with a block (0x%x)\n", mtd->erasesize);
    return CMD_RET_FAILURE;
  }
  if (mtd_mod_by_eb(length, mtd.get())) {
    printf("Size not a multiple of a block (0x%x)\n", mtd->erasesize);
    return CMD_RET_FAILURE;
  }
  if (offset >= mtd->size || length > mtd->size - offset) {
    printf("Can't erase beyond the end of %s (0x%llx)\n", mtd->name, mtd->size);
    return CMD_RET_FAILURE;
  }
  if (!length) {
    printf("Nothing to erase\n");
    return CMD_RET_FAILURE;
  }
  printf("Erasing 0x%08llx ... 0x%08llx (%d eraseblock(s))\n", offset, offset + length - 1,
         int(mtd_div_by_eb(length, mtd.get())));
  int error = erase_blocks(mtd.get(), offset, length, !strstr(argv[0], ".dontskipbad"));
  if (error) printf("Erase on %s failed with error %d\n", mtd->name, error);
  return error ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
}

int do_mtd_bad(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 2) return CMD_RET_USAGE;
  Device mtd{argv[1]};
  if (!mtd) return CMD_RET_FAILURE;
  if (!mtd_has_bad_blocks(mtd.get())) {
    printf("Only NAND-based devices can have bad blocks\n");
    return CMD_RET_SUCCESS;
  }
  printf("MTD device %s bad blocks list:\n", mtd->name);
  for (u64 offset = 0; offset < mtd->size; offset += mtd->erasesize)
    if (mtd_block_isbad(mtd.get(), loff_t(offset))) printf("\t0x%08llx\n", offset);
  return CMD_RET_SUCCESS;
}

int mtd_name_complete(int argc, char *const argv[], char last_char, int maxv, char *cmdv[]) {
  bool finished = argc > 2 || (argc == 2 && (last_char == '\0' || last_char == ' ' || last_char == '\t'));
  if (finished || maxv < 2) return 0;
  size_t typed = argc == 2 ? strlen(argv[1]) : 0;
  int found = 0;
  mtd_probe_devices();
  for (const mtd_info &mtd : mtd_devices()) {
    if (typed && strncmp(mtd.name, argv[1], typed)) continue;
    if (found >= maxv - 2) {
      static char more[] = "...";
      cmdv[found++] = more;
      break;
    }
    cmdv[found++] = mtd.name;
  }
  cmdv[found] = nullptr;
  return found;
}

constexpr cmd_tbl mtd_subcommands[] = {
    {"list", 1, cmd_always_repeatable, do_mtd_list, "", "", nullptr},
    {"read", 5, cmd_never_repeatable, do_mtd_io, "", "", mtd_name_complete},
    {"write", 5, cmd_never_repeatable, do_mtd_io, "", "", mtd_name_complete},
    {"dump", 4, cmd_never_repeatable, do_mtd_io, "", "", mtd_name_complete},
    {"erase", 4, cmd_never_repeatable, do_mtd_erase, "", "", mtd_name_complete},
    {"bad", 2, cmd_always_repeatable, do_mtd_bad, "", "", mtd_name_complete},
};

int do_mtd(const cmd_tbl *, int flag, int argc, char *const argv[], int *repeatable) {
  return cmd_run_subcommand(mtd_subcommands, flag, argc, argv, repeatable);
}

}  // namespace

COMMAND(mtd) = {
    .name = "mtd",
    .maxargs = 16,
    .cmd_rep = do_mtd,
    .cmd = cmd_discard_repeatable,
    .usage = "MTD utils",
    .help =
        "- generic operations on memory technology devices\n\n"
        "mtd list\n"
        "mtd read[.raw][.oob]                  <name> <addr> [<off> [<size>]]\n"
        "mtd dump[.raw][.oob]                  <name>        [<off> [<size>]]\n"
        "mtd write[.raw][.oob][.dontskipff]    <name> <addr> [<off> [<size>]]\n"
        "mtd erase[.dontskipbad]               <name>        [<off> [<size>]]\n"
        "\n"
        "Specific functions:\n"
        "mtd bad                               <name>\n"
        "\n"
        "With:\n"
        "\t<name>: NAND partition/chip name (or corresponding DM device name or OF path)\n"
        "\t<addr>: user address from/to which data will be retrieved/stored\n"
        "\t<off>: offset in <name> in bytes (default: start of the part)\n"
        "\t\t* must be block-aligned for erase\n"
        "\t\t* must be page-aligned otherwise\n"
        "\t<size>: length of the operation in bytes (default: the entire device)\n"
        "\t\t* must be a multiple of a block for erase\n"
        "\t\t* must be a multiple of a page otherwise (special case: default is a page with dump)\n",
    .complete = complete_subcommand<mtd_subcommands>,
};

}  // namespace tarn
