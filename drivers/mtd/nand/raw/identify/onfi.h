// The parameter pages in which NAND chips describe themselves.
#pragma once

#include "lib/bytes.h"

namespace tarn {

struct nand_onfi_vendor_micron {
  u8 two_plane_read, read_cache, read_unique_id;
  u8 dq_imped, dq_imped_num_settings, dq_imped_feat_addr;
  u8 rb_pulldown_strength, rb_pulldown_strength_feat_addr, rb_pulldown_strength_num_settings;
  u8 otp_mode, otp_page_start, otp_data_prot_addr, otp_num_pages, otp_feat_addr;
  u8 read_retry_options;
  u8 reserved[72];
  u8 param_revision;
};

struct nand_onfi_params {
  static constexpr u16 kBus16 = 1 << 0, kExtendedPage = 1 << 7;  // in `features`
  static constexpr u16 kSetGetFeatures = 1 << 2;                 // in `opt_cmd`

  u8 sig[4];
  le16 revision, features, opt_cmd;
  u8 reserved0[2];
  le16 ext_param_page_length;  // in units of 16 bytes
  u8 num_of_param_pages;
  u8 reserved1[17];
  char manufacturer[12], model[20];
  u8 reserved2[16];
  le32 byte_per_page;
  le16 spare_bytes_per_page;
  u8 reserved3[6];
  le32 pages_per_block, blocks_per_lun;
  u8 lun_count, addr_cycles, bits_per_cell;
  u8 reserved4[9];
  u8 ecc_bits;  // 0xFF: see the extended page
  u8 reserved5[16];
  le16 async_timing_mode;  // bit n: mode n
  u8 reserved6[2];
  le16 t_prog, t_bers, t_r;  // microseconds
  le16 t_ccs;                // nanoseconds
  u8 reserved7[23];
  le16 vendor_revision;
  nand_onfi_vendor_micron vendor;
  le16 crc;
};
static_assert(sizeof(nand_onfi_params) == 256 && offsetof(nand_onfi_params, async_timing_mode) == 129 &&
              offsetof(nand_onfi_params, vendor) == 166);

struct onfi_ext_section {
  u8 type, length;  // in units of 16 bytes
};

struct onfi_ext_param_page {
  le16 crc;
  u8 sig[4];
  u8 reserved[10];
  onfi_ext_section sections[8];  // their bodies follow in this order
};
static_assert(sizeof(onfi_ext_param_page) == 32);

struct onfi_ext_ecc_info {
  u8 ecc_bits;
  u8 codeword_size;  // log2
  le16 bb_per_lun, block_endurance;
};

struct jedec_ecc_info {
  u8 ecc_bits;
  u8 codeword_size;  // log2
  le16 bb_per_lun, block_endurance;
  u8 reserved[2];
};

struct nand_jedec_params {
  u8 sig[4];
  le16 revision, features;
  u8 reserved0[24];
  char manufacturer[12], model[20];
  u8 reserved1[16];
  le32 byte_per_page;
  le16 spare_bytes_per_page;
  u8 reserved2[6];
  le32 pages_per_block, blocks_per_lun;
  u8 lun_count, addr_cycles, bits_per_cell;
  u8 reserved3[108];
  jedec_ecc_info ecc_info[4];
  u8 reserved4[267];
  le16 crc;
};
static_assert(sizeof(nand_jedec_params) == 512 && offsetof(nand_jedec_params, ecc_info) == 211);

u16 onfi_crc16(u16 crc, const u8 *p, size_t len);
constexpr u16 kOnfiCrcStart = 0x4f4e;

}  // namespace tarn
