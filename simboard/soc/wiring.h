// How the peripherals are connected within the SoC: the register of the clock controller that holds a peripheral's
// clock gate and reset line, its number at the firewall, and the number of its reset line in device trees.
//
// When a model is added to the board, its wiring is found by its name. From then on each access by the processor is
// checked: the peripheral's clock must run, it must be out of reset, and the firewall must grant it to the loader. A
// peripheral that is not listed is always accessible.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

namespace tarn::simboard {

struct Wiring {
  static constexpr int kNone = -1;
  static constexpr uint32_t kByFirmware = 0;  // the secure firmware has a clock of the same name

  std::string_view name;
  uint32_t rcc_register;  // offset in the clock controller, or kByFirmware
  int firewall_id;
  int reset_number;
  uint8_t gate_bit = 1, reset_bit = 0;
};

std::span<const Wiring> all_wiring();
const Wiring *wiring_of(std::string_view peripheral_name);  // null if it isn't listed

}  // namespace tarn::simboard
