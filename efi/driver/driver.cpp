// The Driver Binding protocol, through which ConnectController and DisconnectController call those drivers of the
// loader that serve controllers created by applications.
#include "efi/driver/driver.h"

#include "common/console/log.h"
#include "common/heap/owner.h"
#include "drivers/core/device.h"
#include "efi/core/bracket.h"
#include "efi/core/controller.h"
#include "efi/device_path/device_path.h"
#include "efi/disk/disk.h"
#include "efi/memory/pool_owner.h"

namespace tarn {
namespace {

// Partitions and files are rejected: drivers only serve whole devices.
efi_status_t check_node_type(efi_handle_t handle) {
  const auto *path = efi_interface<efi_device_path>(handle, efi_guid_device_path);
  if (!path) return EFI_SUCCESS;
  // A controller without a device path was accepted above; one whose path has no last node is
  // refused.
  const efi_device_path *last = efi_dp_last_node(path);
  return !last || last->type == DEVICE_PATH_TYPE_MEDIA_DEVICE ? EFI_UNSUPPORTED : EFI_SUCCESS;
}

// Opens a controller's protocol for the driver, and closes it at the end of the scope unless keep() was called.
class Hold {
 public:
  Hold(efi_driver_binding_protocol *self, efi_handle_t controller)
      : protocol_{reinterpret_cast<efi_driver_binding_extended_protocol *>(self)->ops->protocol},
        driver_{self->driver_binding_handle},
        controller_{controller} {
    status_ = efi_open_protocol(controller, protocol_, &interface_, driver_, controller, EFI_OPEN_PROTOCOL_BY_DRIVER);
    // The two statuses that tell of an existing opening reach the caller unchanged. Other failures
    // mean just that this driver can't serve the controller.
    if (status_ != EFI_SUCCESS && status_ != EFI_ACCESS_DENIED && status_ != EFI_ALREADY_STARTED)
      status_ = EFI_UNSUPPORTED;
  }
  // A copy would close the same opening a second time.
  Hold(const Hold &) = delete;
  ~Hold() {
    // After EFI_ALREADY_STARTED, the opening belongs to an earlier start and must stay, so only an
    // opening made by this object is closed.
    if (status_ == EFI_SUCCESS && !kept_) efi_close_protocol(controller_, protocol_, driver_, controller_);
  }

  efi_status_t status() const { return status_; }
  void *interface() const { return interface_; }
  void keep() { kept_ = true; }

