/*
 * Routes received data by its address: flash addresses go to the flash driver, others are copied
 * to RAM only if the data fits the writable space there.
 */
#include "received_data.h"

#include <cstring>

#include "common/text/format.h"
#include "drivers/mtd/flash.h"
#include "lib/error_codes.h"
#include "memory_map/ram.h"

namespace tarn {

int store_received(ulong address, std::span<const u8> data) {
  if (addr2info(address)) return flash_write(reinterpret_cast<const char *>(data.data()), address, data.size());
  if (data.size() > writable_memory_at(address)) return -EACCES;
  memcpy(reinterpret_cast<void *>(address), data.data(), data.size());
  return 0;
}

void report_refused(int error, ulong address, ulong length) {
  // The sign separates the failures: the RAM check's -EACCES is negative, flash errors are
  // positive.
  if (error < 0) return void(printf("\nCannot overwrite reserved area (%08lx..%08lx)\n", address, address + length));
  printf("\n");
  flash_perror(error);
}

}  // namespace tarn
