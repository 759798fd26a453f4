// Android boot images: kernel, ramdisk and device trees follow the header, each starting on a page boundary. From
// version 3 on, an image is only one half and needs a vendor boot image as well.
#include "boot/android/android_image.h"

#include <cstring>

#include <libfdt.h>

#include "arch/global_data.h"
#include "boot/android/boot_image_header.h"
#include "boot/bootm.h"
#include "boot/image.h"
#include "common/console/console.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "env/env.h"
#include "lib/bytes.h"
#include "lib/error_codes.h"
#include "memory_map/ram.h"

namespace tarn {
namespace {

constexpr char kBootMagic[] = "ANDROID!", kVendorMagic[] = "VNDRBOOT";
constexpr size_t kMagicSize = 8;
constexpr u32 kDefaultKernelAddress = 0x10008000;  // of packaging tools; means that no address was chosen
constexpr u32 kLz4FrameMagic = 0x184d2204;
constexpr ulong kPageV3 = 4096;

struct andr_boot_img_hdr_v3 {
  char magic[8];
  le32 kernel_size, ramdisk_size;
  le32 os_version, header_size;
  le32 reserved[4];
  le32 header_version;
  char cmdline[1536];
  le32 signature_size;  // from version 4 on
};
static_assert(offsetof(andr_boot_img_hdr_v3, signature_size) == 1580);

struct andr_vnd_boot_img_hdr {
  char magic[8];
  le32 header_version, page_size;
  le32 kernel_addr, ramdisk_addr;
  le32 vendor_ramdisk_size;
  char cmdline[2048];
  le32 tags_addr;
  char name[16];
  le32 header_size;
  le32 dtb_size;
  le64 dtb_addr;
  le32 vendor_ramdisk_table_size, vendor_ramdisk_table_entry_num, vendor_ramdisk_table_entry_size;
  le32 bootconfig_size;
};
static_assert(offsetof(andr_vnd_boot_img_hdr, bootconfig_size) == 2124);

// A string that fills its field has no terminating zero.
std::string_view text(const char *field, size_t room) { return {field, strnlen(field, room)}; }

// What the headers of all versions are converted to.
struct andr_image_data {
  ulong kernel_ptr;
  u32 kernel_size;
  u32 ramdisk_size;
  ulong vendor_ramdisk_ptr;
  u32 vendor_ramdisk_size, boot_ramdisk_size;
  ulong second_ptr;
  u32 second_size;
  ulong dtb_ptr;
  u32 dtb_size;
  ulong recovery_dtbo_ptr;
  u32 recovery_dtbo_size;
  std::string_view kcmdline, kcmdline_extra, image_name;
  ulong bootconfig_addr, bootconfig_size;
  ulong kernel_addr, ramdisk_addr, ramdisk_ptr;
  ulong dtb_load_addr, tags_addr;
  u32 header_version;
  ulong boot_img_total_size, vendor_boot_img_total_size;
};

// Finds the parts of an image, which follow the header one after another, each starting on a page boundary.
class Areas {
 public:
  Areas(ulong image, ulong page) : page_{page}, next_{image + page} {}
  ulong take(u32 size) {
    ulong start = next_;
    next_ += (size + page_ - 1) / page_ * page_;
    return start;
  }
  ulong end() const { return next_; }

