// Alternates in memory.
#include <algorithm>
#include <cstring>

#include "common/console/log.h"
#include "common/text/format.h"
#include "lib/error_codes.h"
#include "memory_map/ram.h"
#include "storage/dfu/dfu_media.h"

namespace tarn {
namespace {

// Returns the memory for a piece, or null if it is not completely inside the alternate and in existing memory.
void *find_memory(const dfu_entity *dfu, u64 offset, size_t size) {
  const ram_internal_data &window = dfu->data.ram;
  if (offset <= window.size && size <= window.size - offset && size <= memory_at(window.start + offset))
    return reinterpret_cast<void *>(window.start + offset);
  log_err(LOGC_NONE, "request exceeds allowed area\n");
  return nullptr;
}

int size_of_memory(dfu_entity *dfu, u64 *size) { return *size = dfu->data.ram.size, 0; }

s64 read_memory(dfu_entity *dfu, u64 offset, ByteSpan buffer) {
  size_t length = std::min<u64>(buffer.size(), dfu->data.ram.size - std::min<u64>(offset, dfu->data.ram.size));
  const void *memory = find_memory(dfu, offset, length);
  if (!memory) return -EINVAL;
  memcpy(buffer.data(), memory, length);
  return s64(length);
}

int write_memory(dfu_entity *dfu, u64 offset, ByteView data) {
  void *memory = find_memory(dfu, offset, data.size());
  if (!memory || data.size() > writable_memory_at(ulong(memory))) return -EINVAL;
  memcpy(memory, data.data(), data.size());
  return 0;
}

constexpr dfu_medium_ops memory_ops = {size_of_memory, read_memory, write_memory};

}  // namespace

int dfu_fill_entity_ram(dfu_entity *dfu, const char *, DfuArguments arguments) {
  if (arguments.size() != 3) {
    log_err(LOGC_NONE, "Invalid number of arguments.\n");
    return -EINVAL;
  }
  if (strcmp(arguments[0], "ram")) {
    log_err(LOGC_NONE, "unsupported device: %s\n", arguments[0]);
    return -ENODEV;
  }
  u64 start, size;
  if (strict_strtoul(arguments[1], 16, &start) || strict_strtoul(arguments[2], 16, &size) || size > ~0u) return -EINVAL;
  dfu->dev_type = DFU_DEV_RAM;
  dfu->layout = DFU_RAM_ADDR;
  dfu->data.ram = {ulong(start), u32(size)};
  dfu->ops = &memory_ops;
  return 0;
}

}  // namespace tarn
