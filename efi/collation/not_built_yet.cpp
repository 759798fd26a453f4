// Stands in for this folder until it is built: there is no such protocol.
#include "efi/collation/collation.h"

namespace tarn {

constinit const efi_unicode_collation_protocol efi_unicode_collation_protocol2 = {};

}  // namespace tarn
