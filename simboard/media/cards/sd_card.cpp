// See sd_card.h.
#include "simboard/media/cards/sd_card.h"

#include <utility>

namespace tarn::simboard {

namespace {

// Answers the commands with which a host identifies, configures and erases an SD card. answer()
// handles those with a meaning of their own for SD cards and leaves the rest to common_command().
// After kApplicationCommand, the next index goes to application_command() instead, so 6 is either
// a function switch or a bus width. state.mode decides what is accepted: power-up needs kIdle, an
// address is given in kIdentification or kStandby, and width, speed and erasing need kTransfer.
enum Command : unsigned {
  kSendOperatingConditionsOfMmc = 1,
  kSendRelativeAddress = 3,
  kSwitchFunction = 6,
  kSendInterfaceCondition = 8,
  kEraseStart = 32,
  kEraseEnd = 33,
  kErase = 38,
  kApplicationCommand = 55,
};
enum ApplicationCommand : unsigned {
  kSetBusWidth = 6,
  kSendSdStatus = 13,
  kSendOperatingConditions = 41,
  kSendConfiguration = 51,
};

constexpr uint32_t kVoltages = 0x00ff8000, kPoweredUp = 1u << 31, kHighCapacity = 1u << 30;
constexpr uint32_t kExpectsApplicationCommand = 1u << 5;

// The limit itself is still standard capacity: 2 GiB exactly gives false, one byte more gives
// true.
bool is_large(const Image &image, SdCard::Capacity capacity) {
  if (capacity == SdCard::Capacity::kBySize) return image.size() > uint64_t(2) << 30;
  return capacity == SdCard::Capacity::kHigh;
}

}  // namespace

// The capacity must be decided here, before the image is moved into state.areas.
SdCard::SdCard(Image image, uint32_t serial_number, Capacity capacity)
    : MemoryCard(is_large(image, capacity)), serial_number_(serial_number) {
  check_size(image, "an SD card");
  state.areas.push_back(std::move(image));
}

// With address 0, kApplicationCommand is accepted again with an argument of 0, as a host sends it
// before it knows an address. next_rca_ keeps counting, so the next address differs from the last.
void SdCard::go_idle() {
  MemoryCard::go_idle();
  state.rca = 0;
}

std::array<uint32_t, 4> SdCard::cid() const {
  std::array<uint32_t, 4> cid{};
  set_bits(cid, 127, 120, 0x74);           // manufacturer
  set_bits(cid, 119, 104, 0x5154);         // "QT"
  set_bits(cid, 103, 64, 0x5349'4d53'44);  // "SIMSD"
  set_bits(cid, 63, 56, 0x10);
  set_bits(cid, 55, 24, serial_number_);
  set_bits(cid, 19, 8, 26 << 4 | 1);  // January 2026
  return cid;
}

std::array<uint32_t, 4> SdCard::csd() const {
  std::array<uint32_t, 4> csd{};
  set_bits(csd, 119, 112, 0x26);
  set_bits(csd, 103, 96, state.high_speed ? 0x5a : 0x32);
  set_bits(csd, 95, 84, 0x5b5);
  // If this bit is clear, the host may only erase whole sectors. The next field holds their size
  // minus one: 0x7f means 128 blocks, which must match the size passed to erase() in answer().
  set_bits(csd, 46, 46, !state.faults.erases_sectors);
  set_bits(csd, 45, 39, 0x7f);
  set_bits(csd, 28, 26, 2);
  uint64_t size = state.areas[0].size();
  if (high_capacity) {
    set_bits(csd, 127, 126, 1);
    set_bits(csd, 83, 80, 9);
    set_bits(csd, 25, 22, 9);
    // Counted in units of 512 KiB, minus one: 4 GiB gives 8192 - 1 = 8191.
    set_bits(csd, 69, 48, size / (512 * 1024) - 1);
  } else {
    set_old_capacity(csd, size);
  }
  return csd;
}

MemoryCard::Response SdCard::answer(const CardBus &bus, unsigned index, uint32_t argument) {
  // The flag is cleared before anything else, so it covers just one command, even if that one is
  // refused.
  if (std::exchange(state.application_command, false)) return application_command(bus, index, argument);
  auto set_erase_border = [&](std::optional<uint64_t> &border) -> Response {
    if (state.mode != Mode::kTransfer) return refuse();
    // Large cards are addressed in blocks, others in bytes. The product needs 64 bits: with blocks
    // of 512 bytes, block 8388608 already starts at 4 GiB.
    border = high_capacity ? argument * uint64_t(kCardBlock) : argument;
    return status(bus);
  };
  switch (index) {
    case kSendOperatingConditionsOfMmc: return refuse();
    case kSendRelativeAddress: {
      if (state.mode != Mode::kIdentification && state.mode != Mode::kStandby) return refuse();
      // The status is taken before the mode changes, so the host sees the state in which the
      // command arrived. Its low 13 bits share the word with the new address.
      CardResponse response = status(bus);
      state.rca = next_rca_++;
      state.mode = Mode::kStandby;
      response.words[0] = uint32_t(state.rca) << 16 | (response.words[0] & 0x1fff);
      return response;
    }
    case kSwitchFunction: return switch_function(bus, argument);
    case kSendInterfaceCondition:
      if (state.mode != Mode::kIdle) return refuse();
      if ((argument >> 8 & 0xf) != 1) return {};  // no voltage that this card can use
      // send_operating_conditions() starts a large card only if this is set.
      state.knows_host = true;
      return CardResponse{{argument & 0xfff}};
    case kEraseStart: return set_erase_border(state.erase_start);
    case kEraseEnd: return set_erase_border(state.erase_end);
    case kErase:
      if (state.mode != Mode::kTransfer) return refuse();
      return erase(bus, std::byte(0), state.faults.erases_sectors, 128 * kCardBlock);
    case kApplicationCommand: {
      // The command is meant for the card with this address; for another one, no flag is set.
      if (argument >> 16 != state.rca) return {};
      state.application_command = true;
      CardResponse response = status(bus);
      response.words[0] |= kExpectsApplicationCommand;
      return response;
    }
    default: return common_command(bus, index, argument);
  }
}

MemoryCard::Response SdCard::application_command(const CardBus &bus, unsigned index, uint32_t argument) {
  // Handled first because it belongs to kIdle, while the others need kTransfer. Its answer holds
  // the operating conditions, not a status, so it must not get the bit that is set at the end.
  if (index == kSendOperatingConditions) return send_operating_conditions(argument);
  if (state.mode != Mode::kTransfer) return refuse();
  CardResponse response;
  switch (index) {
    case kSetBusWidth:
      if (argument != 0 && argument != 2) return refuse();
      state.width = argument ? 4 : 1;
      response = status(bus);
      break;
    case kSendSdStatus:
      if (state.faults.lacks_functions || state.faults.lacks_status) return refuse();
      response = send_sd_status(bus);
      break;
    case kSendConfiguration: {
      // Version 3 of the standard, one or four data lines.
      constexpr std::byte kConfiguration[8] = {std::byte(0x02), std::byte(0x25), std::byte(0x80)};
      response = send_register(bus, kConfiguration);
      break;
    }
    default: return refuse();
  }
  response.words[0] |= kExpectsApplicationCommand;
  return response;
}

MemoryCard::Response SdCard::send_operating_conditions(uint32_t argument) {
  if (state.mode != Mode::kIdle) return refuse();
  uint32_t conditions = kVoltages;
  // Large cards only start for a host that has said it can address them.
  bool suits = argument & kVoltages && (!high_capacity || (state.knows_host && argument & kHighCapacity));
  // Requests that don't suit, such as an inquiry with argument 0, aren't counted. The first
  // kPowerUpRounds suitable ones are answered as still busy, and the next one makes the card
  // ready.
  if (suits && ++state.power_up_rounds > kPowerUpRounds) {
    conditions |= kPoweredUp | (high_capacity ? kHighCapacity : 0);
    state.mode = Mode::kReady;
  }
  return CardResponse{{conditions}, CardResponse::Kind::kShortWithoutCrc};
}

MemoryCard::Response SdCard::switch_function(const CardBus &bus, uint32_t argument) {
  if (state.mode != Mode::kTransfer || state.faults.lacks_functions) return refuse();
  constexpr uint32_t kSet = 1u << 31, kStay = 0xf, kNone = 0xf;
  uint32_t wanted = argument & 0xf;
  // Only function group 1 is looked at: 0 is default speed, 1 high speed, 0xf keeps the current
  // one, and any other value yields kNone and changes nothing.
  uint32_t speed = wanted == kStay ? state.high_speed : wanted <= 1 ? wanted : kNone;
  std::array<std::byte, 64> result{};
  result[1] = std::byte(100);  // mA
  for (size_t group = 0; group < 6; group++) result[3 + 2 * group] = std::byte(1);
  // Replaces the 1 that the loop stored for group 1, whose bits 0 and 1 stand for its two
  // functions.
  result[13] = std::byte(3);  // default and high speed
  result[16] = std::byte(speed);
  CardResponse response = send_register(bus, result);
  // Without kSet the host only asks what would happen: 0x00fffff1 reports high speed, 0x80fffff1
  // also selects it. The response is made before the change.
  if (argument & kSet && speed != kNone) state.high_speed = speed;
  return response;
}

CardResponse SdCard::send_sd_status(const CardBus &bus) {
  std::array<std::byte, 64> result{};
  result[0] = std::byte(state.width == 4 ? 0x80 : 0);
  result[8] = std::byte(4);            // class 10
  result[10] = std::byte(9 << 4);      // allocation units of 4 MiB
  result[12] = std::byte(8);           // erases up to 8 of them at once
  result[13] = std::byte(2 << 2 | 1);  // in 2 s, plus an offset of 1 s
  return send_register(bus, result);
}

}  // namespace tarn::simboard
