// The class of SPI controllers.
#include <algorithm>
#include <cstring>

#include "common/console/log.h"
#include "common/heap/owner.h"
#include "devicetree/ofnode.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "drivers/spi/spi.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Connects chip drivers to the driver of the bus they sit on. Binding turns a chip's device tree
// node into platform data, and probing copies this into the spi_slave that transfers use. A chip's
// driver then claims the bus, transfers and releases it; the claim brings the controller to the
// chip's speed and mode through settle(), whose record of the current settings is shared by the
// chips of a bus. The lookup functions find a chip by bus number and chip select, and
// _spi_get_bus_and_cs() can also bind one that has no device yet.
const dm_spi_ops *operations(const udevice *bus) { return driver_ops<dm_spi_ops>(bus); }

// A limit of 0 means that none is given. Then the OR yields the other limit, as 0 | 20000000 is
// 20000000, and with neither limit the default applies.
uint chosen_speed(const dm_spi_bus *bus, const spi_slave *slave) {
  if (bus->max_hz && slave->max_hz) return std::min(bus->max_hz, slave->max_hz);
  uint either = bus->max_hz | slave->max_hz;
  return either ? either : SPI_DEFAULT_SPEED_HZ;
}

// A missing property reads as 1, one data line, which needs no mode bit. Unsupported widths, such
// as 3, also give no bit.
u32 width_bits(ofnode node, const char *property, u32 dual, u32 quad, u32 octal) {
  switch (ofnode_read_u32_default(node, property, 1)) {
    case 2: return dual;
    case 4: return quad;
    case 8: return octal;
    default: return 0;
  }
}

void spi_slave_of_to_plat(ofnode node, dm_spi_slave_plat *plat) {
  constexpr struct {
    const char *property;
    u32 bit;
  } kModes[] = {{"spi-cpha", SPIM_CPHA},
                {"spi-cpol", SPIM_CPOL},
                {"spi-cs-high", SPIM_CS_HIGH},
                {"spi-3wire", SPIM_3WIRE},
                {"spi-half-duplex", SPIM_HALF_DUPLEX}};
  // Without "reg", the chip select becomes 0xffffffff, so a lookup by an ordinary number doesn't
  // find the chip.
  plat->cs = ofnode_read_u32_default(node, "reg", ~0u);
  plat->max_hz = ofnode_read_u32_default(node, "spi-max-frequency", SPI_DEFAULT_SPEED_HZ);
  plat->mode = width_bits(node, "spi-tx-bus-width", SPIM_TX_DUAL, SPIM_TX_QUAD, SPIM_TX_OCTAL) |
               width_bits(node, "spi-rx-bus-width", SPIM_RX_DUAL, SPIM_RX_QUAD, SPIM_RX_OCTAL);
  for (auto &[property, bit] : kModes)
    if (ofnode_read_bool(node, property)) plat->mode |= bit;
}

int spi_child_post_bind(udevice *dev) {
  if (dev_has_ofnode(dev)) spi_slave_of_to_plat(dev_ofnode(dev), parent_plat<dm_spi_slave_plat>(dev));
  return 0;
}

// Runs before the chip's own probe, so that its driver already finds a filled spi_slave. When a
// chip is probed again, values left by apply_speed_mode() are replaced by those of the platform
// data.
int spi_child_pre_probe(udevice *dev) {
  auto *plat = parent_plat<dm_spi_slave_plat>(dev);
  auto *slave = parent_priv<spi_slave>(dev);
  slave->dev = dev;
  slave->max_hz = plat->max_hz;
  slave->mode = plat->mode;
  slave->wordlen = 8;
  return 0;
}

int spi_post_probe(udevice *bus) {
  uclass_priv<dm_spi_bus>(bus)->max_hz = dev_read_u32_default(bus, "spi-max-frequency", 0);
  return 0;
}

// Probes a chip's device, and makes sure that the speed of the bus is set.
int activate(udevice *bus, udevice *dev) {
  if (!device_active(dev)) {
    if (int error = device_probe(dev)) return error;
    parent_priv<spi_slave>(dev)->dev = dev;
  }
  // A recorded speed of 0 means unknown. Claiming the bus once makes settle() program and record a
  // speed, which apply_speed_mode() needs when its caller passes 0.
  if (uclass_priv<dm_spi_bus>(bus)->speed) return 0;
  int error = dm_spi_claim_bus(dev);
  if (!error) dm_spi_release_bus(dev);
  return error;
}

