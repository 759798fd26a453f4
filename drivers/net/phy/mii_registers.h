// The standard registers of Ethernet PHYs, defined in IEEE 802.3 clause 22.
#pragma once

#include "lib/types.h"

namespace tarn {

enum mii_register : int {
  MII_BMCR = 0,
  MII_BMSR = 1,
  MII_PHYSID1 = 2,
  MII_PHYSID2 = 3,
  MII_ADVERTISE = 4,
  MII_LPA = 5,
  MII_CTRL1000 = 9,
  MII_STAT1000 = 10,
  MII_MMD_CTRL = 13,
  MII_MMD_DATA = 14,
  MII_ESTATUS = 15,
};

// Control
constexpr int BMCR_RESET = 0x8000, BMCR_SPEED100 = 0x2000, BMCR_ANENABLE = 0x1000, BMCR_ISOLATE = 0x0400;
constexpr int BMCR_ANRESTART = 0x0200, BMCR_FULLDPLX = 0x0100, BMCR_SPEED1000 = 0x0040;

// Status
constexpr int BMSR_ESTATEN = 0x0100, BMSR_ANEGCOMPLETE = 0x0020, BMSR_ANEGCAPABLE = 0x0008, BMSR_LSTATUS = 0x0004;
constexpr int BMSR_ERCAP = 0x0001;

// Advertisement; the link partner's abilities have the same bits
constexpr int ADVERTISE_10HALF = 0x0020, ADVERTISE_10FULL = 0x0040, ADVERTISE_100HALF = 0x0080;
constexpr int ADVERTISE_100FULL = 0x0100, ADVERTISE_PAUSE_CAP = 0x0400, ADVERTISE_PAUSE_ASYM = 0x0800;
constexpr int ADVERTISE_1000XFULL = 0x0020, ADVERTISE_1000XHALF = 0x0040;
constexpr int ADVERTISE_ABILITIES = 0x0fe0;

// 1000BASE-T control; in the status register, the partner's abilities are two bits higher
constexpr int ADVERTISE_1000HALF = 0x0100, ADVERTISE_1000FULL = 0x0200;
constexpr int LPA_1000HALF = 0x0400, LPA_1000FULL = 0x0800;

// Extended status
constexpr int ESTATUS_1000_XFULL = 0x8000, ESTATUS_1000_XHALF = 0x4000, ESTATUS_1000_TFULL = 0x2000;
constexpr int ESTATUS_1000_THALF = 0x1000;

constexpr int MMD_ACCESS_DATA = 0x4000;  // in MII_MMD_CTRL: MII_MMD_DATA is the data, not the address

}  // namespace tarn
