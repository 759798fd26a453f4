// The "sf" command: accesses serial NOR flash by offset or partition name.
#include <algorithm>
#include <cstring>

#include "cmd/flash/mtd_argument.h"
#include "cmd/memory_operand.h"
#include "common/console/console.h"
#include "common/dma/dma.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "common/time/timing.h"
#include "drivers/core/device.h"
#include "drivers/mtd/mtd_partitions.h"
#include "drivers/mtd/spi/spi_nor.h"
#include "drivers/mtd/spi_flash.h"
#include "drivers/spi/spi.h"
#include "lib/error_codes.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {
namespace {

// Selects a serial flash chip and runs operations on it. A probe stores the chip's device in
// `selected`, which stays set between commands. For the other sub-commands do_spi_flash derives
// `flash` from it first, and the helpers use that pointer without checking it. Reading, writing,
// updating and erasing turn their words into an offset and a length, and refuse ranges past the
// end of the chip before calling the driver. An update works sector by sector and leaves alone the
// sectors that already hold the wanted bytes.
constinit udevice *selected = nullptr;
constinit spi_flash *flash = nullptr;  // the data of `selected`, set before a sub-command runs

// --- sf probe ---

struct Target {
  // hz and mode are passed to the driver only if the user gives hz; the default mode then applies
  // if the last word is missing.
  uint bus = 0, cs = 0, hz = 1000000, mode = 0;
};

// "[bus:]cs"
bool parse_chip_select(const char *text, Target *target) {
  NumberParts in{text};
  if (!in.take(0, &target->cs)) return false;
  if (in.take(':')) {
    // The first number counts as the chip select until a colon shows that it was the bus: "1:2"
    // gives bus 1, cs 2, while "2" gives bus 0, cs 2.
    target->bus = target->cs;
    if (!in.take(0, &target->cs)) return false;
  }
  // Refuses trailing text, as in "1:2x".
  return in.at_end();
}

// Removes the chip's device, so that the chip is detected again. Leaves chips alone that are in use.
void forget_chip(udevice *dev) {
  // The private data is an spi_flash only in this uclass and exists only while the device is
  // active, so both tests must come before the mtd is looked at.
  if (device_get_uclass_id(dev) != UCLASS_SPI_FLASH || !device_active(dev)) return;
  if (!mtd_is_used(&uclass_priv<spi_flash>(dev)->mtd)) device_remove(dev, DM_REMOVE_NORMAL);
}

int do_spi_flash_probe(int argc, char *const argv[]) {
  Target target;
  if (argc > 1 && !parse_chip_select(argv[1], &target)) return CMD_RET_USAGE;
  if (argc > 2 && !parse_u32(argv[2], 0, &target.hz)) return CMD_RET_USAGE;
  if (argc > 3 && !parse_u32(argv[3], 16, &target.mode)) return CMD_RET_USAGE;

  // Cleared first, because forget_chip may remove the very device it points to, and so that a
  // failed probe leaves nothing selected.
  selected = nullptr;
  udevice *bus, *dev;
  int lookup = spi_find_bus_and_cs(target.bus, target.cs, &bus, &dev);
  // dev can be used only if the lookup found a device.
  if (!lookup) forget_chip(dev);
  if (argc > 2) {
    if (auto *chip = spi_flash_probe(target.bus, target.cs, target.hz, target.mode)) selected = chip->dev;
  } else if (!spi_flash_probe_bus_cs(target.bus, target.cs, &dev)) {
    selected = dev;
  }
  if (selected) return CMD_RET_SUCCESS;
  printf("Failed to initialize SPI flash at %u:%u (error %d)\n", target.bus, target.cs, lookup);
  return CMD_RET_FAILURE;
}

// --- Checks and results ---

bool past_the_end(const char *what, u64 offset, u64 length) {
  // Compares with the space left instead of adding, since offset + length could wrap around. On a
  // 0x800000-byte chip, offset 0x7ff000 leaves 0x1000 bytes, so a length of 0x2000 is refused.
  if (offset <= flash->size && length <= flash->size - offset) return false;
  printf("ERROR: attempting %s past flash size (%#x)\n", what, flash->size);
  return true;
}

bool is_locked(u64 offset, u64 length) {
  // A chip without this hook counts as unlocked. With it, only a positive answer does, so an error
  // code is treated like a lock.
  if (!flash->flash_is_unlocked || flash->flash_is_unlocked(flash, loff_t(offset), length) > 0) return false;
  printf("ERROR: flash area is locked\n");
  return true;
}

int report(int error) {
  if (error) printf("ERROR %d\n", error);
  else puts("OK\n");
  return error ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
}

// --- sf update ---

ulong bytes_per_second(size_t length, ulong start) {
  constexpr size_t kLargestScaled = 0x3fffff;
  // At least 1, as a short transfer can finish within the same millisecond and the time is a
  // divisor.
  ulong elapsed = std::max(get_timer(start), 1ul);
  // Below the limit, 1024 * length fits in 32 bits: 1048576 bytes in 500 ms give 2147483 B/s.
  // Longer lengths scale the time down instead: 8388608 bytes in 4096 ms are divided by 4. Using
  // 1024 for the 1000 ms of a second makes the result approximate.
  if (length >= kLargestScaled) return length / std::max(elapsed / 1024, 1ul);
  return 1024 * length / elapsed;
}

// Erases and writes only the sectors that change, and preserves the rest of their contents.
class Update {
 public:
  Update(u32 offset, size_t length, const u8 *source) : offset_{offset}, length_{length}, source_{source} {}

