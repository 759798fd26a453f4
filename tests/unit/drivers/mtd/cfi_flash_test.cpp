// Memory-mapped NOR flash: simulated chips of both command sets, alone and in pairs, and one whose answers make no
// sense.
#include <algorithm>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <functional>
#include <map>
#include <optional>
#include <unistd.h>

#include <gtest/gtest.h>
#include <sys/mman.h>

#include "drivers/mtd/cfi/cfi.h"
#include "emulated_machine.h"
#include "platform.h"
#include "simboard/media/flash/parallel_nor.h"

namespace tarn {

using simboard::Image;
using simboard::ParallelNor;
using simboard::ParallelNorKind;

// Simulate the flash in the memory window that the driver accesses.
static std::function<u32(ulong offset, unsigned width)> read_bus;
// Both callbacks are global, while the chips they lead to belong to one test. So each test or
// fixture has to replace both before the driver makes its first access.
static std::function<void(ulong offset, unsigned width, u32 value)> write_bus;
constexpr ulong kBase = 0x70000000;

// Each read moves the clock on by 20 microseconds, so a driver that polls a chip makes time pass
// by itself. A limit of one second, for instance, is over after 50000 reads, without real waiting.
template <class Word>
static Word read_window(ulong addr) {
  clock_us += 20;
  return Word(read_bus(addr - kBase, sizeof(Word)));
}
u8 flash_read8(ulong addr) { return read_window<u8>(addr); }
u16 flash_read16(ulong addr) { return read_window<u16>(addr); }
u32 flash_read32(ulong addr) { return read_window<u32>(addr); }
u64 flash_read64(ulong addr) { return flash_read32(addr) | u64(flash_read32(addr + 4)) << 32; }
void flash_write8(u8 value, ulong addr) { write_bus(addr - kBase, 1, value); }
void flash_write16(u16 value, ulong addr) { write_bus(addr - kBase, 2, value); }
void flash_write32(u32 value, ulong addr) { write_bus(addr - kBase, 4, value); }
void flash_write64(u64 value, ulong addr) {
  write_bus(addr - kBase, 4, u32(value));
  write_bus(addr + 4 - kBase, 4, u32(value >> 32));
}

namespace {

// Chips side by side double the sector size, not the number of sectors: each of the 128 sectors of
// the first pair has 128 KiB in either chip, 256 KiB together.
struct Bank {
  const char *name;
  const ParallelNorKind &kind;
  unsigned chips;
  u16 sectors;
  ulong sector_size;
};
const Bank kBanks[] = {
    {"status register", ParallelNorKind::kStatusRegister16M, 1, 128, 128 << 10},
    {"two with status registers", ParallelNorKind::kStatusRegister16M, 2, 128, 256 << 10},
    {"toggle bits", ParallelNorKind::kToggleBits32M, 1, 256, 128 << 10},
    {"two with toggle bits", ParallelNorKind::kToggleBits32M, 2, 256, 256 << 10},
};

struct CfiFlash : testing::TestWithParam<Bank> {
  // The image starts as all ones, the erased state, so tests may write without erasing first.
  CfiFlash()
      : nor(kBase, GetParam().kind, Image(GetParam().kind.size() * GetParam().chips, std::byte(0xff)), clock, power) {
    nor.rules = &rules;
    read_bus = [this](ulong offset, unsigned width) {
      // The chip's clock follows clock_us before each access, in units a thousand times smaller:
      // one read by the driver advances it by 20000.
      clock.state.skipped = clock_us * 1000;
      return nor.read(u32(offset), width);
    };
    write_bus = [this](ulong offset, unsigned width, u32 value) {
      clock.state.skipped = clock_us * 1000;
      nor.write(u32(offset), width, value);
    };
    *bank = {.flash_id = FLASH_ID_UNKNOWN};
    cfi::flash_get_size(kBase, bank);
    console_output.clear();
    flash_set_verbose(0);
  }
  ~CfiFlash() override { EXPECT_FALSE(rules.report()) << *rules.report(); }

