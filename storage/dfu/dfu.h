// Firmware download (DFU): a list of named areas on the board's media, the alternates, and transfers to and from them
// in numbered blocks. The blocks are transported by other code: over USB, over a serial line, or from an update in
// memory. The variable "dfu_alt_info" describes the list:
//
//   mmc 0=boot part 0 1;kernel fat 0 1&ram 0=scratch ram 0x90000000 0x100000
//
// It consists of groups of alternates, each group on one medium.
#pragma once

#include <span>

#include "lib/bytes.h"

namespace tarn {

struct mtd_info;
struct dfu_entity;

enum dfu_device_type : u8 {
  DFU_DEV_MMC = 1,
  DFU_DEV_ONENAND,
  DFU_DEV_NAND,
  DFU_DEV_RAM,
  DFU_DEV_SF,
  DFU_DEV_MTD,
  DFU_DEV_VIRT,
};
const char *dfu_get_dev_type(dfu_device_type type);

enum dfu_layout : u8 {
  DFU_RAW_ADDR = 1,
  DFU_FS_FAT,
  DFU_FS_EXT2,
  DFU_FS_EXT3,
  DFU_FS_EXT4,
  DFU_RAM_ADDR,
  DFU_SKIP,
  DFU_SCRIPT,
};
const char *dfu_get_layout(dfu_layout layout);

struct mmc_internal_data {
  int dev_num;
  u64 lba_start, lba_size;
  int hw_partition;  // which contains these blocks
  char device[24];   // for files: card and partition, such as "0:1"
};
struct mtd_internal_data {
  mtd_info *info;
  u64 start, size;
  bool ubi;
};
struct ram_internal_data {
  ulong start;
  u32 size;
};
struct virt_internal_data {
  int dev_num;
};

// The result of a check for space if the image may be a script or a partition table: it may change the places of the
// images that follow.
constexpr int kDfuChangesPlaces = 1;

// Results are 0 or a negative error. Data is transferred in order, in pieces of the size of the staging buffer, which
// collects the host's blocks; only the last piece may be shorter.
struct dfu_medium_ops {
  int (*get_medium_size)(dfu_entity *dfu, u64 *size);
  s64 (*read_medium)(dfu_entity *dfu, u64 offset, ByteSpan buffer);  // the number of bytes, 0 at the end
  int (*write_medium)(dfu_entity *dfu, u64 offset, ByteView data);
  int (*flush_medium)(dfu_entity *dfu);   // after the last piece; returns 1 if it must be called again; may be null
  uint (*poll_timeout)(dfu_entity *dfu);  // how long flushing takes, in ms; may be null
  void (*free_entity)(dfu_entity *dfu);   // may be null
  // Whether there is space for an image of this size; may return kDfuChangesPlaces. Null: only writing it can tell.
  int (*check_size)(dfu_entity *dfu, u64 size);
};

struct dfu_transfer {
  bool inited;
  int i_blk_seq_num;  // of the next block
  u64 offset;         // on the medium
  size_t held;        // bytes in the staging buffer ...
  size_t taken;       // ... and how many of them the host has read
  u64 flushed;        // progress of flush_medium(), which may need several calls
  u64 r_left;         // left to read from the medium
  u32 crc;
};

// One alternate.
struct dfu_entity {
  char name[32];
  int alt;
  dfu_device_type dev_type;
  dfu_layout layout;
  ulong max_buf_size;  // 0: no limit
  const dfu_medium_ops *ops;
  union {
    mmc_internal_data mmc;
    mtd_internal_data mtd;
    ram_internal_data ram;
    virt_internal_data virt;
  } data;
  dfu_transfer transfer;
};

// --- The list ---

// Builds the list from "dfu_alt_info". If the variable is not set, it gets the board's default list first. With an
// interface or a device, the variable is only a list of alternates on that medium.
[[nodiscard]] int dfu_init_env_entities(const char *interface, const char *devstr);
void dfu_free_entities();

// These build a list step by step: dfu_alt_init() allocates space for `num` alternates, then dfu_alt_add() adds one at
// a time, and modifies `description` while parsing it.
[[nodiscard]] int dfu_alt_init(int num);
[[nodiscard]] int dfu_alt_add(const char *interface, const char *devstr, char *description);

std::span<dfu_entity> dfu_entities();
int dfu_get_alt_number();
dfu_entity *dfu_get_entity(int alt);              // null when there is none
[[nodiscard]] int dfu_get_alt(const char *name);  // the number, or -ENODEV
void dfu_show_entities();

// Set if a received script may have changed "dfu_alt_info": the code serving the host must then build the list again.
extern bool dfu_reinit_needed;

// --- Transfers ---

constexpr int kDfuWrongSequence = -1;

// Takes the next block from the host. Block numbers start at 0 and wrap around after 65535. An empty block writes the
// buffered data to the medium. Returns 0 or an error, after which the host must start again.
[[nodiscard]] int dfu_write(dfu_entity *dfu, ByteView block, int blk_seq_num);
// Completes a transfer from the host: writes all data that is still buffered to the medium.
[[nodiscard]] int dfu_flush(dfu_entity *dfu);
// Does a part of dfu_flush(), so that the host can be answered in between. Returns 1 if there is more to do.
[[nodiscard]] int dfu_flush_step(dfu_entity *dfu);
// Reads the next block for the host. Returns its length, which is less than the buffer's size at the end.
[[nodiscard]] int dfu_read(dfu_entity *dfu, ByteSpan buffer, int blk_seq_num);
// Restarts reading at any offset: the next dfu_read() begins there.
[[nodiscard]] int dfu_read_from(dfu_entity *dfu, u64 offset);
// Discards an unfinished transfer.
void dfu_transaction_cleanup(dfu_entity *dfu);
ulong dfu_get_buf_size();

[[nodiscard]] int dfu_write_from_mem_addr(dfu_entity *dfu, ByteView data);
[[nodiscard]] int dfu_write_by_name(const char *dfu_entity_name, const void *addr, uint len, const char *interface,
                                    const char *devstring);
// Whether dfu_write_by_name() would find an alternate that is large enough. Returns 0, kDfuChangesPlaces or a negative
// error.
[[nodiscard]] int dfu_check_by_name(const char *dfu_entity_name, uint len, const char *interface,
                                    const char *devstring);

// A service that is notified about transfers, and implements the virtual devices above 240: the programming service in
// download/vexaprog.
constexpr int kFirstServiceDevice = 241;
struct dfu_service {
  void (*initiated)(dfu_entity *dfu);  // may change `transfer.offset` before data is transferred
  void (*flushed)(dfu_entity *dfu);
  void (*failed)(dfu_entity *dfu, const char *message);
  const dfu_medium_ops *medium;
};
void dfu_set_service(const dfu_service *service);  // null removes it

}  // namespace tarn
