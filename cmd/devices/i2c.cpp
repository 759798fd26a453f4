// The "i2c" command: shows and selects buses, reads and writes their chips.
#include "drivers/i2c/i2c.h"

#include <algorithm>
#include <cstring>

#include "cmd/memory_operand.h"
#include "common/console/console.h"
#include "common/hash/checksum.h"
#include "common/text/format.h"
#include "common/time/cyclic.h"
#include "common/time/timing.h"
#include "drivers/core/device.h"
#include "shell/cli.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {
namespace {

udevice *current_bus;

bool is_bus_selected() {
  if (!current_bus) puts("No I2C bus selected\n");
  return current_bus;
}

enum class Access { kRead, kWrite };

int report_error(int error, Access access) {
  printf("Error %s the chip: %d\n", access == Access::kRead ? "reading" : "writing", error);
  return CMD_RET_FAILURE;
}

// A chip on the current bus and an address in it, from two operands: "50 0.2" is chip 0x50, address 0, sent as two
// bytes.
class ChipAddress {
 public:
  constexpr ChipAddress() = default;
  ChipAddress(const char *chip, const char *address) {
    NumberParts in{address};
    bool valid = parse_u32(chip, 16, &chip_) && in.take(16, &address_);
    if (in.take('.')) {
      u32 bytes;
      valid &= in.take(10, &bytes) && bytes <= 3;
      offset_len_ = int(bytes);
    }
    if (!valid || !in.at_end()) offset_len_ = kMalformed;
  }

  // Finds the chip. Returns 0, or the result with which the command has to end. Errors are already reported.
  int select(udevice **devp) const {
    if (offset_len_ == kMalformed) return CMD_RET_USAGE;
    if (int result = get_chip(chip_, devp)) return result;
    if (offset_len_ == kAsItIs) return 0;
    int error = i2c_set_chip_offset_len(*devp, offset_len_);
    return error ? report_error(error, Access::kRead) : 0;
  }
  static int get_chip(uint chip, udevice **devp) {
    if (!is_bus_selected()) return CMD_RET_FAILURE;
    int error = i2c_get_chip(current_bus, chip, 1, devp);
    return error ? report_error(error, Access::kRead) : 0;
  }

  uint address() const { return address_; }
  void move(int distance) { address_ += distance; }

 private:
  static constexpr int kAsItIs = -100, kMalformed = -1;
  uint chip_ = 0, address_ = 0;
  int offset_len_ = kAsItIs;
};

// Lets Ctrl-C stop long transfers: buses are slow, and a mistyped count can mean days. Doesn't check during the first
// bytes, because ctrlc() discards a character that was typed ahead.
bool is_cancelled(uint done) { return done && done % 64 == 0 && ctrlc(); }

// Chips need time to store what was written.
void wait_for_chip() { mdelay(11); }

int write_bytewise(udevice *chip, uint address, const u8 *data, size_t step, uint count) {
  for (uint i = 0; i < count; i++) {
    if (is_cancelled(i)) return CMD_RET_FAILURE;
    if (int error = dm_i2c_write(chip, address + i, data + i * step, 1)) return report_error(error, Access::kWrite);
    wait_for_chip();
  }
  return CMD_RET_SUCCESS;
}

void show_bus(udevice *bus) {
  printf("Bus %d:\t%s", dev_seq(bus), bus->name);
  if (device_active(bus)) printf("  (active %d)", dev_seq(bus));
  printf("\n");
  for (udevice &dev : children(bus)) {
    auto chip = parent_plat<dm_i2c_chip>(&dev);
    printf("   %02x: %s, offset len %x, flags %x\n", chip->chip_addr, dev.name, chip->offset_len, chip->flags);
  }
}

int do_i2c_bus(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc > 1) {
    Numbers numbers{argc, argv};
    int number = numbers.decimal(1);
    if (numbers.refused()) return CMD_RET_FAILURE;
    udevice *bus;
    if (int error = uclass_get_device_by_seq(UCLASS_I2C, number, &bus)) {
      printf("Invalid bus %d: err=%d\n", number, error);
      return CMD_RET_FAILURE;
    }
    show_bus(bus);
    return CMD_RET_SUCCESS;
  }
  uclass *uc;
  if (uclass_get(UCLASS_I2C, &uc)) return CMD_RET_FAILURE;
  for (udevice &bus : devices(uc)) show_bus(&bus);
  return CMD_RET_SUCCESS;
}

