// The "sspi" command: sends bits to any chip select and shows the reply.
#include <algorithm>
#include <cstring>
#include <string_view>

#include "common/console/console.h"
#include "common/text/format.h"
#include "drivers/core/device.h"
#include "drivers/spi/spi.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {
namespace {

constexpr uint kMostBits = 256;

// Kept, because a repeated command sends the same bits again.
constinit struct {
  uint bus, cs, mode, frequency = 1000000, bits;
  u8 out[kMostBits / 8];
} request{};

// "[<bus>:]<cs>[.<mode>][@<freq>]"
bool parse_target(const char *text) {
  NumberParts in{text};
  auto take_number = [&] {
    u32 number;
    in.take(10, &number);  // sets 0 if there are no digits
    return number;
  };
  request.bus = 0;
  request.cs = take_number();
  if (in.take(':')) {
    request.bus = request.cs;
    request.cs = take_number();
  }
  if (in.take('.')) request.mode = take_number();
  if (in.take('@')) request.frequency = take_number();
  return in.at_end();
}

bool parse_bytes(const char *digits) {
  constexpr std::string_view kDigits = "0123456789abcdef";
  memset(request.out, 0, sizeof request.out);
  for (size_t i = 0; !at_line_end(&digits[i]); i++) {
    size_t value = kDigits.find(digits[i] >= 'A' && digits[i] <= 'F' ? char(digits[i] + 'a' - 'A') : digits[i]);
    if (value == kDigits.npos) {
      printf("Hex conversion error on %c\n", digits[i]);
      return false;
    }
    if (i / 2 < sizeof request.out) request.out[i / 2] |= value << (i % 2 ? 0 : 4);
  }
  return true;
}

// Saves the settings that the chip's own driver uses; the destructor restores them.
class KeptSettings {
 public:
  KeptSettings() {
    udevice *bus, *dev;
    if (spi_find_bus_and_cs(request.bus, request.cs, &bus, &dev) || device_probe(dev)) return;
    slave_ = parent_priv<spi_slave>(dev);
    max_hz_ = slave_->max_hz;
    mode_ = slave_->mode;
  }
  KeptSettings(const KeptSettings &) = delete;
  ~KeptSettings() {
    if (!slave_) return;
    slave_->max_hz = max_hz_;
    slave_->mode = mode_;
  }

 private:
  spi_slave *slave_ = nullptr;
  u32 max_hz_ = 0, mode_ = 0;
};

int transfer() {
  KeptSettings kept;
  char name[30];
  snprintf(name, sizeof name, "generic_%d:%d", request.bus, request.cs);
  udevice *bus;
  spi_slave *slave;
  if (_spi_get_bus_and_cs(request.bus, request.cs, request.frequency, request.mode, "spi_generic_drv", name, &bus,
                          &slave) ||
      spi_claim_bus(slave))
    return CMD_RET_FAILURE;
  u8 in[kMostBits / 8] = {};
  int error = spi_xfer(slave, request.bits, request.out, in, SPIX_BEGIN | SPIX_END);
  if (error) printf("Error %d during SPI transaction\n", error);
  else
    for (uint i = 0; i < (request.bits + 7) / 8; i++) printf("%02X\n", in[i]);
  spi_release_bus(slave);
  return error ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
}

int do_spi(const cmd_tbl *, int flag, int argc, char *const argv[]) {
  if (!(flag & CMDF_REPEAT)) {
    request.mode = 0;
    if (argc > 1 && !parse_target(argv[1])) return CMD_RET_USAGE;
    Numbers numbers{argc, argv};
    request.bits = uint(numbers.decimal(2, int(request.bits)));
    if (numbers.refused()) return CMD_RET_FAILURE;
    if (argc > 3 && !parse_bytes(argv[3])) return CMD_RET_FAILURE;
  }
  if (request.bits > kMostBits) {
    printf("Invalid bitlen %d\n", request.bits);
    return CMD_RET_FAILURE;
  }
  return transfer();
}

}  // namespace

COMMAND(sspi) = {
    .name = "sspi",
    .maxargs = 5,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_spi,
    .usage = "SPI utility command",
    .help =
        "[<bus>:]<cs>[.<mode>][@<freq>] <bit_len> <dout> - Send and receive bits\n"
        "<bus>     - Identifies the SPI bus\n"
        "<cs>      - Identifies the chip select\n"
        "<mode>    - Identifies the SPI mode to use\n"
        "<freq>    - Identifies the SPI bus frequency in Hz\n"
        "<bit_len> - Number of bits to send (base 10)\n"
        "<dout>    - Hexadecimal string that gets sent",
};

}  // namespace tarn
