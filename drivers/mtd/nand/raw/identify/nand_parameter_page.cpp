// Identifies chips by their parameter page, in the format of ONFI or JEDEC.
#include "drivers/mtd/nand/raw/identify/nand_parameter_page.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "common/console/log.h"
#include "common/heap/owner.h"
#include "drivers/core/device.h"
#include "drivers/mtd/nand/raw/nand_defaults.h"
#include "lib/error_codes.h"
#include "lib/text/text.h"

namespace tarn {
namespace {

constexpr int kCopies = 3;  // of the parameter page, one after the other

bool answers(nand_chip *chip, u8 addr, std::string_view signature) {
  char answer[8];
  return !nand_readid_op(chip, addr, answer, uint(signature.size())) &&
         std::string_view{answer, signature.size()} == signature;
}

template <class Page>
bool read_copies(nand_chip *chip, u8 addr, Page *page, const char *kind) {
  if (nand_read_param_page_op(chip, addr)) return false;
  for (int copy = 0; copy < kCopies; copy++) {
    if (nand_read_data_op(chip, page, sizeof *page, true)) return false;
    const u8 *bytes = reinterpret_cast<const u8 *>(page);
    if (onfi_crc16(kOnfiCrcStart, bytes, sizeof *page - sizeof page->crc) == page->crc) return true;
  }
  log_err(UCLASS_MTD, "nand_base: Could not find valid %s parameter page; aborting\n", kind);
  return false;
}

template <class Page>
void name_chip(nand_chip *chip, Page *page) {
  sanitize_string(page->manufacturer, sizeof page->manufacturer);
  sanitize_string(page->model, sizeof page->model);
  if (!chip->mtd.name) chip->mtd.name = page->model;
}

// Only powers of two can be addressed. So the numbers of pages in a block and of blocks in a die are rounded down, and
// the rest of the chip stays unused.
template <class Page>
void take_geometry(nand_chip *chip, const Page &page) {
  mtd_info &mtd = chip->mtd;
  mtd.writesize = page.byte_per_page;
  mtd.oobsize = page.spare_bytes_per_page;
  u64 erasesize = u64(std::bit_floor(u32(page.pages_per_block))) * mtd.writesize;
  mtd.erasesize = erasesize >> 32 ? 0 : u32(erasesize);
  chip->chipsize = u64(std::bit_floor(u32(page.blocks_per_lun))) * mtd.erasesize * page.lun_count;
  chip->bits_per_cell = page.bits_per_cell;
}

int onfi_version(u16 revision) {
  constexpr int kVersions[] = {0, 10, 20, 21, 22, 23};
  for (int bit = 5; bit > 0; bit--)
    if (revision & 1 << bit) return kVersions[bit];
  return 0;
}

void take_ecc_section(nand_chip *chip, const u8 *page, size_t length) {
  constexpr u8 kEccSection = 2;
  const auto *header = reinterpret_cast<const onfi_ext_param_page *>(page);
  size_t body = sizeof *header;
  for (const onfi_ext_section &section : header->sections) {
    if (section.type != kEccSection) {
      body += section.length * 16;
      continue;
    }
    if (body + sizeof(onfi_ext_ecc_info) > length) return;
    const auto *info = reinterpret_cast<const onfi_ext_ecc_info *>(page + body);
    if (!info->codeword_size || info->codeword_size > 15) return;
    chip->ecc_strength_ds = info->ecc_bits;
    chip->ecc_step_ds = u16(1 << info->codeword_size);
    return;
  }
}

// ECC requirements for step sizes other than 512 bytes are in an extended page after the parameter page's copies.
void read_extended_page(nand_chip *chip) {
  if (chip->mtd.writesize > 512 && chip->cmdfunc == nand_command) chip->cmdfunc = nand_command_lp;
  const nand_onfi_params &params = chip->onfi_params;
  uint length = params.ext_param_page_length * 16;
  if (length < sizeof(onfi_ext_param_page)) return;
  auto page = HeapPtr<u8>::zeroed(length);
  if (!page || nand_read_param_page_op(chip, 0) ||
      nand_change_read_column_op(chip, uint(sizeof params * params.num_of_param_pages), nullptr, 0, true) ||
      nand_read_data_op(chip, page.get(), length, true))
    return;
  const auto *header = reinterpret_cast<const onfi_ext_param_page *>(page.get());
  if (onfi_crc16(kOnfiCrcStart, page.get() + 2, length - 2) != header->crc || memcmp(header->sig, "EPPS", 4)) return;
  take_ecc_section(chip, page.get(), length);
}

}  // namespace

u16 onfi_crc16(u16 crc, const u8 *p, size_t len) {
  for (; len; len--) {
    crc ^= u16(*p++ << 8);
    for (int bit = 0; bit < 8; bit++) crc = u16(crc << 1 ^ (crc & 0x8000 ? 0x8005 : 0));
  }
  return crc;
}

void sanitize_string(char *s, size_t len) {
  s[len - 1] = '\0';
  std::replace_if(
      s, s + len - 1, [](u8 c) { return c < 0x20 || c > 0x7f; }, '?');
  strim(s);
}

bool nand_flash_detect_onfi(nand_chip *chip) {
  nand_onfi_params &params = chip->onfi_params;
  if (!answers(chip, 0x20, "ONFI") || !read_copies(chip, 0x00, &params, "ONFI")) return false;
  chip->onfi_version = onfi_version(params.revision);
  if (!chip->onfi_version) return false;
  name_chip(chip, &params);
  take_geometry(chip, params);

  if (params.ecc_bits != 0xff) {
    chip->ecc_strength_ds = params.ecc_bits;
    chip->ecc_step_ds = 512;
  } else if (chip->onfi_version >= 21 && params.features & nand_onfi_params::kExtendedPage) {
    read_extended_page(chip);
  }
  // Not before read_extended_page(): columns in the parameter page count bytes even on a 16-bit bus.
  if (params.features & nand_onfi_params::kBus16) chip->options |= NAND_OPT_BUS16;
  return true;
}

bool nand_flash_detect_jedec(nand_chip *chip) {
  nand_jedec_params &params = chip->jedec_params;
  if (!answers(chip, 0x40, "JEDEC") || !read_copies(chip, 0x40, &params, "JEDEC")) return false;
  chip->jedec_version = params.revision & 1 << 2 ? 10 : params.revision & 1 << 1 ? 1 : 0;
  if (!chip->jedec_version) return false;
  name_chip(chip, &params);
  take_geometry(chip, params);
  if (params.features & nand_onfi_params::kBus16) chip->options |= NAND_OPT_BUS16;
  const jedec_ecc_info &ecc = params.ecc_info[0];
  if (ecc.codeword_size >= 9 && ecc.codeword_size <= 15) {
    chip->ecc_strength_ds = ecc.ecc_bits;
    chip->ecc_step_ds = u16(1 << ecc.codeword_size);
  }
  return true;
}

}  // namespace tarn
