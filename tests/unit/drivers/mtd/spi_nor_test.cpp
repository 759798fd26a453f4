// Serial NOR flash: how the driver interprets a chip's ID and description, protection, and failures. `StubChip` has
// registers, but stores no data: reading and writing data is tested on the simulated board.
#include "drivers/mtd/spi/spi_nor.h"

#include <algorithm>
#include <cstring>

#include "driver_model.h"
#include "drivers/core/device.h"
#include "drivers/mtd/spi/spi_nor_private.h"
#include "lib/error_codes.h"
#include "platform.h"
#include "watchdog_counter.h"

namespace tarn {
namespace {

using Bytes = std::vector<u8>;

// The chip is a global that the SPI callbacks read and change. Tests assign a whole new value to
// start from known registers, and some change single fields between calls.
struct StubChip {
  Bytes id;
  Bytes sfdp;
  u8 status = 0, configuration = 0, flag_status = 0x80;
  ulong busy_ms = 0;  // after each erase
  bool octal_bus = false;
  // An `int`, because -1 must differ from every opcode.
  int lost = -1;    // the opcode of a command that fails; -1: none
  std::string log;  // commands that change something, with their addresses
  // In microseconds of the simulated clock, unlike `busy_ms`.
  ulong busy_until = 0;
} chip;

// Bytes past the end read as 0xff. An ID of three bytes is thus followed by 0xff if the driver
// asks for more, and so is an SFDP table that is shorter than its header claims.
void answer(const Bytes &bytes, u64 from, const spi_mem_op *op) {
  auto *out = static_cast<u8 *>(op->data.buf.in);
  for (u32 i = 0; i < op->data.nbytes; i++) out[i] = from + i < bytes.size() ? bytes[from + i] : 0xff;
}

// Reads of registers, ID and SFDP return early and leave no trace. Everything else reaches the end
// and is logged, including opcodes without a case of their own.
int execute(spi_slave *, const spi_mem_op *op) {
  // In octal mode a command has two bytes, and the opcode is the upper one.
  u8 opcode = u8(op->cmd.nbytes == 2 ? op->cmd.opcode >> 8 : op->cmd.opcode);
  if (opcode == chip.lost) return -EIO;
  u8 status = chip.status | (clock_us < chip.busy_until);
  // Time passes only by polling. With `busy_ms` = 100, two commands find the chip busy and advance
  // the clock by 50 ms each, and the next one finds it ready.
  if (status & 1) clock_us += 50'000;
  switch (opcode) {
    case 0x9f: answer(chip.id, 0, op); return 0;
    // The value is given twice, so that a read of two bytes gets it in both of them. A read of one
    // byte takes the first.
    case 0x05: answer({status, status}, 0, op); return 0;
    case 0x35: answer({chip.configuration}, 0, op); return 0;
    case 0x70: answer({chip.flag_status, chip.flag_status}, 0, op); return 0;
    case 0x5a: answer(chip.sfdp, op->addr.val, op); return 0;
    case 0x01: {
      auto *values = static_cast<const u8 *>(op->data.buf.out);
      chip.status = values[0];
      // A write of a single byte leaves the configuration as it was.
      if (op->data.nbytes > 1) chip.configuration = values[1];
      break;
    }
    case 0xc7:
    case 0xd8:
    case 0xdc: chip.busy_until = clock_us + chip.busy_ms * 1000; break;
  }
  char text[40];
  snprintf(text, sizeof text, "%02x", opcode);
  chip.log += text;
  if (op->addr.nbytes) {
    // The address is padded to the width that was sent, so the log also shows the number of
    // address bytes: four bytes give "@00010000".
    snprintf(text, sizeof text, "@%0*llx", 2 * op->addr.nbytes, (unsigned long long)op->addr.val);
    chip.log += text;
  }
  chip.log += ' ';
  return 0;
}

constexpr spi_controller_mem_ops kMemOperations = {
    .supports_op =
        [](spi_slave *slave, const spi_mem_op *op) {
          // The default check is used unless a test asks for a controller that also accepts
          // commands at double transfer rate.
          return chip.octal_bus ? spi_mem_dtr_supports_op(slave, op) : spi_mem_default_supports_op(slave, op);
        },
    .exec_op = execute,
};
constexpr dm_spi_ops kOperations = {
    .mem_ops = &kMemOperations,
    .set_speed = [](udevice *, uint) { return 0; },
    .set_mode = [](udevice *, uint) { return 0; },
};
constexpr udevice_id kIds[] = {{"test,stub-spi"}, {}};
DRIVER(test_stub_spi) = {.name = "test_stub_spi", .id = UCLASS_SPI, .of_match = kIds, .ops = &kOperations};
constexpr udevice_id kChipIds[] = {{"test,stub-chip"}, {}};
DRIVER(test_stub_chip) = {.name = "test_stub_chip", .id = UCLASS_SPI_GENERIC, .of_match = kChipIds};

// --- Descriptions ---

void put(Bytes *bytes, size_t at, std::initializer_list<u32> words) {
  // Grows the buffer if necessary but never shortens it, so tables can be added in any order or
  // overwritten in place. Gaps are filled with 0xff. The words are copied in the byte order of the
  // host, which must be little-endian like SFDP.
  bytes->resize(std::max(bytes->size(), at + 4 * words.size()), 0xff);
  for (u32 word : words) {
    memcpy(&(*bytes)[at], &word, 4);
    at += 4;
  }
}
// The two halves of a parameter header. The low byte of the table's ID is in the first word and
// the high byte in the second. The length counts words: header(0xff00, 0, 16) is 0x10010000, and
// place(0xff00, 0x80) is 0xff000080.
u32 header(u16 id, u8 minor, u8 length) { return (id & 0xff) | u32(minor) << 8 | 1 << 16 | u32(length) << 24; }
u32 place(u16 id, u32 address) { return address | u32(id >> 8) << 24; }

// A chip's description of itself (SFDP): 3 or 4 address bytes, 1-1-4 reads, 4 KiB and 64 KiB sectors.
Bytes description(u32 density, u8 length = 16) {
  Bytes sfdp;
  // `length` goes only into the header. The table behind it has 20 words in any case, so a smaller
  // value hides its end from the driver.
  put(&sfdp, 0, {0x50444653, 0x00000106, header(0xff00, 0, length), place(0xff00, 0x80)});
  // The eighth word, 0xd810200c, lists sectors as pairs of exponent and opcode: 2^12 bytes with
  // 0x20 and 2^16 bytes with 0xd8. The 0x90 in the eleventh has the page size as an exponent in
  // its upper digit: 2^9 = 512.
  put(&sfdp, 0x80, {0x00420000 | 1 << 17,
                    density,
                    0x6b080000,
                    0,
                    0,
                    0,
                    0,
                    0xd810200c,
                    0,
                    0,
                    0x90,
                    0,
                    0,
                    0,
                    5u << 20,
                    0,
                    0,
                    0,
                    0,
                    0});
  return sfdp;
}

class SpiNor : public DriverModelTest {
 protected:
  SpiNor() { chip = {}; }
  // A scan may leave an allocated table here, which the fixture has to release.
  ~SpiNor() override { free(nor.manufacturer_sfdp); }

