/*
 * Compares the CRC and sum functions with known results, computed at once, in continued pieces and
 * with the watchdog served in between, and flips every bit of an IP header to see that its
 * checksum notices.
 */
#include "common/hash/checksum.h"

#include <cstring>

#include <gtest/gtest.h>

#include "watchdog_counter.h"

namespace tarn {
namespace {

const u8 digits[] = "123456789";

TEST(Checksum, PublishedCheckValues) {
  EXPECT_EQ(crc32(0, digits, 9), 0xcbf43926u);
  EXPECT_EQ(crc32(crc32(0, digits, 4), digits + 4, 5), 0xcbf43926u);
  EXPECT_EQ(crc32(0, digits, 0), 0u);
  EXPECT_EQ(crc16(0, digits, 9), 0xbb3d);
  EXPECT_EQ(crc16_ccitt(0, digits, 9), 0x31c3);
  EXPECT_EQ(crc16_ccitt(0xffff, digits, 9), 0x29b1);
  EXPECT_EQ(crc8(0, digits, 9), 0xf4);
}

TEST(Checksum, InPiecesWithTheWatchdogServed) {
  WatchdogCounter watchdog;
  EXPECT_EQ(crc32_wd(0, digits, 9, 4), 0xcbf43926u);
  // Nine bytes in pieces of four are 4 + 4 + 1, so three calls.
  EXPECT_EQ(watchdog.calls, 3);
  EXPECT_EQ(crc32_wd(0, digits, 9, 0), 0xcbf43926u);
  u8 output[4];
  crc32_wd_buf(digits, 9, output, 1);
  EXPECT_EQ(memcmp(output, "\xcb\xf4\x39\x26", 4), 0);
  crc16_ccitt_wd_buf(digits, 9, output, 1);
  EXPECT_EQ(memcmp(output, "\x31\xc3", 2), 0);
}

TEST(Checksum, DamagedHeadersAreRefused) {
  u8 header[] = {0x45, 0x00, 0x00, 0x73, 0x00, 0x00, 0x40, 0x00, 0x40, 0x11,
                 0xb8, 0x61, 0xc0, 0xa8, 0x00, 0x01, 0xc0, 0xa8, 0x00, 0xc7};
  EXPECT_TRUE(ip_checksum_ok(header, sizeof header));
  for (size_t bit = 0; bit < sizeof header * 8; ++bit) {
    header[bit / 8] ^= u8(1 << bit % 8);
    EXPECT_FALSE(ip_checksum_ok(header, sizeof header)) << bit;
    header[bit / 8] ^= u8(1 << bit % 8);
  }
  // Bytes pair up with the low one first, and an odd last byte counts as if a zero followed.
  EXPECT_EQ(compute_ip_checksum("\1\2\3", 3), u16(~(0x0201 + 0x0003)));
  u8 table[] = {1, 2, 250};
  // The checksum brings the sum to a multiple of 256: 1 + 2 + 250 + 3 = 256.
  EXPECT_EQ(table_compute_checksum(table, 3), 3);
}

}  // namespace
}  // namespace tarn
