// The class of devices that do modular exponentiation for RSA, and the one that does it in software.
#include "drivers/crypto/mod_exp.h"

#include "drivers/core/device.h"
#include "lib/error_codes.h"

namespace tarn {

int rsa_mod_exp(udevice *dev, const u8 *sig, u32 sig_len, const key_prop *node, u8 *out) {
  auto *ops = driver_ops<mod_exp_ops>(dev);
  return ops && ops->mod_exp ? ops->mod_exp(dev, sig, sig_len, node, out) : -ENOSYS;
}

UCLASS_DRIVER(rsa_mod_exp) = {.name = "rsa_mod_exp", .id = UCLASS_MOD_EXP};

static int mod_exp_sw(udevice *, const u8 *sig, u32 sig_len, const key_prop *node, u8 *out) {
  return rsa_mod_exp_sw(sig, sig_len, node, out);
}

static constexpr mod_exp_ops software_ops = {.mod_exp = mod_exp_sw};

DRIVER(mod_exp_sw) = {.name = "mod_exp_sw", .id = UCLASS_MOD_EXP, .ops = &software_ops, .flags = DRVF_PRE_RELOC};
DRIVER_INFO(mod_exp_sw) = {.name = "mod_exp_sw"};

}  // namespace tarn
