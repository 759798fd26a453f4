// Firmware for auxiliary processors: 32-bit ELF files. They come from outside, so everything that a file says about
// itself is checked before it is used.
#include <cstring>
#include <string_view>

#include <elf.h>

#include "arch/arm/cpu/armv8/cpu.h"
#include "common/console/log.h"
#include "common/dma/dma.h"
#include "drivers/core/device.h"
#include "drivers/remoteproc/remoteproc.h"
#include "lib/bytes.h"
#include "lib/error_codes.h"
#include "memory_map/ram.h"

namespace tarn {
namespace {

struct resource_table {
  le32 ver, num, reserved[2];  // the offsets of `num` entries follow
};

class ElfFile {
 public:
  ElfFile(ulong address, ulong size) : bytes_{bytes_at(reinterpret_cast<const void *>(address), size)} {
    memcpy(&header_, bytes_.data(), sizeof(header_));
  }

  const Elf32_Ehdr &header() const { return header_; }

  // Returns a part of the file. It is empty if the part extends beyond the file or has no size.
  ByteView part(u64 offset, u64 size) const {
    return offset > bytes_.size() || size > bytes_.size() - offset ? ByteView{} : bytes_.subspan(offset, size);
  }

  // Reads entry `index` of a table. Returns false if it is outside the file.
  template <class Record>
  bool read(u64 table, u64 index, u64 entry_size, Record *record) const {
    ByteView bytes = part(table + index * entry_size, sizeof(Record));
    if (!bytes.empty()) memcpy(record, bytes.data(), sizeof(Record));
    return !bytes.empty();
  }
  bool read_segment(int index, Elf32_Phdr *segment) const {
    return read(header_.e_phoff, index, sizeof(*segment), segment);
  }
  bool read_section(int index, Elf32_Shdr *section) const {
    return read(header_.e_shoff, index, sizeof(*section), section);
  }

 private:
  ByteView bytes_;
  Elf32_Ehdr header_;
};

// Returns the loader's address for memory of the processor, null if the address can't be translated or isn't mapped.
u8 *reach(udevice *dev, ulong address, ulong size) {
  auto translate = driver_ops<dm_rproc_ops>(dev)->device_to_virt;
  void *target = translate ? translate(dev, address, size) : reinterpret_cast<void *>(address);
  return size <= mapped_at(reinterpret_cast<ulong>(target)) ? static_cast<u8 *>(target) : nullptr;
}

int check_segment(udevice *dev, const ElfFile &file, const Elf32_Phdr &segment) {
  if (segment.p_filesz > segment.p_memsz) return -EINVAL;
  if (segment.p_filesz && file.part(segment.p_offset, segment.p_filesz).empty()) return -ENOSPC;
  return reach(dev, segment.p_paddr, segment.p_memsz) ? 0 : -EINVAL;
}

int load_segment(udevice *dev, const ElfFile &file, const Elf32_Phdr &segment) {
  u8 *target = reach(dev, segment.p_paddr, segment.p_memsz);
  ByteView content = file.part(segment.p_offset, segment.p_filesz);
  if (!content.empty()) memcpy(target, content.data(), content.size());
  memset(target + content.size(), 0, segment.p_memsz - content.size());
  clean_for_device(target, segment.p_memsz);
  return 0;
}

using SegmentAction = int(udevice *dev, const ElfFile &file, const Elf32_Phdr &segment);

int for_each_segment(udevice *dev, const ElfFile &file, SegmentAction action) {
  for (int i = 0; i < file.header().e_phnum; i++) {
    Elf32_Phdr segment;
    if (!file.read_segment(i, &segment)) return -ENOSPC;
    if (segment.p_type != PT_LOAD || !segment.p_memsz) continue;
    if (int error = action(dev, file, segment)) return error;
  }
  return 0;
}

int find_section(const ElfFile &file, std::string_view wanted, Elf32_Shdr *section) {
  Elf32_Shdr names;
  if (file.header().e_shstrndx >= file.header().e_shnum) return -ENODATA;
  if (!file.read_section(file.header().e_shstrndx, &names)) return -ENOSPC;
  ByteView table = file.part(names.sh_offset, names.sh_size);
  std::string_view text{reinterpret_cast<const char *>(table.data()), table.size()};
  for (int i = 0; i < file.header().e_shnum; i++) {
    if (!file.read_section(i, section)) return -ENOSPC;
    if (section->sh_name >= text.size()) continue;
    std::string_view name = text.substr(section->sh_name);
    size_t end = name.find('\0');
    if (end != name.npos && name.substr(0, end) == wanted) return 0;
  }
  return -ENODATA;
}

int check_resource_table(ByteView section) {
  Reader reader{section};
  auto table = reader.take<resource_table>();
  if (!table) return -ENOSPC;
  if (table->ver != 1) return -EPROTONOSUPPORT;
  if (table->reserved[0] || table->reserved[1]) return -EBADF;
  return u64{table->num} * sizeof(u32) > reader.left() ? -ENOSPC : 0;
}

}  // namespace

int rproc_elf32_sanity_check(ulong addr, ulong size) {
  if (!addr) return -EFAULT;
  if (size < sizeof(Elf32_Ehdr)) return -ENOSPC;
  const Elf32_Ehdr header = ElfFile{addr, size}.header();
  if (memcmp(header.e_ident, ELFMAG, SELFMAG) || header.e_type != ET_EXEC || header.e_ident[EI_CLASS] != ELFCLASS32)
    return -EPROTONOSUPPORT;
  if (header.e_ident[EI_DATA] != ELFDATA2LSB) return -EILSEQ;
  if (u64{header.e_shoff} + sizeof(Elf32_Shdr) > size) return -ENOSPC;
  if (!header.e_phnum) return -ENOEXEC;
  return header.e_phoff > size ? -ENOSPC : 0;
}

int rproc_elf32_load_image(udevice *dev, ulong addr, ulong size) {
  if (int error = rproc_elf32_sanity_check(addr, size)) {
    dev_err(dev, "Invalid ELF32 Image %d\n", error);
    return error;
  }
  ElfFile file{addr, size};
  if (int error = for_each_segment(dev, file, check_segment)) return error;
  return for_each_segment(dev, file, load_segment);
}

int rproc_elf32_load_rsc_table(udevice *dev, ulong fw_addr, ulong fw_size, ulong *rsc_addr, ulong *rsc_size) {
  if (int error = rproc_elf32_sanity_check(fw_addr, fw_size)) return error;
  ElfFile file{fw_addr, fw_size};
  Elf32_Shdr section;
  if (int error = find_section(file, ".resource_table", &section)) return error;
  ByteView table = file.part(section.sh_offset, section.sh_size);
  if (int error = check_resource_table(table)) return error;

  u8 *target = reach(dev, section.sh_addr, section.sh_size);
  if (!target) return -EINVAL;
  memcpy(target, table.data(), table.size());
  clean_for_device(target, table.size());
  *rsc_addr = section.sh_addr;
  *rsc_size = section.sh_size;
  return 0;
}

}  // namespace tarn