  int scan(const char *widths = "", const char *more = "") {
    // The board is started by the first call in a test. Later calls keep it and ignore both
    // arguments, so a test that needs other bus widths afterwards has to change `slave->mode`.
    if (!slave)
      start(std::string(
                "#address-cells = <1>; #size-cells = <0>; spi { compatible = \"test,stub-spi\";"
                " #address-cells = <1>; #size-cells = <0>; chip@0 { compatible = \"test,stub-chip\"; reg = <0>;") +
            widths + more + " }; };");
    udevice *bus;
    EXPECT_EQ(spi_get_bus_and_cs(0, 0, &bus, &slave), 0);
    // The assignment below overwrites the pointer, so the table of an earlier scan must be
    // released first.
    free(nor.manufacturer_sfdp);
    nor = {.dev = slave->dev, .spi = slave};
    // Both are emptied just before the scan, so that tests see only what this scan sent and
    // printed.
    chip.log.clear();
    take_output();
    return spi_nor_scan(&nor);
  }

  spi_slave *slave = nullptr;
  spi_nor nor{};
};

constexpr char kQuad[] = "spi-rx-bus-width = <4>; spi-tx-bus-width = <4>;";

TEST_F(SpiNor, ChipsAreUsedAsTheirTableEntrySays) {
  // Chips with four address bytes either get opcodes that imply them, such as 0x6c and 0xdc, or
  // keep the ordinary ones and are switched over with b7. The two chips whose IDs start with 20 ba
  // 19 10 are told apart by the bytes after that.
  static const struct {
    Bytes id;
    const char *name;
    u64 size;
    u8 address, read, program, erase;
    const char *log;
  } kCases[] = {
      {{0xef, 0x40, 0x18}, "w25q128", 16 << 20, 3, 0x6b, 0x32, 0xd8, "06 01 06 01 "},
      {{0xef, 0x40, 0x19}, "w25q256", 32 << 20, 4, 0x6b, 0x32, 0xd8, "06 01 b7 "},
      {{0xc2, 0x20, 0x18}, "mx25l12805d", 16 << 20, 3, 0x03, 0x02, 0xd8, ""},
      {{0xc2, 0x20, 0x19}, "mx25l25635e", 32 << 20, 4, 0x6b, 0x02, 0xd8, "06 01 b7 "},
      {{0x01, 0x02, 0x19, 0x4d, 0x01}, "s25fl256s1", 32 << 20, 4, 0x6c, 0x34, 0xdc, "06 01 "},
      {{0x20, 0xba, 0x19, 0x10, 0x44, 0x00}, "mt25ql256a", 32 << 20, 4, 0x6c, 0x34, 0xdc, ""},
      {{0x20, 0xba, 0x19, 0x10, 0, 0}, "n25q256a", 32 << 20, 4, 0x6b, 0x32, 0xd8, "06 b7 04 "},
      {{0x20, 0x20, 0x15}, "m25p16", 2 << 20, 3, 0x03, 0x02, 0xd8, ""},
  };
  for (auto &expected : kCases) {
    // The chip starts with its protection bits set, so the log shows for which chips the scan
    // writes the status register.
    chip = {.id = expected.id, .status = SR_BP};
    ASSERT_EQ(scan(kQuad), 0) << expected.name;
    EXPECT_STREQ(nor.name, expected.name);
    EXPECT_EQ(nor.mtd.size, expected.size) << expected.name;
    EXPECT_EQ(nor.addr_width, expected.address) << expected.name;
    EXPECT_EQ(nor.read_opcode, expected.read) << expected.name;
    EXPECT_EQ(nor.program_opcode, expected.program) << expected.name;
    EXPECT_EQ(nor.erase_opcode, expected.erase) << expected.name;
    EXPECT_EQ(chip.log, expected.log) << expected.name;
  }
  EXPECT_STREQ(nor.mtd.name, "nor1");
  chip = {.id = {1, 2, 3}};
  EXPECT_EQ(scan(), -ENOENT);
  EXPECT_NE(take_output().find("unrecognized JEDEC id bytes: 01, 02, 03\n"), std::string::npos);
}

TEST_F(SpiNor, ChipsWithEccDifferInTheirFastReads) {
  for (auto [id, clocks] :
       {std::pair{Bytes{0x34, 0x2a, 0x1a, 0x0f, 0x03, 0x90}, 16}, {Bytes{0x34, 0x2b, 0x19, 0x0f, 0x08, 0x90}, 8}}) {
    chip = {.id = id};
    // The text is inserted into the chip's device tree node as it is, so other properties can be
    // passed in place of bus widths.
    ASSERT_EQ(scan("m25p,fast-read;"), 0);
    EXPECT_EQ(nor.read_opcode, 0x0c);
    EXPECT_EQ(nor.read_dummy, clocks) << nor.name;
    EXPECT_FALSE(nor.mtd.flags & MTDF_BIT_WRITABLE) << nor.name;
  }
}

// The chip might use fewer data lines than the driver, or expect shorter addresses.
TEST_F(SpiNor, AChipThatMissesACommandAtItsStartIsNotUsed) {
  // These are the commands that a scan of this chip sends to change its state, as logged for
  // w25q256 above.
  for (u8 lost : {0x06, 0x01, 0xb7}) {
    chip = {.id = {0xef, 0x40, 0x19}, .lost = lost};
    EXPECT_LT(scan(kQuad), 0) << int(lost);
  }
}

TEST_F(SpiNor, OnlyKnownTableEntriesAreHiddenByOthers) {
  std::string twins;
  // An earlier row hides a later one if its ID is a prefix of the later ID or equal to it. The
  // expected list pins the known cases, so a new row in the wrong place makes the test fail.
  for (const struct flash_info *row = spi_nor_ids; row->name; row++) {
    EXPECT_EQ(row->page_size, 256);
    // All chips of this maker erase 64 KiB with the command that the driver uses.
    if (row->id[0] == 0xc2) EXPECT_EQ(row->sector_size, 64u << 10) << row->name;
    for (const struct flash_info *earlier = spi_nor_ids; earlier != row; earlier++)
      if (earlier->id_len <= row->id_len && !memcmp(earlier->id, row->id, earlier->id_len))
        twins += std::string(row->name) + " ";
  }
  EXPECT_EQ(twins, "mx66u51235f w25q16dw w25q32bv ") << "an earlier row matches their IDs";
}

TEST_F(SpiNor, SfdpTablesTakePrecedenceOverKnownValues) {
  // The size is given in bits less one: 64 Mbit are 8 MiB. The page size tells the sources apart,
  // because it is 256 in the table of known chips and 512 in the description.
  chip = {.id = {0xef, 0x40, 0x17}, .sfdp = description((64u << 20) - 1)};
  ASSERT_EQ(scan(kQuad), 0);
  EXPECT_EQ(nor.mtd.size, 8u << 20);
  EXPECT_EQ(nor.mtd.erasesize, 64u << 10);
  EXPECT_EQ(nor.erase_opcode, 0xd8);
  EXPECT_EQ(nor.page_size, 512u);
  EXPECT_TRUE(chip.configuration & 2);

  // The first version of the description ends before page size and quad enable.
  chip.sfdp = description(0x80000000 | 32, 9);
  ASSERT_EQ(scan(), 0);
  EXPECT_EQ(nor.mtd.size, 512u << 20);
  EXPECT_EQ(nor.page_size, 256u);

  // Later versions have additional words, which are ignored.
  chip.sfdp = description((64u << 20) - 1, 23);
  ASSERT_EQ(scan(), 0);
  EXPECT_EQ(nor.mtd.size, 8u << 20);

  // If the description makes no sense, the chip's row in the table of known chips is used.
  for (u32 density : {0x80000000u | 64, 0x80000000u | 35, 0x80000000u | 2, 1u}) {
    chip.sfdp = description(density);
    ASSERT_EQ(scan(), 0);
    EXPECT_EQ(nor.mtd.size, 8u << 20) << density;
    EXPECT_EQ(nor.mtd.erasesize, 64u << 10);
  }
  chip.sfdp = description((64u << 20) - 1);
  put(&chip.sfdp, 0x80 + 28, {0xd8202040, 0xff28ff00});  // sectors of 2^64, 2^32, none, 2^40 bytes
  ASSERT_EQ(scan(), 0);
  EXPECT_EQ(nor.mtd.erasesize, 64u << 10) << "as in the table of known chips";
}

TEST_F(SpiNor, OctalModeNeedsCompleteSfdpTables) {
  chip = {.id = {0xc2, 0x85, 0x3a}, .octal_bus = true};
  chip.sfdp = description((512u << 20) - 1, 20);
  // The third byte is the number of headers less one, so 4 announces five: the one written by
  // `description` and the four that are put behind it at 0x10.
  put(&chip.sfdp, 4, {0x00040106});
  put(&chip.sfdp, 0x10,
      {header(0xff87, 0, 28), place(0xff87, 0x100), header(0xff05, 0, 5), place(0xff05, 0x200), header(0xff81, 0, 2),
       place(0xff81, 0), header(0x01bf, 0, 0), place(0x01bf, 0)});
  // Of the 28 words announced for this table, only the 22nd is set. The others read as 0xff.
  put(&chip.sfdp, 0x100 + 21 * 4, {0x80000000});
  // The second byte of the first word, 0xee, is the opcode for octal reads that is expected below.
  put(&chip.sfdp, 0x200, {0x3000ee00, 0, 0, 7 << 7, 0});
  constexpr char kOctal[] = "spi-rx-bus-width = <8>; spi-tx-bus-width = <8>;";
  ASSERT_EQ(scan(kOctal), 0);
  EXPECT_EQ(nor.read_proto, SNOR_PROTO_8_8_8_DTR);
  EXPECT_EQ(nor.read_opcode, 0xee);
  EXPECT_EQ(nor.read_dummy, 20) << "as set in the chip";
  EXPECT_EQ(nor.rdsr_dummy, 8);
  EXPECT_EQ(nor.rdsr_addr_nbytes, 4);
  EXPECT_EQ(chip.log, "06 72@00000300 06 72@00000000 ");
  nor.flags |= SNOR_F_SOFT_RESET;
  chip.log.clear();
  EXPECT_EQ(spi_nor_remove(&nor), 0);
  EXPECT_EQ(chip.log, "66 99 ");

  // Octal mode needs eight lines in both directions.
  slave->mode = SPIM_TX_OCTAL;
  ASSERT_EQ(scan(), 0);
  EXPECT_EQ(nor.write_proto, SNOR_PROTO_1_1_1);
  // Both directions are octal again, so that the next refusal can only come from the tables.
  slave->mode |= SPIM_RX_OCTAL;

  // These tables are too short to describe octal mode, so it is not used.
  put(&chip.sfdp, 0x10, {header(0xff87, 0, 1), place(0xff87, 0x100), header(0xff05, 0, 4), place(0xff05, 0x200)});
  ASSERT_EQ(scan(kOctal), 0);
  EXPECT_EQ(nor.read_proto, SNOR_PROTO_1_1_1);
  EXPECT_EQ(spi_nor_remove(&nor), 0);
}

TEST_F(SpiNor, ProtectionIsAFractionOfTheChip) {
  chip = {.id = {0xef, 0x70, 0x18}};
  ASSERT_EQ(scan(), 0);
  constexpr u32 kMiB = 1 << 20;
  // In the status, 0x1c holds the fraction and 0x20 selects the bottom. On this 16 MiB chip,
  // fraction 7 is everything, 6 a half and 5 a quarter. So 0x94 protects the last 4 MiB, 0xb4 the
  // first 4 MiB, and 0xb0, with fraction 4, the first 2 MiB. A change that would leave a range not
  // touching either end is refused.
  static const struct {
    u8 before;
    bool lock;
    u32 start, length;
    int result;
    u8 after;
  } kCases[] = {
      {0, true, 12 * kMiB, 4 * kMiB, 0, 0x94},
      {0, true, 0, 4 * kMiB, 0, 0xb4},
      {0, true, 4 * kMiB, 4 * kMiB, -EINVAL, 0},
      {0, true, 0, 16 * kMiB, 0, 0x9c},
      {0x94, true, 14 * kMiB, 2 * kMiB, 0, 0x94},  // already protected
      {0x94, true, 0, 4 * kMiB, -EINVAL, 0x94},    // only one end can be protected
      {0x9c, false, 0, 16 * kMiB, 0, 0},
      {0x9c, false, 0, 12 * kMiB, 0, 0x94},
      {0x94, false, 13 * kMiB, kMiB, -EINVAL, 0x94},
      {0, true, 12 * kMiB, 5 * kMiB, -EINVAL, 0},
      {0xb4, false, 0, 4 * kMiB, 0, 0},
      {0xb4, false, 0, 16 * kMiB, 0, 0},
      {0xb4, false, 2 * kMiB, 2 * kMiB, 0, 0xb0},
      {0xb4, false, 0, 2 * kMiB, -EINVAL, 0xb4},
  };
  for (auto &test : kCases) {
    chip.status = test.before;
    auto change = test.lock ? nor.flash_lock : nor.flash_unlock;
    EXPECT_EQ(change(&nor, test.start, test.length), test.result) << test.start << " " << int(test.before);
    // This is checked after refused requests as well, which must leave the register unchanged.
    EXPECT_EQ(chip.status, test.after) << test.start << " " << int(test.before);
  }
  chip.status = 0x94;
  EXPECT_EQ(nor.flash_is_unlocked(&nor, 0, 12 * kMiB), 1);
  // One byte more reaches into the protected quarter.
  EXPECT_EQ(nor.flash_is_unlocked(&nor, 0, 12 * kMiB + 1), 0);
  EXPECT_EQ(spi_flash_cmd_get_sw_write_prot(&nor), 5);
  // Of the configuration, only the bit for four data lines is kept.
  chip.status = 0;
  chip.configuration = 0x7a;
  EXPECT_EQ(nor.flash_lock(&nor, 0, 4 * kMiB), 0);
  EXPECT_EQ(chip.configuration, 0x02);

  // A chip without the bit that selects the bottom for protection.
  chip = {.id = {0x20, 0xba, 0x18}};
  ASSERT_EQ(scan(), 0);
  EXPECT_EQ(nor.flash_lock(&nor, 0, 4 * kMiB), -EINVAL);
  EXPECT_EQ(chip.status, 0);
}

// The fraction for one sector is 1 if there are enough values for that. Larger chips have a fourth bit for it.
TEST_F(SpiNor, FractionsDependOnTheNumberOfSectors) {
  // Each step of the fraction doubles the protected area. With 32 sectors of 64 KiB, value 1 is
  // one sector and 6 is all of them: 0x80 | 6 << 2 = 0x98. 256 sectors would need 9, but three
  // bits end at 7. The fourth bit is 0x20 on W25Q256JV (10 gives 0xa8) and 0x40 on N25Q128 (9
  // gives 0xc4).
  static const struct {
    Bytes id;
    u8 half, whole;
  } kCases[] = {
      {{0xef, 0x60, 0x15}, 0x94, 0x98},  // W25Q16DW
      {{0xef, 0x70, 0x18}, 0x98, 0x9c},  // W25Q128JV
      {{0xef, 0x70, 0x19}, 0xa4, 0xa8},  // W25Q256JV
      {{0x20, 0x20, 0x17}, 0x98, 0x9c},  // M25P64
      {{0x20, 0xba, 0x17}, 0x9c, 0xc0},  // N25Q064
      {{0x20, 0xba, 0x18}, 0xc0, 0xc4},  // N25Q128
  };
  for (auto &test : kCases) {
    SCOPED_TRACE(testing::PrintToString(test.id));
    chip = {.id = test.id};
    ASSERT_EQ(scan(), 0);
    const u32 size = u32(nor.mtd.size), half = size / 2;
    EXPECT_EQ(nor.flash_lock(&nor, half, half), 0);
    EXPECT_EQ(chip.status, test.half);
    EXPECT_EQ(nor.flash_is_unlocked(&nor, 0, half), 1);
    EXPECT_EQ(nor.flash_lock(&nor, 0, size), 0);
    EXPECT_EQ(chip.status, test.whole);
    EXPECT_EQ(nor.flash_unlock(&nor, 0, size), 0);
    EXPECT_EQ(chip.status, 0);
  }
}

TEST_F(SpiNor, EraseAndWriteErrorsAreReported) {
  chip = {.id = {0x20, 0xba, 0x21}, .busy_ms = 100};  // can only be erased sector by sector
  ASSERT_EQ(scan(), 0);
  // Remains valid across the scans below, because `scan` assigns to the same `nor`.
  mtd_info *mtd = &nor.mtd;
  auto erase = [&](u64 address, u64 length, erase_info *instr) {
    *instr = {.addr = address, .len = length};
    chip.log.clear();
    return mtd->_erase(mtd, instr);
  };
  erase_info instr;
  EXPECT_EQ(erase(0x10000, 0x20000, &instr), 0);
  EXPECT_EQ(instr.state, MTD_ERASE_DONE);
  // Each sector needs its own write enable (06), and writing is disabled (04) once at the end.
  EXPECT_EQ(chip.log, "06 d8@00010000 06 d8@00020000 04 ");
  // A length that is no multiple of a sector, a start inside a sector and a start behind the end
  // must be refused before any command is sent.
  for (auto [address, length] : {std::pair{0ull, 0x8000ull}, {0x8000, 0x10000}, {mtd->size, 0x10000}}) {
    EXPECT_EQ(erase(address, length, &instr), -EINVAL);
    EXPECT_EQ(instr.state, MTD_ERASE_FAILED);
    EXPECT_EQ(chip.log, "");
  }
  size_t retlen = 0;
  u8 byte = 0;
  EXPECT_EQ(mtd->_write(mtd, mtd->size, 1, &retlen, &byte), -EINVAL) << "the address would wrap around to the start";

  // The status register reports no problem here; the failure shows only in the flag status. The
  // driver clears it with 50, and still disables writing afterwards.
  chip.flag_status = 0xa2;
  EXPECT_EQ(erase(0x10000, 0x10000, &instr), -EIO);
  EXPECT_EQ(instr.fail_addr, 0x10000u);
  EXPECT_EQ(chip.log, "06 d8@00010000 50 04 ");
  EXPECT_EQ(mtd->_write(mtd, 0, 1, &retlen, &byte), -EIO);
  chip.flag_status = 0x80;
  // Ctrl-C on the console interrupts the erase. No sector has failed, so no address is reported.
  console_input = "\x03";
  EXPECT_EQ(erase(0, 0x20000, &instr), -EINTR);
  EXPECT_EQ(instr.fail_addr, MTD_FAIL_ADDR_UNKNOWN);

  chip = {.id = {0x01, 0x02, 0x19, 0x4d, 0x01}};  // reports failures in its status register
  ASSERT_EQ(scan(), 0);
  // Set after the scan, so that it affects only the write.
  chip.status = 0x40;
  EXPECT_EQ(mtd->_write(mtd, 0, 1, &retlen, &byte), -EIO);

  // Erasing a whole chip may take minutes, during which the watchdog must be serviced.
  chip = {.id = {0xef, 0x70, 0x18}, .busy_ms = 200'000};
  ASSERT_EQ(scan(), 0);
  WatchdogCounter watchdog;
  EXPECT_EQ(erase(0, mtd->size, &instr), 0);
  EXPECT_EQ(chip.log, "06 c7 04 ");
  EXPECT_GT(watchdog.calls, 10);
}

}  // namespace
}  // namespace tarn
