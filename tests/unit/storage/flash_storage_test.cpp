// Tests the environment on flash memories. Their functions are replaced by simple fakes, which can lose power after
// every single page.
#include <algorithm>
#include <cstring>
#include <functional>
#include <set>
#include <span>

#include <gtest/gtest.h>
#include <sys/mman.h>

#include "arch/global_data.h"
#include "board/board.h"
#include "drivers/mtd/flash.h"
#include "drivers/mtd/spi_flash.h"
#include "env/env.h"
#include "lib/error_codes.h"
#include "platform.h"
#include "storage/environment/environment.h"

namespace tarn {
namespace {

constexpr size_t kSector = 0x40000, kPage = 256;
struct PowerCut {};

// Counts written pages and erased sectors. If `left` is set, throws an exception after so many steps, as a power cut.
struct Power {
  long steps = 0, left = -1;
  void step() {
    steps++;
    if (left >= 0 && left-- == 0) throw PowerCut();
  }
} power;

// Flash memory: an erase sets whole sectors to ones, writing only clears bits.
struct NorFlash {
  std::span<u8> bytes;
  bool writes_once = false;  // has an ECC, and refuses to write to the same 16 bytes twice

  void erase(size_t offset, size_t length) {
    ASSERT_EQ(offset % kSector + length % kSector, 0u);
    for (size_t at = offset; at < offset + length; at += kSector) {
      memset(&bytes[at], 0x5a, kSector / 2);  // the state after a power cut
      power.step();
      memset(&bytes[at], 0xff, kSector);
    }
  }
  int write(size_t offset, const void *data, size_t length) {
    const u8 *from = static_cast<const u8 *>(data);
    for (size_t size; length; offset += size, from += size, length -= size) {
      size = std::min(length, kPage);
      power.step();
      auto page = bytes.subspan(offset, size);
      if (writes_once && std::ranges::any_of(page, [](u8 byte) { return byte != 0xff; })) return -EIO;
      std::transform(page.begin(), page.end(), from, page.begin(), std::bit_and());
    }
    return 0;
  }
};

constexpr u32 kSpiStart = 0x480000;  // the start of the environment; nothing before it is accessed
std::vector<u8> spi_content(2 * kSector);
NorFlash serial_flash{spi_content};
bool unreadable[2];  // sectors of the serial flash that can't be read at the moment

constexpr ulong kMapped = 0x60900000;
NorFlash &mapped_flash() {
  static NorFlash flash = [] {
    void *memory = mmap(reinterpret_cast<void *>(kMapped), 2 * kSector, PROT_READ | PROT_WRITE,
                        MAP_PRIVATE | MAP_ANONYMOUS | MAP_FIXED_NOREPLACE, -1, 0);
    if (memory != reinterpret_cast<void *>(kMapped)) abort();
    return NorFlash{{static_cast<u8 *>(memory), 2 * kSector}};
  }();
  return flash;
}

}  // namespace

int spi_flash_probe_bus_cs(uint, uint, udevice **) { return 0; }
int spi_flash_read_dm(udevice *, u32 offset, size_t length, void *buffer) {
  if (unreadable[(offset - kSpiStart) / kSector]) return -EIO;
  memcpy(buffer, &serial_flash.bytes[offset - kSpiStart], length);
  return 0;
}
int spi_flash_write_dm(udevice *, u32 offset, size_t length, const void *buffer) {
  return serial_flash.write(offset - kSpiStart, buffer, length);
}
int spi_flash_erase_dm(udevice *, u32 offset, size_t length) {
  serial_flash.erase(offset - kSpiStart, length);
  return 0;
}
void *env_sf_get_env_addr() { return nullptr; }

int is_flash_available() { return 1; }
int flash_sect_protect(int, ulong, ulong) { return 0; }
int flash_sect_erase(ulong first, ulong last) {
  mapped_flash().erase(first - kMapped, last + 1 - first);
  return 0;
}
int flash_write(const char *source, ulong address, ulong count) {
  return mapped_flash().write(address - kMapped, source, count);
}
void flash_perror(int error) { EXPECT_EQ(error, 0); }

namespace {

struct Contents {
  std::vector<u8> spi = spi_content, mapped{mapped_flash().bytes.begin(), mapped_flash().bytes.end()};

