// Shared by the files that read FIT images.
#pragma once

#include "types.h"

namespace tarn {

// A text property; null also when it does not end within the property.
const char *fit_text(const void *fit, int noffset, const char *property);

// Whose name begins with "hash" or "signature".
bool fit_is_hash_node(const char *name);
bool fit_is_signature_node(const char *name);

}  // namespace tarn
