// Device tags: pointers that other parts of the loader attach to a device without involving its driver.
#include "arch/global_data.h"
#include "common/heap/owner.h"
#include "drivers/core/device.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

struct dmtag_node {
  list_head sibling;
  udevice *dev;
  dm_tag_t tag;
  union {
    void *ptr;
    ulong val;
  };
};

bool valid(const udevice *dev, dm_tag_t tag) { return dev && tag >= 0 && tag < DM_TAG_COUNT; }

dmtag_node *find_tag(const udevice *dev, dm_tag_t tag) {
  for (dmtag_node &node : list_range<&dmtag_node::sibling>(&gd->dmtag_list))
    if (node.dev == dev && node.tag == tag) return &node;
  return nullptr;
}

}  // namespace

int dev_tag_set_ptr(udevice *dev, dm_tag_t tag, void *ptr) {
  if (!valid(dev, tag)) return -EINVAL;
  if (find_tag(dev, tag)) return -EEXIST;
  auto node = HeapPtr<dmtag_node>::zeroed();
  if (!node) return -ENOMEM;
  node->dev = dev;
  node->tag = tag;
  node->ptr = ptr;
  list_add_tail(&node.release()->sibling, &gd->dmtag_list);
  return 0;
}

int dev_tag_get_ptr(udevice *dev, dm_tag_t tag, void **ptrp) {
  if (!valid(dev, tag)) return -EINVAL;
  const dmtag_node *node = find_tag(dev, tag);
  if (!node) return -ENOENT;
  *ptrp = node->ptr;
  return 0;
}

int dev_tag_del(udevice *dev, dm_tag_t tag) {
  if (!valid(dev, tag)) return -EINVAL;
  dmtag_node *node = find_tag(dev, tag);
  if (!node) return -ENOENT;
  list_del(&node->sibling);
  free(node);
  return 0;
}

}  // namespace tarn
