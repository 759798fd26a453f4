// "nand read" and "nand write": with ECC and skipping bad blocks, or raw.
#include <algorithm>
#include <cstring>

#include "cmd/flash/mtd_argument.h"
#include "cmd/flash/nand/nand_command.h"
#include "cmd/memory_operand.h"
#include "common/console/console.h"
#include "common/time/cyclic.h"
#include "drivers/mtd/nand/raw/nand.h"
#include "drivers/mtd/nand/raw/nand_util.h"
#include "lib/error_codes.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {
namespace {

// Carries out one transfer between memory and NAND. nand_read_or_write turns the command words
// into a Job, and one of two choose functions fills in its offset, limit and size. The memory
// range can be checked only when the size is known, and only after that does a move function
// transfer data. The suffix of the command word picks the mover: whole pages with their spare
// areas, spare bytes alone, or data with bad blocks skipped.
struct Job {
  // verify matters only for raw writes; move_around_bad_blocks passes its own verify flag.
  bool read, raw, verify;
  u8 *memory;
  u64 offset, limit;
  size_t size;  // of the data in memory
};

// Memory holds each page's data followed by its spare bytes, so the two positions advance
// differently: with 2048 + 64 bytes, the third page is at byte 4224 of memory and 4096 of flash.
// The size must be a multiple of pitch, as choose_raw_range makes it, or the last step would run
// past the end of memory.
int move_pages_raw(mtd_info *mtd, const Job &job) {
  const size_t pitch = mtd->writesize + mtd->oobsize;
  u64 offset = job.offset;
  for (u8 *page = job.memory; page < job.memory + job.size; page += pitch, offset += mtd->writesize) {
    // Called for each page, so that periodic work goes on during a long transfer.
    schedule();
    mtd_oob_ops ops = {.mode = MTD_OPS_RAW,
                       .len = mtd->writesize,
                       .ooblen = mtd->oobsize,
                       .datbuf = page,
                       .oobbuf = page + mtd->writesize};
    int error = job.read ? mtd_read_oob(mtd, loff_t(offset), &ops) : mtd_write_oob(mtd, loff_t(offset), &ops);
    // Compares against the same buffers that were just written, and only if the write succeeded.
    if (!error && !job.read && job.verify) error = nand_verify_page_oob(mtd, &ops, loff_t(offset));
    if (!error) continue;
    printf("%s: error at offset %llx, ret %d\n", "raw_access", offset, error);
    return error;
  }
  return 0;
}

int move_spare_area(mtd_info *mtd, const Job &job) {
  // Without len and datbuf the request covers spare bytes alone, and the job's size counts only
  // those.
  mtd_oob_ops ops = {.mode = MTD_OPS_RAW, .ooblen = job.size, .oobbuf = job.memory};
  return job.read ? mtd_read_oob(mtd, loff_t(job.offset), &ops) : mtd_write_oob(mtd, loff_t(job.offset), &ops);
}

// The job isn't const because the call receives a pointer to its size and can change it; the
// closing message prints the value left there.
int move_around_bad_blocks(mtd_info *mtd, Job &job) {
  return job.read ? nand_read_skip_bad(mtd, loff_t(job.offset), &job.size, nullptr, loff_t(job.limit), job.memory)
                  : nand_write_skip_bad(mtd, loff_t(job.offset), &job.size, nullptr, loff_t(job.limit), job.memory,
                                        NAND_WR_FLAG_VERIFY);
}

// Subtracts the bad blocks, which hold no data, from the size of a range that extends to the end of its partition or
// chip because the user gave no size.
void adjust_size_for_badblocks(mtd_info *mtd, u64 offset, u64 *size) {
  int bad = 0;
  // Fixed before the loop, so that shrinking *size doesn't shorten the scan. With 0x20000-byte
  // blocks, offset 0x40000 and size 0x80000, it checks four blocks up to 0xc0000; one bad block
  // leaves 0x60000.
  const u64 end = offset + *size;
  for (u64 block = offset - mtd_mod_by_eb(offset, mtd); block < end; block += mtd->erasesize)
    if (mtd_block_isbad(mtd, loff_t(block)) > 0) {
      *size -= std::min<u64>(*size, mtd->erasesize);
      bad++;
    }
  if (bad) printf("size adjusted to 0x%llx (%d bad blocks)\n", *size, bad);
}

int choose_raw_range(mtd_info *mtd, Job *job, int *device, int argc, char *const argv[]) {
  u64 size;
  if (mtd_arg_off(argv[0], device, &job->offset, &size, &job->limit, MTD_DEV_TYPE_NAND, mtd->size, mtd) ||
      !set_nand_device(*device))
    return CMD_RET_FAILURE;
  u64 pages = 1;
  if (argc > 1 && !parse_number(argv[1], &pages)) return CMD_RET_FAILURE;
  // Dividing the size, rather than multiplying the page count, keeps a huge count from overflowing
  // and passing this test.
  if (pages > size / mtd->writesize) {
    puts("Size exceeds partition or device limit\n");
    return CMD_RET_USAGE;
  }
  // Larger than the range in flash: 4 pages of 2048 + 64 bytes need 8448 bytes of memory but span
  // 8192 bytes of flash offsets.
  job->size = pages * (mtd->writesize + mtd->oobsize);
  return CMD_RET_SUCCESS;
}

int choose_range(mtd_info *mtd, Job *job, int *device, int argc, char *const argv[]) {
  u64 size;
  if (mtd_arg_off_size(argc, argv, device, &job->offset, &size, &job->limit, MTD_DEV_TYPE_NAND, mtd->size, mtd) ||
      !set_nand_device(*device))
    return CMD_RET_FAILURE;
  // The words are counted from the offset on, so 1 means that no size was given.
  if (argc == 1) adjust_size_for_badblocks(mtd, job->offset, &size);
  job->size = size;
  return CMD_RET_SUCCESS;
}

bool is_one_of(const char *word, std::initializer_list<const char *> words) {
  return std::ranges::any_of(words, [word](const char *known) { return !strcmp(word, known); });
}

}  // namespace

