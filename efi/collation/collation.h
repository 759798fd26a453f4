// Comparing strings, matching file name patterns and converting FAT names, for applications.
#pragma once

#include "efi/api/unicode_collation.h"

namespace tarn {

extern const efi_unicode_collation_protocol efi_unicode_collation_protocol2;

}  // namespace tarn