  int run() {
    // Null means success. Otherwise it names the step that failed, and the sectors handled before
    // it keep their new contents.
    const char *failed_step = update_sectors();
    // Returns to the start of the progress line, so that the result is printed over it.
    putc('\r');
    if (failed_step) {
      printf("SPI flash failed in %s step\n", failed_step);
      return CMD_RET_FAILURE;
    }
    ulong milliseconds = get_timer(start_);
    // Counts only bytes of the requested range: a sector that is rewritten for a small piece adds
    // just that piece.
    printf("%zu bytes written, %zu bytes skipped", length_ - skipped_, skipped_);
    printf(" in %ld.%lds, speed %ld B/s\n", milliseconds / 1000, milliseconds % 1000,
           bytes_per_second(length_, start_));
    return CMD_RET_SUCCESS;
  }

 private:
  const char *update_sectors() {
    sector_ = dma_buffer(flash->sector_size);
    if (!sector_) return "malloc";
    size_t piece;
    for (size_t done = 0; done < length_; done += piece) {
      // Only the first piece can start inside a sector. With 0x10000-byte sectors, offset 0x18000
      // and length 0x10000, the first pass has within 0x8000 and a piece of 0x8000 in the sector
      // at 0x10000; the second has within 0 and the other 0x8000 bytes in the sector at 0x20000.
      u32 within = u32(offset_ + done) % flash->sector_size;
      piece = std::min<size_t>(length_ - done, flash->sector_size - within);
      show_progress(done);
      if (const char *failed_step = update_sector(u32(offset_ + done) - within, within, source_ + done, piece))
        return failed_step;
    }
    return nullptr;
  }

  // Returns null on success or the name of the failed step. The whole sector is read before the
  // erase, because from then until the write is done, sector_ has the only copy of the bytes
  // around the piece.
  const char *update_sector(u32 sector, u32 within, const u8 *source, size_t piece) {
    if (spi_flash_read_dm(flash->dev, sector, flash->sector_size, sector_.get())) return "read";
    if (!memcmp(sector_.get() + within, source, piece)) {
      skipped_ += piece;
      return nullptr;
    }
    if (spi_flash_erase_dm(flash->dev, sector, flash->sector_size)) return "erase";
    // A partial piece is merged into the old contents, and the merged buffer is written. A full
    // sector needs nothing preserved and is written straight from the source.
    if (piece != flash->sector_size) {
      memcpy(sector_.get() + within, source, piece);
      source = sector_.get();
    }
    return spi_flash_write_dm(flash->dev, sector, flash->sector_size, source) ? "write" : nullptr;
  }

