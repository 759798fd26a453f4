// Small chips and blocks of the board: EEPROMs on I2C, random numbers, the real-time clock, LEDs and buttons.
#include "simboard/media/chips/i2c_eeprom.h"
#include "tests/board/session.h"

namespace tarn {

namespace {

using simboard::I2c;
using simboard::I2cEeprom;
using simboard::kMillisecond;

// Exercises the board's small peripherals through console commands and compares the printed
// answers with the state of the simulated hardware. Tests reach into the board to cause faults,
// press buttons or watch lines, then run a command to see how the loader copes. Most start from a
// booted session; those that need another device tree or a line held from the start build their
// own. Time is simulated, so a sleep command is what lets a chip finish its work or the clock pass
// midnight.
TEST(I2cBusTest, EepromsKeepWhatIsWritten) {
  Session session = Session::booted();
  session.run_ok("i2c dev 0");
  session.run_ok("random 90000000 200 1");
  session.run_ok("i2c write 90000000 50 100.2 12c");  // byte by byte
  session.run_ok("i2c read 50 100.2 12c 91000000");   // more than the controller counts at once
  session.run_ok("cmp.b 90000000 91000000 12c");
  // With -s the 0x20 bytes go out in a single transfer. An EEPROM does not answer while it stores
  // them, so the read has to wait for the sleep that follows.
  session.run_ok("i2c write 90000000 50 40 20 -s");
  session.run_ok("sleep 0.01");
  session.run_ok("i2c read 50 40 20 91000000");
  session.run_ok("cmp.b 90000000 91000000 20");
  EXPECT_NEAR(session.board().i2c(1).bus_frequency(), 100'000, 5'000);
  session.run_ok("i2c speed 400000");
  EXPECT_NEAR(session.board().i2c(1).bus_frequency(), 400'000, 20'000);
  // One hertz above 1 MHz is refused with -22, which is EINVAL.
  EXPECT_EQ(session.run_command("i2c speed 1000001"),
            "Setting bus speed to 1000001 Hz\nFailure changing bus speed (-22)\n");
}

TEST(I2cBusTest, BusErrorsAreReported) {
  Session session = Session::booted();
  session.run_ok("i2c dev 0");
  I2c &bus = session.board().i2c(1);
  // No chip answers at 0x51. The codes in this test are negated errno values: 5 is EIO, 11 EAGAIN,
  // 110 ETIMEDOUT and 16 EBUSY.
  EXPECT_EQ(session.run_command("i2c md 51 0 1"), "Error reading the chip: -5\n");
  bus.disturb_next_byte(I2c::kBusError);
  EXPECT_EQ(session.run_command("i2c md 57 0 1"), "Error reading the chip: -5\n");
  bus.disturb_next_byte(I2c::kArbitrationLost);
  EXPECT_EQ(session.run_command("i2c md 57 0 1"), "Error reading the chip: -11\n");
  bus.stretch_next_byte(3000 * kMillisecond);
  EXPECT_EQ(session.run_command("i2c md 57 0 1"), "Error reading the chip: -110\n");
  bus.hold_data_line(true);
  EXPECT_EQ(session.run_command("i2c md 57 0 1"), "Error reading the chip: -16\n");
  bus.hold_data_line(false);
  // The clock was stretched by 3000 ms above, and this lets as much time pass. The read that
  // follows shows that the bus works again after all the faults; ff is what an unwritten cell
  // holds.
  session.run_command("sleep 3");
  EXPECT_EQ(session.run_command("i2c md 57 0 1"), "0000: ff    .\n");
}

// The controller already has the next byte when a chip refuses one.
TEST(I2cBusTest, ARefusedByteLeavesNothingForTheNextChip) {
  Session session = Session::booted();
  Board &board = session.board();
  board.i2c(1).connect(std::make_unique<I2cEeprom>(0x51, I2cEeprom::kSmall, board.clock)).write_protected = true;
  session.run_ok("i2c dev 0");
  // A single transfer of several bytes is needed here, so that another byte is waiting when the
  // chip refuses one.
  EXPECT_EQ(session.run_command("i2c write 90000000 51 0 4 -s"), "Error writing the chip: -5\n");
  session.run_ok("i2c mw 57 0 55");
  session.run_ok("sleep 0.01");
  // Had the refused byte stayed in the controller, it would have reached chip 0x57 ahead of the
  // 55.
  EXPECT_EQ(session.run_ok("i2c md 57 0 2"), "0000: 55 ff    U.\n");
}

// A chip that was interrupted while it was read holds the data line until it has got enough clock pulses.
TEST(I2cBusTest, AStuckChipIsFreedByClockPulses) {
  const std::string lines = "&{/soc@0/pinctrl@44240000/gpio@44250000}";
  Session session({.tree = board_tree_with("soc@0 { pinctrl@44240000 { bus_lines: i2c2-gpio {};"
                                           "bus_pins: i2c2-0 { pins { pinmux = <0x150a 0x140a>; }; }; };"
                                           "bus@42080000 { i2c@40130000 { gpios = <" +
                                           lines + " 5 7>, <" + lines +
                                           " 4 7>;"
                                           "pinctrl-names = \"default\", \"gpio\"; pinctrl-0 = <&bus_pins>;"
                                           "pinctrl-1 = <&bus_lines>; }; }; };")});
  session.boot_to_prompt();
  simboard::Gpio &bank = session.board().gpio('B');
  constexpr unsigned kData = 5, kClock = 4;
  // I2C devices only pull lines low, so without resistors neither line would return to high.
  bank.add_resistor(kData, true);
  bank.add_resistor(kClock, true);
  session.run_ok("i2c dev 1");
  bank.drive(kData, false);
  int pulses = 0;
  // Plays the stuck chip: it counts rising clock edges and lets go of the data line at the fourth.
  // It is installed after the bus was selected, so pulses from start-up don't count.
  bank.changed = [&](unsigned line, bool level) {
    if (line == kClock && level && ++pulses == 4) bank.drive(kData, std::nullopt);
  };
  session.run_command("i2c reset");
  EXPECT_GE(pulses, 4);
  // The loader must stop soon after the line is free. Two more edges are allowed, for example for
  // a stop condition.
  EXPECT_LE(pulses, 6);
  EXPECT_TRUE(bank.level(kData));
  EXPECT_TRUE(bank.level(kClock));
}

TEST(RandomNumberTest, SurvivesSeedErrors) {
  Session session = Session::booted();
  session.run_ok("rng 0 8");
  // Three failed seeds in a row are survived, and the four set further down are not.
  session.board().rng.fail_seed(3);
  session.run_ok("rng 0 8");
  session.board().rng.deliver_zero(1);
  session.run_ok("rng 0 6");
  session.board().rng.fail_seed(4);
  EXPECT_NE(session.run_command("rng 0 8").find("Reading RNG failed\n"), std::string::npos);
}

TEST(ClockTest, TheWeekdayChangesAtMidnight) {
  Session session = Session::booted();
  // The argument is month, day, hour, minute, year and seconds: 12 26 23 59 2026 .55. Ten seconds
  // later it is 0:00:05 on Sunday.
  EXPECT_EQ(session.run_ok("date 122623592026.55"), "Date: 2026-12-26 (Saturday)    Time: 23:59:55\n");
  session.run_ok("sleep 10");
  EXPECT_EQ(session.run_ok("date"), "Date: 2026-12-27 (Sunday)    Time:  0:00:05\n");
  // The first 25 characters end after the weekday, so the exact second doesn't matter. From
  // 23:59:58, four seconds are enough to reach Monday.
  EXPECT_EQ(session.run_ok("date 122723592026.58").substr(0, 25), "Date: 2026-12-27 (Sunday)");
  session.run_ok("sleep 4");
  EXPECT_EQ(session.run_ok("date").substr(0, 25), "Date: 2026-12-28 (Monday)");
  // The date must outlast a restart, so it can't come from the loader's memory.
  session.restart();
  session.boot_to_prompt();
  EXPECT_EQ(session.run_ok("date").substr(0, 25), "Date: 2026-12-28 (Monday)");
}

TEST(LedsAndButtonsTest, UseTheirGpioLines) {
  Session session = Session::booted();
  Board &board = session.board();
  EXPECT_TRUE(board.gpio('J').level(7));  // the boot LED is on
  session.run_ok("led led-blue t");
  EXPECT_FALSE(board.gpio('J').level(7));
  session.run_ok("led led-blue blink");
  EXPECT_EQ(session.run_ok("led led-blue"), "LED 'led-blue': off\n");
  EXPECT_EQ(session.run_command("led red"), "LED 'red' not found (err=-19)\n");

  EXPECT_EQ(session.run_command("if button User-1; then echo pressed; fi"), "off\n");
  // The button pulls its line low when pressed. The command succeeds only then, which is why the
  // if branch runs.
  board.gpio('D').drive(2, false);
  EXPECT_EQ(session.run_command("if button User-1; then echo pressed; fi"), "on\npressed\n");
}

// Nothing but the chip's own weak pull-ups (flag 0x10) holds these lines. They rise slowly.
TEST(LedsAndButtonsTest, ButtonsNeedNoResistors) {
  const std::string bank = "&{/soc@0/pinctrl@44240000/gpio@44270000}";
  Session session({.tree = board_tree_with("gpio-keys { button-user-1 { gpios = <" + bank +
                                           " 3 0x11>; }; button-user-2 { gpios = <" + bank + " 4 0x11>; }; };")});
  // A line read before it has risen would look like a pressed button, and the board would never
  // reach the prompt.
  session.boot_to_prompt();  // not to the download mode
  EXPECT_EQ(session.run_command("button User-1"), "off\n");
}

TEST(LedsAndButtonsTest, AButtonHeldAtStartUpStartsDownloadMode) {
  // The function runs on the board before it starts, so the button is already down when the loader
  // looks at it.
  Session session({}, [](Board &board) { board.gpio('D').drive(2, false); });
  session.expect("VEXAProgrammer key pressed, entering download mode...");
}

}  // namespace

}  // namespace tarn
