// Devices and the processor see each other's data only after the right cache maintenance, and the simulated board
// reports missing maintenance. The tests run small programs from the loader's prompt, with the loader's caches and page
// tables.
#include <algorithm>

#include "tests/board/session.h"

namespace tarn {

namespace {

constexpr uint64_t kBuffer = 0x90000000, kProgram = 0x91000000;
constexpr const char *kRun = "go 91000000";

// Whole Arm instructions for the cache line whose address is in x2, which is why the generated
// programs load x2 first.
enum Operation : uint32_t { kInvalidate = 0xd5087622, kClean = 0xd50b7a22, kCleanAndInvalidate = 0xd50b7e22 };
constexpr uint32_t kStore = 0xb9000442;  // str w2, [x2, #4]

class CachesTest : public testing::Test {
 protected:
  // The value goes through the processor's cache, so each test starts with a dirty line at kBuffer
  // that memory hasn't received.
  CachesTest() : session(Session::booted()) { store(0x11111111); }

  void store(uint32_t value, uint64_t address = kBuffer) {
    char command[60];
    snprintf(command, sizeof command, "mw %lx %x", address, value);
    session.run_ok(command);
  }
  uint32_t load(uint64_t address = kBuffer) {
    char command[60];
    snprintf(command, sizeof command, "md.l %lx 1", address);
    // In "90000000: 11111111", the value starts after eight digits, a colon and a space, at
    // position 10. The address must therefore have eight digits.
    return uint32_t(std::stoul(session.run_command(command).substr(10, 8), nullptr, 16));
  }
  void maintain(Operation operation, uint64_t address = kBuffer) {
    prepare(operation, address);
    session.run_command(kRun);
  }
  // Writes a program to memory that executes a nop or another instruction, and then performs the operation.
  void prepare(Operation operation, uint64_t address = kBuffer, uint32_t first = 0xd503201f) {
    constexpr uint32_t kLoadAddress = 0x580000a2, kReturnZero[] = {0x52800000, 0xd65f03c0};  // ldr x2, .+20
    // The address must stay in words 5 and 6, since the first instruction loads x2 from 5 * 4 = 20
    // bytes ahead.
    uint32_t program[] = {kLoadAddress,           first, operation, kReturnZero[0], kReturnZero[1], uint32_t(address),
                          uint32_t(address >> 32)};
    session.write_memory(kProgram, std::as_bytes(std::span(program)));
  }
  // The access goes over the bus and bypasses the processor's caches, so it finds only what has
  // been written back.
  uint32_t device_reads(uint64_t address = kBuffer) {
    uint32_t value = 0;
    EXPECT_TRUE(session.board().bus.read(address, std::as_writable_bytes(std::span(&value, 1))));
    return value;
  }
  void device_writes(uint32_t value, uint64_t address = kBuffer) {
    EXPECT_TRUE(session.board().bus.write(address, std::as_bytes(std::span(&value, 1))));
  }
  // Asking for the report doesn't clear it, so one violation can be checked for several texts.
  std::string report() { return session.board().rules.report().value_or(""); }
  void expect_report(const char *text) { EXPECT_NE(report().find(text), std::string::npos) << report(); }

