// Firmware files for auxiliary processors, valid and malicious ones, and the "rproc" command.
#include "drivers/remoteproc/remoteproc.h"

#include <cstring>
#include <functional>

#include <elf.h>

#include "driver_model.h"
#include "lib/error_codes.h"
#include "shell/cli.h"

namespace tarn {

namespace {

// The processor sees its memory at 0x10000000.
constexpr u32 kDeviceBase = 0x10000000;
// Stands for the device addresses 0x10000000 to 0x10000fff.
u8 processor_memory[0x1000];

// An address below the base wraps around to a huge offset and fails the first comparison. The size
// is compared with the room left after the offset, because a sum of both could overflow. At offset
// 0x800, for instance, up to 0x800 bytes are accepted.
void *fake_device_to_virt(udevice *, ulong da, ulong size) {
  ulong offset = da - kDeviceBase;
  return offset < sizeof(processor_memory) && size <= sizeof(processor_memory) - offset ? processor_memory + offset
                                                                                        : nullptr;
}
int fake_load(udevice *dev, ulong addr, ulong size) { return rproc_elf32_load_image(dev, addr, size); }
int fake_start(udevice *) { return 0; }
// The command shows a result of 1 as "NOT Running".
int fake_is_running(udevice *) { return 1; }

// There is no ping callback, so the ping command ends with error -38, which is -ENOSYS.
constexpr dm_rproc_ops fake_rproc_ops = {
    .load = fake_load, .start = fake_start, .is_running = fake_is_running, .device_to_virt = fake_device_to_virt};
constexpr udevice_id fake_rproc_ids[] = {{"test,rproc"}, {}};

}  // namespace

DRIVER(fake_rproc) = {
    .name = "fake_rproc", .id = UCLASS_REMOTEPROC, .of_match = fake_rproc_ids, .ops = &fake_rproc_ops};

namespace {

// Code followed by zeroed memory, and a resource table.
struct Firmware {
  // The struct is the file itself: the offset of a member is its offset in the file, and the size
  // of the struct is the size of the file.
  Elf32_Ehdr header{};
  Elf32_Phdr segments[2]{};
  Elf32_Shdr sections[2]{};
  // Name 0 is the empty string and ".resource_table" starts at index 1, which is the sh_name of
  // the second section.
  char names[24] = "\0.resource_table";
  struct {
    // The fixed part takes 16 bytes and the single entry offset 4, so that offset, 20, points just
    // past them, to the end of the table.
    u32 version = 1, count = 1, reserved[2]{}, offset = 20;
  } resources;
  u8 code[0x100];

