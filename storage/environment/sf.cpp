// The environment on serial NOR flash: two copies, each at the beginning of an erase sector.
#include "arch/global_data.h"
#include "board/board.h"
#include "common/dma/dma.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "drivers/mtd/spi_flash.h"
#include "env_private.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr u32 kOffset[] = {0x480000, 0x4c0000};
constexpr size_t kSectorSize = 0x40000, kSectorRest = kSectorSize - kEnvironmentSize;

constexpr char kNoFlash[] = "spi_flash_probe_bus_cs() failed";
int setup_flash_device(udevice **flash) { return spi_flash_probe_bus_cs(0, 0, flash); }

void read_copies(udevice *flash, EnvironmentCopies *copies) {
  copies->read(
      [&](int copy, environment_s *block) { return spi_flash_read_dm(flash, kOffset[copy], kEnvironmentSize, block); });
}

int env_sf_load() {
  udevice *flash;
  if (int error = setup_flash_device(&flash)) {
    env_set_default(kNoFlash, 0);
    return error;
  }
  EnvironmentCopies copies;
  if (!copies) {
    env_set_default("malloc() failed", 0);
    return -EIO;
  }
  read_copies(flash, &copies);
  return copies.import();
}

// Writes data and reads it back, because a chip that has ignored the write reports no error.
int write_and_compare(udevice *flash, u32 offset, size_t size, const void *data) {
  HeapPtr stored = dma_buffer<char>(size);
  if (!stored) return -ENOMEM;
  if (int ret = spi_flash_write_dm(flash, offset, size, data)) return ret;
  if (int ret = spi_flash_read_dm(flash, offset, size, stored.get())) return ret;
  return memcmp(stored.get(), data, size) ? -EIO : 0;
}

// Puts the block at the beginning of a sector and leaves the rest of the sector as it was.
int rewrite_sector(udevice *flash, u32 offset, const environment_s *block) {
  HeapPtr rest = dma_buffer<char>(kSectorRest);
  if (!rest) return -ENOMEM;
  u32 rest_offset = offset + u32(kEnvironmentSize);
  if (int ret = spi_flash_read_dm(flash, rest_offset, kSectorRest, rest.get())) return ret;
  printf("Erasing SPI flash...");
  if (int ret = spi_flash_erase_dm(flash, offset, kSectorSize)) return ret;
  printf("Writing to SPI flash...");
  if (int ret = write_and_compare(flash, offset, kEnvironmentSize, block)) return ret;
  return write_and_compare(flash, rest_offset, kSectorRest, rest.get());
}

int env_sf_save() {
  udevice *flash;
  if (int error = setup_flash_device(&flash)) {
    printf("%s\n", kNoFlash);  // keep the variables: there may be no other copy
    return error;
  }
  EnvironmentCopies copies;
  if (!copies) return -EIO;
  read_copies(flash, &copies);
  if (!copies.find_current()) return -EIO;
  bool second = EnvironmentCopies::saves_to_second();

  environment_s *block = copies.block[second].get();
  if (env_export(block)) return -EIO;
  block->flags = ENV_REDUND_ACTIVE;
  if (int ret = rewrite_sector(flash, kOffset[second], block)) return ret;
  // The new copy is complete. Marking the old one as obsolete only clears bits, which needs no erase, so its data stays
  // intact. But some chips with ECC refuse to write to the same place twice.
  environment_s *old = copies.block[!second].get();
  old->flags = ENV_REDUND_OBSOLETE;
  u32 flag_offset = kOffset[!second] + u32(offsetof(environment_s, flags));
  if (write_and_compare(flash, flag_offset, sizeof old->flags, &old->flags))
    if (int ret = rewrite_sector(flash, kOffset[!second], old)) return ret;
  printf("done\n");
  EnvironmentCopies::saved(second);
  printf("Valid environment: %d\n", int(gd->env_valid));
  return 0;
}

int env_sf_erase() {
  udevice *flash;
  if (int error = setup_flash_device(&flash)) {
    printf("%s\n", kNoFlash);
    return error;
  }
  auto zeros = EnvironmentCopies::allocate();
  if (!zeros) return -ENOMEM;
  for (u32 offset : kOffset) {
    if (write_and_compare(flash, offset, kEnvironmentSize, zeros.get()))
      if (int ret = rewrite_sector(flash, offset, zeros.get())) return ret;
  }
  return 0;
}

int env_sf_init() {
  const auto *mapped = static_cast<const environment_s *>(env_sf_get_env_addr());
  if (!mapped) return -ENOENT;
  gd->env_valid = env_current_copy(mapped, nullptr);
  if (gd->env_valid == ENV_VALID) gd->env_addr = reinterpret_cast<ulong>(mapped->data);
  return 0;
}

}  // namespace

ENV_DRIVER(sf) = {
    .name = "SPIFlash",
    .location = ENVL_SPI_FLASH,
    .load = env_sf_load,
    .save = env_sf_save,
    .erase = env_sf_erase,
    .init = env_sf_init,
};

}  // namespace tarn
