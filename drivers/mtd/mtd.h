// Flash memories and their partitions. All of them are described by an `mtd_info`, with the geometry and the driver's
// operations. Callers don't use these operations directly, but through the functions below, which check the arguments.
#pragma once

#include "devicetree/ofnode_handle.h"
#include "lib/containers/list.h"
#include "lib/file_offset.h"

namespace tarn {

struct mtd_info;
struct nand_ecclayout;
struct udevice;

enum mtd_type : u8 {
  MTD_RAM = 1,
  MTD_ROM = 2,
  MTD_NORFLASH = 3,
  MTD_NANDFLASH = 4,
  MTD_DATAFLASH = 6,
  MTD_UBIVOLUME = 7,
  MTD_MLCNANDFLASH = 8,
};

constexpr u32 MTDF_WRITABLE = 0x400;
constexpr u32 MTDF_BIT_WRITABLE = 0x800;   // bits can be cleared at any time, without an erase
constexpr u32 MTDF_POWERUP_LOCK = 0x2000;  // locked after power-up, so unlocked when registered

struct mtd_erase_region_info {
  u64 offset;
  u32 erasesize;
  u32 numblocks;
  ulong *lockmap;
};

struct mtd_ecc_stats {
  u32 corrected, failed, badblocks, bbtblocks;
};

constexpr u8 MTD_ERASE_DONE = 8, MTD_ERASE_FAILED = 0x10;
constexpr u64 MTD_FAIL_ADDR_UNKNOWN = ~0ull;

struct erase_info {
  mtd_info *mtd;
  u64 addr, len;
  u64 fail_addr;
  ulong time, retries;
  u32 dev, cell;
  ulong priv;
  u8 state;
  erase_info *next;
  s32 scrub;
};

enum : u32 {
  MTD_OPS_PLACE_OOB = 0,  // at the given offset of the raw out-of-band area
  MTD_OPS_AUTO_OOB = 1,   // only the free bytes of the layout, without gaps
  MTD_OPS_RAW = 2,        // without ECC
};

struct mtd_oob_ops {
  u32 mode;
  size_t len, retlen;
  size_t ooblen, oobretlen;
  u32 ooboffs;
  u8 *datbuf, *oobbuf;  // either may be null
};

struct mtd_oob_region {
  u32 offset, length;
};

// Each function returns one section of the out-of-band area: `ecc` those with ECC bytes, `rfree` the free ones. Both
// number their sections from 0, and return -ERANGE after the last one.
struct mtd_ooblayout_ops {
  int (*ecc)(mtd_info *mtd, int section, mtd_oob_region *region);
  int (*rfree)(mtd_info *mtd, int section, mtd_oob_region *region);
};

struct otp_info {
  u32 start, length, locked;
};

struct mtd_info {
  u8 type;  // an mtd_type
  u32 flags;
  u64 size;
  u32 erasesize;
  u32 writesize;  // the smallest unit that can be written; never 0
  u32 writebufsize;
  u32 oobsize;   // for each page
  u32 oobavail;  // how much of it is free for users
  // These are 0 if the size isn't a power of two.
  u32 erasesize_shift, writesize_shift, erasesize_mask, writesize_mask;
  u32 bitflip_threshold;  // reads that correct this many bits or more in an ECC step return -EUCLEAN
  char *name;
  s32 index;
  const mtd_ooblayout_ops *ooblayout;
  nand_ecclayout *ecclayout;
  u32 ecc_step_size;
  u32 ecc_strength;  // 0: no ECC
  s32 numeraseregions;
  mtd_erase_region_info *eraseregions;

