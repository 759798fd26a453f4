// The program "simboard" as its users see it: exit codes, files, and a console that can be piped into.
#include <gtest/gtest.h>
#include <sys/wait.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

namespace {

class ProgramTest : public testing::Test {
 protected:
  void SetUp() override {
    std::string name = std::filesystem::temp_directory_path() / "simboard-XXXXXX";
    folder = mkdtemp(name.data());
  }
  void TearDown() override { std::filesystem::remove_all(folder); }

  int run(const std::string &arguments, const std::string &input = "") {
    std::ofstream(folder / "in", std::ios::binary) << input;
    std::string command = "cd " + folder.string() + " && cat in | " BUILD_DIRECTORY "/simboard " + arguments + " > out 2> err";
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
  EXPECT_EQ(run("--limit 0.001"), 3);
  EXPECT_EQ(run("--ram 100M"), 1);
  EXPECT_NE(file("err").find("512M to 4G"), std::string::npos);
  EXPECT_EQ(run("", "\n\n"), 0) << "input at its end, nothing more to do";
  EXPECT_EQ(run("--image in --limit 60", "no program"), 1);
  for (const char *option : {"--dump 0x80000000,4,", "--stats ", "--trace ", "--profile "}) {
    EXPECT_EQ(run(std::string(option) + "missing/file", "\n\n"), 1);
    EXPECT_NE(file("err").find("cannot write missing/file"), std::string::npos);
  }
}

TEST_F(ProgramTest, NothingPipedInIsLost) {
  std::string input = "\n\n", expected;
  for (int i = 0; i < 400; i++) {
    std::string text = "line-" + std::to_string(i) + "-" + std::string(60, char('a' + i % 26));
    input += "echo " + text + "\n";
    expected += text;
  }
  // Commands that look for Ctrl-C while they run, and one that outlasts the input.
  input += "help\nreset\n\nmd 90000000 400\nsleep 2\necho line-woken\nsleep 20; echo line-last\n";
  expected += "line-wokenline-last";
  ASSERT_EQ(run("--limit 600", input), 0);
  std::string out = file("out"), printed;
  for (size_t at = 0; (at = out.find("\nline-", at)) != std::string::npos;) {
    size_t end = out.find('\r', ++at);
    printed += out.substr(at, end - at);
  }
  EXPECT_EQ(printed, expected);
}

TEST_F(ProgramTest, LoadsAndDumpsMemoryAndCountsInstructions) {
  std::ofstream(folder / "data") << "from the host";
  ASSERT_EQ(run("--load data@0x90000000 --dump 0x90000000,26,dumped --stats stats --limit 60",
                "\n\ncp.b 90000000 9000000d d\npoweroff\n"),
            0);
  EXPECT_EQ(file("dumped"), "from the hostfrom the host");
  std::string stats = file("stats");
  for (const char *point : {"\nentry\t", "\nconsole ready\t", "\nprompt\t"})
    EXPECT_NE(stats.find(point), std::string::npos) << stats;
}

}  // namespace
