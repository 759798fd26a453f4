// What is in a card slot, as the host controller sees it: something that answers commands and moves blocks.
#pragma once

#include <any>
#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

#include "simboard/clock.h"
#include "simboard/media/chips/power_supply.h"

namespace tarn::simboard {

// The time, and the settings of the host's bus interface at that time.
struct CardBus {
  Nanoseconds now;
  uint32_t frequency;  // Hz
  unsigned width;      // data lines
  bool ddr;
};

struct CardResponse {
  std::array<uint32_t, 4> words{};  // a short response uses the first
  enum class Kind { kShort, kShortWithoutCrc, kLong } kind = Kind::kShort;
};

// How far a data phase got. Bytes beyond `done` never moved.
struct CardTransfer {
  size_t done = 0;
  bool crc_error = false;  // in the last block that moved
};

class Card {
 public:
  virtual ~Card() = default;

  // Returns nothing if the card doesn't answer.
  virtual std::optional<CardResponse> command(const CardBus &bus, unsigned index, uint32_t argument) = 0;
  // The data phase of a command that was answered, as a whole or in parts.
  virtual CardTransfer send(const CardBus &bus, std::span<std::byte> data) = 0;
  virtual CardTransfer receive(const CardBus &bus, std::span<const std::byte> data, size_t block_size) = 0;
  // Whether the card signals that it is busy, by holding its first data line low.
  virtual bool is_busy(Nanoseconds now) const = 0;
  // Whether the card is being pulled out of the slot.
  virtual bool is_withdrawn() const = 0;

  virtual void connect(PowerSupply &supply) = 0;
  virtual void set_powered(bool on) = 0;

  virtual std::any save() const = 0;
  virtual void restore(const std::any &saved) = 0;
};

}  // namespace tarn::simboard
