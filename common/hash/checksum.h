// Checksums of stored and transmitted data. A CRC takes the previous result, so that data may come in pieces.
#pragma once

#include "lib/types.h"

namespace tarn {

u32 crc32(u32 crc, const void *data, uint length);
// Without the complement before and after.
u32 crc32_no_comp(u32 crc, const void *data, uint length);
// The crc32_wd functions call schedule() after every `chunk_size` bytes. The _buf forms start from 0 and store the
// result big-endian.
u32 crc32_wd(u32 crc, const void *data, uint length, uint chunk_size);
void crc32_wd_buf(const u8 *input, uint length, u8 *output, uint chunk_size);
u16 crc16(u16 crc, const void *data, size_t length);
u16 crc16_ccitt(u16 crc, const void *data, int length);
void crc16_ccitt_wd_buf(const u8 *input, uint length, u8 *output, uint chunk_size);
u8 crc8(u8 crc, const void *data, int length);

// Checksum of an IP or ICMP header, in the byte order in which it is stored.
u16 compute_ip_checksum(const void *data, uint length);
[[nodiscard]] bool ip_checksum_ok(const void *data, uint length);
// The byte that makes the sum of all bytes zero.
u8 table_compute_checksum(const void *data, int length);

}  // namespace tarn
