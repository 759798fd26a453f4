// The program "simboard" as its users see it: exit codes, files, and a console that can be piped into.
#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <poll.h>
#include <string>
#include <termios.h>
#include <unistd.h>

#include <gtest/gtest.h>
#include <pty.h>
#include <sys/wait.h>
#include <utmp.h>

namespace {

// Runs the built program as a separate process and judges it by its exit code, its output and the
// files it leaves. run() works in a temporary folder of its own for each test, pipes the given
// text into the simulated console and keeps both output streams there for file() to read.
// Arguments can therefore name files by their bare names. The last test uses a pseudoterminal
// instead of a pipe, because it checks how the terminal's settings are changed and put back.
class ProgramTest : public testing::Test {
 protected:
  void SetUp() override {
    std::string name = std::filesystem::temp_directory_path() / "simboard-XXXXXX";
    // mkdtemp() replaces the six X in `name` itself, so the string has to be writable.
    folder = mkdtemp(name.data());
  }
  void TearDown() override { std::filesystem::remove_all(folder); }

  int run(const std::string &arguments, const std::string &input = "") {
    // The input goes through a file, so the shell never sees text such as ${fdtcontroladdr}, which
    // is meant for the loader. Each run overwrites `in`, `out` and `err`.
    std::ofstream(folder / "in", std::ios::binary) << input;
    std::string command =
        "cd " + folder.string() + " && cat in | " BUILD_DIRECTORY "/simboard " + arguments + " > out 2> err";
    // The shell reports the status of the last command in the pipe, which is simboard and not cat.
    return WEXITSTATUS(std::system(command.c_str()));
  }
  std::string file(const std::string &name) const {
    std::ifstream in(folder / name, std::ios::binary);
    return {std::istreambuf_iterator<char>(in), {}};
  }
  std::filesystem::path folder;
};

TEST_F(ProgramTest, ExitCodesTellHowItEnded) {
  EXPECT_EQ(run("--limit 60", "\n\npoweroff\n"), 0);
  EXPECT_EQ(run("--no-reboot --limit 60", "\n\nreset\n"), 2);
  // The minimum that the loader accepts as a kernel.
  EXPECT_EQ(run("--limit 60", "\n\nmw 90000038 644d5241\nbooti 90000000 - ${fdtcontroladdr}\n"), 0);
  EXPECT_NE(file("err").find("the loader has handed over"), std::string::npos);
  EXPECT_EQ(run("--limit 0.001"), 3);
  // These four bytes are the magic number that opens a device tree, with nothing behind it.
  std::ofstream(folder / "damaged") << "\xd0\x0d\xfe\xed";
  EXPECT_EQ(run("--dtb damaged --limit 600", "\n\nversion\n"), 3);
  EXPECT_NE(file("err").find("the firmware hangs"), std::string::npos) << "although there is unread input";
  EXPECT_EQ(run("--ram 100M"), 1);
  EXPECT_NE(file("err").find("512M to 4G"), std::string::npos);
  EXPECT_EQ(run("", "\n\n"), 0) << "the input has ended, and the loader is idle";
  // `in` is the file that run() writes, so the image consists of the words "no program".
  EXPECT_EQ(run("--image in --limit 60", "no program"), 1);
  for (const char *option : {"--dump 0x80000000,4,", "--stats ", "--trace ", "--profile "}) {
    EXPECT_EQ(run(std::string(option) + "missing/file", "\n\n"), 1);
    EXPECT_NE(file("err").find("cannot write missing/file"), std::string::npos);
  }
}

TEST_F(ProgramTest, CardsKeepWhatIsWrittenUntilThePowerGoes) {
  // The temporary stream creates the file, and resize_file() fills it up to 1 MiB with zeros, so
  // every 'A' counted later was written by the firmware.
  std::filesystem::resize_file((std::ofstream(folder / "card"), folder / "card"), 1 << 20);
  // Fills 0x1000 bytes with 0x41, the letter A, which makes exactly the 8 blocks of 512 bytes that
  // are written to the card.
  std::string write = "\n\nmw.b 90000000 41 1000\nmmc dev DEV\nmmc write 90000000 0 8\n";
  auto stored = [&] {
    std::string card = file("card");
    return std::count(card.begin(), card.end(), 'A');
  };
  // The power goes after three blocks, and just these must be in the file. replace() changes
  // `write` itself, which is why the next run looks for "dev 0".
  EXPECT_EQ(run("--limit 60 --power-cut 3 --sd card", write.replace(write.find("DEV"), 3, "0")), 5);
  EXPECT_EQ(stored(), 3 * 512);
  EXPECT_EQ(run("--limit 60 --emmc card", write.replace(write.find("dev 0"), 5, "dev 1")), 0);
  EXPECT_EQ(stored(), 8 * 512);
  EXPECT_EQ(run("--sd nothing"), 1);
  EXPECT_NE(file("err").find("nothing"), std::string::npos);
}

TEST_F(ProgramTest, ScreenshotsShowTheDisplay) {
  for (std::string name : {"picture.png", "picture.ppm"}) {
    EXPECT_EQ(run("--limit 60 --panel otm8009a --screenshot " + name, "\n\nlcdputs hello\npoweroff\n"), 0);
    EXPECT_EQ(file("err"), "");
    // %k is the number of different colors. A picture without any text would have just one.
    std::system(
        ("cd " + folder.string() + " && /usr/bin/convert " + name + " -format '%wx%h %k' info: > size").c_str());
    EXPECT_EQ(file("size"), "480x800 2") << "black on white";
  }
  EXPECT_EQ(run("--panel tube"), 1);
}

TEST_F(ProgramTest, NothingPipedInIsLost) {
  // The 400 commands below make almost 30,000 bytes, all piped in without waiting for prompts.
  std::string input = "\n\n", expected;
  for (int i = 0; i < 400; i++) {
    std::string text = "line-" + std::to_string(i) + "-" + std::string(60, char('a' + i % 26));
    input += "echo " + text + "\n";
    expected += text;
  }
  // Commands that check for Ctrl-C while they run must not swallow other input. The last command runs longer than there
  // is input.
  input += "help\nreset\n\nmd 90000000 400\nsleep 2\necho line-woken\nsleep 20; echo line-last\n";
  expected += "line-wokenline-last";
  ASSERT_EQ(run("--limit 600", input), 0);
  std::string out = file("out"), printed;
  // The console also echoes the commands, but there "echo " or a prompt comes before the text.
  // Only what a command prints starts a line with "line-".
  for (size_t at = 0; (at = out.find("\nline-", at)) != std::string::npos;) {
    size_t end = out.find('\r', ++at);
    printed += out.substr(at, end - at);
  }
  EXPECT_EQ(printed, expected);
}

TEST_F(ProgramTest, LoadsAndDumpsMemoryAndCountsInstructions) {
  // The text has 13 bytes, 0xd in the loader's notation. The copy lands right behind it at
  // 9000000d, so the dump of 26 bytes holds it twice.
  std::ofstream(folder / "data") << "from the host";
  ASSERT_EQ(run("--load data@0x90000000 --dump 0x90000000,26,dumped --stats stats --limit 60",
                "\n\ncp.b 90000000 9000000d d\npoweroff\n"),
            0);
  EXPECT_EQ(file("dumped"), "from the hostfrom the host");
  std::string stats = file("stats");
  for (const char *point : {"\nentry\t", "\nconsole ready\t", "\nprompt\t"})
    EXPECT_NE(stats.find(point), std::string::npos) << stats;
}

TEST_F(ProgramTest, BootFromOptionSetsTheBootDevice) {
  // The card holds only zeros: it becomes the boot device by being there, not by its contents.
  std::ofstream(folder / "card") << std::string(1 << 20, '\0');
  ASSERT_EQ(run("--limit 60 --sd card", "\n\necho from ${boot_device}${boot_instance}\npoweroff\n"), 0);
  EXPECT_NE(file("out").find("\nfrom mmc0"), std::string::npos);
  // The same card is still in its slot, but the option takes precedence.
  ASSERT_EQ(run("--limit 60 --sd card --boot-from nand", "\n\necho from ${boot_device}${boot_instance}\npoweroff\n"),
            0);
  EXPECT_NE(file("out").find("\nfrom nand0"), std::string::npos);
  EXPECT_EQ(run("--boot-from floppy"), 1);
}

TEST_F(ProgramTest, OptionsDescribeTheBoard) {
  ASSERT_EQ(run("--ram 2G --el 1 --dtb appended --reg 0x46010280=0x6000 --real-time --limit 60",
                "\n\nprintenv boot_device fdtcontroladdr\npoweroff\n"),
            0);
  std::string out = file("out");
  EXPECT_NE(out.find("2 GiB"), std::string::npos) << out;
  // No card or flash is given here, and no --boot-from.
  EXPECT_NE(out.find("boot_device=usb"), std::string::npos) << out;
  // Each mistake must be found before the firmware prints anything. run() gets no input here, so
  // `in` exists but is empty, and --load in@0 doesn't fail for want of a file.
  for (const char *wrong :
       {"--el 4", "--reg 1=2", "--reg 0x46010280", "--load in@0", "--load none@0x90000000", "--image .", "--dtb in",
        "--dump 0x90000000,0x80000000,x", "--limit soon", "--ram", "--nonsense"}) {
    EXPECT_EQ(run(wrong), 1) << wrong;
    EXPECT_TRUE(file("err").starts_with("simboard: ")) << wrong;
    EXPECT_EQ(file("out"), "") << wrong;
  }
  ASSERT_EQ(run("--help"), 0);
  std::system((SOURCE_DIRECTORY "/scripts/run --help > " + (folder / "shown").string()).c_str());
  // The script may show lines of its own first, so only the end has to match.
  EXPECT_TRUE(file("shown").ends_with("\n" + file("out"))) << "the script must show the same, even before a build";
}

// Returns what a program prints on its terminal up to `text`, or until it prints nothing for 20 seconds.
std::string read_until(int terminal, const std::string &text) {
  std::string shown;
  pollfd input{terminal, POLLIN, 0};
  // Reading single bytes leaves whatever follows `text` in the terminal for the next call.
  char byte;
  while (!shown.ends_with(text) && poll(&input, 1, 20000) > 0 && read(terminal, &byte, 1) == 1) shown.push_back(byte);
  return shown;
}

// Ctrl-] ends the program whatever the firmware is doing, and so does a signal. Both restore the terminal's settings.
TEST(TerminalTest, IsLeftAndRestored) {
  // 0 stands for leaving with Ctrl-] and is also the exit code expected then.
  for (int signal : {0, SIGTERM}) {
    int terminal, own_end;
    ASSERT_EQ(openpty(&terminal, &own_end, nullptr, nullptr, nullptr), 0);
    termios before, during, after;
    tcgetattr(own_end, &before);
    pid_t child = fork();
    if (!child) {
      // Makes the pseudoterminal the child's controlling terminal and its standard input, output
      // and error.
      login_tty(own_end);
      execl(BUILD_DIRECTORY "/simboard", "simboard", nullptr);
      // Reached only if the program can't be started. _exit() keeps the child from running the
      // test program's own cleanup.
      _exit(127);
    }
    // Once the first line has appeared, the program must have changed the terminal's settings,
    // which are read next.
    ASSERT_TRUE(read_until(terminal, "\n").ends_with("\n"));
    tcgetattr(own_end, &during);
    EXPECT_EQ(during.c_lflag & (ICANON | ECHO | ISIG), 0u);
    EXPECT_EQ(write(terminal, " ", 1), 1);  // typed early, since a busy machine may miss the countdown's second
    ASSERT_TRUE(read_until(terminal, "autoboot:  1 ").ends_with("autoboot:  1 "));
    read_until(terminal, "VEXOR> ");
    // This loader command never returns, so the program has to end while the firmware is busy.
    EXPECT_EQ(write(terminal, "loop 90000000 5\r", 16), 16);
    read_until(terminal, "5\r\n");
    if (signal) kill(child, signal);
    else EXPECT_EQ(write(terminal, "\x1d", 1), 1);
    int status;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    // With SIGTERM, the program must die of the signal itself: an ordinary exit wouldn't give 15
    // here.
    EXPECT_EQ(signal ? WTERMSIG(status) : WEXITSTATUS(status), signal);
    // The parent has kept `own_end` open, so the settings can still be read after the child is
    // gone.
    tcgetattr(own_end, &after);
    EXPECT_EQ(after.c_lflag, before.c_lflag);
    EXPECT_EQ(after.c_oflag, before.c_oflag);
    close(own_end);
    close(terminal);
  }
}

}  // namespace
