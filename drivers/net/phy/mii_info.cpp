// Access to the registers of a PHY by the name of its bus, and what the standard registers say about the PHY and its
// link. This works without the PHY's driver.
#include "common/text/format.h"
#include "drivers/net/phy/mii.h"
#include "drivers/net/phy/mii_registers.h"

namespace tarn {
namespace {

// Reads and writes PHY registers by bus name, and derives the PHY's identity, speed and duplex
// mode from them. Each access looks up the bus and reduces an error to 1. The speed and duplex
// queries read through a small class that prints the fallback when a read fails, and then return
// that fallback themselves. With negotiation on, they go by what both ends offer; otherwise by the
// control register.
constexpr int kAnyOf100 = 0x0380;  // 100BASE-T4, 100BASE-TX full and half duplex

// Keeps the pointers without copying the strings, so these must outlive the object.
class StandardRegisters {
 public:
  StandardRegisters(const char *bus, u8 addr, const char *assumption)
      : bus_{bus}, addr_{addr}, assumption_{assumption} {}

  // Returns true on success, the reverse of miiphy_read. On false, `*value` isn't set.
  bool read(u8 reg, const char *part, u16 *value) const {
    if (!miiphy_read(bus_, addr_, reg, value)) return true;
    printf("%s read failed, assuming %s\n", part, assumption_);
    return false;
  }

 private:
  const char *bus_;
  u8 addr_;
  const char *assumption_;
};

}  // namespace

int miiphy_read(const char *devname, u8 addr, u8 reg, u16 *value) {
  mii_dev *bus = miiphy_get_active_dev(devname);
  if (!bus) return 1;
  int result = bus->read(bus, addr, MDIO_DEVAD_NONE, reg);
  if (result < 0) return 1;
  *value = u16(result);
  return 0;
}

int miiphy_write(const char *devname, u8 addr, u8 reg, u16 value) {
  mii_dev *bus = miiphy_get_active_dev(devname);
  return !bus || bus->write(bus, addr, MDIO_DEVAD_NONE, reg, value) ? 1 : 0;
}

// The second ID register is read first, as 0xffff there means that no PHY answers. IDs of 0x2000
// and 0xa231 give OUI 0x80028, model 0x23 and revision 1. On failure the outputs are left
// untouched.
int miiphy_info(const char *devname, u8 addr, uint *oui, u8 *model, u8 *rev) {
  u16 high, low;
  if (miiphy_read(devname, addr, MII_PHYSID2, &low) || low == 0xffff) return -1;
  if (miiphy_read(devname, addr, MII_PHYSID1, &high)) return -1;
  *oui = (uint(high) << 16 | low) >> 10;
  *model = low >> 4 & 0x3f;
  *rev = low & 0xf;
  return 0;
}

int miiphy_speed(const char *devname, u8 addr) {
  const StandardRegisters registers{devname, addr, "10BASE-T"};
  u16 control, partner, offered;
  if (!registers.read(MII_BMCR, "PHY speed", &control)) return 10;
  if (!(control & BMCR_ANENABLE)) return control & BMCR_SPEED100 ? 100 : 10;
  if (!registers.read(MII_LPA, "PHY AN speed", &partner)) return 10;
  if (!registers.read(MII_ADVERTISE, "PHY AN adv speed", &offered)) return 10;
  // One shared 100 Mbit/s mode is enough. A partner value of 0x01e1 and an offer of 0x0061 share
  // only 10 Mbit/s modes, so the result is 10.
  return partner & offered & kAnyOf100 ? 100 : 10;
}

int miiphy_duplex(const char *devname, u8 addr) {
  const StandardRegisters registers{devname, addr, "half duplex"};
  u16 control, partner, offered;
  if (!registers.read(MII_BMCR, "PHY duplex", &control)) return HALF;
  if (!(control & BMCR_ANENABLE)) return control & BMCR_FULLDPLX ? FULL : HALF;
  if (!registers.read(MII_LPA, "PHY AN duplex", &partner)) return HALF;
  if (!registers.read(MII_ADVERTISE, "PHY AN adv duplex", &offered)) return HALF;
  return partner & offered & (ADVERTISE_100FULL | ADVERTISE_10FULL) ? FULL : HALF;
}

int miiphy_is_1000base_x(const char *, u8) { return 0; }

}  // namespace tarn
