// The I2C class: buses and their chips, and transfers at an offset within a chip.
#include <cstring>

#include "common/heap/owner.h"
#include "common/text/format.h"
#include "devicetree/ofnode.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "drivers/i2c/i2c.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

const dm_i2c_ops *operations(const udevice *bus) { return driver_ops<dm_i2c_ops>(bus); }
dm_i2c_chip *chip_of(const udevice *dev) { return parent_plat<dm_i2c_chip>(dev); }

uint address_flags(uint chip_flags) { return chip_flags & DM_I2C_CHIP_10BIT ? uint{I2C_MSG_10BIT} : 0; }

// Builds the message that selects an offset. If the chip has no offset bytes, returns -EADDRNOTAVAIL: the message is
// empty then, but its address and flags are valid.
int i2c_setup_offset(const dm_i2c_chip *chip, uint offset, u8 *offset_buf, i2c_msg *msg) {
  uint offset_len = chip->offset_len;
  uint beyond_offset = u64{offset} >> (8 * offset_len);
  *msg = {
      .addr = chip->chip_addr | (chip->chip_addr_offset_mask & beyond_offset),
      .flags = address_flags(chip->flags),
      .len = offset_len,
      .buf = offset_buf,
  };
  for (uint i = 0; i < offset_len; i++) offset_buf[i] = offset >> (8 * (offset_len - 1 - i));
  return offset_len ? 0 : -EADDRNOTAVAIL;
}

// The number of offset bytes comes from the device tree and may be too large.
int check_transfer(const udevice *bus, const dm_i2c_chip *chip) {
  if (!operations(bus)->xfer) return -ENOSYS;
  return chip->offset_len > I2C_MAX_OFFSET_LEN ? -EINVAL : 0;
}

int read_bytewise(udevice *bus, const dm_i2c_chip *chip, uint offset, u8 *buffer, int len) {
  for (int i = 0; i < len; i++) {
    u8 offset_buf[I2C_MAX_OFFSET_LEN];
    i2c_msg msg[2];
    if (i2c_setup_offset(chip, offset + i, offset_buf, &msg[0])) return -EINVAL;
    msg[1] = {.addr = msg[0].addr, .flags = msg[0].flags | I2C_MSG_RD, .len = 1, .buf = &buffer[i]};
    if (int error = operations(bus)->xfer(bus, msg, 2)) return error;
  }
  return 0;
}

int write_bytewise(udevice *bus, const dm_i2c_chip *chip, uint offset, const u8 *buffer, int len) {
  for (int i = 0; i < len; i++) {
    u8 bytes[I2C_MAX_OFFSET_LEN + 1];
    i2c_msg msg;
    if (i2c_setup_offset(chip, offset + i, bytes, &msg)) return -EINVAL;
    msg.buf[msg.len++] = buffer[i];
    if (int error = operations(bus)->xfer(bus, &msg, 1)) return error;
  }
  return 0;
}

int i2c_probe_chip(udevice *bus, uint chip_addr, uint chip_flags) {
  auto ops = operations(bus);
  if (ops->probe_chip) {
    int result = ops->probe_chip(bus, chip_addr, chip_flags);
    if (result != -ENOSYS) return result;
  }
  if (!ops->xfer) return -ENOSYS;
  u8 nothing;
  i2c_msg msg{.addr = chip_addr, .flags = address_flags(chip_flags), .len = 0, .buf = &nothing};
  return ops->xfer(bus, &msg, 1);
}

int bind_generic_chip(udevice *bus, uint chip_addr, uint offset_len, udevice **devp) {
  char name[20];
  snprintf(name, sizeof(name), "generic_%x", chip_addr);
  udevice *dev;
  if (int error = device_bind_driver(bus, "i2c_generic_chip_drv", name, &dev)) return error;
  *chip_of(dev) = {.chip_addr = chip_addr, .offset_len = offset_len};
  int error = device_set_name(dev, name);
  if (!error) error = device_probe(dev);
  if (error) {
    device_unbind(dev);
    return error;
  }
  *devp = dev;
  return 0;
}

int i2c_child_post_bind(udevice *dev) {
  if (!dev_has_ofnode(dev)) return 0;
  dm_i2c_chip *chip = chip_of(dev);
  chip->offset_len = dev_read_u32_default(dev, "q-tarn,i2c-offset-len", 1);
  return dev_read_u32(dev, "reg", &chip->chip_addr) ? -EINVAL : 0;
}

int i2c_pre_probe(udevice *bus) {
  auto *data = uclass_priv<dm_i2c_bus>(bus);
  data->max_transaction_bytes = 0;
  for (ofnode chip : ofnode_subnodes(dev_ofnode(bus))) {
    int bytes = ofnode_read_u32_default(chip, "q-tarn,i2c-transaction-bytes", 0);
    if (bytes > data->max_transaction_bytes) data->max_transaction_bytes = bytes;
  }
  return 0;
}

int i2c_post_probe(udevice *bus) {
  auto *data = uclass_priv<dm_i2c_bus>(bus);
  data->speed_hz = dev_read_u32_default(bus, "clock-frequency", I2C_SPEED_STANDARD_RATE);
  return dm_i2c_set_bus_speed(bus, data->speed_hz);
}

}  // namespace

