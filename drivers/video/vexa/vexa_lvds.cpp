// The SoC's LVDS transmitter: a bridge that serialises the picture onto one or two links of a clock and four data
// lanes.
#include <cstdlib>
#include <cstring>

#include "common/console/log.h"
#include "common/time/timing.h"
#include "devicetree/ofnode.h"
#include "drivers/clk/clk.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "drivers/power/regulator/regulator.h"
#include "drivers/reset/reset.h"
#include "drivers/video/panel/panel.h"
#include "lib/error_codes.h"
#include "lib/mmio.h"

namespace tarn {
namespace {

// Starts the transmitter in two stages. Probing powers it, enables its clocks, releases the reset,
// finds the panel and runs the PLL of each link in use until it locks; on a failure the clocks and
// supplies are switched off again. Attaching then writes which colour bit goes into which slot of
// which lane and switches the output on. Both stages share vexa_lvds: connect_panel derives
// link_type and bus_format from the panel's device tree node, and vexa_lvds_attach relies on them.
enum lvds_pixels_order : int {
  LVDS_SINGLE_LINK_PRIMARY = 1,
  LVDS_SINGLE_LINK_SECONDARY = 2,
  LVDS_DUAL_LINK_EVEN_ODD_PIXELS = 4,
  LVDS_DUAL_LINK_ODD_EVEN_PIXELS = 8,
};
// The link types are separate bits, so they can be combined and tested with masks. A negative
// error in link_type could match such a mask too and has to be rejected first, as connect_panel
// does.
constexpr int kDualLink = LVDS_DUAL_LINK_EVEN_ODD_PIXELS | LVDS_DUAL_LINK_ODD_EVEN_PIXELS;

enum BusFormat : int { kVesa24 = 0x1011, kJeida24 = 0x1012 };

struct vexa_lvds {
  Mmio base;
  udevice *panel;
  u32 refclk;
  int link_type;  // lvds_pixels_order, or an error
  int bus_format;
  udevice *vdd_reg, *vdda18_reg;
  clk pclk, ref;
};

// --- Mapping of colour bits to the lanes ---

enum lvds_pixel : u8 {
  // These numbers go into the slot registers as they are, so the order is fixed: G_0 is 8, B_0 16,
  // H_S 24 and ZER 31, the largest value that fits into the five bits of a slot.
  R_0,
  R_1,
  R_2,
  R_3,
  R_4,
  R_5,
  R_6,
  R_7,  //
  G_0,
  G_1,
  G_2,
  G_3,
  G_4,
  G_5,
  G_6,
  G_7,  //
  B_0,
  B_1,
  B_2,
  B_3,
  B_4,
  B_5,
  B_6,
  B_7,  //
  H_S,
  V_S,
  D_E,
  C_E,
  C_I,
  TOG,
  ONE,
  ZER,
};
constexpr int kLanes = 5, kSlots = 7;  // the first lane is the clock
using BitMap = lvds_pixel[kLanes][kSlots];

// Rows are lanes and columns are slots. The clock lane repeats a constant pattern for every pixel.
// Here the last data lane carries bits 6 and 7 of each colour; in the JEIDA map it carries bits 0
// and 1.
constexpr BitMap lvds_bitmap_vesa_rgb888 = {
    {ONE, ONE, ZER, ZER, ZER, ONE, ONE}, {G_0, R_5, R_4, R_3, R_2, R_1, R_0}, {B_1, B_0, G_5, G_4, G_3, G_2, G_1},
    {D_E, V_S, H_S, B_5, B_4, B_3, B_2}, {C_E, B_7, B_6, G_7, G_6, R_7, R_6},
};
constexpr BitMap lvds_bitmap_jeida_rgb888 = {
    {ONE, ONE, ZER, ZER, ZER, ONE, ONE}, {G_2, R_7, R_6, R_5, R_4, R_3, R_2}, {B_3, B_2, G_7, G_6, G_5, G_4, G_3},
    {D_E, V_S, H_S, B_7, B_6, B_5, B_4}, {C_E, B_1, B_0, G_1, G_0, R_1, R_0},
};

struct Transmitter {
  static constexpr Reg32 control{0x00}, link1_lanes{0x2c}, link2_lanes{0x30}, phy_enable{0x11b0};
  static constexpr Bit on{control, 0}, dual_link{control, 5}, odd_first{control, 6};
  static constexpr Reg32 slots(int lane, int half) { return {u32(0x04 + 8 * lane + 4 * half)}; }
  static constexpr u32 kLaneAssignment = 0xfffff;
};

void set_bit_map(const Mmio &regs, const BitMap &map) {
  constexpr int kFirstHalf = 4, kBitsPerSlot = 5;
  for (int lane = 0; lane < kLanes; lane++) {
    // Seven slots of five bits need 35 bits, too many for one register: slots 0 to 3 go into the
    // first and 4 to 6 into the second. Slot 5, for example, is shifted by 5 % 4 * 5 = 5 bits in
    // the second.
    u32 halves[2] = {};
    for (int slot = 0; slot < kSlots; slot++)
      halves[slot / kFirstHalf] |= u32{map[lane][slot]} << slot % kFirstHalf * kBitsPerSlot;
    regs.write(Transmitter::slots(lane, 0), halves[0]);
    regs.write(Transmitter::slots(lane, 1), halves[1]);
  }
}

// --- The PLL of each link ---

constexpr u32 kLink1Phy = 0x1000, kLink2Phy = 0x1100;

struct LinkPhy {
  static constexpr Reg32 control{0x00}, status{0xc8}, pll_dividers{0xc4}, pll_multiplier{0xcc}, pll_control{0xc0},
      bias{0xe8};
  static constexpr Bit locked{status, 0};
};

struct LvdsPll {
  u32 ndiv, bdiv, mdiv;
};

// Tries up to 25 pairs of dividers, each with the nearest multiplier, and keeps the one closest to
// `target_khz`; on a tie the earlier one stays. For 24,000 and 519,750 kHz, ndiv 2 and bdiv 2 give
// mdiv 87 and 522,000 kHz; bdiv 3 then gives mdiv 130 and 520,000 kHz, which is nearer.
// `reference_khz` must not be 0. If nothing fits, all fields are 0.
LvdsPll find_pll_settings(u32 reference_khz, u32 target_khz) {
  LvdsPll best = {};
  s64 smallest_difference = 1'000'000;
  for (u32 ndiv = 2; ndiv <= 6; ndiv++) {
    for (u32 bdiv = 2; bdiv <= 6; bdiv++) {
      u64 mdiv = (u64{target_khz} * ndiv * bdiv + reference_khz / 2) / reference_khz;
      if (mdiv < 1 || mdiv > 1023) continue;
      s64 difference = llabs(s64(reference_khz * mdiv / (ndiv * bdiv)) - s64{target_khz});
      if (difference >= smallest_difference) continue;
      smallest_difference = difference;
      best = {ndiv, bdiv, u32(mdiv)};
      if (!difference) return best;
    }
  }
  return best;
}

// The registers must be written in this order.
void start_pll(const Mmio &phy, const LvdsPll &pll) {
  phy.write(LinkPhy::pll_dividers, pll.bdiv | pll.ndiv << 16);
  phy.write(LinkPhy::pll_multiplier, pll.mdiv);
  phy.write(LinkPhy::bias, 0x460000);
  phy.write(LinkPhy::pll_control, phy.read(LinkPhy::pll_control));
  constexpr struct {
    u32 offset, bits;
    bool keep = true;  // the register's other bits
  } kSteps[] = {
      {0x84, 0x1000},
      {0x0c, 0x10101010},
      {0x10, 0x10},
      {0xe0, 1},
      {0x34, 0x11111},
      {0x2c, 0x11111},
      {0xa0, 0x1f},
      {0x64, 0xa00000, false},
      {0x30, 0x10000000, false},
      {0x00, 0x111},
      {0xe8, 0x100},
      {0xc0, 0x100},
      {0x20, 0x10000},
      {0xc0, 1},
  };
  // Offset 0xc0 comes up twice: its last step adds bit 0 and keeps the 0x100 written before. The
  // two steps marked false overwrite the whole register.
  for (const auto &step : kSteps) {
    Reg32 reg{step.offset};
    phy.write(reg, (step.keep ? phy.read(reg) : 0) | step.bits);
  }
}

int vexa_lvds_pll_enable(const vexa_lvds *lvds, const display_timing &timings, u32 block) {
  Mmio phy{lvds->base.base() + block};
  phy.set_bits(LinkPhy::control, 0x3000000);
  u32 reference_khz = lvds->refclk / 1000;
  // Each pixel takes seven slots on a lane, so a lane's bit rate is seven times the pixel clock:
  // 148,500 kHz gives 1,039,500 kHz. On a dual link each link carries half of the pixels and needs
  // 519,750 kHz.
  u32 target_khz = u32(u64{timings.pixelclock.typ} * kSlots / 1000);
  if (lvds->link_type & kDualLink) target_khz /= 2;
  // find_pll_settings divides by the reference, so a clock below 1 kHz, which was rounded down to
  // 0, must stop here.
  if (!reference_khz || !target_khz) return -EINVAL;
  LvdsPll pll = find_pll_settings(reference_khz, target_khz);
  if (!pll.mdiv) return -EINVAL;
  start_pll(phy, pll);

  constexpr int kPatienceMs = 20'000;
  // Polls about once per millisecond, so a PLL that doesn't lock holds up the start for some 20
  // seconds before the error.
  for (int waited = 0; !phy.get(LinkPhy::locked); waited++) {
    if (waited == kPatienceMs) return -ETIMEDOUT;
    mdelay(1);
  }
  lvds->base.write(Transmitter::phy_enable, 1);
  phy.set_bits(LinkPhy::bias, 1);
  return 0;
}

int start_links(const vexa_lvds *lvds, const display_timing &timings) {
  if (lvds->link_type & (LVDS_SINGLE_LINK_SECONDARY | kDualLink)) {
    if (int error = vexa_lvds_pll_enable(lvds, timings, kLink2Phy)) return error;
  }
  if (lvds->link_type & (LVDS_SINGLE_LINK_PRIMARY | kDualLink)) return vexa_lvds_pll_enable(lvds, timings, kLink1Phy);
  return 0;
}

// --- The panel's description ---

int lvds_link_type(ofnode panel) {
  ofnode ports = ofnode_find_subnode(panel, "ports");
  if (!ofnode_valid(ports)) return LVDS_SINGLE_LINK_PRIMARY;
  ofnode first = ofnode_first_subnode(ports);
  ofnode second = ofnode_valid(first) ? ofnode_next_subnode(first) : first;
  if (!ofnode_valid(second)) return -EPIPE;
  constexpr int kEven = 1, kOdd = 2;
  auto pixels = [](ofnode port) {
    return (ofnode_read_bool(port, "dual-lvds-even-pixels") ? kEven : 0) |
           (ofnode_read_bool(port, "dual-lvds-odd-pixels") ? kOdd : 0);
  };
  int on_first = pixels(first), on_second = pixels(second);
  if (!on_first && !on_second) return LVDS_SINGLE_LINK_PRIMARY | LVDS_SINGLE_LINK_SECONDARY;
  if (on_first == kEven && on_second == kOdd) return LVDS_DUAL_LINK_EVEN_ODD_PIXELS;
  if (on_first == kOdd && on_second == kEven) return LVDS_DUAL_LINK_ODD_EVEN_PIXELS;
  return -EINVAL;
}

int find_timings(udevice *dev, const vexa_lvds *lvds, display_timing *timings) {
  int error = panel_find_display_timing(lvds->panel, timings);
  if (error) dev_err(dev, "decode display timing error %d\n", error);
  return error;
}

int connect_panel(udevice *dev, vexa_lvds *lvds) {
  if (int error = uclass_get_device_by_driver(UCLASS_PANEL, lists_driver_lookup_name("simple_panel"), &lvds->panel)) {
    dev_err(dev, "panel device error %d\n", error);
    return error;
  }
  display_timing timings;
  if (int error = find_timings(dev, lvds, &timings)) return error;
  const char *mapping = dev_read_string(lvds->panel, "data-mapping");
  // Also for "jeida-18": the first three data lanes carry the upper six bits of each colour, which is all that an
  // 18-bit panel uses.
  lvds->bus_format = mapping && !strncmp(mapping, "jeida-", 6) ? kJeida24 : kVesa24;
  lvds->link_type = lvds_link_type(dev_ofnode(lvds->panel));
  if (lvds->link_type < 0) {
    dev_err(dev, "the ports of %s don't define which link carries the odd and which the even pixels: %d\n",
            lvds->panel->name, lvds->link_type);
    return lvds->link_type;
  }
  int error = start_links(lvds, timings);
  if (error)
    dev_err(dev, "failed to start the LVDS links for a pixel clock of %u Hz: %d\n", timings.pixelclock.typ, error);
  return error;
}

// --- Start ---

void power_off(const vexa_lvds *lvds) {
  for (udevice *regulator : {lvds->vdda18_reg, lvds->vdd_reg})
    if (regulator) regulator_set_enable_if_allowed(regulator, false);
}

int start_clocked(udevice *dev, vexa_lvds *lvds) {
  lvds->refclk = u32(clk_get_rate(&lvds->ref));
  reset_ctl reset;
  if (int error = reset_get_by_index(dev, 0, &reset)) {
    dev_err(dev, "Failed to get LVDS reset: %d\n", error);
    return error;
  }
  if (int error = reset_deassert(&reset)) return error;
  return connect_panel(dev, lvds);
}

int start_clocks(udevice *dev, vexa_lvds *lvds) {
  if (int error = clk_get_by_name(dev, "pclk", &lvds->pclk)) {
    dev_err(dev, "Unable to get peripheral clock: %d\n", error);
    return error;
  }
  if (int error = clk_enable(&lvds->pclk)) {
    dev_err(dev, "Failed to enable peripheral clock: %d\n", error);
    return error;
  }
  int error = clk_get_by_name(dev, "ref", &lvds->ref);
  if (error) {
    dev_err(dev, "Unable to get reference clock: %d\n", error);
  } else if ((error = clk_enable(&lvds->ref))) {
    dev_err(dev, "Failed to enable reference clock: %d\n", error);
  } else {
    // Runs with both clocks on. After an error, only the clocks that were enabled are disabled,
    // the reference clock first.
    error = start_clocked(dev, lvds);
    if (error) clk_disable(&lvds->ref);
  }
  if (error) clk_disable(&lvds->pclk);
  return error;
}

int vexa_lvds_probe(udevice *dev) {
  auto *lvds = priv<vexa_lvds>(dev);
  int error = video_bridge_power_on(dev, "vdd-supply", &lvds->vdd_reg, "vdd");
  if (!error) error = video_bridge_power_on(dev, "vdda18-supply", &lvds->vdda18_reg, "vdda18");
  fdt_addr_t address = dev_read_addr(dev);
  if (!error && address == FDT_ADDR_T_NONE) {
    dev_err(dev, "Unable to read LVDS base address\n");
    error = -EINVAL;
  }
  // The address may be FDT_ADDR_T_NONE here, but `error` is set then, so start_clocks is skipped
  // and no register is touched.
  lvds->base = Mmio{address};
  if (!error) error = start_clocks(dev, lvds);
  if (error) power_off(lvds);
  return error;
}

int vexa_lvds_attach(udevice *dev) {
  constexpr u32 kInOrder = 0x4321, kAfterFirstLink = 0x59876;
  const auto *lvds = priv<vexa_lvds>(dev);
  const Mmio &regs = lvds->base;
  display_timing timings;
  if (int error = find_timings(dev, lvds, &timings)) return error;
  // No lane is assigned while the bit map changes; the assignments follow once the transmitter is
  // on.
  regs.clear_bits(Transmitter::link1_lanes, Transmitter::kLaneAssignment);
  regs.clear_bits(Transmitter::link2_lanes, Transmitter::kLaneAssignment);
  set_bit_map(regs, lvds->bus_format == kJeida24 ? lvds_bitmap_jeida_rgb888 : lvds_bitmap_vesa_rgb888);

  bool dual = lvds->link_type & kDualLink;
  regs.set_bits(Transmitter::control, Transmitter::on(true) | Transmitter::dual_link(dual) |
                                          Transmitter::odd_first(lvds->link_type == LVDS_DUAL_LINK_ODD_EVEN_PIXELS));
  regs.write(Transmitter::link1_lanes, kInOrder);
  // If both single-link bits are set, the second link uses the same order as the first. On a dual
  // link it gets a different assignment, and with the first link alone it gets none.
  regs.write(Transmitter::link2_lanes, lvds->link_type & LVDS_SINGLE_LINK_SECONDARY ? kInOrder
                                       : dual                                       ? kAfterFirstLink
                                                                                    : 0);
  return 0;
}

// Switches the panel's backlight on; `percent` doesn't affect the result.
int vexa_lvds_set_backlight(udevice *dev, int percent) {
  udevice *panel = priv<vexa_lvds>(dev)->panel;
  int error = panel_enable_backlight(panel);
  if (error) dev_err(dev, "panel %s enable backlight error %d\n", panel->name, error);
  return error;
}

constexpr video_bridge_ops vexa_lvds_ops = {.attach = vexa_lvds_attach, .set_backlight = vexa_lvds_set_backlight};
constexpr udevice_id vexa_lvds_ids[] = {{"zq,vexor25-lvds"}, {}};

}  // namespace

DRIVER(vexa_lvds) = {
    .name = "vexa-display-lvds",
    .id = UCLASS_VIDEO_BRIDGE,
    .of_match = vexa_lvds_ids,
    .probe = vexa_lvds_probe,
    .priv_auto = sizeof(vexa_lvds),
    .ops = &vexa_lvds_ops,
};

}  // namespace tarn
