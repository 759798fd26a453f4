// The driver of the serial ports, with their registers in ordinary memory: what it writes for each speed and line
// format, and how it handles damaged characters.
#include <algorithm>
#include <cstdio>

#include "arch/global_data.h"
#include "common/console/console.h"
#include "common/time/cyclic.h"
#include "driver_model.h"
#include "drivers/serial/serial.h"
#include "lib/error_codes.h"

namespace tarn {

namespace {

// Calls the serial driver's operations directly and compares the register words they leave in an
// array that serves as the port. A test probes a port for a given clock, then sets the status and
// received words as hardware would and looks at results and registers. Nothing changes these words
// by itself, so a flag stays as the test or the driver left it. One test goes through the console
// device instead, to cover the receive buffer.
constexpr u32 kEnable = 1, kOldEnable = 1 << 13, kReceiveTransmit = 0xc, kFifo = 1u << 29, kOversampling8 = 1 << 15;
constexpr u32 kReceived = 1 << 5, kIdle = 1 << 6 | 1 << 7;

// The port and ops members are usable only after a successful probe. The accessors name the words
// of the newer register layout; the older one is addressed by index.
struct SerialPort : DriverModelTest {
  // A port whose clock runs at `rate`.
  int probe(const char *compatible, uint rate, bool for_console = false) {
    std::ranges::fill(registers, 0);
    status() = kIdle;
    char tree[400];
    // The registers lie within the fixture object, whose address may need more than 32 bits, so it
    // is split into two cells.
    std::snprintf(tree, sizeof tree, R"(#address-cells = <2>; #size-cells = <1>;
      clock: clock { compatible = "fixed-clock"; #clock-cells = <0>; clock-frequency = <%u>; };
      port@0 { compatible = "%s"; reg = <%#x %#x 0x400>; clocks = <&clock>; };)",
                  rate, compatible, uint(ulong(registers) >> 32), uint(ulong(registers)));
    start(tree);
    gd->baudrate = 115200;
    if (!for_console) gd->flags &= ~GD_FLG_RELOC;  // so that the port isn't registered for the console
    int ret = uclass_get_device(UCLASS_SERIAL, 0, &port);
    gd->flags |= GD_FLG_RELOC;
    if (!ret) ops = driver_ops<dm_serial_ops>(port);
    return ret;
  }
  u32 &control() { return registers[0]; }
  u32 &divisor() { return registers[3]; }
  u32 &status() { return registers[7]; }
  u32 &clear() { return registers[8]; }
  u32 &received() { return registers[9]; }

  // The 0x400 bytes given in the tree. Their content is undefined until probe fills them.
  alignas(8) u32 registers[256];
  udevice *port;
  const dm_serial_ops *ops;
};

TEST_F(SerialPort, DivisorFollowsClockAndSpeed) {
  // 64000000 / 115200 is 555.6, rounded to 556 or 0x22c. A ratio of 16 is the least for normal
  // oversampling. At 15 the port oversamples by 8: twice the ratio is 30 or 0x1e, whose low digit
  // is halved, giving 0x17.
  struct {
    uint clock;
    int baud;
    u32 divisor, control;
  } cases[] = {
      {64'000'000, 115200, 0x22c, 0}, {1'600'000, 100'000, 0x10, 0}, {1'500'000, 100'000, 0x17, kOversampling8}};
  for (auto &c : cases) {
    ASSERT_EQ(probe("zq,vexah7-uart", c.clock), 0);
    EXPECT_EQ(ops->setbrg(port, c.baud), 0);
    EXPECT_EQ(divisor(), c.divisor);
    EXPECT_EQ(control(), kEnable | kReceiveTransmit | kFifo | c.control);
  }
  // Neither a speed nor a clock rate of zero can give a divisor.
  EXPECT_EQ(ops->setbrg(port, 0), -EINVAL);
  EXPECT_EQ(probe("zq,vexah7-uart", 0), -EINVAL);
}

TEST_F(SerialPort, LineFormats) {
  ASSERT_EQ(probe("zq,vexah7-uart", 64'000'000), 0);
  struct {
    serial_par parity;
    u32 control;
  } cases[] = {{SERIAL_PAR_ODD, 0x1600}, {SERIAL_PAR_EVEN, 0x1400}, {SERIAL_PAR_NONE, 0}};
  // Odd, even, then none on the same port, so bits left over from the previous format would show.
  for (auto &c : cases) {
    EXPECT_EQ(ops->setconfig(port, serial_config(c.parity, SERIAL_8_BITS, SERIAL_ONE_STOP)), 0);
    EXPECT_EQ(control(), kEnable | kReceiveTransmit | kFifo | c.control);
  }
  // A refused format must leave the port as it was.
  u32 before = control();
  EXPECT_EQ(ops->setconfig(port, serial_config(SERIAL_PAR_NONE, SERIAL_7_BITS, SERIAL_ONE_STOP)), -ENOTSUPP);
  EXPECT_EQ(ops->setconfig(port, serial_config(SERIAL_PAR_NONE, SERIAL_8_BITS, SERIAL_TWO_STOP)), -ENOTSUPP);
  EXPECT_EQ(control(), before);
}

TEST_F(SerialPort, ReceivesBytesAndReportsDamage) {
  ASSERT_EQ(probe("zq,vexah7-uart", 64'000'000), 0);
  EXPECT_EQ(ops->getc(port), -EAGAIN);
  received() = 0x1c1;  // with the parity bit above the byte
  status() |= kReceived;
  EXPECT_EQ(ops->getc(port), 0xc1);
  for (u32 error : {1, 2, 8}) {
    // Cleared by hand in each round, so that the 0xb must come from this call. It is 1 | 2 | 8:
    // the driver clears the three errors together, whichever occurred.
    clear() = 0;
    status() = kIdle | kReceived | error;
    EXPECT_EQ(ops->getc(port), -EIO);
    EXPECT_EQ(clear(), 0xbu);
  }
  status() = kIdle | kReceived | 4;  // noise alone is no damage
  EXPECT_EQ(ops->getc(port), 0xc1);
  status() = 0;
  EXPECT_EQ(ops->putc(port, 'x'), -EAGAIN);
}

// Pasted text goes on arriving while the output of its first line waits for the line.
TEST_F(SerialPort, KeepsWhatArrivesWhileItSends) {
  ASSERT_EQ(probe("zq,vexah7-uart", 64'000'000, true), 0);
  stdio_dev *console = uclass_priv<serial_dev_priv>(port)->sdev;
  // The port can neither send nor has it received anything, so putc has to wait.
  status() = 0;
  cyclic_info *sent =
      cyclic_register([](void *isr) { *static_cast<u32 *>(isr) = kIdle | kReceived; }, 0, "sent", &status());
  received() = 'a';
  console->putc(console, 'x');
  cyclic_unregister(sent);
  // With the received flag gone, the character can come only from the buffer filled during putc.
  status() = kIdle;
  ASSERT_TRUE(console->tstc(console));
  EXPECT_EQ(console->getc(console), 'a');
  // Taken off the list before it is freed, or the list would keep a pointer to freed memory.
  list_del(&console->list);
  free(console);
  free(uclass_priv<serial_dev_priv>(port)->buf);
}

TEST_F(SerialPort, OlderPortsHaveTheirRegistersElsewhere) {
  ASSERT_EQ(probe("zq,vexa-uart", 64'000'000), 0);
  EXPECT_EQ(ops->setbrg(port, 115200), 0);
  // Here the words 0 to 3 are status, data, divisor and control, and the enable bit is bit 13
  // instead of bit 0.
  EXPECT_EQ(registers[2], 0x22cu);
  EXPECT_EQ(registers[3], kOldEnable | kReceiveTransmit);
  registers[0] = kIdle;
  // Where char is signed this is a negative value, which must reach the register as 0xe9 without
  // sign extension.
  EXPECT_EQ(ops->putc(port, '\xe9'), 0);
  EXPECT_EQ(registers[1], 0xe9u);
  EXPECT_EQ(ops->setconfig(port, serial_config(SERIAL_PAR_EVEN, SERIAL_8_BITS, SERIAL_ONE_STOP)), -ENOTSUPP);
}

}  // namespace
}  // namespace tarn
