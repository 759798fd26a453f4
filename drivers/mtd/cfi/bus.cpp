// Accesses to the chips of memory-mapped NOR flash. These are plain loads and stores, but if the flash is in a
// controller's window that doesn't support writes, 16-bit accesses go through the controller (see FlashWindow).
#include "common/console/log.h"
#include "common/text/format.h"
#include "drivers/core/device.h"
#include "drivers/mtd/flash.h"
#include "lib/memory_access.h"

namespace tarn {
namespace {

// Not in .bss: this is also set before relocation, when a device tree may be there.
[[gnu::section(".data")]] constinit FlashWindow window{};

// Transfers a word through the controller. Returns false if the address isn't in the controller's window. Errors are
// only printed.
bool transfer(ulong addr, u16 *value, bool read, const char *caller) {
  if (!window.controller || addr < window.start || addr - window.start >= window.size) return false;
  int error = window.transfer(window.controller, addr, value, read);
  if (error) dev_err(window.controller, "%s failed, ret=%i\n", caller, error);
  return true;
}

}  // namespace

void flash_set_window(const FlashWindow &served) { window = served; }

u8 flash_read8(ulong addr) { return u8(read_memory(addr, 1)); }
u32 flash_read32(ulong addr) { return u32(read_memory(addr, 4)); }
u64 flash_read64(ulong addr) { return read_memory(addr, 8); }
void flash_write8(u8 value, ulong addr) { write_memory(addr, 1, value); }
void flash_write32(u32 value, ulong addr) { write_memory(addr, 4, value); }
void flash_write64(u64 value, ulong addr) { write_memory(addr, 8, value); }

u16 flash_read16(ulong addr) {
  u16 value = 0;
  return transfer(addr, &value, true, __func__) ? value : u16(read_memory(addr, 2));
}
void flash_write16(u16 value, ulong addr) {
  if (!transfer(addr, &value, false, __func__)) write_memory(addr, 2, value);
}

}  // namespace tarn
