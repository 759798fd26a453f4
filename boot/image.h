// Boot images: the legacy container, the names and numbers that all image formats share, and where images are.
#pragma once

#include "common/heap/owner.h"
#include "env/load_address.h"
#include "lib/bytes.h"
#include "lib/types.h"

namespace tarn {

struct bootm_headers;
struct lmb;

// The legacy image: this header, then the payload.
constexpr u32 IH_MAGIC = 0x27051956;
struct legacy_img_hdr {
  be32 ih_magic;
  be32 ih_hcrc;  // over the header with this field zero
  be32 ih_time;
  be32 ih_size;  // of the payload
  be32 ih_load;
  be32 ih_ep;
  be32 ih_dcrc;  // over the payload
  u8 ih_os, ih_arch, ih_type, ih_comp;
  char ih_name[32];  // may lack a terminating zero byte
};
static_assert(sizeof(legacy_img_hdr) == 64);

enum image_os : int {
  IH_OS_NETBSD = 2,
  IH_OS_LINUX = 5,
  IH_OS_VXWORKS = 14,
  IH_OS_QTARN = 17,
  IH_OS_RTEMS = 18,
  IH_OS_OSE = 22,
  IH_OS_PLAN9 = 23,
  IH_OS_OPENRTOS = 24,
  IH_OS_TEE = 26,
  IH_OS_EFI = 28,
  IH_OS_COUNT = 29,
};

enum image_arch : int {
  IH_ARCH_ARM = 2,
  IH_ARCH_I386 = 3,
  IH_ARCH_ARM64 = 22,
  IH_ARCH_X86_64 = 24,
};

enum image_type : int {
  IH_TYPE_STANDALONE = 1,
  IH_TYPE_KERNEL = 2,
  IH_TYPE_RAMDISK = 3,
  IH_TYPE_MULTI = 4,
  IH_TYPE_FIRMWARE = 5,
  IH_TYPE_SCRIPT = 6,
  IH_TYPE_FILESYSTEM = 7,
  IH_TYPE_FLATDT = 8,
  IH_TYPE_KERNEL_NOLOAD = 14,
  IH_TYPE_X86_SETUP = 20,
  IH_TYPE_LOADABLE = 22,
  IH_TYPE_FPGA = 29,
  IH_TYPE_TEE = 31,
  IH_TYPE_FIRMWARE_IVT = 32,
};

enum image_compression : int {
  IH_COMP_NONE = 0,
  IH_COMP_GZIP = 1,
  IH_COMP_BZIP2 = 2,
  IH_COMP_LZMA = 3,
  IH_COMP_LZO = 4,
  IH_COMP_LZ4 = 5,
  IH_COMP_ZSTD = 6,
};

// One row of a table of names; a table ends with id -1.
struct table_entry {
  int id;
  const char *sname, *lname;
};
extern const table_entry qimage_os[], qimage_arch[], qimage_type[], qimage_comp[], qimage_phase[];
const table_entry *get_table_entry(const table_entry *table, int id);
const char *get_table_entry_name(const table_entry *table, const char *msg, int id);
int get_table_entry_id(const table_entry *table, const char *table_name, const char *name);
const char *genimg_get_os_name(u8 os);
const char *genimg_get_arch_name(u8 arch);
const char *genimg_get_type_name(u8 type);
const char *genimg_get_comp_name(u8 comp);
int genimg_get_os_id(const char *name);
int genimg_get_arch_id(const char *name);
int genimg_get_type_id(const char *name);
int genimg_get_comp_id(const char *name);
int genimg_get_phase_id(const char *name);

inline const u8 *image_get_data(const legacy_img_hdr *hdr) { return reinterpret_cast<const u8 *>(hdr + 1); }
inline ulong image_get_end(const legacy_img_hdr *hdr) { return ulong(hdr + 1) + hdr->ih_size; }
inline bool image_check_magic(const legacy_img_hdr *hdr) { return hdr->ih_magic == IH_MAGIC; }
[[nodiscard]] int image_check_hcrc(const legacy_img_hdr *hdr);
[[nodiscard]] int image_check_dcrc(const legacy_img_hdr *hdr);

// How the steps of a check are reported as boot stages.
struct LegacyCheckStages {
  const char *name;
  int first_error;  // for the magic number; + 1 for the header checksum, + 2 for the data's
  int passed[3];    // reported when a step succeeds; 0: nothing is reported
};
// Checks a legacy image and prints its header. Returns false after printing a message.
[[nodiscard]] bool image_check_legacy(const legacy_img_hdr *hdr, bool verify, const LegacyCheckStages &stages);
ulong image_multi_count(const legacy_img_hdr *hdr);
void image_multi_getimg(const legacy_img_hdr *hdr, ulong idx, ulong *data, ulong *len);
void image_print_contents(const void *hdr);
void genimg_print_size(u32 size);
void genimg_print_time(u64 timestamp);

int image_decomp_type(const u8 *buf, ulong len);
[[nodiscard]] int image_decomp(int comp, ulong load, ulong image_start, int type, void *load_buf, void *image_buf,
                               ulong image_len, uint unc_len, ulong *load_end);
// Output that overwrites compressed data before it is read becomes garbage, perhaps without an error. So data within
// the output's range is copied to the heap, and `packed` refers to the copy. If there is no memory for a copy, boards
// that start only signed images reduce `room`, so that the output ends before the data; others take the risk.
HeapPtr<std::byte> copy_out_of_the_way(const void *&packed, ulong size, ulong to, ulong &room);
constexpr ulong kImageChunk = 64 * KiB;  // how much of an image is processed between calls to schedule()
// Like memmove(), but calls schedule() for every chunk.
void memmove_wd(void *to, const void *from, size_t len, ulong chunksz = kImageChunk);

// Finds the script in an image. Returns 0 on success, 1 if there is no valid script, or -1 for an unknown image format.
// `size` is not used.
[[nodiscard]] int image_locate_script(void *buf, int size, const char *fit_uname, const char *confname, char **datap,
                                      uint *lenp);
// Runs the script in an image. Null names select the defaults.
[[nodiscard]] int cmd_source_script(ulong addr, const char *fit_uname, const char *confname);

// Whether one of the last files loaded has exactly this address and size. Code that loads files without sending
// EVT_FILE_LOADED calls note_loaded_file().
bool is_loaded_file(ulong start, ulong size);
void note_loaded_file(ulong start, ulong size);

// The memory that a boot may use ("bootm_low", "bootm_size"), and the size of its first part, which the kernel can
// access early on ("bootm_mapsize").
phys_addr_t env_get_bootm_low();
phys_size_t env_get_bootm_size();
phys_size_t env_get_bootm_mapsize();
constexpr ulong kDefaultMapSize = 0x10000000;
// Whether two address ranges overlap. The ends are exclusive.
constexpr bool overlap(ulong start, ulong end, ulong other_start, ulong other_end) {
  return start < other_end && other_start < end;
}

// Parses an address, optionally followed by "#" and a configuration or ":" and a sub-image of a FIT image. The names
// point into the argument. Returns `otherwise` if there is no address.
ulong parse_image_argument(const char *text, ulong otherwise, const char **conf_name, const char **image_name);
ulong genimg_get_kernel_addr_fit(const char *img_addr, const char **conf_name, const char **image_name);
ulong genimg_get_kernel_addr(const char *img_addr);

enum image_format : int {
  IMAGE_FORMAT_INVALID,
  IMAGE_FORMAT_LEGACY,
  IMAGE_FORMAT_FIT,
  IMAGE_FORMAT_ANDROID,
};
image_format genimg_get_format(const void *img_addr);
bool genimg_has_config(const bootm_headers *images);

[[nodiscard]] int boot_get_ramdisk(int argc, char *const argv[], bootm_headers *images, u8 arch, ulong *rd_start,
                                   ulong *rd_end);
[[nodiscard]] int boot_ramdisk_high(struct lmb *lmb, ulong rd_data, ulong rd_len, ulong *initrd_start,
                                    ulong *initrd_end);
[[nodiscard]] int boot_get_loadable(int argc, char *const argv[], bootm_headers *images, u8 arch, const ulong *ld_start,
                                    ulong *ld_len);
[[nodiscard]] int boot_get_setup(bootm_headers *images, u8 arch, ulong *setup_start, ulong *setup_len);
[[nodiscard]] int image_setup_linux(bootm_headers *images);

// The device tree for the operating system: choosing it, moving it, and writing into it what the loader knows.
[[nodiscard]] int boot_get_fdt(int flag, int argc, char *const argv[], u8 arch, bootm_headers *images, char **treep,
                               ulong *sizep);
[[nodiscard]] int boot_relocate_fdt(struct lmb *lmb, char **treep, ulong *sizep);
[[nodiscard]] int image_setup_libfdt(bootm_headers *images, void *blob, int size, struct lmb *lmb);

}  // namespace tarn
