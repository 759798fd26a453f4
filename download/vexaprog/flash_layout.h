// The FlashLayout: a host tool's description of what to program. Each line is a partition, with tab-separated columns.
//
//   #Opt	Id	Name	Type	IP	Offset
//   P	0x04	fsbl1	Binary(2)	nand0	0
#pragma once

#include "common/heap/owner.h"
#include "common/text/checked_format.h"
#include "lib/bytes.h"

namespace tarn {

constexpr int kLastPartitionPhase = 240;

enum vexaprog_part_option : u8 {
  OPT_SELECT = 1,  // P: to be programmed
  OPT_EMPTY = 2,   // E: prepared, but not written
  OPT_DELETE = 4,  // D: to be erased first
};

enum vexaprog_part_type : u8 {
  PART_BINARY,
  PART_FIP,
  PART_FWU_MDATA,
  PART_ENV,
  PART_SYSTEM,
  PART_FILESYSTEM,
  PART_ESP,
  RAW_IMAGE,
};

enum vexaprog_target : u8 {
  VEXAPROG_NONE,
  VEXAPROG_MMC,
  VEXAPROG_NAND,
  VEXAPROG_NOR,
  VEXAPROG_SPI_NAND,
  VEXAPROG_RAM,
};

struct vexaprog_dev_t;

struct vexaprog_part_t {
  u8 option;  // vexaprog_part_option
  int id;     // the phase in which it is programmed
  vexaprog_part_type part_type;
  vexaprog_target target;
  u8 dev_id;  // which of the target's devices
  char name[17];
  u64 addr, size;  // on the device, in bytes; the size is set when the device is opened
  int bin_nb;      // number of copies
  vexaprog_dev_t *dev;
  s16 part_id;  // on the device, from 1; 0: the whole device; kBoot1 and kBoot2: a card's boot partitions
  int alt_id;   // the alternate through which it is written, -1 for none

  bool selected() const { return option & OPT_SELECT; }
  bool to_be_erased() const { return selected() && option & OPT_DELETE; }
  bool to_be_written() const { return selected() && !(option & OPT_EMPTY); }
  bool is_boot_area() const { return part_id < 0; }
  int boot_area() const { return -part_id; }  // 1 or 2
};
constexpr s16 kBoot1 = -1, kBoot2 = -2;

struct FlashLayout {
  HeapPtr<vexaprog_part_t> parts;
  int count = 0;
};

// Reports why a layout was rejected. `keep` is a printf-like function that stores the message for the host.
struct ReportError {
  void (*keep)(const char *format, ...);
  template <class... Arguments>
  void operator()(Format<Arguments...> format, Arguments... arguments) const {
    keep(format.text, arguments...);
  }
};

// Returns 0 or a negative error. If there is an image header before the text, it is checked and skipped.
[[nodiscard]] int parse_flash_layout(ByteView file, FlashLayout *layout, ReportError report);

// --- The headers of signed images ---

enum image_header_type { HEADER_NONE, HEADER_VEXA_V1, HEADER_VEXA_V2, HEADER_FIP };
struct image_header_s {
  image_header_type type;
  u32 image_checksum, image_length;
  u64 length;  // of the header
};
constexpr size_t kLongestHeader = 512;
image_header_s vexaprog_header_check(ByteView file);

}  // namespace tarn
