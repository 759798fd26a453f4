// Finds the bank of memory-mapped NOR flash. Its address is in the device tree; the chips identify themselves.
#include "arch/global_data.h"
#include "arch/image_layout.h"
#include "cfi.h"
#include "common/console/console.h"
#include "common/console/log.h"
#include "common/text/format.h"
#include "devicetree/ofnode.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "lib/error_codes.h"
#include "memory_map/mapped_flash.h"

namespace tarn {
namespace {

// Finds the memory region of the parent, or the device's own "reg". If there is neither, returns 0 and leaves `base`
// and `size` unchanged.
int find_window(const udevice *dev, phys_addr_t *base, phys_size_t *size) {
  // The parent's "memory-region" wins over the device's own "reg". Only a region that is named but
  // can't be read is an error; a missing one just leads to the second source.
  const udevice *parent = dev_get_parent(dev);
  ofnode_phandle_args region;
  if (!dev_read_phandle_with_args(parent, "memory-region", nullptr, 0, 0, &region)) {
    resource window;
    if (int error = ofnode_read_resource(region.node, 0, &window)) {
      dev_err(dev, "Can't get mmap base address(%d)\n", error);
      return error;
    }
    *base = window.start;
    *size = resource_size(&window);
    return 0;
  }
  fdt_size_t length = 0;
  fdt_addr_t address = dev_read_addr_size_index(dev, 0, &length);
  // The caller presets the base to FDT_ADDR_T_NONE and finds it unchanged here, which is how it
  // learns that there is no address.
  if (address == FDT_ADDR_T_NONE) return 0;
  *base = address;
  *size = length;
  return 0;
}

// Only records where the bank is. No chip is accessed here; flash_init() does that once all
// devices are probed.
int cfi_flash_probe(udevice *dev) {
  const udevice *parent = dev_get_parent(dev);
  // A parent without a device tree node has no status to check and is accepted.
  if (dev_has_ofnode(parent) && !dev_read_enabled(parent)) return -ENODEV;
  phys_addr_t base = FDT_ADDR_T_NONE;
  phys_size_t size = 0;
  if (int error = find_window(dev, &base, &size)) return error;
  flash_info_t *info = &flash_info[0];
  // A set `dev` marks the bank as taken. Devices without an address and those after the first bank
  // still probe successfully, but change nothing.
  if (base == FDT_ADDR_T_NONE || info->dev) return 0;  // only one bank is supported
  info->dev = dev;
  info->base = base;
  info->addr_size = size;
  gd->bd->bi_flashstart = base;
  return 0;
}

// Sets the start address and the widths first, because commands can't be addressed or sized
// without them: a 16-bit port with one 16-bit chip. The general query runs only if no HyperFlash
// is found, so it can't overwrite what that has filled in.
void identify(flash_info_t *info) {
  info->flash_id = FLASH_ID_UNKNOWN;
  info->start[0] = info->base;
  info->portwidth = info->chipwidth = 2;
  info->chip_lsb = 0;
  if (!cfi::identify_hyperflash(info)) cfi::flash_get_size(info->base, info);
  if (flash_is_known(info)) return;
  printf("## Unknown flash on Bank %d ", 1);
  printf("- Size = 0x%08lx = %ld MB\n", info->size, info->size >> 20);
}

// Protects the sectors of the environment, and those of the loader if it is linked to run from this flash.
void flash_protect_default() {
  // Both ends are inclusive, hence the - 1 below: an image of 0x200 bytes at 0x1000 ends at
  // 0x11ff.
  auto protect = [](ulong first, ulong last) { flash_protect(FLASH_PROTECT_SET, first, last, flash_get_info(first)); };
  protect(kTextBase, kTextBase + (_end - __image_copy_start) - 1);
  for (const FlashRange &sector : kEnvironmentSectors) protect(sector.first, sector.last);
}

// The empty entry ends the list.
constexpr udevice_id cfi_flash_ids[] = {{"cfi-flash"}, {"jedec-flash"}, {"sfdp-flash"}, {}};

// Returns null for an unknown command set, so that the caller can print its number instead.
const char *command_set_name(u16 vendor) {
  switch (vendor) {
    case CMDSET_INTEL_EXTENDED: return "Intel Extended";
    case CMDSET_AMD_STANDARD: return "AMD Standard";
    case CMDSET_INTEL_STANDARD: return "Intel Standard";
    case CMDSET_AMD_EXTENDED: return "AMD Extended";
    case CMDSET_INTEL_PROG_REGIONS: return "Intel Prog Regions";
    default: return nullptr;
  }
}

}  // namespace

DRIVER(cfi_flash) = {
    .name = "cfi_flash",
    .id = UCLASS_MTD,
    .of_match = cfi_flash_ids,
    .probe = cfi_flash_probe,
};

// The order matters: probing supplies the base address, identification fills in the table of
// sectors, and protection and registration work on those sectors. Returns 0 if no device supplied
// a bank.
ulong flash_init() {
  uclass_probe_all(UCLASS_MTD);
  flash_info_t *info = &flash_info[0];
  if (!info->dev) return 0;
  identify(info);
  if (flash_is_known(info)) set_mapped_flash(info->start[0], info->size);
  flash_protect_default();
  (void)cfi_mtd_init();  // the flash commands also work without it
  return info->size;
}

void flash_print_info(const flash_info_t *info) {
  // If the low byte of the device ID has this value, the second ID is printed directly after it:
  // 0x227e and 0x2801 on a 16-bit chip give 0x227E2801.
  constexpr u8 kMoreIds = 0x7e;
  if (!flash_is_known(info)) {
    puts("missing or unknown FLASH type\n");
    return;
  }
  printf("%s flash (%d x %d)", info->name, info->portwidth * 8, info->chipwidth * 8);
  // The shift gives 0 below 1 MiB, so smaller flash is shown in kB, for example 512 kB.
  if (info->size >> 20) printf("  Size: %ld MB in %d Sectors\n", info->size >> 20, info->sector_count);
  else printf("  Size: %ld kB in %d Sectors\n", info->size >> 10, info->sector_count);
  puts("  ");
  if (const char *name = command_set_name(info->vendor)) puts(name);
  else printf("Unknown (%d)", info->vendor);
  RuntimeFormat id_format = runtime_format(info->chipwidth == 2 ? "%04X" : "%02X");
  printf(" command set, Manufacturer ID: 0x%02X, Device ID: 0x", info->manufacturer_id);
  printf(id_format, info->device_id);
  if (u8(info->device_id) == kMoreIds) printf(id_format, info->device_id2);
  printf("\n  Erase timeout: %ld ms, write timeout: %ld ms\n", info->erase_blk_tout, info->write_tout);
  // A size of 1 means that there is no write buffer; write_buff() makes the same distinction.
  if (info->buffer_size > 1)
    printf("  Buffer write timeout: %ld ms, buffer size: %d bytes\n", info->buffer_write_tout, info->buffer_size);

  puts("\n  Sector Start Addresses:");
  // A bank can have hundreds of sectors, so Ctrl-C ends the list early.
  for (uint sector = 0; sector < info->sector_count && !ctrlc(); sector++) {
    if (sector % 5 == 0) putc('\n');
    printf("  %08lX   %s ", info->start[sector], info->protect[sector] ? "RO" : "  ");
  }
  putc('\n');
}

}  // namespace tarn
