// Serial NOR flash, with a chip simulated by QEMU. The test sends and receives single bytes through the simulated
// controller.
#include <algorithm>

#include "driver_model.h"
#include "drivers/core/device.h"
#include "drivers/mtd/spi/spi_nor.h"
#include "emulated_machine.h"

namespace tarn {
namespace {

// Runs the serial flash driver against a chip in an emulated board, through a small bus driver
// that is registered in the driver model. A request to the mtd_info passes through spi_nor to the
// xfer function below, which turns each byte into one access to the flash window. Since the
// operations are plain functions without a context, they reach the emulator through a global
// pointer, which the fixture sets before it starts the device tree.
constexpr ulong kController = 0x1e620000, kWindow = 0x20000000;
EmulatedMachine *machine;

// Writes 3 to select the chip and 7, with the additional bit 4, to release it.
void select(bool selected) {
  constexpr u32 kSingleBytes = 3, kReleased = 4;
  machine->write(kController + 0x10, 4, kSingleBytes | (selected ? 0 : kReleased));
}

constexpr dm_spi_ops kOperations = {
    .xfer =
        [](udevice *, uint bits, const void *out, void *in, ulong flags) {
          // The chip is selected and released as the flags say, not in each call, so a command and
          // its data may come in separate transfers.
          if (flags & SPIX_BEGIN) select(true);
          for (uint i = 0; i < bits / 8; i++) {
            if (out) machine->write(kWindow, 1, static_cast<const u8 *>(out)[i]);
            else static_cast<u8 *>(in)[i] = u8(machine->read(kWindow, 1));
          }
          if (flags & SPIX_END) select(false);
          return 0;
        },
    .set_speed = [](udevice *, uint) { return 0; },
    .set_mode = [](udevice *, uint) { return 0; },
};
constexpr udevice_id kIds[] = {{"test,emulated-spi"}, {}};
DRIVER(test_emulated_spi) = {.name = "test_emulated_spi", .id = UCLASS_SPI, .of_match = kIds, .ops = &kOperations};
constexpr udevice_id kChipIds[] = {{"test,emulated-chip"}, {}};
DRIVER(test_emulated_chip) = {.name = "test_emulated_chip", .id = UCLASS_SPI_GENERIC, .of_match = kChipIds};

struct EmulatedSpiNor : DriverModelTest {
  EmulatedSpiNor() {
    machine = &own;
    machine->write(kController, 4, 0x00070000);  // allows writes to the chips
    start(
        "#address-cells = <1>; #size-cells = <0>; spi { compatible = \"test,emulated-spi\"; #address-cells = <1>;"
        " #size-cells = <0>; chip@0 { compatible = \"test,emulated-chip\"; reg = <0>; }; };");
  }
  EmulatedMachine own{"-S -M ast2500-evb"};
};

TEST_F(EmulatedSpiNor, HoldsWhatWasWritten) {
  udevice *bus;
  spi_slave *slave;
  ASSERT_EQ(spi_get_bus_and_cs(0, 0, &bus, &slave), 0);
  spi_nor nor{.dev = slave->dev, .spi = slave};
  ASSERT_EQ(spi_nor_scan(&nor), 0);
  EXPECT_EQ(take_output(), "SF: Detected mx25l25635e with page size 256 Bytes, erase size 64 KiB, total 32 MiB\n");
  mtd_info *mtd = &nor.mtd;

  // Here, an address of only three bytes would lead to the chip's first 16 MiB.
  constexpr u64 kStart = (16 << 20) + 0x20000 - 100;
  std::string text(600, '.');
  // The pattern repeats after 90 bytes, which doesn't divide 256, so a page written to the wrong
  // place shows.
  for (size_t i = 0; i < text.size(); i++) text[i] = char('!' + i % 90);
  // Erases two blocks of 64 KiB. The text starts 100 bytes before the border between them, so 100
  // bytes lie in the first and 500 in the second.
  erase_info instr{.addr = (16 << 20) + 0x10000, .len = 0x20000};
  ASSERT_EQ(mtd->_erase(mtd, &instr), 0);
  size_t done = 0;
  ASSERT_EQ(mtd->_write(mtd, kStart, text.size(), &done, reinterpret_cast<const u8 *>(text.data())), 0);
  EXPECT_EQ(done, text.size());
  auto read = [&](u64 from) {
    std::string bytes(text.size(), 0);
    size_t length = 0;
    EXPECT_EQ(mtd->_read(mtd, loff_t(from), bytes.size(), &length, reinterpret_cast<u8 *>(bytes.data())), 0);
    return bytes;
  };
  EXPECT_EQ(read(kStart), text);
  // If the upper address bits were lost in both directions, the text would read back correctly
  // above, but it would appear here too.
  EXPECT_NE(read(kStart - (16 << 20)), text);
  instr = {.addr = (16 << 20) + 0x10000, .len = 0x10000};
  ASSERT_EQ(mtd->_erase(mtd, &instr), 0);
  EXPECT_EQ(read(kStart), std::string(100, '\xff') + text.substr(100));
  free(nor.manufacturer_sfdp);
}

}  // namespace
}  // namespace tarn
