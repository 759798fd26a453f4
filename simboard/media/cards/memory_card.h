// What SD cards and eMMC have in common: the states of a card, its registers, and commands that move and erase blocks.
#pragma once

#include <string_view>
#include <vector>

#include "simboard/media/cards/card.h"
#include "simboard/media/image.h"
#include "simboard/media/planned_faults.h"

namespace tarn::simboard {

constexpr size_t kCardBlock = 512;

// Bits of the status word in a response; each error is reported once.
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
  bool write_protected = false;  // ignores the data of writes, and reports this in the next response
  int damaged_transfers = 0;     // how many of the next data transfers have a wrong checksum, or kAlways
  bool stays_busy = false;       // once it is busy, only a reset or power cycle ends that
  Nanoseconds delay = 0;         // added to the time that it is busy
  bool reports_errors = false;   // transfers half of the data or changes no setting; the next response has an error
  bool withdrawn = false;        // pulled out in the middle of a transfer; works again after it was inserted again
  uint32_t damages_above = 0;    // Hz; at higher frequencies, the slot's wires damage all but short data (0: never)

  // Peculiarities of some cards.
  bool lacks_functions = false;    // SD: it neither switches functions nor sends its SD status
  bool lacks_status = false;       // SD: it doesn't send its SD status
  bool ends_out_of_range = false;  // after the last block, the next two responses have an error
  bool sends_bad_blocks = false;   // sends what it can't correct, and reports this in the next response
  bool refuses_at_once = false;    // reports write protection in the response to the write command itself
  bool erases_sectors = false;     // SD: it only erases whole sectors, of 128 blocks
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
  unsigned power_up_rounds = 0;      // polls answered with "busy" since the last reset
  uint16_t rca = 0;                  // relative card address
  bool application_command = false;  // whether the next command is one
  bool knows_host = false;           // the host has sent its voltage, which large cards require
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
  // Area 0 is the user area; an eMMC has more areas.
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

  // Handles the commands specific to this kind of card, and passes the others to common_command().
  virtual Response answer(const CardBus &bus, unsigned index, uint32_t argument) = 0;
  Response common_command(const CardBus &bus, unsigned index, uint32_t argument);
  // Doesn't answer, and reports an illegal command in the next status.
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

  // A short response with the status word.
  CardResponse status(const CardBus &bus);
  CardResponse send_register(const CardBus &bus, std::span<const std::byte> content);
  void be_busy(const CardBus &bus, Nanoseconds time) { be_busy(bus, time, state.faults); }
  void be_busy(const CardBus &bus, Nanoseconds time, const CardFaults &faults);
  Response erase(const CardBus &bus, std::byte erased, bool whole_groups, uint64_t group_size);
  // To be called at the start of each operation. Returns the faults that affect it.
  CardFaults begin(MediumOperation operation);

  static void set_bits(std::array<uint32_t, 4> &words, unsigned high, unsigned low, uint64_t value);
  // Sets a capacity of up to 2 GiB in the old format of the card-specific data, which SD cards and eMMC have in common.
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
  bool arrives_damaged(const CardBus &bus, const CardFaults &faults, size_t length);
  void transfer_ended() {
    if (!state.multiple) state.mode = Mode::kTransfer;
  }
};

}  // namespace tarn::simboard
