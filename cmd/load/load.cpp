// Files that arrive over the console's serial line: as S-Records, or by the Kermit, X-Modem or Y-Modem protocol.
#include <algorithm>
#include <cstring>
#include <optional>

#include "api/application_interface.h"
#include "arch/arm/cpu/armv8/cpu.h"
#include "arch/global_data.h"
#include "arch/image_layout.h"
#include "boot/image.h"
#include "cmd/memory_operand.h"
#include "common/console/console.h"
#include "common/events/event.h"
#include "common/text/format.h"
#include "common/time/timing.h"
#include "drivers/mtd/flash.h"
#include "drivers/serial/serial.h"
#include "env/env.h"
#include "kermit.h"
#include "lib/error_codes.h"
#include "memory_map/lmb.h"
#include "memory_map/ram.h"
#include "received_data.h"
#include "s_record.h"
#include "shell/command.h"
#include "shell/numbers.h"
#include "xyz_modem.h"

namespace tarn {

namespace {

// Receives a file over the console line, stores it in RAM or flash and sets `image_load_addr` and
// "filesize" for later commands. S-Records are text lines that carry their own addresses:
// load_serial reads, decodes and stores them one at a time. The binary protocols share
// load_binary, which checks the address, changes the baud rate if asked, calls the receiver for
// the protocol and changes the rate back. Messages and file data use the same line, so the order
// of printing, draining input and ending the protocol matters throughout.
constexpr int kLongestLine = 516;
// Ctrl-C aborts an S-Record transfer; Escape is the key awaited after returning to the old baud
// rate.
constexpr char kCtrlC = 0x03, kEscape = 0x1b;

// Discards what the sender may still transmit, for at least 100 ms and at most 100 characters.
// Otherwise the shell would take these characters for typed commands.
void drain_input() {
  for (int i = 0; i < 100; ++i) {
    if (tstc()) getchar();
    mdelay(1);
  }
}

// --- S-Records ---

// Returns false if the user aborts.
bool read_line(char (&line)[kLongestLine + 1], bool echo) {
  int length = 0;
  // The array has one more element for the terminator. After 516 characters the line ends even
  // without a line break, and the rest is read as the next line.
  while (length < kLongestLine) {
    char c = getchar();
    if (echo) putc(c);
    // Either character ends a line, so a CR LF pair produces an additional empty line.
    if (c == '\r' || c == '\n') break;
    if (c == '\0' || c == kCtrlC) return false;
    line[length++] = c;
    // If a standalone program has replaced getc() in gd->jt, check for Ctrl-C separately.
    if (gd->jt->getc != getchar && ctrlc()) return false;
  }
  line[length] = '\0';
  return true;
}

// Writes one record to flash or RAM, depending on whether a flash bank contains its address.
// Reports a failure itself, so the caller only has to stop.
bool store_record(const lmb &map, ulong address, const u8 *data, int length) {
  if (addr2info(address)) {
    int error = flash_write(reinterpret_cast<const char *>(data), address, length);
    if (error) flash_perror(error);
    return !error;
  }
  // A record is stored completely or not at all: 0x20 bytes are refused if only 0x10 are free at
  // the address.
  if (ulong(length) > lmb_get_free_size(&map, address)) {
    report_refused(-EACCES, address, ulong(length));
    return false;
  }
  memcpy(reinterpret_cast<void *>(address), data, length);
  return true;
}

void report_records(ulong first, ulong size) {
  mdelay(10);
  // The last address is inclusive: 0x200 bytes from 0x1000 end at 0x11FF. A size of 0 would give
  // an address before the first one, so it is handled separately.
  ulong last = size ? first + size - 1 : first;
  printf("\n## First Load Addr = 0x%08lX\n## Last  Load Addr = 0x%08lX\n", first, last);
  printf("## Total Size      = 0x%08lX = %ld Bytes\n", size, size);
  // The data may be code, so it has to leave the data cache before it is executed.
  if (size) flush_cache(first, size);
  env_set_hex("filesize", size);
}

// Returns the start address given in the file, or nothing if the transfer failed or was aborted.
std::optional<ulong> load_serial(ulong offset, bool echo) {
  lmb map;
  lmb_init_and_reserve(&map, gd->bd, gd->fdt_blob);
  char line[kLongestLine + 1];
  u8 data[SREC_MAXBINLEN];
  // Start values for min and max: the first record replaces both. An `end` of 0 also means that no
  // data has arrived.
  ulong first = ~0ul, end = 0;
  for (int lines = 1; read_line(line, echo); ++lines) {
    int length;
    ulong address;
    int type = srec_decode(line, &length, &address, data);
    // Leaves the loop, so a line that can't be decoded ends the whole transfer as a failure.
    if (type < 0) break;
    switch (type) {
      case SREC_DATA2:
      case SREC_DATA3:
      case SREC_DATA4:
        // An empty record must not extend the range that is reported at the end.
        if (!length) break;
        // The addition is modulo 2^64, so a negative offset works as well: with -0x1000, a record
        // for 0x9000 goes to 0x8000.
        address += offset;
        if (!store_record(map, address, data, length)) return std::nullopt;
        first = std::min(first, address);
        end = std::max(end, address + length);
        break;
      case SREC_END2:
      case SREC_END3:
      case SREC_END4:
        // The size is that of the range including gaps: 0x10 bytes at 0x1000 and 0x10 at 0x2000
        // give 0x1010.
        if (end) report_records(first, end - first);
        else report_records(0, 0);
        return address;
    }
    // Shows progress once per 100 lines, unless the echo already does so.
    if (!echo && lines % 100 == 0) putc('.');
  }
  return std::nullopt;
}

int do_load_serial(const cmd_tbl *, int, int argc, char *const argv[]) {
  const char *echo = env_get("loads_echo");
  Numbers numbers{argc, argv};
  ulong offset = ulong(numbers.distance(1, 16));
  if (numbers.refused()) return CMD_RET_FAILURE;
  printf("## Ready for S-Record download ...\n");
  // Echo is on only if the variable exists and starts with '1'.
  std::optional<ulong> start = load_serial(offset, echo && *echo == '1');
  // Needed after failures, too: the sender doesn't know that we have stopped and goes on
  // transmitting.
  drain_input();
  if (!start) {
    printf("## S-Record download aborted\n");
    return 1;
  }
  printf("## Start Addr      = 0x%08lX\n", *start);
  image_load_addr = *start;
  return 0;
}

// --- Binary protocols ---

void report_size(ulong address, ulong size) {
  // Rounded up so that the flush covers a partly filled last cache line; with lines of 64 bytes,
  // 100 would become 128.
  flush_cache(address, align_up(size, kCacheLine));
  printf("## Total Size      = 0x%08x = %d Bytes\n", uint(size), int(size));
  env_set_hex("filesize", size);
}

// A size of 0 stands for an aborted transfer and for an empty file alike, so both count as
// failure.
bool receive_kermit(ulong address) {
  size_t size = kermit_receive(address);
  drain_input();
  if (size) report_size(address, size);
  return size;
}

// Returns -1 instead of waiting, so that xyzModem_stream_terminate can't block on a silent line.
int getcxmodem() { return tstc() ? getchar() : -1; }

// Copies the stream to memory in blocks of up to 1024 bytes, each directly after the one before.
// store_received checks every block, because the total size isn't used in advance.
bool receive_xyz_modem(ulong address, xyzModem_mode mode) {
  connection_info_t info{.mode = mode};
  int error;
  if (xyzModem_stream_open(&info, &error)) {
    printf("\n%s\n", xyzModem_error(error));
    return false;
  }
  char block[1024];
  ulong size = 0;
  while (int length = xyzModem_stream_read(block, sizeof block, &error)) {
    ulong target = address + size;
    if (int refused = store_received(target, {reinterpret_cast<const u8 *>(block), size_t(length)})) {
      // The protocol is ended before the message is printed, since both use the same line.
      xyzModem_stream_terminate(true, getcxmodem);
      report_refused(refused, target, ulong(length));
      return false;
    }
    size += length;
  }
  // The loop ends with length 0 both at the end of the file and after an error; only `error` tells
  // them apart.
  if (error) {
    // The first argument requests an abort. It is false if the transfer was cancelled, as there is
    // nothing left to abort.
    xyzModem_stream_terminate(error != xyzModem_cancel, getcxmodem);
    printf("\n%s\n", xyzModem_error(error));
    return false;
  }
  announce_file_loaded({"Uart", "", "", reinterpret_cast<void *>(address), size});
  xyzModem_stream_terminate(false, getcxmodem);
  report_size(address, size);
  return true;
}

bool receive_xmodem(ulong address) { return receive_xyz_modem(address, xyzModem_xmodem); }
bool receive_ymodem(ulong address) { return receive_xyz_modem(address, xyzModem_ymodem); }

// Waits for a key at the new rate, because the user has to change that of the terminal, too.
void switch_baudrate(uint baudrate, const char *key_name, char key) {
  printf("## Switch baudrate to %d bps and press %s ...\n", baudrate, key_name);
  mdelay(50);
  // Pending output must leave at the old rate, otherwise the instruction to the user would be
  // garbled.
  flush();
  gd->baudrate = baudrate;
  serial_setbrg();
  mdelay(50);
  // Also discards characters that are garbled while the two sides have different rates.
  while (getchar() != key) {
  }
}

// The common frame of the binary protocols; `receive` stores the data, prints its own errors and
// returns whether it succeeded.
int load_binary(int argc, char *const argv[], const char *protocol, bool (*receive)(ulong address)) {
  Numbers numbers{argc, argv};
  ulong address = numbers.hex(1, env_get_ulong("loadaddr", 16, kTextBase));
  uint console_rate = gd->baudrate, rate = uint(numbers.decimal(2));
  if (numbers.refused()) return CMD_RET_FAILURE;
  // A rate of 0 means no change, so neither switch takes place.
  if (!rate) rate = console_rate;

  // Tests just the start address, before the user begins to send; the receivers check the data
  // itself as it arrives.
  if (!addr2info(address) && !writable_memory_at(address)) {
    report_refused(-EACCES, address, 1);
    return 1;
  }
  if (rate != console_rate) switch_baudrate(rate, "ENTER", '\r');
  printf("## Ready for binary (%s) download to 0x%08lX at %d bps...\n", protocol, address, rate);
  bool received = receive(address);
  if (received) {
    printf("## Start Addr      = 0x%08lX\n", address);
    image_load_addr = address;
  } else {
    image_load_addr = 0;
    printf("## Binary (%s) download aborted\n", protocol);
  }
  // Runs after failures as well, otherwise the console would stay at the transfer's rate.
  if (rate != console_rate) switch_baudrate(console_rate, "ESC", kEscape);
  return received ? 0 : 1;
}

int do_loadb(const cmd_tbl *, int, int argc, char *const argv[]) {
  return load_binary(argc, argv, "kermit", receive_kermit);
}
int do_loadx(const cmd_tbl *, int, int argc, char *const argv[]) {
  return load_binary(argc, argv, "xmodem", receive_xmodem);
}
int do_loady(const cmd_tbl *, int, int argc, char *const argv[]) {
  return load_binary(argc, argv, "ymodem", receive_ymodem);
}

constexpr char kBinaryHelp[] =
    "[ addr [ baud ] ]\n    - load binary file over serial line at address 'addr' with baudrate 'baud'";

}  // namespace

// The offset is hexadecimal and is added to the address of each data record, but not to the start
// address from the end record.
COMMAND(loads) = {
    .name = "loads",
    .maxargs = 2,
    .cmd_rep = cmd_never_repeatable,
    .cmd = do_load_serial,
    .usage = "load S-Record file over serial line",
    .help = "[ off ]\n    - load S-Record file over serial line with offset 'off'",
};

COMMAND(loadb) = {
    .name = "loadb",
    .maxargs = 3,
    .cmd_rep = cmd_never_repeatable,
    .cmd = do_loadb,
    .usage = "load binary file over serial line (kermit mode)",
    .help = kBinaryHelp,
};

COMMAND(loadx) = {
    .name = "loadx",
    .maxargs = 3,
    .cmd_rep = cmd_never_repeatable,
    .cmd = do_loadx,
    .usage = "load binary file over serial line (xmodem mode)",
    .help = kBinaryHelp,
};

COMMAND(loady) = {
    .name = "loady",
    .maxargs = 3,
    .cmd_rep = cmd_never_repeatable,
    .cmd = do_loady,
    .usage = "load binary file over serial line (ymodem mode)",
    .help = kBinaryHelp,
};

}  // namespace tarn
