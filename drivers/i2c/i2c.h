// I2C: chips are children of their bus and are read and written at an offset; the class turns this into messages for
// the bus driver.
#pragma once

#include "lib/types.h"

namespace tarn {

struct gpio_desc;
struct udevice;

enum i2c_speed_rate : int {
  I2C_SPEED_STANDARD_RATE = 100000,
  I2C_SPEED_FAST_RATE = 400000,
  I2C_SPEED_FAST_PLUS_RATE = 1000000,
  I2C_SPEED_HIGH_RATE = 3400000,
  I2C_SPEED_FAST_ULTRA_RATE = 5000000,
};

enum dm_i2c_chip_flags : uint {
  DM_I2C_CHIP_10BIT = 1,       // its address has ten bits
  DM_I2C_CHIP_RD_ADDRESS = 2,  // needs the offset before each byte read
  DM_I2C_CHIP_WR_ADDRESS = 4,  // needs the offset before each byte written
};

// The data that the class keeps for each bus.
struct dm_i2c_bus {
  int speed_hz;
  int max_transaction_bytes;
};

// The data that a bus keeps for each chip.
struct dm_i2c_chip {
  uint chip_addr;
  uint offset_len;  // 0 to 4 bytes, sent most significant byte first
  uint flags;
  uint chip_addr_offset_mask;  // address bits that carry the offset's bits above offset_len bytes
};
constexpr uint I2C_MAX_OFFSET_LEN = 4;

enum i2c_msg_flags : uint {
  I2C_MSG_RD = 0x1,
  I2C_MSG_10BIT = 0x10,
};

struct i2c_msg {
  uint addr;
  uint flags;
  uint len;
  u8 *buf;
};

struct dm_i2c_ops {
  int (*xfer)(udevice *bus, i2c_msg *msg, int nmsgs);
  int (*probe_chip)(udevice *bus, uint chip_addr, uint chip_flags);
  int (*set_bus_speed)(udevice *bus, uint speed);
  int (*get_bus_speed)(udevice *bus);
  int (*set_flags)(udevice *dev, uint flags);
  int (*deblock)(udevice *bus);
};

[[nodiscard]] int dm_i2c_read(udevice *dev, uint offset, u8 *buffer, int len);
[[nodiscard]] int dm_i2c_write(udevice *dev, uint offset, const u8 *buffer, int len);

// Find a chip's device, or create one if the chip isn't in the device tree. The first and last also check that the chip
// responds.
[[nodiscard]] int dm_i2c_probe(udevice *bus, uint chip_addr, uint chip_flags, udevice **devp);
[[nodiscard]] int i2c_get_chip(udevice *bus, uint chip_addr, uint offset_len, udevice **devp);
[[nodiscard]] int i2c_get_chip_for_busnum(int busnum, int chip_addr, uint offset_len, udevice **devp);

[[nodiscard]] int dm_i2c_set_bus_speed(udevice *bus, uint speed);
int dm_i2c_get_bus_speed(udevice *bus);
[[nodiscard]] int i2c_set_chip_flags(udevice *dev, uint flags);
[[nodiscard]] int i2c_get_chip_flags(udevice *dev, uint *flagsp);
[[nodiscard]] int i2c_set_chip_offset_len(udevice *dev, uint offset_len);
int i2c_get_chip_offset_len(udevice *dev);

// Recovers a bus on which a chip holds the data line low, by sending clock pulses.
[[nodiscard]] int i2c_deblock(udevice *bus);
[[nodiscard]] int i2c_deblock_gpio_loop(gpio_desc *sda_pin, gpio_desc *scl_pin, uint scl_count, uint start_count,
                                        uint delay);

}  // namespace tarn
