// Watchdogs: the loader services them whatever it is doing.
#include "tests/board/patient_watchdog.h"
#include "tests/board/session.h"

namespace tarn {

namespace {

// Checks in virtual time that the loader services watchdogs while it works, idles or runs a shell
// loop, and that a hang still ends in a reset. The first test adds a watchdog before power-on and
// reads the longest wait it has recorded; the other two use the SoC's own watchdog and count
// resets. The recorded maximum is cleared before each measurement, so a failure points at one
// command.
TEST(WatchdogTest, IsServedDuringLongCommands) {
  PatientWatchdog *watchdog = nullptr;
  Session session({.tree = board_tree_with(kPatientWatchdogNode)},
                  [&](Board &board) { watchdog = PatientWatchdog::join(board); });
  session.boot_to_prompt();

  auto packed = [&](const std::string &module, const std::string &arguments) {
    return output_of("python3 -c 'import sys, " + module + "; sys.stdout.buffer.write(" + module +
                     ".compress(bytes(1 << 24)" + arguments + "))'");
  };
  // Each unpacks to 16 MiB of zeros (1 << 24 bytes).
  std::string gzip = packed("gzip", ""), lzma = packed("lzma", ", format=lzma.FORMAT_ALONE");
  session.write_memory(0x90000000, gzip);
  session.write_memory(0x91000000, lzma);

  for (const char *command :
       {"sleep 3", "crc32 94000000 2000000", "unzip 90000000 94000000", "lzmadec 91000000 94000000",
        "mtest 94000000 94800000 0 1", "cp.b 94000000 98000000 2000000", "mw.b 94000000 5a 1000000",
        "random 94000000 1000000", "cmp.l 94000000 94000000 400000", "md.b 94000000 4000"}) {
    watchdog->longest_wait = 0;
    session.run_command(command);
    EXPECT_LT(watchdog->longest_wait, 20 * simboard::kMillisecond) << command;
  }
  watchdog->longest_wait = 0;
  session.run_for(5 * kSecond);  // at the prompt
  session.type("while true; do true; done\r");
  session.run_for(kSecond / 10);
  session.type("\x03");
  session.expect(Session::kPrompt);
  EXPECT_LT(watchdog->longest_wait, 20 * simboard::kMillisecond);
  // With a wait of 0, nothing would have been recorded, and the upper limits would prove nothing.
  EXPECT_GT(watchdog->longest_wait, 0u);
}

// The SoC's own watchdog, which can't be stopped once it runs.
TEST(WatchdogTest, ResetsABoardThatHangs) {
  // The device tree asks for 40 seconds, but the watchdog's longest time-out is 32 seconds.
  Session session({.tree = board_tree_with(
                       "soc@0 { bus@42080000 { watchdog@44010000 { q-tarn,autostart; timeout-sec = <40>; }; }; };")});
  session.boot_to_prompt();
  EXPECT_NE(session.transcript().find("WDT:   Started watchdog@44010000 with servicing every 1000ms (40s timeout)"),
            std::string::npos);
  session.run_for(100 * kSecond);
  session.run_ok("sleep 100", 200 * kSecond);
  EXPECT_EQ(session.resets(), 0u);

  const uint32_t program[] = {0xd53be020, 0x17ffffff};  // reads the time in an endless loop
  session.write_memory(0x90000000, std::as_bytes(std::span(program)));
  session.type("go 90000000\r");
  // With servicing every second, the last one can be 1 second old when the program starts, so the
  // reset may come after 32 - 1 = 31 seconds, but not sooner.
  EXPECT_EQ(session.run_to_end(31 * kSecond), Session::End::kStillRunning);
  EXPECT_EQ(session.run_to_end(5 * kSecond), Session::End::kReset);
}

TEST(WatchdogTest, AWatchdogThatIsAlreadyRunningIsServiced) {
  Session session({.presets = {{0x44010000, 0xcccc}}});  // started by an earlier boot stage
  session.boot_to_prompt();
  // This is over three times the longest time-out of 32 seconds.
  session.run_for(100 * kSecond);
  EXPECT_EQ(session.resets(), 0u);
}

}  // namespace

}  // namespace tarn
