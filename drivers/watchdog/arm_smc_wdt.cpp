// A watchdog that belongs to the secure firmware and is operated through calls to it.
#include "arch/arm/cpu/armv8/smccc.h"
#include "common/console/log.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "drivers/watchdog/watchdog.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

enum smcwd_call_id : ulong {
  SMCWD_INIT,
  SMCWD_SET_TIMEOUT,
  SMCWD_ENABLE,
  SMCWD_PET,
  SMCWD_GET_TIMELEFT,
};

constexpr u32 kDefaultFunction = 0x82003d06;

struct smcwd_priv_data {
  u32 smc_id;
  uint min_timeout, max_timeout;  // seconds
};

int smcwd_call(udevice *dev, smcwd_call_id call, ulong arg = 0, arm_smccc_res *res = nullptr) {
  arm_smccc_res local;
  if (!res) res = &local;
  __arm_smccc_smc(priv<smcwd_priv_data>(dev)->smc_id, call, arg, 0, 0, 0, 0, 0, res, nullptr);
  switch (s32(res->a0)) {
    case 0: return 0;
    case -1: return -ENODEV;
    case -2: return -EINVAL;
    case -8: return -ENODATA;
    default: return -EIO;
  }
}

int smcwd_reset(udevice *dev) { return smcwd_call(dev, SMCWD_PET); }
int smcwd_stop(udevice *dev) { return smcwd_call(dev, SMCWD_ENABLE, 0); }

int smcwd_start(udevice *dev, u64 timeout_ms, ulong flags) {
  auto data = priv<smcwd_priv_data>(dev);
  u64 seconds = timeout_ms / 1000;
  if (seconds < data->min_timeout || seconds > data->max_timeout) {
    dev_err(dev, "Timeout value not supported\n");
    return -EINVAL;
  }
  if (int error = smcwd_call(dev, SMCWD_SET_TIMEOUT, seconds)) {
    dev_err(dev, "Timeout out configuration failed\n");
    return error;
  }
  return smcwd_call(dev, SMCWD_ENABLE, 1);
}

int smcwd_probe(udevice *dev) {
  auto data = priv<smcwd_priv_data>(dev);
  data->smc_id = dev_read_u32_default(dev, "arm,smc-id", kDefaultFunction);
  arm_smccc_res limits;
  if (int error = smcwd_call(dev, SMCWD_INIT, 0, &limits)) {
    dev_err(dev, "Init failed %i\n", error);
    return error;
  }
  data->min_timeout = limits.a1;
  data->max_timeout = limits.a2;
  bool running = !smcwd_call(dev, SMCWD_GET_TIMELEFT);
  if (running) wdt_set_force_autostart(dev);
  return 0;
}

constexpr wdt_ops smcwd_ops = {.start = smcwd_start, .stop = smcwd_stop, .reset = smcwd_reset};

constexpr udevice_id smcwd_match[] = {{"arm,smc-wdt"}, {}};

}  // namespace

DRIVER(smcwd) = {
    .name = "smcwd",
    .id = UCLASS_WDT,
    .of_match = smcwd_match,
    .probe = smcwd_probe,
    .priv_auto = sizeof(smcwd_priv_data),
    .ops = &smcwd_ops,
};

}  // namespace tarn
