// The DP83867, a gigabit PHY. The device tree specifies its clock delays and how it drives its pins.
#include "common/heap/heap.h"
#include "common/text/format.h"
#include "drivers/core/device.h"
#include "lib/error_codes.h"
#include "phy_private.h"

namespace tarn {
namespace {

// Sets up the PHY from its device tree node. The probe allocates the settings, and each
// configuration fills them again from the node, restarts the PHY and then writes the delays, FIFO
// depth, pin drive and clock output. RGMII and SGMII have separate steps in between, and link
// negotiation is started last. Registers outside the directly accessible range go through small
// helpers that use the MMD registers.
enum PortMirroring : int { kMirroringKeep, kMirroringEnable, kMirroringDisable };

struct dp83867_private {
  u32 rx_id_delay, tx_id_delay;  // 0 to 15, in steps of 0.25 ns
  int fifo_depth;
  int io_impedance;  // -EINVAL: unchanged
  bool rxctrl_strap_quirk;
  int port_mirroring;
  // Whether the device tree selects a clock output. If not, the clock's bits in the register are
  // left alone.
  bool set_clk_output;
  uint clk_output_sel;
  bool sgmii_ref_clk_en;
};

// Registers that are accessed directly over the bus.
constexpr int kPhyControl = 0x10, kConfiguration2 = 0x14, kBistControl = 0x16, kControl = 0x1f;
constexpr int kSoftwareRestart = 1 << 14;
constexpr int kFifoDepthShift = 14, kFifoDepthMask = 3 << kFifoDepthShift, kReceiveFifoDepthShift = 12;
constexpr int kForceLinkGood = 1 << 10, kReservedStrap = 1 << 11;
constexpr int kSgmiiWithCrossover = 0x840;
constexpr int kConfiguration2Kept = 0x3f, kConfiguration2Sgmii = 0x29c0;
constexpr int kNegotiatedGigabit = BMCR_ANENABLE | BMCR_FULLDPLX | BMCR_SPEED1000;

// Registers that are accessed through the MMD registers.
constexpr int kDevice = 0x1f;
constexpr int kConfiguration4 = 0x31, kRgmiiControl = 0x32, kStrapStatus1 = 0x6e, kRgmiiDelay = 0x86, kSgmiiType = 0xd3;
constexpr int kIoMux = 0x170;
constexpr int kPortMirror = 1 << 0, kStrapBit7 = 1 << 7;
constexpr int kTransmitDelay = 1 << 1, kReceiveDelay = 1 << 0;
constexpr int kReservedStrapSet = 1 << 11;
constexpr int kSgmiiReferenceClock = 0x4000;
// A higher output impedance means a weaker drive, so the maximum impedance is the field's lowest
// value.
constexpr int kImpedance = 0x1f, kWeakest = 0, kStrongest = 0x1f;
constexpr int kClockOff = 1 << 6, kClockShift = 8, kIoMuxKept = 0xbf;
constexpr uint kClockOutputOff = ~0u, kLastClockOutput = 12;

int read_vendor(phy_device *phydev, int reg) { return phy_read_mmd(phydev, kDevice, reg); }
void write_vendor(phy_device *phydev, int reg, int value) { phy_write_mmd(phydev, kDevice, reg, u16(value)); }
// Drops the bits in `clear` before it adds those in `set`, so passing a field's mask as `clear`
// replaces the field and keeps its neighbours. With `clear` = 0x1f and `set` = 0, the low five
// bits become 0.
void change_vendor(phy_device *phydev, int reg, int clear, int set) {
  write_vendor(phydev, reg, (read_vendor(phydev, reg) & ~clear) | set);
}

// Fails both for a missing property and for a value above 15, because the delay register has four
// bits for each direction.
int read_delay(ofnode node, const char *property, u32 *delay) {
  int error = ofnode_read_u32(node, property, delay);
  if (!error && *delay > 15) error = -EINVAL;
  // Operating systems don't need this property, so their device trees often lack it.
  if (error)
    printf("%s: the PHY needs the property \"%s\" with a value from 0 to 15\n", ofnode_get_name(node), property);
  return error;
}

int read_settings(phy_device *phydev, dp83867_private *settings) {
  *settings = {};
  // The PHY's own node comes first; the node of its device is used only if the PHY has none.
  ofnode node = ofnode_valid(phydev->node) ? phydev->node : dev_ofnode(phydev->dev);
  if (!ofnode_valid(node)) return 0;

  settings->set_clk_output = !ofnode_read_u32(node, "ti,clk-output-sel", &settings->clk_output_sel);
  // Accepts 0 to 12, or all ones to turn the output off. Anything else stops the configuration
  // before a register is written.
  if (settings->set_clk_output && settings->clk_output_sel > kLastClockOutput &&
      settings->clk_output_sel != kClockOutputOff)
    return -EINVAL;

  // If both properties are present, the maximum impedance wins. With neither, the negative value
  // makes dp83867_config skip the field.
  settings->io_impedance = ofnode_read_bool(node, "ti,max-output-impedance")   ? kWeakest
                           : ofnode_read_bool(node, "ti,min-output-impedance") ? kStrongest
                                                                               : -EINVAL;
  settings->rxctrl_strap_quirk = ofnode_read_bool(node, "ti,dp83867-rxctrl-strap-quirk");

  // A delay is required only in the directions that the PHY has to delay itself. In the others it
  // stays 0, and a missing property is no error.
  if (delays_receive(phydev))
    if (int error = read_delay(node, "ti,rx-internal-delay", &settings->rx_id_delay)) return error;
  if (delays_transmit(phydev))
    if (int error = read_delay(node, "ti,tx-internal-delay", &settings->tx_id_delay)) return error;

  settings->fifo_depth = int(ofnode_read_u32_default(node, "ti,fifo-depth", 1));
  settings->port_mirroring = ofnode_read_bool(node, "enet-phy-lane-no-swap") ? kMirroringDisable
                             : ofnode_read_bool(node, "enet-phy-lane-swap")  ? kMirroringEnable
                                                                             : kMirroringKeep;
  settings->sgmii_ref_clk_en = ofnode_read_bool(node, "ti,sgmii-ref-clock-output-enable");
  return 0;
}

int configure_rgmii(phy_device *phydev, const dp83867_private &settings) {
  int control = read_register(phydev, kPhyControl);
  if (control < 0) return control;
  // The depth goes into bits 14 and 15, so a depth of 1 gives 0x4000. The mask keeps a larger
  // number from spilling over: 5 would act like 1.
  control = (control & ~(kFifoDepthMask | kForceLinkGood)) | (settings.fifo_depth << kFifoDepthShift & kFifoDepthMask);
  // The strap pins may have set a reserved bit. Clear it.
  if (read_vendor(phydev, kStrapStatus1) & kReservedStrapSet) control &= ~kReservedStrap;
  if (int error = write_register(phydev, kPhyControl, control)) return error;

  // Replaces both enable bits together, so a delay that was on before is turned off if the current
  // interface mode doesn't use it.
  change_vendor(phydev, kRgmiiControl, kTransmitDelay | kReceiveDelay,
                (delays_transmit(phydev) ? kTransmitDelay : 0) | (delays_receive(phydev) ? kReceiveDelay : 0));
  // The receive delay takes the low four bits and the transmit delay the next four: 8 and 10 give
  // 0xa8. This relies on the limit of 15 that read_delay enforces.
  write_vendor(phydev, kRgmiiDelay, int(settings.rx_id_delay | settings.tx_id_delay << 4));
  return 0;
}

void configure_sgmii(phy_device *phydev, const dp83867_private &settings) {
  if (settings.sgmii_ref_clk_en) write_vendor(phydev, kSgmiiType, kSgmiiReferenceClock);
  write_register(phydev, MII_BMCR, kNegotiatedGigabit);
  // Keeps only the low six bits of the old value; the rest is replaced by the SGMII setup.
  write_register(phydev, kConfiguration2,
                 (read_register(phydev, kConfiguration2) & kConfiguration2Kept) | kConfiguration2Sgmii);
  write_vendor(phydev, kRgmiiControl, 0);
  // Written as a whole, unlike in configure_rgmii, so no earlier bits survive. SGMII uses both
  // FIFO fields with the same depth: 1 gives 0x4000 | 0x1000 | 0x840 = 0x5840.
  write_register(
      phydev, kPhyControl,
      settings.fifo_depth << kFifoDepthShift | settings.fifo_depth << kReceiveFifoDepthShift | kSgmiiWithCrossover);
  write_register(phydev, kBistControl, 0);
}

// Selecting a clock clears the bits outside kIoMuxKept. These include the off bit, so the output
// is turned on again, but not the low five bits, so the impedance in the same register is
// preserved. Selection 12 writes 0xc00 into the clock field.
void select_clock_output(phy_device *phydev, uint selection) {
  if (selection == kClockOutputOff) change_vendor(phydev, kIoMux, 0, kClockOff);
  else change_vendor(phydev, kIoMux, ~kIoMuxKept, int(selection) << kClockShift);
}

int dp83867_config(phy_device *phydev) {
  auto &settings = *static_cast<dp83867_private *>(phydev->priv);
  if (int error = read_settings(phydev, &settings)) return error;

  int control = read_register(phydev, kControl);
  if (control < 0) return control;
  // The other bits of the control register are written back as they were read, so only the restart
  // is requested.
  write_register(phydev, kControl, control | kSoftwareRestart);
  if (settings.rxctrl_strap_quirk) change_vendor(phydev, kConfiguration4, kStrapBit7, 0);

  if (phy_interface_is_rgmii(phydev))
    if (int error = configure_rgmii(phydev, settings)) return error;
  if (phydev->interface == PHY_INTERFACE_MODE_SGMII) configure_sgmii(phydev, settings);

  // 0 is a real setting, the weakest drive, so the test is for negative values and not for zero.
  if (settings.io_impedance >= 0) change_vendor(phydev, kIoMux, kImpedance, settings.io_impedance);
  if (settings.port_mirroring != kMirroringKeep)
    change_vendor(phydev, kConfiguration4, kPortMirror, settings.port_mirroring == kMirroringEnable ? kPortMirror : 0);
  if (settings.set_clk_output) select_clock_output(phydev, settings.clk_output_sel);
  genphy_config_aneg(phydev);
  return 0;
}

// dp83867_config uses `priv` without a check, so it must run only after this has succeeded.
int dp83867_probe(phy_device *phydev) {
  phydev->priv = calloc(1, sizeof(dp83867_private));
  return phydev->priv ? 0 : -ENOMEM;
}

}  // namespace

// The mask ends in 0, which leaves the low four bits, the revision, out of the match: 0x2000a230
// to 0x2000a23f all fit.
PHY_DRIVER(dp83867) = {
    .name = "TI DP83867",
    .uid = 0x2000a231,
    .mask = 0xfffffff0,
    .features = PHY_GBIT_FEATURES,
    .probe = dp83867_probe,
    .config = dp83867_config,
    .startup = genphy_startup,
    .shutdown = genphy_shutdown,
};

}  // namespace tarn