  Firmware() {
    // The E is written as \x45 because it is a hexadecimal digit and would otherwise be read as
    // part of \x7f. The three ones mean 32-bit, little-endian and the current ELF version.
    memcpy(header.e_ident, "\x7f\x45LF\1\1\1", 7);
    header.e_type = ET_EXEC;
    header.e_phoff = offsetof(Firmware, segments);
    // The index of the name section, e_shstrndx, stays 0 and so selects sections[0].
    header.e_shoff = offsetof(Firmware, sections);
    header.e_phnum = 2;
    header.e_shnum = 2;
    memset(code, 0xc0, sizeof(code));
    // Its impossible size must do no harm, since only PT_LOAD segments are loaded.
    segments[0] = {.p_type = PT_NOTE, .p_filesz = 0xffffffff};
    // The 0x100 bytes of code go to offsets 0x100 to 0x1ff, and the rest of the 0x300 bytes, up to
    // 0x3ff, must be zeroed.
    segments[1] = {.p_type = PT_LOAD,
                   .p_offset = offsetof(Firmware, code),
                   .p_paddr = kDeviceBase + 0x100,
                   .p_filesz = sizeof(code),
                   .p_memsz = 0x300};
    sections[0] = {.sh_type = SHT_STRTAB, .sh_offset = offsetof(Firmware, names), .sh_size = sizeof(names)};
    sections[1] = {.sh_name = 1,
                   .sh_addr = kDeviceBase + 0x800,
                   .sh_offset = offsetof(Firmware, resources),
                   .sh_size = sizeof(resources)};
  }
  ulong address() const { return ulong(this); }
};

class RemoteProcessor : public DriverModelTest {
 protected:
  void SetUp() override {
    start(
        "a { compatible = \"test,rproc\"; remoteproc-name = \"m33\"; };"
        "b { compatible = \"test,rproc\"; remoteproc-name = \"m33\"; };");
    ASSERT_EQ(uclass_get_device(UCLASS_REMOTEPROC, 0, &dev_), 0);
    // A fill value that differs from both code and zeroes, so that untouched bytes can be
    // recognized.
    memset(processor_memory, 0xee, sizeof(processor_memory));
  }
  udevice *dev_;
};

TEST_F(RemoteProcessor, LoadsSegmentsAndResourceTable) {
  Firmware firmware;
  ASSERT_EQ(rproc_elf32_load_image(dev_, firmware.address(), sizeof(firmware)), 0);
  // These offsets are the bytes on either side of the borders between untouched memory, code and
  // zeroes.
  EXPECT_EQ(processor_memory[0xff], 0xee);
  EXPECT_EQ(processor_memory[0x1ff], 0xc0);
  EXPECT_EQ(processor_memory[0x200], 0);
  EXPECT_EQ(processor_memory[0x3ff], 0);
  EXPECT_EQ(processor_memory[0x400], 0xee);
  ulong table, size;
  ASSERT_EQ(rproc_elf32_load_rsc_table(dev_, firmware.address(), sizeof(firmware), &table, &size), 0);
  EXPECT_EQ(table, kDeviceBase + 0x800);
  EXPECT_EQ(size, sizeof(firmware.resources));
  EXPECT_EQ(memcmp(processor_memory + 0x800, &firmware.resources, size), 0);
}

TEST_F(RemoteProcessor, InvalidFirmwareFilesAreRejected) {
  // The image and the table have separate expected results because damaged segments needn't
  // prevent loading the table, nor damaged sections loading the image. With 100 sections, the real
  // table's name is removed too, or the search would succeed before it reached the end. An entry
  // count of 0x3fffffff makes 16 + 4 * count wrap to 12 in 32 bits, which would seem to fit the 20
  // bytes.
  const struct {
    const char *what;
    std::function<void(Firmware &)> damage;
    int image, table;
  } cases[] = {
      {"big-endian", [](Firmware &f) { f.header.e_ident[EI_DATA] = ELFDATA2MSB; }, -EILSEQ, -EILSEQ},
      {"64-bit", [](Firmware &f) { f.header.e_ident[EI_CLASS] = ELFCLASS64; }, -EPROTONOSUPPORT, -EPROTONOSUPPORT},
      {"no segments", [](Firmware &f) { f.header.e_phnum = 0; }, -ENOEXEC, -ENOEXEC},
      {"wrapping section table", [](Firmware &f) { f.header.e_shoff = 0xfffffff0; }, -ENOSPC, -ENOSPC},
      {"segments beyond the end", [](Firmware &f) { f.header.e_phnum = 100; }, -ENOSPC, 0},
      {"sections beyond the end", [](Firmware &f) { f.header.e_shnum = 100, f.sections[1].sh_name = 0; }, 0, -ENOSPC},
      {"content beyond the end", [](Firmware &f) { f.segments[1].p_offset = 0xffffff80; }, -ENOSPC, 0},
      {"more content than memory", [](Firmware &f) { f.segments[1].p_memsz = 1; }, -EINVAL, 0},
      {"foreign address", [](Firmware &f) { f.segments[1].p_paddr = 0; }, -EINVAL, 0},
      {"no name table", [](Firmware &f) { f.header.e_shstrndx = 2; }, 0, -ENODATA},
      {"name beyond the table", [](Firmware &f) { f.sections[1].sh_name = 0xffffffff; }, 0, -ENODATA},
      {"foreign table address", [](Firmware &f) { f.sections[1].sh_addr = 0; }, 0, -EINVAL},
      {"wrapping entry count", [](Firmware &f) { f.resources.count = 0x3fffffff; }, 0, -ENOSPC},
      {"other table version", [](Firmware &f) { f.resources.version = 2; }, 0, -EPROTONOSUPPORT},
      {"reserved words", [](Firmware &f) { f.resources.reserved[1] = 1; }, 0, -EBADF},
  };
  for (auto &[what, damage, image, table] : cases) {
    // A fresh file, so that the cases don't add up.
    Firmware firmware;
    damage(firmware);
    memset(processor_memory, 0xee, sizeof(processor_memory));
    ulong address, size;
    EXPECT_EQ(rproc_elf32_load_rsc_table(dev_, firmware.address(), sizeof(firmware), &address, &size), table) << what;
    EXPECT_EQ(rproc_elf32_load_image(dev_, firmware.address(), sizeof(firmware)), image) << what;
    // A rejected image must not have been copied even in part, so its first target byte still has
    // the fill value.
    if (image) EXPECT_EQ(processor_memory[0x100], 0xee) << what;
  }
  // One byte less than the 52 of an ELF32 header. The temporary file lives until the end of the
  // statement, so its address is valid during the call.
  EXPECT_EQ(rproc_elf32_sanity_check(Firmware{}.address(), 51), -ENOSPC);
  EXPECT_EQ(rproc_elf32_sanity_check(0, 100), -EFAULT);
}

TEST_F(RemoteProcessor, TheCommandShowsNamesAndStates) {
  // Discards what starting the devices has printed.
  take_output();
  EXPECT_NE(run_command("rproc init", 0), 0);
  EXPECT_EQ(take_output(), "Few Remote Processors failed to be initialized\n");  // both devices have the same name
  (void)run_command("rproc list", 0);
  EXPECT_EQ(take_output(), "0 - Name:'m33' type:'internal memory mapped' supports: load start is_running \n");
  EXPECT_EQ(run_command("rproc is_running 0", 0), 0);
  // Its output is taken together with that of the command before.
  EXPECT_NE(run_command("rproc ping 0", 0), 0);
  EXPECT_EQ(take_output(), "Remote processor is NOT Running\nOperation Failed with error (-38)\n");
}

}  // namespace

}  // namespace tarn