int bind_chip(udevice *bus, uint cs, uint speed, uint mode, const char *drv_name, const char *dev_name,
              udevice **devp) {
  if (int error = device_bind_driver(bus, drv_name, dev_name, devp)) return error;
  if (int error = device_set_name(*devp, dev_name)) {
    device_unbind(*devp);
    return error;
  }
  if (!speed) {
    speed = SPI_DEFAULT_SPEED_HZ;
    dev_warn(*devp, "Warning: SPI speed fallback to %u kHz\n", speed / 1000);
  }
  *parent_plat<dm_spi_slave_plat>(*devp) = {.cs = cs, .max_hz = speed, .mode = mode};
  return 0;
}

// Sets the controller's speed and mode, if they differ, and records them for the next claim by any chip. After an
// error, the speed is recorded as unknown.
int settle(udevice *bus, uint speed, u32 mode) {
  auto *bus_data = uclass_priv<dm_spi_bus>(bus);
  if (speed == bus_data->speed && mode == bus_data->mode) return 0;
  int error = spi_set_speed_mode(bus, speed, mode);
  // spi_set_speed_mode() may have changed the speed before it failed on the mode. With 0 recorded,
  // the next claim finds a difference and programs both again, so the old mode may stay in the
  // record.
  bus_data->speed = error ? 0 : speed;
  if (!error) bus_data->mode = mode;
  return error;
}

int apply_speed_mode(udevice *bus, udevice *dev, uint speed, uint mode) {
  // If `mode` doesn't give the number of data lines, keep the device tree's: the chip's driver has chosen its commands
  // for that number.
  constexpr u32 kLines = SPIM_TX_DUAL | SPIM_TX_QUAD | SPIM_TX_OCTAL | SPIM_RX_DUAL | SPIM_RX_QUAD | SPIM_RX_OCTAL;
  if (!(mode & kLines)) mode |= parent_plat<dm_spi_slave_plat>(dev)->mode & kLines;
  // 0 keeps the speed that the bus runs at, which activate() has made sure of.
  if (!speed) speed = uclass_priv<dm_spi_bus>(bus)->speed;
  if (int error = settle(bus, speed, mode)) return error;
  auto *slave = parent_priv<spi_slave>(dev);
  // Later claims take speed and mode from here, so the settings asked for outlast this call.
  slave->max_hz = speed;
  slave->mode = mode;
  return 0;
}

}  // namespace

int spi_set_speed_mode(udevice *bus, uint speed, uint mode) {
  auto *ops = operations(bus);
  int error = ops->set_speed ? ops->set_speed(bus, speed) : -EINVAL;
  if (error) {
    dev_err(bus, "Cannot set speed (err=%d)\n", error);
    return error;
  }
  error = ops->set_mode ? ops->set_mode(bus, mode) : -EINVAL;
  if (error) dev_err(bus, "Cannot set mode (err=%d)\n", error);
  return error;
}

// Another chip may have used the bus with other settings, so these are settled before the driver's
// own claim_bus. If nothing differs, the controller isn't reprogrammed.
int dm_spi_claim_bus(udevice *dev) {
  udevice *bus = dev_get_parent(dev);
  auto *slave = parent_priv<spi_slave>(dev);
  if (int error = settle(bus, chosen_speed(uclass_priv<dm_spi_bus>(bus), slave), slave->mode)) return error;
  return operations(bus)->claim_bus ? operations(bus)->claim_bus(dev) : 0;
}

void dm_spi_release_bus(udevice *dev) {
  auto *ops = operations(dev_get_parent(dev));
  if (ops->release_bus) ops->release_bus(dev);
}

int dm_spi_xfer(udevice *dev, uint bitlen, const void *dout, void *din, ulong flags) {
  udevice *bus = dev_get_parent(dev);
  if (device_get_uclass_id(bus) != UCLASS_SPI) return -EOPNOTSUPP;
  return operations(bus)->xfer ? operations(bus)->xfer(dev, bitlen, dout, din, flags) : -ENOSYS;
}

