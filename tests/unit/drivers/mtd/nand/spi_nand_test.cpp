// How serial NAND chips report failures, and how each maker reports corrected bits: if the driver misses them, data
// stays on a dying block. `StubChip` is an empty chip that always returns the same status. Real commands are tested on
// the simulated board.
#include <functional>
#include <map>
#include <utility>

#include <sanitizer/lsan_interface.h>

#include "driver_model.h"
#include "drivers/mtd/nand/spi/spinand.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

struct StubChip {
  u8 maker, device, status;
  std::map<u8, u8> registers;  // others can't be read
  u8 ecc_status;               // read with a separate command
  int fails_at;                // the command that fails: 1 is the next one, 0 none
} chip;

int execute(spi_slave *, const spi_mem_op *op) {
  if (chip.fails_at && !--chip.fails_at) return -EIO;
  if (op->data.dir != SPI_MEM_DATA_IN) return 0;
  auto *out = static_cast<u8 *>(op->data.buf.in);
  memset(out, 0, op->data.nbytes);
  switch (op->cmd.opcode) {
    case 0x0f: {
      if (op->addr.val == kSpinandStatus) *out = chip.status;
      if (op->addr.val == kSpinandStatus || op->addr.val == kSpinandConfig) return 0;
      auto found = chip.registers.find(u8(op->addr.val));
      if (found == chip.registers.end()) return -EIO;
      *out = found->second;
      return 0;
    }
    case 0x7c: *out = chip.ecc_status; return 0;
    case 0x9f:
      out[1] = chip.maker;
      out[2] = chip.device;
      return 0;
    default: memset(out, 0xff, op->data.nbytes); return 0;
  }
}

constexpr spi_controller_mem_ops kMemOperations = {.exec_op = execute};
constexpr dm_spi_ops kOperations = {
    .mem_ops = &kMemOperations,
    .set_speed = [](udevice *, uint) { return 0; },
    .set_mode = [](udevice *, uint) { return 0; },
};
constexpr udevice_id kIds[] = {{"test,stub-nand-bus"}, {}};
DRIVER(test_stub_nand_bus) = {.name = "test_stub_nand_bus", .id = UCLASS_SPI, .of_match = kIds, .ops = &kOperations};

struct SpiNand : DriverModelTest {
  mtd_info *find_chip() {
    start(
        "#address-cells = <1>; #size-cells = <0>; spi { compatible = \"test,stub-nand-bus\"; #address-cells = <1>;"
        " #size-cells = <0>; chip@0 { compatible = \"spi-nand\"; reg = <0>; }; };");
    udevice *dev;
    return uclass_get_device(UCLASS_MTD, 0, &dev) ? nullptr : uclass_priv<mtd_info>(dev);
  }

  __lsan::ScopedDisabler what_belongs_to_a_chip_stays;
};