  void show_progress(size_t done) {
    constexpr ulong kInterval = 100;
    // Limits the output to about ten lines a second, so that the console doesn't slow down the
    // update.
    if (get_timer(last_shown_) <= kInterval) return;
    size_t scale = length_ < 200 ? 1 : length_ / 100;
    printf("   \rUpdating, %zu%% %lu B/s", 100 - (length_ - done) / scale, bytes_per_second(done, start_));
    last_shown_ = get_timer(0);
  }

  u32 offset_;
  size_t length_;
  const u8 *source_;
  size_t skipped_ = 0;
  // last_shown_ copies start_, so it must be declared after it. The clock starts at construction,
  // and the first progress line appears only after the interval.
  ulong start_ = get_timer(0), last_shown_ = start_;
  HeapPtr<u8> sector_;
};

// --- sf read, write, update ---

int do_spi_flash_read_write(int argc, char *const argv[]) {
  if (argc < 3) return CMD_RET_USAGE;
  ulong address;
  if (!parse_ulong(argv[1], 16, &address)) return CMD_RET_USAGE;
  bool reads = !strcmp(argv[0], "read"), updates = !strcmp(argv[0], "update");
  int device = 0;
  u64 offset, length, most;
  // The order matters: offset and length are set only once the words are parsed, and each later
  // check relies on them. Reading skips the lock check, since locked areas can still be read.
  if (mtd_arg_off_size(argc - 2, argv + 2, &device, &offset, &length, &most, MTD_DEV_TYPE_NOR, flash->size,
                       &flash->mtd) ||
      past_the_end(argv[0], offset, length) || (!reads && is_locked(offset, length)) ||
      !(reads ? check_target : check_memory)(address, length))
    return CMD_RET_FAILURE;

  auto *memory = reinterpret_cast<u8 *>(address);
  // Narrowing the offset is possible because past_the_end has bounded it by the flash size.
  if (updates) return Update{u32(offset), length, memory}.run();
  int error = reads ? spi_flash_read_dm(flash->dev, u32(offset), length, memory)
                    : spi_flash_write_dm(flash->dev, u32(offset), length, memory);
  printf("SF: %zu bytes @ %#x %s: ", size_t(length), u32(offset), reads ? "Read" : "Written");
  return report(error);
}

// --- sf erase ---

// "+" rounds up to whole sectors.
bool parse_erase_length(const char *text, u64 *length) {
  bool rounds = *text == '+';
  if (rounds) text++;
  if (!parse_ulong(text, 16, length)) return false;
  // With 0x1000-byte sectors, "+1001" leaves a rest of 1 and becomes 0x2000; "+2000" has no rest
  // and stays as it is.
  u64 rest = *length % flash->sector_size;
  if (rounds && rest) *length += flash->sector_size - rest;
  return true;
}

int do_spi_flash_erase(int argc, char *const argv[]) {
  if (argc < 3) return CMD_RET_USAGE;
  int device = 0;
  u64 offset, area, most, length, number;
  if (mtd_arg_off(argv[1], &device, &offset, &area, &most, MTD_DEV_TYPE_NOR, flash->size, &flash->mtd))
    return CMD_RET_FAILURE;
  if (!parse_erase_length(argv[2], &length)) return CMD_RET_USAGE;
  if (!length) return CMD_RET_FAILURE;
  // Only the success of the parse counts here, not the number. A word that isn't hexadecimal names
  // a partition, whose size then limits the length; for a plain offset the limit is the end of the
  // chip.
  bool is_partition = !parse_ulong(argv[1], 16, &number);
  if (is_partition && length > area) {
    puts("Size exceeds partition or device limit\n");
    return CMD_RET_FAILURE;
  }
  if (past_the_end(argv[0], offset, length) || is_locked(offset, area)) return CMD_RET_FAILURE;
  int error = spi_flash_erase_dm(flash->dev, u32(offset), length);
  printf("SF: %zu bytes @ %#x Erased: ", size_t(length), u32(offset));
  return report(error);
}

// --- sf protect ---

int do_spi_protect(int argc, char *const argv[]) {
  if (argc != 4) return CMD_RET_USAGE;
  u64 start, length;
  if (!parse_ulong(argv[2], 16, &start)) {
    puts("start sector is not a valid number\n");
    return CMD_RET_FAILURE;
  }
  if (!parse_ulong(argv[3], 16, &length)) {
    puts("len is not a valid number\n");
    return CMD_RET_FAILURE;
  }
  bool locks = !strcmp(argv[1], "lock");
  if (!locks && strcmp(argv[1], "unlock")) return CMD_RET_USAGE;
  // Both hooks are required, even though one call uses only one of them.
  if (!flash->flash_lock || !flash->flash_unlock) {
    puts("ERROR: this flash can't be protected\n");
    return CMD_RET_FAILURE;
  }
  auto change = locks ? flash->flash_lock : flash->flash_unlock;
  // The start isn't multiplied by a sector size, so it is a byte offset despite the wording of the
  // messages.
  int error = change(flash, u32(start), u32(length));
  if (error) printf("ERROR %d: failed to %s the area\n", error, argv[1]);
  return error ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
}

// "probe" isn't listed, because these entries run only when an active chip is selected, and
// probing is what selects it.
constexpr struct {
  const char *name;
  int (*run)(int argc, char *const argv[]);
} kSubcommands[] = {
    {"read", do_spi_flash_read_write}, {"write", do_spi_flash_read_write}, {"update", do_spi_flash_read_write},
    {"erase", do_spi_flash_erase},     {"protect", do_spi_protect},
};

int do_spi_flash(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 2) return CMD_RET_USAGE;
  // Drops the word "sf", so that handlers find their own name in argv[0]; do_spi_flash_read_write
  // uses it to tell its three operations apart.
  argc--;
  argv++;
  if (!strcmp(argv[0], "probe")) return do_spi_flash_probe(argc, argv);
  for (auto &[name, run] : kSubcommands) {
    if (strcmp(argv[0], name)) continue;
    // The device may have been removed since the probe, so its state is tested and its data
    // fetched again for each command.
    if (selected && device_active(selected)) {
      flash = uclass_priv<spi_flash>(selected);
      return run(argc, argv);
    }
    puts("No SPI flash selected. Please run `sf probe'\n");
    return CMD_RET_FAILURE;
  }
  // Reached only by unknown names, which get the usage text whether or not a chip is selected.
  return CMD_RET_USAGE;
}

}  // namespace

// maxargs includes "sf" itself: "sf update addr offset len" has five words.
COMMAND(sf) = {
    .name = "sf",
    .maxargs = 5,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_spi_flash,
    .usage = "SPI flash sub-system",
    .help =
        "probe [[bus:]cs] [hz] [mode]          - use the chip on this bus and chip select\n"
        "sf read addr offset|partition len     - copy `len' bytes of the flash to memory at `addr'\n"
        "sf write addr offset|partition len    - write `len' bytes from memory at `addr' to erased flash\n"
        "sf erase offset|partition [+]len      - erase `len' bytes; `+' rounds up to whole sectors\n"
        "sf update addr offset|partition len   - erase and write what differs from memory at `addr'\n"
        "sf protect lock/unlock sector len     - write-protect `len' bytes from address `sector', or unlock them",
};

}  // namespace tarn
