// Panels on a DSI link, which receive its messages. Each kind of panel has a controller chip whose registers must be
// set to certain values, and the panel must be woken and switched on. If anything is missing, it stays dark.
#pragma once

#include <cstdint>
#include <map>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "simboard/clock.h"

namespace tarn::simboard {

using DsiParameters = std::vector<uint8_t>;
using DsiRegisters = std::map<uint16_t, DsiParameters>;

struct DsiPanelShape {
  enum class Addressing {
    kBanks,    // a register is a command with its parameters, in the bank that command 0xbd selects
    kPages,    // the same with command 0xfe, and page 0 has only the standard commands
    kShifted,  // a register is a byte; its address is the command (high byte) and the parameter of command 0 (low byte)
  };
  std::string_view name;
  unsigned width, height, lanes;
  Addressing addressing;
  bool own_light;  // brightness by command; the others need the board's backlight
  // Required values, as "address:bytes;": "3*00" are three zero bytes, and "address:?33;" are any 33 bytes.
  std::string_view registers;
};

extern const DsiPanelShape kOtm8009a, kRm68200, kHx8394;

class DsiPanel {
 public:
  explicit DsiPanel(const DsiPanelShape &shape) : shape(&shape) {}
  const DsiPanelShape *shape;

  // A message: a command of the display command set with its parameters.
  void receive(std::span<const uint8_t> message, Nanoseconds now);
  // To be called after a power-on or reset of the panel, which clears its registers.
  void reset(Nanoseconds now) { *this = DsiPanel(*shape), reset_at_ = now; }

  // The reason why the panel is dark, or an empty string if it would show a picture.
  std::string dark_because() const;

 private:
  void set_register(uint8_t command, std::span<const uint8_t> parameters);
  void standard_command(uint8_t command, std::span<const uint8_t> parameters, Nanoseconds now);

  DsiRegisters registers_, standard_;
  uint8_t page_ = 0, shift_ = 0;
  Nanoseconds reset_at_ = 0, woken_at_ = 0;
  bool awake_ = false, on_ = false, too_early_ = false;
};

}  // namespace tarn::simboard
