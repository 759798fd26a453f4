// Driver of the NAND part of the memory controller. It supports one chip, with a die on each of its chip selects.
#include "drivers/mtd/nand/raw/vexa_fmc2/vexa_fmc2_nand.h"

#include <cstring>
#include <memory>

#include "common/console/log.h"
#include "common/heap/owner.h"
#include "devicetree/ofnode.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "drivers/memory/vexa_fmc2.h"
#include "drivers/mtd/nand/raw/nand.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Probing reads the chip selects from the device tree, looks up the memory windows, starts the
// clock, puts the controller in a known state and gives the NAND core a set of bus functions,
// through which it identifies the chip. They share one `vexa_fmc2_nfc`: `cs_assigned` says which
// windows are needed, and `cs_sel` which of them commands, addresses and data go through. A die
// must therefore be selected before anything is sent to it. The ECC settings are chosen between
// the two halves of the core's scan.
constexpr Reg32 kFirstBankControl{0x00};
constexpr Bit kControllerEnable{kFirstBankControl, 31};

struct vexa_fmc2_nfc_data {
  int max_ncs;
  udevice *(*get_cdev)(udevice *dev);  // returns the device that has registers and clock
};

// The registers belong to the external bus, which is the parent, or in older device trees to this device.
udevice *vexa_fmc2_nfc_get_cdev(udevice *dev) {
  udevice *parent = dev_get_parent(dev);
  bool below_bus = parent && device_is_compatible(parent, "zq,vexor1-fmc2-ebi");
  bool wants_bus = device_is_compatible(dev, "zq,vexor1-fmc2-nfc");
  // The place in the tree must fit the compatible string: the newer node has to be below the bus,
  // the older one must not be. Otherwise the result is null, which makes the probe fail.
  if (below_bus != wants_bus) return nullptr;
  return wants_bus ? parent : dev;
}

enum Variant : ulong { kVexor1, kVexor25 };
constexpr vexa_fmc2_nfc_data variants[] = {
    [kVexor1] = {.max_ncs = 2, .get_cdev = vexa_fmc2_nfc_get_cdev},
    [kVexor25] = {.max_ncs = 4, .get_cdev = [](udevice *dev) { return dev_get_parent(dev); }},
};

// --- Device tree ---

int vexa_fmc2_nfc_parse_child(vexa_fmc2_nfc *nfc, ofnode node, int max_ncs) {
  vexa_fmc2_nand &nand = nfc->nand;
  int size = ofnode_read_size(node, "reg");
  // The property has one 32-bit cell for each die, so `reg = <0 1>` is 8 bytes and gives 2. A size
  // of zero or less gives 0, which is rejected, and the upper limit keeps `numbers` and `cs_used`
  // from overflowing.
  nand.ncs = size > 0 ? size / int(sizeof(u32)) : 0;
  if (!nand.ncs || nand.ncs > FMC2_MAX_CE) {
    log_err(UCLASS_MTD, "Invalid reg property size\n");
    return -EINVAL;
  }
  u32 numbers[FMC2_MAX_CE];
  if (ofnode_read_u32_array(node, "reg", numbers, size_t(nand.ncs))) {
    log_err(UCLASS_MTD, "Could not retrieve reg property\n");
    return -EINVAL;
  }
  for (int die = 0; die < nand.ncs; die++) {
    u32 cs = numbers[die];
    if (cs >= u32(max_ncs)) {
      log_err(UCLASS_MTD, "Invalid reg value: %d\n", cs);
      return -EINVAL;
    }
    if (nfc->cs_assigned & 1 << cs) {
      log_err(UCLASS_MTD, "Cs already assigned: %d\n", cs);
      return -EINVAL;
    }
    nfc->cs_assigned |= 1 << cs;
    // Dies are numbered by their position in the property: with `reg = <1 0>`, die 0 is on chip
    // select 1.
    nand.cs_used[die] = int(cs);
  }
  (void)gpio_request_by_name_nodev(node, "wp-gpios", 0, &nand.wp_gpio, GDF_OUT | GDF_OUT_ACTIVE);  // optional
  nand.chip.flash_node = node;
  return 0;
}

