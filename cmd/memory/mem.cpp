// Commands that show and change memory.
#include <cstring>

#include "arch/global_data.h"
#include "boot/image.h"
#include "cmd/memory/hash_command.h"
#include "cmd/memory_operand.h"
#include "common/console/console.h"
#include "common/hash/hash.h"
#include "common/text/format.h"
#include "common/time/cyclic.h"
#include "common/time/timing.h"
#include "drivers/mtd/flash.h"
#include "lib/memory_access.h"
#include "lib/random.h"
#include "shell/cli.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {

namespace {

// Added only by address_argument(). The crc32, loop and random commands parse their addresses with
// leading_hex() alone, so they take absolute ones.
ulong base_address;  // md, mm, nm, mw, cp and cmp add it to their addresses

// Survives between calls so that a repeated md can go on where the last one stopped. The length
// counts items, not bytes, and also serves as the default when md is given no count.
struct {
  ulong address, size, length;  // a size of 0: nothing displayed yet
} last_display{.length = 0x40};

// Shared by mm and nm. A size of 0 means that neither has been used yet, so even a repeat must
// parse its arguments.
struct {
  ulong address, size;
} last_modified;

// Services the watchdog in every 65536th step of a loop whose steps are very short.
void schedule_every_64k(ulong step) {
  if (!(step & 0xffff)) schedule();
}

ulong address_argument(const char *argument) { return leading_hex(argument) + base_address; }

int do_mem_md(const cmd_tbl *, int flag, int argc, char *const argv[]) {
  if (argc < 2) return CMD_RET_USAGE;
  auto &[address, size, length] = last_display;
  // A repeat ignores the arguments, which would lead back to the first address, and uses the saved
  // state.
  if (!(flag & CMDF_REPEAT) || !size) {
    // The size passes through an int because the saved one is unsigned: a negative error stored
    // there would look like a huge item size and be kept for the next repeat.
    int item_size = cmd_get_data_size(argv[0], 4);
    if (item_size < 0) return 1;
    size = item_size;
    address = address_argument(argv[1]);
    if (argc > 2) length = leading_hex(argv[2]);
  }
  if (!check_items(address, length, size)) return CMD_RET_FAILURE;
  // The last argument is the number of items per line, which keeps a line at 16 bytes: 4 items of
  // 4 bytes, or 2 of 8.
  print_buffer(address, reinterpret_cast<const void *>(address), size, length, 16 / size);
  // Prepares the next repeat: 0x40 items of 4 bytes from 0x1000 move the address to 0x1100.
  address += length * size;
  return 0;
}

// Halving the size gives the index of the format: 1, 2 and 4 become 0, 1 and 2. A size of 8 would
// give 4, past the end of the table, so it has its own branch.
void print_item(ulong address, int size) {
  static constexpr const char *formats[] = {" %02x", " %04x", " %08x"};
  printf("%08lx:", address);
  if (size == 8) printf(" %0lx", ulong(read_memory(address, size)));
  else printf(runtime_format(formats[size >> 1]), uint(read_memory(address, size)));
}

// Shows one item at a time and asks for a new value until the input ends or isn't a number. As
// address and size refer to the saved state, a later repeat resumes at the item where this call
// stopped.
int modify(int flag, int argc, char *const argv[], bool advances) {
  if (argc != 2) return CMD_RET_USAGE;
  auto &[address, size] = last_modified;
  if (!(flag & CMDF_REPEAT) || !size) {
    int item_size = cmd_get_data_size(argv[0], 4);
    if (item_size < 0) return 1;
    size = item_size;
    address = address_argument(argv[1]);
  }
  while (true) {
    // Checked in every round, because mm may have moved the address out of the permitted range
    // since the last one.
    if (!check_items(address, 1, size)) return CMD_RET_FAILURE;
    print_item(address, size);
    int length = cli_readline(" ? ");
    if (length < 0) {
      putc('\n');
      return 0;
    }
    bool goes_back = !strcmp(console_buffer, "-");
    // An empty line and "-" leave the item unchanged; they only decide where mm goes next.
    if (length != 0 && !goes_back) {
      char *end;
      u64 value = simple_strtoull(console_buffer, &end, 16);
      // Input that doesn't begin with a number, such as "q", ends the command without writing.
      if (end == console_buffer) return 0;
      write_memory(address, size, value);
    }
    // The size is unsigned, so its negative wraps round, and adding it steps back: 0x1004 becomes
    // 0x1000 for 4-byte items. With nm, the address stays and the same item is shown again.
    if (advances) address += goes_back ? -size : size;
  }
}

int do_mem_mm(const cmd_tbl *, int flag, int argc, char *const argv[]) { return modify(flag, argc, argv, true); }
int do_mem_nm(const cmd_tbl *, int flag, int argc, char *const argv[]) { return modify(flag, argc, argv, false); }

int do_mem_mw(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 3 || argc > 4) return CMD_RET_USAGE;
  int size = cmd_get_data_size(argv[0], 4);
  if (size < 0) return 1;
  ulong address = address_argument(argv[1]);
  u64 value = leading_hex(argv[2]);
  ulong count = argc == 4 ? leading_hex(argv[3]) : 1;
  // The whole range is checked before the first write, so a refused command changes nothing.
  if (!check_items(address, count, size)) return CMD_RET_FAILURE;
  // Counting down also supplies the watchdog's step: a count of 0x20000 services it at 0x20000 and
  // at 0x10000.
  for (; count; --count, address += size) {
    write_memory(address, size, value);
    schedule_every_64k(count);
  }
  return 0;
}

