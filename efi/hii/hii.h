// Strings and keyboard layouts that applications register.
#pragma once

#include "efi/api/hii.h"

namespace tarn {

extern const efi_hii_database_protocol efi_hii_database;
extern const efi_hii_string_protocol efi_hii_string;

}  // namespace tarn
