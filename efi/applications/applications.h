// The UEFI programs that the loader carries in itself.
#pragma once

#include <span>

#include "efi/api/types.h"

namespace tarn {

std::span<u8> efi_hello_world();

}  // namespace tarn
