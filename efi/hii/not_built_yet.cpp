// Stands in for this folder until it is built: there is no such protocol.
#include "efi/hii/hii.h"

namespace tarn {

constinit const efi_hii_database_protocol efi_hii_database = {};
constinit const efi_hii_string_protocol efi_hii_string = {};

}  // namespace tarn
