// Errors that the loader cannot survive: it prints a message and resets the board.
#include <cstdlib>

#include "tests/board/session.h"

namespace tarn {

namespace {

// The dump shows the code before the fault, but there is no memory before the start of RAM.
TEST(CrashDump, DoesNotReadBelowTheStartOfRam) {
  Session session = Session::booted();
  session.type("go 80000000\r");
  session.expect("Code: (");
  EXPECT_EQ(session.read_until("Resetting CPU").find("Abort"), std::string::npos);
}

TEST(FatalError, PanicSaysWhyAndResetsTheBoard) {
  Session session = Session::booted();
  session.type("panic 'no %s left'\n");
  session.expect("\r\nno %s left\r\n");
  EXPECT_EQ(session.run_to_end(), Session::End::kReset);
}

// Libraries may change x18, which otherwise has the address of the loader's global data. Their stack check must restore
// it before it can print a message.
TEST(FatalError, DamagedStackInALibrary) {
  Session session = Session::booted();
  constexpr std::string_view kLabel = "reloc off   = ";
  std::string info = session.run_command("bdinfo");
  size_t offset = info.find(kLabel);
  ASSERT_NE(offset, std::string::npos) << info;
  std::string linked = output_of("nm " BUILD_DIRECTORY "/q-tarn.elf | grep ' __stack_chk_fail$'");
  struct {
    uint32_t clear_x18 = 0xd2800012, load_x0 = 0x58000060, branch_x0 = 0xd61f0000, unused = 0;
    uint64_t target;
  } program;
  program.target = std::stoull(linked, nullptr, 16) + std::stoull(info.substr(offset + kLabel.size()), nullptr, 16);
  session.write_memory(0x90000000, std::as_bytes(std::span(&program, 1)));
  session.type("go 90000000\n");
  session.expect("Stack overwritten in a library\r\n");
  EXPECT_EQ(session.run_to_end(), Session::End::kReset);
}

}  // namespace

}  // namespace tarn