int vexa_fmc2_nfc_parse_dt(udevice *dev, vexa_fmc2_nfc *nfc, int max_ncs) {
  int chips = ofnode_get_child_count(dev_ofnode(dev));
  if (chips != 1) {
    log_err(UCLASS_MTD, "%s", chips ? "Too many NAND chips defined\n" : "NAND chip not defined\n");
    return -EINVAL;
  }
  return vexa_fmc2_nfc_parse_child(nfc, dev_read_first_subnode(dev), max_ncs);
}

int find_windows(udevice *dev, vexa_fmc2_nfc *nfc, int first_region) {
  struct {
    ulong *base;
    const char *name;
  } windows[] = {
      {nfc->data_base, "data_base"},
      {nfc->cmd_base, "cmd_base"},
      {nfc->addr_base, "addr_base"},
  };
  // The regions come in groups of three for each chip select, in the order of `windows`. If the
  // registers take region 0, `first_region` is 1 and chip select 1 has regions 4 to 6. Regions of
  // unused chip selects are counted too, so that the later ones keep their place.
  for (int cs = 0, region = first_region; cs < FMC2_MAX_CE; cs++) {
    for (auto &window : windows) {
      int index = region++;
      if (!(nfc->cs_assigned & 1 << cs)) continue;
      window.base[cs] = dev_read_addr_index(dev, index);
      if (window.base[cs] != FDT_ADDR_T_NONE) continue;
      dev_err(dev, "Resource %s not found for cs%d", window.name, cs);
      return -EINVAL;
    }
  }
  return 0;
}

// --- The chip's bus ---

void vexa_fmc2_nfc_select_chip(mtd_info *mtd, int chipnr) {
  nand_chip *chip = mtd_to_nand(mtd);
  vexa_fmc2_nfc *nfc = nand_to_nfc(chip);
  // The NAND core passes -1 to deselect. Nothing is done then, so the registers stay set for the
  // last die.
  if (chipnr < 0 || chipnr >= nfc->nand.ncs) return;
  int cs = nfc->nand.cs_used[chipnr];
  if (cs == nfc->cs_sel) return;
  nfc->cs_sel = cs;
  chip->IO_ADDR_R = chip->IO_ADDR_W = reinterpret_cast<void *>(nfc->data_base[cs]);

  using Nand = Fmc2Nand;
  // Clears just the fields that are set below, so the enable bits from `vexa_fmc2_nfc_init`
  // survive. Hamming leaves both BCH bits at 0, BCH4 sets `bch`, and BCH8 sets `bch` and `bch8`.
  constexpr u32 kOfChip = Nand::bus_width.mask() | Nand::bch | Nand::bch8 | Nand::ecc_sector.mask();
  u32 control = nfc->io_base.read(Nand::control) & ~kOfChip;
  control |= Nand::bus_width(chip->options & NAND_OPT_BUS16 ? 1 : 0) | Nand::ecc_sector(Nand::ecc_sector_512) |
             Nand::bch(chip->ecc.strength != FMC2_ECC_HAM) | Nand::bch8(chip->ecc.strength == FMC2_ECC_BCH8);
  nfc->io_base.write(Nand::control, control);
  vexa_fmc2_nfc_timings_init(chip);
}

void vexa_fmc2_nfc_cmd_ctrl(mtd_info *mtd, int dat, uint ctrl) {
  // The core also calls this just to change control lines. There are none to drive here, because
  // the window tells a command from an address.
  if (dat == NAND_CMD_NONE) return;
  const vexa_fmc2_nfc *nfc = nand_to_nfc(mtd_to_nand(mtd));
  // `cs_sel` is -1 until the first selection, so a die must be selected by now.
  Mmio{(ctrl & NAND_CLE ? nfc->cmd_base : nfc->addr_base)[nfc->cs_sel]}.write(Reg8{0}, u8(dat));
}

