// The record of a raw NAND chip. The controller's driver sets function pointers, addresses and options, calls
// nand_scan_ident(), chooses the ECC, and calls nand_scan_tail() and nand_register().
#pragma once

#include "devicetree/ofnode_handle.h"
#include "drivers/mtd/mtd.h"
#include "drivers/mtd/nand/raw/ecc/nand_ecc.h"
#include "drivers/mtd/nand/raw/identify/nand_timings.h"
#include "drivers/mtd/nand/raw/identify/onfi.h"

namespace tarn {

struct nand_bbt_descr;

enum : u32 {  // nand_chip::options
  NAND_OPT_BUS16 = 0x2,
  NAND_OPT_SAMSUNG_LARGE_PAGE = 0x8,  // no effect, only shown by the "nand" command
  NAND_OPT_WAIT_AFTER_READ = 0x100,
  NAND_OPT_NO_SUBPAGE_WRITE = 0x200,
  NAND_OPT_NO_WP_CHECK = 0x400,
  NAND_OPT_ROM = 0x800,
  NAND_OPT_SUBPAGE_READ = 0x1000,
  NAND_OPT_NEEDS_SCRAMBLING = 0x2000,  // no effect, only shown by the "nand" command
  NAND_OPT_ROW_ADDR_3 = 0x4000,
  NAND_OPT_SKIP_BBT_SCAN = 0x10000,
  NAND_OPT_OWN_BUFFERS = 0x20000,     // the driver has set `buffers`
  NAND_OPT_BUSWIDTH_AUTO = 0x80000,   // use the chip's bus width
  NAND_OPT_BOUNCE_BUFFER = 0x100000,  // for data that is not aligned to `buf_align`
  NAND_OPT_BBT_SCANNED = 0x40000000,  // building the table of bad blocks was attempted
};

enum : u32 {  // nand_chip::bbt_options; a nand_bbt_descr only uses two of them
  NAND_BBT_OPT_CREATE_EMPTY = 0x400,
  NAND_BBT_OPT_SCAN_2ND_PAGE = 0x8000,
  NAND_BBT_OPT_SCAN_LAST_PAGE = 0x10000,
  NAND_BBT_OPT_ON_FLASH = 0x20000,
  NAND_BBT_OPT_NO_OOB = 0x40000,      // the table's pattern is in the page's data
  NAND_BBT_OPT_NO_OOB_BBM = 0x80000,  // bad blocks are not marked in the spare area
};

enum : int {  // the control lines in cmd_ctrl
  NAND_NCE = 0x01,
  NAND_CLE = 0x02,
  NAND_ALE = 0x04,
  NAND_CTRL_CHANGE = 0x80,
};
constexpr int NAND_CMD_NONE = -1;

enum : uint {
  NAND_CMD_READ0 = 0x00,
  NAND_CMD_READ1 = 0x01,  // the second half of a small page
  NAND_CMD_RNDOUT = 0x05,
  NAND_CMD_PAGEPROG = 0x10,
  NAND_CMD_CACHEDPROG = 0x15,
  NAND_CMD_READSTART = 0x30,
  NAND_CMD_READOOB = 0x50,
  NAND_CMD_ERASE1 = 0x60,
  NAND_CMD_STATUS = 0x70,
  NAND_CMD_SEQIN = 0x80,
  NAND_CMD_RNDIN = 0x85,
  NAND_CMD_READID = 0x90,
  NAND_CMD_ERASE2 = 0xd0,
  NAND_CMD_RNDOUTSTART = 0xe0,
  NAND_CMD_PARAM = 0xec,
  NAND_CMD_GET_FEATURES = 0xee,
  NAND_CMD_SET_FEATURES = 0xef,
  NAND_CMD_RESET = 0xff,
};

enum : u8 { NAND_STATUS_FAIL = 0x01, NAND_STATUS_READY = 0x40, NAND_STATUS_WP = 0x80 };  // WP: writing is allowed

// The state of the table of bad blocks.
enum class BbtState : u8 {
  NONE,      // not in memory: each block's own mark is used
  UNREAD,    // the flash may contain one that can't be read: it is kept, and the blocks' marks are used
  OLDER,     // one copy on the flash was read, but another one, which may be newer, couldn't be
  COMPLETE,  // in memory, and on the flash if it is kept there
};

enum flstate_t { FL_READY = 0, FL_ERASING = 4, FL_WRITING = 7, FL_SYNCING = 13, FL_READING = 21 };

struct nand_id {
  u8 data[8];
  int len;  // of the significant part
};

struct nand_buffers {
  u8 ecccalc[kMaxEccBytes], ecccode[kMaxEccBytes];
  u8 *databuf;  // a page and its spare area
};

struct nand_hw_control {
  nand_chip *active;  // only set by panic_nand_write()
};

struct nand_manufacturer_ops {
  void (*detect)(nand_chip *chip);  // sets the geometry from the ID
  int (*init)(nand_chip *chip);
};

struct nand_manufacturer {
  int id;
  const char *name;
  const nand_manufacturer_ops *ops;
};

struct nand_flash_dev {
  const char *name;
  u8 id[8];      // maker, device, and further bytes that have to match
  u32 pagesize;  // 0: the geometry is in the chip's ID or parameter page
  u32 chipsize;  // in MiB
  u32 erasesize;
  u32 options;
  u16 id_len;  // 0: only the device byte has to match
  u16 oobsize;
  u16 ecc_strength_ds, ecc_step_ds;
  int onfi_timing_mode_default;
};

struct nand_chip {
  mtd_info mtd;  // its `priv` points to the chip
  nand_id id;
  void *IO_ADDR_R, *IO_ADDR_W;  // for the default functions that transfer data
  ofnode flash_node;

