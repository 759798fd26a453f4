// Identifies a NAND chip by its ID or its parameter page.
#include <algorithm>
#include <bit>
#include <cstring>

#include "common/console/log.h"
#include "common/heap/heap.h"
#include "devicetree/ofnode.h"
#include "drivers/core/device.h"
#include "drivers/mtd/nand/raw/identify/nand_ids.h"
#include "drivers/mtd/nand/raw/identify/nand_parameter_page.h"
#include "drivers/mtd/nand/raw/nand_defaults.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

template <class Value>
struct Choice {
  const char *text;
  Value value;
};

template <class Value, size_t count>
void read_choice(ofnode node, const char *property, const Choice<Value> (&choices)[count], int *value) {
  const char *text = ofnode_read_string(node, property);
  if (!text) return;
  for (const auto &choice : choices)
    if (!strcmp(choice.text, text)) *value = choice.value;
}

constexpr Choice<nand_ecc_modes_t> kEccModes[] = {
    {"none", NAND_ECC_NONE},
    {"soft", NAND_ECC_SOFT},
    {"hw", NAND_ECC_HW},
    {"hw_syndrome", NAND_ECC_HW_SYNDROME},
    {"hw_oob_first", NAND_ECC_HW_OOB_FIRST},
    {"soft_bch", NAND_ECC_SOFT_BCH},
};
constexpr Choice<nand_ecc_algo> kEccAlgorithms[] = {{"hamming", NAND_ECC_HAMMING}, {"bch", NAND_ECC_BCH}};

// Settings in the device tree override the driver's.
int nand_dt_init(nand_chip *chip) {
  ofnode node = chip->flash_node;
  if (ofnode_read_s32_default(node, "nand-bus-width", -1) == 16) chip->options |= NAND_OPT_BUS16;
  if (ofnode_read_bool(node, "nand-on-flash-bbt")) chip->bbt_options |= NAND_BBT_OPT_ON_FLASH;

  int mode = -1, algorithm = -1;
  read_choice(node, "nand-ecc-mode", kEccModes, &mode);
  read_choice(node, "nand-ecc-algo", kEccAlgorithms, &algorithm);
  if (mode == NAND_ECC_SOFT) {
    if (algorithm == NAND_ECC_BCH) mode = NAND_ECC_SOFT_BCH;
    algorithm = -1;
  }
  int strength = ofnode_read_s32_default(node, "nand-ecc-strength", -1);
  int step = ofnode_read_s32_default(node, "nand-ecc-step-size", -1);
  if ((step >= 0) != (strength >= 0)) {
    log_err(UCLASS_MTD, "nand_base: must set both strength and step size in DT\n");
    return -EINVAL;
  }
  nand_ecc_ctrl &ecc = chip->ecc;
  if (algorithm >= 0) ecc.algo = nand_ecc_algo(algorithm);
  if (mode >= 0) ecc.mode = nand_ecc_modes_t(mode);
  if (strength >= 0) ecc.strength = strength;
  if (step > 0) ecc.size = step;
  if (ofnode_read_bool(node, "nand-ecc-maximize")) ecc.options |= NAND_ECC_OPT_MAXIMIZE;
  return 0;
}

// Returns the length of the ID. If more bytes are read, the chip repeats the ID or sends zeros.
int nand_id_len(const u8 *id, int length) {
  int last = length;
  while (last && !id[last - 1]) last--;
  if (!last) return 0;
  for (int period = 1; period < length; period++)
    if (std::equal(id + period, id + length, id)) return period;
  return last;
}

int read_id(nand_chip *chip) {
  u8 *id = chip->id.data, first[2];
  if (int error = nand_readid_op(chip, 0, first, 2)) return error;
  if (int error = nand_readid_op(chip, 0, id, sizeof chip->id.data)) return error;
  if (memcmp(first, id, 2)) return -ENODEV;  // no chip answers
  chip->id.len = nand_id_len(id, sizeof chip->id.data);
  return 0;
}

