// The bank of registers that survive resets. The secure firmware divides it into zones with owners and rights; what we
// may not read is zero to us, and what we may not write stays as it is. Neither is an error for the user of the bank.
#include <cstring>

#include "device.h"
#include "error_codes.h"
#include "log.h"
#include "misc.h"
#include "ofnode.h"
#include "regmap.h"

namespace tarn {
namespace {

enum vexa_tamp_bkpreg_access : u8 { BKP_READ_WRITE, BKP_READ, BKP_NO };

constexpr uint kMaxZones = 7;

struct vexa_tamp_nvram_drvdata {
  uint nb_zones;
  const reg_field *reg_fields;  // where each zone but the last ends
};

constexpr reg_field vexor1_zones[] = {{0x20, 0, 7}, {0x20, 16, 23}};
constexpr reg_field vexor25_zones[] = {{0x70, 0, 7},   {0x20, 0, 7}, {0x74, 0, 7},
                                       {0x20, 16, 23}, {0x78, 0, 7}, {0x78, 16, 23}};
constexpr vexa_tamp_nvram_drvdata vexor1_tamp_nvram = {3, vexor1_zones}, vexor25_tamp_nvram = {7, vexor25_zones};
enum Variant : ulong { kVexor1, kVexor25 };

// Three compartments, each filtered to one processor or open to all.
constexpr uint kCompartments = 3;
constexpr reg_field compartment_filtered(uint index) { return {0x80 + 4 * index, 0, 0}; }
constexpr reg_field compartment_owner(uint index) { return {0x80 + 4 * index, 4, 6}; }
constexpr uint kOurCid = 1;

struct vexa_tamp_nvram_plat {
  ulong base, parent_base;
  fdt_size_t size, parent_size;
  uint nb_total_regs;
};

struct vexa_tamp_nvram_priv {
  int idx_bkpreg_zones_end[kMaxZones];  // the last register of each zone
  vexa_tamp_bkpreg_access bkpreg_access[kMaxZones];
  uint nb_zones;
  regmap *config_regmap, *bkpregs_regmap;
};

int read_field(udevice *dev, regmap *map, reg_field field, uint *value) {
  regmap_field *handle = devm_regmap_field_alloc(dev, map, field);
  if (is_error(handle)) {
    dev_err(dev, "Can't allocate field for reading configuration\n");
    return pointer_error(handle);
  }
  int error = regmap_field_read(handle, value);
  devm_regmap_field_free(dev, handle);
  if (error) dev_err(dev, "Can't read field for registers zones\n");
  return error ? -EIO : 0;
}

int read_zones(udevice *dev, const vexa_tamp_nvram_drvdata &data) {
  auto state = priv<vexa_tamp_nvram_priv>(dev);
  state->nb_zones = data.nb_zones;
  for (uint zone = 0; zone + 1 < data.nb_zones; zone++) {
    uint next_zone;
    if (int error = read_field(dev, state->config_regmap, data.reg_fields[zone], &next_zone)) return error;
    state->idx_bkpreg_zones_end[zone] = int(next_zone) - 1;
  }
  state->idx_bkpreg_zones_end[data.nb_zones - 1] = int(plat<vexa_tamp_nvram_plat>(dev)->nb_total_regs) - 1;
  return 0;
}

// Which compartments are ours.
int read_compartments(udevice *dev, bool ours[kCompartments]) {
  regmap *config = priv<vexa_tamp_nvram_priv>(dev)->config_regmap;
  uint filtered = 0;
  for (uint i = 0; i < kCompartments; i++) {
    uint on;
    if (read_field(dev, config, compartment_filtered(i), &on)) return -ENODEV;
    filtered += on;
  }
  if (filtered != 0 && filtered != kCompartments) return -ENODEV;
  for (uint i = 0; i < kCompartments; i++) {
    uint owner = kOurCid;
    if (filtered && read_field(dev, config, compartment_owner(i), &owner)) return -ENODEV;
    ours[i] = owner == kOurCid;
  }
  return 0;
}

// A zone belongs to one compartment, which writes it; two others may read it.
constexpr vexa_tamp_bkpreg_access shared_zone(bool writer, bool reader) {
  return writer ? BKP_READ_WRITE : reader ? BKP_READ : BKP_NO;
}

int set_rights(udevice *dev, Variant variant) {
  vexa_tamp_bkpreg_access *access = priv<vexa_tamp_nvram_priv>(dev)->bkpreg_access;
  if (variant == kVexor1) {
    access[0] = BKP_NO;
    access[1] = BKP_READ;
    access[2] = BKP_READ_WRITE;
    return 0;
  }
  bool ours[kCompartments];
  if (int error = read_compartments(dev, ours)) return error;
  access[0] = access[1] = BKP_NO;
  access[2] = access[3] = shared_zone(false, ours[1] || ours[2]);
  access[4] = shared_zone(ours[1], ours[0] || ours[2]);
  access[5] = shared_zone(ours[0], ours[1] || ours[2]);
  access[6] = shared_zone(ours[2], ours[0] || ours[1]);
  return 0;
}

bool vexa_tamp_nvram_rights(udevice *dev, int reg, bool read_only) {
  auto state = priv<vexa_tamp_nvram_priv>(dev);
  if (reg < 0) return false;
  for (uint zone = 0; zone < state->nb_zones; zone++) {
    if (state->idx_bkpreg_zones_end[zone] < reg) continue;
    switch (state->bkpreg_access[zone]) {
      case BKP_READ_WRITE: return true;
      case BKP_READ: return read_only;
      case BKP_NO: return false;
    }
    dev_err(dev, "Can't get access rights for the zone\n");
    return false;
  }
  return false;
}

u32 read_register(udevice *dev, int reg) {
  uint value = 0;
  if (vexa_tamp_nvram_rights(dev, reg, true)) regmap_read(priv<vexa_tamp_nvram_priv>(dev)->bkpregs_regmap, reg * 4, &value);
  return value;
}

// Calls `move(register, first byte in it, bytes, position in the buffer)` for whole registers where they fit, for
// single bytes elsewhere.
template <class Move>
int for_each_piece(int offset, int size, Move move) {
  for (int done = 0; done < size;) {
    int position = offset + done;
    int length = position % 4 == 0 && size - done >= 4 ? 4 : 1;
    move(position / 4, position % 4, length, done);
    done += length;
  }
  return size;
}

int vexa_tamp_nvram_read(udevice *dev, int offset, void *buf, int size) {
  return for_each_piece(offset, size, [&](int reg, int first, int length, int position) {
    u32 value = read_register(dev, reg) >> first * 8;
    memcpy(static_cast<u8 *>(buf) + position, &value, length);
  });
}

int vexa_tamp_nvram_write(udevice *dev, int offset, const void *buf, int size) {
  return for_each_piece(offset, size, [&](int reg, int first, int length, int position) {
    if (!vexa_tamp_nvram_rights(dev, reg, false)) return;
    u32 value = length == 4 ? 0 : read_register(dev, reg);
    memcpy(reinterpret_cast<u8 *>(&value) + first, static_cast<const u8 *>(buf) + position, length);
    regmap_write(priv<vexa_tamp_nvram_priv>(dev)->bkpregs_regmap, reg * 4, value);
  });
}

constexpr misc_ops vexa_tamp_nvram_ops = {.read = vexa_tamp_nvram_read, .write = vexa_tamp_nvram_write};

int vexa_tamp_nvram_of_to_plat(udevice *dev) {
  auto data = plat<vexa_tamp_nvram_plat>(dev);
  data->size = data->parent_size = FDT_SIZE_T_NONE;
  fdt_addr_t base = dev_read_addr_size_index(dev, 0, &data->size);
  fdt_addr_t parent_base = dev_read_addr_size_index(dev_get_parent(dev), 0, &data->parent_size);
  if (base == FDT_ADDR_T_NONE || parent_base == FDT_ADDR_T_NONE) return -EINVAL;
  if (data->size == FDT_SIZE_T_NONE) return -EOPNOTSUPP;
  data->base = base;
  data->parent_base = parent_base;
  data->nb_total_regs = data->size / 4;
  return 0;
}

int map_registers(udevice *dev, ulong base, ulong size, regmap **mapp) {
  regmap_config config{.width = REGMAP_SIZE_32, .reg_offset_shift = 0, .r_start = base, .r_size = size};
  *mapp = devm_regmap_init(dev, nullptr, nullptr, &config);
  return is_error(*mapp) ? pointer_error(*mapp) : 0;
}

int vexa_tamp_nvram_probe(udevice *dev) {
  auto data = plat<vexa_tamp_nvram_plat>(dev);
  auto state = priv<vexa_tamp_nvram_priv>(dev);
  if (map_registers(dev, data->parent_base, data->parent_size, &state->config_regmap) ||
      map_registers(dev, data->base, data->size, &state->bkpregs_regmap))
    return -ENODEV;
  auto variant = Variant(dev_get_driver_data(dev));
  if (read_zones(dev, variant == kVexor1 ? vexor1_tamp_nvram : vexor25_tamp_nvram)) {
    dev_err(dev, "Failed to get the backup zone from tamp regs\n\n");
    return -ENODEV;
  }
  return set_rights(dev, variant);
}

constexpr udevice_id vexa_tamp_nvram_ids[] = {
    {"zq,vexor15-tamp-nvram", kVexor1},
    {"zq,vexor25-tamp-nvram", kVexor25},
    {},
};

}  // namespace

DRIVER(vexa_tamp_nvram) = {
    .name = "vexa_tamp_nvram",
    .id = UCLASS_MISC,
    .of_match = vexa_tamp_nvram_ids,
    .probe = vexa_tamp_nvram_probe,
    .of_to_plat = vexa_tamp_nvram_of_to_plat,
    .priv_auto = sizeof(vexa_tamp_nvram_priv),
    .plat_auto = sizeof(vexa_tamp_nvram_plat),
    .ops = &vexa_tamp_nvram_ops,
};

}  // namespace tarn