 private:
  const efi_guid_t *protocol_;
  efi_handle_t driver_, controller_;
  void *interface_ = nullptr;
  efi_status_t status_;
  bool kept_ = false;
};

efi_status_t efi_uc_supported(efi_driver_binding_protocol *self, efi_handle_t controller, efi_device_path *) {
  if (!efi_search_obj(controller)) return EFI_INVALID_PARAMETER;
  // A controller with a device of the loader is already served, be it by the loader itself or by
  // an earlier start.
  if (controller->dev) return EFI_UNSUPPORTED;
  // Opened only as a test: the destructor closes it again after the result has been computed.
  Hold hold{self, controller};
  return hold.status() == EFI_SUCCESS ? check_node_type(controller) : hold.status();
}

efi_status_t efi_uc_start(efi_driver_binding_protocol *self, efi_handle_t controller, efi_device_path *) {
  auto *binding = reinterpret_cast<efi_driver_binding_extended_protocol *>(self);
  Hold hold{self, controller};
  efi_status_t status = hold.status();
  if (status == EFI_SUCCESS) status = check_node_type(controller);
  if (status == EFI_SUCCESS) status = binding->ops->bind(binding, controller, hold.interface());
  // The opening outlives this call only if the bind succeeded, and it then marks the controller as
  // started until efi_uc_stop closes it. Every earlier failure lets the destructor close it.
  if (status == EFI_SUCCESS) hold.keep();
  return status;
}

efi_status_t disconnect_child(const efi_driver_binding_extended_protocol &binding, efi_handle_t controller,
                              efi_handle_t child) {
  // The child's opening of the controller's protocol goes first, then the protocol that the child
  // itself offers. If closing fails, the child keeps its protocol.
  if (efi_status_t status =
          efi_close_protocol(controller, binding.ops->protocol, binding.bp.driver_binding_handle, child))
    return status;
  auto *interface = efi_interface<void>(child, *binding.ops->child_protocol);
  return efi_uninstall_protocol(child, binding.ops->child_protocol, interface, false);
}

efi_status_t disconnect_children(const efi_driver_binding_extended_protocol &binding, efi_handle_t controller) {
  // The list is a pool buffer of its own, so closing openings in the loop doesn't disturb it.
  // PoolPtr frees it on each way out.
  PoolPtr<efi_open_protocol_info_entry> openings;
  size_t count;
  if (efi_status_t status = efi_open_protocol_information(controller, binding.ops->protocol, openings.out(), &count))
    return status;
  while (count--) {
    // Skips the driver's own opening of the controller, which efi_uc_stop closes last.
    if (!(openings[count].attributes & EFI_OPEN_PROTOCOL_BY_CHILD_CONTROLLER)) continue;
    if (efi_status_t status = disconnect_child(binding, controller, openings[count].controller_handle)) return status;
  }
  return EFI_SUCCESS;
}

// Removes the loader's device, which must not outlive the protocol that it uses.
efi_status_t remove_device(efi_handle_t controller) {
  // Kept in a local variable, because removing the device may clear the handle's link before the
  // unbinding needs the pointer.
  udevice *dev = controller->dev;
  if (!dev) return EFI_SUCCESS;
  if (device_remove(dev, DM_REMOVE_NORMAL)) return EFI_DEVICE_ERROR;
  // The link may be gone already, if a listener for the removal has cut it.
  if (controller->dev) efi_unlink_dev(controller);
  return device_unbind(dev) ? EFI_DEVICE_ERROR : EFI_SUCCESS;
}

efi_status_t efi_uc_stop(efi_driver_binding_protocol *self, efi_handle_t controller, size_t child_count,
                         efi_handle_t *children) {
  auto &binding = *reinterpret_cast<efi_driver_binding_extended_protocol *>(self);
  // Code that waits for a transfer still needs the device.
  if (controller->dev && binding.ops->is_at_work(controller->dev)) return EFI_DEVICE_ERROR;
  // Stops at the first failure; children handled before it stay disconnected.
  for (size_t i = 0; i < child_count; ++i) {
    if (efi_status_t status = disconnect_child(binding, controller, children[i])) return status;
  }
  // A call with children only detaches these. The controller itself is stopped by a call with a
  // count of 0, which DisconnectController makes afterwards.
  if (child_count) return EFI_SUCCESS;
  // The order matters: children depend on the device, and the device uses the protocol, so the
  // protocol is closed last. A failure leaves it open, and the controller still counts as started.
  if (efi_status_t status = disconnect_children(binding, controller)) return status;
  if (efi_status_t status = remove_device(controller)) return status;
  return efi_close_protocol(controller, binding.ops->protocol, self->driver_binding_handle, controller);
}

efi_status_t add_driver(const driver &drv) {
  const auto *ops = static_cast<const efi_driver_ops *>(drv.ops);
  if (!ops->protocol) {
    log_err(LOGC_EFI, "EFI protocol GUID missing for driver '%s'\n", drv.name);
    return EFI_INVALID_PARAMETER;
  }
  auto binding = HeapPtr<efi_driver_binding_extended_protocol>::zeroed();
  efi_handle_t handle;
  // One handle serves as both image and driver binding handle. The version is the highest
  // possible, and by the UEFI rules drivers with higher versions are tried first.
  if (!binding || efi_create_handle(&handle) != EFI_SUCCESS) return EFI_OUT_OF_RESOURCES;
  *binding = {.bp = {.supported = efi_service<efi_uc_supported>,
                     .start = efi_service<efi_uc_start>,
                     .stop = efi_service<efi_uc_stop>,
                     .version = UINT32_MAX,
                     .image_handle = handle,
                     .driver_binding_handle = handle},
              .ops = ops};
  efi_status_t status = efi_add_protocol(handle, &efi_guid_driver_binding_protocol, &binding->bp);
  // Runs once the protocol is installed, with the binding that a driver may hand to its event
  // listeners as their context.
  if (status == EFI_SUCCESS && ops->init) status = ops->init(binding.get());
  // On success the binding must live on, since the handle's protocol points into it.
  if (status == EFI_SUCCESS) binding.release();
  else efi_delete_handle(handle);
  return status;
}

}  // namespace

efi_status_t efi_driver_init() {
  for (const driver &drv : driver_entries()) {
    // The table holds the drivers of all classes; `ops` has the type that add_driver expects only
    // for this class.
    if (drv.id != UCLASS_EFI_LOADER) continue;
    // The first failure ends the start-up of drivers, but those added before it stay installed.
    if (efi_status_t status = add_driver(drv)) {
      log_err(LOGC_EFI, "Failed to add EFI driver %s\n", drv.name);
      return status;
    }
  }
  return EFI_SUCCESS;
}

UCLASS_DRIVER(efi) = {.name = "efi", .id = UCLASS_EFI_LOADER};

}  // namespace tarn
