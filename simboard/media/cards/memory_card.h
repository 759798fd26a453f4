// What SD cards and eMMC have in common: the states of a card, its registers, and commands that move and erase blocks.
#pragma once

#include <string_view>
#include <vector>

#include "simboard/media/cards/card.h"
#include "simboard/media/image.h"
#include "simboard/media/planned_faults.h"

namespace tarn::simboard {

constexpr size_t kCardBlock = 512;

// Bits of the status word in a response; each is reported once.
enum CardStatus : uint32_t {
  kSwitchError = 1u << 7,
  kReadyForData = 1u << 8,
  kEraseReset = 1u << 13,
  kGeneralError = 1u << 19,
  kReadFailed = 1u << 21,
  kIllegalCommand = 1u << 22,
  kWriteProtected = 1u << 26,
  kWrongEraseRange = 1u << 27,
  kWrongEraseOrder = 1u << 28,
  kWrongBlockLength = 1u << 29,
  kMisaligned = 1u << 30,
  kOutOfRange = 1u << 31,
};

struct CardFaults {
  static constexpr int kAlways = -1;
  bool silent = false;           // answers no command
  bool write_protected = false;  // takes data, says so in the next response and keeps the old ones
  int damaged_transfers = 0;     // so many data transfers arrive with a wrong checksum
  bool stays_busy = false;       // once it is
  Nanoseconds delay = 0;         // longer busy than it should be
  bool reports_errors = false;   // half of the data gets through, no setting changes, and the next response tells
  bool withdrawn = false;        // in the middle of a transfer; back in a slot the card works again
};

struct MemoryCardState {
  enum class Mode : uint8_t {
    kIdle,
    kReady,
    kIdentification,
    kStandby,
    kTransfer,
    kSending,
    kReceiving,
    kProgramming,
    kDisconnected
  };
  bool powered = false;
  Mode mode = Mode::kIdle;
  unsigned power_up_rounds = 0;      // questions answered with "busy" since the last reset
  uint16_t rca = 0;                  // relative card address
  bool application_command = false;  // is the next one
  bool knows_host = false;           // its voltage, and that it has read this century's specification
  uint32_t errors = 0;               // not reported yet
  uint32_t block_length = kCardBlock;
  unsigned width = 1;
  bool high_speed = false, ddr = false;
  Nanoseconds busy_until = 0;

  std::vector<std::byte> register_data;  // being sent instead of blocks
  uint64_t position = 0;                 // of the running transfer
  bool multiple = false;
  std::optional<uint64_t> erase_start, erase_end;

  std::vector<Image> areas;
  size_t area = 0;
  CardFaults faults;
  PlannedFaults<CardFaults> planned_faults;
  bool withdrawn = false;
};

class MemoryCard : public Card {
 public:
  using Response = std::optional<CardResponse>;

  CardFaults &faults() { return state.faults; }
  PlannedFaults<CardFaults> &planned_faults() { return state.planned_faults; }
  // 0 is what people call the card; an eMMC has more.
  Image &image(size_t area = 0) { return state.areas.at(area); }

  Response command(const CardBus &bus, unsigned index, uint32_t argument) final;
  CardTransfer send(const CardBus &bus, std::span<std::byte> data) final;
  CardTransfer receive(const CardBus &bus, std::span<const std::byte> data, size_t block_size) final;
  bool is_busy(Nanoseconds now) const final { return state.powered && now < state.busy_until; }
  bool is_withdrawn() const final { return state.withdrawn; }
  void connect(PowerSupply &supply) final {
    for (Image &area : state.areas) area.set_power(&supply);
  }
  void set_powered(bool on) final;
  std::any save() const override { return state; }
  void restore(const std::any &saved) override { state = std::any_cast<const MemoryCardState &>(saved); }

 protected:
  using Mode = MemoryCardState::Mode;
  static constexpr unsigned kPowerUpRounds = 3;

  explicit MemoryCard(bool high_capacity) : high_capacity(high_capacity) {}

  // A kind of card answers the commands that are its own, and leaves the others to common_command().
  virtual Response answer(const CardBus &bus, unsigned index, uint32_t argument) = 0;
  Response common_command(const CardBus &bus, unsigned index, uint32_t argument);
  // No answer, and a note in the next status.
  Response refuse() {
    state.errors |= kIllegalCommand;
    return {};
  }
  virtual std::array<uint32_t, 4> cid() const = 0;
  virtual std::array<uint32_t, 4> csd() const = 0;
  virtual uint32_t highest_frequency() const = 0;
  virtual void go_idle();  // the reset command
  virtual void lose_power() {}
  virtual uint64_t area_size(size_t area) const { return state.areas[area].size(); }
  virtual bool is_protected(uint64_t) const { return false; }

  // 48 bits with the status word.
  CardResponse status(const CardBus &bus);
  CardResponse send_register(const CardBus &bus, std::span<const std::byte> content);
  void be_busy(const CardBus &bus, Nanoseconds time) { be_busy(bus, time, state.faults); }
  void be_busy(const CardBus &bus, Nanoseconds time, const CardFaults &faults);
  Response erase(const CardBus &bus, std::byte erased, bool whole_groups, uint64_t group_size);
  // What is wrong with the card during this operation.
  CardFaults begin(MediumOperation operation);

  static void set_bits(std::array<uint32_t, 4> &words, unsigned high, unsigned low, uint64_t value);
  // Capacities up to 2 GiB in the old notation of the card-specific data, which both kinds use.
  static void set_old_capacity(std::array<uint32_t, 4> &csd, uint64_t size);
  // Throws when no card can have this size.
  static void check_size(const Image &image, std::string_view kind);

  MemoryCardState state;
  const bool high_capacity;  // addressed in blocks

 private:
  Response start_transfer(const CardBus &bus, Mode direction, bool multiple, uint32_t address);
  Response stop(const CardBus &bus);
  bool address_is_good(uint32_t address, uint64_t *position);
  bool settings_agree(const CardBus &bus) const;
  bool arrives_damaged(const CardBus &bus, const CardFaults &faults);
  void transfer_ended() {
    if (!state.multiple) state.mode = Mode::kTransfer;
  }
};

}  // namespace tarn::simboard
