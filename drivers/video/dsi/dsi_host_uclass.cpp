// The class of DSI host controllers.
#include "drivers/core/device.h"
#include "drivers/video/dsi/dsi_host.h"
#include "lib/error_codes.h"

namespace tarn {

// Forwards calls to the controller driver's operations and returns their results, or -ENOSYS for
// an operation that the driver leaves null. The order, dsi_host_init() before dsi_host_enable(),
// is up to the caller.
int dsi_host_init(udevice *dev, mipi_dsi_device *device, display_timing *timings, uint max_data_lanes,
                  const mipi_dsi_phy_ops *phy_ops) {
  const auto *ops = driver_ops<dsi_host_ops>(dev);
  return ops->init ? ops->init(dev, device, timings, max_data_lanes, phy_ops) : -ENOSYS;
}

int dsi_host_enable(udevice *dev) {
  const auto *ops = driver_ops<dsi_host_ops>(dev);
  return ops->enable ? ops->enable(dev) : -ENOSYS;
}

UCLASS_DRIVER(dsi_host) = {.name = "dsi_host", .id = UCLASS_DSI_HOST};

}  // namespace tarn