TEST_F(SpiNand, EccStatusIsDecodedForEachManufacturer) {
  constexpr int kUnknown = -EINVAL, kLost = -EBADMSG;
  constexpr u8 kGigaDevice = 0xc8, kMacronix = 0xc2, kMicron = 0x2c, kToshiba = 0x98, kWinbond = 0xef;
  const struct {
    StubChip chip;
    int flips;  // or a negative error
  } kCases[] = {
      {{kGigaDevice, 0xd1, 0x00}, 0},
      {{kGigaDevice, 0xd1, 0x10, {{0xf0, 0x00}}}, 4},
      {{kGigaDevice, 0xd1, 0x10, {{0xf0, 0x30}}}, 7},
      {{kGigaDevice, 0xd1, 0x10}, -EIO},
      {{kGigaDevice, 0xd1, 0x20}, kLost},
      {{kGigaDevice, 0xd1, 0x30}, 8},
      {{kGigaDevice, 0x51, 0x10, {{0xf0, 0x00}}}, 1},
      {{kGigaDevice, 0x51, 0x10, {{0xf0, 0x30}}}, 4},
      {{kGigaDevice, 0x51, 0x20}, kLost},
      {{kGigaDevice, 0x51, 0x30}, kUnknown},
      {{kMacronix, 0x12, 0x00, {}, 3}, 0},
      {{kMacronix, 0x12, 0x10, {}, 0xf3}, 3},
      {{kMacronix, 0x12, 0x10, {}, 0}, 4},
      {{kMacronix, 0x12, 0x10, {}, 5}, 4},
      {{kMacronix, 0x12, 0x20}, kLost},
      {{kMacronix, 0x12, 0x30}, kUnknown},
      {{kMacronix, 0x22, 0x10, {}, 1}, 4},  // has no command for the number of flips
      {{kMicron, 0x24, 0x10}, 3},
      {{kMicron, 0x24, 0x20}, kLost},
      {{kMicron, 0x24, 0x30}, 6},
      {{kMicron, 0x24, 0x40}, kUnknown},
      {{kMicron, 0x24, 0x50}, 8},
      {{kToshiba, 0xc2, 0x10, {{0x30, 0x20}}}, 2},
      {{kToshiba, 0xc2, 0x30, {{0x30, 0x80}}}, 8},
      {{kToshiba, 0xc2, 0x10, {{0x30, 0x0f}}}, 8},
      {{kToshiba, 0xc2, 0x10}, 8},
      {{kToshiba, 0xc2, 0x20}, kLost},
      {{kWinbond, 0xaa, 0x10}, 1},
      {{kWinbond, 0xaa, 0x20}, kLost},
  };
  for (const auto &expected : kCases) {
    chip = expected.chip;
    SCOPED_TRACE(testing::Message() << std::hex << +chip.maker << " " << +chip.device << " status " << +chip.status);
    mtd_info *mtd = find_chip();
    ASSERT_TRUE(mtd) << take_output();
    u8 page[2048];
    mtd_oob_ops ops = {.mode = MTD_OPS_AUTO_OOB, .len = sizeof page, .datbuf = page};
    EXPECT_EQ(mtd->_read_oob(mtd, 0, &ops), expected.flips);
    EXPECT_EQ(mtd->ecc_stats.corrected, u32(std::max(expected.flips, 0)));
    EXPECT_EQ(del_mtd_device(mtd), 0);
    stop();
  }
}

// A write that only seems to have worked loses data, and a worn block without its mark is used again.
TEST_F(SpiNand, NoFailureCountsAsSuccess) {
  chip = {0xef, 0xaa, 0};
  mtd_info *mtd = find_chip();
  ASSERT_TRUE(mtd) << take_output();
  u8 page[2048] = {};
  mtd_oob_ops ops = {.mode = MTD_OPS_AUTO_OOB, .len = sizeof page, .datbuf = page};
  auto read = [&](u64 at) { return mtd->_read_oob(mtd, loff_t(at), &ops); };
  auto write = [&](u64 at) { return mtd->_write_oob(mtd, loff_t(at), &ops); };
  auto erase = [&](u64 at) {
    erase_info block = {.addr = at, .len = mtd->erasesize};
    return mtd->_erase(mtd, &block);
  };
  auto mark_bad = [&](u64 at) { return mtd->_block_markbad(mtd, loff_t(at)); };

  const std::function<int(u64)> operations[] = {read, write, erase, mark_bad};
  u64 block = 0;  // another one each time, because the states of blocks are cached
  for (const auto &operation : operations) {
    for (int at = 1;; at++, block += mtd->erasesize) {
      SCOPED_TRACE(testing::Message() << "operation " << &operation - operations << ", command " << at);
      chip.fails_at = at;
      int result = operation(block);
      if (std::exchange(chip.fails_at, 0)) {
        EXPECT_EQ(result, 0);
        EXPECT_GT(at, 3);
        break;
      }
      EXPECT_EQ(result, -EIO);
    }
  }

  chip.status = 0x08;
  EXPECT_EQ(write(0), -EIO);
  chip.status = 0x04;
  EXPECT_EQ(erase(0), -EIO);
  EXPECT_EQ(del_mtd_device(mtd), 0);
}

}  // namespace
}  // namespace tarn
