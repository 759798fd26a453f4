#include "xyz_modem.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "common/console/console.h"
#include "common/hash/checksum.h"
#include "common/text/format.h"
#include "common/time/cyclic.h"
#include "common/time/timing.h"
#include "env/env.h"
#include "lib/text/text.h"

namespace tarn {

namespace {

constexpr u8 SOH = 0x01, STX = 0x02, ETX = 0x03, EOT = 0x04, ACK = 0x06, BSP = 0x08, NAK = 0x15, CAN = 0x18, SUB = 0x1a;
constexpr ulong kCharacterTimeout = 2000, kQuietTime = 100;  // ms
constexpr int kRetries = 20, kRetriesWithCrc = 10, kClosingRetries = 3;

struct {
  u8 pkt[1024];
  const u8 *bufp;
  int len;      // bytes left in the block
  int error;    // an error that has ended the transfer
  int padding;  // SUB characters at the end of the last block: data only if another block follows
  int fill;     // such characters that turned out to be data, delivered before the block
  u8 blk, next_blk;
  int mode;
  bool crc_mode, at_eof;
  bool tx_ack;               // an ACK must be sent before the next header is received
  bool first_xmodem_packet;  // none has arrived yet: the user may still be looking for the file
  ulong initial_time, timeout;
  ulong file_length, read_length;  // file_length: 0 if unknown
} xyz;

bool receive(u8 &character, ulong timeout = kCharacterTimeout) {
  schedule();
  if (!tstc()) {
    ulong start = get_timer(0);
    while (!tstc()) {
      if (get_timer(start) > timeout) return false;
      schedule();
    }
  }
  character = getchar();
  return true;
}

void flush_input() {
  u8 character;
  while (receive(character)) {
  }
}

void ask_for_block() { putc(xyz.crc_mode ? 'C' : NAK); }

bool time_is_up() { return get_timer(xyz.initial_time) > xyz.timeout; }

// Waits for the first character of a block and returns it, or an error.
int find_block_start() {
  int cancels = 0;
  for (bool first = true;; first = false) {
    u8 c;
    // Don't flush the input here: the line is quiet, and flushing would discard a user's Ctrl-C.
    if (!receive(c, 2 * kCharacterTimeout)) {
      mdelay(250);
      return xyzModem_timeout;
    }
    if (c == SOH || c == STX) return c;
    if (c == EOT && first) {
      // A damaged block that has lost its first character can also begin with EOT, but then more characters follow at
      // once.
      if (!receive(c, kQuietTime)) {
        putc(ACK);
        return xyzModem_eof;
      }
      flush_input();
      return xyzModem_frame;
    }
    // Three CAN or ETX in a row are required, because these values also occur in the data of a damaged block.
    cancels = c == CAN || c == ETX ? cancels + 1 : 0;
    if (cancels == 3) return xyzModem_cancel;
  }
}

int get_header() {
  if (xyz.tx_ack) {
    putc(ACK);
    xyz.tx_ack = false;
  }
  int start = find_block_start();
  if (start < 0) return start;

  u8 complement, check_high, check_low = 0;
  int length = start == SOH ? 128 : 1024;
  if (!receive(xyz.blk) || !receive(complement)) return xyzModem_timeout;
  for (int i = 0; i < length; ++i) {
    if (!receive(xyz.pkt[i])) return xyzModem_timeout;
  }
  if (!receive(check_high) || (xyz.crc_mode && !receive(check_low))) return xyzModem_timeout;

  if ((xyz.blk ^ complement) != 0xff) {
    flush_input();
    return xyzModem_frame;
  }
  if (xyz.crc_mode) {
    if (crc16_ccitt(0, xyz.pkt, length) != (check_high << 8 | check_low)) return xyzModem_cksum;
  } else {
    u8 sum = 0;
    for (int i = 0; i < length; ++i) sum += xyz.pkt[i];
    if (sum != check_high) return xyzModem_cksum;
  }
  xyz.bufp = xyz.pkt;
  xyz.len = length;
  return 0;
}

// The first block of a Y-Modem file: its name, a zero byte and perhaps its length.
void read_file_description() {
  Reader in{bytes_at(static_cast<const void *>(xyz.pkt), xyz.len)};
  if (!in.take_string()) return;
  auto length = in.take_string();
  if (!length) return;
  const char *digits = length->data();
  while (*digits == ' ') ++digits;
  char *end;
  ulong value = simple_strtoul(digits, &end, 10);
  if (end != digits && (*end == ' ' || !*end)) xyz.file_length = value;
}

// Receives the closing header, whose empty file name means that no further file follows.
void finish_ymodem() {
  for (int i = 0; i < kClosingRetries; ++i) {
    ask_for_block();
    int status = get_header();
    if (!status || status == xyzModem_cancel) break;
  }
  putc(ACK);
}

// Holds back three or more SUB characters at the end of a block: in the last block, they are padding. If another block
// follows, they are data.
void hold_padding_back() {
  int data = xyz.len;
  while (data && xyz.pkt[data - 1] == SUB) --data;
  int trailing = xyz.len - data;
  if (trailing < 3) trailing = 0;
  xyz.len -= trailing;
  if (xyz.len) xyz.fill = std::exchange(xyz.padding, 0);
  xyz.padding += trailing;
}

void accept_block() {
  ++xyz.next_blk;
  xyz.tx_ack = true;
  if (xyz.mode == xyzModem_xmodem || !xyz.file_length) {
    hold_padding_back();
  } else {
    xyz.len = std::min<ulong>(xyz.len, xyz.file_length - xyz.read_length);
    xyz.read_length += xyz.len;
  }
}

// Fetches the next block or the end of the file.
int next_block() {
  int status = 0;
  for (int attempt = 0; attempt < kRetries;) {
    if (xyz.first_xmodem_packet && time_is_up()) return xyzModem_timeout;
    status = get_header();
    if (!status) {
      if (xyz.mode == xyzModem_xmodem) xyz.first_xmodem_packet = false;
      if (xyz.blk == xyz.next_blk) {
        accept_block();
        return 0;
      }
      xyz.len = 0;
      if (xyz.blk == u8(xyz.next_blk - 1)) {  // the sender has missed our ACK
        putc(ACK);
        ++attempt;
        continue;
      }
      status = xyzModem_sequence;
    }
    if (status == xyzModem_cancel) return status;
    if (status == xyzModem_eof) {
      if (xyz.mode == xyzModem_ymodem) finish_ymodem();
      xyz.len = 0;
      xyz.at_eof = true;
      return 0;
    }
    ask_for_block();
    // Until an X-Modem sender starts, only the overall time-out counts.
    if (!xyz.first_xmodem_packet || status != xyzModem_timeout) ++attempt;
  }
  return status ? status : xyzModem_sequence;
}

}  // namespace

int xyzModem_stream_open(const connection_info_t *info, int *err) {
  memset(&xyz, 0, sizeof xyz);
  xyz.mode = info->mode;
  xyz.crc_mode = true;
  xyz.initial_time = get_timer(0);
  xyz.timeout = env_get_ulong("loadxy_timeout", 10, 90) * 1000;
  xyz.next_blk = 1;
  *err = 0;
  ask_for_block();
  if (xyz.mode == xyzModem_xmodem) {
    xyz.first_xmodem_packet = true;
    return 0;
  }

  int status = 0;
  int crc_retries = kRetriesWithCrc;
  for (int attempt = 1;; ++attempt) {
    if (time_is_up()) break;
    if (attempt % kRetries == 0) {
      crc_retries = kRetriesWithCrc;
      xyz.crc_mode = true;
    }
    status = get_header();
    if (!status) {
      if (xyz.blk == 0) {
        read_file_description();
        putc(ACK);
        ask_for_block();  // the sender waits for both
      }
      xyz.len = 0;
      return 0;
    }
    if (status == xyzModem_cancel) break;
    if (status == xyzModem_timeout) {
      if (--crc_retries <= 0) xyz.crc_mode = false;
      mdelay(500);
      ask_for_block();
    }
  }
  *err = status;
  return -1;
}

int xyzModem_stream_read(char *buf, int size, int *err) {
  int total = 0;
  while (size > 0 && !xyz.at_eof && !xyz.error) {
    if (!xyz.len && !xyz.fill) {
      xyz.error = next_block();
      continue;
    }
    int count = std::min(size, xyz.fill ? xyz.fill : xyz.len);
    if (xyz.fill) {
      memset(buf, SUB, count);
      xyz.fill -= count;
    } else {
      memcpy(buf, xyz.bufp, count);
      xyz.bufp += count;
      xyz.len -= count;
    }
    buf += count;
    size -= count;
    total += count;
  }
  *err = xyz.error;
  return total;
}

void xyzModem_stream_close(int *) {}

void xyzModem_stream_terminate(bool abort, int (*getc)()) {
  if (abort) {
    for (int i = 0; i < 4; ++i) putc(CAN);
    for (int i = 0; i < 4; ++i) putc(BSP);
    flush_input();
    xyz.at_eof = true;
    return;
  }
  while (getc() >= 0) {
  }
  mdelay(250);
}

const char *xyzModem_error(int err) {
  switch (err) {
    case xyzModem_access: return "Can't access file";
    case xyzModem_noZmodem: return "Sorry, zModem not available yet";
    case xyzModem_timeout: return "Timed out";
    case xyzModem_eof: return "End of file";
    case xyzModem_cancel: return "Cancelled";
    case xyzModem_frame: return "Invalid framing";
    case xyzModem_cksum: return "CRC/checksum error";
    case xyzModem_sequence: return "Block sequence error";
    default: return "Unknown error";
  }
}

}  // namespace tarn