  // The driver's operations; each may be null. A read returns a negative error or the largest number of bits corrected
  // in one ECC step.
  int (*_erase)(mtd_info *mtd, erase_info *instr);
  ulong (*_get_unmapped_area)(mtd_info *mtd, ulong len, ulong offset, ulong flags);
  int (*_read)(mtd_info *mtd, loff_t from, size_t len, size_t *retlen, u8 *buf);
  int (*_write)(mtd_info *mtd, loff_t to, size_t len, size_t *retlen, const u8 *buf);
  int (*_panic_write)(mtd_info *mtd, loff_t to, size_t len, size_t *retlen, const u8 *buf);
  int (*_read_oob)(mtd_info *mtd, loff_t from, mtd_oob_ops *ops);
  int (*_write_oob)(mtd_info *mtd, loff_t to, mtd_oob_ops *ops);
  int (*_get_fact_prot_info)(mtd_info *mtd, size_t len, size_t *retlen, otp_info *buf);
  int (*_read_fact_prot_reg)(mtd_info *mtd, loff_t from, size_t len, size_t *retlen, u8 *buf);
  int (*_get_user_prot_info)(mtd_info *mtd, size_t len, size_t *retlen, otp_info *buf);
  int (*_read_user_prot_reg)(mtd_info *mtd, loff_t from, size_t len, size_t *retlen, u8 *buf);
  int (*_write_user_prot_reg)(mtd_info *mtd, loff_t to, size_t len, size_t *retlen, u8 *buf);
  int (*_lock_user_prot_reg)(mtd_info *mtd, loff_t from, size_t len);
  void (*_sync)(mtd_info *mtd);
  int (*_lock)(mtd_info *mtd, loff_t ofs, u64 len);
  int (*_unlock)(mtd_info *mtd, loff_t ofs, u64 len);
  int (*_is_locked)(mtd_info *mtd, loff_t ofs, u64 len);
  int (*_block_isreserved)(mtd_info *mtd, loff_t ofs);
  int (*_block_isbad)(mtd_info *mtd, loff_t ofs);
  int (*_block_markbad)(mtd_info *mtd, loff_t ofs);
  int (*_get_device)(mtd_info *mtd);
  void (*_put_device)(mtd_info *mtd);

