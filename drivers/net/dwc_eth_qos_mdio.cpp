// The Ethernet controller's MDIO bus. It only supports clause 22 accesses.
#include "common/console/console.h"
#include "common/console/log.h"
#include "common/time/timing.h"
#include "drivers/core/device.h"
#include "dwc_eth_qos.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Reads and writes PHY registers over the controller's two MDIO registers. Both bus functions go
// through transfer(), which waits for the bus to be idle, starts the operation by setting `busy`,
// and waits again until the hardware clears it. The registers are found through bus->priv, so they
// must be accessible by then.
struct Mdio {
  static constexpr Reg32 address{0x200}, data{0x204};
  static constexpr Bit busy{address, 0};
  static constexpr Field operation{address, 3, 2}, clock_range{address, 11, 8}, reg{address, 20, 16},
      phy{address, 25, 21};
  // Bits 1 and 4 of the address register keep their values; a transfer rewrites all others.
  static constexpr u32 kept = 1 << 1 | 1 << 4;
};
enum Operation : u32 { kWrite = 1, kRead = 3 };
constexpr u32 kClockRange = 5;  // divider for the rate of the bus clock
constexpr ulong kTransferUs = 10'000, kTimeoutMs = 1'000'000;

// Ctrl-C ends the wait early with -EINTR.
int wait_until_idle(Mmio regs) {
  const ulong start = get_timer(0);
  while (regs.get(Mdio::busy)) {
    if (get_timer(start) > kTimeoutMs) return -ETIMEDOUT;
    if (ctrlc()) {
      puts("Abort\n");
      return -EINTR;
    }
    udelay(1);
  }
  return 0;
}

int transfer(mii_dev *bus, int addr, int reg, Operation operation, u16 value) {
  if (addr < 0 || addr >= PHY_MAX_ADDR || reg < 0 || reg >= MII_REGISTERS) return -EINVAL;
  const auto *dev = static_cast<udevice *>(bus->priv);
  const Mmio regs = priv<eqos_priv>(dev)->regs;
  if (int error = wait_until_idle(regs)) {
    dev_err(dev, "MDIO not idle at entry\n");
    return error;
  }
  // The value must be in the data register before the address register is written, since `busy`
  // there starts the transfer.
  if (operation == kWrite) regs.write(Mdio::data, value);
  regs.write(Mdio::address, (regs.read(Mdio::address) & Mdio::kept) | Mdio::phy(u32(addr)) | Mdio::reg(u32(reg)) |
                                Mdio::clock_range(kClockRange) | Mdio::operation(operation) | Mdio::busy);
  udelay(kTransferUs);
  if (int error = wait_until_idle(regs)) {
    dev_err(dev, "MDIO read didn't complete\n");
    return error;
  }
  // Register values fill 0 to 0xffff, so a negative result is always an error.
  return operation == kRead ? int(regs.read(Mdio::data) & 0xffff) : 0;
}

}  // namespace

int eqos_mdio_read(mii_dev *bus, int addr, int, int reg) { return transfer(bus, addr, reg, kRead, 0); }
int eqos_mdio_write(mii_dev *bus, int addr, int, int reg, u16 val) { return transfer(bus, addr, reg, kWrite, val); }

}  // namespace tarn
