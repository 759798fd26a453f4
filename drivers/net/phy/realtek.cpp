// Realtek's PHYs. Register 31 selects the page of the vendor-specific registers.
#include "common/console/console.h"
#include "common/text/format.h"
#include "common/time/timing.h"
#include "phy_private.h"

namespace tarn {
namespace {

constexpr u32 kIdMask = 0x00ffffff;
constexpr int kPage = 31;

// Selects a page; the destructor selects the standard page again.
class Page {
 public:
  Page(phy_device *phydev, int number) : phydev_{phydev} { write_register(phydev, kPage, number); }
  Page(const Page &) = delete;
  ~Page() { write_register(phydev_, kPage, 0); }

  void change(int reg, int clear, int set) const {
    write_register(phydev_, reg, (read_register(phydev_, reg) & ~clear) | set);
  }

 private:
  phy_device *phydev_;
};

// The vendor-specific link status. Its register and layout depend on the chip.
struct LinkStatus {
  int reg;
  int up;  // the bit that ends the wait
  int full_duplex;
  int speed_shift;

  // Reads the status until its `up` bit is set, with a dot every 1000 reads. Returns false on timeout.
  bool wait(phy_device *phydev, int *status) const {
    constexpr int kRounds = 5001;
    for (int round = 0; round < kRounds; round++) {
      if (round % 1000 == 0) putc('.');
      mdelay(1);
      *status = read_register(phydev, reg);
      if (*status >= 0 && *status & up) return true;
    }
    puts(" TIMEOUT !\n");
    return false;
  }