  void put_back() const {
    std::ranges::copy(spi, spi_content.begin());
    std::ranges::copy(mapped, mapped_flash().bytes.begin());
  }
};

struct FlashStorage : testing::TestWithParam<env_location> {
  void SetUp() override {
    std::ranges::fill(serial_flash.bytes, 0xff);
    std::ranges::fill(mapped_flash().bytes, 0xff);
    serial_flash.writes_once = false;
    power = {};
    driver = std::ranges::find(env_driver_entries(), GetParam(), &env_driver::location).base();
  }
  void TearDown() override {
    hdestroy_r(&env_htab);
    gd->flags &= ~(GD_FLG_ENV_READY | GD_FLG_ENV_DEFAULT);
    gd->env_valid = ENV_INVALID;
  }
  // Loads the environment like a start of the board. Returns the value of "version".
  std::string loaded_version() {
    hdestroy_r(&env_htab);
    gd->env_valid = ENV_INVALID;
    gd->env_addr = 0;
    if (driver->init) driver->init();
    driver->load();
    const char *version = env_get("version");
    return version ? version : "(default)";
  }
  int save(const char *version) {
    env_set("version", version);
    return driver->save();
  }

  const env_driver *driver;
};

TEST_P(FlashStorage, APowerCutLeavesOldOrNewSettings) {
  EXPECT_EQ(loaded_version(), "(default)");
  ASSERT_EQ(save("first"), 0);
  std::string old = "first";
  for (const char *next : {"second", "third"}) {
    serial_flash.writes_once = old == "second";
    EXPECT_EQ(loaded_version(), old);
    const Contents before;
    power = {};
    ASSERT_EQ(save(next), 0);
    const long steps = power.steps;
    for (long cut = 0; cut < steps; cut += cut < 40 ? 1 : 151) {
      before.put_back();
      EXPECT_EQ(loaded_version(), old);
      power = {.left = cut};
      EXPECT_THROW(save(next), PowerCut);
      power = {};
      std::string version = loaded_version();
      EXPECT_TRUE(version == old || version == next) << version << " after " << cut;
      // The next save must succeed, too.
      ASSERT_EQ(save("later"), 0);
      EXPECT_EQ(loaded_version(), "later");
    }
    before.put_back();
    EXPECT_EQ(loaded_version(), old);
    ASSERT_EQ(save(next), 0);
    old = next;
  }
}

TEST_P(FlashStorage, SavingKeepsTheRestOfTheSector) {
  constexpr char kNeighbour[] = "somebody else's";
  loaded_version();
  for (NorFlash *flash : {&serial_flash, &mapped_flash()}) {
    for (size_t sector : {size_t{0}, kSector}) {
      memcpy(&flash->bytes[sector + kEnvironmentSize], kNeighbour, sizeof kNeighbour);
      memcpy(&flash->bytes[sector + kSector - sizeof kNeighbour], kNeighbour, sizeof kNeighbour);
    }
  }
  for (int i = 0; i < 3; i++) ASSERT_EQ(save("x"), 0);
  for (NorFlash *flash : {&serial_flash, &mapped_flash()}) {
    for (size_t sector : {size_t{0}, kSector}) {
      EXPECT_STREQ(reinterpret_cast<char *>(&flash->bytes[sector + kEnvironmentSize]), kNeighbour);
      EXPECT_STREQ(reinterpret_cast<char *>(&flash->bytes[sector + kSector - sizeof kNeighbour]), kNeighbour);
    }
  }
}

struct UnreadableStorage : FlashStorage {};

// After a temporary read error, saving must not replace settings that may be newer than those that were loaded.
TEST_P(UnreadableStorage, IsNotOverwritten) {
  loaded_version();
  ASSERT_EQ(save("old"), 0);
  ASSERT_EQ(save("new"), 0);
  const Contents stored;
  std::set<std::string> loaded;
  for (auto [first, second] : {std::pair{true, true}, {true, false}, {false, true}}) {
    stored.put_back();
    unreadable[0] = first;
    unreadable[1] = second;
    const std::string version = loaded_version();
    loaded.insert(version);
    unreadable[0] = unreadable[1] = false;
    EXPECT_EQ(save("later") == 0, version == "new") << version;
    EXPECT_EQ(loaded_version(), version == "new" ? "later" : "new");
  }
  EXPECT_EQ(loaded, (std::set<std::string>{"(default)", "old", "new"}));
  // A user who resets the environment can save it all the same.
  unreadable[0] = unreadable[1] = true;
  loaded_version();
  unreadable[0] = unreadable[1] = false;
  env_set_default(nullptr, 0);
  EXPECT_EQ(save("reset"), 0);
  EXPECT_EQ(loaded_version(), "reset");
}

INSTANTIATE_TEST_SUITE_P(Media, UnreadableStorage, testing::Values(ENVL_SPI_FLASH));
INSTANTIATE_TEST_SUITE_P(Media, FlashStorage, testing::Values(ENVL_SPI_FLASH, ENVL_FLASH));

}  // namespace
}  // namespace tarn
