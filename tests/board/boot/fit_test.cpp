// A signed FIT image on the board, whose processor has instructions for the digests; the unit tests run the plain code.
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "tests/board/session.h"

namespace tarn {
namespace {

namespace fs = std::filesystem;

class SignedScript : public testing::Test {
 protected:
  SignedScript() {
    fs::create_directory(folder_);
    tool("openssl genrsa -out key 2048 2>/dev/null");
  }
  ~SignedScript() override { fs::remove_all(folder_); }

  std::string tool(const std::string &command) {
    FILE *pipe = popen(("cd " + folder_.string() + " && " + command).c_str(), "r");
    std::string output;
    for (int c; (c = fgetc(pipe)) != EOF;) output += char(c);
    EXPECT_EQ(pclose(pipe), 0) << command;
    return output;
  }
  std::string signer(const std::string &arguments) {
    return tool("python3 " SOURCE_DIRECTORY "/tests/fit_signer.py " + arguments);
  }
  void write(const std::string &name, const std::string &text) { std::ofstream{folder_ / name} << text; }

  Bytes control_tree(const std::string &required = "conf") {
    tool("dtc -q -I dtb -O dts -o tree.dts " BUILD_DIRECTORY "/vexor-board.dtb");
    std::ofstream(folder_ / "tree.dts", std::ios::app)
        << "/ { signature { " << signer("key key key sha256,rsa2048 'required = \"" + required + "\";'") << " }; };";
    tool("dtc -q -O dtb -o tree.dtb tree.dts");
    return simboard::read_file(folder_ / "tree.dtb");
  }

  Bytes image(const std::string &script) {
    write("script", script);
    auto hash = [&](const std::string &algo) {
      return "hash-" + algo + " { algo = \"" + algo + "\"; value = [" +
             tool("openssl dgst -r -" + algo + " script | cut -d' ' -f1") + "]; };";
    };
    const std::string nodes[] = {"/", "/configurations/c", "/images/s", "/images/s/hash-sha1", "/images/s/hash-sha256"};
    std::string hashed, signed_nodes;
    for (const std::string &node : nodes) {
      hashed += (hashed.empty() ? "\"" : ", \"") + node + "\"";
      signed_nodes += " " + node;
    }
    write("image.dts",
          "/dts-v1/; / { description = \"\"; timestamp = <1>; images { s { type = \"script\"; data = "
          "/incbin/(\"script\"); " +
              hash("sha1") + hash("sha256") +
              " }; }; configurations { default = \"c\"; c { script = \"s\"; "
              "signature-1 { algo = \"sha256,rsa2048\"; key-name-hint = \"key\"; hashed-nodes = " +
              hashed + "; hashed-strings = <0 0>; value = [" + std::string(512, '0') + "]; }; }; }; };");
    tool("dtc -q -O dtb -o image image.dts");
    signer("sign image key sha256 /configurations/c/signature-1" + signed_nodes);
    return simboard::read_file(folder_ / "image");
  }

  fs::path folder_ = fs::temp_directory_path() / ("q-tarn-fit-" + std::to_string(getpid()));
};

TEST_F(SignedScript, RunsOnlyUnchanged) {
  Bytes fit = image("echo the script runs\n#" + std::string(100'000, 'x') + "\n");
  Session session{{.tree = control_tree()}};
  session.boot_to_prompt();
  session.write_memory(0x90000000, fit);
  std::string output = session.run_command("source 90000000#c");
  EXPECT_NE(output.find("sha256,rsa2048:key+ sha1+ sha256+ "), output.npos) << output;
  EXPECT_NE(output.find("the script runs\n"), output.npos) << output;
  output = session.run_ok("iminfo 90000000");
  EXPECT_NE(output.find("Image 0 (s)"), output.npos) << output;

  // One letter of the script, then also its hash.
  std::string_view text{reinterpret_cast<char *>(fit.data()), fit.size()};
  fit[text.find("runs")] = std::byte{'R'};
  session.write_memory(0x90000000, fit);
  output = session.run_command("source 90000000#c");
  EXPECT_NE(output.find("Bad hash value for 'hash-sha1'"), output.npos) << output;
  fit[text.find("sha256")] = std::byte{'S'};
  session.write_memory(0x90000000, fit);
  output = session.run_command("source 90000000#c");
  EXPECT_NE(output.find("Verification failed"), output.npos) << output;
}

// Without a script in the configuration, the default image takes its place, which nobody has signed.
TEST_F(SignedScript, NoUnsignedOneTakesItsPlace) {
  write("image.dts", R"(/dts-v1/; / { description = ""; timestamp = <1>; images { default = "s";
      s { type = "script"; data = "echo the script runs"; }; }; };)");
  tool("dtc -q -O dtb -o image image.dts");
  for (bool keys : {false, true}) {
    Session session{keys ? BoardOptions{.tree = control_tree()} : BoardOptions{}};
    session.boot_to_prompt();
    session.write_memory(0x90000000, simboard::read_file(folder_ / "image"));
    std::string output = session.run_command("source 90000000");
    EXPECT_EQ(output.find("the script runs\n") == output.npos, keys) << output;
  }
}

// An update for the flash, with a piece that is signed, one that is not, and one that was changed afterwards.
TEST_F(SignedScript, UpdatesReachTheFlashOnlyWhenSigned) {
  const std::string content = "new firmware " + std::string(300'000, 'n');
  write("content", content);
  tool("openssl dgst -sha256 -binary -out hash content; openssl dgst -sha256 -sign key -out signature content");
  write("changed", "N" + content.substr(1));
  auto piece = [](const std::string &name, const std::string &data, const char *load, bool is_signed) {
    return name + " { type = \"firmware\"; compression = \"none\"; load = <" + load + ">; data = /incbin/(\"" + data +
           "\"); hash-1 { algo = \"sha256\"; value = /incbin/(\"hash\"); }; " +
           (is_signed ? "signature-1 { algo = \"sha256,rsa2048\"; key-name-hint = \"key\"; "
                        "value = /incbin/(\"signature\"); }; "
                      : "") +
           "};";
  };
  write("image.dts", "/dts-v1/; / { description = \"\"; timestamp = <1>; images { " +
                         piece("unsigned", "content", "0x60100000", false) +
                         piece("changed", "changed", "0x60200000", true) +
                         piece("good", "content", "0x60300000", true) + " }; };");
  tool("dtc -q -O dtb -o image image.dts");

  Session session{{.tree = control_tree("image"), .hyperflash = true}};
  session.boot_to_prompt();
  simboard::Image &flash = session.board().octal1.hyperflash()->image();
  Bytes expected(flash.size()), now(flash.size());
  flash.read(0, expected);
  std::ranges::copy(std::as_bytes(std::span(content)), expected.begin() + 0x300000);
  session.write_memory(0x90000000, simboard::read_file(folder_ / "image"));
  std::string output = session.run_command("dfu tftp 90000000; echo result $?");
  EXPECT_NE(output.find("Processing update 'unsigned' :Failed to verify"), output.npos) << output;
  EXPECT_NE(output.find("result 1\n"), output.npos) << output;
  flash.read(0, now);
  EXPECT_TRUE(now == expected) << output << std::ranges::mismatch(now, expected).in1 - now.begin();
}

}  // namespace
}  // namespace tarn