 private:
  ulong page_, next_;
};

bool read_v0(const andr_boot_img_hdr_v0 &hdr, andr_image_data &data) {
  if (!hdr.page_size) {
    printf("Incorrect boot image header\n");
    return false;
  }
  Areas areas{ulong(&hdr), hdr.page_size};
  data.header_version = hdr.header_version;
  data.image_name = text(hdr.name, sizeof hdr.name);
  data.kcmdline = text(hdr.cmdline, sizeof hdr.cmdline);
  data.kcmdline_extra = text(hdr.extra_cmdline, sizeof hdr.extra_cmdline);
  data.kernel_addr = hdr.kernel_addr;
  data.ramdisk_addr = hdr.ramdisk_addr;
  data.tags_addr = hdr.tags_addr;

  data.kernel_size = hdr.kernel_size;
  data.kernel_ptr = areas.take(data.kernel_size);
  data.ramdisk_size = data.boot_ramdisk_size = hdr.ramdisk_size;
  data.ramdisk_ptr = areas.take(data.ramdisk_size);
  data.second_size = hdr.second_size;
  data.second_ptr = areas.take(data.second_size);
  if (data.header_version >= 1) {
    data.recovery_dtbo_size = hdr.recovery_dtbo_size;
    data.recovery_dtbo_ptr = areas.take(data.recovery_dtbo_size);
  }
  if (data.header_version >= 2) {
    data.dtb_size = hdr.dtb_size;
    data.dtb_ptr = areas.take(data.dtb_size);
    data.dtb_load_addr = hdr.dtb_addr;
  }
  data.boot_img_total_size = areas.end() - ulong(&hdr);
  if (data.boot_img_total_size > memory_at(ulong(&hdr))) {
    printf("Incorrect boot image header\n");
    return false;
  }
  return true;
}

constexpr char kBootconfigMagic[] = "#BOOTCONFIG\n";
constexpr size_t kBootconfigMagicSize = sizeof kBootconfigMagic - 1;
struct BootconfigTrailer {
  le32 size, checksum;
  char magic[kBootconfigMagicSize];
};
static_assert(sizeof(BootconfigTrailer) == 20);

// The kernel finds the boot configuration by the trailer at its end. Returns the number of bytes added.
size_t add_bootconfig_trailer(ulong address, size_t size) {
  u8 *block = reinterpret_cast<u8 *>(address);
  if (!size || (size >= kBootconfigMagicSize &&
                !memcmp(block + size - kBootconfigMagicSize, kBootconfigMagic, kBootconfigMagicSize)))
    return 0;
  u32 checksum = 0;
  for (size_t i = 0; i < size; i++) checksum += block[i];
  BootconfigTrailer trailer{u32(size), checksum, {}};
  memcpy(trailer.magic, kBootconfigMagic, kBootconfigMagicSize);
  memcpy(block + size, &trailer, sizeof trailer);
  return sizeof trailer;
}

bool read_v3(const andr_boot_img_hdr_v3 &hdr, const andr_vnd_boot_img_hdr &vendor, andr_image_data &data) {
  if (!vendor.page_size) {
    printf("Incorrect vendor boot image header\n");
    return false;
  }
  data.header_version = hdr.header_version;
  data.kcmdline = text(hdr.cmdline, sizeof hdr.cmdline);
  data.kcmdline_extra = text(vendor.cmdline, sizeof vendor.cmdline);
  data.image_name = text(vendor.name, sizeof vendor.name);
  data.tags_addr = vendor.tags_addr;
  data.kernel_addr = vendor.kernel_addr;
  data.ramdisk_addr = vendor.ramdisk_addr;
  data.dtb_load_addr = vendor.dtb_addr;
  data.ramdisk_ptr = env_get_hex("ramdisk_addr_r", 0);

  data.kernel_size = hdr.kernel_size;
  data.kernel_ptr = ulong(&hdr) + kPageV3;
  data.boot_ramdisk_size = hdr.ramdisk_size;
  data.vendor_ramdisk_size = vendor.vendor_ramdisk_size;
  data.ramdisk_size = data.boot_ramdisk_size + data.vendor_ramdisk_size;

  Areas areas{ulong(&vendor), vendor.page_size};
  data.vendor_ramdisk_ptr = areas.take(data.vendor_ramdisk_size);
  data.dtb_size = vendor.dtb_size;
  data.dtb_ptr = areas.take(data.dtb_size);
  areas.take(vendor.vendor_ramdisk_table_size);
  data.bootconfig_size = vendor.bootconfig_size;
  data.bootconfig_addr = areas.take(data.bootconfig_size);
  data.bootconfig_size += add_bootconfig_trailer(data.bootconfig_addr, data.bootconfig_size);
  data.ramdisk_size += data.bootconfig_size;
  data.vendor_boot_img_total_size = areas.end() - ulong(&vendor);
  return true;
}

bool android_image_get_data(const void *boot_hdr, const void *vendor_boot_hdr, andr_image_data &data) {
  data = {};
  if (!boot_hdr) {
    printf("boot_hdr or data params can't be NULL\n");
    return false;
  }
  if (!is_android_boot_image_header(boot_hdr)) {
    printf("Incorrect boot image header\n");
    return false;
  }
  const auto &v0 = *static_cast<const andr_boot_img_hdr_v0 *>(boot_hdr);
  if (v0.header_version <= 2) return read_v0(v0, data);
  if (!vendor_boot_hdr) {
    printf("For boot header v3+ vendor boot image has to be provided\n");
    return false;
  }
  if (!is_android_vendor_boot_image_header(vendor_boot_hdr)) {
    printf("Incorrect vendor boot image header\n");
    return false;
  }
  return read_v3(*static_cast<const andr_boot_img_hdr_v3 *>(boot_hdr),
                 *static_cast<const andr_vnd_boot_img_hdr *>(vendor_boot_hdr), data);
}

ulong kernel_compression(const andr_image_data &data) {
  const u8 *kernel = reinterpret_cast<const u8 *>(data.kernel_ptr);
  const auto *legacy = reinterpret_cast<const legacy_img_hdr *>(kernel);
  if (data.kernel_size > sizeof *legacy && image_check_magic(legacy)) return legacy->ih_comp;
  le32 magic;
  if (data.kernel_size < sizeof magic) return IH_COMP_NONE;
  memcpy(&magic, kernel, sizeof magic);
  return magic == kLz4FrameMagic ? IH_COMP_LZ4 : image_decomp_type(kernel, sizeof magic);
}

// Compressed kernels can't run inside the image, nor can arm64 ones, which need more than page alignment.
bool can_run_in_place(const andr_image_data &data) {
  return kernel_compression(data) == IH_COMP_NONE &&
         (data.kernel_size < kArm64KernelHeader || !is_arm64_kernel(data.kernel_ptr));
}

ulong kernel_load_address(const andr_image_data &data) {
  if (data.kernel_addr == kDefaultKernelAddress)
    return can_run_in_place(data) ? data.kernel_ptr : gd->bd->bi_dram[0].start;
  if (!data.kernel_addr && !data.ramdisk_addr) return env_get_hex("kernel_addr_r", 0);
  return data.kernel_addr;
}

uint kibibytes(u32 size) { return uint((u64{size} + 1023) / 1024); }

int extend_bootargs(const andr_image_data &data) {
  const char *old = env_get("bootargs");
  size_t room = (old ? strlen(old) + 1 : 0) + data.kcmdline.size() + 1 + data.kcmdline_extra.size() + 1;
  HeapPtr<char> buffer = HeapPtr<char>::zeroed(room);
  if (!buffer) {
    printf("Error: malloc in android_image_get_kernel failed!\n");
    return -ENOMEM;
  }
  size_t used = old ? snprintf(buffer.get(), room, "%s ", old) : 0;
  // Packaging tools split a long command line where its first field ends (old ones keep a terminating zero there), even
  // within a word.
  const bool is_split = data.header_version <= 2 && data.kcmdline.size() >= sizeof andr_boot_img_hdr_v0::cmdline - 1;
  for (std::string_view part : {data.kcmdline, data.kcmdline_extra}) {
    if (part.empty()) continue;
    if (part.data() == data.kcmdline_extra.data() && !is_split) buffer[used++] = ' ';
    memcpy(buffer.get() + used, part.data(), part.size());
    used += part.size();
  }
  env_set("bootargs", buffer.get());
  return 0;
}

}  // namespace

bool is_android_boot_image_header(const void *hdr) { return !memcmp(hdr, kBootMagic, kMagicSize); }
bool is_android_vendor_boot_image_header(const void *hdr) { return !memcmp(hdr, kVendorMagic, kMagicSize); }

int android_image_get_kernel(const void *hdr, const void *vendor_boot_img, int, ulong *os_data, ulong *os_len) {
  andr_image_data data;
  if (!android_image_get_data(hdr, vendor_boot_img, data)) return -EINVAL;
  if (!data.image_name.empty())
    printf("Android's image name: %.*s\n", int(data.image_name.size()), data.image_name.data());
  printf("Kernel load addr 0x%08x size %u KiB\n", u32(kernel_load_address(data)), kibibytes(data.kernel_size));
  if (!data.kcmdline.empty()) printf("Kernel command line: %.*s\n", int(data.kcmdline.size()), data.kcmdline.data());
  if (!data.kcmdline_extra.empty())
    printf("Kernel extra command line: %.*s\n", int(data.kcmdline_extra.size()), data.kcmdline_extra.data());
  if (int ret = extend_bootargs(data)) return ret;

  *os_data = data.kernel_ptr;
  *os_len = data.kernel_size;
  const auto *legacy = reinterpret_cast<const legacy_img_hdr *>(data.kernel_ptr);
  if (data.kernel_size > sizeof *legacy && image_check_magic(legacy)) {
    ulong room = data.kernel_size - sizeof *legacy;
    if (legacy->ih_size > room) return -EINVAL;
    *os_data = ulong(image_get_data(legacy));
    *os_len = legacy->ih_size;
  }
  return 0;
}

ulong android_image_get_end(const void *hdr, const void *vendor_boot_img) {
  andr_image_data data;
  if (!android_image_get_data(hdr, vendor_boot_img, data)) return -EINVAL;
  return data.header_version > 2 ? 0 : ulong(hdr) + data.boot_img_total_size;
}

ulong android_image_get_kload(const void *hdr, const void *vendor_boot_img) {
  andr_image_data data;
  return android_image_get_data(hdr, vendor_boot_img, data) ? kernel_load_address(data) : -EINVAL;
}

ulong android_image_get_kcomp(const void *hdr, const void *vendor_boot_img) {
  andr_image_data data;
  return android_image_get_data(hdr, vendor_boot_img, data) ? kernel_compression(data) : -EINVAL;
}

int android_image_get_ramdisk(const void *hdr, const void *vendor_boot_img, ulong *rd_data, ulong *rd_len) {
  andr_image_data data;
  if (!android_image_get_data(hdr, vendor_boot_img, data)) return -EINVAL;
  if (!data.ramdisk_size) {
    *rd_data = *rd_len = 0;
    return -1;
  }
  if (data.header_version > 2) {
    // The kernel expects the parts back to back.
    u8 *to = reinterpret_cast<u8 *>(data.ramdisk_ptr);
    ulong boot_ramdisk = ulong(hdr) + kPageV3 + align_up(ulong{data.kernel_size}, kPageV3);
    auto append = [&](ulong from, ulong size) {
      memmove(to, reinterpret_cast<void *>(from), size);
      to += size;
    };
    append(data.vendor_ramdisk_ptr, data.vendor_ramdisk_size);
    append(boot_ramdisk, data.boot_ramdisk_size);
    append(data.bootconfig_addr, data.bootconfig_size);
  }
  printf("RAM disk load addr 0x%08lx size %u KiB\n", data.ramdisk_ptr, kibibytes(data.ramdisk_size));
  *rd_data = data.ramdisk_ptr;
  *rd_len = data.ramdisk_size;
  return 0;
}

int android_image_get_second(const void *hdr, ulong *second_data, ulong *second_len) {
  const auto *v0 = static_cast<const andr_boot_img_hdr_v0 *>(hdr);
  if (v0->header_version > 2) {
    printf("Second stage bootloader is only supported for boot image version <= 2\n");
    return -EOPNOTSUPP;
  }
  andr_image_data data;
  if (!android_image_get_data(hdr, nullptr, data)) return -EINVAL;
  *second_data = data.second_size ? data.second_ptr : 0;
  *second_len = data.second_size;
  if (!data.second_size) return -1;
  printf("second address is 0x%lx\n", *second_data);
  return 0;
}

bool android_image_get_dtb_img_addr(ulong hdr_addr, ulong vhdr_addr, ulong *addr) {
  const void *hdr = reinterpret_cast<const void *>(hdr_addr);
  auto failed = [](const char *message) {
    puts(message);
    return false;
  };
  if (!is_android_boot_image_header(hdr)) return failed("Error: Boot Image header is incorrect\n");
  u32 version = static_cast<const andr_boot_img_hdr_v0 *>(hdr)->header_version;
  if (version < 2) return failed("Error: header_version must be >= 2 to get dtb\n");
  andr_image_data data;
  if (!android_image_get_data(hdr, reinterpret_cast<const void *>(vhdr_addr), data)) return false;
  if (!data.dtb_size) return failed("Error: dtb_size is 0\n");
  *addr = data.dtb_ptr;
  return true;
}

bool android_image_get_dtb_by_index(ulong hdr_addr, ulong vendor_boot_img, u32 index, ulong *addr, u32 *size) {
  constexpr ulong kNoVendorImage = ~0ul;
  if (vendor_boot_img == kNoVendorImage) vendor_boot_img = 0;
  andr_image_data data;
  if (!android_image_get_data(reinterpret_cast<const void *>(hdr_addr), reinterpret_cast<const void *>(vendor_boot_img),
                              data))
    return false;
  ulong area;
  if (!android_image_get_dtb_img_addr(hdr_addr, vendor_boot_img, &area)) return false;
  if (android_dt_check_header(area)) return android_dt_get_fdt_by_index(area, index, addr, size);

  // Without a table, the trees are stored back to back.
  ulong end = area + data.dtb_size, tree = area;
  for (u32 i = 0;; i++) {
    if (tree >= end) {
      printf("Error: Index is out of bounds (%u/%u)\n", index, i);
      return false;
    }
    u32 tree_size = android_tree_size(tree, end - tree);
    if (!tree_size) {
      printf("Error: Invalid FDT header for index %u\n", i);
      return false;
    }
    if (i == index) {
      *addr = tree;
      *size = tree_size;
      return true;
    }
    tree += tree_size;
  }
}

void android_print_contents(const void *image) {
  const auto &hdr = *static_cast<const andr_boot_img_hdr_v0 *>(image);
  if (hdr.header_version > 2) {
    printf("Content print is not supported for boot image header version > 2");
    return;
  }
  constexpr char p[] = "   ";
  u32 version = hdr.os_version, release = version >> 11, level = version & 0x7ff;
  std::string_view name = text(hdr.name, sizeof hdr.name), cmdline = text(hdr.cmdline, sizeof hdr.cmdline);
  printf("%skernel size:          %x\n", p, u32{hdr.kernel_size});
  printf("%skernel address:       %x\n", p, u32{hdr.kernel_addr});
  printf("%sramdisk size:         %x\n", p, u32{hdr.ramdisk_size});
  printf("%sramdisk address:      %x\n", p, u32{hdr.ramdisk_addr});
  printf("%ssecond size:          %x\n", p, u32{hdr.second_size});
  printf("%ssecond address:       %x\n", p, u32{hdr.second_addr});
  printf("%stags address:         %x\n", p, u32{hdr.tags_addr});
  printf("%spage size:            %x\n", p, u32{hdr.page_size});
  printf("%sos_version:           %x (ver: %u.%u.%u, level: %u.%u)\n", p, version, release >> 14 & 0x7f,
         release >> 7 & 0x7f, release & 0x7f, (level >> 4) + 2000, level & 0xf);
  printf("%sname:                 %.*s\n", p, int(name.size()), name.data());
  printf("%scmdline:              %.*s\n", p, int(cmdline.size()), cmdline.data());
  printf("%sheader_version:       %d\n", p, u32{hdr.header_version});
  if (hdr.header_version >= 1) {
    printf("%srecovery dtbo size:   %x\n", p, u32{hdr.recovery_dtbo_size});
    printf("%srecovery dtbo offset: %llx\n", p, u64{hdr.recovery_dtbo_offset});
    printf("%sheader size:          %x\n", p, u32{hdr.header_size});
  }
  if (hdr.header_version >= 2) {
    printf("%sdtb size:             %x\n", p, u32{hdr.dtb_size});
    printf("%sdtb addr:             %llx\n", p, u64{hdr.dtb_addr});
  }
}

}  // namespace tarn