int copy_to_flash(ulong source, ulong target, ulong length) {
  printf("Copy to Flash... ");
  if (int error = flash_write(reinterpret_cast<const char *>(source), target, length)) {
    flash_perror(error);
    return 1;
  }
  printf("done\n");
  return 0;
}

int do_mem_cp(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc != 4) return CMD_RET_USAGE;
  int size = cmd_get_data_size(argv[0], 4);
  if (size < 0) return 1;
  ulong source = address_argument(argv[1]);
  ulong target = address_argument(argv[2]);
  ulong count = leading_hex(argv[3]);
  if (!count) {
    printf("Zero length ???\n");
    return 1;
  }
  if (!check_items(source, count, size)) return CMD_RET_FAILURE;
  // Flash can't be changed by ordinary stores, so such a target must branch off to the driver
  // before the memory copy. Only the target's first address decides this. The driver takes bytes,
  // hence count * size.
  if (addr2info(target)) return copy_to_flash(source, target, count * size);
  if (!check_items(target, count, size)) return CMD_RET_FAILURE;
  memmove_wd(reinterpret_cast<void *>(target), reinterpret_cast<const void *>(source), count * size);
  return 0;
}

const char *unit_name(int size) {
  switch (size) {
    case 1: return "byte";
    case 2: return "halfword";
    case 4: return "word";
    default: return "double word";
  }
}

// Stops at the first difference, so the printed total is the number of equal items before it, not
// of all equal items in the range.
int do_mem_cmp(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc != 4) return CMD_RET_USAGE;
  int size = cmd_get_data_size(argv[0], 4);
  if (size < 0) return 1;
  const char *unit = unit_name(size);
  ulong first = address_argument(argv[1]);
  ulong second = address_argument(argv[2]);
  ulong count = leading_hex(argv[3]);

  if (!check_items(first, count, size) || !check_items(second, count, size)) return CMD_RET_FAILURE;
  ulong same = 0;
  for (; same < count; ++same, first += size, second += size) {
    // Each item is read once and kept, so the message shows the very values that were compared,
    // even if the memory changes by itself.
    u64 first_value = read_memory(first, size), second_value = read_memory(second, size);
    if (first_value != second_value) {
      printf("%s at 0x%08lx (%#0*lx) != %s at 0x%08lx (%#0*lx)\n", unit, first, size, ulong(first_value), unit, second,
             size, ulong(second_value));
      break;
    }
    schedule_every_64k(same);
  }
  printf("Total of %ld %s(s) were the same\n", same, unit);
  // A difference gives 1, as a failure does, so the result can serve as a condition.
  return same == count ? 0 : 1;
}

int do_mem_base(const cmd_tbl *, int, int argc, char *const argv[]) {
  // The new offset replaces the old one and isn't added to it.
  if (argc > 1) base_address = leading_hex(argv[1]);
  printf("Base Address: 0x%08lx\n", base_address);
  return 0;
}

int do_mem_crc(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  if (argc < 3) return CMD_RET_USAGE;
  // The ranges must be checked here, since hash_command() reads and writes memory without doing
  // so. The target needs room for the 4 bytes of a CRC32.
  if (!check_items(leading_hex(argv[1]), leading_hex(argv[2]), 1) ||
      (argc > 3 && !check_target(leading_hex(argv[3]), sizeof(u32))))
    return CMD_RET_FAILURE;
  // Drops the command's name: "crc32 1000 100 2000" arrives with argc 3 and the target in argv[2].
  // Flags of 0 make that target a memory address.
  return hash_command("crc32", 0, cmdtp, flag, argc - 1, argv + 1);
}