int do_i2c_dev(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 2) {
    printf("Current bus is %d\n", current_bus ? dev_seq(current_bus) : -1);
    return CMD_RET_SUCCESS;
  }
  Numbers numbers{argc, argv};
  int number = numbers.decimal(1);
  if (numbers.refused()) return CMD_RET_FAILURE;
  printf("Setting bus to %d\n", number);
  udevice *bus;
  if (int error = uclass_get_device_by_seq(UCLASS_I2C, number, &bus)) {
    printf("Failure changing bus number (%d)\n", error);
    return CMD_RET_FAILURE;
  }
  current_bus = bus;
  return CMD_RET_SUCCESS;
}

int do_i2c_crc(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 4) return CMD_RET_USAGE;
  Numbers numbers{argc, argv};
  uint count = uint(numbers.hex(3));
  if (numbers.refused()) return CMD_RET_FAILURE;
  ChipAddress at{argv[1], argv[2]};
  udevice *chip;
  if (int result = at.select(&chip)) return result;
  printf("CRC32 for %08lx ... %08lx ==> ", ulong(at.address()), ulong(at.address() + count - 1));
  u32 crc = 0;
  u8 byte = 0;
  int last_error = 0;
  for (uint i = 0; i < count; i++) {
    if (int error = dm_i2c_read(chip, at.address() + i, &byte, 1)) last_error = error;
    crc = crc32(crc, &byte, 1);
    schedule();
    if (is_cancelled(i + 1)) return CMD_RET_FAILURE;
  }
  if (last_error) return report_error(last_error, Access::kRead);
  printf("%08lx\n", ulong(crc));
  return CMD_RET_SUCCESS;
}

// Reads forever, to watch the signals with an oscilloscope. Only a reset ends it.
int do_i2c_loop(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 3) return CMD_RET_USAGE;
  Numbers numbers{argc, argv};
  ulong count = numbers.hex(3, 1), delay = ulong(numbers.decimal(4, 1000));
  if (numbers.refused()) return CMD_RET_FAILURE;
  ChipAddress at{argv[1], argv[2]};
  udevice *chip;
  if (int result = at.select(&chip)) return result;
  u8 bytes[16];
  for (;;) {
    int error = dm_i2c_read(chip, at.address(), bytes, std::min(count, sizeof(bytes)));
    if (error) report_error(error, Access::kRead);
    udelay(delay);
  }
}

void show_line(uint address, const u8 *bytes, uint count) {
  printf("%04x:", address);
  for (uint i = 0; i < count; i++) printf(" %02x", bytes[i]);
  puts("    ");
  for (uint i = 0; i < count; i++) printf("%c", bytes[i] >= 0x20 && bytes[i] < 0x7f ? bytes[i] : '.');
  puts("\n");
}

int do_i2c_md(const cmd_tbl *, int flag, int argc, char *const argv[]) {
  constexpr uint kLine = 16;
  static constinit ChipAddress next;
  static constinit uint count = 16;
  if (argc < 3) return CMD_RET_USAGE;
  if (!(flag & CMDF_REPEAT)) {
    Numbers numbers{argc, argv};
    uint wanted = uint(numbers.hex(3, count));
    if (numbers.refused()) return CMD_RET_FAILURE;
    next = {argv[1], argv[2]};
    count = wanted;
  }
  udevice *chip;
  if (int result = next.select(&chip)) return result;
  for (uint left = count; left;) {
    u8 bytes[kLine];
    uint length = std::min(left, kLine);
    if (int error = dm_i2c_read(chip, next.address(), bytes, length)) return report_error(error, Access::kRead);
    show_line(next.address(), bytes, length);
    next.move(length);
    left -= length;
    if (left && is_cancelled(count - left)) return CMD_RET_FAILURE;
  }
  return CMD_RET_SUCCESS;
}

u32 from_big_endian(const u8 *bytes, int size) {
  u32 value = 0;
  for (int i = 0; i < size; i++) value = value << 8 | bytes[i];
  return value;
}

void to_big_endian(u32 value, u8 *bytes, int size) {
  for (int i = size - 1; i >= 0; i--, value >>= 8) bytes[i] = value;
}

