// Programs that overlap the usual address of the device tree, and missing device trees.
#include "tests/board/efi/system_partition.h"
#include "tests/board/net/served_folder.h"

namespace tarn {
namespace {

class LargeProgram : public testing::Test {
 protected:
  // The program is so large that it extends far beyond the usual address of the tree.
  LargeProgram() {
    card_.run("cp " GUEST_PROGRAMS "/program.bin program && truncate -s 300K program");
    card_.run("echo '/dts-v1/; / { model = \"from the same place\"; };' | dtc -O dtb -o tree");
    session_.run_ok("setenv kernel_addr_r 90000000; setenv fdt_addr_r 90010000; setenv fdtfile board.dtb");
  }

  // Starts the program with "bootflow scan". Returns the model in the device tree that the program was given.
  std::string model_after_scan(const std::string &device) {
    const std::string output = session_.run_command("setenv boot_targets " + device + "; bootflow scan", 600 * kSecond);
    EXPECT_NE(output.find("## Application failed, r = 42"), output.npos) << output;
    const std::string tables = session_.run_ok("efidebug tables");
    const size_t line = tables.rfind('\n', tables.find("b1b621d5"));
    session_.run_ok("fdt addr " + tables.substr(line + 1, 16));
    return session_.run_ok("fdt print / model");
  }

  SystemPartition card_;
  Session session_ = Session::booted();
};

TEST_F(LargeProgram, GetsItsTreeFromTheCard) {
  card_.put("program", "/efi/boot/bootaa64.efi");
  card_.put("tree", "/dtb/board.dtb");
  session_.board().sd_slot().insert(std::make_shared<simboard::SdCard>(
      simboard::Image(card_.folder + "/card", simboard::Image::Changes::kKeptInMemory)));
  for (const char *place : {"90010000", "0", "200000000"}) {
    session_.run_ok(std::string{"setenv fdt_addr_r "} + place);
    EXPECT_EQ(model_after_scan("mmc0"), "model = \"from the same place\"\n") << place;
  }
}

TEST_F(LargeProgram, GetsItsTreeFromTheNetworkOrFromTheLoader) {
  ServedFolder folder;
  std::filesystem::copy_file(card_.folder + "/program", folder.path() / "program.efi");
  session_.board().ethernet.plug_into(folder.network("program.efi"));
  EXPECT_EQ(model_after_scan("dhcp"), "model = \"Vaskel tessaro_vexor2 module\"\n");
  create_directories(folder.path() / "dtb");
  std::filesystem::copy_file(card_.folder + "/tree", folder.path() / "dtb/board.dtb");
  EXPECT_EQ(model_after_scan("dhcp"), "model = \"from the same place\"\n");
}

}  // namespace
}  // namespace tarn
