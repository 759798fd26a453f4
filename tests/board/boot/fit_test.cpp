// Signed FIT images on the board, where hashes use the processor's instructions; the unit tests run the portable code.
#include <algorithm>

#include "tests/board/boot/signed_images.h"
#include "tests/images.h"

namespace tarn {
namespace {

namespace fs = std::filesystem;

class SignedScript : public SignedImages {
 protected:
  using SignedImages::image;
  Bytes image(const std::string &script) {
    write("script", script);
    return image({{"s", "type = \"script\";", "script"}}, "script = \"s\";");
  }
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
  session.run_ok("fdt addr 90000000; fdt checksign");

  // Change one letter of the script, then also one in the name of a hash node.
  std::string_view text{reinterpret_cast<char *>(fit.data()), fit.size()};
  fit[text.find("runs")] = std::byte{'R'};
  session.write_memory(0x90000000, fit);
  output = session.run_command("source 90000000#c");
  EXPECT_NE(output.find("Bad hash value for 'hash-sha1'"), output.npos) << output;
  EXPECT_NE(session.run_command("imxtract 90000000 s a0000000").find("Bad Data Hash\n"), output.npos);
  fit[text.find("sha256")] = std::byte{'S'};
  session.write_memory(0x90000000, fit);
  output = session.run_command("source 90000000#c");
  EXPECT_NE(output.find("Verification failed"), output.npos) << output;
  EXPECT_EQ(session.run_command("fdt checksign && echo accepted").find("accepted"), output.npos);
}

// Without a script in the configuration, the default image is run. No signature covers that, so boards with a key
// reject it.
TEST_F(SignedScript, IsRequiredIfTheBoardHasAKey) {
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

// An update for the flash memory, with a piece that isn't signed, one that was changed after signing, and an intact
// one.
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

class OnlySigned : public SecuredBoards {
 protected:
  static constexpr uint32_t kFit = 0x90000000, kUefiFit = 0x91000000, kKernel = 0x92000000, kRamdisk = 0x93000000,
                            kTree = 0x94000000, kScript = 0x95000000;

  OnlySigned() {
    fs::copy_file(GUEST_PROGRAMS "/kernel.bin", folder_ / "kernel");
    fs::copy_file(BUILD_DIRECTORY "/vexor-board.dtb", folder_ / "board");
    write("script", "echo the script runs");
    const std::string kernel =
                          "type = \"kernel\"; arch = \"arm64\"; os = \"linux\"; compression = \"none\"; "
                          "load = <0xa8000000>; entry = <0xa8000000>;",
                      tree = "type = \"flat_dt\"; arch = \"arm64\"; compression = \"none\";";
    fit_ = image({{"k", kernel, "kernel"}, {"t", tree, "board"}, {"s", "type = \"script\";", "script"}},
                 "kernel = \"k\"; fdt = \"t\"; script = \"s\";");
    fs::copy_file(GUEST_PROGRAMS "/program.bin", folder_ / "program");
    uefi_fit_ = image({{"p",
                        "type = \"kernel\"; arch = \"arm64\"; os = \"efi\"; compression = \"none\"; "
                        "load = <0xa8000000>; entry = <0xa8000000>;",
                        "program"}},
                      "kernel = \"p\";");
  }

  // Returns what the board prints until it starts a system or stops permanently.
  std::string start(const Bytes &tree, const std::string &commands) {
    Session session{before_loading(tree)};
    auto text_of = [&](const char *name) {
      const Bytes bytes = simboard::read_file(folder_ / name);
      return std::string{reinterpret_cast<const char *>(bytes.data()), bytes.size()};
    };
    session.write_memory(kFit, fit_);
    session.write_memory(kUefiFit, uefi_fit_);
    session.write_memory(kKernel, LegacyImage{.load = 0xa8000000, .entry = 0xa8000000}.with(text_of("kernel")));
    session.write_memory(kRamdisk, LegacyImage{.type = 3}.with("a ramdisk"));
    session.write_memory(kTree, text_of("board"));
    session.write_memory(kScript, LegacyImage{.type = 6}.with(several_files({text_of("script")})));
    give_commands(session, commands);
    std::string output;
    while (session.run_to_end(kSecond / 10) == Session::End::kStillRunning &&
           session.transcript().find("Please RESET") == std::string::npos && session.board().clock.now() < 60 * kSecond)
      continue;
    output = session.transcript();
    std::erase(output, '\r');
    return output;
  }

  Bytes fit_, uefi_fit_;
};

constexpr char kStarts[] = "Starting kernel ...\n", kRefuses[] = "This board starts only signed FIT images",
               kScriptRuns[] = "the script runs\n";

TEST_F(OnlySigned, UnsignedSystemsAndScriptsAreRejected) {
  const Bytes tree = control_tree("conf", kSecured);
  const struct {
    const char *commands, *expected;
  } cases[] = {
      {"setenv loadaddr 90000000", kStarts},  // the secure boot command then starts it
      {"bootm 90000000 - $fdtcontroladdr", kStarts},
      {"source 90000000", kScriptRuns},
      {"setenv loadaddr 92000000", kRefuses},
      {"setenv autostart yes; bootm 92000000 - $fdtcontroladdr", kRefuses},
      // These commands run as "preboot", which is one of the board's own settings. Those may name any ramdisk and tree,
      // and may start a raw kernel, which can't be signed.
      {"bootm 90000000 93000000 94000000", kStarts},
      {"booti 92000040 - $fdtcontroladdr", kStarts},
      {"bootm 91000000", "## Transferring control to EFI"},
      {"bootm 90000000:k - $fdtcontroladdr", "Can't use 'k' by itself: this board requires a signed configuration\n"},
      {"source 95000000", "This board runs only scripts from signed FIT images\n"},
      {"source 90000000:s", "Can't run a script by itself: this board requires a signed configuration\n"},
  };
  for (auto [commands, expected] : cases) {
    SCOPED_TRACE(commands);
    const std::string output = start(tree, commands);
    EXPECT_NE(output.find(expected), output.npos) << output;
    EXPECT_EQ(output.find(kStarts) != output.npos, expected == kStarts) << output;
    EXPECT_EQ(output.find(kScriptRuns) != output.npos, expected == kScriptRuns) << output;
  }
  // A key that is only required for images has the same effect.
  EXPECT_NE(start(control_tree("image", kSecured), "setenv loadaddr 92000000").find(kRefuses), std::string::npos);

  // The checks can't be switched off.
  std::string_view text{reinterpret_cast<char *>(fit_.data()), fit_.size()};
  fit_[text.find("the script")] = std::byte{'T'};
  const std::string output = start(tree, "setenv verify no; source 90000000");
  EXPECT_NE(output.find("Bad Data Hash\n"), output.npos) << output;
}

// Legacy images, and images that are selected by their own name, are only rejected by boards that have both a required
// key and no prompt. Each of these boards meets just one of the two conditions.
TEST_F(OnlySigned, BoardsWithAPromptOrWithoutAKeyStartEverything) {
  const Bytes trees[] = {control_tree("none", kSecured), control_tree("conf")};
  for (const Bytes &tree : trees) {
    const std::string output = start(tree, "source 95000000; source 90000000:s; bootm 92000000 93000000 94000000");
    EXPECT_NE(output.find(kStarts), output.npos) << output;
    EXPECT_NE(output.find(kScriptRuns), output.rfind(kScriptRuns)) << output;
  }
}

}  // namespace
}  // namespace tarn
