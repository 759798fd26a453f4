// Signatures of FIT images and their configurations, checked against the keys in the loader's own device tree.
#pragma once

#include "types.h"

namespace tarn {

// Every key that the control tree marks as required must verify. 0 or -1.
int fit_config_verify(const void *fit, int conf_noffset);
int fit_image_verify_required_sigs(const void *fit, int image_noffset, const void *data, size_t size,
                                   const void *key_blob, int *no_sigsp);

// One image signature; a failure leaves its reason in `err_msgp`.
int fit_image_check_sig(const void *fit, int noffset, const void *data, size_t size, const void *key_blob,
                        int required_keynode, const char **err_msgp);

}  // namespace tarn
