// UEFI variables and boot options as the user of the console sees them.
#include "tests/board/efi/system_partition.h"

namespace tarn {
namespace {

class EfiConsole : public testing::Test {
 protected:
  // The session has already booted here. insert_into() turns the power off and boots again, so
  // each test starts with the card in place.
  EfiConsole() { medium.insert_into(session); }
  bool has(const std::string &command, const std::string &text) {
    std::string output = session.run_command(command);
    EXPECT_NE(output.find(text), std::string::npos) << command << "\n" << output;
    return true;
  }
  SystemPartition medium;
  Session session = Session::booted();
};

TEST_F(EfiConsole, VariablesAreSetShownAndKept) {
  // The value has 12 bytes (0xc): =0x1234 is a number, stored with its low byte first as 34 12;
  // =H00ff gives bytes in the written order; the string has no terminator; and the six digits of
  // =0x00abcd take four bytes, cd ab 00 00.
  EXPECT_EQ(session.run_command("env set -e -nv -bs -rt Hello =0x1234 =H00ff '=\"ab c\"' =0x00abcd"), "");
  const std::string shown =
      "Hello:\n"
      "    8be4df61-93ca-11d2-aa0d-00e098032b8c (EFI_GLOBAL_VARIABLE_GUID)\n"
      "    NV|BS|RT, DataSize = 0xc\n"
      "    00000000: 34 12 00 ff 61 62 20 63 cd ab 00 00              4...ab c....\n";
  EXPECT_EQ(session.run_command("env print -e Hello"), shown);
  session.cycle_power();
  session.boot_to_prompt();
  EXPECT_EQ(session.run_command("env print -e Hello"), shown);
  session.write_memory(0x90000000, "12345");
  // -a appends to the value. 90000001:3 is an address and a size, which selects "234", so 12 bytes
  // become 15 (0xf).
  EXPECT_EQ(session.run_command("env set -e -nv -bs -rt -a -i 90000001:3 Hello"), "");
  has("env print -e -n Hello", "DataSize = 0xf\n");
  EXPECT_EQ(session.run_command("env set -e Hello"), "");
  EXPECT_EQ(session.run_command("env print -e Hello"), "Error: \"Hello\" not defined\n");
  EXPECT_EQ(session.run_command("env print -e Hello Other"), "");
}

TEST_F(EfiConsole, EachCardKeepsItsOwnVariables) {
  SystemPartition other;
  auto second = std::make_shared<simboard::SdCard>(
      simboard::Image(other.folder + "/card", simboard::Image::Changes::kKeptInMemory));
  auto exchange = [&](const std::shared_ptr<simboard::SdCard> &card) {
    session.board().sd_slot().insert(card);
    session.run_ok("mmc rescan");
  };
  session.run_ok("env set -e -nv -bs -rt Owner first; env set -e -nv -bs -rt Kept x");
  exchange(second);
  session.run_ok("env set -e -nv -bs -rt Owner second");
  exchange(medium.card);
  has("env print -e Owner", "first");
  // Saves on the first card after the second one was in use. If variables of the second card were
  // still in memory, they would be written here, and the checks after the restart would find the
  // wrong Owner or no Kept.
  session.run_ok("env set -e -nv -bs -rt Other y");
  exchange(second);
  has("env print -e Owner", "second");
  exchange(medium.card);
  session.cycle_power();
  session.boot_to_prompt();
  for (auto [name, value] : {std::pair{"Owner", "first"}, {"Kept", "x"}, {"Other", "y"}})
    has(std::string{"env print -e "} + name, value);
}

// Whichever operation of the card fails while a variable is being changed, the other variables and files must not be
// affected.
TEST_F(EfiConsole, ACardErrorDamagesNoOtherVariableOrFile) {
  const std::string text(20'000, 'f');
  session.write_memory(0x90000000, text);
  session.run_ok("fatwrite mmc 0:1 90000000 file 4e20");
  EXPECT_EQ(session.run_command("env set -e -nv -bs Old 1; env set -e -nv -bs Changed 1"), "");
  const auto before = session.board().save();
  bool reached = true;
  // In each round, a later operation of the card fails. The simulation counts the planned `at`
  // down to 0; if something is left, the command finished before its fault was due, so every
  // operation has had its turn and the loop ends.
  for (unsigned at = 1; reached; at++) {
    SCOPED_TRACE(at);
    // The kinds repeat every four rounds: 1 is silent and single, 2 reported and lasting, 3 silent
    // and lasting, 4 reported and single.
    const bool silent = at % 2, lasting = at / 2 % 2;
    session.board().restore(*before);
    medium.card->planned_faults() = {
        .at = at, .faults = {.silent = silent, .reports_errors = !silent}, .lasting = lasting};
    const std::string output = session.run_command("env set -e -nv -bs Changed 22", 300 * kSecond);
    reached = !medium.card->planned_faults().at;
    // The plan and the active faults are both cleared, or a lasting fault would also disturb the
    // restart and the checks below.
    medium.card->planned_faults() = {};
    medium.card->faults() = {};
    session.cycle_power();
    session.boot_to_prompt();
    EXPECT_NE(session.run_command("env print -e -n Old").find("DataSize = 0x1\n"), std::string::npos) << output;
    const std::string changed = session.run_command("env print -e -n Changed");
    const bool is_new = changed.find("DataSize = 0x2\n") != changed.npos;
    const bool is_old = changed.find("DataSize = 0x1\n") != changed.npos;
    // The old value is acceptable only if the command printed something: a change must not get
    // lost without notice. A variable with neither size fails as well.
    EXPECT_TRUE(is_new || (is_old && !output.empty())) << output << changed;
    session.run_ok("load mmc 0:1 91000000 file");
    EXPECT_TRUE(std::ranges::equal(session.memory(0x91000000, text.size()), std::as_bytes(std::span(text))));
  }
}

TEST(FullVariableStore, SpaceIsFreedByDeletingAVariable) {
  SystemPartition medium;
  // A file of the maximum size with a single variable: "a" with the global GUID.
  medium.run(
      "python3 -c 'import struct, sys, zlib; size = 65536 - 60; "
      "body = struct.pack(\"<IIQ\", size, 7, 0) + bytes.fromhex(\"61dfe48bca93d211aa0d00e098032b8c61000000\") + "
      "bytes(size); "
      "sys.stdout.buffer.write(struct.pack(\"<QQII\", 0, 0x0161566966457451, 65536, zlib.crc32(body)) + body)' > full");
  // This changes the image file that insert_into() reads, so it has to come first.
  medium.put("full", "qtarnefi.var");
  Session session = Session::booted();
  medium.insert_into(session);
  EXPECT_NE(session.run_command("efidebug query -bs").find("Remaining storage size 0\n"), std::string::npos);
  // 0xffc4 is 65476: the file's 65536 bytes without 24 for its header, 16 for the variable's own
  // fields, 16 for the GUID and 4 for the name with its terminator.
  EXPECT_NE(session.run_command("env print -e -n a").find("DataSize = 0xffc4\n"), std::string::npos);
  // Even without -nv, a variable needs room in the full store. "told" appears only if the command
  // also returns a failure to the shell.
  EXPECT_EQ(session.run_command("env set -e -bs b more || echo told"),
            "## Failed to set EFI variable (out of memory)\ntold\n");
  EXPECT_EQ(session.run_command("env set -e a; env set -e -bs b more"), "");
}

TEST_F(EfiConsole, RejectedCommandsPrintTheReason) {
  // Some reasons aren't obvious: "nothing" gets no value, which means deleting a variable that
  // doesn't exist; -rt isn't valid without -bs; =0x123 has an odd number of digits; and the 18
  // digits of the next number would need nine bytes.
  const std::pair<const char *, const char *> cases[] = {
      {"env set -e SecureBoot =0x01", "## Failed to set EFI variable (read only)\n"},
      {"env set -e nothing", "## Failed to set EFI variable (not found)\n"},
      {"env set -e -rt x y", "## Failed to set EFI variable (invalid parameter)\n"},
      {"env set -e -bs x =0x123", "## Failed to process an argument, =0x123\n"},
      {"env set -e -bs x =0x112233445566778899", "## Failed to process an argument"},
      {"env set -e -bs x =Hzz", "Error: illegal hexadecimal string\n## Failed to process an argument, =Hzz\n"},
      {"env set -e -bs x '=\"abc'", "## Failed to process an argument"},
      {"env set -e -i 0:10 x", "Usage:"},
      {"env set -e -i 90000000 x", "Usage:"},
      {"env set -e -guid nonsense x y", "Usage:"},
      {"env print -e -x", "Usage:"},
      {"efidebug query", "Error: Cannot query UEFI variables, r = 2\n"},
      {"efidebug boot next 10001", "invalid value: 10001\n"},
      {"efidebug capsule show 1000", "Invalid address: 1000"},
      {"efidebug capsule result", "CapsuleLast doesn't exist\n"},
      {"efidebug boot add -s x", "Missing binary\n"},
  };
  for (auto [command, message] : cases) has(command, message);
}

TEST_F(EfiConsole, BootOptionsAreEdited) {
  // With -b, the stored path starts at the partition, hence "/HD(1,GPT," below. The text after -s
  // is stored as UTF-16 with a terminator, so "quiet" takes 12 bytes.
  session.run_ok("efidebug boot add -b 1 'My system' mmc 0:1 /EFI/loader.efi -i mmc 0:1 /initrd -s quiet");
  session.run_ok("efidebug boot add -B 00a0 Other mmc 0:1 /other.efi");
  std::string options = session.run_command("efidebug boot dump");
  for (const char *part : {"Boot0001:\nattributes: A-- (0x00000001)\n  label: My system\n  file_path: /HD(1,GPT,",
                           "/\\EFI\\loader.efi\n  initrd_path: /", "/\\initrd\n  data:\n",
                           "71 00 75 00 69 00 65 00 74 00 00 00              q.u.i.e.t...\n", "Boot00A0:"})
    EXPECT_NE(options.find(part), std::string::npos) << part << options;
  EXPECT_EQ(session.run_command("efidebug boot order"), "BootOrder not defined\n");
  // The numbers are hexadecimal, and the order may name an option that doesn't exist, such as 2.
  EXPECT_EQ(session.run_command("efidebug boot order a0 1 2"), "");
  const char *order = " 1: Boot00A0: Other\n 2: Boot0001: My system\n 3: Boot0002: (not defined)\n";
  EXPECT_EQ(session.run_command("efidebug boot order"), order);
  // "1zz" must not be read as 1: Boot0001 still has its label in the order afterwards.
  session.run_command("efidebug boot rm 1zz");
  EXPECT_EQ(session.run_command("efidebug boot order"), order);
  EXPECT_EQ(session.run_command("efidebug boot rm 1"), "");
  EXPECT_EQ(session.run_command("efidebug boot rm 1"), "Cannot remove Boot0001\n");
}

TEST_F(EfiConsole, EfidebugShowsTablesMemoryAndHandles) {
  has("efidebug tables", "  EFI System Resource Table\n");
  has("efidebug memmap", "\nRUNTIME CODE     ");
  has("efidebug dh", "  Simple File System\n");
  has("efidebug capsule esrt", "ESRT: fw_class=19D5DF83-11B0-457B-BE2C-7559C13142A5\n");
  // The limit of 65536 bytes for the file, less its header of 24.
  has("efidebug query -bs", "Max storage size 65512\n");
  // No boot option is defined, so loading returns 14, EFI_NOT_FOUND. There is then no image to
  // start, which gives 2, EFI_INVALID_PARAMETER.
  has("efidebug test bootmgr", "efi_bootmgr_load() returned: 14\nefi_start_image() returned: 2\n");
  session.run_ok("efidebug drivers; efidebug images");
}

}  // namespace
}  // namespace tarn
