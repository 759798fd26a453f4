// Simulated PHYs: tables of registers on a bus of their own.
#pragma once

#include <array>
#include <cstring>
#include <functional>
#include <map>
#include <utility>
#include <vector>

#include "drivers/net/phy/mii_registers.h"
#include "drivers/net/phy/phy.h"
#include "lib/error_codes.h"

namespace tarn {

// Register 31 selects the page of registers 16 to 30, as on Realtek's PHYs. Registers 13 and 14 access the extended
// ones.
struct FakePhy {
  std::array<u16, 31> standard{};
  std::map<std::pair<int, int>, u16> paged, extended;
  int page = 0, mmd_control = 0, mmd_address = 0;
  std::function<void(int reg)> before_read;

  u16 &at(int reg) {
    if (reg == MII_MMD_DATA && mmd_control & MMD_ACCESS_DATA) return extended[{mmd_control & 0x1f, mmd_address}];
    return reg >= 16 && page ? paged[{page, reg}] : standard[size_t(reg)];
  }
  int read(int reg) {
    if (before_read) before_read(reg);
    return reg == 31 ? page : at(reg);
  }
  void write(int reg, u16 value) {
    if (reg == 31) page = value;
    else if (reg == MII_MMD_CTRL) mmd_control = value;
    else if (reg == MII_MMD_DATA && !(mmd_control & MMD_ACCESS_DATA)) mmd_address = value;
    else at(reg) = reg == MII_BMCR ? value & ~BMCR_RESET : value;
  }
};

// A registered bus. Registers of a missing PHY read as all ones.
struct FakeBus {
  explicit FakeBus(const char *name) : bus(mdio_alloc()) {
    bus->priv = this;
    strcpy(bus->name, name);
    bus->read = [](mii_dev *dev, int addr, int, int reg) {
      auto &self = *static_cast<FakeBus *>(dev->priv);
      self.accesses++;
      if (reg < 0 || reg > 31) return -EINVAL;
      return self.phys.contains(addr) ? self.phys[addr].read(reg) : 0xffff;
    };
    bus->write = [](mii_dev *dev, int addr, int, int reg, u16 value) {
      auto &self = *static_cast<FakeBus *>(dev->priv);
      self.accesses++;
      if (reg < 0 || reg > 31) return -EINVAL;
      if (self.phys.contains(addr)) self.phys[addr].write(reg, value);
      return 0;
    };
    (void)mdio_register(bus);
  }
  ~FakeBus() {
    mdio_unregister(bus);
    mdio_free(bus);
  }

  // Adds a PHY that has already negotiated 100 Mbit/s, full duplex.
  FakePhy &add(int addr, u32 id) {
    FakePhy &phy = phys[addr];
    phy.standard[MII_BMCR] = BMCR_ANENABLE;
    phy.standard[MII_BMSR] = 0x796d;
    phy.standard[MII_PHYSID1] = u16(id >> 16);
    phy.standard[MII_PHYSID2] = u16(id);
    phy.standard[MII_ADVERTISE] = phy.standard[MII_LPA] = 0x01e1;
    return phy;
  }

  mii_dev *bus;
  std::map<int, FakePhy> phys;
  int accesses = 0;
};

}  // namespace tarn
