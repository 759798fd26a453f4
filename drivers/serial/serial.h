// Serial ports: the device class that drives them, and the port that serves as the console.
#pragma once

#include "lib/types.h"

namespace tarn {

struct stdio_dev;
struct udevice;

// Configuration word: parity in bits 0-1, data bits in 2-3, stop bits in 4-5.
enum serial_par : uint { SERIAL_PAR_NONE, SERIAL_PAR_ODD, SERIAL_PAR_EVEN };
enum serial_bits : uint { SERIAL_5_BITS, SERIAL_6_BITS, SERIAL_7_BITS, SERIAL_8_BITS };
enum serial_stop : uint { SERIAL_HALF_STOP, SERIAL_ONE_STOP, SERIAL_ONE_HALF_STOP, SERIAL_TWO_STOP };

constexpr uint serial_config(serial_par parity, serial_bits bits, serial_stop stop) {
  return parity | bits << 2 | stop << 4;
}
constexpr serial_par serial_get_parity(uint config) { return serial_par(config & 3); }
constexpr serial_bits serial_get_bits(uint config) { return serial_bits(config >> 2 & 3); }
constexpr serial_stop serial_get_stop(uint config) { return serial_stop(config >> 4 & 3); }

enum serial_chip_type : int { SERIAL_CHIP_UNKNOWN = -1, SERIAL_CHIP_16550_COMPATIBLE };
enum adr_space_type : int { SERIAL_ADDRESS_SPACE_MEMORY, SERIAL_ADDRESS_SPACE_IO };

struct serial_device_info {
  serial_chip_type type;
  adr_space_type addr_space;
  ulong addr;
  u8 reg_width, reg_offset, reg_shift;
  uint clock;
  uint baudrate;
};

// `getc`, `putc` and `pending` are required. They never wait: -EAGAIN means no character or a busy transmitter.
struct dm_serial_ops {
  int (*setbrg)(udevice *dev, int baudrate);
  int (*getc)(udevice *dev);
  int (*putc)(udevice *dev, char ch);
  int (*puts)(udevice *dev, const char *text, size_t length);
  int (*pending)(udevice *dev, bool input);
  int (*clear)(udevice *dev);
  int (*getconfig)(udevice *dev, uint *config);
  int (*setconfig)(udevice *dev, uint config);
  int (*getinfo)(udevice *dev, serial_device_info *info);
};

struct serial_dev_priv {
  stdio_dev *sdev;
  char *buf;  // ring buffer for received characters; null before relocation
  int rd_ptr, wr_ptr;
};

constexpr uint kUsualBaudrate = 115200;

// The console's port.
[[nodiscard]] int serial_init();
[[nodiscard]] int serial_initialize();
void serial_putc(char ch);
void serial_puts(const char *text);
void serial_flush();
int serial_getc();
int serial_tstc();
void serial_setbrg();
[[nodiscard]] int serial_getinfo(udevice *dev, serial_device_info *info);

}  // namespace tarn
