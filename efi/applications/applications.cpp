// The UEFI programs that the loader carries in itself.
#include "efi/applications/applications.h"

extern "C" {
[[gnu::visibility("hidden")]] extern tarn::u8 __efi_helloworld_begin[], __efi_helloworld_end[];
}

namespace tarn {

std::span<u8> efi_hello_world() { return {__efi_helloworld_begin, __efi_helloworld_end}; }

}  // namespace tarn