int dm_i2c_read(udevice *dev, uint offset, u8 *buffer, int len) {
  const dm_i2c_chip *chip = chip_of(dev);
  udevice *bus = dev_get_parent(dev);
  if (int error = check_transfer(bus, chip)) return error;
  if (chip->flags & DM_I2C_CHIP_RD_ADDRESS) return read_bytewise(bus, chip, offset, buffer, len);
  u8 offset_buf[I2C_MAX_OFFSET_LEN];
  i2c_msg msg[2], *next = msg;
  if (!i2c_setup_offset(chip, offset, offset_buf, next)) next++;
  if (len) *next++ = {.addr = msg[0].addr, .flags = msg[0].flags | I2C_MSG_RD, .len = uint(len), .buf = buffer};
  return operations(bus)->xfer(bus, msg, next - msg);
}

int dm_i2c_write(udevice *dev, uint offset, const u8 *buffer, int len) {
  const dm_i2c_chip *chip = chip_of(dev);
  udevice *bus = dev_get_parent(dev);
  if (int error = check_transfer(bus, chip)) return error;
  if (chip->flags & DM_I2C_CHIP_WR_ADDRESS) return write_bytewise(bus, chip, offset, buffer, len);

  // Offset and data must be one message. Most writes are small and don't need the heap.
  constexpr int kSmallWrite = 64;
  u8 small[I2C_MAX_OFFSET_LEN + kSmallWrite];
  HeapPtr<u8> large;
  if (len > kSmallWrite) {
    large.reset(static_cast<u8 *>(malloc(I2C_MAX_OFFSET_LEN + len)));
    if (!large) return -ENOMEM;
  }
  i2c_msg msg;
  i2c_setup_offset(chip, offset, large ? large.get() : small, &msg);
  memcpy(msg.buf + msg.len, buffer, len);
  msg.len += len;
  return operations(bus)->xfer(bus, &msg, 1);
}

int dm_i2c_probe(udevice *bus, uint chip_addr, uint chip_flags, udevice **devp) {
  *devp = nullptr;
  if (int error = i2c_probe_chip(bus, chip_addr, chip_flags)) return error;
  return i2c_get_chip(bus, chip_addr, 1, devp);
}

int i2c_get_chip(udevice *bus, uint chip_addr, uint offset_len, udevice **devp) {
  for (udevice &child : children(bus)) {
    const dm_i2c_chip *chip = chip_of(&child);
    if (chip->chip_addr != (chip_addr & ~chip->chip_addr_offset_mask)) continue;
    *devp = &child;
    return device_probe(&child);
  }
  return bind_generic_chip(bus, chip_addr, offset_len, devp);
}

int i2c_get_chip_for_busnum(int busnum, int chip_addr, uint offset_len, udevice **devp) {
  udevice *bus;
  if (int error = uclass_get_device_by_seq(UCLASS_I2C, busnum, &bus)) return error;
  if (int error = i2c_probe_chip(bus, chip_addr, 0)) return error;
  return i2c_get_chip(bus, chip_addr, offset_len, devp);
}

int dm_i2c_set_bus_speed(udevice *bus, uint speed) {
  if (auto set_speed = operations(bus)->set_bus_speed) {
    if (int error = set_speed(bus, speed)) return error;
  }
  uclass_priv<dm_i2c_bus>(bus)->speed_hz = speed;
  return 0;
}

int dm_i2c_get_bus_speed(udevice *bus) {
  auto get_speed = operations(bus)->get_bus_speed;
  return get_speed ? get_speed(bus) : uclass_priv<dm_i2c_bus>(bus)->speed_hz;
}

int i2c_set_chip_flags(udevice *dev, uint flags) {
  if (auto set_flags = operations(dev_get_parent(dev))->set_flags) {
    if (int error = set_flags(dev, flags)) return error;
  }
  chip_of(dev)->flags = flags;
  return 0;
}

int i2c_get_chip_flags(udevice *dev, uint *flagsp) {
  *flagsp = chip_of(dev)->flags;
  return 0;
}

int i2c_set_chip_offset_len(udevice *dev, uint offset_len) {
  if (offset_len > I2C_MAX_OFFSET_LEN) return -EINVAL;
  chip_of(dev)->offset_len = offset_len;
  return 0;
}

int i2c_get_chip_offset_len(udevice *dev) { return chip_of(dev)->offset_len; }

UCLASS_DRIVER(i2c) = {
    .name = "i2c",
    .id = UCLASS_I2C,
    .post_bind = dm_scan_fdt_dev,
    .pre_probe = i2c_pre_probe,
    .post_probe = i2c_post_probe,
    .child_post_bind = i2c_child_post_bind,
    .per_device_auto = sizeof(dm_i2c_bus),
    .per_child_plat_auto = sizeof(dm_i2c_chip),
    .flags = UCF_SEQ_ALIAS,
};

// Chips that have no driver of their own.
UCLASS_DRIVER(i2c_generic) = {.name = "i2c_generic", .id = UCLASS_I2C_GENERIC};

static constexpr udevice_id generic_chip_ids[] = {{"i2c-chip"}, {}};
DRIVER(i2c_generic_chip_drv) = {
    .name = "i2c_generic_chip_drv",
    .id = UCLASS_I2C_GENERIC,
    .of_match = generic_chip_ids,
};

}  // namespace tarn
