// SPI buses and commands to memories, with a controller that logs its calls.
#include <algorithm>
#include <cstring>

#include "driver_model.h"
#include "drivers/core/device.h"
#include "drivers/spi/spi_mem.h"
#include "lib/error_codes.h"
#include "shell/command.h"

namespace tarn {
namespace {

// The operations append to this in call order, so comparing the whole string checks the number of
// calls as well as their order.
std::string calls;
// Every xfer returns this, so a test makes the controller fail by setting it to an error such as
// -EIO.
int transfer_result;

void note(const char *what, ulong value) { calls += std::string(what) + " " + std::to_string(value) + "; "; }

constexpr dm_spi_ops kOperations = {
    .claim_bus = [](udevice *) { return calls += "claim; ", 0; },
    .release_bus = [](udevice *) { return calls += "release; ", 0; },
    .xfer =
        [](udevice *, uint bits, const void *out, void *in, ulong flags) {
          char text[80];
          const u8 *first = static_cast<const u8 *>(out);
          // Only the first byte sent is logged. Without an output buffer it is printed as 00, so
          // reading 16 bytes gives "xfer 128 in 00 flags 2; ".
          snprintf(text, sizeof text, "xfer %u %s%02x flags %lu; ", bits, out ? "out " : "in ", out ? *first : 0,
                   flags);
          calls += text;
          if (in) memset(in, 0xa5, bits / 8);
          return transfer_result;
        },
    .set_speed = [](udevice *, uint hz) { return note("speed", hz), 0; },
    .set_mode = [](udevice *, uint mode) { return note("mode", mode), 0; },
};
constexpr udevice_id kIds[] = {{"test,spi", 0}, {}};
DRIVER(test_spi) = {.name = "test_spi", .id = UCLASS_SPI, .of_match = kIds, .ops = &kOperations};
constexpr udevice_id kChipIds[] = {{"test,spi-chip", 0}, {}};
DRIVER(test_spi_chip) = {.name = "test_spi_chip", .id = UCLASS_SPI_GENERIC, .of_match = kChipIds};

class Spi : public DriverModelTest {
 protected:
  Spi() {
    // The alias gives the bus number 1. One chip names no speed and the other asks for twice the
    // bus's limit, so the claims below expect 100000 for the first and the bus's 50000000 for the
    // second.
    start(
        "#address-cells = <1>; #size-cells = <0>; aliases { spi1 = \"/spi\"; };"
        "spi { compatible = \"test,spi\"; spi-max-frequency = <50000000>; #address-cells = <1>; #size-cells = <0>;"
        " slow@0 { compatible = \"test,spi-chip\"; reg = <0>; };"
        " fast@1 { compatible = \"test,spi-chip\"; reg = <1>; spi-max-frequency = <100000000>; spi-cpol; spi-cpha;"
        "  spi-rx-bus-width = <4>; }; };");
    transfer_result = 0;
    calls.clear();
  }
  spi_slave *chip(uint cs) {
    udevice *bus;
    spi_slave *slave = nullptr;
    EXPECT_EQ(spi_get_bus_and_cs(1, cs, &bus, &slave), 0);
    return slave;
  }
  // Empties the log as it returns it, so each check sees only the calls made since the one before.
  static std::string calls_since() { return std::exchange(calls, ""); }
};

TEST_F(Spi, SpeedAndModeAreSetWhenTheyChange) {
  spi_slave *slow = chip(0), *fast = chip(1);
  calls.clear();
  EXPECT_EQ(spi_claim_bus(fast), 0);
  // 8195 is 8192 + 3: the four receive lines, and clock polarity and phase together.
  EXPECT_EQ(calls_since(), "speed 50000000; mode 8195; claim; ");
  EXPECT_EQ(spi_claim_bus(fast), 0);
  EXPECT_EQ(calls_since(), "claim; ");
  EXPECT_EQ(spi_claim_bus(slow), 0);
  EXPECT_EQ(calls_since(), "speed 100000; mode 0; claim; ");

  // Another speed is set for one chip. The other chip's speed is set again when it is used.
  udevice *bus;
  spi_slave *slave;
  EXPECT_EQ(_spi_get_bus_and_cs(1, 0, 20000000, 0, nullptr, nullptr, &bus, &slave), 0);
  // The slow chip was in mode 0 already, yet the mode is logged again: both values are set as soon
  // as one of them differs. No claim is needed for that.
  EXPECT_EQ(calls_since(), "speed 20000000; mode 0; ");
  EXPECT_EQ(spi_claim_bus(fast), 0);
  EXPECT_EQ(calls_since(), "speed 50000000; mode 8195; claim; ");
}

TEST_F(Spi, ChipsMissingInTheDeviceTreeCanBeAccessed) {
  udevice *bus, *dev;
  spi_slave *slave;
  EXPECT_EQ(_spi_get_bus_and_cs(1, 3, 1000000, 0, nullptr, nullptr, &bus, &slave), -ENODEV);
  EXPECT_EQ(spi_find_bus_and_cs(1, 3, &bus, &dev), -ENODEV);
  // The second argument reads as bus 1, chip select 3, mode 3 and 20 MHz; 16 is the number of bits
  // to transfer.
  char arguments[][20] = {"sspi", "1:3.3@20000000", "16", "9f00"};
  char *argv[] = {arguments[0], arguments[1], arguments[2], arguments[3], nullptr};
  take_output();
  calls.clear();
  EXPECT_EQ(find_cmd("sspi")->cmd(nullptr, 0, 4, argv), 0);
  EXPECT_EQ(take_output(), "A5\nA5\n");
  // Searched for rather than compared, because creating the device may log more calls in front.
  // Flags 3 marks a transfer that is both the first (1) and the last (2) of its message.
  EXPECT_NE(calls_since().find("speed 20000000; mode 3; claim; release; claim; xfer 16 out 9f flags 3; release; "),
            std::string::npos);
  // The command has left a device behind, so the lookup that failed above now succeeds.
  EXPECT_EQ(spi_find_bus_and_cs(1, 3, &bus, &dev), 0);
  EXPECT_STREQ(dev->name, "generic_1:3");
}

TEST_F(Spi, MemoryCommandsBecomeTransfers) {
  spi_slave *slave = chip(1);
  u8 data[16];
  spi_mem_op read = {.cmd = {.opcode = 0x0b},
                     .addr = {.nbytes = 3, .buswidth = 1, .val = 0x123456},
                     .dummy = {.nbytes = 1, .buswidth = 1},
                     .data = {.buswidth = 1, .dir = SPI_MEM_DATA_IN, .nbytes = 16, .buf = {.in = data}}};
  (void)spi_claim_bus(slave);
  // Speed and mode were set by the claim above, so the operation below logs nothing but its own
  // claim.
  calls.clear();
  EXPECT_EQ(spi_mem_exec_op(slave, &read), 0);
  // Opcode, address and dummy byte go out together as 1 + 3 + 1 = 5 bytes, or 40 bits. The 16 data
  // bytes follow as a second transfer that ends the message.
  EXPECT_EQ(calls_since(), "claim; xfer 40 out 0b flags 1; xfer 128 in 00 flags 2; release; ");
  EXPECT_EQ(data[15], 0xa5);

  transfer_result = -EIO;
  EXPECT_EQ(spi_mem_exec_op(slave, &read), -EIO);
  // After the failed first transfer the data phase is left out, but the bus is still released.
  EXPECT_EQ(calls_since(), "claim; xfer 40 out 0b flags 1; release; ");

  slave->max_read_size = 10;
  EXPECT_EQ(spi_mem_adjust_op_size(slave, &read), 0);
  EXPECT_EQ(read.data.nbytes, 10u);
  read.data.buswidth = 4;  // the chip has four lines, but a plain transfer uses one
  EXPECT_FALSE(spi_mem_supports_op(slave, &read));
  EXPECT_EQ(spi_mem_exec_op(slave, &read), -ENOTSUPP);
  // The operation is refused before the bus is claimed.
  EXPECT_EQ(calls_since(), "");
}

}  // namespace
}  // namespace tarn
