// The bank of registers that survive resets. The secure firmware divides it into zones with owners and access rights.
// Registers that we may not read are read as 0, and writes to those that we may not write are ignored. Neither is an
// error for the caller.
#include <cstring>
#include <span>

#include "common/console/log.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "drivers/misc/misc.h"
#include "drivers/soc/soc.h"
#include "lib/error_codes.h"
#include "lib/mmio.h"

namespace tarn {
namespace {

enum vexa_tamp_bkpreg_access : u8 { BKP_READ_WRITE, BKP_READ, BKP_NO };

struct Tamp {
  static constexpr Reg32 zones_a{0x20}, zones_b{0x70}, zones_c{0x74}, zones_d{0x78};
  // One register for each compartment, which belongs to all processors or to one. Owners may access certain zones.
  static constexpr Reg32 compartment{0x80};
  static constexpr Bit filtered{compartment, 0};
  static constexpr Field owner{compartment, 6, 4};
};
constexpr uint kCompartments = 3;

// For each zone but the last, the field that contains the number of the next zone's first register.
constexpr Field<u32> vexor1_zones[] = {{Tamp::zones_a, 7, 0}, {Tamp::zones_a, 23, 16}};
constexpr Field<u32> vexor25_zones[] = {{Tamp::zones_b, 7, 0},   {Tamp::zones_a, 7, 0}, {Tamp::zones_c, 7, 0},
                                        {Tamp::zones_a, 23, 16}, {Tamp::zones_d, 7, 0}, {Tamp::zones_d, 23, 16}};
constexpr uint kMaxZones = std::size(vexor25_zones) + 1;
enum Variant : ulong { kVexor1, kVexor25 };

struct vexa_tamp_nvram_plat {
  ulong base, parent_base;
  uint nb_total_regs;
};

struct vexa_tamp_nvram_priv {
  uint nb_zones;
  int idx_bkpreg_zones_end[kMaxZones];  // the last register of each zone
  vexa_tamp_bkpreg_access bkpreg_access[kMaxZones];
};

void read_zones(udevice *dev, std::span<const Field<u32>> borders) {
  auto state = priv<vexa_tamp_nvram_priv>(dev);
  auto data = plat<vexa_tamp_nvram_plat>(dev);
  for (const Field<u32> &border : borders)
    state->idx_bkpreg_zones_end[state->nb_zones++] = int(Mmio{data->parent_base}.get(border)) - 1;
  state->idx_bkpreg_zones_end[state->nb_zones++] = int(data->nb_total_regs) - 1;
}

// Finds out which compartments belong to this processor.
int read_compartments(udevice *dev, bool ours[kCompartments]) {
  uint filtered = 0;
  for (uint i = 0; i < kCompartments; i++) {
    u32 configuration = Mmio{plat<vexa_tamp_nvram_plat>(dev)->parent_base + 4 * i}.read(Tamp::compartment);
    filtered += Tamp::filtered.in(configuration);
    ours[i] = Tamp::owner.in(configuration) == kOurCid;
  }
  if (filtered == 0) ours[0] = ours[1] = ours[2] = true;
  return filtered == 0 || filtered == kCompartments ? 0 : -ENODEV;
}

// The arguments tell whether we own a compartment that may write the zone, and one that may only read it.
constexpr vexa_tamp_bkpreg_access shared_zone(bool writer, bool reader) {
  return writer ? BKP_READ_WRITE : reader ? BKP_READ : BKP_NO;
}

int set_vexor25_rights(udevice *dev) {
  bool ours[kCompartments];
  if (int error = read_compartments(dev, ours)) return error;
  vexa_tamp_bkpreg_access *access = priv<vexa_tamp_nvram_priv>(dev)->bkpreg_access;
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
  return vexa_tamp_nvram_rights(dev, reg, true) ? readl(plat<vexa_tamp_nvram_plat>(dev)->base + reg * 4) : 0;
}

// Calls `move(register, first byte in it, number of bytes, position in the buffer)` for whole registers where possible,
// otherwise for single bytes.
template <class Move>
int for_each_piece(int offset, int size, Move move) {
  for (int done = 0; done < size;) {
    int position = offset + done;
    int reg = position >> 2, first = position & 3;  // also right for negative positions
    int length = first == 0 && size - done >= 4 ? 4 : 1;
    move(reg, first, length, done);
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
    writel(value, plat<vexa_tamp_nvram_plat>(dev)->base + reg * 4);
  });
}

constexpr misc_ops vexa_tamp_nvram_ops = {.read = vexa_tamp_nvram_read, .write = vexa_tamp_nvram_write};

int vexa_tamp_nvram_of_to_plat(udevice *dev) {
  auto data = plat<vexa_tamp_nvram_plat>(dev);
  fdt_size_t size = FDT_SIZE_T_NONE;
  fdt_addr_t base = dev_read_addr_size_index(dev, 0, &size);
  fdt_addr_t parent_base = dev_read_addr(dev_get_parent(dev));
  if (base == FDT_ADDR_T_NONE || parent_base == FDT_ADDR_T_NONE) return -EINVAL;
  if (size == FDT_SIZE_T_NONE) return -EOPNOTSUPP;
  data->base = base;
  data->parent_base = parent_base;
  data->nb_total_regs = size / 4;
  return 0;
}

int vexa_tamp_nvram_probe(udevice *dev) {
  if (dev_get_driver_data(dev) == kVexor25) {
    read_zones(dev, vexor25_zones);
    return set_vexor25_rights(dev);
  }
  read_zones(dev, vexor1_zones);
  vexa_tamp_bkpreg_access *access = priv<vexa_tamp_nvram_priv>(dev)->bkpreg_access;
  access[0] = BKP_NO;
  access[1] = BKP_READ;
  access[2] = BKP_READ_WRITE;
  return 0;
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
