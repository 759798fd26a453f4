// The cores of the SHA digests: each takes whole 64-byte blocks into a state. Where the processor has instructions for
// them, those are several times as fast as plain code and give the same results.
#pragma once

#include "lib/types.h"

namespace tarn {

using sha_block_function = void(u32 *state, const u8 *blocks, size_t count);

sha_block_function sha1_blocks_plain, sha256_blocks_plain;
#ifdef __aarch64__
sha_block_function sha1_blocks_armv8, sha256_blocks_armv8;
#endif

// The best one for the processor that runs this.
sha_block_function *sha1_blocks();
sha_block_function *sha256_blocks();

extern const u32 sha256_constants[64];

}  // namespace tarn