int spi_claim_bus(spi_slave *slave) { return dm_spi_claim_bus(slave->dev); }
void spi_release_bus(spi_slave *slave) { dm_spi_release_bus(slave->dev); }
int spi_xfer(spi_slave *slave, uint bitlen, const void *dout, void *din, ulong flags) {
  return dm_spi_xfer(slave->dev, bitlen, dout, din, flags);
}

// Works on chips that are bound but not probed, as the chip select is in the platform data. The
// result -ENODEV is what lets _spi_get_bus_and_cs() bind a new chip.
int spi_find_chip_select(udevice *bus, uint cs, udevice **devp) {
  if (operations(bus)->cs_info) {
    spi_cs_info info;
    if (int error = operations(bus)->cs_info(bus, cs, &info)) {
      dev_err(bus, "Invalid cs %d (err=%d)\n", cs, error);
      return error;
    }
  }
  for (udevice &dev : children(bus)) {
    if (parent_plat<dm_spi_slave_plat>(&dev)->cs != cs) continue;
    *devp = &dev;
    return 0;
  }
  return -ENODEV;
}

int spi_find_bus_and_cs(uint busnum, uint cs, udevice **busp, udevice **devp) {
  udevice *bus;
  if (int error = uclass_find_device_by_seq(UCLASS_SPI, int(busnum), &bus)) return error;
  if (int error = spi_find_chip_select(bus, cs, devp)) return error;
  *busp = bus;
  return 0;
}

int spi_get_bus_and_cs(uint busnum, uint cs, udevice **busp, spi_slave **slavep) {
  udevice *bus, *dev;
  if (int error = uclass_get_device_by_seq(UCLASS_SPI, int(busnum), &bus)) {
    log_err(UCLASS_SPI, "Invalid bus %d (err=%d)\n", busnum, error);
    return error;
  }
  if (int error = spi_find_chip_select(bus, cs, &dev)) {
    dev_err(bus, "Invalid chip select %d:%d (err=%d)\n", busnum, cs, error);
    return error;
  }
  if (int error = activate(bus, dev)) return error;
  *busp = bus;
  *slavep = parent_priv<spi_slave>(dev);
  return 0;
}

int _spi_get_bus_and_cs(uint busnum, uint cs, uint speed, uint mode, const char *drv_name, const char *dev_name,
                        udevice **busp, spi_slave **slavep) {
  udevice *bus, *dev;
  if (int error = uclass_get_device_by_seq(UCLASS_SPI, int(busnum), &bus)) {
    log_err(UCLASS_SPI, "Invalid bus %d (err=%d)\n", busnum, error);
    return error;
  }
  int error = spi_find_chip_select(bus, cs, &dev);
  // A chip is bound only if the lookup found none and the caller names a driver. If bind_chip()
  // fails, the return below skips the later cleanup, since there is no device left to undo.
  bool created = error == -ENODEV && drv_name;
  if (created) error = bind_chip(bus, cs, speed, mode, drv_name, dev_name, &dev);
  if (error) {
    dev_err(bus, "Invalid chip select %d:%d (err=%d)\n", busnum, cs, error);
    return error;
  }
  error = activate(bus, dev);
  if (!error) error = apply_speed_mode(bus, dev, speed, mode);
  if (error) {
    // Remove only what this call has bound; a chip that was there before stays bound, even if it
    // was probed here.
    if (created) {
      device_remove(dev, DM_REMOVE_NORMAL);
      device_unbind(dev);
    }
    return error;
  }
  *busp = bus;
  *slavep = parent_priv<spi_slave>(dev);
  return 0;
}

UCLASS_DRIVER(spi) = {
    .name = "spi",
    .id = UCLASS_SPI,
    .post_bind = dm_scan_fdt_dev,
    .post_probe = spi_post_probe,
    .child_post_bind = spi_child_post_bind,
    .child_pre_probe = spi_child_pre_probe,
    .per_device_auto = sizeof(dm_spi_bus),
    .per_child_auto = sizeof(spi_slave),
    .per_child_plat_auto = sizeof(dm_spi_slave_plat),
    .flags = UCF_SEQ_ALIAS,
};

// Chips without a driver of their own, for plain transfers only.
UCLASS_DRIVER(spi_generic) = {.name = "spi_generic", .id = UCLASS_SPI_GENERIC};
DRIVER(spi_generic_drv) = {.name = "spi_generic_drv", .id = UCLASS_SPI_GENERIC};

}  // namespace tarn