  // Reads the image directly and not through the bus, so the result doesn't depend on the mode the
  // chip is in.
  std::string contents(u64 offset, size_t size) {
    std::string bytes(size, 0);
    nor.image().read(offset, std::as_writable_bytes(std::span(bytes)));
    return bytes;
  }
  int write(ulong offset, const std::string &text) {
    return write_buff(bank, reinterpret_cast<const u8 *>(text.data()), kBase + offset, text.size());
  }

  // These come before the chip because members are constructed in this order and destroyed in
  // reverse: the chip is given all three and must not outlive them.
  simboard::Clock clock;
  simboard::PowerSupply power;
  simboard::Rules rules;
  ParallelNor nor;
  flash_info_t *bank = &flash_info[0];
};

TEST_P(CfiFlash, IsIdentified) {
  EXPECT_TRUE(flash_is_known(bank));
  EXPECT_EQ(bank->size, nor.image().size());
  EXPECT_EQ(bank->portwidth, 2 * GetParam().chips);
  EXPECT_EQ(bank->chipwidth, 2);
  EXPECT_EQ(bank->sector_count, GetParam().sectors);
  EXPECT_EQ(flash_sector_size(bank, 0), GetParam().sector_size);
  EXPECT_EQ(flash_sector_size(bank, bank->sector_count - 1u), GetParam().sector_size);
  EXPECT_EQ(bank->manufacturer_id, GetParam().kind.manufacturer);
  EXPECT_EQ(bank->device_id, GetParam().kind.device);
  EXPECT_GT(bank->buffer_size, 1);
}

TEST_P(CfiFlash, WritesOnlyTheGivenBytes) {
  // Across a boundary of the buffer, with ends inside a word.
  const std::string text =
      "In the flash is what I wrote, and around it is what was there: all ones. More than a buffer";
  for (ulong start : {0ul, 0x2001ul, 0x4003ul, 0x10021ul}) {
    for (size_t length : {size_t{1}, size_t{2}, size_t{7}, text.size()}) {
      // Start and length together give each text its own place, with room for the 8 bytes checked
      // on either side: start 0x2001 and length 7 lead to 0x2e01.
      ulong offset = start + 0x200 * length;
      ASSERT_EQ(write(offset, text.substr(0, length)), 0) << offset << " " << length;
      std::string expected(length + 16, '\xff');
      expected.replace(8, length, text, 0, length);
      EXPECT_EQ(contents(offset - 8, length + 16), expected) << offset << " " << length;
    }
  }
  // The pass with length 1 left an 'I' (0x49) at this address. A '~' (0x7e) would have to turn
  // four zero bits into ones, which programming can't do, so the driver must refuse.
  EXPECT_EQ(write(0x10021 + 0x200, "~"), FLASH_ERR_NOT_ERASED);
  EXPECT_EQ(console_output, "");
}

// The source is in the same chip, which returns its status instead while its write buffer is being filled.
TEST_P(CfiFlash, CopiesWithinItself) {
  constexpr size_t kPage = 4096, kLength = 32;
  // The source lies in the flash window, 1 MiB above the destination. The driver has to fetch it
  // through the plain pointer, so real memory is mapped there. MAP_FIXED_NOREPLACE fails rather
  // than replace an existing mapping.
  constexpr ulong kSource = kBase + 0x100000;
  auto *source = static_cast<char *>(mmap(reinterpret_cast<void *>(kSource), kPage, PROT_READ | PROT_WRITE,
                                          MAP_PRIVATE | MAP_ANONYMOUS | MAP_FIXED_NOREPLACE, -1, 0));
  ASSERT_EQ(ulong(source), kSource);
  const std::string text(kLength, 'x');
  text.copy(source, kLength);
  // Any write to the bus turns the source into 0x80 bytes, so the text arrives intact only if the
  // driver has fetched all 32 bytes before its first write. The previous callback is copied into
  // next before write_bus is replaced.
  write_bus = [source, next = write_bus](ulong offset, unsigned width, u32 value) {
    memset(source, 0x80, kLength);
    next(offset, width, value);
  };
  EXPECT_EQ(write_buff(bank, reinterpret_cast<const u8 *>(source), kBase, kLength), 0);
  EXPECT_EQ(contents(0, kLength), text);
  munmap(source, kPage);
}

TEST_P(CfiFlash, ErasesOnlyUnprotectedSectors) {
  const ulong size = GetParam().sector_size;
  // Marks the first and last word of sectors 0 to 4, so that an erase that goes too far or stops
  // short shows.
  for (ulong sector = 0; sector < 5; sector++)
    for (ulong offset : {sector * size, (sector + 1) * size - 4}) ASSERT_EQ(write(offset, "data"), 0);
  bank->protect[2] = 1;
  EXPECT_EQ(flash_erase(bank, 1, 3), 0);
  EXPECT_EQ(console_output, "- Warning: 1 protected sectors will not be erased!\n");
  std::string left;
  for (ulong sector = 0; sector < 5; sector++)
    for (ulong offset : {sector * size, (sector + 1) * size - 4}) left += contents(offset, 1) == "d" ? 'd' : '-';
  // Two characters for each sector: 1 and 3 are erased, 2 is protected, and 0 and 4 lie outside
  // the range.
  EXPECT_EQ(left, "dd--dd--dd");
  EXPECT_EQ(flash_erase(bank, 0, bank->sector_count), 1);
  // The waiting Ctrl-C interrupts the erase before sector 0 is touched, so the data written above
  // remain.
  console_input = "\x03";
  EXPECT_EQ(flash_erase(bank, 0, 0), 1);
  EXPECT_EQ(contents(0, 4), "data");
}

TEST_P(CfiFlash, FailuresAreNoticed) {
  // If there are two chips, only the second one fails.
  auto &faults = nor.faults(GetParam().chips - 1);
  faults.program_fails = true;
  EXPECT_NE(write(0, "data"), 0);
  EXPECT_NE(write(0x100, std::string(64, 'x')), 0);
  // The assignment replaces the whole set of faults, so programming works again and the erase
  // fails for its own reason.
  faults = {.erase_fails = true};
  EXPECT_EQ(flash_erase(bank, 0, 1), 1);
}

// The chip never gets ready, so the polling ends through the time that the driver's own reads add
// to the clock.
TEST_P(CfiFlash, BusyChipsTimeOut) {
  nor.faults(GetParam().chips - 1).stays_busy = true;
  EXPECT_EQ(flash_erase(bank, 3, 3), 1);
  EXPECT_NE(console_output.find("Flash erase timeout at address "), std::string::npos) << console_output;
}

INSTANTIATE_TEST_SUITE_P(Banks, CfiFlash, testing::ValuesIn(kBanks), [](auto &info) {
  std::string name = info.param.name;
  std::ranges::replace(name, ' ', '_');
  return name;
});

// Chips simulated by QEMU: others have written these models, so they don't share our misunderstandings.
struct Emulated {
  // The test appends the path of the image to this command line. For the first machine it follows
  // -name, so it is a mere label there and not the content of the flash.
  const char *name, *machine;
  ulong window;
  u8 port;
};
void PrintTo(const Emulated &emulated, std::ostream *out) { *out << emulated.name; }

class EmulatedFlash : public testing::TestWithParam<Emulated> {};

TEST_P(EmulatedFlash, HoldsWhatWasWritten) {
  const Emulated &emulated = GetParam();
  const std::string image = testing::TempDir() + "emulated-flash-" + std::to_string(getpid());
  std::ofstream(image).close();
  // Extending the file fills it with zeros, so a flash that uses it starts as fully programmed and
  // has to be erased before the first write.
  std::filesystem::resize_file(image, 8 << 20);
  EmulatedMachine machine(emulated.machine + image);
  read_bus = [&](ulong offset, unsigned width) { return machine.read(emulated.window + offset, width); };
  // The emulator applies a write to all chips side by side, even if it is so narrow that real hardware would pass it to
  // only one of them. So drop narrow writes.
  write_bus = [&](ulong offset, unsigned width, u32 value) {
    if (width >= emulated.port) machine.write(emulated.window + offset, width, value);
  };
  flash_info_t *bank = &flash_info[0];
  *bank = {.flash_id = FLASH_ID_UNKNOWN};
  ASSERT_GT(cfi::flash_get_size(kBase, bank), 0u);
  EXPECT_EQ(bank->portwidth, emulated.port);
  bank->erase_blk_tout *= 1000;  // the emulator doesn't use the test's clock
  flash_set_verbose(0);
  console_output.clear();

  const std::string text =
      "What one program writes another one reads. It is longer than any buffer of the chips. " + std::string(100, '.');
  // Sector 1 is erased alone later. One text ends right before it, one starts at an odd address
  // inside it, and one starts right after it, so an erase that crosses either border damages a
  // neighbour.
  ulong second = bank->start[1], end = bank->start[2];
  auto write = [&](ulong address) {
    return write_buff(bank, reinterpret_cast<const u8 *>(text.data()), address, text.size());
  };
  EXPECT_EQ(flash_erase(bank, 0, 2), 0) << console_output;
  for (ulong address : {second - text.size(), second + 1, end}) EXPECT_EQ(write(address), 0) << console_output;
  auto read = [&](ulong address) {
    std::string bytes;
    while (bytes.size() < text.size()) bytes += char(flash_read8(address + bytes.size()));
    return bytes;
  };
  EXPECT_EQ(read(second + 1), text);
  EXPECT_EQ(flash_erase(bank, 1, 1), 0) << console_output;
  EXPECT_EQ(read(second - text.size()), text);
  EXPECT_EQ(read(second + 1), std::string(text.size(), '\xff'));
  EXPECT_EQ(read(end), text);
  std::filesystem::remove(image);
}

INSTANTIATE_TEST_SUITE_P(Machines, EmulatedFlash,
                         testing::Values(Emulated{"TwoWithStatusRegisters", "-S -M virt -name ", 0x04000000, 4},
                                         Emulated{"ToggleBits",
                                                  "-M musicpal -drive if=pflash,format=raw,file=", 0xff800000, 2}),
                         [](auto &info) { return info.param.name; });

// The lowest address line isn't connected to the chip, so each word appears at two addresses. The driver must not take
// this for two chips side by side.
TEST(CfiFlashWiring, TheLowestAddressLineMayBeUnconnected) {
  simboard::Clock clock;
  simboard::PowerSupply power;
  constexpr auto &kKind = ParallelNorKind::kToggleBits32M;
  ParallelNor nor(kBase, kKind, Image(kKind.size(), std::byte(0xff)), clock, power);
  // Address bit 1 is dropped: offsets 0 and 2 both lead to place 0, 4 and 6 to place 2, while bit
  // 0 still selects the byte.
  auto place = [](ulong offset) { return u32(offset / 4 * 2 + offset % 2); };
  read_bus = [&](ulong offset, unsigned width) {
    u32 low = nor.read(place(offset), std::min(width, 2u));
    // An aligned read of 4 bytes shows the same 16 bits twice, 0x1234 as 0x12341234, just as two
    // equal chips would answer.
    return width == 4 ? low | nor.read(place(offset + 2), 2) << 16 : low;
  };
  write_bus = [&](ulong offset, unsigned width, u32 value) {
    nor.write(place(offset), 2, u16(value));
    if (width == 4) nor.write(place(offset + 2), 2, value >> 16);
  };
  flash_info_t *bank = &flash_info[0];
  *bank = {.flash_id = FLASH_ID_UNKNOWN};
  cfi::flash_get_size(kBase, bank);
  EXPECT_TRUE(flash_is_known(bank));
  // The doubled distance between words must be put down to one unused address line, with a port
  // that stays 2 bytes wide.
  EXPECT_EQ(bank->chip_lsb, 1);
  EXPECT_EQ(bank->portwidth, 2);
}

// Chips with small sectors at the top list their regions as if these were at the bottom.
TEST(CfiFlashAnswers, SmallSectorsMayBeAtTheTop) {
  for (uint16_t maker : {0x01, 0x1c, 0xc2}) {
    simboard::Clock clock;
    simboard::PowerSupply power;
    const ParallelNorKind kind{ParallelNorKind::Language::kToggleBits, maker, 0x22a7, {},
                               {{63, 64 << 10}, {8, 8 << 10}},         2};
    ParallelNor nor(kBase, kind, Image(kind.size(), std::byte(0xff)), clock, power);
    read_bus = [&](ulong offset, unsigned width) { return nor.read(u32(offset), width); };
    write_bus = [&](ulong offset, unsigned width, u32 value) {
      if (width > 1) nor.write(u32(offset), width, value);
    };
    flash_info_t *bank = &flash_info[0];
    *bank = {.flash_id = FLASH_ID_UNKNOWN};
    EXPECT_EQ(cfi::flash_get_size(kBase, bank), 4u << 20);
    EXPECT_EQ(flash_sector_size(bank, 0), 64u << 10) << maker;
    // Sector 70 is the last of 63 + 8. If the driver took the listed order as it is, sector 0
    // would have 8 KiB instead.
    EXPECT_EQ(flash_sector_size(bank, 70), 8u << 10) << maker;
  }
}

TEST(CfiFlashAnswers, ImpossibleValuesAreLimited) {
  // Only the first bytes of the identification record make sense. All others are 0xff, so that numbers are as large as
  // possible.
  std::map<ulong, u8> answers = {{0x10, 'Q'}, {0x11, 'R'}, {0x12, 'Y'}, {0x13, 2}, {0x14, 0}, {0x15, 0}, {0x16, 0}};
  // Answers are numbered by 16-bit words: byte offset 0x20 gives word 0x10, the 'Q'. A byte read
  // at an odd offset gets the upper half of the word, which is 0.
  read_bus = [&](ulong offset, unsigned width) -> u32 {
    auto found = answers.find(offset / 2);
    u32 word = found == answers.end() ? 0xff : found->second;
    return width == 1 && offset % 2 ? 0 : word;
  };
  write_bus = [](ulong, unsigned, u32) {};
  flash_info_t *bank = &flash_info[0];
  *bank = {.flash_id = FLASH_ID_UNKNOWN, .addr_size = 64 << 20};
  console_output.clear();
  cfi::flash_get_size(kBase, bank);
  EXPECT_LE(bank->size, 64u << 20);
  EXPECT_LE(bank->sector_count, kMostFlashSectors);
  EXPECT_GT(bank->buffer_size, 0);
  EXPECT_NE(console_output.find("255 erase regions found, only 4 used\n"), std::string::npos);

  // Sectors so small that the table can't hold all of them: the rest is ignored.
  for (ulong place : {0x2d, 0x2f, 0x30}) answers[place] = 0;
  // Now there is one region. Its count field of 0xff00 means 65281 sectors, and its size field of
  // 0 means 128 bytes each. That is about 8 MiB, below the limit of 64 MiB, so the number of
  // sectors has to be cut.
  answers[0x2c] = 1;
  answers[0x2e] = 0xff;
  *bank = {.flash_id = FLASH_ID_UNKNOWN, .addr_size = 64 << 20};
  cfi::flash_get_size(kBase, bank);
  EXPECT_EQ(flash_sector_size(bank, bank->sector_count - 1u), flash_sector_size(bank, 0));

  // A command set number that the driver doesn't support must leave the bank unidentified, even
  // though the rest of the record is readable.
  answers[0x13] = 9;
  *bank = {.flash_id = FLASH_ID_UNKNOWN};
  EXPECT_EQ(cfi::flash_get_size(kBase, bank), 0u);
  EXPECT_FALSE(flash_is_known(bank));
}

}  // namespace
}  // namespace tarn
