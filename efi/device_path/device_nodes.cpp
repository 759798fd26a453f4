// Device paths of the loader's devices and partitions: a node for each device, starting at the root.
#include <cstring>

#include "common/console/log.h"
#include "drivers/block/partitions/part.h"
#include "drivers/core/device.h"
#include "drivers/mmc/mmc.h"
#include "drivers/net/eth.h"
#include "drivers/usb/host/usb_host.h"
#include "efi/device_path/device_path.h"
#include "efi/device_path/path_writer.h"
#include "lib/text/uuid.h"
#include "net/eth_current.h"

namespace tarn {
namespace {

// The node of a device for which the standard defines no node type.
struct LoaderDevice {
  efi_device_path dp;
  efi_guid_t guid;
  le32 device_class, number;
};
// The struct is stored in the path as it is, so padding would change the format: 4 bytes of
// header, 16 of GUID and twice 4 of numbers.
static_assert(sizeof(LoaderDevice) == 28);

// Device class and number together tell apart the devices that share this vendor node and GUID.
void add_loader_device(PathWriter &path, u32 device_class, int number) {
  path.node(DEVICE_PATH_TYPE_HARDWARE_DEVICE, DEVICE_PATH_SUB_TYPE_VENDOR,
            LoaderDevice{{}, efi_q_tarn_guid, device_class, u32(number)});
}

void add_network_device(PathWriter &path, const udevice *dev) {
  efi_device_path_mac_addr node{.if_type = 1};
  memcpy(node.mac.mac_addr, plat<eth_pdata>(dev)->enetaddr, ARP_HLEN);
  path.node(DEVICE_PATH_TYPE_MESSAGING_DEVICE, DEVICE_PATH_SUB_TYPE_MSG_MAC_ADDR, node);
}

// The node's type depends on the card in the slot; without a card, the slot is treated as eMMC.
void add_card(PathWriter &path, const udevice *dev, int card_number) {
  udevice *block;
  // Any failure to find the block device leaves `card` null, so `block` is used only when it was
  // set.
  mmc *card = blk_find_device(UCLASS_MMC, card_number, &block) ? nullptr : mmc_get_mmc_dev(dev_get_parent(block));
  path.node(DEVICE_PATH_TYPE_MESSAGING_DEVICE,
            card && is_sd(card) ? DEVICE_PATH_SUB_TYPE_MSG_SD : DEVICE_PATH_SUB_TYPE_MSG_MMC,
            efi_device_path_sd_mmc_path{{}, u8(dev_seq(dev))});
}

void add_usb_device(PathWriter &path, const udevice *dev) {
  // Only a device below a hub gets its port number; one directly below a controller gets 0.
  bool below_hub = device_get_uclass_id(dev_get_parent(dev)) == UCLASS_USB_HUB;
  path.node(DEVICE_PATH_TYPE_MESSAGING_DEVICE, DEVICE_PATH_SUB_TYPE_MSG_USB,
            efi_device_path_usb{{}, u8(below_hub ? usb_device_of(dev)->portnr : 0), 0});
}

void add_block_device(PathWriter &path, const udevice *dev) {
  const auto *desc = uclass_plat<blk_desc>(dev);
  // The parent decides the node: a logical unit for USB storage, a card for MMC, and the loader's
  // own node for the rest.
  switch (device_get_uclass_id(dev_get_parent(dev))) {
    case UCLASS_MASS_STORAGE:
      return path.node(DEVICE_PATH_TYPE_HARDWARE_DEVICE, DEVICE_PATH_SUB_TYPE_CONTROLLER,
                       efi_device_path_controller{{}, desc->lun});
    case UCLASS_MMC: return add_card(path, dev, desc->devnum);
    // Puts the kind of block device in the upper 16 bits, so that devices of different kinds with
    // the same number get different nodes.
    default: return add_loader_device(path, u32(UCLASS_BLK) | u32(desc->uclass_id) << 16, desc->devnum);
  }
}

// The number of the card in a controller's slot, or -1.
int card_of(const udevice *controller) {
  udevice *block;
  return blk_find_from_parent(const_cast<udevice *>(controller), &block) ? -1 : uclass_plat<blk_desc>(block)->devnum;
}

// Adds the parents' nodes first by recursion, so the path runs from the root down to `dev`. A USB
// stick behind a hub, for example, ends with the hub's USB node, the stick's USB node and a
// controller node with its logical unit. A null device, or one without a driver, adds nothing.
void dp_fill(PathWriter &path, const udevice *dev) {
  if (!dev || !dev->driver) return;
  const uclass_id id = device_get_uclass_id(dev);
  // The root ends the recursion but still gets a node of its own, through the default case below.
  if (id != UCLASS_ROOT) dp_fill(path, dev_get_parent(dev));
  switch (id) {
    case UCLASS_ETH: return add_network_device(path, dev);
    case UCLASS_BLK: return add_block_device(path, dev);
    case UCLASS_MMC: return add_card(path, dev, card_of(dev));
    case UCLASS_MASS_STORAGE:
    case UCLASS_USB_HUB: return add_usb_device(path, dev);
    default: return add_loader_device(path, u32(id), dev_seq(dev));
  }
}

// An MBR signature belongs to the whole disk and comes from `desc`; a GUID belongs to the
// partition and comes from `info`. Any other type leaves the signature zero.
void add_signature(const blk_desc &desc, int part, const disk_partition &info, efi_device_path_hard_drive_path &node) {
  node.signature_type = u8(desc.sig_type);
  if (desc.sig_type == SIG_TYPE_MBR) {
    memcpy(node.partition_signature, &desc.mbr_sig, sizeof desc.mbr_sig);
  } else if (desc.sig_type == SIG_TYPE_GUID &&
             uuid_str_to_bin(info.uuid, node.partition_signature, UUID_STR_FORMAT_GUID)) {
    log_warning(LOGC_EFI, "Partition %d: invalid GUID %s\n", part, info.uuid);
  }
}

void dp_part_node(PathWriter &path, blk_desc *desc, int part) {
  disk_partition info;
  // A partition that can't be read adds no node, and the caller isn't told.
  if (part_get_info(desc, part, &info)) return;
  if (desc->part_type == PART_TYPE_ISO)
    return path.node(DEVICE_PATH_TYPE_MEDIA_DEVICE, DEVICE_PATH_SUB_TYPE_CDROM_PATH,
                     efi_device_path_cdrom_path{{}, u32(part), info.start, info.size});
  // Despite its name, partition_end receives the partition's size, which is what the UEFI standard
  // has in this place.
  efi_device_path_hard_drive_path node{
      .partition_number = u32(part),
      .partition_start = info.start,
      .partition_end = info.size,
      .partmap_type = desc->part_type == PART_TYPE_EFI ? PARTMAP_TYPE_GPT : PARTMAP_TYPE_MBR};
  add_signature(*desc, part, info, node);
  path.node(DEVICE_PATH_TYPE_MEDIA_DEVICE, DEVICE_PATH_SUB_TYPE_HARD_DRIVE_PATH, node);
}

}  // namespace

efi_device_path *efi_dp_from_part(blk_desc *desc, int part) {
  return make_path([&](PathWriter &path) {
    dp_fill(path, desc->bdev);
    // Partition 0 stands for the whole device, whose path ends with the device's own node.
    if (part) dp_part_node(path, desc, part);
    path.end();
  });
}

// Gives the partition's node alone, without the device's nodes before it and without a call to
// end().
efi_device_path *efi_dp_part_node(blk_desc *desc, int part) {
  return make_path([&](PathWriter &path) { dp_part_node(path, desc, part); });
}

efi_device_path *efi_dp_from_eth() {
  udevice *dev = eth_get_dev();
  return make_path([&](PathWriter &path) {
    // Without a current network device, dp_fill adds nothing and the path consists of its end
    // alone.
    dp_fill(path, dev);
    path.end();
  });
}

efi_device_path *efi_dp_from_uart() {
  return make_path([&](PathWriter &path) {
    // The UART node goes directly below the root, whichever device the console really uses.
    dp_fill(path, dm_root());
    path.node(DEVICE_PATH_TYPE_MESSAGING_DEVICE, DEVICE_PATH_SUB_TYPE_MSG_UART, efi_device_path_uart{});
    path.end();
  });
}

}  // namespace tarn
