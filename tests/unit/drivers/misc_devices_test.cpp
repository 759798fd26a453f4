// Small non-volatile memories: OTP words, backup registers, and the cells that the device tree defines in them.
#include <cstring>
#include <map>

#include "driver_model.h"
#include "drivers/misc/misc.h"
#include "lib/error_codes.h"
#include "secure_world.h"

namespace tarn {

// The secure firmware's fuse service.
static std::map<ulong, u32> firmware_words;
// Shows which service was requested last. A test sets it to 0 to see that no call was made.
static ulong last_operation;

static arm_smccc_res fuse_service(ulong function, ulong operation, ulong word, ulong value) {
  last_operation = operation;
  // Word 13 stands for one that the firmware refuses, as does any call with another function
  // number.
  bool refused = function != 0x82001003 || word == 13;
  // Operations 2 and 3 store the value. The others leave the words alone, and reading an unknown
  // word gives 0.
  if (operation == 2 || operation == 3) firmware_words[word] = value;
  return {refused ? -1ul : 0, firmware_words[word], 0, 0};
}

namespace {

// Makes the reg property for an array of the test, with the address split into two cells of 32
// bits.
std::string reg(const void *address, uint size) {
  char text[60];
  ulong number = reinterpret_cast<ulong>(address);
  snprintf(text, sizeof(text), "reg = <0x%lx 0x%lx 0x%x>; ", number >> 32, number & 0xffffffff, size);
  return text;
}

class MiscDevices : public DriverModelTest {
 protected:
  // The hook is global, so it is set for the life of the fixture and removed afterwards, or later
  // tests would call this service.
  MiscDevices() { secure_call = fuse_service; }
  ~MiscDevices() override { secure_call = nullptr; }

