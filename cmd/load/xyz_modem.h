// Receives a file by the X-Modem or Y-Modem protocol over the console, as a stream of blocks.
#pragma once

#include "lib/bytes.h"

namespace tarn {

enum xyzModem_mode : int { xyzModem_xmodem = 1, xyzModem_ymodem = 2 };

enum xyzModem_error_code : int {
  xyzModem_access = -1,
  xyzModem_noZmodem = -2,
  xyzModem_timeout = -3,
  xyzModem_eof = -4,
  xyzModem_cancel = -5,
  xyzModem_frame = -6,
  xyzModem_cksum = -7,
  xyzModem_sequence = -8,
};

struct connection_info_t {
  char *filename;
  int mode;
  int chan;
};

// Returns 0, or -1 with the reason in *err.
[[nodiscard]] int xyzModem_stream_open(const connection_info_t *info, int *err);
// Returns the number of bytes read, 0 at the end of the file; *err tells whether the transfer has failed.
[[nodiscard]] int xyzModem_stream_read(char *buf, int size, int *err);
void xyzModem_stream_close(int *err);
// If `abort` is set, tells the sender to stop. Otherwise discards the rest of the input from `getc`.
void xyzModem_stream_terminate(bool abort, int (*getc)());
const char *xyzModem_error(int err);

}  // namespace tarn