// The controller splits each access to a word into as many cycles as the chip's bus needs. Barriers are only needed
// before and after the data, because of the ECC engine's registers.
void vexa_fmc2_nfc_read_buf(mtd_info *mtd, u8 *buf, int len) {
  const nand_chip *chip = mtd_to_nand(mtd);
  auto *words = static_cast<const volatile u32 *>(chip->IO_ADDR_R);
  memory_barrier();
  // Whole words are stored only in an aligned buffer; any other is filled in single bus cycles
  // below. The source address never advances, since each read of the window takes the next data
  // from the chip. On an 8-bit bus, 70 aligned bytes are read as a burst of 64, a word of 4 and
  // two single bytes.
  if (ulong(buf) % sizeof(u32) == 0) {
    // All data from this flash is read here, so the loop is unrolled.
    u32 burst[16];
    for (; len >= int(sizeof burst); len -= sizeof burst, buf += sizeof burst) {
#pragma GCC unroll 16
      for (u32 &word : burst) word = *words;
      memcpy(std::assume_aligned<sizeof(u32)>(buf), burst, sizeof burst);
    }
    for (; len >= int(sizeof(u32)); len -= sizeof(u32), buf += sizeof(u32)) *reinterpret_cast<u32 *>(buf) = *words;
  }
  const int cycle = chip->options & NAND_OPT_BUS16 ? 2 : 1;
  for (; len >= cycle; len -= cycle, buf += cycle) {
    u16 data =
        cycle == 2 ? *reinterpret_cast<const volatile u16 *>(words) : *reinterpret_cast<const volatile u8 *>(words);
    // Copies one or both bytes of `data`. For one byte, this counts on a little-endian processor.
    // `buf` may have an odd address here.
    memcpy(buf, &data, size_t(cycle));
  }
  memory_barrier();
}

void vexa_fmc2_nfc_write_buf(mtd_info *mtd, const u8 *buf, int len) {
  const nand_chip *chip = mtd_to_nand(mtd);
  auto *words = static_cast<volatile u32 *>(chip->IO_ADDR_W);
  memory_barrier();
  if (ulong(buf) % sizeof(u32) == 0)
    for (; len >= int(sizeof(u32)); len -= sizeof(u32), buf += sizeof(u32))
      *words = *reinterpret_cast<const u32 *>(buf);
  const int cycle = chip->options & NAND_OPT_BUS16 ? 2 : 1;
  for (; len >= cycle; len -= cycle, buf += cycle) {
    u16 data = 0;
    memcpy(&data, buf, size_t(cycle));
    if (cycle == 2) *reinterpret_cast<volatile u16 *>(words) = data;
    else *reinterpret_cast<volatile u8 *>(words) = u8(data);
  }
  memory_barrier();
}

// --- Set-up ---

void vexa_fmc2_nfc_init(vexa_fmc2_nfc *nfc, bool owns_registers) {
  using Nand = Fmc2Nand;
  // Makes the first selection write the registers, whichever chip select it is for.
  nfc->cs_sel = -1;
  if (owns_registers) nfc->io_base.set(kControllerEnable, true);
  constexpr u32 kSettings =
      Nand::bus_width.mask() | Nand::ecc_enabled | Nand::bch | Nand::ecc_sector.mask() | Nand::bch8 | Nand::encodes;
  nfc->io_base.write(Nand::control, (nfc->io_base.read(Nand::control) & ~kSettings) | Nand::wait_enabled |
                                        Nand::enabled | Nand::ecc_sector(Nand::ecc_sector_after_reset));
  // Slow enough for every chip.
  nfc->nand.timings = {0xf, 0xf, 0xa, 0xa, 0xa, 0xa, 0xa, 0xa};
  vexa_fmc2_nfc_timings_init(&nfc->nand.chip);
}