int modify(int flag, int argc, char *const argv[], bool advances) {
  static constinit ChipAddress at;
  if (argc != 3) return CMD_RET_USAGE;
  int size = 1;
  if (!(flag & CMDF_REPEAT)) {
    size = cmd_get_data_size(argv[0], 1);
    if (size != 1 && size != 2 && size != 4) return CMD_RET_USAGE;
    at = {argv[1], argv[2]};
  }
  udevice *chip;
  if (int result = at.select(&chip)) return result;
  for (;;) {
    u8 bytes[4];
    printf("%08lx:", ulong(at.address()));
    if (int error = dm_i2c_read(chip, at.address(), bytes, size)) return report_error(error, Access::kRead);
    printf(" %0*lx", size * 2, ulong(from_big_endian(bytes, size)));

    int length = cli_readline(" ? ");
    if (length < 0) return CMD_RET_SUCCESS;
    if (length) {
      char *end;
      u32 value = hextoul(console_buffer, &end);
      if (end == console_buffer) return CMD_RET_SUCCESS;
      to_big_endian(value, bytes, size);
      if (int error = dm_i2c_write(chip, at.address(), bytes, size)) return report_error(error, Access::kWrite);
    }
    if (advances) at.move(size);
  }
}

int do_i2c_mm(const cmd_tbl *, int flag, int argc, char *const argv[]) { return modify(flag, argc, argv, true); }
int do_i2c_nm(const cmd_tbl *, int flag, int argc, char *const argv[]) { return modify(flag, argc, argv, false); }

int do_i2c_mw(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 4 || argc > 5) return CMD_RET_USAGE;
  Numbers numbers{argc, argv};
  u8 byte = u8(numbers.hex(3));
  uint count = uint(numbers.hex(4, 1));
  if (numbers.refused()) return CMD_RET_FAILURE;
  ChipAddress at{argv[1], argv[2]};
  udevice *chip;
  if (int result = at.select(&chip)) return result;
  return write_bytewise(chip, at.address(), &byte, 0, count);
}

int do_i2c_probe(const cmd_tbl *, int, int argc, char *const argv[]) {
  constexpr uint kAddresses = 128;
  if (!is_bus_selected()) return CMD_RET_FAILURE;
  Numbers numbers{argc, argv};
  uint first = uint(numbers.hex(1));
  if (numbers.refused()) return CMD_RET_FAILURE;
  uint end = argc > 1 ? first + 1 : kAddresses;
  bool found = false;
  puts("Valid chip addresses:");
  for (uint address = first; address < end; address++) {
    udevice *chip;
    if (dm_i2c_probe(current_bus, address, 0, &chip)) continue;
    printf(" %02X", address);
    found = true;
  }
  puts("\n");
  return found ? CMD_RET_SUCCESS : CMD_RET_FAILURE;
}

int do_i2c_read(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc != 5) return CMD_RET_USAGE;
  Numbers numbers{argc, argv};
  ulong length = numbers.hex(3), memory = numbers.hex(4);
  if (numbers.refused() || !check_target(memory, length)) return CMD_RET_FAILURE;
  ChipAddress at{argv[1], argv[2]};
  udevice *chip;
  if (int result = at.select(&chip)) return result;
  int error = dm_i2c_read(chip, at.address(), reinterpret_cast<u8 *>(memory), length);
  return error ? report_error(error, Access::kRead) : CMD_RET_SUCCESS;
}

int do_i2c_write(const cmd_tbl *cmdtp, int, int argc, char *const argv[]) {
  if (argc < 5 || argc > 6) return cmd_usage(cmdtp);
  Numbers numbers{argc, argv};
  ulong memory = numbers.hex(1), length = numbers.hex(4);
  if (numbers.refused() || !check_memory(memory, length)) return CMD_RET_FAILURE;
  bool in_one = argc == 6 && !strcmp(argv[5], "-s");
  ChipAddress at{argv[2], argv[3]};
  udevice *chip;
  if (int result = at.select(&chip)) return result;
  uint flags;
  int error = i2c_get_chip_flags(chip, &flags);
  flags = in_one ? flags & ~DM_I2C_CHIP_WR_ADDRESS : flags | DM_I2C_CHIP_WR_ADDRESS;
  if (!error) error = i2c_set_chip_flags(chip, flags);
  if (error) return report_error(error, Access::kWrite);

  auto data = reinterpret_cast<const u8 *>(memory);
  if (!in_one) return write_bytewise(chip, at.address(), data, 1, length);
  error = dm_i2c_write(chip, at.address(), data, length);
  return error ? report_error(error, Access::kWrite) : CMD_RET_SUCCESS;
}