  Session session;
};

TEST_F(CachesTest, MaintenanceMakesDataVisible) {
  maintain(kClean);
  EXPECT_EQ(device_reads(), 0x11111111u);
  // The clean has already saved the value, so this invalidation loses nothing. It comes before the
  // device's write, though, and the processor only sees 0x22222222 after another one that follows
  // the write.
  maintain(kInvalidate);
  device_writes(0x22222222);
  EXPECT_EQ(load(), 0x11111111u) << "the processor still sees its cache";
  maintain(kInvalidate);
  EXPECT_EQ(load(), 0x22222222u);
  device_writes(0x33333333);
  maintain(kCleanAndInvalidate);
  EXPECT_EQ(load(), 0x33333333u) << "an unchanged line is not written back";
  EXPECT_EQ(report(), "");
}

TEST_F(CachesTest, ForgottenCleaningIsReported) {
  device_reads();
  expect_report("never cleaned");
  expect_report("0x90000000");
}

TEST_F(CachesTest, OldDataIsReported) {
  maintain(kClean);
  // Offset 8 is in the line just cleaned, which becomes dirty again, while memory still holds 0
  // there.
  store(5, kBuffer + 8);
  EXPECT_EQ(device_reads(), 0x11111111u);
  EXPECT_EQ(report(), "") << "only what is read counts";
  EXPECT_EQ(device_reads(kBuffer + 8), 0u);
  expect_report("reads old data");
}

TEST_F(CachesTest, DeviceWritesToDirtyLinesAreReported) {
  maintain(kClean);
  // For writes, the line counts as a whole: this store is 60 bytes from the device's word, but
  // writing the line back would overwrite that word, too.
  store(5, kBuffer + 60);
  device_writes(1);
  expect_report("dirty line");
}

TEST_F(CachesTest, InvalidatingPartsOfCacheLinesIsReported) {
  // The store to kBuffer + 24 makes the line dirty, and the invalidation then starts in the middle
  // of it.
  prepare(kInvalidate, kBuffer + 20, kStore);
  const std::string report = session.run_into_violation(kRun);
  EXPECT_NE(report.find("only a part belongs to the buffer"), std::string::npos) << report;
}

// A device that writes to the address written to its register.
struct Writer : simboard::StatefulPeripheral<int> {
  explicit Writer(simboard::Bus &bus) : StatefulPeripheral("writer", 0x42f00000, 0x1000), bus(bus) {}
  uint32_t read(uint32_t, unsigned) override { return 0; }
  // The value is both address and data: writing 0x90000000 to the register puts this number at
  // that address.
  void write(uint32_t, unsigned, uint32_t value) override { bus.write(value, std::as_bytes(std::span(&value, 1))); }
  void reset(simboard::Reset) override {}
  simboard::Bus &bus;
};

TEST(StaleData, IsReportedWhenItIsRead) {
  Session session({}, [](Board &board) { board.add(std::make_unique<Writer>(board.bus)); });
  session.boot_to_prompt();
  // mw fills 0x800 words, up to 0x90002000. The device then changes 0x90001000, but only the next
  // line at 0x90001040 is read, so nothing is reported until the following command reads a changed
  // word.
  session.run_ok("mw 90000000 1 800; dcache flush; mw 42f00000 90001000; md 90001040 1");
  std::string report = session.run_into_violation("mw 42f00000 90000000; md 90000000 1");
  EXPECT_NE(report.find("the processor reads old data"), std::string::npos) << report;
  EXPECT_NE(report.find("address 0x90000000"), std::string::npos) << report;
}

TEST(ChangesDuringATransfer, AreReported) {
  Session session({}, [](Board &board) { board.add(std::make_unique<Writer>(board.bus)); });
  session.boot_to_prompt();
  // The literals for x2 and x3 are words 6 and 8, at 0 + 24 and 4 + 28 bytes. The device writes
  // first, the store then changes the same line in the cache, and the invalidation in word 4, at
  // 0x91000010, discards that change.
  const uint32_t program[] = {0x580000c2, 0x580000e3,  // ldr x2, .+24; ldr x3, .+28
                              0xb9000062,              // str w2, [x3]: the device writes
                              kStore,     kInvalidate, 0xd65f03c0, kBuffer, 0, 0x42f00000, 0};
  session.write_memory(kProgram, std::as_bytes(std::span(program)));
  const std::string report = session.run_into_violation("mw 90000000 1 10; go 91000000");
  EXPECT_NE(report.find("the change is lost, address 0x90000000, instruction at 0x91000010"), std::string::npos)
      << report;
}

TEST(ForgottenMaintenance, IsReportedForChangedCodeAndDirtyCaches) {
  const struct {
    const char *program, *report;
  } kCases[] = {{"changes_itself", "changed instructions are executed without an invalidation"},
                {"leaves_dirty", "the data cache was not written back"}};
  for (auto &[program, expected] : kCases) {
    Session session = Session::booted();
    session.write_memory(kProgram, simboard::read_file(std::string(GUEST_PROGRAMS "/") + program + ".bin"));
    constexpr uint32_t kHang[] = {0x14000000};
    session.write_memory(0x98000000, std::as_bytes(std::span(kHang)));
    std::string report = session.run_into_violation(kRun);
    EXPECT_NE(report.find(expected), std::string::npos) << report;
  }
}

TEST_F(CachesTest, NeedNoMaintenanceWhileOff) {
  session.run_ok("dcache off");
  store(7);
  EXPECT_EQ(device_reads(), 7u);
  device_writes(8);
  EXPECT_EQ(load(), 8u);
  constexpr uint64_t kMmuOn = 1;
  EXPECT_EQ(session.board().cpu.sctlr() & kMmuOn, kMmuOn) << "libraries make unaligned accesses, which need the MMU";
  // The program returns the control register in x0, which go prints as its result; the digits
  // follow the seven characters of "rc = 0x".
  constexpr uint32_t kReturnsControl[] = {0xd53c1000, 0xd65f03c0};  // SCTLR_EL2
  session.write_memory(0x98000000, std::as_bytes(std::span(kReturnsControl)));
  const std::string called = session.run_command("go 98000000");
  const size_t result = called.find("rc = 0x");
  ASSERT_NE(result, std::string::npos) << called;
  EXPECT_EQ(std::stoull(called.substr(result + 7), nullptr, 16) & kMmuOn, 0u)
      << "programs expect the MMU to be off, too";
  session.run_ok("dcache on");
  EXPECT_EQ(load(), 8u);
  store(9);
  session.run_ok("dcache flush");
  EXPECT_EQ(device_reads(), 9u);
  EXPECT_EQ(report(), "");
}

// The loader continues with the MMU on, even if a program has switched it off.
TEST_F(CachesTest, StayOffIfAProgramHasDisabledThem) {
  const uint64_t linked =
      std::stoull(output_of("nm " BUILD_DIRECTORY "/q-tarn.elf | grep ' __asm_dcache_disable$'"), nullptr, 16);
  const uint64_t pc = session.board().cpu.pc();
  char command[40];
  // The loader has relocated itself, so the function's link address is moved by the distance
  // between the current pc and its own link address. The board must be inside the loader's code
  // for this, as it is at the prompt.
  snprintf(command, sizeof command, "go %lx", linked + pc - session.board().link_address(pc));
  session.run_command(command);
  EXPECT_EQ(session.run_command("dcache"), "Data (writethrough) Cache is OFF\n");
  // An unaligned store with the cache off works only while the MMU is on, because all data
  // accesses count as device memory without it.
  store(0x12345678, kBuffer + 2);
  EXPECT_EQ(load(kBuffer + 2), 0x12345678u);
  session.run_ok("dcache on");
  EXPECT_EQ(load(kBuffer + 2), 0x12345678u);
  EXPECT_EQ(report(), "");
}

}  // namespace

}  // namespace tarn