void describe_chip(vexa_fmc2_nfc *nfc) {
  nand_chip &chip = nfc->nand.chip;
  chip.select_chip = vexa_fmc2_nfc_select_chip;
  chip.setup_data_interface = vexa_fmc2_nfc_setup_interface;
  chip.cmd_ctrl = vexa_fmc2_nfc_cmd_ctrl;
  chip.read_buf = vexa_fmc2_nfc_read_buf;
  chip.write_buf = vexa_fmc2_nfc_write_buf;
  chip.chip_delay = 30;
  chip.controller = &nfc->base;
  chip.options |= NAND_OPT_BUSWIDTH_AUTO | NAND_OPT_BOUNCE_BUFFER | NAND_OPT_NO_SUBPAGE_WRITE;
  chip.ecc.mode = NAND_ECC_HW;
  chip.ecc.size = FMC2_ECC_STEP_SIZE;
  chip.ecc.strength = FMC2_ECC_BCH8;
}

constexpr int kMarkBytes = 2;  // bad-block mark, at the start of the spare area

// The maximum number of ECC bytes for each step, on any bus.
int vexa_fmc2_nfc_calc_ecc_bytes(int, int strength) {
  // The step size is ignored, because `kSteps` has just one. With BCH8, a page of 2048 bytes has 4
  // steps and needs up to 56 bytes.
  return strength == FMC2_ECC_HAM ? 4 : strength == FMC2_ECC_BCH8 ? 14 : 8;
}

int choose_ecc(udevice *dev, nand_chip *chip) {
  static constexpr int kStrengths[] = {FMC2_ECC_HAM, FMC2_ECC_BCH4, FMC2_ECC_BCH8};
  static constexpr nand_ecc_step_info kSteps[] = {{FMC2_ECC_STEP_SIZE, kStrengths}};
  static constexpr nand_ecc_caps vexa_fmc2_nfc_ecc_caps = {kSteps, vexa_fmc2_nfc_calc_ecc_bytes};
  if (chip->ecc.mode != NAND_ECC_HW) {
    dev_err(dev, "Nand_ecc_mode is not well defined in the DT\n");
    return -EINVAL;
  }
  int error = nand_check_ecc_caps(chip, &vexa_fmc2_nfc_ecc_caps, int(chip->mtd.oobsize) - kMarkBytes);
  if (error) dev_err(dev, "No valid ECC settings set\n");
  return error;
}

// The ECC bytes follow the bad-block mark. The rest is free.
int lay_out_spare_area(vexa_fmc2_nfc *nfc) {
  nand_chip &chip = nfc->nand.chip;
  nand_ecclayout &layout = nfc->ecclayout;
  // For a page of 2048 bytes with 14 ECC bytes for each step, this is 4 * 14 = 56. They take bytes
  // 2 to 57 of the spare area, and if that has 64 bytes, the 6 from byte 58 on are free.
  layout.eccbytes = chip.mtd.writesize / FMC2_ECC_STEP_SIZE * u32(chip.ecc.bytes);
  if (!layout.eccbytes || layout.eccbytes > kMaxEccBytes) return -EINVAL;
  for (u32 i = 0; i < layout.eccbytes; i++) layout.eccpos[i] = kMarkBytes + i;
  layout.oobfree[0] = {kMarkBytes + layout.eccbytes, chip.mtd.oobsize - layout.eccbytes - kMarkBytes};
  layout.oobavail = layout.oobfree[0].length;
  chip.ecc.layout = &layout;
  return 0;
}

