// The legacy image, the tables of names that all formats share, and the one routine that loads a payload.
#include "boot/image.h"

#include <cstring>

#include "boot/fit/only_signed.h"
#include "common/console/console.h"
#include "common/decompress/decompress.h"
#include "common/hash/checksum.h"
#include "common/text/format.h"
#include "common/time/bootstage.h"
#include "common/time/cyclic.h"
#include "lib/calendar.h"
#include "lib/error_codes.h"
#include "lib/text/text.h"
#include "memory_map/lmb.h"
#include "memory_map/ram.h"

namespace tarn {
namespace {

struct comp_magic_map {
  int comp_id;
  const char *name;
  u8 magic[2];
};
constinit const comp_magic_map image_comp[] = {
    {IH_COMP_BZIP2, "bzip2", {0x42, 0x5a}}, {IH_COMP_GZIP, "gzip", {0x1f, 0x8b}}, {IH_COMP_LZMA, "lzma", {0x5d, 0x00}},
    {IH_COMP_LZO, "lzo", {0x89, 0x4c}},     {IH_COMP_LZ4, "lz4", {0x04, 0x22}},   {IH_COMP_ZSTD, "zstd", {0x28, 0xb5}},
};

}  // namespace

constinit const table_entry qimage_os[] = {
    {0, "invalid", "Invalid OS"},
    {25, "arm-trusted-firmware", "ARM Trusted Firmware"},
    {IH_OS_LINUX, "linux", "Linux"},
    {IH_OS_NETBSD, "netbsd", "NetBSD"},
    {IH_OS_OSE, "ose", "Enea OSE"},
    {IH_OS_PLAN9, "plan9", "Plan 9"},
    {IH_OS_RTEMS, "rtems", "RTEMS"},
    {26, "tee", "Trusted Execution Environment"},
    {IH_OS_QTARN, "q-tarn", "Q-Tarn"},
    {IH_OS_VXWORKS, "vxworks", "VxWorks"},
    {27, "opensbi", "RISC-V OpenSBI"},
    {IH_OS_EFI, "efi", "EFI Firmware"},
    {-1, "", ""},
};

constinit const table_entry qimage_arch[] = {
    {0, "invalid", "Invalid ARCH"},
    {1, "alpha", "Alpha"},
    {IH_ARCH_ARM, "arm", "ARM"},
    {IH_ARCH_I386, "x86", "Intel x86"},
    {4, "ia64", "IA64"},
    {12, "m68k", "M68K"},
    {14, "microblaze", "MicroBlaze"},
    {5, "mips", "MIPS"},
    {6, "mips64", "MIPS 64 Bit"},
    {15, "nios2", "NIOS II"},
    {7, "powerpc", "PowerPC"},
    {7, "ppc", "PowerPC"},
    {8, "s390", "IBM S390"},
    {9, "sh", "SuperH"},
    {10, "sparc", "SPARC"},
    {11, "sparc64", "SPARC 64 Bit"},
    {16, "blackfin", "Blackfin"},
    {17, "avr32", "AVR32"},
    {20, "nds32", "NDS32"},
    {21, "or1k", "OpenRISC 1000"},
    {19, "sandbox", "Sandbox"},
    {IH_ARCH_ARM64, "arm64", "AArch64"},
    {23, "arc", "ARC"},
    {IH_ARCH_X86_64, "x86_64", "AMD x86_64"},
    {25, "xtensa", "Xtensa"},
    {26, "riscv", "RISC-V"},
    {-1, "", ""},
};

// The boot-ROM formats of other chips are only named: nothing here acts on them.
constinit const table_entry qimage_type[] = {
    {13, "aisimage", "Vendor Boot Image (aisimage)"},
    {7, "filesystem", "Filesystem Image"},
    {5, "firmware", "Firmware"},
    {8, "flat_dt", "Flat Device Tree"},
    {17, "gpimage", "Vendor Boot Image (gpimage)"},
    {2, "kernel", "Kernel Image"},
    {14, "kernel_noload", "Kernel Image (no loading done)"},
    {9, "kwbimage", "Vendor Boot Image (kwbimage)"},
    {10, "imximage", "Vendor Boot Image (imximage)"},
    {38, "imx8image", "Vendor Boot Image (imx8image)"},
    {37, "imx8mimage", "Vendor Boot Image (imx8mimage)"},
    {0, "invalid", "Invalid Image"},
    {4, "multi", "Multi-File Image"},
    {12, "omapimage", "Vendor Boot Image (omapimage)"},
    {15, "pblimage", "Vendor Boot Image (pblimage)"},
    {3, "ramdisk", "RAMDisk Image"},
    {6, "script", "Script"},
    {19, "socfpgaimage", "Vendor Boot Image (socfpgaimage)"},
    {35, "socfpgaimage_v1", "Vendor Boot Image (socfpgaimage_v1)"},
    {1, "standalone", "Standalone Program"},
    {11, "ublimage", "Vendor Boot Image (ublimage)"},
    {16, "mxsimage", "Vendor Boot Image (mxsimage)"},
    {18, "atmelimage", "Vendor Boot Image (atmelimage)"},
    {20, "x86_setup", "x86 setup.bin"},
    {21, "lpc32xximage", "Vendor Boot Image (lpc32xximage)"},
    {23, "rkimage", "Vendor Boot Image (rkimage)"},
    {24, "rksd", "Vendor Boot Image (rksd)"},
    {25, "rkspi", "Vendor Boot Image (rkspi)"},
    {30, "vybridimage", "Vendor Boot Image (vybridimage)"},
    {26, "zynqimage", "Vendor Boot Image (zynqimage)"},
    {27, "zynqmpimage", "Vendor Boot Image (zynqmpimage)"},
    {28, "zynqmpbif", "Vendor Boot Image (zynqmpbif)"},
    {29, "fpga", "FPGA Image"},
    {31, "tee", "Trusted Execution Environment Image"},
    {32, "firmware_ivt", "Firmware with HABv4 IVT"},
    {33, "pmmc", "Vendor Boot Image (pmmc)"},
    {34, "vexaimage", "Corvanetics VEXA Image"},
    {36, "mtk_image", "Vendor Boot Image (mtk_image)"},
    {39, "copro", "Coprocessor Image"},
    {40, "sunxi_egon", "Vendor Boot Image (sunxi_egon)"},
    {41, "sunxi_toc0", "Vendor Boot Image (sunxi_toc0)"},
    {42, "fdt_legacy", "legacy Image with Flat Device Tree "},
    {43, "spkgimage", "Vendor Boot Image (spkgimage)"},
    {-1, "", ""},
};

constinit const table_entry qimage_comp[] = {
    {IH_COMP_NONE, "none", "uncompressed"},    {IH_COMP_BZIP2, "bzip2", "bzip2 compressed"},
    {IH_COMP_GZIP, "gzip", "gzip compressed"}, {IH_COMP_LZMA, "lzma", "lzma compressed"},
    {IH_COMP_LZO, "lzo", "lzo compressed"},    {IH_COMP_LZ4, "lz4", "lz4 compressed"},
    {IH_COMP_ZSTD, "zstd", "zstd compressed"}, {-1, "", ""},
};

constinit const table_entry qimage_phase[] = {
    {0, "none", "any"},
    {1, "q-tarn", "Q-Tarn phase"},
    {2, "spl", "SPL Phase"},
    {-1, "", ""},
};

const table_entry *get_table_entry(const table_entry *table, int id) {
  for (; table->id >= 0; table++)
    if (table->id == id) return table;
  return nullptr;
}

const char *get_table_entry_name(const table_entry *table, const char *msg, int id) {
  const table_entry *entry = get_table_entry(table, id);
  return entry ? entry->lname : msg;
}

int get_table_entry_id(const table_entry *table, const char *, const char *name) {
  for (; table->id >= 0; table++)
    if (!strcasecmp(table->sname, name)) return table->id;
  return -1;
}

const char *genimg_get_os_name(u8 os) { return get_table_entry_name(qimage_os, "Unknown OS", os); }
const char *genimg_get_arch_name(u8 arch) { return get_table_entry_name(qimage_arch, "Unknown Architecture", arch); }
const char *genimg_get_type_name(u8 type) { return get_table_entry_name(qimage_type, "Unknown Image", type); }
const char *genimg_get_comp_name(u8 comp) { return get_table_entry_name(qimage_comp, "Unknown Compression", comp); }
int genimg_get_os_id(const char *name) { return get_table_entry_id(qimage_os, "OS", name); }
int genimg_get_arch_id(const char *name) { return get_table_entry_id(qimage_arch, "CPU", name); }
int genimg_get_type_id(const char *name) { return get_table_entry_id(qimage_type, "Image", name); }
int genimg_get_comp_id(const char *name) { return get_table_entry_id(qimage_comp, "Compression", name); }
int genimg_get_phase_id(const char *name) { return get_table_entry_id(qimage_phase, "Phase", name); }

int image_check_hcrc(const legacy_img_hdr *hdr) {
  legacy_img_hdr header = *hdr;
  header.ih_hcrc = 0;
  return crc32(0, reinterpret_cast<const u8 *>(&header), sizeof header) == hdr->ih_hcrc;
}

int image_check_dcrc(const legacy_img_hdr *hdr) {
  if (sizeof *hdr + u64{hdr->ih_size} > memory_at(ulong(hdr))) return 0;
  return crc32_wd(0, image_get_data(hdr), hdr->ih_size, kImageChunk) == hdr->ih_dcrc;
}

bool image_check_legacy(const legacy_img_hdr *hdr, bool verify, const LegacyCheckStages &stages) {
  auto refuse = [&](const char *message, int step) {
    puts(message);
    bootstage_error_name(stages.first_error + step, stages.name);
    return false;
  };
  auto pass = [&](int step) {
    if (stages.passed[step]) bootstage_mark_name(stages.passed[step], stages.name);
  };
  if (!image_check_magic(hdr)) return refuse("Bad Magic Number\n", 0);
  pass(0);
  if (!image_check_hcrc(hdr)) return refuse("Bad Header Checksum\n", 1);
  pass(1);
  image_print_contents(hdr);
  if (verify) {
    puts("   Verifying Checksum ... ");
    if (!image_check_dcrc(hdr)) return refuse("Bad Data CRC\n", 2);
    puts("OK\n");
  }
  pass(2);
  return true;
}

// The parts of a multi-file image follow a list of their sizes that ends with a zero. Headers are printed before the
// payload is verified, so the list may be garbage: it counts as empty if the parts don't fit into the payload.
static std::span<const be32> part_sizes(const legacy_img_hdr *hdr) {
  if (hdr->ih_size < sizeof(be32) || sizeof *hdr + u64{hdr->ih_size} > memory_at(ulong(hdr))) return {};
  const be32 *sizes = reinterpret_cast<const be32 *>(image_get_data(hdr));
  u64 room = align_up(u64{hdr->ih_size}, 4);
  for (size_t count = 0; sizeof(be32) <= room; count++) {
    if (!sizes[count]) return {sizes, count};
    u64 taken = sizeof(be32) + align_up(u64{sizes[count]}, 4);
    if (taken > room) break;
    room -= taken;
  }
  return {};
}

ulong image_multi_count(const legacy_img_hdr *hdr) { return part_sizes(hdr).size(); }

void image_multi_getimg(const legacy_img_hdr *hdr, ulong idx, ulong *data, ulong *len) {
  std::span<const be32> sizes = part_sizes(hdr);
  *data = *len = 0;
  if (idx >= sizes.size()) return;
  u64 offset = (sizes.size() + 1) * sizeof(be32);
  for (be32 size : sizes.first(idx)) offset += align_up(u64{size}, 4);
  if (offset + sizes[idx] > hdr->ih_size) return;
  *data = ulong(image_get_data(hdr)) + offset;
  *len = sizes[idx];
}

void genimg_print_size(u32 size) {
  printf("%d Bytes = ", size);
  print_size(size, "\n");
}

void genimg_print_time(u64 timestamp) {
  rtc_time time;
  rtc_to_tm(timestamp, &time);
  printf("%4d-%02d-%02d  %2d:%02d:%02d UTC\n", time.tm_year, time.tm_mon, time.tm_mday, time.tm_hour, time.tm_min,
         time.tm_sec);
}

void image_print_contents(const void *image) {
  const legacy_img_hdr *hdr = static_cast<const legacy_img_hdr *>(image);
  constexpr char p[] = "   ";
  printf("%sImage Name:   %.*s\n", p, int(sizeof hdr->ih_name), hdr->ih_name);
  printf("%sCreated:      ", p);
  genimg_print_time(hdr->ih_time);
  printf("%sImage Type:   ", p);
  printf("%s %s %s (%s)\n", genimg_get_arch_name(hdr->ih_arch), genimg_get_os_name(hdr->ih_os),
         genimg_get_type_name(hdr->ih_type), genimg_get_comp_name(hdr->ih_comp));
  printf("%sData Size:    ", p);
  genimg_print_size(hdr->ih_size);
  printf("%sLoad Address: %08x\n", p, u32{hdr->ih_load});
  printf("%sEntry Point:  %08x\n", p, u32{hdr->ih_ep});

  if (hdr->ih_type == IH_TYPE_MULTI || hdr->ih_type == IH_TYPE_SCRIPT) {
    printf("%sContents:\n", p);
    ulong count = image_multi_count(hdr);
    for (ulong i = 0; i < count; i++) {
      ulong data, length;
      image_multi_getimg(hdr, i, &data, &length);
      printf("%s   Image %d: ", p, int(i));
      genimg_print_size(length);
      if (hdr->ih_type == IH_TYPE_SCRIPT && i) printf("%s    Offset = 0x%08lx\n", p, data);
    }
  } else if (hdr->ih_type == IH_TYPE_FIRMWARE_IVT) {
    printf("HAB Blocks:   0x%08x   0x0000   0x%08x\n", hdr->ih_load - 0x40, hdr->ih_size - 0x2000);
  }
}

int image_decomp_type(const u8 *buf, ulong len) {
  if (len < 2) return -EINVAL;
  for (const comp_magic_map &row : image_comp)
    if (!memcmp(buf, row.magic, sizeof row.magic)) return row.comp_id;
  return IH_COMP_NONE;
}

static int decompress(int comp, void *out, ulong *out_length, const void *in, ulong in_length) {
  u8 *destination = static_cast<u8 *>(out);
  const u8 *source = static_cast<const u8 *>(in);
  switch (comp) {
    case IH_COMP_GZIP: {
      ulong length = in_length;
      int ret = gunzip(destination, *out_length, source, &length);
      *out_length = length;
      return ret;
    }
    case IH_COMP_LZMA: return lzmaBuffToBuffDecompress(destination, out_length, source, in_length);
    case IH_COMP_LZO: return lzop_decompress(source, in_length, destination, out_length);
    case IH_COMP_LZ4: return ulz4fn(source, in_length, destination, out_length);
  }
  return -ENOSYS;
}

int image_decomp(int comp, ulong load, ulong image_start, int type, void *load_buf, void *image_buf, ulong image_len,
                 uint unc_len, ulong *load_end) {
  *load_end = load;
  if (comp == IH_COMP_NONE) {
    bool in_place = load == image_start;
    printf("   %s %s\n", in_place ? "XIP" : "Loading", genimg_get_type_name(type));
    if (!in_place) {
      if (image_len > unc_len) return -ENOSPC;
      memmove_wd(load_buf, image_buf, image_len);
    }
    *load_end = load + image_len;
    return 0;
  }

  printf("   Uncompressing %s\n", genimg_get_type_name(type));
  ulong length = unc_len;
  int ret = decompress(comp, load_buf, &length, image_buf, image_len);
  if (ret == -ENOSYS) printf("Unimplemented compression type %d\n", comp);
  else *load_end = load + length;  // even if it stopped halfway
  return ret;
}

HeapPtr<std::byte> copy_out_of_the_way(const void *&packed, ulong size, ulong to, ulong &room) {
  const ulong before_packed = room_before(to, ulong(packed), size);
  if (before_packed >= room) return {};
  HeapPtr<std::byte> copy{static_cast<std::byte *>(malloc(size))};
  if (copy) packed = memcpy(copy.get(), packed, size);
  else if (only_signed_images()) room = before_packed;
  return copy;
}

void memmove_wd(void *to, const void *from, size_t len, ulong chunksz) {
  if (to == from) return;
  char *destination = static_cast<char *>(to);
  const char *source = static_cast<const char *>(from);
  bool backwards = destination > source;
  while (len) {
    size_t size = len < chunksz ? len : chunksz;
    schedule();
    len -= size;
    if (backwards) {
      memmove(destination + len, source + len, size);
    } else {
      memmove(destination, source, size);
      destination += size;
      source += size;
    }
  }
}

}  // namespace tarn
