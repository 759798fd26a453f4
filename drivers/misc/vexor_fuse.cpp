// Fuse words of the SoC's OTP controller. The address passed to its device selects either the copy that the hardware
// loaded at reset, or the fuses themselves.
#include "common/text/format.h"
#include "drivers/misc/fuse.h"
#include "drivers/misc/misc.h"
#include "drivers/soc/soc.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

int get_bank(u32 bank, const char *function, udevice **devp) {
  if (bank == 0) return get_otp_device(devp);
  printf("vexor %s: wrong value for bank %i\n", function, bank);
  return -EINVAL;
}

int read_word(u32 bank, u32 address, u32 *val, const char *function) {
  udevice *dev;
  if (int error = get_bank(bank, function, &dev)) return error;
  return misc_read(dev, int(address), val, sizeof(*val)) == sizeof(*val) ? 0 : -EINVAL;
}

int write_word(u32 bank, u32 address, u32 val, const char *function) {
  udevice *dev;
  if (int error = get_bank(bank, function, &dev)) return error;
  return misc_write(dev, int(address), &val, sizeof(val)) == sizeof(val) ? 0 : -EINVAL;
}

// Larger numbers would reach into the next part of the device's address space.
constexpr u32 kMaxWord = 0x0fffffff;
constexpr bool word_exists(u32 word) { return word <= kMaxWord; }

}  // namespace

int fuse_read(u32 bank, u32 word, u32 *val) {
  return word_exists(word) ? read_word(bank, kOtpShadow + word * 4, val, __func__) : -EINVAL;
}
int fuse_sense(u32 bank, u32 word, u32 *val) {
  return word_exists(word) ? read_word(bank, kOtpFuses + word * 4, val, __func__) : -EINVAL;
}
int fuse_prog(u32 bank, u32 word, u32 val) {
  return word_exists(word) ? write_word(bank, kOtpFuses + word * 4, val, __func__) : -EINVAL;
}
int fuse_override(u32 bank, u32 word, u32 val) {
  return word_exists(word) ? write_word(bank, kOtpShadow + word * 4, val, __func__) : -EINVAL;
}

}  // namespace tarn