  void decode(phy_device *phydev, int status) const {
    int speed = status >> speed_shift & 3;
    phydev->duplex = status & full_duplex ? DUPLEX_FULL : DUPLEX_HALF;
    phydev->speed = speed == 2 ? 1000 : speed == 1 ? 100 : 10;
  }
};

int rtl8201f_config(phy_device *phydev) {
  genphy_config_aneg(phydev);
  return 0;
}

// --- RTL8211B and RTL8211DN ---

constexpr int kInterruptMask = 18;
constexpr LinkStatus kStatus8211x{.reg = 17, .up = 0x0800, .full_duplex = 0x2000, .speed_shift = 14};
constexpr int kLinkUp8211x = 0x0400;

int rtl8211x_config(phy_device *phydev) {
  phy_reset(phydev);
  write_register(phydev, kInterruptMask, 0);
  read_register(phydev, kInterruptMask);
  genphy_config_aneg(phydev);
  return 0;
}

int rtl8211x_startup(phy_device *phydev) {
  if (int error = genphy_update_link(phydev)) return error;
  int status = read_register(phydev, kStatus8211x.reg);
  if (status < 0) return status;
  if (status & kStatus8211x.up) {
    phydev->link = (status & kLinkUp8211x) != 0;
  } else {
    puts("Waiting for PHY realtime link");
    phydev->link = kStatus8211x.wait(phydev, &status);
    puts(" done\n");
    mdelay(500);
  }
  kStatus8211x.decode(phydev, status);
  return 0;
}

// --- RTL8211E ---

int rtl8211e_config(phy_device *phydev) {
  if (phy_interface_is_rgmii(phydev)) {
    constexpr int kExtensionPages = 7, kExtensionPage = 30, kRgmii = 0xa4, kDelays = 28;
    constexpr int kForcedDelays = 0x2000, kTransmitDelay = 0x1000, kReceiveDelay = 0x0800;
    Page page{phydev, kExtensionPages};
    write_register(phydev, kExtensionPage, kRgmii);
    page.change(
        kDelays, kTransmitDelay | kReceiveDelay,
        kForcedDelays | (delays_transmit(phydev) ? kTransmitDelay : 0) | (delays_receive(phydev) ? kReceiveDelay : 0));
  }
  genphy_config_aneg(phydev);
  return 0;
}

// --- RTL8211F ---

constexpr int kStatusPage8211f = 0xa43;
constexpr LinkStatus kStatus8211f{.reg = 26, .up = 0x0004, .full_duplex = 0x0008, .speed_shift = 4};

int rtl8211f_config(phy_device *phydev) {
  constexpr int kRgmiiPage = 0xd08, kTransmit = 17, kTransmitDelay = 0x100, kReceive = 21, kReceiveDelay = 0x8;
  constexpr int kLedPage = 0xd04, kLeds = 16, kLedSettings = 0x617f;
  phy_reset(phydev);  // waits for its end: until then, the PHY ignores other writes
  {
    Page page{phydev, kRgmiiPage};
    page.change(kTransmit, kTransmitDelay, delays_transmit(phydev) ? kTransmitDelay : 0);
    page.change(kReceive, kReceiveDelay, delays_receive(phydev) ? kReceiveDelay : 0);
  }
  {
    Page page{phydev, kLedPage};
    write_register(phydev, kLeds, kLedSettings);
  }
  genphy_config_aneg(phydev);
  return 0;
}

int rtl8211f_startup(phy_device *phydev) {
  if (int error = genphy_update_link(phydev)) return error;
  write_register(phydev, kPage, kStatusPage8211f);  // stays selected: the standard registers are on this page, too
  int status = read_register(phydev, kStatus8211f.reg);
  if (status < 0) return status;
  phydev->link = status & kStatus8211f.up || kStatus8211f.wait(phydev, &status);
  kStatus8211f.decode(phydev, status);
  return 0;
}

int rtl8211f_phy_extread(phy_device *phydev, int, int devaddr, int reg) {
  int page = read_register(phydev, kPage);
  write_register(phydev, kPage, devaddr);
  int value = read_register(phydev, reg);
  write_register(phydev, kPage, page);
  return value;
}

int rtl8211f_phy_extwrite(phy_device *phydev, int, int devaddr, int reg, u16 val) {
  int page = read_register(phydev, kPage);
  write_register(phydev, kPage, devaddr);
  write_register(phydev, reg, val);
  write_register(phydev, kPage, page);
  return 0;
}

}  // namespace

PHY_DRIVER(rtl8201f) = {
    .name = "RealTek RTL8201F 10/100Mbps Ethernet",
    .uid = 0x1cc816,
    .mask = kIdMask,
    .features = PHY_BASIC_FEATURES,
    .config = rtl8201f_config,
    .startup = genphy_startup,
    .shutdown = genphy_shutdown,
};

PHY_DRIVER(rtl8211b) = {
    .name = "RealTek RTL8211B",
    .uid = 0x1cc912,
    .mask = kIdMask,
    .features = PHY_GBIT_FEATURES,
    .config = rtl8211x_config,
    .startup = rtl8211x_startup,
    .shutdown = genphy_shutdown,
};

PHY_DRIVER(rtl8211dn) = {
    .name = "RealTek RTL8211DN",
    .uid = 0x1cc914,
    .mask = kIdMask,
    .features = PHY_GBIT_FEATURES,
    .config = rtl8211x_config,
    .startup = rtl8211x_startup,
    .shutdown = genphy_shutdown,
};

PHY_DRIVER(rtl8211e) = {
    .name = "RealTek RTL8211E",
    .uid = 0x1cc915,
    .mask = kIdMask,
    .features = PHY_GBIT_FEATURES,
    .config = rtl8211e_config,
    .startup = genphy_startup,
    .shutdown = genphy_shutdown,
};

PHY_DRIVER(rtl8211f) = {
    .name = "RealTek RTL8211F",
    .uid = 0x1cc916,
    .mask = kIdMask,
    .features = PHY_GBIT_FEATURES,
    .config = rtl8211f_config,
    .startup = rtl8211f_startup,
    .shutdown = genphy_shutdown,
    .readext = rtl8211f_phy_extread,
    .writeext = rtl8211f_phy_extwrite,
};

}  // namespace tarn
