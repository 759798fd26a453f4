// The secure OS: its services, what it asks of the loader in return, and boards without it.
#include <cstring>

#include <elf.h>

#include "tests/board/session.h"

namespace tarn {

namespace {

using simboard::SupplicantRequest;

// Checks how the loader works with the secure OS: as a source of fuses and random numbers, as a
// caller that wants requests answered, and as the keeper of the coprocessor. This tree disables
// the secure OS's node, which gives a second board that must reach its fuses through the firmware.
// Other tests alter the simulated OS before start-up or queue requests in it, then run console
// commands. Open sessions and shared buffers are counted afterwards, because the loader has to
// give them back even when a call fails.
Bytes tree_without_secure_os() { return board_tree_with("firmware { optee { status = \"disabled\"; }; };"); }

TEST(SecureOsTest, GivesTheSameFusesAsTheFirmware) {
  Session by_os = Session::booted(), by_firmware = Session::booted({.tree = tree_without_secure_os()});
  // Starting up has already made calls, so only the increase from here on counts.
  uint32_t calls = by_os.board().secure_os->state.calls;
  // The commands build on each other: word 60 is programmed twice, overridden, compared and sensed
  // again. Both boards must run the same list in the same order.
  for (const char *command :
       {"fuse read 0 0 8", "fuse sense 0 102", "fuse read 0 365 3", "fuse read 0 366 3", "fuse read 0 368",
        "fuse prog -y 0 60 5", "fuse prog -y 0 60 a", "fuse sense 0 60", "fuse override 0 60 77", "fuse read 0 60 2",
        "fuse cmp 0 60 0x77", "fuse sense 0 60", "printenv serial# ethaddr eth4addr"})
    EXPECT_EQ(by_os.run_command(command), by_firmware.run_command(command)) << command;
  // Equal answers prove little if both boards used the same path. The counters show that one went
  // through the secure OS and the other never did.
  EXPECT_GT(by_os.board().secure_os->state.calls, calls + 20);
  EXPECT_EQ(by_firmware.board().secure_os->state.calls, 0u);
  by_firmware.board().bsec.lock(70);
  EXPECT_NE(by_firmware.run_command("fuse prog -y 0 70 1").find("ERROR\n"), std::string::npos);
}

TEST(SecureOsTest, RequestsOfTheSecureOsAreAnswered) {
  Session session = Session::booted();
  session.run_ok("i2c dev 0");
  session.run_ok("i2c mw 57 10 a5 4");
  auto &os = *session.board().secure_os;
  // The first byte is the address inside the EEPROM, 0x20, and five letters follow. The length of
  // 6 leaves out the literal's final zero.
  auto text = std::as_bytes(std::span("\x20hello", 6));
  os.requests = {
      {.command = SupplicantRequest::kStorage},
      {.command = 99},
      {.command = SupplicantRequest::kI2cTransfer, .write = true, .chip = 0x57, .bytes = {text.begin(), text.end()}},
      {.command = SupplicantRequest::kI2cTransfer, .chip = 0x33, .bytes = Bytes(1)},
      {.command = SupplicantRequest::kI2cTransfer, .ten_bit = true, .chip = 0x57, .bytes = Bytes(1)},
      {.command = SupplicantRequest::kI2cTransfer, .bus = 5, .chip = 0x57, .bytes = Bytes(1)},
  };
  // The secure OS can only ask for something while the loader is calling it, so a fuse is read to
  // give it the occasion.
  session.run_ok("fuse read 0 0");
  // In the order of the requests: only the write to chip 0x57 succeeds. The absent chip, the
  // ten-bit address and the unknown bus share one error, while storage and the unknown command
  // have their own.
  constexpr uint32_t kExpected[] = {0xf0100003, 0xffff0009, 0, 0xffff0006, 0xffff0006, 0xffff0006};
  for (size_t i = 0; i < std::size(kExpected); i++) {
    EXPECT_EQ(os.requests[i].result, kExpected[i]) << i;
    EXPECT_EQ(os.requests[i].origin, 2u) << i;
  }
  EXPECT_EQ(os.requests[2].transferred, 6u);
  os.requests.clear();
  session.run_command("sleep 0.1");
  // The text was sent with a one-byte address, so it must be read back the same way.
  session.run_ok("i2c olen 57 1");
  EXPECT_EQ(session.run_ok("i2c md 57 20 5"), "0020: 68 65 6c 6c 6f    hello\n");
  EXPECT_EQ(os.open_sessions(), 0u);
  EXPECT_EQ(os.shared_buffers(), 0u);
}

TEST(SecureOsTest, RandomNumbersComeInPieces) {
  Session session = Session::booted();
  session.board().random_numbers->most_at_once = 7;
  // 0x20 is 32 bytes, printed as two lines of 16. At 7 bytes a time, the loader has to ask at
  // least five times.
  std::string numbers = session.run_ok("rng 1 20");
  EXPECT_EQ(std::ranges::count(numbers, '\n'), 2);
  // A source that delivers nothing must lead to an error and not to endless asking.
  session.board().random_numbers->most_at_once = 0;
  EXPECT_NE(session.run_command("rng 1").find("Reading RNG failed\n"), std::string::npos);
  EXPECT_EQ(session.board().secure_os->open_sessions(), 0u);
}

TEST(SecureOsTest, AnIncompatibleOrMissingSecureOsIsNotUsed) {
  const struct {
    std::function<void(simboard::SecureOs &)> change;
    const char *message;
  } cases[] = {
      {[](auto &os) { os.interface_id[3]++; }, "OP-TEE api uid mismatch"},
      {[](auto &os) { os.interface_minor = 0x80000000; }, "OP-TEE api revision mismatch"},
      {[](auto &os) { os.shares_memory_dynamically = false; }, "OP-TEE capabilities mismatch"},
      {[](auto &os) { os.present = false; }, "OP-TEE api uid mismatch"},
  };
  for (auto &[change, message] : cases) {
    // The change has to be made before the board starts, since the loader checks the interface
    // while starting.
    Session session({}, [&](Board &board) { change(*board.secure_os); });
    session.boot_to_prompt();
    EXPECT_NE(session.transcript().find(message), std::string::npos);
    // Fuses can still be read without the secure OS, but its random number device is gone.
    EXPECT_EQ(session.run_command("fuse read 0 9"), "Reading bank 0:\n\nWord 0x00000009: 00002000\n");
    EXPECT_EQ(session.run_command("rng 1"), "No RNG device\n");
  }
}

TEST(SecureOsTest, RunsTheCoprocessor) {
  // The struct is laid out as a complete ELF file, so its bytes can be copied to the board as they
  // are.
  struct {
    Elf32_Ehdr header{};
    Elf32_Phdr segment{};
    Elf32_Shdr sections[2]{};
    char names[20] = "\0.resource_table";
    uint32_t resources[4] = {1, 0, 0, 0};
    // A Cortex-M vector table begins with the initial stack pointer and the entry address, whose
    // lowest bit marks Thumb code.
    uint32_t vectors[2] = {0x10001000, 0x10000101};
  } firmware;
  auto offset = [&](const void *part) { return uint32_t(uintptr_t(part) - uintptr_t(&firmware)); };
  std::memcpy(firmware.header.e_ident, "\177ELF\1\1\1", 7);
  firmware.header.e_type = ET_EXEC;
  firmware.header.e_phoff = offset(&firmware.segment);
  firmware.header.e_phentsize = sizeof(Elf32_Phdr);
  firmware.header.e_phnum = 1;
  firmware.header.e_shoff = offset(firmware.sections);
  firmware.header.e_shentsize = sizeof(Elf32_Shdr);
  firmware.header.e_shnum = 2;
  firmware.segment = {
      .p_type = PT_LOAD, .p_offset = offset(firmware.vectors), .p_paddr = 0x10000000, .p_filesz = 8, .p_memsz = 0x200};
  // Section 0 also serves as the table of section names, because e_shstrndx stays 0. Name 1 is the
  // text after the leading zero byte.
  firmware.sections[0].sh_offset = offset(firmware.names);
  firmware.sections[1] = {.sh_name = 1, .sh_addr = 0x10000400, .sh_offset = offset(firmware.resources), .sh_size = 16};

  Session session = Session::booted();
  simboard::Coprocessor &processor = session.board().coprocessor;
  // The odd address checks that the loader copes with an image that is not aligned.
  session.write_memory(0x90000001, std::as_bytes(std::span(&firmware, 1)));
  char load[60];
  snprintf(load, sizeof load, "rproc load 0 90000001 %zx", sizeof firmware);
  // Nothing is loaded yet, so starting must fail.
  EXPECT_NE(session.run_command("rproc start 0").find("Operation Failed with error (-5)\n"), std::string::npos);
  session.run_ok("rproc stop 0");
  EXPECT_NE(session.run_ok(load).find("Success!"), std::string::npos);
  EXPECT_FALSE(processor.running());
  session.run_ok("rproc start 0");
  EXPECT_TRUE(processor.running());
  // These registers tell the operating system about the coprocessor.
  EXPECT_EQ(session.run_ok("md 460101c8 2").substr(0, 27), "460101c8: 84000400 00000010");
  EXPECT_EQ(session.run_command("rproc is_running 0"), "Operation Failed with error (-95)\n");
  session.run_ok("rproc stop 0");
  EXPECT_FALSE(processor.running());
  // Stopping clears the address and size of the resource table, which was 0x10 bytes long while
  // the processor ran.
  EXPECT_EQ(session.run_ok("md 460101c8 2").substr(0, 27), "460101c8: 00000000 00000000");
  // 0x20 bytes are fewer than the 52 of an ELF header.
  EXPECT_NE(session.run_command("rproc load 0 90000001 20").find("Failed!"), std::string::npos);
  // From an odd address, 3 MiB touch 769 pages of 4 KiB, while one page has room for 512 addresses
  // of eight bytes.
  session.run_ok("rproc load 0 90000001 300000");  // more pages than one page can list
}

}  // namespace

}  // namespace tarn
