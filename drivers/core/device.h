// Devices and drivers. A device is bound (its record is created) as soon as its node is found. The node is decoded and
// the device probed only when the device is first requested, parents first. Removal and unbinding undo this, children
// first.
#pragma once

#include "common/console/log.h"
#include "devicetree/ofnode_handle.h"
#include "drivers/core/uclass.h"
#include "lib/containers/linker_list.h"
#include "lib/containers/list.h"
#include "lib/types.h"

namespace tarn {

struct udevice_id {
  const char *compatible;
  ulong data;
};

struct driver {
  const char *name;
  uclass_id id;
  const udevice_id *of_match;  // ended by a row without `compatible`
  int (*bind)(udevice *dev);
  int (*probe)(udevice *dev);
  int (*remove)(udevice *dev);
  int (*unbind)(udevice *dev);
  int (*of_to_plat)(udevice *dev);
  int (*child_post_bind)(udevice *dev);
  int (*child_pre_probe)(udevice *dev);
  int (*child_post_remove)(udevice *dev);
  int priv_auto;
  int plat_auto;
  int per_child_auto;
  int per_child_plat_auto;
  const void *ops;
  u32 flags;
};
LINKER_LIST(driver, driver)
#define DRIVER(entry) LINKER_LIST_ENTRY(::tarn::driver, driver, entry)
#define DRIVER_GET(entry) (&driver_entry_##entry)

struct driver_info {
  const char *name;
  const void *plat;
};
LINKER_LIST(driver_info, driver_info)
#define DRIVER_INFO(entry) LINKER_LIST_ENTRY(::tarn::driver_info, driver_info, entry)

enum driver_flags : u32 {
  DRVF_PRE_RELOC = 0x4,     // its devices are also bound before relocation
  DRVF_DMA_PRIV = 0x20,     // private data is allocated for DMA
  DRVF_ACTIVE_DMA = 0x200,  // remove its devices before an operating system starts: their DMA would continue
  DRVF_OS_PREPARE = 0x400,  // remove its devices before an operating system starts, for another reason
  DRVF_VITAL = 0x4000,      // with one of the two flags above: remove its devices last, as others depend on them
};

enum device_flags : u32 {
  DEVF_ACTIVE = 0x1,
  DEVF_OWNS_PLAT = 0x2,
  DEVF_OWNS_PARENT_PLAT = 0x8,
  DEVF_OWNS_UCLASS_PLAT = 0x10,
  DEVF_BOUND = 0x40,
  DEVF_NAME_OWNED = 0x80,
  DEVF_PLAT_DECODED = 0x1000,
  DEVF_PROBE_AFTER_BIND = 0x8000,
};

enum removal_flags : uint {
  DM_REMOVE_NORMAL = 0x1,
  DM_REMOVE_NO_PD = 0x2,
  DM_REMOVE_ACTIVE_DMA = DRVF_ACTIVE_DMA,
  DM_REMOVE_OS_PREPARE = DRVF_OS_PREPARE,
  DM_REMOVE_ACTIVE_ALL = DRVF_ACTIVE_DMA | DRVF_OS_PREPARE,
  DM_REMOVE_NON_VITAL = DRVF_VITAL,
};

struct udevice {
  const tarn::driver *driver;
  const char *name;
  void *plat_;
  void *parent_plat_;
  void *uclass_plat_;
  ulong driver_data;
  udevice *parent;
  void *priv_;
  tarn::uclass *uclass;
  void *uclass_priv_;
  void *parent_priv_;
  list_head uclass_node;
  list_head child_head;
  list_head sibling_node;
  u32 flags_;
  int seq_;
  ofnode node_;
};

// for (udevice &child : children(dev)) ...
inline auto children(const udevice *dev) { return list_range<&udevice::sibling_node>(&dev->child_head); }
inline auto devices(const uclass *uc) { return list_range<&udevice::uclass_node>(&uc->dev_head); }

// for (udevice &dev : devices(UCLASS_GPIO)) ...
list_range<&udevice::uclass_node> devices(uclass_id id);

// The same, but probes each device in turn, and skips those that fail.
class probed_devices {
 public:
  explicit probed_devices(uclass_id id) : id_{id} {}