// Reads memory forever, to watch the bus with an oscilloscope. Only a reset ends it.
int do_mem_loop(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 3) return CMD_RET_USAGE;
  int size = cmd_get_data_size(argv[0], 4);
  if (size < 0) return 1;
  ulong start = leading_hex(argv[1]);
  ulong count = leading_hex(argv[2]);
  if (!check_items(start, count, size)) return CMD_RET_FAILURE;
  // The reads have a counter of their own because i returns to 0 after each pass: with a count of
  // 2, it would service the watchdog on every second read.
  for (ulong i = 0, reads = 0;; ++reads) {
    read_memory(start + i * size, size);
    if (++i >= count) i = 0;
    schedule_every_64k(reads);
  }
}

int do_random(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 3 || argc > 4) return CMD_RET_USAGE;
  ulong address = leading_hex(argv[1]);
  ulong length = leading_hex(argv[2]);
  if (!check_target(address, length)) return CMD_RET_FAILURE;
  uint seed;
  if (argc == 4) {
    seed = leading_hex(argv[3]);
    if (!seed) {
      printf("The seed cannot be 0. Using 0xDEADBEEF.\n");
      seed = 0xDEADBEEF;
    }
  } else {
    // Without a seed, the timer is mixed in so that runs tend to differ. A given seed makes the
    // pattern reproducible.
    seed = get_timer(0) ^ rand();
  }
  srand(seed);
  ulong end = address + length;
  // Comparing the distance left, rather than address + 4 with the end, can't overflow. For 10
  // bytes, this loop writes two words and the next one the last 2 bytes.
  for (; end - address >= 4; address += 4) {
    write_memory(address, 4, rand());
    // Dividing by 4 makes the step grow by one per word. The plain address would never have 16
    // zero bits at the end if it started at an odd value.
    schedule_every_64k(address / 4);
  }
  for (; address < end; ++address) write_memory(address, 1, rand());
  printf("%lu bytes filled with random data\n", length);
  return 0;
}

int do_mem_info(const cmd_tbl *, int, int, char *const[]) {
  printf("DRAM:  ");
  print_size(gd->ram_size, "\n");
  return 0;
}

}  // namespace

COMMAND(md) = {
    .name = "md",
    .maxargs = 3,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_mem_md,
    .usage = "memory display",
    .help = "[.b, .w, .l, .q] address [# of objects]",
};

COMMAND(mm) = {
    .name = "mm",
    .maxargs = 2,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_mem_mm,
    .usage = "memory modify (auto-incrementing address)",
    .help = "[.b, .w, .l, .q] address",
};

COMMAND(nm) = {
    .name = "nm",
    .maxargs = 2,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_mem_nm,
    .usage = "memory modify (constant address)",
    .help = "[.b, .w, .l, .q] address",
};

COMMAND(mw) = {
    .name = "mw",
    .maxargs = 4,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_mem_mw,
    .usage = "memory write (fill)",
    .help = "[.b, .w, .l, .q] address value [count]",
};

COMMAND(cp) = {
    .name = "cp",
    .maxargs = 4,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_mem_cp,
    .usage = "memory copy",
    .help = "[.b, .w, .l, .q] source target count",
};

COMMAND(cmp) = {
    .name = "cmp",
    .maxargs = 4,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_mem_cmp,
    .usage = "memory compare",
    .help = "[.b, .w, .l, .q] addr1 addr2 count",
};

COMMAND(base) = {
    .name = "base",
    .maxargs = 2,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_mem_base,
    .usage = "print or set address offset",
    .help =
        "\n    - print address offset for memory commands\n"
        "base off\n    - set address offset for memory commands to 'off'",
};

COMMAND(crc32) = {
    .name = "crc32",
    .maxargs = 4,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_mem_crc,
    .usage = "checksum calculation",
    .help = "address count [addr]\n    - compute CRC32 checksum [save at addr]",
};

COMMAND(loop) = {
    .name = "loop",
    .maxargs = 3,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_mem_loop,
    .usage = "infinite loop on address range",
    .help = "[.b, .w, .l, .q] address number_of_objects",
};

// Not repeatable, unlike mw: a repeated mw writes the same values again, while this command
// without a seed would replace the data with a different pattern.
COMMAND(random) = {
    .name = "random",
    .maxargs = 4,
    .cmd_rep = cmd_never_repeatable,
    .cmd = do_random,
    .usage = "fill memory with random pattern",
    .help = "<addr> <len> [<seed>]\n   - Fill 'len' bytes of memory starting at 'addr' with random data\n",
};

COMMAND(meminfo) = {
    .name = "meminfo",
    .maxargs = 3,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_mem_info,
    .usage = "display memory information",
    .help = "",
};

}  // namespace tarn
