// Reset and power-off through the secure firmware.
#include "drivers/core/device.h"
#include "drivers/firmware/psci.h"
#include "drivers/sysreset/sysreset.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Passes reset and power-off requests to the secure firmware and reports -EINPROGRESS, which ends
// the search in sysreset_walk().
int psci_sysreset_request(udevice *dev, sysreset_t type) {
  switch (type) {
    case SYSRESET_WARM:
    case SYSRESET_COLD: psci_sys_reset(type); return -EINPROGRESS;
    case SYSRESET_POWER_OFF: psci_sys_poweroff(); return -EINPROGRESS;
    // SYSRESET_POWER ends up here. The error lets sysreset_walk() try other devices, then go on to
    // SYSRESET_POWER_OFF.
    default: return -ENOSYS;
  }
}

int psci_sysreset_get_status(udevice *dev, char *buf, int size) { return -EOPNOTSUPP; }

constexpr sysreset_ops psci_sysreset_ops = {
    .request = psci_sysreset_request,
    .get_status = psci_sysreset_get_status,
};

}  // namespace

DRIVER(psci_sysreset) = {
    .name = "psci-sysreset",
    .id = UCLASS_SYSRESET,
    .ops = &psci_sysreset_ops,
    .flags = DRVF_PRE_RELOC,
};

}  // namespace tarn