  const std::string cells_ = "#address-cells = <2>; #size-cells = <1>; ";
  udevice *get() {
    udevice *dev = nullptr;
    // This probes the device as well. After a failure the test goes on with a null pointer, so a
    // caller that can't accept this has to check it.
    EXPECT_EQ(uclass_first_device_err(UCLASS_MISC, &dev), 0);
    return dev;
  }
};

TEST_F(MiscDevices, OtpWordsComeFromTheFirmware) {
  u32 registers[0x80] = {};
  // There is one lock bit for each word: 35 / 32 = 1 selects the second register and 35 % 32 = 3
  // the bit.
  registers[0x4c / 4 + 1] = 1 << 3;  // word 35 is locked
  firmware_words = {{5, 0x11111111}, {6, 0x22222222}, {367, 7}};
  start(cells_ + "otp { compatible = \"zq,vexor25-bsec\"; " + reg(registers, sizeof(registers)) + "};");
  udevice *otp = get();
  u32 words[2] = {};
  // Offsets and results count bytes, four for each word. The top two bits of the offset select
  // what is accessed: none for the value, 0x80000000 for another firmware operation, and
  // 0xc0000000 for the lock state.
  EXPECT_EQ(misc_read(otp, 5 * 4, words, 8), 8);
  EXPECT_EQ(words[1], 0x22222222u);
  EXPECT_EQ(last_operation, 1u);
  EXPECT_EQ(misc_read(otp, int(0x80000000 + 5 * 4), words, 4), 4);
  EXPECT_EQ(last_operation, 4u);
  EXPECT_EQ(misc_read(otp, int(0xc0000000 + 35 * 4), words, 8), 8);
  // Word 35 is reported as locked by bit 30, and word 36 as open.
  EXPECT_EQ(words[0], 0x40000000u);
  EXPECT_EQ(words[1], 0u);

  last_operation = 0;
  words[0] = 1;
  EXPECT_EQ(misc_write(otp, int(0xc0000000), words, 4), 4);  // without the lock bit, the firmware isn't called
  EXPECT_EQ(last_operation, 0u);
  words[0] = 0x40000000;
  EXPECT_EQ(misc_write(otp, int(0xc0000000), words, 4), 4);
  EXPECT_EQ(last_operation, 7u);

  // Of the two words asked for, one exists, so 4 bytes are reported. Starting behind the last word
  // gives 0 and no error.
  EXPECT_EQ(misc_read(otp, 367 * 4, words, 8), 4);  // the last word
  EXPECT_EQ(misc_read(otp, 368 * 4, words, 8), 0);
  // The offset must be a multiple of 4, and the size must not be 0.
  EXPECT_EQ(misc_read(otp, int(0x80000002), words, 4), -EINVAL);
  EXPECT_EQ(misc_read(otp, 0, words, 0), -EINVAL);
  EXPECT_EQ(misc_read(otp, 13 * 4, words, 4), -EINVAL);  // rejected by the firmware
}

TEST_F(MiscDevices, OtpWordsAreReadFromACopyInMemory) {
  // After two header words, each OTP word takes two entries, the first of which is its value. Word
  // 1 is therefore at index 2 + 2 * 1 = 4, and there are 256 words.
  u32 mirror[2 + 2 * 256] = {0x42534543, 0, /* word 0 */ 0xaa, 0, /* word 1 */ 0xbb, 0};
  start(cells_ + "copy: memory { " + reg(mirror, sizeof(mirror)) +
        "}; otp { compatible = \"zq,vexor25-bsec\"; reg = <0 0 0x1000>; memory-region = <&copy>; };");
  udevice *otp = get();
  u32 word = 0;
  EXPECT_EQ(misc_read(otp, 4, &word, 4), 4);
  EXPECT_EQ(word, 0xbbu);
  EXPECT_EQ(misc_read(otp, int(0xc0000004), &word, 4), 4);
  EXPECT_EQ(word, 0x04000000u);  // means that the lock can't be read
  // Word 256 is just behind the copy. The copy can't be written either.
  EXPECT_EQ(misc_read(otp, 256 * 4, &word, 4), -1);
  EXPECT_EQ(misc_write(otp, 4, &word, 4), -1);
}

TEST_F(MiscDevices, AccessToBackupRegistersDependsOnTheirZone) {
  u32 block[0x100 / 4] = {}, bank[14];
  auto start_bank = [&](u32 filtering) {
    // Registers 0 to 3 form the first zone, 4 and 5 the second, and those from 6 on the third,
    // because of the limits 4 and 6. The other values divide the zones further, for example the
    // third one at 8 and 10.
    block[0x70 / 4] = 2, block[0x20 / 4] = 6 << 16 | 4, block[0x74 / 4] = 5, block[0x78 / 4] = 10 << 16 | 8;
    for (int i = 0; i < 3; i++) block[0x80 / 4 + i] = filtering >> i * 8 & 0xff;
    // Each register gets its own nonzero value, so that reading 0 can be told from a real value.
    for (u32 i = 0; i < 14; i++) bank[i] = 0x01010101 * (i + 1);
    start(cells_ + "tamp { compatible = \"simple-bus\"; #address-cells = <2>; #size-cells = <1>; ranges; " +
          reg(block, sizeof(block)) + "bank { compatible = \"zq,vexor25-tamp-nvram\"; " + reg(bank, sizeof(bank)) +
          "}; };");
  };
  struct {
    u32 filtering;       // one byte for each compartment, which is a group of zones
    // Without filtering, the three zones give no access, read access and full access. If
    // compartment 1 belongs to another processor, registers 6 and 7 can still be read but no
    // longer written.
    const char *rights;  // of each register: write, read or none
  } cases[] = {
      {0, "----rrwwwwwwww"},
      {0x112111, "----rrrrwwwwww"},  // compartment 1 belongs to another processor
      {0x212121, "--------------"},
  };
  for (auto &c : cases) {
    start_bank(c.filtering);
    udevice *dev = get();
    ASSERT_TRUE(dev);
    std::string rights;
    for (int i = 0; i < 14; i++) {
      u32 value = 0, changed = 0x77777777;
      // Accesses without the right to them report success too: a read gives 0 and a write has no
      // effect. The test therefore has to look at the values.
      EXPECT_EQ(misc_read(dev, i * 4, &value, 4), 4);
      EXPECT_EQ(misc_write(dev, i * 4, &changed, 4), 4);
      // A changed register counts as writable. Otherwise the value read before the write decides
      // between readable and closed.
      rights += bank[i] == changed ? 'w' : value ? 'r' : '-';
    }
    EXPECT_EQ(rights, c.rights);
    stop();
  }

  start_bank(0x000001);  // invalid: either all three compartments must be filtered, or none
  udevice *dev;
  EXPECT_EQ(uclass_first_device_err(UCLASS_MISC, &dev), -ENODEV);
  stop();

  start_bank(0);
  dev = get();
  bank[6] = 0x44332211;
  u8 bytes[7] = {};
  EXPECT_EQ(misc_read(dev, 6 * 4 + 2, bytes, 7), 7);  // two bytes, a whole register, one byte
  // The bytes are little-endian: the upper half of 0x44332211, all of register 7, which is
  // 0x08080808, and the first byte of register 8.
  const u8 expected[] = {0x33, 0x44, 8, 8, 8, 8, 9};
  EXPECT_EQ(memcmp(bytes, expected, 7), 0);
  EXPECT_EQ(misc_write(dev, 6 * 4 + 1, "\xee", 1), 1);
  // A single byte must leave the other three of its register unchanged.
  EXPECT_EQ(bank[6], 0x4433ee11u);
}

TEST_F(MiscDevices, NvmemCellsAreReadThroughTheirProvider) {
  // The first cell covers bytes 8 to 15, which are words 2 and 3. The second one is inside the
  // fixed layout and covers word 3 alone.
  firmware_words = {{2, 0x04030201}, {3, 0x08070605}};
  start(cells_ + R"(
    otp { compatible = "zq,vexor25-bsec"; reg = <0 0 0x1000>; #address-cells = <1>; #size-cells = <1>;
      one: address@8 { reg = <8 8>; };
      nvmem-layout { compatible = "fixed-layout"; #address-cells = <1>; #size-cells = <1>;
        two: other@c { reg = <12 4>; };
        odd: nothing { };
      };
    };
    user { compatible = "simple-bus"; nvmem-cells = <&one>, <&two>, <&odd>; nvmem-cell-names = "first", "second", "odd"; };
  )");
  udevice *user;
  ASSERT_EQ(uclass_find_device_by_name(UCLASS_SIMPLE_BUS, "user", &user), 0);
  nvmem_cell cell;
  u64 value = 0;
  ASSERT_EQ(nvmem_cell_get_by_name(user, "first", &cell), 0);
  EXPECT_EQ(nvmem_cell_read(&cell, &value, 8), 0);
  // The lower word comes first in memory, so it is the lower half of the 64-bit value.
  EXPECT_EQ(value, 0x0807060504030201u);
  // The size must be that of the cell. A shorter buffer is refused and not filled in part.
  EXPECT_EQ(nvmem_cell_read(&cell, &value, 4), -EINVAL);
  ASSERT_EQ(nvmem_cell_get_by_name(user, "second", &cell), 0);
  EXPECT_EQ(nvmem_cell_read(&cell, &value, 4), 0);
  EXPECT_EQ(u32(value), 0x08070605u);
  // The node exists but has no reg property, so there is no place to read from. A name that isn't
  // listed fails as well.
  EXPECT_EQ(nvmem_cell_get_by_name(user, "odd", &cell), -EINVAL);
  EXPECT_LT(nvmem_cell_get_by_name(user, "missing", &cell), 0);
}

}  // namespace
}  // namespace tarn
