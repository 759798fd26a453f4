// Clocks, reset lines, supplies and pins on the board.
#include <regex>

#include "tests/board/session.h"

namespace tarn {

namespace {

// Checks the loader's clock, reset, regulator, pin and GPIO commands on a simulated board. Most
// tests boot a session, type commands and compare the output with the state of the simulated
// firmware or pins. Where the device tree, registers or firmware must differ, they are set up
// before the boot, because the loader meets them while starting. Faults and refusals are tested
// too, often followed by a valid command that shows the device still works.
bool contains(const std::string &text, std::string_view part) { return text.find(part) != text.npos; }

TEST(Clocks, TheConsolesClockComesFromTheSecureFirmware) {
  Session session = Session::booted();
  std::string tree = session.run_ok("clk dump");
  // The two rows must follow each other directly, with the console's clock one level deeper than
  // its generator and both at the same rate.
  std::regex chain(R"( 64000000 +\w+ +1 +\|-- generator_8\n 64000000 +\w+ +1 +\|   \|-- ck_ker_usart2\n)");
  EXPECT_TRUE(std::regex_search(tree, chain)) << tree;
  // The first and the last place where the name occurs are the same only if it occurs once.
  EXPECT_EQ(tree.find("ck_ker_usart2"), tree.rfind("ck_ker_usart2")) << "must be listed only once";
}

// Some of its requests and responses are longer.
TEST(Clocks, ANewerVersionOfTheProtocolWorks) {
  // The version is set before boot_to_prompt(), so the loader meets it from its first request.
  Session session{{}, [](Board &board) { board.scmi->clock_version3 = true; }};
  session.boot_to_prompt();
  // Output on the panel needs its clock, so this makes the loader send requests to the firmware.
  // The state of generator_27 is then read on the firmware's side.
  session.run_ok("lcdputs x");
  EXPECT_TRUE(session.board().scmi->clock("generator_27")->on);
}

// The secure firmware keeps clocks running that it needs itself, and may refuse to switch them.
TEST(Clocks, ARunningClockThatMayNotBeSwitchedIsUsed) {
  Session session = Session::booted();
  // Only clocks that already run are denied. Those that are off can still be switched on, so a
  // failure of the command would come from a running one.
  for (auto &clock : session.board().scmi->state.clocks) clock.denied = clock.on;
  session.run_ok("usb start");
}

TEST(Clocks, RatesAreSetByTheSecureFirmware) {
  Session session = Session::booted();
  EXPECT_EQ(session.run_ok("clk setfreq generator_51 100000000"), "set_rate returns 100000000\n");
  // Looks for the device's clock and not for the generator, so the new rate must have reached the
  // clock that depends on it.
  std::regex row(R"( 100000000 .* ck_ker_sdmmc1\n)");
  EXPECT_TRUE(std::regex_search(session.run_ok("clk dump"), row));
  EXPECT_EQ(session.run_command("clk setfreq nothing 1"), "clock 'nothing' not found.\n");
}

TEST(Clocks, ADeviceWorksIfItsClockRateCannotBeChanged) {
  Session session{{.tree = board_tree_with("panel-lvds { assigned-clock-rates = <12345678>; "
                                           "assigned-clocks = <&{/firmware/scmi/protocol@14} 64>; };")}};
  session.boot_to_prompt();
  // Proves that the rate was really refused. Without this, the test would also pass if the loader
  // never tried to set it.
  EXPECT_TRUE(contains(session.transcript(), "failed to set rate on clock index 0"));
  session.run_ok("lcdputs x");
}

// Here, the console's clock comes from an oscillator on the board instead of from the secure firmware.
TEST(Clocks, AFixedClockCanFeedADevice) {
  std::string clocks;  // the generators at their usual positions, and any clock at the others
  for (int i = 0; i < 79; i++) {
    // Positions 14 to 70 get the numbers 7 to 63, and the others get 64 as a filler. Position 15,
    // which would get 8, is the console's and gets the oscillator instead.
    const int number = i < 14 || i > 70 ? 64 : i - 7;
    clocks += i == 15 ? "<&mine>, " : "<&{/firmware/scmi/protocol@14} " + std::to_string(number) + ">, ";
  }
  // The oscillator is marked bootph-all because the console needs its clock in the early phases of
  // the boot too. One more clock follows the 79 from the loop, so the list has 80 entries.
  Session session{{.tree = board_tree_with("mine: mine { compatible = \"fixed-clock\"; #clock-cells = <0>; "
                                           "clock-frequency = <64000000>; bootph-all; };"
                                           "soc@0 { clock-controller@44200000 { clocks = " +
                                           clocks + "<&{/clocks/dsi-byte-clock}>; }; };")}};
  // Reaching the prompt is the whole check, since the prompt arrives over the console that this
  // clock feeds.
  session.boot_to_prompt();
}

TEST(Clocks, ClocksOfFirewalledDevicesAreNotRegistered) {
  // Device 41 has its bit in the second 32-bit word, at 41 - 32 = 9. Device 42 has registers of
  // its own, 8 bytes for each device: 0x100 + 8 * 42 = 0x250, with the semaphore 4 bytes further
  // on.
  constexpr uint64_t kFirewall = 0x42080000;
  // i2c1 belongs to the secure world. i2c2 is shared by means of a semaphore, which is free and must stay so.
  Session session = Session::booted(
      {.presets = {{kFirewall + 0x10 + 4, 1 << (41 - 32)}, {kFirewall + 0x100 + 8 * 42, 1 << 17 | 1 << 1 | 1}}});
  std::string tree = session.run_ok("clk dump");
  EXPECT_FALSE(contains(tree, "ck_ker_i2c1"));
  EXPECT_TRUE(contains(tree, "ck_ker_i2c2"));
  // Reads the semaphore of i2c2. It must be zero, so the loader may not keep it after finding out
  // whether it can use the device.
  EXPECT_EQ(session.board().rifsc.read(0x104 + 8 * 42, 4), 0u);
}

TEST(Clocks, DevicesAreProbedOnlyWhenNeeded) {
  Session session = Session::booted();
  std::string tree = session.run_ok("dm tree");
  for (const char *name : {"regulator@0", "gpio@44250000", "protocol@16"}) {
    size_t at = tree.find(std::string("-- ") + name);
    ASSERT_NE(at, tree.npos) << name;
    // The status column stands left of the name, so the text between the start of the line and the
    // name is examined. Empty brackets mean that the device hasn't been probed.
    size_t line = tree.rfind('\n', at);
    EXPECT_TRUE(contains(tree.substr(line, at - line), "[   ]")) << tree.substr(line + 1, at - line + 12);
  }
}

TEST(Clocks, MistypedRatesAreRefused) {
  Session session = Session::booted();
  // The number must not be read as 64 with the rest ignored. The valid rate afterwards shows that
  // the command accepts this clock.
  EXPECT_TRUE(contains(session.run_command("clk setfreq generator_12 64M"), "Usage:"));
  EXPECT_EQ(session.run_ok("clk setfreq generator_12 64000000"), "set_rate returns 64000000\n");
}

TEST(Resets, LinesMayBelongToTheSecureFirmware) {
  Session session = Session::booted({.tree = board_tree_with("soc@0 { bus@42080000 { i2c@40130000 {"
                                                             "resets = <&{/firmware/scmi/protocol@16} 6>; }; }; };")});
  // A reference into the firmware's state, so the check below sees what the command has changed.
  bool &held = session.board().scmi->state.resets[6].asserted;
  // The line is asserted before the bus is first used. Selecting the bus has to release it through
  // the firmware.
  held = true;
  session.run_ok("i2c dev 1");
  EXPECT_FALSE(held);
}

// An earlier boot stage has switched "core" on and "io" to 1.8 V. A resistor has chosen 3.3 V for "slot", and the
// device tree for "card". Showing their status must not change that.
TEST(Supplies, AreNotChangedByShowingTheirStatus) {
  constexpr uint32_t kBankB = 0x44250000, kMode = 0x00, kOutput = 0x14;
  // The presets stand for the earlier stage. The mode register has two bits for each pin:
  // 0xfffff5ff holds 01, an output, for pins 4 and 5 and 11 for the others. The output value 0x30
  // sets the same two pins high.
  Session session({.tree = board_tree_with(R"(
                     io { compatible = "regulator-gpio"; regulator-name = "io"; states = <1800000 1 3300000 0>;
                          gpios = <&{/soc@0/pinctrl@44240000/gpio@44250000} 4 0>;
                          regulator-min-microvolt = <1800000>; regulator-max-microvolt = <3300000>;
                          enable-gpio = <&{/soc@0/pinctrl@44240000/gpio@44250000} 8 0>; enable-active-high;
                          regulator-boot-on; };
                     slot { compatible = "regulator-gpio"; regulator-name = "slot"; states = <1800000 0 3300000 1>;
                            gpios = <&{/soc@0/pinctrl@44240000/gpio@44250000} 7 0>; };
                     card { compatible = "regulator-gpio"; regulator-name = "card"; states = <1800000 0 3300000 1>;
                            gpios = <&{/soc@0/pinctrl@44240000/gpio@44250000} 9 0>; gpios-states = <1>; };
                     core { compatible = "regulator-fixed"; regulator-name = "core"; regulator-always-on;
                            gpio = <&{/soc@0/pinctrl@44240000/gpio@44250000} 5 0>; enable-active-high; };
                     shared { compatible = "regulator-fixed"; regulator-name = "shared";
                              gpio = <&{/soc@0/pinctrl@44240000/gpio@44250000} 6 1>; enable-active-high; };)"),
                   .presets = {{kBankB + kOutput, 0x30}, {kBankB + kMode, 0xfffff5ff}}});
  // Has to be there before the boot, so that the loader finds pin 7 high when it first looks at
  // "slot".
  session.board().gpio('B').add_resistor(7, true);
  session.boot_to_prompt();
  std::string status = session.run_ok("regulator status");
  EXPECT_TRUE(contains(status, "io                   enabled       1800000")) << status;
  // Pin 4 selects the voltage of "io" and pin 8 enables it, pin 5 enables "core", and pins 7 and 9
  // select 3.3 V for "slot" and "card". A low level on one of them would mean that a supply was
  // switched.
  EXPECT_TRUE(session.board().gpio('B').level(4));
  EXPECT_TRUE(session.board().gpio('B').level(5));
  EXPECT_TRUE(session.board().gpio('B').level(7));
  EXPECT_TRUE(session.board().gpio('B').level(8));
  EXPECT_TRUE(session.board().gpio('B').level(9));
  session.run_ok("regulator dev io; regulator value 3300000");
  // The states of "io" map 3300000 to 0, so the pin goes low for the higher voltage.
  EXPECT_FALSE(session.board().gpio('B').level(4));

  // Two users minus one leaves one, so the supply stays on until the second disable. Its pin is
  // high while it is on.
  session.run_command("regulator dev shared; regulator enable; regulator enable; regulator disable");
  EXPECT_TRUE(session.board().gpio('B').level(6)) << "it was enabled twice";
  session.run_ok("regulator disable");
  EXPECT_FALSE(session.board().gpio('B').level(6));
}

TEST(Supplies, AreSwitchedWithinTheirLimits) {
  Session session = Session::booted();
  EXPECT_EQ(session.run_ok("regulator dev sdcard-io"), "dev: sdcard-io @ regulator@0\n");
  session.run_ok("regulator value 1800000");
  EXPECT_EQ(session.run_ok("regulator value"), "1800000 uV\n");
  EXPECT_EQ(session.run_command("regulator value 1000000"),
            "Value exceeds regulator constraint limits 1800000..3300000 uV\n");
  // 0x1001b7740 doesn't fit in 32 bits, and cut to them it would be 0x1b7740 = 1800000, a valid
  // voltage. The other two add -f, which overrides the limits, so only the check of the number
  // itself can stop them.
  for (const char *mistyped : {"0x1001b7740", "3.3 -f", "x -f"})
    EXPECT_TRUE(contains(session.run_command(std::string("regulator value ") + mistyped), "Usage:")) << mistyped;
  // Still the value set above, so none of the refused commands had an effect.
  EXPECT_EQ(session.run_ok("regulator value"), "1800000 uV\n");
  session.run_ok("regulator disable");
  EXPECT_FALSE(session.board().scmi->state.supplies[0].on);
  // A supply that is off keeps its voltage setting.
  EXPECT_TRUE(contains(session.run_ok("regulator status -a"), "sdcard-io            disabled      1800000"));
}

// One supply for each transport to the SCMI server, which switches the supplies: messages that are passed to the secure
// OS, messages in memory shared with it, and a mailbox with a doorbell to another processor.
constexpr char kOtherWays[] = R"(
  firmware {
    optee { compatible = "linaro,optee-tz"; method = "smc"; };
    scmi-message { compatible = "linaro,scmi-optee"; linaro,optee-channel-id = <0>; #address-cells = <1>; #size-cells = <0>;
      protocol@17 { reg = <0x17>; regulators { #address-cells = <1>; #size-cells = <0>;
        message@1 { reg = <1>; }; }; }; };
    scmi-channel { compatible = "linaro,scmi-optee"; linaro,optee-channel-id = <0>; shmem = <&channel80>;
      #address-cells = <1>; #size-cells = <0>;
      protocol@17 { reg = <0x17>; regulators { #address-cells = <1>; #size-cells = <0>;
        channel@2 { reg = <2>; }; }; }; };
    scmi-mailbox { compatible = "arm,scmi"; mboxes = <&{/soc@0/mailbox@40490000} 3>; shmem = <&channel100>;
      #address-cells = <1>; #size-cells = <0>;
      protocol@17 { reg = <0x17>; regulators { #address-cells = <1>; #size-cells = <0>;
        mailbox@3 { reg = <3>; }; }; }; };
  };
  soc@0 { sram@a040000 { channel80: channel@80 { reg = <0x80 0x80>; }; channel100: channel@100 { reg = <0x100 0x80>; }; }; };
)";

TEST(Supplies, CanBeSwitchedThroughEveryTransport) {
  Session session = Session::booted({.tree = board_tree_with(kOtherWays)});
  // The boot may already have shared buffers with the secure OS, so the count is compared with
  // this one and not with zero.
  size_t shared = session.board().secure_os->shared_buffers();
  const struct {
    const char *name;
    int supply;
  } ways[] = {{"message@1", 1}, {"channel@2", 2}, {"mailbox@3", 3}};
  // The number in each name is the supply's index in the firmware, so a message that reaches the
  // wrong supply is noticed.
  for (auto &[name, supply] : ways) {
    SCOPED_TRACE(name);
    bool &on = session.board().scmi->state.supplies[supply].on;
    session.run_ok(std::string("regulator dev ") + name);
    session.run_ok("regulator disable");
    EXPECT_FALSE(on);
    session.run_ok("regulator enable");
    EXPECT_TRUE(on);
  }
  // The loader must close its sessions and give back the buffers it shared, whichever transport it
  // used.
  EXPECT_EQ(session.board().secure_os->open_sessions(), 0u);
  EXPECT_EQ(session.board().secure_os->shared_buffers(), shared);

  // The mailbox was the last way in the loop, so its supply is still selected. When the other
  // processor doesn't answer, the loader must give up with a timeout, -110, instead of waiting
  // forever.
  session.board().scmi_mailbox->asleep = true;
  EXPECT_TRUE(contains(session.run_command("regulator disable"), "Error: -110"));
}

TEST(Supplies, InvalidAnswersOfTheFirmwareAreReported) {
  using simboard::ScmiFault;
  Session session = Session::booted();
  session.run_ok("regulator dev sdcard-io");
  const struct {
    ScmiFault fault;
    const char *error;
  } cases[] = {
      {ScmiFault::kChannelError, "Error: -70"},
      {ScmiFault::kNoStatus, "Error: -71"},
      {ScmiFault::kLengthZero, "Error: -71"},
  };
  for (auto &[fault, error] : cases) {
    // The fault spoils one answer only. The same command is then repeated without it and must give
    // the real voltage, so a bad answer may leave nothing behind that disturbs the next request.
    session.board().scmi->state.next_fault = fault;
    std::string output = session.run_command("regulator value");
    EXPECT_TRUE(contains(output, error)) << output;
    EXPECT_EQ(session.run_ok("regulator value"), "3300000 uV\n");
  }
}

TEST(Pins, AreListedWithTheirUsers) {
  Session session = Session::booted();
  // Without -a, only pins that have a user are listed, here the two of the console.
  EXPECT_EQ(session.run_ok("gpio status GPIOA"), "Bank GPIOA:\nGPIOA4: func usart2-0\nGPIOA8: func usart2-0\n");
  EXPECT_TRUE(contains(session.run_ok("pinmux status GPIOA4"), "alt function 6 push-pull"));
  EXPECT_EQ(session.run_command("pinmux status GPIOX1"), "GPIOX1 not found\n");
  // Each bank takes 16 numbers, so pin 3 of the second bank is 16 + 3 = 19. The bank's name is
  // accepted in lower case.
  EXPECT_EQ(session.run_ok("gpio set gpiob3"), "gpio: pin gpiob3 (gpio 19) value is 1\n");
  // Setting a pin doesn't claim it, as the empty brackets show, so -a is needed to see it.
  EXPECT_TRUE(contains(session.run_ok("gpio status -a GPIOB3"), "GPIOB3: output: 1 [ ]"));
  EXPECT_TRUE(contains(session.run_command("gpio set GPIOZ12"), "failed")) << "this bank has only ten lines";
}

}  // namespace

}  // namespace tarn
