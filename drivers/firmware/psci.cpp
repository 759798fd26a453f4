// Power control by the secure firmware. The code that makes the calls also serves an operating system started through
// UEFI, so it is in the run-time section and uses nothing outside it.
#include "drivers/firmware/psci.h"

#include <cstring>

#include "arch/arm/cpu/armv8/cpu.h"
#include "arch/arm/cpu/armv8/smccc.h"
#include "devicetree/ofnode.h"
#include "drivers/core/device.h"
#include "drivers/sysreset/sysreset.h"
#include "lib/error_codes.h"

#define RUNTIME_CODE [[gnu::section(".text.efi_runtime")]]
#define RUNTIME_DATA [[gnu::section(".data.efi_runtime")]]

namespace tarn {

RUNTIME_DATA int psci_method = PSCI_CONDUIT_NONE;

RUNTIME_CODE ulong invoke_psci_fn(ulong function_id, ulong arg0, ulong arg1, ulong arg2) {
  arm_smccc_res res;
  if (psci_method == PSCI_CONDUIT_SMC) {
    __arm_smccc_smc(function_id, arg0, arg1, arg2, 0, 0, 0, 0, &res, nullptr);
  } else if (psci_method == PSCI_CONDUIT_HVC) {
    __arm_smccc_hvc(function_id, arg0, arg1, arg2, 0, 0, 0, 0, &res, nullptr);
  } else {
    return -8;
  }
  return res.a0;
}

RUNTIME_CODE void efi_reset_system(efi_reset_type reset_type, efi_status_t reset_status, ulong data_size,
                                   void *reset_data) {
  if (reset_type == EFI_RESET_COLD || reset_type == EFI_RESET_WARM || reset_type == EFI_RESET_PLATFORM_SPECIFIC)
    invoke_psci_fn(PSCI_SYSTEM_RESET, 0, 0, 0);
  else if (reset_type == EFI_RESET_SHUTDOWN) invoke_psci_fn(PSCI_SYSTEM_OFF, 0, 0, 0);
  for (;;) asm volatile("");
}

efi_status_t efi_reset_system_init() {
  do_psci_probe();
  return 0;
}

void do_psci_probe() {
  udevice *dev;
  (void)uclass_get_device_by_name(UCLASS_FIRMWARE, "psci", &dev);  // calls don't need the device if psci_method is set
}

void psci_sys_reset(u32 type) {
  do_psci_probe();
  // These two calls return 32 bits; the upper half of the register is undefined.
  u32 version = u32(invoke_psci_fn(PSCI_VERSION, 0, 0, 0));
  bool has_features = version >> 16 != 0 && s32(version) >= 0;
  if (has_features && type == SYSRESET_WARM &&
      s32(invoke_psci_fn(PSCI_FEATURES, PSCI_SYSTEM_RESET2, 0, 0)) != PSCI_RET_NOT_SUPPORTED)
    invoke_psci_fn(PSCI_SYSTEM_RESET2, 0, 0, 0);  // returns if the firmware refuses, for instance to protect memory
  invoke_psci_fn(PSCI_SYSTEM_RESET, 0, 0, 0);
}

void psci_sys_poweroff() {
  do_psci_probe();
  invoke_psci_fn(PSCI_SYSTEM_OFF, 0, 0, 0);
}

namespace {

int psci_bind(udevice *dev) {
  // The first version of the interface has no reset.
  if (device_is_compatible(dev, "arm,psci-0.2") || device_is_compatible(dev, "arm,psci-1.0"))
    (void)device_bind_driver(dev, "psci-sysreset", "psci-sysreset", nullptr);  // the other functions work without it
  return 0;
}

int psci_probe(udevice *dev) {
  if (current_el() == 3) return -EINVAL;  // we run at the highest level: there is no firmware to call
  const char *method = ofnode_read_string(dev_ofnode(dev), "method");
  if (!method) return -ENXIO;
  if (!strcmp(method, "hvc")) psci_method = PSCI_CONDUIT_HVC;
  else if (!strcmp(method, "smc")) psci_method = PSCI_CONDUIT_SMC;
  else return -EINVAL;
  return 0;
}

constexpr udevice_id psci_of_match[] = {{"arm,psci"}, {"arm,psci-0.2"}, {"arm,psci-1.0"}, {}};

}  // namespace

DRIVER(psci) = {
    .name = "psci",
    .id = UCLASS_FIRMWARE,
    .of_match = psci_of_match,
    .bind = psci_bind,
    .probe = psci_probe,
    .flags = DRVF_PRE_RELOC,
};

}  // namespace tarn