  // Most get a default if the driver doesn't set them.
  u8 (*read_byte)(mtd_info *mtd);
  u16 (*read_word)(mtd_info *mtd);
  void (*write_byte)(mtd_info *mtd, u8 byte);
  void (*write_buf)(mtd_info *mtd, const u8 *buf, int len);
  void (*read_buf)(mtd_info *mtd, u8 *buf, int len);
  void (*select_chip)(mtd_info *mtd, int chipnr);  // -1: none
  int (*block_bad)(mtd_info *mtd, loff_t ofs);     // checks the block's mark
  int (*block_markbad)(mtd_info *mtd, loff_t ofs);
  void (*cmd_ctrl)(mtd_info *mtd, int dat, uint ctrl);  // one cycle on the bus
  int (*dev_ready)(mtd_info *mtd);                      // may be null
  void (*cmdfunc)(mtd_info *mtd, uint command, int column, int page_addr);
  int (*waitfunc)(nand_chip *chip);  // waits for the end of a program or erase; returns the status, or a negative error
  int (*erase)(mtd_info *mtd, int page);
  int (*scan_bbt)(mtd_info *mtd);
  int (*write_page)(nand_chip *chip, u32 offset, int data_len, const u8 *buf, int oob_required, int page, int raw);
  int (*onfi_set_features)(nand_chip *chip, int addr, const u8 param[4]);
  int (*onfi_get_features)(nand_chip *chip, int addr, u8 param[4]);
  int (*setup_read_retry)(mtd_info *mtd, int retry_mode);
  // Sets the controller's timings. With chipnr -1, only checks whether it supports them.
  int (*setup_data_interface)(nand_chip *chip, int chipnr, const nand_data_interface *conf);

