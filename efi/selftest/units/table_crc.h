// The checksums in the headers of tables.
#pragma once

#include "efi/api/types.h"

namespace tarn {

[[nodiscard]] int efi_st_check_crc(efi_table_hdr &header);

}  // namespace tarn