int identify_chip(udevice *dev, vexa_fmc2_nfc *nfc) {
  nand_chip &chip = nfc->nand.chip;
  if (int error = nand_scan_ident(&chip.mtd, nfc->nand.ncs, nullptr)) return error;
  if (int error = choose_ecc(dev, &chip)) return error;
  if (chip.bbt_options & NAND_BBT_OPT_ON_FLASH) chip.bbt_options |= NAND_BBT_OPT_NO_OOB;
  // Depends on the strength, so it comes after `choose_ecc`. The layout that follows multiplies
  // `ecc.bytes`, which must be final by then.
  vexa_fmc2_nfc_nand_callbacks_setup(&chip);
  if (int error = lay_out_spare_area(nfc)) return error;
  // The chip select may be set already since the first scan. `vexa_fmc2_nfc_select_chip` then
  // returns early and doesn't write the width that the scan found.
  if (chip.options & NAND_OPT_BUS16) nfc->io_base.set(Fmc2Nand::bus_width, 1);
  if (int error = nand_scan_tail(&chip.mtd)) return error;
  return nand_register(0, &chip.mtd);
}

int vexa_fmc2_nfc_probe(udevice *dev) {
  auto *nfc = priv<vexa_fmc2_nfc>(dev);
  nand_chip &chip = nfc->nand.chip;
  chip.priv = nfc;
  chip.mtd.priv = &chip;
  chip.mtd.dev = dev;
  const vexa_fmc2_nfc_data &data = variants[dev_get_driver_data(dev)];
  udevice *cdev = data.get_cdev(dev);
  if (!cdev) return -EINVAL;

  // Release everything after a failure, because probing may be tried again.
  ScopeExit release{[&] {
    if (dm_gpio_is_valid(&nfc->nand.wp_gpio)) dm_gpio_free(dev, &nfc->nand.wp_gpio);
    if (chip.buffers) free(chip.buffers->databuf);
    free(chip.buffers);
    free(chip.data_interface);
  }};
  if (int error = vexa_fmc2_nfc_parse_dt(dev, nfc, data.max_ncs)) return error;
  fdt_addr_t registers = dev_read_addr(cdev);
  if (registers == FDT_ADDR_T_NONE) return -EINVAL;
  nfc->io_base = Mmio{registers};
  // If this device has the registers, they are its region 0 and the windows start at 1. The lookup
  // uses `cs_assigned`, so the device tree must be parsed before it.
  if (int error = find_windows(dev, nfc, cdev == dev ? 1 : 0)) return error;

  if (int error = vexa_fmc2_start(cdev, dev, &nfc->clk)) return error;
  // Runs before `release` on failure, since guards are undone in reverse order. The clock has to
  // be on for the register accesses that follow.
  ScopeExit stop_clock{[&] { vexa_fmc2_stop(&nfc->clk); }};
  vexa_fmc2_nfc_init(nfc, cdev == dev);
  describe_chip(nfc);
  // The pin was requested active, which protects the chip. This lifts the protection before the
  // chip is identified.
  if (dm_gpio_is_valid(&nfc->nand.wp_gpio)) dm_gpio_set_value(&nfc->nand.wp_gpio, 0);
  if (int error = identify_chip(dev, nfc)) return error;
  stop_clock.dismiss();
  release.dismiss();
  return 0;
}

constexpr udevice_id vexa_fmc2_nfc_match[] = {
    {"zq,vexor15-fmc2", kVexor1}, {"zq,vexor1-fmc2-nfc", kVexor1}, {"zq,vexor25-fmc2-nfc", kVexor25}, {}};

}  // namespace

DRIVER(vexa_fmc2_nfc) = {
    .name = "vexa_fmc2_nfc",
    .id = UCLASS_MTD,
    .of_match = vexa_fmc2_nfc_match,
    .probe = vexa_fmc2_nfc_probe,
    .priv_auto = sizeof(vexa_fmc2_nfc),
};

void board_nand_init() {
  udevice *dev;
  int error = uclass_get_device_by_driver(UCLASS_MTD, DRIVER_GET(vexa_fmc2_nfc), &dev);
  // A board without this controller is normal, so its absence is not reported.
  if (error && error != -ENODEV)
    log_err(UCLASS_MTD, "Failed to initialize VEXA FMC2 NFC controller. (error %d)\n", error);
}

}  // namespace tarn
