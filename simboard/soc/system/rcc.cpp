// See rcc.h.
#include "simboard/soc/system/rcc.h"

#include <algorithm>
#include <utility>

#include "simboard/soc/register_block.h"

namespace tarn::simboard {

namespace {

constexpr uint32_t kLoader = 1;  // compartment of the processor that runs the loader

// The access rules for the controller's own resources: first a bit for each resource, which is set if it belongs to the
// secure world, and later two words for each: its rules and its semaphore.
constexpr unsigned kResources = 114;
constexpr uint32_t kCompartments = 0x30, kCompartmentsEnd = kCompartments + 8 * kResources;

// Registers that only set bits; the register after each one clears them. Both return the bits that are set.
constexpr uint32_t kSetRegisters[] = {0x470, 0x480};

// Registers that belong to a resource of the controller itself and not to a peripheral behind the firewall.
constexpr struct {
  uint32_t offset;
  unsigned resource;
} kOwnResources[] = {{0x58c, 107}, {0x494, 108}, {0x498, 109}};

// Clock gates of further blocks, which the wiring table doesn't list.
constexpr uint32_t kFurtherGates[] = {0x560, 0x564, 0x568, 0x56c, 0x574, 0x81c, 0x820};

}  // namespace

void Rcc::switch_on() {
  state = {};
  const Wiring *console = wiring_of("usart2");  // in use since the earlier boot stage
  state.registers[console->rcc_register / 4] |= 1u << console->gate_bit;
}

uint32_t Rcc::read(uint32_t offset, unsigned) {
  for (uint32_t set : kSetRegisters)
    if (offset - set < 8) offset = set + offset % 4;
  return offset / 4 < state.registers.size() ? state.registers[offset / 4] >> (offset % 4 * 8) : 0;
}

void Rcc::preset(uint32_t offset, uint32_t value) {
  if (offset / 4 < state.registers.size()) state.registers[offset / 4] = value;
}

bool Rcc::grants_resource(unsigned number) const {
  uint32_t rules = state.registers[kCompartments / 4 + 2 * number];
  uint32_t semaphore = state.registers[kCompartments / 4 + 2 * number + 1];
  if (bit(number / 32 * 4, number % 32)) return false;
  if (!(rules & 1)) return true;
  if (rules & 2) return (rules >> (16 + kLoader) & 1) && (semaphore >> 4 & 7) == kLoader;
  return (rules >> 4 & 7) == kLoader;
}

bool Rcc::may_configure(uint32_t offset) {
  auto refuse = [this](const std::string &what) {
    violation(what);
    return false;
  };
  for (auto &[own, resource] : kOwnResources)
    if (own == offset) return grants_resource(resource) || refuse("changes a clock that the loader may not use");
  auto wiring = std::ranges::find(all_wiring(), offset, &Wiring::rcc_register);
  if (wiring == all_wiring().end())
    return std::ranges::find(kFurtherGates, offset) != std::end(kFurtherGates) ||
           refuse("there is no register that the loader can write");
  if (wiring->firewall_id == Wiring::kNone || firewall_.grants(unsigned(wiring->firewall_id), false)) return true;
  return refuse("changes clock or reset of " + std::string(wiring->name) +
                ", which the firewall doesn't grant to the loader");
}

void Rcc::write(uint32_t offset, unsigned width, uint32_t value) {
  if (width != 4 || offset % 4) return violation("its registers must be written as whole words");
  for (uint32_t set : kSetRegisters) {
    if (offset == set) state.registers[set / 4] |= value;
    if (offset == set + 4) state.registers[set / 4] &= ~value;
    if (offset - set >= 8) continue;
    constexpr uint32_t kMicrocontroller = 1 << 18;
    auto &line = set == kSetRegisters[0] ? microcontroller_reset : microcontroller_hold;
    if (value & kMicrocontroller && line) line(offset == set);
    return;
  }
  if (offset < kCompartmentsEnd) return;  // only the secure world may change access rules
  if (!may_configure(offset)) return;
  uint32_t before = std::exchange(state.registers[offset / 4], value), risen = value & ~before;
  if (value != before) state.changed[offset / 4] = clock_.now();
  auto wiring = std::ranges::find(all_wiring(), offset, &Wiring::rcc_register);
  bool stops = wiring != all_wiring().end() && (before & ~value) >> wiring->gate_bit & 1;
  if (stops && clock_stops) clock_stops(*wiring);
  if (wiring != all_wiring().end() && risen >> wiring->reset_bit & 1 && peripheral_reset) peripheral_reset(*wiring);
}

}  // namespace tarn::simboard