int do_i2c_flags(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 2) return CMD_RET_USAGE;
  Numbers numbers{argc, argv};
  uint address = uint(numbers.hex(1)), flags = uint(numbers.hex(2));
  if (numbers.refused()) return CMD_RET_FAILURE;
  udevice *chip;
  if (int result = ChipAddress::get_chip(address, &chip)) return result;
  int error = argc > 2 ? i2c_set_chip_flags(chip, flags) : i2c_get_chip_flags(chip, &flags);
  if (error) return report_error(error, Access::kRead);
  if (argc == 2) printf("%x\n", flags);
  return CMD_RET_SUCCESS;
}

int do_i2c_olen(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 2) return CMD_RET_USAGE;
  Numbers numbers{argc, argv};
  uint address = uint(numbers.hex(1)), length = uint(numbers.hex(2));
  if (numbers.refused()) return CMD_RET_FAILURE;
  udevice *chip;
  if (int result = ChipAddress::get_chip(address, &chip)) return result;
  int result = argc > 2 ? i2c_set_chip_offset_len(chip, length) : i2c_get_chip_offset_len(chip);
  if (result < 0) return report_error(result, Access::kRead);
  if (argc == 2) printf("%x\n", result);
  return CMD_RET_SUCCESS;
}

int do_i2c_reset(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (!is_bus_selected()) return CMD_RET_FAILURE;
  if (!i2c_deblock(current_bus)) return CMD_RET_SUCCESS;
  puts("Error: Not supported by the driver\n");
  return CMD_RET_FAILURE;
}

int do_i2c_speed(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (!is_bus_selected()) return CMD_RET_FAILURE;
  if (argc < 2) {
    printf("Current bus speed=%d\n", dm_i2c_get_bus_speed(current_bus));
    return CMD_RET_SUCCESS;
  }
  Numbers numbers{argc, argv};
  int speed = numbers.decimal(1);
  if (numbers.refused()) return CMD_RET_FAILURE;
  printf("Setting bus speed to %d Hz\n", speed);
  int error = dm_i2c_set_bus_speed(current_bus, speed);
  if (!error) return CMD_RET_SUCCESS;
  printf("Failure changing bus speed (%d)\n", error);
  return CMD_RET_FAILURE;
}

constexpr cmd_tbl i2c_commands[] = {
    {.name = "bus", .cmd = do_i2c_bus},     {.name = "crc32", .cmd = do_i2c_crc},
    {.name = "dev", .cmd = do_i2c_dev},     {.name = "loop", .cmd = do_i2c_loop},
    {.name = "md", .cmd = do_i2c_md},       {.name = "mm", .cmd = do_i2c_mm},
    {.name = "mw", .cmd = do_i2c_mw},       {.name = "nm", .cmd = do_i2c_nm},
    {.name = "probe", .cmd = do_i2c_probe}, {.name = "read", .cmd = do_i2c_read},
    {.name = "write", .cmd = do_i2c_write}, {.name = "flags", .cmd = do_i2c_flags},
    {.name = "olen", .cmd = do_i2c_olen},   {.name = "reset", .cmd = do_i2c_reset},
    {.name = "speed", .cmd = do_i2c_speed},
};

int do_i2c(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  return cmd_run_simple_subcommand(cmdtp, i2c_commands, flag, argc, argv);
}

}  // namespace

COMMAND(i2c) = {
    .name = "i2c",
    .maxargs = 7,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_i2c,
    .usage = "I2C sub-system",
    .help =
        "bus [muxtype:muxaddr:muxchannel] - show I2C bus info\n"
        "i2c crc32 chip address[.0, .1, .2] count - compute CRC32 checksum\n"
        "i2c dev [dev] - show or set current I2C bus\n"
        "i2c loop chip address[.0, .1, .2] [# of objects] - looping read of device\n"
        "i2c md chip address[.0, .1, .2] [# of objects] - read from I2C device\n"
        "i2c mm chip address[.0, .1, .2] - write to I2C device (auto-incrementing)\n"
        "i2c mw chip address[.0, .1, .2] value [count] - write to I2C device (fill)\n"
        "i2c nm chip address[.0, .1, .2] - write to I2C device (constant address)\n"
        "i2c probe [address] - test for and show device(s) on the I2C bus\n"
        "i2c read chip address[.0, .1, .2] length memaddress - read to memory\n"
        "i2c write memaddress chip address[.0, .1, .2] length [-s] - write memory\n"
        "          to I2C; the -s option selects bulk write in a single transaction\n"
        "i2c flags chip [flags] - set or get chip flags\n"
        "i2c olen chip [offset_length] - set or get chip offset length\n"
        "i2c reset - re-init the I2C Controller\n"
        "i2c speed [speed] - show or set I2C bus speed",
};

}  // namespace tarn
