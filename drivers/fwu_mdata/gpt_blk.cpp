// Firmware-update metadata in two partitions that have a type GUID for this purpose: the first contains the primary
// copy, the second the backup copy.
#include <cstring>

#include "common/dma/dma.h"
#include "common/text/format.h"
#include "devicetree/ofnode.h"
#include "drivers/block/blk.h"
#include "drivers/block/partitions/part.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "drivers/fwu_mdata/fwu_mdata.h"
#include "lib/bytes.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr char kMetadataType[] = "8a7a84a0-8387-40f6-ab41-a8b9a5a60d23";

struct fwu_mdata_gpt_blk_priv {
  udevice *blk_dev;
  int parts[2];  // partition numbers, 0: not known yet
};

int gpt_get_mdata_partitions(fwu_mdata_gpt_blk_priv *priv, blk_desc *desc) {
  if (priv->parts[1]) return 0;
  int found[2], count = 0;
  int error = for_each_partition(desc, [&](int part, const disk_partition &info) {
    if (!strcmp(info.type_guid, kMetadataType)) found[count++] = part;
    return count < 2;
  });
  if (count != 2) return error ? error : -EINVAL;
  memcpy(priv->parts, found, sizeof found);
  return 0;
}

// Finds the blocks that contain `size` bytes of the copy.
int find_blocks(udevice *dev, bool primary, u32 size, blk_desc **desc, disk_partition *info, lbaint_t *count) {
  auto *priv = tarn::priv<fwu_mdata_gpt_blk_priv>(dev);
  *desc = uclass_plat<blk_desc>(priv->blk_dev);
  if (gpt_get_mdata_partitions(priv, *desc)) return -ENOENT;
  if (part_get_info(*desc, priv->parts[primary ? 0 : 1], info) || strcmp(info->type_guid, kMetadataType)) {
    printf("Unable to get the FWU metadata partition\n");
    return -ENOENT;
  }
  *count = (u64{size} + info->blksz - 1) / info->blksz;
  return *count > info->size ? -ERANGE : 0;
}

// Transfers whole blocks through a buffer. Its first `size` bytes are the metadata; when writing, the rest is zero.
template <class Transfer>
int transfer_mdata(udevice *dev, bool primary, u32 size, Transfer transfer) {
  blk_desc *desc;
  disk_partition info;
  lbaint_t count;
  if (int error = find_blocks(dev, primary, size, &desc, &info, &count)) return error;
  auto blocks = dma_zeroed(count * info.blksz);
  if (!blocks) return -ENOMEM;
  return transfer(desc, info.start, count, blocks.get()) == count ? 0 : -EIO;
}

int fwu_gpt_read_mdata(udevice *dev, void *mdata, bool primary, u32 size) {
  return transfer_mdata(dev, primary, size, [&](blk_desc *desc, lbaint_t start, lbaint_t count, u8 *blocks) {
    lbaint_t done = blk_dread(desc, start, count, blocks);
    if (done == count) memcpy(mdata, blocks, size);
    return done;
  });
}

int fwu_gpt_write_mdata(udevice *dev, const void *mdata, bool primary, u32 size) {
  return transfer_mdata(dev, primary, size, [&](blk_desc *desc, lbaint_t start, lbaint_t count, u8 *blocks) {
    memcpy(blocks, mdata, size);
    return blk_dwrite(desc, start, count, blocks);
  });
}

// The board code sets "fwu-mdata-store" to the path of the boot device. In a device tree, it may also be a phandle.
int fwu_mdata_gpt_blk_probe(udevice *dev) {
  int length;
  const void *store = dev_read_prop(dev, "fwu-mdata-store", &length);
  if (!store || length < int(sizeof(be32))) return -ENOENT;
  ofnode node = length == sizeof(be32) ? ofnode_get_by_phandle(*static_cast<const be32 *>(store))
                                       : ofnode_path(static_cast<const char *>(store));
  udevice *controller;
  if (int error = device_get_global_by_ofnode(node, &controller)) return error;
  return blk_get_from_parent(controller, &tarn::priv<fwu_mdata_gpt_blk_priv>(dev)->blk_dev);
}

constexpr udevice_id kIds[] = {{"q-tarn,fwu-mdata-gpt"}, {}};
constexpr fwu_mdata_ops kOps{.read_mdata = fwu_gpt_read_mdata, .write_mdata = fwu_gpt_write_mdata};

}  // namespace

DRIVER(fwu_mdata_gpt_blk) = {
    .name = "fwu-mdata-gpt-blk",
    .id = UCLASS_FWU_MDATA,
    .of_match = kIds,
    .probe = fwu_mdata_gpt_blk_probe,
    .priv_auto = sizeof(fwu_mdata_gpt_blk_priv),
    .ops = &kOps,
};

}  // namespace tarn
