// Error correction of NAND pages: its geometry, its layout in the spare area, and the functions that read and write
// corrected pages.
#pragma once

#include <span>

#include "lib/types.h"

namespace tarn {

struct mtd_info;
struct nand_chip;

struct nand_oobfree {
  u32 offset, length;
};

constexpr u32 kMaxEccBytes = 680;

struct nand_ecclayout {
  u32 eccbytes;
  u32 eccpos[kMaxEccBytes];  // position of each ECC byte in the spare area
  u32 oobavail;
  nand_oobfree oobfree[32];  // ends at the first entry with length 0
};

enum nand_ecc_modes_t : int {
  NAND_ECC_NONE,
  NAND_ECC_SOFT,
  NAND_ECC_HW,
  NAND_ECC_HW_SYNDROME,
  NAND_ECC_HW_OOB_FIRST,
  NAND_ECC_SOFT_BCH,
};

enum nand_ecc_algo : int { NAND_ECC_UNKNOWN, NAND_ECC_HAMMING, NAND_ECC_BCH };

enum : u32 {
  NAND_ECC_OPT_ERASED_CHECK = 0x1,  // an uncorrectable step may be erased flash with a few flipped bits: check that
  NAND_ECC_OPT_MAXIMIZE = 0x2,
  NAND_ECC_OPT_CUSTOM_PAGE_ACCESS = 0x4,  // the page functions send READ and PROGRAM themselves
};

// Modes for `hwctl`.
enum : int { NAND_ECC_READ = 0, NAND_ECC_WRITE = 1, NAND_ECC_READSYN = 2 };

struct nand_ecc_ctrl {
  nand_ecc_modes_t mode;
  nand_ecc_algo algo;
  // A page has `steps` of `size` bytes, each protected by `bytes` that correct `strength` bits.
  int steps, size, bytes, total, strength;
  int prepad, postpad;  // padding before and after the ECC bytes of a step, if they are between the data
  u32 options;
  nand_ecclayout *layout;
  void *priv;
  void (*hwctl)(mtd_info *mtd, int mode);
  int (*calculate)(mtd_info *mtd, const u8 *dat, u8 *ecc);
  int (*correct)(mtd_info *mtd, u8 *dat, u8 *read_ecc, u8 *calc_ecc);  // bits corrected or a negative error
  int (*read_page_raw)(nand_chip *chip, u8 *buf, int oob_required, int page);
  int (*write_page_raw)(nand_chip *chip, const u8 *buf, int oob_required, int page);
  int (*read_page)(nand_chip *chip, u8 *buf, int oob_required, int page);  // most bits corrected in a step, or an error
  int (*read_subpage)(nand_chip *chip, u32 data_offs, u32 readlen, u8 *buf, int page);
  int (*write_subpage)(nand_chip *chip, u32 offset, u32 data_len, const u8 *buf, int oob_required, int page);
  int (*write_page)(nand_chip *chip, const u8 *buf, int oob_required, int page);
  // These transfer a spare area between the chip and `oob_poi`.
  int (*write_oob_raw)(nand_chip *chip, int page);
  int (*read_oob_raw)(nand_chip *chip, int page);
  int (*write_oob)(nand_chip *chip, int page);
  int (*read_oob)(nand_chip *chip, int page);
};

// What a controller's ECC engine offers.
struct nand_ecc_step_info {
  int stepsize;
  std::span<const int> strengths;
};

struct nand_ecc_caps {
  std::span<const nand_ecc_step_info> stepinfos;
  int (*calc_ecc_bytes)(int step_size, int strength);  // for each step
};

// Checks whether the engine supports `ecc.size` and `ecc.strength`, and sets `ecc.bytes`.
[[nodiscard]] int nand_check_ecc_caps(nand_chip *chip, const nand_ecc_caps *caps, int oobavail);

// These return the number of flipped bits in erased flash, or -EBADMSG if there are more than the threshold. The second
// one also sets parts with flipped bits back to 0xff.
[[nodiscard]] int nand_check_erased_buf(const void *buf, int len, int bitflips_threshold);
[[nodiscard]] int nand_check_erased_ecc_chunk(void *data, int datalen, void *ecc, int ecclen, void *extraoob,
                                              int extraooblen, int bitflips_threshold);

// The Hamming code in software: 3 ECC bytes for 256 bytes of data.
[[nodiscard]] int nand_calculate_ecc(mtd_info *mtd, const u8 *dat, u8 *ecc_code);
[[nodiscard]] int nand_correct_data(mtd_info *mtd, u8 *dat, u8 *read_ecc, u8 *calc_ecc);

}  // namespace tarn
