// USB disks: detecting them, identifying each of their units, and transferring blocks.
#include "drivers/usb/host/usb_storage.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "common/console/console.h"
#include "common/events/event.h"
#include "common/text/format.h"
#include "common/time/timing.h"
#include "drivers/block/blk.h"
#include "drivers/usb/host/usb_hub.h"
#include "lib/error_codes.h"
#include "storage_transport.h"

namespace tarn {
namespace {

constexpr int kMostBlocks = 240, kBlock = 512;

constinit int usb_max_devs = 0;  // units found since the stack was started

scsi_cmd make_command(const blk_desc *desc, scsi_opcode opcode, void *data = nullptr, u32 length = 0) {
  return {.cmd = {opcode, u8(desc->lun << 5)},
          .lun = desc->lun,
          .in = opcode != SCSI_WRITE10,
          .data = data,
          .datalen = length};
}

template <class T>
void put(scsi_cmd &command, size_t offset, T value) {
  memcpy(command.cmd + offset, &value, sizeof value);
}

// --- Detecting disks with a supported transport ---

bool select_transport(us_data *us) {
  switch (us->protocol) {
    case US_PR_CBI:
    case US_PR_CB:
      us->transport = usb_stor_CB_transport;
      us->transport_reset = usb_stor_CB_reset;
      return true;
    case US_PR_BULK:
      us->transport = usb_stor_BBB_transport;
      us->transport_reset = usb_stor_BBB_reset;
      return true;
  }
  printf("USB Storage Transport unknown / not yet implemented\n");
  return false;
}

void find_endpoints(const usb_interface &interface, us_data *us) {
  for (const usb_endpoint_descriptor &ep : usb_active_endpoints(interface)) {
    if (usb_endpoint_xfer_type(&ep) == USB_ENDPOINT_XFER_BULK) {
      (usb_endpoint_dir_in(&ep) ? us->ep_in : us->ep_out) = usb_endpoint_num(&ep);
    } else if (usb_endpoint_xfer_type(&ep) == USB_ENDPOINT_XFER_INT) {
      us->ep_int = usb_endpoint_num(&ep);
      us->irqinterval = ep.bInterval;
    }
  }
}

void limit_transfers(us_data *us) {
  size_t limit;
  us->max_xfer_blk = kMostBlocks;
  if (!usb_get_max_xfer_size(us->pusb_dev, &limit) && limit < size_t{kMostBlocks} * kBlock)
    us->max_xfer_blk = u16(limit / kBlock);
}

bool usb_storage_probe(usb_device *udev, int ifnum, us_data *us) {
  const usb_interface &interface = udev->config.if_desc[ifnum];
  const usb_interface_descriptor &desc = interface.desc;
  if (udev->descriptor.bDeviceClass || desc.bInterfaceClass != USB_CLASS_MASS_STORAGE ||
      desc.bInterfaceSubClass < US_SC_RBC || desc.bInterfaceSubClass > US_SC_SCSI)
    return false;
  *us = {.pusb_dev = udev,
         .ifnum = desc.bInterfaceNumber,
         .subclass = desc.bInterfaceSubClass,
         .protocol = desc.bInterfaceProtocol};
  if (!select_transport(us)) return false;
  find_endpoints(interface, us);
  if (usb_set_interface(udev, desc.bInterfaceNumber, 0) || !us->ep_in || !us->ep_out ||
      (us->protocol == US_PR_CBI && !us->ep_int))
    return false;
  if (us->subclass < US_SC_UFI) {
    printf("Sorry, protocol %d not yet supported.\n", us->subclass);
    return false;
  }
  if (us->ep_int) {
    if (!us->irqinterval) us->irqinterval = 255;
    us->irqpipe = usb_rcvintpipe(udev, us->ep_int);
    us->irqmaxp = u8(std::min(usb_maxpacket(udev, us->irqpipe), 255));
  }
  limit_transfers(us);
  udev->privptr = us;
  return true;
}

// --- Repeating failed commands ---

enum class Next { kAgain, kWait, kWaitLong, kGiveUp };

u16 unit_bit(const blk_desc *desc) { return u16(1u << desc->lun); }
bool knows_medium(const us_data *us, const blk_desc *desc) { return us->known_media & unit_bit(desc); }

// Returns false if the disk has not received the command. In that case, the command can be repeated without asking for
// sense data.
bool was_received(const us_data *us, int result) {
  return us->protocol != US_PR_BULK || result != USB_STOR_TRANSPORT_ERROR;
}

// Returns why the last command has failed. A device reports it only once, and the older transports have already asked.
scsi_sense usb_request_sense(us_data *us, u8 lun) {
  if (us->sense) return *us->sense;
  scsi_sense sense{};
  const scsi_cmd command = make_request_sense(lun, &sense);
  if (!was_received(us, us->transport(command, us))) (void)us->transport(command, us);
  us->sense = sense;
  return sense;
}

// Prevents all block transfers until the medium has been checked again.
Next forget_medium(us_data *us, const blk_desc *desc) {
  us->known_media &= u16(~unit_bit(desc));
  us->starts_since[desc->lun] = 0;
  blkcache_invalidate(desc->uclass_id, desc->devnum);
  return Next::kGiveUp;
}

// Whether a state has lasted longer than `limit`, in ms. `since` is the time when it began, or 0 if it begins now.
bool lasts_longer_than(ulong limit, ulong *since) {
  if (!*since) *since = std::max(get_timer(0), 1ul);
  return get_timer(*since) > limit;
}

// Returns false if the disk doesn't know the command.
bool start_disk(us_data *us, const blk_desc *desc) {
  scsi_cmd command = make_command(desc, SCSI_START_STOP);
  command.cmd[1] |= 1;  // don't wait until the disk has started
  command.cmd[4] = 1;
  const auto sense = us->sense;
  const int result = us->transport(command, us);
  us->sense = sense;
  return !result;
}

// Decides whether to repeat a failed command. The time limits apply to all commands together, so that a disk that never
// starts or has died can't hold up an unattended boot for long.
Next after_failure(us_data *us, const blk_desc *desc, int result) {
  constexpr ulong kLongestSilence = 10'000, kLongestStart = 20'000;  // large disks take that long
  constexpr ulong kSlowStick = 5000;
  if (!usb_is_connected(us->pusb_dev)) return forget_medium(us, desc);
  const bool received = was_received(us, result);
  const scsi_sense sense = received ? usb_request_sense(us, desc->lun) : scsi_sense{};
  // Without sense data, a new medium may have gone unnoticed, because the device reports it only once.
  const bool may_be_new = sense.medium_is_new() || (received && !sense.arrived() && desc->removable);
  if (sense.medium_is_missing() || (knows_medium(us, desc) && may_be_new)) return forget_medium(us, desc);

  if (!sense.arrived()) return lasts_longer_than(kLongestSilence, &us->silent_since) ? Next::kGiveUp : Next::kAgain;
  us->silent_since = 0;
  // Some sticks report a new medium until they have started.
  if (sense.medium_is_new() && !lasts_longer_than(kSlowStick, &us->starts_since[desc->lun])) return Next::kWait;
  if (!sense.becomes_ready() && !(sense.must_be_started() && start_disk(us, desc))) return Next::kAgain;
  return lasts_longer_than(kLongestStart, &us->starts_since[desc->lun]) ? Next::kGiveUp : Next::kWaitLong;
}

// Repeats a command until it succeeds, or until there is no use in trying again.
bool run(us_data *us, const blk_desc *desc, const scsi_cmd &command, int attempts) {
  for (;; mdelay(100)) {
    int result = us->transport(command, us);
    if (!result) {
      us->silent_since = us->starts_since[desc->lun] = 0;
      return true;
    }
    us->ready = false;
    Next next = after_failure(us, desc, result);
    if (next == Next::kGiveUp || (next == Next::kAgain && !--attempts)) return false;
    if (next == Next::kWaitLong && ctrlc()) return false;  // only then, because this drops a character typed ahead
  }
}

// --- Identifying units ---

// Returns the type of the unit, or a negative number if it doesn't answer.
int inquire(us_data *us, blk_desc *desc) {
  constexpr u8 kLength = 36;
  constexpr u8 kRemovable = 0x80, kType = 0x1f;
  u8 answer[kLength] = {};
  scsi_cmd command = make_command(desc, SCSI_INQUIRY, answer, kLength);
  command.cmd[4] = kLength;
  if (!run(us, desc, command, 5)) {
    printf("error in inquiry\n");
    return -1;
  }
  auto copy = [&](char *text, int offset, int length) {
    memcpy(text, answer + offset, length);
    text[length] = 0;
  };
  desc->removable = bool(answer[1] & kRemovable);
  copy(desc->vendor, 8, 8);
  copy(desc->product, 16, 16);
  copy(desc->revision, 32, 4);
  return answer[0] & kType;
}

bool wait_until_ready(us_data *us, const blk_desc *desc) {
  us->ready = run(us, desc, make_command(desc, SCSI_TST_U_RDY), 11);
  if (us->ready) return true;
  const scsi_sense sense = us->sense.value_or(scsi_sense{});
  printf("Device NOT ready\n   Request Sense returned %02X %02X %02X\n", sense.key(), sense.code(), sense.qualifier());
  return false;
}

struct Capacity {
  be32 last_block, block_size;
  // Limited, because callers allocate buffers for single blocks.
  bool usable() const { return std::has_single_bit(u32{block_size}) && block_size >= 512 && block_size <= 65536; }
};

Capacity read_capacity(us_data *us, const blk_desc *desc) {
  constexpr int kAttempts = 4;
  for (int asked = 0; asked < kAttempts; asked++) {
    Capacity capacity{};
    if (!run(us, desc, make_command(desc, SCSI_RD_CAPAC, &capacity, sizeof capacity), kAttempts)) break;
    if (capacity.usable()) return capacity;
  }
  printf("READ_CAP ERROR\n");
  us->ready = false;
  return {2880, kBlock};
}

// Disks with more blocks than the usual answer can tell have to be asked again. Only their first 2^32 blocks can be
// transferred, but without its real size, a disk's partition table would be invalid.
lbaint_t count_blocks(us_data *us, const blk_desc *desc, u32 last_block) {
  constexpr u32 kMore = 0xffffffff;
  struct {
    be64 last_block;
    u8 unused[24];
  } answer{};
  if (last_block == kMore) {
    scsi_cmd command = make_command(desc, SCSI_RD_CAPAC16, &answer, sizeof answer);
    command.cmd[1] |= 0x10;  // the service that tells the capacity
    command.cmd[13] = sizeof answer;
    if (!run(us, desc, command, 4)) answer = {};
  }
  return std::max<lbaint_t>(answer.last_block, last_block) + 1;
}

bool describe_medium(us_data *us, blk_desc *desc) {
  if (!wait_until_ready(us, desc)) return false;
  Capacity capacity = read_capacity(us, desc);
  desc->lba = count_blocks(us, desc, capacity.last_block);
  desc->blksz = capacity.block_size;
  desc->log2blksz = std::countr_zero(u32{capacity.block_size});
  us->known_media |= unit_bit(desc);
  return true;
}

bool usb_stor_get_info(us_data *us, blk_desc *desc) {
  constexpr int kUnknown = 0x1f, kEnclosure = 0x0d;
  int type = inquire(us, desc);
  if (type < 0 || type == kUnknown || type == kEnclosure) return false;
  bool ready = describe_medium(us, desc);
  if (ready || desc->removable) desc->type = u8(type);
  return ready;
}

// --- The disk and its units as devices ---

int usb_get_max_lun(us_data *us) {
  const u8 kMostOfTransport = us->protocol == US_PR_BULK ? 15 : 7;  // the others have three bits for the unit
  u8 highest = 0;
  int received =
      usb_control_msg(us->pusb_dev, usb_rcvctrlpipe(us->pusb_dev), US_BBB_GET_MAX_LUN,
                      USB_DIR_IN | USB_TYPE_CLASS | USB_RECIP_INTERFACE, 0, us->ifnum, &highest, 1, kStorageTimeout);
  if (received <= 0 || highest > 15) return 0;
  return std::min(highest, kMostOfTransport);
}

int create_unit(udevice *dev, us_data *us, int lun) {
  char name[10];
  snprintf(name, sizeof name, "lun%d", lun);
  udevice *blk;
  if (int err = blk_create_devicef(dev, "usb_storage_blk", name, UCLASS_USB, usb_max_devs, kBlock, 0, &blk)) return err;
  auto *desc = uclass_plat<blk_desc>(blk);
  desc->target = 0xff;
  desc->lun = u8(lun);
  if (!usb_stor_get_info(us, desc)) return device_unbind(blk);
  usb_max_devs++;
  if (int err = blk_probe_or_unbind(blk)) return err;
  event_dm medium{blk};
  int err = event_notify(EVT_MEDIUM_BOUND, &medium, sizeof medium);
  if (!err) return 0;
  device_remove(blk, DM_REMOVE_NORMAL);
  device_unbind(blk);
  return err;
}

int usb_mass_storage_probe(udevice *dev) {
  auto *us = plat<us_data>(dev);
  if (!usb_storage_probe(usb_device_of(dev), 0, us)) return 0;
  usb_disable_asynch(true);
  int err = 0, highest = usb_get_max_lun(us);
  for (int lun = 0; lun <= highest && !err; lun++) err = create_unit(dev, us, lun);
  usb_disable_asynch(false);
  return err;
}

// --- Blocks ---

bool move_chunk(us_data *us, const blk_desc *desc, scsi_opcode opcode, u32 start, u16 count, void *buffer) {
  scsi_cmd command = make_command(desc, opcode, buffer, u32(count * desc->blksz));
  put<be32>(command, 2, start);
  put<be16>(command, 7, count);
  return run(us, desc, command, 3);
}

ulong move_blocks(udevice *dev, scsi_opcode opcode, lbaint_t start, lbaint_t count, u8 *buffer) {
  constexpr lbaint_t kBeyondCommand = lbaint_t{1} << 32;
  if (!count || start >= kBeyondCommand || count > kBeyondCommand - start) return 0;
  const auto *desc = uclass_plat<blk_desc>(dev);
  auto *us = plat<us_data>(dev->parent);
  if (!knows_medium(us, desc)) return 0;
  if (opcode == SCSI_WRITE10) us->written |= unit_bit(desc);
  lbaint_t largest = std::clamp<lbaint_t>(us->max_xfer_blk * kBlock / desc->blksz, 1, kMostBlocks);

  usb_disable_asynch(true);
  usb_lock_async(us->pusb_dev, true);
  lbaint_t done = 0;
  while (done < count) {
    auto chunk = u16(std::min(count - done, largest));
    if (!move_chunk(us, desc, opcode, u32(start + done), chunk, buffer + done * desc->blksz)) break;
    done += chunk;
  }
  usb_lock_async(us->pusb_dev, false);
  usb_disable_asynch(false);
  return done;
}

ulong usb_stor_read(udevice *dev, lbaint_t start, lbaint_t count, void *buffer) {
  return move_blocks(dev, SCSI_READ10, start, count, static_cast<u8 *>(buffer));
}

ulong usb_stor_write(udevice *dev, lbaint_t start, lbaint_t count, const void *buffer) {
  return move_blocks(dev, SCSI_WRITE10, start, count, static_cast<u8 *>(const_cast<void *>(buffer)));
}

int usb_stor_check_medium(udevice *dev) {
  auto *desc = uclass_plat<blk_desc>(dev);
  auto *us = plat<us_data>(dev->parent);
  if (!usb_is_connected(us->pusb_dev)) return -ENOMEDIUM;
  // A device with a removable medium reports a change when it gets any command.
  if (knows_medium(us, desc) && desc->removable)
    if (int result = us->transport(make_command(desc, SCSI_TST_U_RDY), us)) (void)after_failure(us, desc, result);
  if (knows_medium(us, desc)) return 0;
  return describe_medium(us, desc) ? 1 : -ENOMEDIUM;
}

constexpr blk_ops usb_storage_ops = {
    .read = usb_stor_read, .write = usb_stor_write, .check_medium = usb_stor_check_medium};
constexpr udevice_id usb_mass_storage_ids[] = {{"usb-mass-storage"}, {}};
constexpr usb_device_id mass_storage_id_table[] = {
    {.match_flags = USB_DEVICE_ID_MATCH_INT_CLASS, .bInterfaceClass = USB_CLASS_MASS_STORAGE},
    {},
};

}  // namespace

void usb_stor_reset() { usb_max_devs = 0; }

// Leaves out sticks and card readers: hardly any keeps data in a cache, and some can't cope with the command.
void usb_stor_flush() {
  for (udevice &dev : devices(UCLASS_BLK)) {
    const auto *desc = uclass_plat<blk_desc>(&dev);
    if (desc->uclass_id != UCLASS_USB || !device_active(&dev)) continue;
    auto *us = plat<us_data>(dev.parent);
    const bool may_have_data = us->written & unit_bit(desc) && !desc->removable;
    if (may_have_data && !us->silent_since && usb_is_connected(us->pusb_dev))
      (void)us->transport(make_command(desc, SCSI_SYNC_CACHE), us);  // disks without a cache may reject it
  }
}

int usb_stor_info() {
  int count = 0;
  udevice *blk;
  for (blk_first_device(UCLASS_USB, &blk); blk; blk_next_device(&blk)) {
    const auto *desc = uclass_plat<blk_desc>(blk);
    printf("  Device %d: ", desc->devnum);
    dev_print(desc);
    count++;
  }
  if (count) return 0;
  printf("No storage devices, perhaps not 'usb start'ed..?\n");
  return 1;
}

int usb_stor_scan(int mode) {
  if (mode == 1) printf("       scanning usb for storage devices... ");
  printf("%d Storage Device(s) found\n", usb_max_devs);
  return usb_max_devs ? 0 : -1;
}

UCLASS_DRIVER(usb_mass_storage) = {.name = "usb_mass_storage", .id = UCLASS_MASS_STORAGE};

DRIVER(usb_mass_storage) = {
    .name = "usb_mass_storage",
    .id = UCLASS_MASS_STORAGE,
    .of_match = usb_mass_storage_ids,
    .probe = usb_mass_storage_probe,
    .plat_auto = sizeof(us_data),
};

DRIVER(usb_storage_blk) = {
    .name = "usb_storage_blk",
    .id = UCLASS_BLK,
    .ops = &usb_storage_ops,
};

USB_DEVICE_DRIVER(usb_mass_storage) = {DRIVER_GET(usb_mass_storage), mass_storage_id_table};

}  // namespace tarn
