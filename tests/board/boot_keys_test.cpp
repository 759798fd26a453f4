// The keys of the boot chain are burnt into fuses once, completely, and only after all checks.
#include "tests/board/session.h"

namespace tarn {
namespace {

// Runs the vexakey console command on a simulated board and reads the fuse words directly, so that
// its messages can be checked against what was burnt. Each test has a session of its own and
// starts with its own fuses. Within a test the order of commands counts, because a burnt key can't
// be burnt again and closing the device needs a key first.
struct BootKeys : testing::Test {
  std::string run(const std::string &command) { return session.run_command(command); }
  void expect(const std::string &command, const std::string &message) {
    std::string output = run(command);
    EXPECT_NE(output.find(message), std::string::npos) << command << "\n" << output;
  }
  uint32_t fuse(unsigned word) { return session.board().bsec.read_fuse(word).value(); }

  Session session = Session::booted();
};

TEST_F(BootKeys, EachKeyIsBurntInItsByteOrder) {
  session.write_memory(0x90000000, "0123456789abcdefghijklmnopqrstuv");
  session.run_ok("vexakey read");
  expect("vexakey fuse -y 90000000", "OEM-KEY1 updated !\n");
  // "0123" is 30 31 32 33 in memory, and its first byte becomes the highest. The 32 bytes fill
  // words 144 to 151, so the last one holds "stuv".
  EXPECT_EQ(fuse(144), 0x30313233u);
  EXPECT_EQ(fuse(151), 0x73747576u);
  expect("vexakey read", "OEM-KEY1 OTP 151: 73747576 lock : 40000000\n");
  expect("vexakey fuse -y 90000000", "Error: can't fuse again the OTP\n");
  session.run_ok("vexakey select RPROC-FW-PKH");
  expect("vexakey fuse -y 90000000", "updated !");
  // The same four bytes in the opposite order: for this key, the first byte is the lowest.
  EXPECT_EQ(fuse(176), 0x33323130u);
  session.run_ok("vexakey select OEM-KEY2; vexakey fuse -y 90000000");
  EXPECT_EQ(fuse(17) & 0x100, 0x100u);
  expect("vexakey select oem-key1", "Unknown key oem-key1\n");
  expect("vexakey list", "EDMK1 : Encryption/Decryption Master Key for FSBLA or M\n\tOTP364..367\n");
}

TEST_F(BootKeys, InvalidOrUnconfirmedKeysAreNotBurnt) {
  session.write_memory(0x90000000, std::string(32, '\0'));
  for (const char *command : {"vexakey fuse -y bffffff0", "vexakey fuse -y 0", "vexakey fuse -y 70000000",
                              "vexakey fuse -y 9000000g", "vexakey fuse -n 90000000"})
    expect(command, "Usage:");
  // A key of zeros only counts as missing.
  expect("vexakey fuse -y 90000000", "Error: there is no key at 0x90000000\n");
  session.write_memory(0x90000000, "0123456789abcdefghijklmnopqrstuv");
  session.type("vexakey fuse 90000000\r");
  session.expect("OEM-KEY1 OTP 144: [90000000] 30313233");
  session.expect("<y/N>");
  session.type("n\r");
  session.expect("Fuse programming aborted");
  session.expect(Session::kPrompt);
  // Covers the refused commands as well as the declined question.
  for (unsigned word = 144; word < 152; word++) EXPECT_EQ(fuse(word), 0u);
}

TEST_F(BootKeys, ClosingNeedsAKeyAndIsPossibleOnlyOnce) {
  expect("vexakey close -y", "Error: OEM-KEY1 not programmed!\n");
  // The refused command must not have burnt anything here.
  EXPECT_EQ(fuse(18), 0u);
  session.write_memory(0x90000000, "0123456789abcdefghijklmnopqrstuv");
  session.run_ok("vexakey fuse -y 90000000; vexakey close -y");
  EXPECT_EQ(fuse(8) & 0xff, 0xffu);
  EXPECT_EQ(fuse(18), 0xffu);
  EXPECT_EQ(fuse(124) & 0x100000, 0x100000u);
  expect("vexakey close -y", "Error: already closed!\n");
}

TEST_F(BootKeys, AFailureToCloseTheDeviceIsReported) {
  session.write_memory(0x90000000, "0123456789abcdefghijklmnopqrstuv");
  session.run_ok("vexakey fuse -y 90000000");
  // Locked only after the key is burnt, so that closing gets past its check for a key and fails at
  // this word.
  session.board().bsec.lock(18);
  expect("vexakey close -y", "Error: can't update OTP 18\n");
}

TEST_F(BootKeys, APartlyBurntKeyIsReportedAsAnError) {
  session.write_memory(0x90000000, "0123456789abcdefghijklmnopqrstuv");
  session.board().bsec.lock(150);
  expect("vexakey fuse -y 90000000", "Fuse OEM-KEY1 OTP 150 failed\n");
  session.board().bsec.planned_faults() = {.at = 10, .faults = {.refuses = true}};  // fails to lock the fifth word
  // This key begins at word 176, so its fifth word is 180.
  expect("vexakey select RPROC-FW-PKH; vexakey fuse -y 90000000", "Lock RPROC-FW-PKH OTP 180 failed\n");
  // Burning OEM-KEY2 also sets a bit in word 17, as the first test shows. With that word locked,
  // only this last step can fail.
  session.board().bsec.lock(17);
  expect("vexakey select OEM-KEY2; vexakey fuse -y 90000000", "Error: OEM-KEY2 for post process\n");
}

}  // namespace
}  // namespace tarn