  int chip_delay;  // microseconds to wait after a command if `dev_ready` is null
  u32 options, bbt_options;
  int page_shift, phys_erase_shift, bbt_erase_shift, chip_shift;
  int numchips;  // identical dies
  u64 chipsize;  // of one die
  int pagemask;  // for page numbers within a die
  int pagebuf;   // page of the device that `databuf` holds, -1: none
  u32 pagebuf_bitflips;
  int subpagesize;
  u8 bits_per_cell;
  u16 ecc_strength_ds, ecc_step_ds;  // the maker's requirement; 0: unknown
  int onfi_timing_mode_default;
  int badblockpos;  // position of the mark in the spare area
  int badblockbits;
  int onfi_version, jedec_version;  // 0: none
  nand_onfi_params onfi_params;
  nand_jedec_params jedec_params;
  nand_data_interface *data_interface;
  int read_retries;
  flstate_t state;
  u8 *oob_poi;  // spare area of the page that is being transferred
  nand_hw_control *controller;
  nand_ecclayout *ecclayout;
  nand_ecc_ctrl ecc;
  nand_buffers *buffers;
  ulong buf_align;
  nand_hw_control hwcontrol;
  u8 *bbt;  // the table of bad blocks, or null
  BbtState bbt_state;
  nand_bbt_descr *bbt_td, *bbt_md, *badblock_pattern;
  void *priv;  // the driver's own data
  struct {
    const nand_manufacturer *desc;  // null: unknown
  } manufacturer;
};

inline nand_chip *mtd_to_nand(const mtd_info *mtd) { return static_cast<nand_chip *>(mtd->priv); }
inline u8 nand_opcode_8bits(uint command) {  // columns of these commands count bytes even on a 16-bit bus
  return command == NAND_CMD_READID || command == NAND_CMD_PARAM || command == NAND_CMD_GET_FEATURES ||
         command == NAND_CMD_SET_FEATURES;
}

// Identifies the chip. `table` null: the built-in one.
[[nodiscard]] int nand_scan_ident(mtd_info *mtd, int maxchips, const nand_flash_dev *table);
// Completes the set-up after the ECC was chosen.
[[nodiscard]] int nand_scan_tail(mtd_info *mtd);

// Single operations of the selected die. `page` is relative to the die.
[[nodiscard]] int nand_readid_op(nand_chip *chip, u8 addr, void *buf, uint len);
[[nodiscard]] int nand_status_op(nand_chip *chip, u8 *status);
// Reads the status of a chip that should be idle. Returns -ETIMEDOUT if it is busy: what was read from it before is
// then invalid, and looks like erased pages.
[[nodiscard]] int nand_idle_status_op(nand_chip *chip, u8 *status);
[[nodiscard]] int nand_read_param_page_op(nand_chip *chip, u8 page);
[[nodiscard]] int nand_read_page_op(nand_chip *chip, uint page, uint offset_in_page, void *buf, uint len);
[[nodiscard]] int nand_read_oob_op(nand_chip *chip, uint page, uint offset_in_oob, void *buf, uint len);
[[nodiscard]] int nand_change_read_column_op(nand_chip *chip, uint offset_in_page, void *buf, uint len,
                                             bool force_8bit);
[[nodiscard]] int nand_read_data_op(nand_chip *chip, void *buf, uint len, bool force_8bit);
[[nodiscard]] int nand_prog_page_begin_op(nand_chip *chip, uint page, uint offset_in_page, const void *buf, uint len);
[[nodiscard]] int nand_prog_page_end_op(nand_chip *chip);
[[nodiscard]] int nand_prog_page_op(nand_chip *chip, uint page, uint offset_in_page, const void *buf, uint len);
[[nodiscard]] int nand_change_write_column_op(nand_chip *chip, uint offset_in_page, const void *buf, uint len,
                                              bool force_8bit);
[[nodiscard]] int nand_write_data_op(nand_chip *chip, const void *buf, uint len, bool force_8bit);
[[nodiscard]] int nand_erase_op(nand_chip *chip, uint eraseblock);
[[nodiscard]] int nand_reset_op(nand_chip *chip);

[[nodiscard]] int nand_reset(nand_chip *chip, int chipnr);
[[nodiscard]] int nand_setup_data_interface(nand_chip *chip, int chipnr);
void nand_wait_ready(mtd_info *mtd);
void nand_release_device(mtd_info *mtd);

// With `allowbbt`, blocks that are reserved for the table of bad blocks count as good, and can be erased.
[[nodiscard]] int nand_erase_nand(mtd_info *mtd, erase_info *instr, int allowbbt);
[[nodiscard]] int nand_block_checkbad(mtd_info *mtd, loff_t ofs, int allowbbt);

}  // namespace tarn