int nand_read_or_write(mtd_info *mtd, int argc, char *const argv[]) {
  if (argc < 4) return CMD_RET_USAGE;
  // A missing dot becomes an empty suffix, so the comparisons below need no null check.
  const char *dot = strchr(argv[1], '.'), *suffix = dot ? dot : "";
  ulong address;
  if (!parse_number(argv[2], &address)) return CMD_RET_FAILURE;
  Job job = {.read = !strncmp(argv[1], "read", 4),
             .raw = !strncmp(suffix, ".raw", 4),
             .verify = strcmp(suffix, ".raw.noverify") != 0,
             .memory = reinterpret_cast<u8 *>(address)};
  printf("\nNAND %s: ", job.read ? "read" : "write");
  int device = nand_curr_device;
  int result = (job.raw ? choose_raw_range : choose_range)(mtd, &job, &device, argc - 3, argv + 3);
  if (result) return result;
  // A read overwrites the memory range while a write only takes data from it, hence the two
  // different checks.
  if (!(job.read ? check_target : check_memory)(address, job.size)) return CMD_RET_FAILURE;

  int error;
  if (job.raw) {
    error = move_pages_raw(mtd, job);
  } else if (!strcmp(suffix, ".oob")) {
    error = move_spare_area(mtd, job);
  } else if (is_one_of(suffix, {"", ".jffs2", ".e", ".i"})) {
    error = move_around_bad_blocks(mtd, job);
  } else {
    printf("Unknown nand command suffix '%s'.\n", suffix);
    return CMD_RET_FAILURE;
  }
  printf(" %zu bytes %s: %s\n", job.size, job.read ? "read" : "written", error ? "ERROR" : "OK");
  return error ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
}

}  // namespace tarn