  mtd_ecc_stats ecc_stats;
  s32 subpage_sft;
  void *priv;  // the driver's own data
  void *owner;
  udevice *dev;  // null for partitions
  // The chip's own node, if `dev` is its controller. Only for masters, which are flash memories that aren't partitions.
  ofnode flash_node;
  s32 usecount;
  mtd_info *parent;  // null for masters
  u64 offset;        // in the parent
  list_head node;
  list_head partitions;  // in the order they were made
};

// The registry of flash memories. Each `mtd_info` belongs to the caller, and must stay valid until it is deleted from
// the registry.
[[nodiscard]] int add_mtd_device(mtd_info *mtd);  // returns 1 when all 64 numbers are taken
[[nodiscard]] int del_mtd_device(mtd_info *mtd);  // -EBUSY while it is in use
mtd_info *__mtd_next_device(int i);
bool mtd_dev_list_updated();  // whether it changed since the last call

// for (mtd_info &mtd : mtd_devices()) ... ; the body may delete any device.
class mtd_devices {
 public:
  struct iterator {
    mtd_info *mtd;
    int index;
    mtd_info &operator*() const { return *mtd; }
    iterator &operator++() {
      mtd = __mtd_next_device(index + 1);
      if (mtd) index = mtd->index;
      return *this;
    }
    bool operator!=(const iterator &other) const { return mtd != other.mtd; }
  };
  iterator begin() const {
    mtd_info *first = __mtd_next_device(0);
    return {first, first ? first->index : 0};
  }
  iterator end() const { return {nullptr, 0}; }
};

// These return an error pointer if nothing is found. Otherwise they take a reference. get_mtd_device() finds a device
// by its number; if that is -1, it checks that `mtd` is registered.
mtd_info *get_mtd_device(mtd_info *mtd, int num);
// If several have this name, returns a whole memory, else a partition on the memory that the board has started from,
// else the last one.
mtd_info *get_mtd_device_nm(const char *name);
void __put_mtd_device(mtd_info *mtd);
void put_mtd_device(mtd_info *mtd);

// A flash memory and an offset in it. mtd_place_of() converts an offset in a partition to this.
struct mtd_place {
  const mtd_info *flash;
  u64 offset;
};
mtd_place mtd_place_of(const mtd_info *mtd, u64 offset = 0);

bool mtd_is_boot_memory(const mtd_info *mtd);  // also true for its partitions

// Sends EVT_FLASH_CHANGES to listeners that remember the contents. The functions below do this themselves. Call it
// before you change the chips in any other way.
void mtd_announce_change(const mtd_info *mtd, u64 offset, u64 length);

[[nodiscard]] int mtd_read(mtd_info *mtd, loff_t from, size_t len, size_t *retlen,
                           u8 *buf);  // -EUCLEAN: the data is good, but many bits were corrected
[[nodiscard]] int mtd_write(mtd_info *mtd, loff_t to, size_t len, size_t *retlen, const u8 *buf);
[[nodiscard]] int mtd_erase(mtd_info *mtd, erase_info *instr);
[[nodiscard]] int mtd_read_oob(mtd_info *mtd, loff_t from, mtd_oob_ops *ops);
[[nodiscard]] int mtd_write_oob(mtd_info *mtd, loff_t to, mtd_oob_ops *ops);
[[nodiscard]] int mtd_lock(mtd_info *mtd, loff_t ofs, u64 len);
[[nodiscard]] int mtd_unlock(mtd_info *mtd, loff_t ofs, u64 len);
// Returns 1 if any part of the range is protected, 0 if not, or a negative error.
int mtd_is_locked(mtd_info *mtd, loff_t ofs, u64 len);
int mtd_block_isbad(mtd_info *mtd, loff_t ofs);
[[nodiscard]] int mtd_block_markbad(mtd_info *mtd, loff_t ofs);

// These access the out-of-band area by its layout. `start` and `nbytes` count only the bytes in the sections that
// `iterate` returns. Functions without `iterate` access only the free bytes.
using mtd_oob_iterator = int (*)(mtd_info *mtd, int section, mtd_oob_region *region);
[[nodiscard]] int mtd_ooblayout_free(mtd_info *mtd, int section, mtd_oob_region *region);
int mtd_ooblayout_count_bytes(mtd_info *mtd, mtd_oob_iterator iterate);
[[nodiscard]] int mtd_ooblayout_find_region(mtd_info *mtd, int byte, int *section, mtd_oob_region *region,
                                            mtd_oob_iterator iterate);
[[nodiscard]] int mtd_ooblayout_get_bytes(mtd_info *mtd, u8 *buf, const u8 *oobbuf, int start, int nbytes,
                                          mtd_oob_iterator iterate);
[[nodiscard]] int mtd_ooblayout_set_bytes(mtd_info *mtd, const u8 *buf, u8 *oobbuf, int start, int nbytes,
                                          mtd_oob_iterator iterate);
int mtd_ooblayout_count_freebytes(mtd_info *mtd);
[[nodiscard]] int mtd_ooblayout_get_databytes(mtd_info *mtd, u8 *buf, const u8 *oobbuf, int start, int nbytes);
[[nodiscard]] int mtd_ooblayout_set_databytes(mtd_info *mtd, const u8 *buf, u8 *oobbuf, int start, int nbytes);

inline u64 mtd_div_by_eb(u64 size, const mtd_info *mtd) {
  return mtd->erasesize_shift ? size >> mtd->erasesize_shift : size / mtd->erasesize;
}
inline u32 mtd_mod_by_eb(u64 size, const mtd_info *mtd) {
  return u32(mtd->erasesize_shift ? size & mtd->erasesize_mask : size % mtd->erasesize);
}
inline u64 mtd_div_by_ws(u64 size, const mtd_info *mtd) {
  return mtd->writesize_shift ? size >> mtd->writesize_shift : size / mtd->writesize;
}
inline u32 mtd_mod_by_ws(u64 size, const mtd_info *mtd) {
  return u32(mtd->writesize_shift ? size & mtd->writesize_mask : size % mtd->writesize);
}
inline bool mtd_is_partition(const mtd_info *mtd) { return mtd->parent; }
inline bool mtd_has_bad_blocks(const mtd_info *mtd) { return mtd->_block_isbad; }

}  // namespace tarn
