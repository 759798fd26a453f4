// Differences between the makers of NAND chips: the geometry in the ID, the position of bad-block marks, and reading an
// uncorrectable page again.
#include "common/console/console.h"
#include "drivers/mtd/nand/raw/identify/nand_ids.h"

namespace tarn {
namespace {

bool is_slc(const nand_chip *chip) { return chip->bits_per_cell == 1; }
bool is_mlc_with_long_id(const nand_chip *chip) { return chip->id.len == 6 && !is_slc(chip); }

// The two lower bits of each code are together; its highest bit is elsewhere in the byte.
uint oob_code(u8 ext) { return (ext >> 4 & 4) | (ext >> 2 & 3); }
uint block_code(u8 ext) { return (ext >> 7) << 2 | (ext >> 4 & 3); }

void set_ecc_requirement(nand_chip *chip, u16 strength, u16 step) {
  chip->ecc_strength_ds = strength;
  chip->ecc_step_ds = step;
}

int mark_in_second_page(nand_chip *chip) {
  if (is_slc(chip)) chip->bbt_options |= NAND_BBT_OPT_SCAN_2ND_PAGE;
  return 0;
}

int mark_in_second_or_last_page(nand_chip *chip) {
  chip->bbt_options |= is_slc(chip) ? NAND_BBT_OPT_SCAN_2ND_PAGE : NAND_BBT_OPT_SCAN_LAST_PAGE;
  return 0;
}

void toshiba_nand_decode_id(nand_chip *chip) {
  nand_decode_ext_id(chip);
  if (chip->id.len < 6 || !is_slc(chip)) return;
  uint technology = chip->id.data[5] & 7;
  if (technology == 6 && !(chip->id.data[4] & 0x80)) chip->mtd.oobsize = chip->mtd.writesize / 16;
  switch (technology) {
    case 4: return set_ecc_requirement(chip, 1, 512);
    case 5: return set_ecc_requirement(chip, 4, 512);
    case 6: return set_ecc_requirement(chip, 8, 512);
    default: puts("Could not get ECC info"); chip->ecc_step_ds = 0;
  }
}

void samsung_nand_decode_id(nand_chip *chip) {
  if (!is_mlc_with_long_id(chip) || !chip->id.data[5]) return nand_decode_ext_id(chip);
  constexpr u16 kOobSizes[8] = {0, 128, 218, 400, 436, 512, 640, 0};
  u8 ext = chip->id.data[3];
  mtd_info &mtd = chip->mtd;
  mtd.writesize = 2048 << (ext & 3);
  mtd.oobsize = kOobSizes[oob_code(ext)];
  if (!mtd.oobsize) {
    puts("Invalid OOB size value");
    mtd.oobsize = 1024;
  }
  mtd.erasesize = u32(128 * KiB) << block_code(ext);

  constexpr u16 kLargeStepStrengths[] = {24, 40, 60};
  uint ecc_code = chip->id.data[4] >> 4 & 7;
  if (ecc_code < 5) set_ecc_requirement(chip, u16(1 << ecc_code), 512);
  else set_ecc_requirement(chip, kLargeStepStrengths[ecc_code - 5], 1024);
}

int samsung_nand_init(nand_chip *chip) {
  if (chip->mtd.writesize > 512) chip->options |= NAND_OPT_SAMSUNG_LARGE_PAGE;
  return mark_in_second_or_last_page(chip);
}

void hynix_nand_decode_id(nand_chip *chip) {
  if (!is_mlc_with_long_id(chip)) return nand_decode_ext_id(chip);
  constexpr u16 kOobSizes[8] = {128, 224, 448, 64, 32, 16, 640, 640};
  constexpr u32 kBlocks[8] = {128, 256, 512, 768, 1024, 2048, 4096, 8192};  // KiB
  u8 ext = chip->id.data[3];
  chip->mtd.writesize = 2048 << (ext & 3);
  chip->mtd.oobsize = kOobSizes[oob_code(ext)];
  chip->mtd.erasesize = u32(kBlocks[block_code(ext)] * KiB);
}

void amd_nand_decode_id(nand_chip *chip) {
  nand_decode_ext_id(chip);
  const u8 *id = chip->id.data;
  if (id[4] && !id[5] && !id[6] && !id[7] && chip->mtd.writesize == 512)
    chip->mtd.erasesize = u32(128 * KiB) << (id[3] & 3) * 2;
}

int micron_nand_setup_read_retry(mtd_info *mtd, int retry_mode) {
  constexpr int kReadRetryFeature = 0x89;
  nand_chip *chip = mtd_to_nand(mtd);
  u8 param[4] = {u8(retry_mode)};
  return chip->onfi_set_features(chip, kReadRetryFeature, param);
}

// Some chips start with an ECC of their own, which overwrites the controller's ECC bytes. If a chip can't switch it
// off, reads will report errors.
void switch_off_own_ecc(nand_chip *chip) {
  constexpr int kArrayMode = 0x90;
  constexpr u8 kOwnEcc = 0x83, kIsOn = 0x82, kNormal[4] = {};
  if ((chip->id.data[4] & kOwnEcc) == kIsOn) (void)chip->onfi_set_features(chip, kArrayMode, kNormal);
}

int micron_nand_init(nand_chip *chip) {
  switch_off_own_ecc(chip);
  if (chip->onfi_version && chip->onfi_params.vendor_revision) {
    chip->read_retries = chip->onfi_params.vendor.read_retry_options;
    chip->setup_read_retry = micron_nand_setup_read_retry;
  }
  if (chip->mtd.writesize == 2048) chip->bbt_options |= NAND_BBT_OPT_SCAN_2ND_PAGE;
  return 0;
}

}  // namespace

constinit const nand_manufacturer_ops toshiba_nand_manuf_ops = {toshiba_nand_decode_id, mark_in_second_page};
constinit const nand_manufacturer_ops samsung_nand_manuf_ops = {samsung_nand_decode_id, samsung_nand_init};
constinit const nand_manufacturer_ops hynix_nand_manuf_ops = {hynix_nand_decode_id, mark_in_second_or_last_page};
constinit const nand_manufacturer_ops micron_nand_manuf_ops = {nullptr, micron_nand_init};
constinit const nand_manufacturer_ops amd_nand_manuf_ops = {amd_nand_decode_id, mark_in_second_page};
constinit const nand_manufacturer_ops macronix_nand_manuf_ops = {nullptr, mark_in_second_page};

}  // namespace tarn
