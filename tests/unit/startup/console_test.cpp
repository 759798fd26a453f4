// Tests a console with several devices: which of them stdin, stdout and stderr use, and what each one receives.
#include "common/console/console.h"

#include <gtest/gtest.h>

#include "api/application_interface.h"
#include "arch/global_data.h"
#include "empty_environment.h"
#include "env/env.h"
#include "platform.h"
#include "shell/command.h"
#include "startup/run_steps.h"

namespace tarn {
namespace {

// A device that collects its output and serves prepared input. The callbacks find the object
// through `priv`, so it must stay at its address while the device is registered.
struct FakeDevice {
  std::string name, output, typed_ahead, input;
  int starts = 0, stops = 0;
  int silent_polls = 0;  // how often the input seems empty at first
  bool broken = false;

  void add(int flags) {
    // Being static, it can be used by the lambdas below without a capture, which they can't have
    // as plain function pointers.
    static auto self = [](stdio_dev *dev) { return static_cast<FakeDevice *>(dev->priv); };
    stdio_dev dev = {
        .flags = flags,
        .start = [](stdio_dev *dev) { return self(dev)->broken ? -1 : ++self(dev)->starts; },
        .stop = [](stdio_dev *dev) { self(dev)->stops++; },
        .putc = [](stdio_dev *dev, char c) { self(dev)->output += c; },
        .puts = [](stdio_dev *dev, const char *text) { self(dev)->output += text; },
        .tstc =
            [](stdio_dev *dev) {
              // Keys typed ahead come first, then the polls that find nothing, then the real
              // input.
              if (!self(dev)->typed_ahead.empty()) return 1;
              if (self(dev)->silent_polls) return self(dev)->silent_polls--, 0;
              return int(!self(dev)->input.empty());
            },
        .getc =
            [](stdio_dev *dev) {
              std::string &text = self(dev)->typed_ahead.empty() ? self(dev)->input : self(dev)->typed_ahead;
              // at() throws if a test reads more than it prepared. A byte such as 0xe9 may become
              // negative here, and getchar() must still return 0xe9.
              int c = text.at(0);
              text.erase(0, 1);
              return c;
            },
        .priv = this,
    };
    // copy() adds no terminating zero. The rest of `dev` is zero already, and one byte is kept
    // free for it.
    name.copy(dev.name, sizeof(dev.name) - 1);
    (void)stdio_register(&dev);
  }
};

// "serial" is the platform's own console; "port" reads and writes, "screen" only writes.
struct Console : testing::Test {
  Console() {
    // Must be set before console_init_r(), which enters functions such as puts() in the table.
    gd->jt = &jump_table;
    gd->flags &= ~GD_FLG_DEVINIT;
    console_output.clear();
    // The order of registration, the platform's device first and then the fakes, is also the order
    // in which "coninfo" lists them.
    stdio_init_tables();
    (void)stdio_add_devices();
    port.add(STDIO_DEV_INPUT | STDIO_DEV_OUTPUT);
    screen.add(STDIO_DEV_OUTPUT);
    (void)console_init_r();
  }
  // The files go back to the serial port while the fake devices still exist, because the members
  // are destroyed only after this body. The pointer to the jump table is reset for the same
  // reason.
  ~Console() {
    (void)iomux_doenv(stdin_file, "serial");
    (void)iomux_doenv(stdout_file, "serial");
    (void)iomux_doenv(stderr_file, "serial");
    gd->flags &= ~(GD_FLG_DEVINIT | GD_FLG_SILENT | GD_FLG_DISABLE_CONSOLE);
    gd->jt = nullptr;
    console_output.clear();
  }
  // Returns the list and leaves console_output empty for the next check.
  std::string coninfo() {
    const cmd_tbl *command = find_cmd("coninfo");
    console_output.clear();
    command->cmd(command, 0, 1, nullptr);
    return std::exchange(console_output, {});
  }
  jt_funcs jump_table{};
  FakeDevice port{.name = "port"}, screen{.name = "screen"};
};

TEST_F(Console, StartsOnTheSerialPort) {
  EXPECT_EQ(console_output, "In:    serial\nOut:   serial\nErr:   serial\n");
  EXPECT_EQ(jump_table.puts, puts);
  EXPECT_EQ(coninfo(),
            "List of available devices\n"
            "|-- serial (IO)\n"
            "|   |-- stdin\n"
            "|   |-- stdout\n"
            "|   |-- stderr\n"
            "|-- port (IO)\n"
            "|-- screen (O)\n");
}

TEST_F(Console, FilesWithoutADeviceFallBackToSerial) {
  EmptyEnvironment environment;
  gd->flags &= ~GD_FLG_DEVINIT;
  env_set("stdout", "serial,screen");
  // No device has this name, and stdin isn't set at all, so both must use the serial port.
  env_set("stderr", "nothing");
  (void)console_init_r();
  puts("text");
  EXPECT_EQ(screen.output, "text");
  EXPECT_NE(coninfo().find("|-- serial (IO)\n|   |-- stdin\n|   |-- stdout\n|   |-- stderr\n"), std::string::npos);
}

TEST_F(Console, OutputFansOutToTheDevicesOfTheFile) {
  // An unknown name is skipped and a repeated one counts once, so two devices remain and each gets
  // the text a single time.
  ASSERT_EQ(iomux_doenv(stdout_file, "screen,nothing,port,screen"), 0);
  console_output.clear();
  puts("text");
  putc('!');
  EXPECT_EQ(screen.output, "text!");
  EXPECT_EQ(port.output, "text!");
  EXPECT_EQ(console_output, "");
  EXPECT_EQ(console_file_devices(stdout_file).size(), 2u);

  // Without any usable device, the call fails and the file keeps the devices it had.
  EXPECT_EQ(iomux_doenv(stdout_file, "nothing"), 1);
  EXPECT_EQ(iomux_doenv(stdin_file, "screen"), 1);  // cannot be read
  EXPECT_EQ(console_file_devices(stdout_file).size(), 2u);

  gd->flags |= GD_FLG_SILENT;
  puts("unheard");
  // The silent flag holds back puts(), but not text written directly to a file.
  fputs(stdout_file, "heard");
  EXPECT_EQ(screen.output, "text!heard");
}

TEST_F(Console, DevicesAreStartedForTheirFirstFileAndStoppedAfterTheLast) {
  (void)iomux_doenv(stdout_file, "serial,port");
  (void)iomux_doenv(stderr_file, "port");
  EXPECT_EQ(port.starts, 1);
  (void)iomux_doenv(stdout_file, "serial");
  // stderr still uses the port, so it must keep running.
  EXPECT_EQ(port.stops, 0);
  (void)iomux_doenv(stderr_file, "serial");
  EXPECT_EQ(port.stops, 1);

  // start() now returns -1, and a device that can't be started isn't usable for the file.
  screen.broken = true;
  EXPECT_EQ(iomux_doenv(stderr_file, "screen"), 1);
}

TEST_F(Console, InputComesFromWhicheverDeviceHasIt) {
  (void)iomux_doenv(stdin_file, "serial,port");
  EXPECT_FALSE(tstc());
  port.input = "a\xe9";
  EXPECT_EQ(getchar(), 'a');
  EXPECT_EQ(getchar(), 0xe9);
  // This is the input of the serial port, the other device of stdin.
  console_input = "b";
  EXPECT_TRUE(tstc());
  EXPECT_EQ(getchar(), 'b');

  port.input = "x\3";
  // The first call takes the x and finds no interrupt, the second takes the \3. had_ctrlc() then
  // remembers it until it is cleared.
  EXPECT_EQ(ctrlc(), 0);
  EXPECT_EQ(had_ctrlc(), 0);
  EXPECT_EQ(ctrlc(), 1);
  EXPECT_EQ(had_ctrlc(), 1);
  clear_ctrlc();

  gd->flags |= GD_FLG_DISABLE_CONSOLE;
  port.input = "y";
  EXPECT_EQ(getchar(), 0);
}

TEST_F(Console, ConfirmationNeedsAWholeYes) {
  struct Case {
    const char *typed;
    int answer;
  };
  const Case cases[] = {
      {"y\r", 1}, {"y\n", 1}, {"Y\r", 1}, {"yes\r", 1}, {"YES\r", 1}, {"ye\r", 0}, {"\r", 0}, {"yes, do\r", 0},
  };
  (void)iomux_doenv(stdin_file, "port");
  for (const Case &c : cases) {
    port.typed_ahead = "y\r";  // typed before the question, so it is ignored
    port.input = c.typed;
    // The empty poll separates the two inputs. Old keys are dropped until nothing is waiting, and
    // without this pause the answer would be dropped with them.
    port.silent_polls = 1;  // the answer comes after the question
    EXPECT_EQ(confirm_yesno(), c.answer) << c.typed;
  }
}

}  // namespace
}  // namespace tarn
