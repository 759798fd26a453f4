// The central functions of the SHA digests: each adds whole 64-byte blocks to a state. Those that use special
// instructions of the processor are several times as fast as the plain ones, and give the same results.
#pragma once

#include "lib/types.h"

namespace tarn {

using sha_block_function = void(u32 *state, const u8 *blocks, size_t count);

sha_block_function sha1_blocks_plain, sha256_blocks_plain;
#ifdef __aarch64__
sha_block_function sha1_blocks_armv8, sha256_blocks_armv8;
#endif

// Return the fastest function for this processor.
sha_block_function *sha1_blocks();
sha_block_function *sha256_blocks();

extern const u32 sha256_constants[64];

}  // namespace tarn
