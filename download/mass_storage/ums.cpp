// Exports disks to a host: selects them, and runs the loop that serves the host.
#include "download/mass_storage/ums.h"

#include <algorithm>
#include <cstring>

#include "common/console/console.h"
#include "common/console/log.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "common/time/cyclic.h"
#include "common/time/timing.h"
#include "download/g_dnl.h"
#include "drivers/block/partitions/part.h"
#include "drivers/core/device.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Serves disks or partitions to a USB host as logical units. export_disks fills Units from the
// device list, passes that same array to the mass-storage function, and serve then alternates
// gadget events with fsg_main_thread until that returns nonzero. The callbacks shift the host's
// sector numbers by the unit's start. A write also marks the unit, and rescan_written uses that
// mark when the export ends.
ulong ums_read_sector(ums *unit, lbaint_t start, lbaint_t count, void *buf) {
  return blk_dread(unit->block_dev, unit->start_sector + start, count, buf);
}

ulong ums_write_sector(ums *unit, lbaint_t start, lbaint_t count, const void *buf) {
  // Set before the write and whatever its result, so that a write that fails halfway still leads
  // to a rescan.
  unit->written = true;
  return blk_dwrite(unit->block_dev, unit->start_sector + start, count, buf);
}

struct Units {
  ums unit[FSG_MAX_LUNS];
  uint count;

  int add(const char *devtype, const char *device);
  int add_all(const char *devtype, const char *devices);
  void rescan_written() const;
};

int Units::add(const char *devtype, const char *device) {
  // A colon selects a partition: "0:2" is exported from that partition's first sector, "0" is the
  // whole disk from sector 0.
  bool is_partition = strchr(device, ':');
  blk_desc *desc;
  disk_partition info;
  int found = is_partition ? blk_get_device_part_str(devtype, device, &desc, &info, 1)
                           : blk_get_device_by_str(devtype, device, &desc);
  if (found < 0 || !desc) return -ENODEV;
  // The callbacks pass sector numbers and counts on without converting them, so the disk's blocks
  // must be as large as the exported sectors.
  if (desc->blksz != SECTOR_SIZE) return -EINVAL;
  if (count == FSG_MAX_LUNS) {
    printf("invalid number of LUNs: %u\n", count + 1);
    return -EINVAL;
  }
  lbaint_t sectors = is_partition ? info.size : desc->lba;
  ums &added = unit[count];
  // A disk of 0x100000000 sectors (2 TiB) is cut to 0xffffffff here. Fields not named, such as
  // `written`, become zero.
  added = {
      .read_sector = ums_read_sector,
      .write_sector = ums_write_sector,
      .start_sector = is_partition ? info.start : 0,
      .num_sectors = u32(std::min<lbaint_t>(sectors, ~0u)),  // the commands can't address more
      .block_dev = desc,
  };
  snprintf(added.name, sizeof(added.name), "UMS disk %d", count);
  printf("UMS: LUN %d, dev %s %d, hwpart %d, sector %#x, count %#x\n", count, blk_get_uclass_name(desc->uclass_id),
         desc->devnum, desc->hwpart, uint(added.start_sector), added.num_sectors);
  count++;
  return 0;
}

// Works on a copy because strsep overwrites the commas. Empty items are skipped: "0,,1" gives two
// units, while "," gives none and so -EINVAL. The first device that fails ends the export.
int Units::add_all(const char *devtype, const char *devices) {
  HeapPtr<char> list{strdup(devices)};
  if (!list) return -ENOMEM;
  char *rest = list.get();
  while (const char *device = strsep(&rest, ","))
    if (int error = *device ? add(devtype, device) : 0) return error;
  return count ? 0 : -EINVAL;
}

// If the host has written to a disk, reads its partition table again, because the host may have changed it.
void Units::rescan_written() const {
  for (uint i = 0; i < count; i++)
    if (unit[i].written) part_changed(unit[i].block_dev);
}

// If the board can detect the USB cable, waits up to a minute for it to be plugged in. Returns false after that time or
// Ctrl-C.
bool await_cable() {
  constexpr int kSeconds = 60;
  if (g_dnl_board_usb_cable_connected()) return true;
  puts("Please connect USB cable.\n");
  // Sixty delays of a second lie between the 61 checks of this loop; the last check, with `left`
  // at 0, comes after the full minute.
  for (int left = kSeconds; !g_dnl_board_usb_cable_connected(); left--) {
    if (ctrlc()) {
      puts("\rCTRL+C - Operation aborted.\n");
      return false;
    }
    if (!left) {
      puts("\rUSB cable not detected.\nCommand exit.\n");
      return false;
    }
    printf("\rAuto exit in: %.2d s.", left);
    mdelay(1000);
  }
  puts("\r\n");
  return true;
}

// Any nonzero result ends the loop. Only -EIO and -EPIPE get a message here.
void serve(const DownloadGadget &gadget) {
  int result;
  do {
    gadget.handle_events();
    schedule();
    result = fsg_main_thread();
  } while (!result);
  if (result == -EIO) puts("\rCheck USB cable connection\n");
  if (result == -EPIPE) puts("\rCTRL+C - Operation aborted\n");
}

}  // namespace

int export_disks(int controller, const char *devtype, const char *devices) {
  // `add` relies on the zeroed count, and the array must outlive the gadget, which keeps using it.
  auto units = HeapPtr<Units>::zeroed();
  if (!units) return -ENOMEM;
  if (int error = units->add_all(devtype, devices)) {
    printf("Can't export %s %s\n", devtype, devices);
    return error;
  }
  // Declared after the units but before the gadget: on return the gadget is destroyed first, then
  // the disks are rescanned, and then the units are freed.
  ScopeExit rescan{[&] { units->rescan_written(); }};

  DownloadGadget gadget{controller};
  if (int error = gadget.initialize()) {
    log_err(UCLASS_USB_GADGET_GENERIC, "Couldn't init USB controller.\n");
    return error;
  }
  fsg_init(units->unit, units->count, controller);
  if (int error = gadget.start("usb_dnl_ums")) {
    log_err(UCLASS_USB_GADGET_GENERIC, "g_dnl_register failed\n");
    return error;
  }
  if (await_cable()) serve(gadget);
  return 0;
}

}  // namespace tarn
