// Random numbers.
#pragma once

#include "efi/api/types.h"

namespace tarn {

// Lets a caller list the algorithms on offer and fill value with value_length random bytes; a null
// algorithm selects the default one.
struct efi_rng_protocol {
  efi_status_t (*get_info)(efi_rng_protocol *self, size_t *algorithm_list_size, efi_guid_t *algorithm_list);
  efi_status_t (*get_rng)(efi_rng_protocol *self, efi_guid_t *algorithm, size_t value_length, u8 *value);
};

inline constexpr efi_guid_t efi_guid_rng_protocol = "3152bca5-eade-433d-862e-c01cdc291f44"_guid;
inline constexpr efi_guid_t efi_rng_algorithm_raw = "e43176d7-b6e8-4827-b784-7ffdc4b68561"_guid;

}  // namespace tarn
