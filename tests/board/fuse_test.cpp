// Fuses and what is read from them: the module's identity, and the "fuse" command.
#include "tests/board/session.h"

namespace tarn {

namespace {

TEST(Fuses, IdentifyTheModule) {
  Session session = Session::booted();
  // The boot transcript keeps the terminal's carriage returns, while the output of run_command has
  // plain line feeds.
  EXPECT_NE(session.transcript().find("CPU: VEXOR257CAK Rev.B\r\n"), std::string::npos);
  EXPECT_EQ(session.run_command("printenv serial#"), "serial#=0031002A3233511938363630\n");
  EXPECT_EQ(session.run_command("printenv eth4addr"), "eth4addr=02:54:41:52:4e:05\n");
}

TEST(Fuses, AreReadProgrammedAndOverridden) {
  Session session = Session::booted();
  EXPECT_EQ(session.run_command("fuse read 0 9 1"), "Reading bank 0:\n\nWord 0x00000009: 00002000\n");
  // Word numbers are decimal here and values hexadecimal: word 60 is printed as 0x3c. Programming
  // can only set bits, so 5 and then 2 leave 7. An override changes what read returns, but sense
  // still shows the fuses.
  session.run_command("fuse prog -y 0 60 5 a");
  session.run_command("fuse prog -y 0 60 2");
  EXPECT_EQ(session.board().bsec.read_fuse(60), 7u);
  EXPECT_EQ(session.board().bsec.read_fuse(61), 0xau);
  session.run_command("fuse override 0 60 ff00");
  EXPECT_EQ(session.run_command("fuse read 0 60"), "Reading bank 0:\n\nWord 0x0000003c: 0000ff00\n");
  EXPECT_EQ(session.run_command("fuse sense 0 60"), "Sensing bank 0:\n\nWord 0x0000003c: 00000007\n");
}

// The secure firmware may leave a copy of the fuses in memory. In a "no-map" region, the loader only finds it if the
// region is above the loader's image, where all memory is mapped until relocation.
TEST(Fuses, AreReadFromTheFirmwaresCopyInMemory) {
  Bytes mirror(2056);
  const uint32_t magic = 0x42534543, value = 0x5a;
  memcpy(mirror.data(), &magic, 4);
  // After a header of eight bytes, each word has an entry of eight bytes with the value in its
  // first four, so word 60 is at 8 + 480 = 488. The size fits 256 entries: 8 + 256 * 8 = 2056.
  memcpy(mirror.data() + 8 + 60 * 8, &value, 4);
  const struct {
    uint32_t address;
    std::string unmapped;
    bool found;
  } cases[] = {{0x81000000, "", true}, {0x81000000, "no-map;", false}, {0x9e000000, "no-map;", true}};
  for (auto &[address, unmapped, found] : cases) {
    SCOPED_TRACE(std::to_string(address) + unmapped);
    Session session{{.tree = board_tree_with("soc@0 { efuse@44000000 { memory-region = <&mirror>; }; };"
                                             "reserved-memory { mirror: mirror { reg = <0 " +
                                             std::to_string(address) + " 0 0x1000>; " + unmapped + "}; };"),
                     .loads = {{address, mirror}}}};
    session.boot_to_prompt();
    EXPECT_EQ(session.run_command("fuse read 0 60"),
              std::string("Reading bank 0:\n\nWord 0x0000003c: ") + (found ? "0000005a\n" : "00000000\n"));
    session.run_command("fuse prog -y 0 60 5");
    // Where the copy is in use, the command doesn't reach the fuse, which stays 0; without it, 5
    // is programmed.
    EXPECT_EQ(session.board().bsec.read_fuse(60), found ? 0u : 5u) << "the copy must only be used for reading";
  }
}

TEST(Fuses, KeepProgrammedValuesAfterAPowerCycle) {
  Session session = Session::booted();
  session.run_command("fuse prog -y 0 60 5");
  session.run_command("fuse override 0 61 9");
  session.cycle_power();
  session.boot_to_prompt();
  // Only the programmed 5 is permanent; the override of word 61 is gone with the power.
  EXPECT_EQ(session.run_command("fuse read 0 60 2"), "Reading bank 0:\n\nWord 0x0000003c: 00000005 00000000\n");
}

TEST(Fuses, LockedWordAndWrongBankAreErrors) {
  Session session = Session::booted();
  session.board().bsec.lock(70);
  EXPECT_NE(session.run_command("fuse prog -y 0 70 1").find("ERROR\n"), std::string::npos);
  EXPECT_EQ(session.board().bsec.read_fuse(70), 0u);
  EXPECT_NE(session.run_command("fuse read 1 0").find("wrong value for bank 1"), std::string::npos);
}

TEST(Fuses, MistypedNumbersProgramNothing) {
  Session session = Session::booted();
  // Cut to 32 bits, 0x100000001 would be 1 and 0x10000003c would be word 60, so both have to be
  // refused instead. In the lists, the wrong last value must stop the command before it handles
  // the valid ones in front.
  for (const char *command : {"fuse prog -y 0 60 100000001", "fuse prog -y 0 0x10000003c 1", "fuse prog -y 0 60 1g",
                              "fuse prog -y 0 60 1 2 zz", "fuse override 0 60 1 2 zz"})
    EXPECT_NE(session.run_command(command).find("Usage:"), std::string::npos) << command;
  EXPECT_EQ(session.board().bsec.read_fuse(60), 0u);
  EXPECT_NE(session.run_command("fuse read 0 60").find("3c: 00000000"), std::string::npos);
}

// Each word has its own question, so refusing the second one keeps word 63 at 0, but does not take
// back the 1 in word 62.
TEST(Fuses, ProgrammingEachWordNeedsConfirmation) {
  Session session = Session::booted();
  session.type("fuse prog 0 62 1 2\n");
  session.expect("Really perform this fuse programming? <y/N>");
  session.type("y\r");
  session.expect("Really perform this fuse programming? <y/N>");
  session.type("n\r");
  session.expect("Fuse programming aborted");
  session.expect(Session::kPrompt);
  EXPECT_EQ(session.board().bsec.read_fuse(62), 1u);
  EXPECT_EQ(session.board().bsec.read_fuse(63), 0u);
}

}  // namespace

}  // namespace tarn
