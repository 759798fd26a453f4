// The console on the board's serial port, and the commands that inspect the console, log messages and periodic work.
#include <cstdio>

#include "tests/board/session.h"

namespace tarn {

namespace {

// Types commands at the serial console of a simulated board and compares the replies. Tests start
// their own board, so variables and speeds changed in one don't reach another. run_command returns
// a command's output with plain newlines and also serves for commands expected to fail; the
// transcript holds the raw output, where lines end in "\r\n". Where a command waits for input
// before the prompt returns, type and expect replace run_command.
TEST(Console, ListsItsDevices) {
  Session session = Session::booted();
  EXPECT_EQ(session.run_command("coninfo"),
            "List of available devices\n"
            "|-- serial@400e0000 (IO)\n"
            "|-- serial (IO)\n"
            "|   |-- stdin\n"
            "|   |-- stdout\n"
            "|   |-- stderr\n"
            "|-- vidconsole (O)\n");
}

TEST(Console, IsFoundHoweverTheDeviceTreeNamesIt) {
  const char *port = "/soc@0/bus@42080000/serial@400e0000";
  const std::string unmark = std::string("-d ") + port + " bootph-all";
  const std::string alias = std::string("-t s /aliases console ") + port;
  // Each row is a set of changes to one tree. The last row removes the chosen path, the serial0
  // alias and the early-binding mark, which leaves the added console alias to name the port.
  const std::vector<std::string> cases[] = {
      {unmark},                    // bound before relocation only because it is the console
      {"-d /chosen stdout-path"},  // the first port is used then
      {"-d /chosen stdout-path", "-d /aliases serial0", alias, unmark},
  };
  for (auto &changes : cases) {
    Session session{{.tree = changed_board_tree(changes)}};
    session.boot_to_prompt();
    EXPECT_NE(session.transcript().find("DRAM:"), std::string::npos);  // printed before relocation
  }
}

TEST(Console, APastedLineArrivesComplete) {
  Session session = Session::booted();
  std::string text;
  // Consecutive numbers make a lost or repeated stretch visible in the comparison. The loop stops
  // after "252.", at 902 characters.
  for (int i = 0; text.size() < 900; i++) text += std::to_string(i) + '.';  // more than the receive buffer holds
  EXPECT_EQ(session.run_command("echo " + text), text + "\n");
}

TEST(Console, TheStdoutVariableRedirectsTheOutput) {
  Session session = Session::booted();
  // A name that matches no device is tolerated as long as the list also holds a usable one.
  session.run_ok("setenv stdout nothing,serial@400e0000");
  EXPECT_NE(session.run_command("coninfo").find("|-- serial@400e0000 (IO)\n|   |-- stdout\n"), std::string::npos);
  // Both changes would leave no output device, so they are refused, and the variable must keep its
  // old value.
  session.run_command("setenv stdout nothing");
  session.run_command("setenv stdout");
  EXPECT_NE(session.transcript().find("Can't delete \"stdout\"\r\n"), std::string::npos);
  EXPECT_EQ(session.run_command("printenv stdout"), "stdout=nothing,serial@400e0000\n");
}

TEST(Console, ChangesItsSpeed) {
  Session session = Session::booted();
  EXPECT_NE(session.run_command("setenv baudrate 4800").find("## Baudrate 4800 bps not supported\n"),
            std::string::npos);
  EXPECT_NE(session.run_command("setenv baudrate").find("## Baudrate may not be deleted\n"), std::string::npos);
  EXPECT_NEAR(session.board().console().baud_rate(), 115200, 1000);

  // The prompt doesn't return until ENTER arrives at the new speed, so run_command can't be used
  // here. What is typed before ENTER must not end up in the next command.
  session.type("setenv baudrate 57600\r");
  session.expect("## Switch baudrate to 57600 bps and press ENTER ...\r\n");
  session.type("noise\r");
  session.expect(Session::kPrompt);
  EXPECT_NEAR(session.board().console().baud_rate(), 57600, 500);
  EXPECT_EQ(session.run_command("printenv baudrate"), "baudrate=57600\n");
}

TEST(Console, SurvivesDamagedCharacters) {
  Session session = Session::booted();
  // The damage hits the byte sent by the empty command, so the echo after it shows that reception
  // has recovered.
  session.board().console().damage_next_byte(simboard::Usart::kFraming);
  session.run_command("");
  EXPECT_EQ(session.run_command("echo alive"), "alive\n");
}

TEST(Console, LogMessagesAndPeriodicFunctions) {
  Session session = Session::booted();
  session.run_ok("log format all");
  EXPECT_EQ(session.run_ok("log rec serial warning file.c 12 probe hello"),
            "WARNING.serial,file.c:12-               probe() hello\n");
  session.run_ok("log format default");

  EXPECT_EQ(session.run_ok("cyclic demo 1000 10"), "Registered function \"cyclic_demo\" to be executed all 1000ms\n");
  // About 20 runs happen in 20 seconds. One run more or less shifts the frequency by 0.05, which
  // the tolerance of 0.1 covers.
  session.run_ok("sleep 20");
  unsigned long long cpu_time;
  double frequency;
  ASSERT_EQ(std::sscanf(session.run_ok("cyclic list").c_str(),
                        "function: cyclic_demo, cpu-time: %llu us, frequency: %lf times/s", &cpu_time, &frequency),
            2);
  EXPECT_NEAR(frequency, 1, 0.1);
}

TEST(StandaloneProgram, CallsTheLoaderByTableAndByNumber) {
  // Must be the address that the go command below spells out in hexadecimal.
  constexpr uint64_t kAddress = 0x90000000;
  Session session = Session::booted();
  session.write_memory(kAddress, simboard::read_file(BUILD_DIRECTORY "/hello.bin"));
  EXPECT_EQ(session.run_ok("go 90000000 first second"),
            "## Starting application at 0x90000000 ...\n"
            "Hello from a program for version 9, running on version 9\n"
            "argument 1: first\n"
            "argument 2: second\n"
            "Hello through a numbered call\n"
            "1024 MiB of memory at 0x80000000\n"
            "## Application terminated, rc = 0x0\n");
  // The variable is set by the program, so it shows that changes to the environment outlast it.
  EXPECT_EQ(session.run_command("printenv hello"), "hello=done\n");
}

}  // namespace

}  // namespace tarn
