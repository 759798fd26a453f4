// Register maps: bounds-checked access to the memory-mapped registers of a device-tree node, in a chosen width and
// byte order.
#pragma once

#include "drivers/core/device.h"

namespace tarn {

enum regmap_endianness_t { REGMAP_NATIVE_ENDIAN, REGMAP_LITTLE_ENDIAN, REGMAP_BIG_ENDIAN };
enum regmap_size_t { REGMAP_SIZE_8 = 1, REGMAP_SIZE_16 = 2, REGMAP_SIZE_32 = 4, REGMAP_SIZE_64 = 8 };

struct regmap_range {
  ulong start, size;
};

struct regmap {
  regmap_endianness_t endianness;
  regmap_size_t width;  // in bytes
  u32 reg_offset_shift;
  int range_count;
  regmap_range ranges[];
};

struct regmap_config {
  regmap_size_t width;
  u32 reg_offset_shift;
  ulong r_start, r_size;  // a size of 0 means the ranges in the node
};

struct reg_field {
  uint reg, lsb, msb;
};

struct regmap_field {
  struct regmap *regmap;
  u32 mask;
  uint shift, reg;
};

[[nodiscard]] int regmap_init_mem(ofnode node, regmap **mapp);
[[nodiscard]] int regmap_init_mem_range(ofnode node, ulong r_start, ulong r_size, regmap **mapp);
// Returns an error pointer on failure.
regmap *devm_regmap_init(udevice *dev, const void *bus, void *bus_context, const regmap_config *config);
void *regmap_get_range(regmap *map, uint range_num);

[[nodiscard]] int regmap_raw_read_range(regmap *map, uint range_num, uint offset, void *valp, size_t val_len);
[[nodiscard]] int regmap_raw_read(regmap *map, uint offset, void *valp, size_t val_len);
[[nodiscard]] int regmap_raw_write_range(regmap *map, uint range_num, uint offset, const void *valp, size_t val_len);
[[nodiscard]] int regmap_raw_write(regmap *map, uint offset, const void *valp, size_t val_len);
[[nodiscard]] int regmap_read(regmap *map, uint offset, uint *valp);
[[nodiscard]] int regmap_write(regmap *map, uint offset, uint val);
[[nodiscard]] int regmap_update_bits(regmap *map, uint offset, uint mask, uint val);

regmap_field *devm_regmap_field_alloc(udevice *dev, regmap *map, reg_field field);
void devm_regmap_field_free(udevice *dev, regmap_field *field);
[[nodiscard]] int regmap_field_read(regmap_field *field, uint *valp);

}  // namespace tarn
