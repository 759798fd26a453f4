// Makes signed FIT images with a key of their own, and boards that have the key in their device tree.
#pragma once

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <map>
#include <memory>
#include <string>
#include <unistd.h>
#include <vector>

#include "simboard/media/cards/sd_card.h"
#include "simboard/soc/system/tamp.h"
#include "tests/board/session.h"

namespace tarn {

class SignedImages : public testing::Test {
 protected:
  // All tests of a process share the key, because generating it takes long.
  explicit SignedImages(const std::string &kind_of_key = "") {
    static std::map<std::string, std::string> keys;
    std::filesystem::create_directory(folder_);
    std::string &key = keys[kind_of_key];
    if (key.empty()) key = tool("openssl genrsa " + kind_of_key + " 2048 2>/dev/null");
    write("key", key);
  }
  ~SignedImages() override { std::filesystem::remove_all(folder_); }

  std::string tool(const std::string &command) {
    FILE *pipe = popen(("cd " + folder_.string() + " && " + command).c_str(), "r");
    std::string output;
    for (int c; (c = fgetc(pipe)) != EOF;) output += char(c);
    EXPECT_EQ(pclose(pipe), 0) << command;
    return output;
  }
  std::string signer(const std::string &arguments) { return tool(SOURCE_DIRECTORY "/scripts/sign-image " + arguments); }
  void write(const std::string &name, const std::string &text) { std::ofstream{folder_ / name} << text; }

  Bytes control_tree(const std::string &required = "conf", const std::string &nodes = "") {
    tool("dtc -q -I dtb -O dts -o tree.dts " BUILD_DIRECTORY "/vexor-board.dtb");
    std::ofstream(folder_ / "tree.dts", std::ios::app)
        << "/ { " << nodes << " signature { " << signer("key key key sha256,rsa2048 'required = \"" + required + "\";'")
        << " }; };";
    tool("dtc -q -O dtb -o tree.dtb tree.dts");
    return simboard::read_file(folder_ / "tree.dtb");
  }

  struct Part {
    std::string name, properties, file;
  };
  // Returns a signed image of these parts with one configuration, "c", which contains the properties in `list`.
  Bytes image(const std::vector<Part> &parts, const std::string &list,
              const std::vector<std::string> &hashes = {"sha1", "sha256"}) {
    std::string images;
    for (const Part &part : parts) {
      images += part.name + " { data = /incbin/(\"" + part.file + "\"); " + part.properties;
      for (const std::string &algo : hashes) images += " hash-" + algo + " { algo = \"" + algo + "\"; };";
      images += " }; ";
    }
    write("image.dts", "/dts-v1/; / { description = \"\"; timestamp = <1>; images { " + images +
                           "}; configurations { default = \"c\"; c { " + list +
                           " signature-1 { algo = \"sha256,rsa2048\"; key-name-hint = \"key\"; }; }; }; };");
    tool("dtc -q -O dtb -o image image.dts");
    signer("sign image key");
    return simboard::read_file(folder_ / "image");
  }

  std::filesystem::path folder_ = std::filesystem::temp_directory_path() / ("q-tarn-fit-" + std::to_string(getpid()));
};

// Boards that run only their secure boot command, "bootm". The variable "preboot" may load anything before that: here,
// it runs commands that a test writes to memory. It uses "printenv -e" to start UEFI's services first, so that the
// saved state already includes this slow step.
class SecuredBoards : public SignedImages {
 protected:
  using SignedImages::SignedImages;
  static constexpr char kSecured[] = "config { bootsecure = <1>; bootcmd = \"bootm\"; };";

  // Returns the state of a board that hasn't loaded anything yet. To continue, it needs commands from give_commands().
  std::shared_ptr<Session::Saved> before_loading(const Bytes &tree) {
    static std::map<Bytes, std::shared_ptr<Session::Saved>> boards;
    std::shared_ptr<Session::Saved> &board = boards[tree];
    if (!board) {
      Session session{options(tree),
                      [&](Board &board) { board.sd_slot().insert(std::make_shared<simboard::SdCard>(settings())); }};
      session.expect(kWaits);
      board = session.save();
    }
    return board;
  }
  static void give_commands(Session &session, const std::string &commands) {
    session.write_memory(kCommands, "commands=" + commands + "\n" + '\0');
  }

 private:
  static constexpr uint32_t kCommands = 0xa0000000;
  static constexpr char kWaits[] = "waits for commands";

  static const simboard::Image &settings() {
    static const simboard::Image image = [] {
      Session session = Session::booted(options({}));
      auto card = std::make_shared<simboard::SdCard>(simboard::Image(16 << 20));
      session.board().sd_slot().insert(card);
      session.run_ok("setenv preboot 'printenv -e -n none; echo " + std::string{kWaits} +
                     "; env import -t a0000000 1000 commands; run commands'; saveenv");
      return card->image();
    }();
    return image;
  }
  static BoardOptions options(const Bytes &tree) {
    constexpr uint32_t kFromSdCard = 0x1100;
    return {.tree = tree, .presets = {{simboard::Tamp::kBase + simboard::Tamp::kBootContext, kFromSdCard}}};
  }
};

}  // namespace tarn
