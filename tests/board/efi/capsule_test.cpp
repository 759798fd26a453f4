// Firmware updates by capsule on a board with two banks of firmware.
#include <cstring>
#include <fstream>

#include "simboard/soc/system/tamp.h"
#include "tests/board/efi/system_partition.h"
#include "tests/images.h"

namespace tarn {
namespace {

constexpr char kBanks[] =
    "--new=2:0:+1M --typecode=2:8a7a84a0-8387-40f6-ab41-a8b9a5a60d23 "
    "--new=3:0:+1M --typecode=3:8a7a84a0-8387-40f6-ab41-a8b9a5a60d23 --new=4:0:+1M";
constexpr size_t kFirstCopy = 41, kCopies = 2, kFirmwarePlace = 43;  // MiB
constexpr size_t kFlags = 21;  // the byte of a capsule that says whether its firmware is on trial

class Capsules : public testing::Test {
 protected:
  Capsules() {
    make("banks", "");
    for (size_t copy = 0; copy < kCopies; copy++)
      medium.run("dd if=made of=card conv=notrunc bs=1M seek=" + std::to_string(kFirstCopy + copy));
    BoardOptions options{.presets = {{simboard::Tamp::kBase + simboard::Tamp::kBootContext, 0x1100}}};
    options.tree = board_tree_with(R"(
        fwu-mdata { compatible = "q-tarn,fwu-mdata-gpt"; fwu-mdata-store = "/soc@0/bus@42080000/mmc@48220000"; };
        firmware-version { fip { image-type-id = "19d5df83-11b0-457b-be2c-7559c13142a5"; image-index = <1>;
                                 lowest-supported-version = <4>; }; };)");
    session = std::make_unique<Session>(options);
    medium.insert_into(*session);
  }
  std::string make(const std::string &kind, const std::string &what) {
    medium.run(SOURCE_DIRECTORY "/scripts/make-update " + kind + " made " + what);
    std::ifstream file{medium.folder + "/made", std::ios::binary};
    return {std::istreambuf_iterator<char>(file), {}};
  }
  // Returns a capsule whose firmware is on trial until it is accepted.
  std::string capsule(int version = 5) {
    medium.run("printf 'new firmware' > fip");
    return make("capsule", std::to_string(version) + " fip=fip");
  }
  void put(const std::string &name, const std::string &data) {
    std::ofstream{medium.folder + "/capsule", std::ios::binary} << data;
    medium.put("capsule", "/EFI/UpdateCapsule/" + name);
  }
  // Requests an update as an operating system does, and waits for the next start. Returns what the board has printed.
  std::string request_and_run() {
    session->run_ok("setenv dfu_alt_info 'mmc 0=fip part 0 4'");
    session->run_ok("env set -e -nv -bs -rt OsIndications =0x0000000000000004");
    session->run_ok("mw.l 460101c0 1");  // tells the next start that the earlier boot stage chose the new bank
    session->type("efidebug capsule disk-update\n");
    return wait_for_prompt();
  }
  void restart() {
    session->type("reset\n");
    wait_for_prompt();
  }
  std::string wait_for_prompt() {
    const std::string start = session->read_until("Hit any key");
    session->type(" ");
    return start + session->read_until(Session::kPrompt);
  }
  void has(const std::string &command, const std::string &text) {
    std::string output = session->run_command(command);
    EXPECT_NE(output.find(text), std::string::npos) << command << "\n" << output;
  }
  std::string update(const std::string &data) {
    session->write_memory(0x90000000, data);
    return session->run_command("efidebug capsule update 90000000");
  }
  SystemPartition medium{kBanks};
  std::unique_ptr<Session> session;
};

// Versions made from the date and time are too large.
TEST_F(Capsules, AVersionWithMoreThan32BitsLeavesNoFile) {
  medium.run("printf x > fip; ! " SOURCE_DIRECTORY "/scripts/make-update capsule new 202612281430 fip=fip 2> log");
  EXPECT_EQ(medium.tool("ls new 2> log2; cat log"), "make-update: the version 202612281430 doesn't fit into 32 bits\n");
}

TEST_F(Capsules, NewFirmwareIsInstalledAndOldIsRejected) {
  session->run_ok("setenv dfu_alt_info 'mmc 0=fip part 0 4'");
  std::string output = update(capsule(3));
  EXPECT_TRUE(output.starts_with("Firmware version 3 too low. Expecting >= 4. Aborting update\n")) << output;
  const std::string look = "dd if=now bs=1M count=1 skip=" + std::to_string(kFirmwarePlace) + " 2>log | head -c 12";
  EXPECT_EQ(medium.tool(look), std::string(12, 0));
  output = update(capsule());
  EXPECT_EQ(output.find("Cannot"), std::string::npos) << output;
  EXPECT_EQ(medium.tool(look), "new firmware");
  EXPECT_NE(session->run_command("efidebug capsule esrt").find("ESRT: fw_version=5\n"), std::string::npos);
  // The new firmware, in the bank that isn't running, isn't accepted yet, unless its capsule says that it needs no
  // acceptance.
  output = session->run_command("fwu_mdata_read");
  EXPECT_TRUE(output.find("Acceptance: yes\n") < output.find("Acceptance: no\n")) << output;
  std::string final = capsule();
  final[kFlags] = 0;
  update(final);
  output = session->run_command("fwu_mdata_read");
  EXPECT_EQ(output.find("Acceptance: no\n"), output.npos) << output;

  // After the card is repartitioned, other partitions occupy the metadata's former location. It must not be written.
  session->run_ok("gpt write mmc 0 'name=a,start=1M,size=40M;name=b,size=1M;name=c,size=1M;name=d,size=1M'");
  const std::string others = "dd if=now bs=1M count=2 skip=" + std::to_string(kFirstCopy) + " 2>log | sha256sum";
  const std::string before = medium.tool(others);
  has("efidebug capsule update 90000000", "Unable to get the FWU metadata partition\n");
  EXPECT_EQ(medium.tool(others), before);
}

TEST_F(Capsules, FilesOnTheDiskAreInstalledOnTrial) {
  put("b.cap", capsule());
  put("A.cap", capsule());
  put("._A.cap", "a note of macOS");
  medium.insert_into(*session);
  session->run_ok("efidebug boot add -b 1 System mmc 0:1 /EFI/system.efi; efidebug boot order 1");
  EXPECT_EQ(session->run_command("efidebug capsule disk-update"), "");  // not requested
  const std::string output = request_and_run();
  EXPECT_LT(output.find("Applying capsule A.cap succeeded."), output.find("Applying capsule b.cap succeeded."));
  EXPECT_EQ(medium.tool("mdir -b {} ::/EFI/UpdateCapsule"), "::/EFI/UpdateCapsule/._A.cap\n");
  has("efidebug capsule result", "CapsuleLast is Capsule0001\n");
  has("efidebug capsule result 0", "Capsule status: 0x0\n");

  // The new firmware is never accepted, so its fourth start activates the old one again.
  for (int start = 1; start <= 3; start++) {
    has("fwu_mdata_read", "\nactive_index: 0x1\n");
    has("echo $bootslot", "system1\n");  // tells scripts which bank is running
    has("efidebug capsule esrt", "ESRT: fw_version=5\n");
    restart();
  }
  has("fwu_mdata_read", "\nactive_index: 0x0\n");
  session->run_ok("mw.l 460101c0 0");
  restart();
  has("efidebug capsule esrt", "ESRT: fw_version=0\n");
}

// A bank must not start if only a part of the update was written to it.
TEST_F(Capsules, APartlyUpdatedBankDoesNotStart) {
  const std::string good = capsule();
  put("a.cap", good);
  std::string damaged = good;
  damaged[damaged.find("new firmware")] = 'N';
  for (const std::string &bad : {damaged, good.substr(0, good.size() / 2)}) {
    put("b.cap", bad);
    medium.insert_into(*session);
    session->run_ok("efidebug boot add -b 1 System mmc 0:1 /EFI/system.efi; efidebug boot order 1");
    const std::string output = request_and_run();
    EXPECT_NE(output.find("Applying capsule a.cap succeeded."), std::string::npos) << output;
    EXPECT_NE(output.find("Boot idx 1 is not matching active idx 0"), std::string::npos) << output;
    // No result is stored for a truncated capsule, so the last result is that of a.cap.
    has("efidebug capsule result", bad == damaged ? "Capsule status: 0x8000000000000007\n" : "Capsule status: 0x0\n");
  }
  // There is no capsule left, and so no reason to restart with the other bank.
  session->run_ok("env set -e -nv -bs -rt OsIndications =0x0000000000000004");
  const std::string output = session->run_ok("efidebug capsule disk-update");
  EXPECT_EQ(output.find("Reboot after firmware update"), std::string::npos) << output;
}

// On a worn-out card that can only be read, the request can't be deleted: the board would update and restart forever.
TEST_F(Capsules, AreNotInstalledIfTheRequestCannotBeDeleted) {
  put("new.cap", capsule());
  medium.insert_into(*session);
  session->run_ok("efidebug boot add -b 1 System mmc 0:1 /EFI/system.efi; efidebug boot order 1");
  session->run_ok("env set -e -nv -bs -rt OsIndications =0x0000000000000004");
  medium.card->faults().write_protected = true;
  for (int start = 0; start < 2; start++) {
    session->type("reset\n");
    session->expect("Setting OsIndications failed", 10 * kSecond);
    session->expect("Hit any key", 10 * kSecond);
    ASSERT_FALSE(HasFailure());
    session->type(" ");
    session->expect(Session::kPrompt);
  }
  has("fwu_mdata_read", "\nactive_index: 0x0\n");
}

TEST_F(Capsules, AcceptedFirmwareStays) {
  put("new.cap", capsule());
  medium.insert_into(*session);
  session->run_ok("efidebug boot add -b 1 System mmc 0:1 /EFI/system.efi; efidebug boot order 1");
  request_and_run();
  has("fwu_mdata_read", "\nbank_state[1]: 0xfe\n");
  EXPECT_NE(update(capsule()).find("FWU checks failed. Cannot start update\n"), std::string::npos);
  const std::string accept = make("accept", "");
  medium.card->faults().write_protected = true;
  EXPECT_NE(update(accept).find("Unable to write secondary mdata\n"), std::string::npos);
  medium.card->faults() = {};
  session->write_memory(0x90000000, accept);
  session->run_ok("fatwrite mmc 0:1 90000000 /EFI/UpdateCapsule/accept.cap 2c");
  const std::string output = request_and_run();
  EXPECT_EQ(output.find("is not matching active idx"), std::string::npos) << "the board returned to the old firmware\n"
                                                                          << output;
  has("fwu_mdata_read", "\nbank_state[1]: 0xfc\n");
  EXPECT_NE(session->run_command("env print -e TrialStateCtr").find("not defined"), std::string::npos);
  medium.card->image().write(kFirstCopy << 20, Bytes(4096));  // the other copy of the metadata must be used then
  restart();
  has("fwu_mdata_read", "\nactive_index: 0x1\n");
}

}  // namespace
}  // namespace tarn