const nand_manufacturer *find_manufacturer(u8 id) {
  for (const nand_manufacturer *maker = nand_manuf_ids; maker->id; maker++)
    if (maker->id == id) return maker;
  return nullptr;
}

u8 bits_per_cell(const nand_chip *chip) { return u8((chip->id.data[2] >> 2 & 3) + 1); }

bool matches(const nand_chip *chip, const nand_flash_dev &type) {
  if (!type.id_len) return type.id[1] == chip->id.data[1];
  return !strncmp(reinterpret_cast<const char *>(type.id), reinterpret_cast<const char *>(chip->id.data), type.id_len);
}

void take_name(nand_chip *chip, const nand_flash_dev &type) {
  if (!chip->mtd.name) chip->mtd.name = const_cast<char *>(type.name);
}

void take_full_description(nand_chip *chip, const nand_flash_dev &type) {
  chip->mtd.writesize = type.pagesize;
  chip->mtd.erasesize = type.erasesize;
  chip->mtd.oobsize = type.oobsize;
  chip->bits_per_cell = bits_per_cell(chip);
  chip->chipsize = type.chipsize * MiB;
  chip->options |= type.options;
  chip->ecc_strength_ds = type.ecc_strength_ds;
  chip->ecc_step_ds = type.ecc_step_ds;
  chip->onfi_timing_mode_default = type.onfi_timing_mode_default;
  take_name(chip, type);
}

// Takes the chip's size from the table. The rest of the geometry is in the table for small pages, otherwise in the ID.
void take_geometry(nand_chip *chip, const nand_flash_dev &type) {
  mtd_info &mtd = chip->mtd;
  take_name(chip, type);
  chip->chipsize = type.chipsize * MiB;
  const nand_manufacturer *maker = chip->manufacturer.desc;
  if (type.pagesize) {
    mtd.erasesize = type.erasesize;
    mtd.writesize = type.pagesize;
    mtd.oobsize = type.pagesize / 32;
    chip->bits_per_cell = 1;
  } else if (maker && maker->ops && maker->ops->detect) {
    chip->bits_per_cell = bits_per_cell(chip);
    maker->ops->detect(chip);
  } else {
    nand_decode_ext_id(chip);
  }
  chip->options |= type.options;
}

int find_geometry(nand_chip *chip, const nand_flash_dev *type) {
  while (type->name && !matches(chip, *type)) type++;
  if (type->name && type->id_len) {
    take_full_description(chip, *type);
    return 0;
  }
  chip->onfi_version = 0;
  bool tells_itself = !type->name || !type->pagesize;
  if (tells_itself && (nand_flash_detect_onfi(chip) || nand_flash_detect_jedec(chip))) return 0;
  if (!type->name) return -ENODEV;
  take_geometry(chip, *type);
  return 0;
}

int set_bus_width(nand_chip *chip, u32 preset) {
  if (chip->options & NAND_OPT_BUSWIDTH_AUTO) {
    chip->options |= preset;
    nand_set_defaults(chip, chip->options & NAND_OPT_BUS16);
    return 0;
  }
  return (chip->options & NAND_OPT_BUS16) == preset ? 0 : -EINVAL;
}

int set_shifts(nand_chip *chip) {
  const mtd_info &mtd = chip->mtd;
  // Addresses of pages and blocks are calculated with shifts, so their sizes must be powers of two.
  if (!std::has_single_bit(mtd.writesize) || !std::has_single_bit(mtd.erasesize) || mtd.erasesize < mtd.writesize ||
      !chip->chipsize || !mtd.oobsize)
    return -EINVAL;
  chip->page_shift = std::countr_zero(mtd.writesize);
  chip->pagemask = int((chip->chipsize >> chip->page_shift) - 1);
  chip->phys_erase_shift = chip->bbt_erase_shift = std::countr_zero(mtd.erasesize);
  chip->chip_shift = std::countr_zero(chip->chipsize);
  if (chip->chip_shift - chip->page_shift > 16) chip->options |= NAND_OPT_ROW_ADDR_3;
  return 0;
}

