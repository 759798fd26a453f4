// Checksums. CRC-32 uses the processor's instruction where it has one; the 16-bit ones use tables made at build time.
#include "common/hash/checksum.h"

#include <array>

#include "common/time/cyclic.h"
#include "lib/bytes.h"
#ifdef __ARM_FEATURE_CRC32
#include <arm_acle.h>
#endif

namespace tarn {
namespace {

// Tables for one byte at a time.
constexpr std::array<u16, 256> reflected16 = [] {
  std::array<u16, 256> table{};
  for (uint i = 0; i < 256; ++i) {
    uint crc = i;
    // The lowest bit leaves first. For i = 128, seven steps only shift the bit down to 1, and the
    // eighth turns it into 0xa001.
    for (int bit = 0; bit < 8; ++bit) crc = crc >> 1 ^ (crc & 1 ? 0xa001 : 0);
    table[i] = u16(crc);
  }
  return table;
}();

constexpr std::array<u16, 256> ccitt16 = [] {
  std::array<u16, 256> table{};
  for (uint i = 0; i < 256; ++i) {
    uint crc = i << 8;
    // Here the highest bit leaves first. Bits pushed above bit 15 stay in `crc` but affect
    // nothing, as only bit 15 is tested and u16() cuts them off. For i = 1, seven shifts lead from
    // 0x100 to 0x8000, and the eighth leaves 0x1021.
    for (int bit = 0; bit < 8; ++bit) crc = crc << 1 ^ (crc & 0x8000 ? 0x1021 : 0);
    table[i] = u16(crc);
  }
  return table;
}();

#ifndef __ARM_FEATURE_CRC32
constexpr std::array<u32, 256> reflected32 = [] {
  std::array<u32, 256> table{};
  for (u32 i = 0; i < 256; ++i) {
    u32 crc = i;
    for (int bit = 0; bit < 8; ++bit) crc = crc >> 1 ^ (crc & 1 ? 0xedb88320 : 0);
    table[i] = crc;
  }
  return table;
}();
#endif

}  // namespace

// Both branches must give the same result for the same data; the instruction uses the same
// polynomial as the table.
u32 crc32_no_comp(u32 crc, const void *data, uint length) {
  auto *bytes = static_cast<const u8 *>(data);
#ifdef __ARM_FEATURE_CRC32
  using Word [[gnu::may_alias]] = u64;
  // Single bytes up to an 8-byte boundary keep the word loads below aligned. With 100 bytes from
  // an address ending in 5, this takes 3 bytes, the next loop 64, the one after it four words, and
  // the last loop 1 byte.
  for (; length && ulong(bytes) & 7; --length) crc = __crc32b(crc, *bytes++);
  for (; length >= 64; length -= 64, bytes += 64) {
#pragma GCC unroll 8
    for (int i = 0; i < 8; ++i) crc = __crc32d(crc, reinterpret_cast<const Word *>(bytes)[i]);
  }
  for (; length >= 8; length -= 8, bytes += 8) crc = __crc32d(crc, *reinterpret_cast<const Word *>(bytes));
  for (; length; --length) crc = __crc32b(crc, *bytes++);
#else
  for (; length; --length) crc = crc >> 8 ^ reflected32[(crc ^ *bytes++) & 0xff];
#endif
  return crc;
}

// Complementing the previous result restores the register as the last piece left it, so pieces
// passed one after the other give the CRC of the whole. The first call starts from 0.
u32 crc32(u32 crc, const void *data, uint length) { return ~crc32_no_comp(~crc, data, length); }

u32 crc32_wd(u32 crc, const void *data, uint length, uint chunk_size) {
  in_chunks(static_cast<const u8 *>(data), length, chunk_size,
            [&](const u8 *chunk, uint size) { crc = crc32(crc, chunk, size); });
  return crc;
}

void crc32_wd_buf(const u8 *input, uint length, u8 *output, uint chunk_size) {
  be32 crc = crc32_wd(0, input, length, chunk_size);
  memcpy(output, &crc, sizeof crc);
}

u16 crc16(u16 crc, const void *data, size_t length) {
  for (auto *bytes = static_cast<const u8 *>(data); length; --length) {
    crc = u16(crc >> 8 ^ reflected16[(crc ^ *bytes++) & 0xff]);
  }
  return crc;
}

u16 crc16_ccitt(u16 crc, const void *data, int length) {
  for (auto *bytes = static_cast<const u8 *>(data); length > 0; --length) {
    crc = u16(crc << 8 ^ ccitt16[(crc >> 8 ^ *bytes++) & 0xff]);
  }
  return crc;
}

void crc16_ccitt_wd_buf(const u8 *input, uint length, u8 *output, uint chunk_size) {
  be16 crc = crc16_ccitt(0, input, int(length));
  memcpy(output, &crc, sizeof crc);
}

// Works bit by bit without a table, highest bit first. From 0, a byte of 0x01 gives 0x07. A length
// of zero or less returns `crc` unchanged.
u8 crc8(u8 crc, const void *data, int length) {
  for (auto *bytes = static_cast<const u8 *>(data); length > 0; --length) {
    crc ^= *bytes++;
    for (int bit = 0; bit < 8; ++bit) crc = u8(crc << 1 ^ (crc & 0x80 ? 0x07 : 0));
  }
  return crc;
}

u16 compute_ip_checksum(const void *data, uint length) {
  auto *bytes = static_cast<const u8 *>(data);
  u32 sum = 0;
  // Pairs are read low byte first on any processor. Swapping the bytes of all pairs only swaps
  // those of the sum, so the result is already in stored order. The 32-bit sum has room for 65537
  // pairs of 0xffff.
  for (; length > 1; length -= 2, bytes += 2) sum += u32(bytes[0] | bytes[1] << 8);
  if (length) sum += *bytes;
  // The first fold can carry again: 0x1ffff becomes 0x10000, and the second fold adds that carry
  // to give 1 in the lower half.
  sum = (sum >> 16) + (sum & 0xffff);
  sum += sum >> 16;
  return u16(~sum);
}

// With the stored checksum included, the sum of an intact header folds to 0xffff, whose complement
// is 0.
bool ip_checksum_ok(const void *data, uint length) { return compute_ip_checksum(data, length) == 0; }

u8 table_compute_checksum(const void *data, int length) {
  u8 sum = 0;
  for (auto *bytes = static_cast<const u8 *>(data); length > 0; --length) sum = u8(sum + *bytes++);
  // Bytes that add up to 0xfa give 0x06, as the two make 0x100.
  return u8(-sum);
}

}  // namespace tarn