  struct iterator {
    udevice *dev;
    udevice &operator*() const { return *dev; }
    iterator &operator++() {
      uclass_next_device(&dev);
      return *this;
    }
    bool operator!=(const iterator &other) const { return dev != other.dev; }
  };
  iterator begin() const {
    udevice *first;
    uclass_first_device(id_, &first);
    return {first};
  }
  iterator end() const { return {nullptr}; }

 private:
  uclass_id id_;
};

void *dev_get_plat(const udevice *dev);
void *dev_get_parent_plat(const udevice *dev);
void *dev_get_uclass_plat(const udevice *dev);
void *dev_get_priv(const udevice *dev);
void *dev_get_uclass_priv(const udevice *dev);
void *dev_get_parent_priv(const udevice *dev);
void dev_set_priv(udevice *dev, void *priv);
void dev_set_parent_priv(udevice *dev, void *priv);
void dev_set_uclass_priv(udevice *dev, void *priv);
void dev_set_plat(udevice *dev, void *plat);
void dev_set_parent_plat(udevice *dev, void *plat);
void dev_set_uclass_plat(udevice *dev, void *plat);

// The getters above, for data of a given type: priv<vexa_serial_priv>(dev).
// clang-format off
template <class T>
T *priv(const udevice *dev) { return static_cast<T *>(dev_get_priv(dev)); }
template <class T>
T *plat(const udevice *dev) { return static_cast<T *>(dev_get_plat(dev)); }
template <class T>
T *uclass_priv(const udevice *dev) { return static_cast<T *>(dev_get_uclass_priv(dev)); }
template <class T>
T *uclass_plat(const udevice *dev) { return static_cast<T *>(dev_get_uclass_plat(dev)); }
template <class T>
T *parent_priv(const udevice *dev) { return static_cast<T *>(dev_get_parent_priv(dev)); }
template <class T>
T *parent_plat(const udevice *dev) { return static_cast<T *>(dev_get_parent_plat(dev)); }
// clang-format on

udevice *dev_get_parent(const udevice *dev);
ulong dev_get_driver_data(const udevice *dev);
const void *dev_get_driver_ops(const udevice *dev);
template <class Ops>
const Ops *driver_ops(const udevice *dev) {
  return static_cast<const Ops *>(dev_get_driver_ops(dev));
}
uclass_id device_get_uclass_id(const udevice *dev);
const char *dev_get_uclass_name(const udevice *dev);
inline int dev_seq(const udevice *dev) { return dev->seq_; }
inline ofnode dev_ofnode(const udevice *dev) { return dev->node_; }
inline bool dev_has_ofnode(const udevice *dev) { return ofnode_valid(dev->node_); }
inline bool device_active(const udevice *dev) { return dev->flags_ & DEVF_ACTIVE; }

// Binding.
[[nodiscard]] int device_bind(udevice *parent, const driver *drv, const char *name, void *plat, ofnode node,
                              udevice **devp);
[[nodiscard]] int device_bind_with_driver_data(udevice *parent, const driver *drv, const char *name, ulong driver_data,
                                               ofnode node, udevice **devp);
[[nodiscard]] int device_bind_driver_to_node(udevice *parent, const char *drv_name, const char *dev_name, ofnode node,
                                             udevice **devp);
[[nodiscard]] int device_bind_driver(udevice *parent, const char *drv_name, const char *dev_name, udevice **devp);
[[nodiscard]] int device_bind_by_name(udevice *parent, bool pre_reloc_only, const driver_info *info, udevice **devp);
const driver *lists_driver_lookup_name(const char *name);
const uclass_driver *lists_uclass_lookup(uclass_id id);
[[nodiscard]] int lists_bind_fdt(udevice *parent, ofnode node, udevice **devp, const driver *drv, bool pre_reloc_only);
[[nodiscard]] int lists_bind_drivers(udevice *parent, bool pre_reloc_only);
[[nodiscard]] int device_set_name(udevice *dev, const char *name);
void device_set_name_alloced(udevice *dev);
[[nodiscard]] int device_reparent(udevice *dev, udevice *new_parent);

// Activation and teardown.
[[nodiscard]] int device_of_to_plat(udevice *dev);
[[nodiscard]] int device_probe(udevice *dev);
int device_remove(udevice *dev, uint flags);
int device_unbind(udevice *dev);
void device_free(udevice *dev);
int device_chld_remove(udevice *dev, const driver *drv, uint flags);
int device_chld_unbind(udevice *dev, const driver *drv);
int dm_remove_devices_flags(uint flags);

// Walking the tree.
int device_find_first_child(const udevice *parent, udevice **devp);
int device_find_next_child(udevice **devp);
[[nodiscard]] int device_first_child_err(udevice *parent, udevice **devp);
[[nodiscard]] int device_next_child_err(udevice **devp);
[[nodiscard]] int device_find_first_child_by_uclass(const udevice *parent, uclass_id id, udevice **devp);
[[nodiscard]] int device_find_child_by_namelen(const udevice *parent, const char *name, int len, udevice **devp);
[[nodiscard]] int device_find_child_by_name(const udevice *parent, const char *name, udevice **devp);
bool device_has_active_children(const udevice *dev);
bool device_is_last_sibling(const udevice *dev);
int device_get_decendent_count(const udevice *dev);
bool device_is_compatible(const udevice *dev, const char *compat);
[[nodiscard]] int device_find_global_by_ofnode(ofnode node, udevice **devp);
[[nodiscard]] int device_get_global_by_ofnode(ofnode node, udevice **devp);

// Start-up: the root device and the scans of the control device tree.
udevice *dm_root();
[[nodiscard]] int dm_init(bool of_live);
[[nodiscard]] int dm_scan_plat(bool pre_reloc_only);
[[nodiscard]] int dm_scan_fdt(bool pre_reloc_only);
[[nodiscard]] int dm_extended_scan(bool pre_reloc_only);
[[nodiscard]] int dm_scan_fdt_node(udevice *parent, ofnode parent_node, bool pre_reloc_only);
[[nodiscard]] int dm_scan_fdt_dev(udevice *dev);
int dm_probe_devices(udevice *dev, bool pre_reloc_only);
[[nodiscard]] int dm_init_and_scan(bool pre_reloc_only);
void dm_get_stats(int *device_countp, int *uclass_countp);

// Tags let any code attach pointers to a device: one for each pair of device and tag.
enum dm_tag_t : int {
  DM_TAG_PLAT,
  DM_TAG_PARENT_PLAT,
  DM_TAG_UC_PLAT,
  DM_TAG_PRIV,
  DM_TAG_PARENT_PRIV,
  DM_TAG_UC_PRIV,
  DM_TAG_DRIVER_DATA,
  DM_TAG_ATTACH_COUNT,
  DM_TAG_EFI = DM_TAG_ATTACH_COUNT,
  DM_TAG_COUNT,
};
[[nodiscard]] int dev_tag_set_ptr(udevice *dev, dm_tag_t tag, void *ptr);
[[nodiscard]] int dev_tag_get_ptr(udevice *dev, dm_tag_t tag, void **ptrp);
int dev_tag_del(udevice *dev, dm_tag_t tag);

// Messages about one device begin with the names of its driver and of the device.
#define dev_message(dev, level, format, ...)                                                   \
  log_message(::tarn::device_get_uclass_id(dev), level, "%s %s: " format, (dev)->driver->name, \
              (dev)->name __VA_OPT__(, ) __VA_ARGS__)
#define dev_crit(dev, ...) dev_message(dev, ::tarn::LOGL_CRIT, __VA_ARGS__)
#define dev_err(dev, ...) dev_message(dev, ::tarn::LOGL_ERR, __VA_ARGS__)
#define dev_warn(dev, ...) dev_message(dev, ::tarn::LOGL_WARNING, __VA_ARGS__)
#define dev_notice(dev, ...) dev_message(dev, ::tarn::LOGL_NOTICE, __VA_ARGS__)
#define dev_info(dev, ...) dev_message(dev, ::tarn::LOGL_INFO, __VA_ARGS__)
#define dev_dbg(dev, ...) ((void)(false && dev_message(dev, ::tarn::LOGL_DEBUG, __VA_ARGS__)))

}  // namespace tarn