int nand_detect(nand_chip *chip, const nand_flash_dev *table) {
  if (int error = nand_reset(chip, 0)) return error;
  chip->select_chip(&chip->mtd, 0);
  if (int error = read_id(chip)) return error;
  chip->manufacturer.desc = find_manufacturer(chip->id.data[0]);

  u32 preset = chip->options & NAND_OPT_BUS16;
  chip->options &= ~NAND_OPT_BUS16;
  if (int error = find_geometry(chip, table ? table : nand_flash_ids)) return error;
  if (int error = set_bus_width(chip, preset)) return error;
  if (int error = set_shifts(chip)) return error;

  bool large = chip->mtd.writesize > 512;
  chip->badblockpos = large || chip->options & NAND_OPT_BUS16 ? 0 : 5;
  chip->badblockbits = 8;
  chip->erase = single_erase;
  if (large && chip->cmdfunc == nand_command) chip->cmdfunc = nand_command_lp;
  const nand_manufacturer *maker = chip->manufacturer.desc;
  return maker && maker->ops && maker->ops->init ? maker->ops->init(chip) : 0;
}

// One bit for each mode; 0: unknown.
u32 supported_timing_modes(const nand_chip *chip) {
  constexpr u16 kUnknown = 0x40;
  u16 told = chip->onfi_params.async_timing_mode;
  if (chip->onfi_version && told != kUnknown) return told | 1;
  return chip->onfi_timing_mode_default ? (2u << chip->onfi_timing_mode_default) - 1 : 0;
}

// Chooses the fastest timing mode that the controller also supports.
int nand_init_data_interface(nand_chip *chip) {
  if (!chip->setup_data_interface) return 0;
  u32 modes = supported_timing_modes(chip);
  if (!modes) return 0;
  chip->data_interface = static_cast<nand_data_interface *>(calloc(1, sizeof(nand_data_interface)));
  if (!chip->data_interface) return -ENOMEM;
  for (int mode = std::bit_width(modes) - 1; mode >= 0; mode--) {
    if (onfi_init_data_interface(chip, chip->data_interface, NAND_SDR_IFACE, mode) ||
        chip->setup_data_interface(chip, -1, chip->data_interface))
      continue;
    chip->onfi_timing_mode_default = mode;
    break;
  }
  return 0;
}

bool is_same_die(nand_chip *chip, int die) {
  u8 id[2];
  (void)nand_reset(chip, die);  // there may be no die
  chip->select_chip(&chip->mtd, die);
  int error = nand_readid_op(chip, 0, id, sizeof id);
  chip->select_chip(&chip->mtd, -1);
  return !error && !memcmp(id, chip->id.data, sizeof id);
}

}  // namespace

void nand_decode_ext_id(nand_chip *chip) {
  chip->bits_per_cell = bits_per_cell(chip);
  u8 ext = chip->id.data[3];
  mtd_info &mtd = chip->mtd;
  mtd.writesize = 1024 << (ext & 3);
  mtd.oobsize = (8 << (ext >> 2 & 1)) * (mtd.writesize / 512);
  mtd.erasesize = u32(64 * KiB) << (ext >> 4 & 3);
  if (ext & 0x40) chip->options |= NAND_OPT_BUS16;
}

int nand_scan_ident(mtd_info *mtd, int maxchips, const nand_flash_dev *table) {
  nand_chip *chip = mtd_to_nand(mtd);
  if (ofnode_valid(chip->flash_node))
    if (int error = nand_dt_init(chip)) return error;
  nand_set_defaults(chip, chip->options & NAND_OPT_BUS16);
  int error = nand_detect(chip, table);
  if (!error) error = nand_init_data_interface(chip);
  if (!error) error = nand_setup_data_interface(chip, 0);
  chip->select_chip(mtd, -1);
  if (error) return error;

  chip->numchips = 1;
  while (chip->numchips < maxchips && is_same_die(chip, chip->numchips)) chip->numchips++;
  mtd->size = chip->numchips * chip->chipsize;
  return 0;
}

}  // namespace tarn
