// Register maps: address ranges that are found through a device-tree node, and checked accesses to them.
#include "drivers/core/regmap.h"

#include <bit>

#include "common/heap/heap.h"
#include "common/heap/owner.h"
#include "devicetree/fdtdec.h"
#include "devicetree/live_tree/live_tree.h"
#include "devicetree/ofnode.h"
#include "lib/bytes.h"
#include "lib/error_codes.h"
#include "lib/mmio.h"

namespace tarn {
namespace {

HeapPtr<regmap> allocate_map(ofnode node, int range_count) {
  size_t size = sizeof(regmap) + size_t(range_count) * sizeof(regmap_range);
  HeapPtr<regmap> map{static_cast<regmap *>(calloc(1, size))};
  if (!map) return map;
  map->width = REGMAP_SIZE_32;
  map->range_count = range_count;
  map->endianness = ofnode_read_bool(node, "little-endian") ? REGMAP_LITTLE_ENDIAN
                    : ofnode_read_bool(node, "big-endian")  ? REGMAP_BIG_ENDIAN
                                                            : REGMAP_NATIVE_ENDIAN;
  return map;
}

int read_range(ofnode node, int index, int address_cells, int size_cells, regmap_range *range) {
  if (of_live_active()) {
    resource window;
    if (int err = of_address_to_resource(node.np, index, &window)) return err;
    *range = {window.start, resource_size(&window)};
    return 0;
  }
  fdt_size_t size = 0;
  fdt_addr_t start = fdtdec_get_addr_size_fixed(ofnode_to_fdt(node), ofnode_to_offset(node), "reg", index,
                                                address_cells, size_cells, &size, true);
  if (start == FDT_ADDR_T_NONE) return -EINVAL;
  *range = {start, size};
  return 0;
}

template <class Word>
Word to_order(Word value, regmap_endianness_t order) {
  bool swap = order == REGMAP_BIG_ENDIAN ? std::endian::native == std::endian::little
                                         : order == REGMAP_LITTLE_ENDIAN && std::endian::native == std::endian::big;
  return swap ? std::byteswap(value) : value;
}

// Only accesses in native byte order, and those to single bytes, are ordered with other memory accesses.
bool is_ordered(const regmap *map, size_t width) { return width == 1 || map->endianness == REGMAP_NATIVE_ENDIAN; }

template <class Word>
void load(const regmap *map, ulong address, void *value) {
  Word word = to_order(*reinterpret_cast<volatile Word *>(address), map->endianness);
  if (is_ordered(map, sizeof(Word))) memory_barrier();
  memcpy(value, &word, sizeof word);
}

template <class Word>
void store(const regmap *map, ulong address, const void *value) {
  Word word;
  memcpy(&word, value, sizeof word);
  if (is_ordered(map, sizeof(Word))) memory_barrier();
  *reinterpret_cast<volatile Word *>(address) = to_order(word, map->endianness);
}

int locate(const regmap *map, uint range_num, uint offset, size_t length, ulong *address) {
  if (range_num >= uint(map->range_count)) return -ERANGE;
  const regmap_range &range = map->ranges[range_num];
  ulong shifted = ulong(offset) << map->reg_offset_shift;
  if (length > range.size || shifted > range.size - length) return -ERANGE;
  *address = range.start + shifted;
  return 0;
}

}  // namespace

int regmap_init_mem(ofnode node, regmap **mapp) {
  ofnode parent = ofnode_get_parent(node);
  if (!ofnode_valid(parent)) return -EINVAL;
  int address_cells = ofnode_read_simple_addr_cells(parent);
  if (address_cells < 0) return address_cells;
  int size_cells = ofnode_read_simple_size_cells(parent);
  if (size_cells < 0) return size_cells;
  long entry_cells = long(address_cells) + size_cells;
  if (!entry_cells) return -EINVAL;
  int length = ofnode_read_size(node, "reg");
  if (length < 0) return length;
  int count = int(length / long(sizeof(be32)) / entry_cells);
  if (!count) return -EINVAL;

  HeapPtr<regmap> map = allocate_map(node, count);
  if (!map) return -ENOMEM;
  for (int i = 0; i < count; ++i)
    if (int err = read_range(node, i, address_cells, size_cells, &map->ranges[i])) return err;
  *mapp = map.release();
  return 0;
}

int regmap_init_mem_range(ofnode node, ulong r_start, ulong r_size, regmap **mapp) {
  HeapPtr<regmap> map = allocate_map(node, 1);
  if (!map) return -ENOMEM;
  map->ranges[0] = {r_start, r_size};
  *mapp = map.release();
  return 0;
}

regmap *devm_regmap_init(udevice *dev, const void *bus, void *bus_context, const regmap_config *config) {
  regmap *map;
  int err = config && config->r_size ? regmap_init_mem_range(dev_ofnode(dev), config->r_start, config->r_size, &map)
                                     : regmap_init_mem(dev_ofnode(dev), &map);
  if (err) return error_pointer<regmap>(err);
  if (config) {
    map->width = config->width;
    map->reg_offset_shift = config->reg_offset_shift;
  }
  return map;
}

void *regmap_get_range(regmap *map, uint range_num) {
  return range_num < uint(map->range_count) ? reinterpret_cast<void *>(map->ranges[range_num].start) : nullptr;
}

int regmap_raw_read_range(regmap *map, uint range_num, uint offset, void *valp, size_t val_len) {
  ulong address;
  if (int err = locate(map, range_num, offset, val_len, &address)) return err;
  switch (val_len) {
    case 1: load<u8>(map, address, valp); return 0;
    case 2: load<u16>(map, address, valp); return 0;
    case 4: load<u32>(map, address, valp); return 0;
    case 8: load<u64>(map, address, valp); return 0;
  }
  return -EINVAL;
}

int regmap_raw_read(regmap *map, uint offset, void *valp, size_t val_len) {
  return regmap_raw_read_range(map, 0, offset, valp, val_len);
}

int regmap_raw_write_range(regmap *map, uint range_num, uint offset, const void *valp, size_t val_len) {
  ulong address;
  if (int err = locate(map, range_num, offset, val_len, &address)) return err;
  switch (val_len) {
    case 1: store<u8>(map, address, valp); return 0;
    case 2: store<u16>(map, address, valp); return 0;
    case 4: store<u32>(map, address, valp); return 0;
    case 8: store<u64>(map, address, valp); return 0;
  }
  return -EINVAL;
}

int regmap_raw_write(regmap *map, uint offset, const void *valp, size_t val_len) {
  return regmap_raw_write_range(map, 0, offset, valp, val_len);
}

int regmap_read(regmap *map, uint offset, uint *valp) {
  le64 value{};  // its first `width` bytes are read
  if (map->width > sizeof value) return -EINVAL;
  if (int err = regmap_raw_read(map, offset, &value, map->width)) return err;
  *valp = uint(u64(value));
  return 0;
}

int regmap_write(regmap *map, uint offset, uint val) {
  le64 value = val;
  if (map->width > sizeof value) return -EINVAL;
  return regmap_raw_write(map, offset, &value, map->width);
}

int regmap_update_bits(regmap *map, uint offset, uint mask, uint val) {
  uint value;
  if (int err = regmap_read(map, offset, &value)) return err;
  return regmap_write(map, offset, (value & ~mask) | (val & mask));
}

regmap_field *devm_regmap_field_alloc(udevice *dev, regmap *map, reg_field field) {
  auto result = HeapPtr<regmap_field>::zeroed();
  if (!result) return error_pointer<regmap_field>(-ENOMEM);
  *result = {map, Field<u32>{{field.reg}, field.msb, field.lsb}.mask(), field.lsb, field.reg};
  return result.release();
}

void devm_regmap_field_free(udevice *dev, regmap_field *field) { free(field); }

int regmap_field_read(regmap_field *field, uint *valp) {
  uint value;
  if (int err = regmap_read(field->regmap, field->reg, &value)) return err;
  *valp = (value & field->mask) >> field->shift;
  return 0;
}

}  // namespace tarn
