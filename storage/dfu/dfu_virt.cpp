// Alternates that are not storage: the one-time-programmable words, which can only be read, a power chip that can't be
// updated, and those that a service implements.
#include <algorithm>

#include "common/console/log.h"
#include "common/text/format.h"
#include "drivers/core/device.h"
#include "drivers/misc/misc.h"
#include "drivers/soc/soc.h"
#include "lib/error_codes.h"
#include "storage/dfu/dfu_media.h"

namespace tarn {
namespace {

constexpr int kOtp = 0, kPowerChip = 1;
constexpr u64 kSize = 1024;

int dfu_get_medium_size_virt(dfu_entity *, u64 *size) { return *size = kSize, 0; }

s64 dfu_read_medium_virt(dfu_entity *dfu, u64 offset, ByteSpan buffer) {
  switch (dfu->data.virt.dev_num) {
    case kOtp: {
      udevice *fuses;
      if (int error = get_otp_device(&fuses)) return error;
      return misc_read(fuses, int(kOtpFuses + offset), buffer.data(), int(buffer.size()));
    }
    case kPowerChip: log_err(LOGC_NONE, "PMIC update not supported"); return -EOPNOTSUPP;
    default: return 0;
  }
}

int dfu_write_medium_virt(dfu_entity *, u64, ByteView) { return -EOPNOTSUPP; }

constexpr dfu_medium_ops virtual_ops = {dfu_get_medium_size_virt, dfu_read_medium_virt, dfu_write_medium_virt};

}  // namespace

int dfu_fill_entity_virt(dfu_entity *dfu, const char *devstr, DfuArguments arguments) {
  if (!arguments.empty()) return -EINVAL;
  dfu->dev_type = DFU_DEV_VIRT;
  dfu->layout = DFU_RAW_ADDR;
  dfu->data.virt.dev_num = int(dectoul(devstr, nullptr));
  bool of_service = dfu->data.virt.dev_num >= kFirstServiceDevice;
  dfu->ops = of_service ? dfu_get_service().medium : &virtual_ops;
  return dfu->ops ? 0 : -ENODEV;
}

}  // namespace tarn
