// Functions that work with any PHY, as they only use the standard registers: advertising abilities, waiting for the
// link, and reading the negotiated speed and duplex mode.
#include "common/console/console.h"
#include "common/text/format.h"
#include "common/time/timing.h"
#include "drivers/core/device.h"
#include "lib/error_codes.h"
#include "phy_private.h"

namespace tarn {
namespace {

// Brings up a link through the standard registers, either negotiated or forced. Configuration
// narrows the PHY's abilities to those its status registers report, writes them to the
// advertisement registers and restarts negotiation if necessary. Startup then waits for the result
// and turns it into a speed and duplex mode. Both stages keep their state in the phy_device and in
// the PHY's registers, so configuration has to come first. The tables translate between capability
// flags and register bits.
struct Ability {
  u32 capability;
  int bit;
};

// The 1000BASE-X modes reuse the bits of 10BASE-T: 0x0020 stands for 10 Mbit/s half duplex or for
// 1000BASE-X full duplex.
constexpr Ability kAdvertisement[] = {
    {SUPPORTED_10baseT_Half, ADVERTISE_10HALF},      {SUPPORTED_10baseT_Full, ADVERTISE_10FULL},
    {SUPPORTED_100baseT_Half, ADVERTISE_100HALF},    {SUPPORTED_100baseT_Full, ADVERTISE_100FULL},
    {SUPPORTED_Pause, ADVERTISE_PAUSE_CAP},          {SUPPORTED_Asym_Pause, ADVERTISE_PAUSE_ASYM},
    {SUPPORTED_1000baseX_Half, ADVERTISE_1000XHALF}, {SUPPORTED_1000baseX_Full, ADVERTISE_1000XFULL},
};
constexpr Ability kGigabitAdvertisement[] = {{SUPPORTED_1000baseT_Half, ADVERTISE_1000HALF},
                                             {SUPPORTED_1000baseT_Full, ADVERTISE_1000FULL}};
// Used in the other direction than the tables above: genphy_config turns the register's bits into
// capabilities.
constexpr Ability kExtendedStatus[] = {{SUPPORTED_1000baseT_Full, ESTATUS_1000_TFULL},
                                       {SUPPORTED_1000baseT_Half, ESTATUS_1000_THALF},
                                       {SUPPORTED_1000baseX_Full, ESTATUS_1000_XFULL},
                                       {SUPPORTED_1000baseX_Half, ESTATUS_1000_XHALF}};

int bits_of(u32 capabilities, std::span<const Ability> table) {
  int bits = 0;
  for (const Ability &ability : table)
    if (capabilities & ability.capability) bits |= ability.bit;
  return bits;
}

// Leaves BMCR_ANENABLE clear, so the given speed and duplex mode apply. 10 Mbit/s is the case with
// neither speed bit; 100 Mbit/s full duplex writes 0x2300. The pause flags are cleared, as no
// partner has agreed to them.
int force_link(phy_device *phydev) {
  phydev->pause = phydev->asym_pause = 0;
  int control = BMCR_ANRESTART;
  if (phydev->speed == 1000) control |= BMCR_SPEED1000;
  if (phydev->speed == 100) control |= BMCR_SPEED100;
  if (phydev->duplex == DUPLEX_FULL) control |= BMCR_FULLDPLX;
  return write_register(phydev, MII_BMCR, control);
}

// Updates a register. Returns 1 if its value changed, 0 if it didn't, or a negative error.
int offer(phy_device *phydev, int reg, int clear, int set, bool always_write) {
  int old = read_register(phydev, reg);
  if (old < 0) return old;
  int wanted = (old & ~clear) | set;
  if (wanted != old || always_write)
    if (int error = write_register(phydev, reg, wanted); error < 0) return error;
  // A write forced by `always_write` doesn't count as a change, so it alone causes no new
  // negotiation.
  return wanted != old;
}

int offer_abilities(phy_device *phydev) {
  // Keeps a caller from offering modes that the PHY doesn't have.
  phydev->advertising &= phydev->supported;
  int changed = offer(phydev, MII_ADVERTISE, ADVERTISE_ABILITIES, bits_of(phydev->advertising, kAdvertisement), false);
  if (changed < 0) return changed;
  int status = read_register(phydev, MII_BMSR);
  if (status < 0) return status;
  // Without the extended status there are no gigabit abilities to offer, so MII_CTRL1000 is left
  // alone.
  if (!(status & BMSR_ESTATEN)) return changed;
  int gigabit_changed = offer(phydev, MII_CTRL1000, ADVERTISE_1000FULL | ADVERTISE_1000HALF,
                              bits_of(phydev->advertising, kGigabitAdvertisement), true);
  // Both values are 0 or 1 here, so the result is 1 if either register changed.
  return gigabit_changed < 0 ? gigabit_changed : changed | gigabit_changed;
}

void set_link(phy_device *phydev, int speed, bool full_duplex) {
  phydev->speed = speed;
  phydev->duplex = full_duplex ? DUPLEX_FULL : DUPLEX_HALF;
}

int wait_for_negotiation(phy_device *phydev) {
  // 81 rounds of 50 ms make about 4 seconds. A dot appears every 10 rounds, or half a second.
  constexpr int kRounds = 81, kRoundMs = 50;
  printf("%s Waiting for PHY auto negotiation to complete", phydev->dev->name);
  phydev->link = 0;
  for (int round = 0; round < kRounds; round++) {
    if (ctrlc()) {
      puts("user interrupt!\n");
      return -EINTR;
    }
    if (round % 10 == 0) putc('.');
    // The delay comes after the read, so a PHY that has already finished costs one round, not two.
    int status = read_register(phydev, MII_BMSR);
    mdelay(kRoundMs);
    if (status < 0) return status;
    if (!(status & BMSR_ANEGCOMPLETE)) continue;
    puts(" done\n");
    phydev->link = 1;
    return 0;
  }
  puts(" TIMEOUT !\n");
  return -ETIMEDOUT;
}

}  // namespace

// Also clears the isolate bit, since an isolated PHY is disconnected from the MAC and couldn't
// pass data even with a link.
int genphy_restart_aneg(phy_device *phydev) {
  int control = read_register(phydev, MII_BMCR);
  if (control < 0) return control;
  return write_register(phydev, MII_BMCR, (control & ~BMCR_ISOLATE) | BMCR_ANENABLE | BMCR_ANRESTART);
}

int genphy_config_aneg(phy_device *phydev) {
  if (phydev->autoneg != AUTONEG_ENABLE) return force_link(phydev);
  int changed = offer_abilities(phydev);
  if (changed < 0) return changed;
  // With the same advertisement, a restart would only interrupt the link. It is still needed if
  // negotiation is off or the PHY is isolated.
  if (!changed) {
    int control = read_register(phydev, MII_BMCR);
    if (control < 0) return control;
    if (control & BMCR_ANENABLE && !(control & BMCR_ISOLATE)) return 0;
  }
  return genphy_restart_aneg(phydev);
}

int genphy_config(phy_device *phydev) {
  int status = read_register(phydev, MII_BMSR);
  if (status < 0) return status;
  u32 features = SUPPORTED_TP | SUPPORTED_AUI | SUPPORTED_MII | SUPPORTED_FIBRE | SUPPORTED_BNC;
  if (status & BMSR_ANEGCAPABLE) features |= SUPPORTED_Autoneg;
  // The shift moves bits 11 to 14, which are 10 and 100 Mbit/s in half and full duplex, down to
  // bits 0 to 3: 0x7800 gives 0xf.
  features |= status >> 11 & (PHY_10BT_FEATURES | PHY_100BT_FEATURES);  // the status bits have the same order
  if (status & BMSR_ESTATEN) {
    int extended = read_register(phydev, MII_ESTATUS);
    if (extended < 0) return extended;
    for (const Ability &ability : kExtendedStatus)
      if (extended & ability.bit) features |= ability.capability;
  }
  // Abilities are only removed here, so limits that were set earlier in either field remain.
  phydev->supported &= features;
  phydev->advertising &= features;
  genphy_config_aneg(phydev);
  return 0;
}

int genphy_update_link(phy_device *phydev) {
  int status = read_register(phydev, MII_BMSR);
  if (status < 0) return status;
  // A link that was up and still is needs no waiting. Because the status bit remembers a loss, a
  // short interruption since the last read also gets past this test.
  if (phydev->link && status & BMSR_LSTATUS) return 0;
  if (phydev->autoneg == AUTONEG_ENABLE && !(status & BMSR_ANEGCOMPLETE)) return wait_for_negotiation(phydev);
  // The status keeps showing a past loss of the link until it is read: read it again for the current state.
  status = read_register(phydev, MII_BMSR);
  if (status < 0) return status;
  phydev->link = (status & BMSR_LSTATUS) != 0;
  return 0;
}

// Sets the speed and duplex mode even if genphy_update_link found no link, so `link` tells whether
// they mean anything.
int genphy_parse_link(phy_device *phydev) {
  if (phydev->autoneg != AUTONEG_ENABLE) {
    int control = read_register(phydev, MII_BMCR);
    if (control < 0) return control;
    // Gigabit is tested first, and 10 Mbit/s is what remains when neither speed bit is set.
    set_link(phydev, control & BMCR_SPEED1000 ? 1000 : control & BMCR_SPEED100 ? 100 : 10, control & BMCR_FULLDPLX);
    return 0;
  }
  if (phydev->supported & PHY_1000BT_FEATURES) {
    int partner = read_register(phydev, MII_STAT1000), offered = read_register(phydev, MII_CTRL1000);
    // The shift lines up what was offered with the partner's bits: ADVERTISE_1000FULL, 0x0200,
    // becomes 0x0800, which is LPA_1000FULL. A failed read counts as nothing in common, and the
    // slower modes are tried.
    int common = partner < 0 || offered < 0 ? 0 : partner & offered << 2;
    if (common & (LPA_1000FULL | LPA_1000HALF)) {
      set_link(phydev, 1000, common & LPA_1000FULL);
      return 0;
    }
  }
  int offered = read_register(phydev, MII_ADVERTISE), partner = read_register(phydev, MII_LPA);
  // A failed read also leaves nothing in common here, which ends in 10 Mbit/s half duplex.
  int common = offered < 0 || partner < 0 ? 0 : offered & partner;
  if (common & (ADVERTISE_100FULL | ADVERTISE_100HALF)) set_link(phydev, 100, common & ADVERTISE_100FULL);
  else set_link(phydev, 10, common & ADVERTISE_10FULL);

  int status = read_register(phydev, MII_BMSR);
  // The rest is for PHYs that have the extended status but no extended registers. Their gigabit
  // abilities, in the top four bits of MII_ESTATUS, override the speed set above.
  if (status < 0 || !(status & BMSR_ESTATEN) || status & BMSR_ERCAP) return 0;
  int extended = read_register(phydev, MII_ESTATUS);
  if (extended > 0 && extended & 0xf000) set_link(phydev, 1000, extended & (ESTATUS_1000_XFULL | ESTATUS_1000_TFULL));
  return 0;
}

int genphy_startup(phy_device *phydev) {
  int error = genphy_update_link(phydev);
  // The result is parsed only after the wait, as the partner's abilities aren't complete before
  // negotiation ends.
  return error ? error : genphy_parse_link(phydev);
}

int genphy_shutdown(phy_device *) { return 0; }

}  // namespace tarn
