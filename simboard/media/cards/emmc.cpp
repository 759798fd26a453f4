// See emmc.h.
#include "simboard/media/cards/emmc.h"

#include <algorithm>

namespace tarn::simboard {

namespace {

// Simulates an eMMC on top of MemoryCard, which handles power, busy times, shared commands and
// data phases. answer() takes the commands that differ for an eMMC and passes the others to
// common_command(). The settings exist twice: settings_ is what the running device uses, stored_
// is what outlasts a power cycle. A switch command changes the first and, depending on the table
// of writable settings, the second. lose_power() reloads settings_ from stored_, after which
// arrange_areas() gives the areas their sizes.
enum Command : unsigned {
  kSendOperatingConditions = 1,
  kSetRelativeAddress = 3,
  kSwitch = 6,
  kSendSettings = 8,
  kEraseStart = 35,
  kEraseEnd = 36,
  kErase = 38,
  kVendorCommand = 62,
};

// Offsets into the 512 bytes of settings. Where a value takes several bytes, this is its lowest
// byte: kSectors covers 212 to 215, and kGeneralSizes starts four values of 3 bytes each.
enum Setting : size_t {
  kGeneralSizes = 143,
  kPartitioningCompleted = 155,
  kPartitionsAttribute = 156,
  kLargestEnhanced = 157,
  kPartitioningSupport = 160,
  kReliabilitySupport = 166,
  kReliability = 167,
  kReplayProtectedSize = 168,
  kBootProtection = 173,
  kBootProtectionStatus = 174,
  kLargeGroups = 175,
  kPartitionConfig = 179,
  kBusWidth = 183,
  kTiming = 185,
  kRevision = 192,
  kStructure = 194,
  kDeviceType = 196,
  kPartitionSwitchTime = 199,
  kSectors = 212,
  kProtectionGroup = 221,
  kEraseGroup = 224,
  kBootSize = 226,
  kBootInfo = 228,
  kSecureFeatures = 231,
  kSwitchTime = 248,
};

// The size settings count in these units: a boot size of 32 means 32 * 128 KiB = 4 MiB.
constexpr uint64_t kBootUnit = 128 * 1024, kLargeGroupUnit = 512 * 1024;

// How long a setting lasts, and how often it can be written. Settings that aren't in the table are read-only.
enum class Lasting {
  kAlways,
  kUntilReset,
  kUntilPowerOff,  // can't be undone before then
  kOnce,
  kOnceWithPartitioning  // may be changed until the partitioning is declared complete
};
// Both ends of a range are included. The first range contains kPartitioningCompleted itself, so
// setting its bit 0 is the last change that the range accepts.
constexpr struct {
  size_t first, last;
  Lasting lasting;
} kWritable[] = {
    {136, 156, Lasting::kOnceWithPartitioning},
    {161, 161, Lasting::kUntilReset},
    {162, 162, Lasting::kOnce},
    {kReliability, kReliability, Lasting::kOnceWithPartitioning},
    {kBootProtection, kBootProtection, Lasting::kUntilPowerOff},
    {kLargeGroups, kLargeGroups, Lasting::kUntilReset},
    {177, 177, Lasting::kAlways},
    {kPartitionConfig, kPartitionConfig, Lasting::kAlways},
    {kBusWidth, kBusWidth, Lasting::kUntilReset},
    {kTiming, kTiming, Lasting::kUntilReset},
    {187, 187, Lasting::kUntilReset},
    {191, 191, Lasting::kUntilReset},
};

const auto *find_writable(size_t index) {
  const auto *row = std::ranges::find_if(kWritable, [&](auto &row) { return index >= row.first && index <= row.last; });
  return row == std::end(kWritable) ? nullptr : row;
}

// Starts at the highest byte, so that each step shifts the earlier ones up: 00 10 00 gives 0x1000.
// More than 4 bytes don't fit the result.
uint32_t little_endian(const uint8_t *bytes, size_t count) {
  uint32_t value = 0;
  while (count--) value = value << 8 | bytes[count];
  return value;
}

// Stores the lowest bytes first and drops whatever doesn't fit in `count` bytes.
void put_little_endian(uint8_t *bytes, size_t count, uint64_t value) {
  for (size_t i = 0; i < count; i++, value >>= 8) bytes[i] = uint8_t(value);
}

std::array<uint8_t, Emmc::kSettings> factory_settings(uint64_t size) {
  std::array<uint8_t, Emmc::kSettings> settings{};
  constexpr struct {
    size_t index;
    uint8_t value;
  } kValues[] = {
      {kPartitioningSupport, 7},  // partitions, enhanced areas, further attributes
      {kReliabilitySupport, 5},
      {kReliability, 0x1f},
      {kReplayProtectedSize, 32},
      {kRevision, 8},  // version 5.1
      {kStructure, 2},
      {kDeviceType, 0x07},  // 26 and 52 MHz, and both edges of 52 MHz at 1.8 or 3 V
      {kPartitionSwitchTime, 3},
      {kProtectionGroup, 16},
      {kEraseGroup, 1},
      {222, 1},
      {223, 1},
      {kBootSize, 32},
      {kBootInfo, 7},
      {kSecureFeatures, 0x55},  // with TRIM
      {232, 1},
      {kSwitchTime, 10},
      {504, 1},
  };
  for (auto &[index, value] : kValues) settings[index] = value;
  put_little_endian(&settings[kSectors], 4, size / kCardBlock);
  // Counted in 8 MiB here, which is 16 erase groups of 512 KiB, as the two group settings above
  // say. An image of 4 GiB gives 512.
  put_little_endian(&settings[kLargestEnhanced], 3, size / (16 * kLargeGroupUnit));
  return settings;
}

}  // namespace

Emmc::Emmc(Image user, uint32_t serial_number, bool in_blocks) : Emmc(std::move(user), {}, serial_number, in_blocks) {}

Emmc::Emmc(const std::filesystem::path &file) : Emmc(Image(file, Image::Changes::kWrittenToFile), file, 0x20260002) {}

// An image of exactly 2 GiB is still addressed in bytes unless in_blocks is set. An empty file
// name makes create_area() keep the other areas in memory.
Emmc::Emmc(Image user, std::filesystem::path file, uint32_t serial_number, bool in_blocks)
    : MemoryCard(in_blocks || user.size() > uint64_t(2) << 30), file_(std::move(file)), serial_number_(serial_number) {
  check_size(user, "an eMMC");
  stored_ = create_area(".settings", kSettings);
  stored_.read(0, std::as_writable_bytes(std::span(settings_)));
  // A revision of zero means that no settings were stored yet. They are then derived from the size
  // of the image and stored, so that the next start finds them.
  if (!settings_[kRevision]) {
    settings_ = factory_settings(user.size());
    stored_.write(0, std::as_bytes(std::span(settings_)));
  }
  // The area field of kPartitionConfig has three bits, so with eight entries any value of it is a
  // valid index. The user image must be in place before arrange_areas(), which computes the sector
  // count from its size.
  state.areas.resize(kAreas);
  state.areas[kUser] = std::move(user);
  arrange_areas();
}

// The suffix follows the whole file name, as in disk.img.boot1. An area of size zero gets no file.
Image Emmc::create_area(const char *suffix, uint64_t size) const {
  if (file_.empty() || !size) return Image(size);
  return Image(file_.string() + suffix, Image::Changes::kWrittenToFile, size);
}

// Writes both copies, since lose_power() would otherwise bring back the old value. An index beyond
// the settings throws before anything is stored.
void Emmc::set_factory_setting(size_t index, uint8_t value) {
  settings_.at(index) = value;
  stored_.write(index, std::as_bytes(std::span(&value, 1)));
  arrange_areas();
}

// Holds both copies of the settings, because settings_ can contain temporary values that stored_
// lacks. restore() throws if it is given anything but this type.
struct Emmc::Saved {
  MemoryCardState state;
  Settings settings;
  Image stored;
};

std::any Emmc::save() const { return Saved{state, settings_, stored_}; }

void Emmc::restore(const std::any &saved) {
  const auto &from = std::any_cast<const Saved &>(saved);
  state = from.state;
  settings_ = from.settings;
  stored_ = from.stored;
}

uint64_t Emmc::group_size() const { return settings_[kEraseGroup] * kLargeGroupUnit; }

// Areas take their sizes from the settings at power-on.
void Emmc::arrange_areas() {
  constexpr const char *kGeneralSuffixes[] = {".general1", ".general2", ".general3", ".general4"};
  auto arrange = [&](size_t area, const char *suffix, uint64_t size) {
    // An area that already has the right size keeps its image and so its content; otherwise a new
    // image replaces it.
    if (state.areas[area].size() != size) state.areas[area] = create_area(suffix, size);
  };
  arrange(kBoot1, ".boot1", settings_[kBootSize] * kBootUnit);
  arrange(kBoot2, ".boot2", settings_[kBootSize] * kBootUnit);
  arrange(kReplayProtected, ".replay-protected", settings_[kReplayProtectedSize] * kBootUnit);
  // Starts from the size of the image and not from kSectors, which may already be reduced. That
  // way repeated calls don't subtract the general areas twice.
  uint64_t user = state.areas[kUser].size();
  for (size_t i = 0; i < 4 && settings_[kPartitioningCompleted] & 1; i++) {
    uint64_t groups = little_endian(&settings_[kGeneralSizes + 3 * i], 3);
    // With the factory group settings, a value of 2 makes an area of 2 * 16 * 512 KiB = 16 MiB.
    uint64_t size = groups * settings_[kProtectionGroup] * group_size();
    arrange(kGeneral1 + i, kGeneralSuffixes[i], size);
    // The limit keeps the unsigned size from wrapping around when the general areas claim more
    // than there is.
    user -= std::min(user, size);
  }
  put_little_endian(&settings_[kSectors], 4, user / kCardBlock);
}

// The user image keeps its full size after partitioning, so the sector count decides where the
// user area ends.
uint64_t Emmc::area_size(size_t area) const {
  if (area == kUser) return little_endian(&settings_[kSectors], 4) * uint64_t(kCardBlock);
  return state.areas[area].size();
}

void Emmc::go_idle() {
  // Has to come first, since it replaces the whole state and would undo the new relative address.
  MemoryCard::go_idle();
  state.rca = 1;
  // Zero in these settings matches the fresh state: one data line, no high speed, single data
  // rate.
  for (auto &[first, last, lasting] : kWritable)
    if (lasting == Lasting::kUntilReset) std::fill(&settings_[first], &settings_[last] + 1, 0);
  // Selects the user area again, in agreement with state.area, and keeps the other bits of the
  // setting.
  settings_[kPartitionConfig] &= ~7;
  resize_step_ = 0;
}

// Runs when power is switched on as well as off. Reloading drops what was never stored, such as
// boot protection that lasts until power-off. The stored partition setting may still contain a
// selected area, so its low bits are cleared here too.
void Emmc::lose_power() {
  stored_.read(0, std::as_writable_bytes(std::span(settings_)));
  settings_[kPartitionConfig] &= ~7;
  arrange_areas();
}

// Bit 0 turns protection on, 0x80 limits it to one area, and 0x02 makes that the second one. So
// 0x01 protects both, 0x81 the first and 0x83 the second.
bool Emmc::is_boot_area_protected(size_t area) const {
  constexpr uint8_t kBoth = 0x01, kOne = 0x80, kSecond = 0x02;
  uint8_t protection = settings_[kBootProtection];
  if (!(protection & kBoth)) return false;
  return !(protection & kOne) || (protection & kSecond ? kBoot2 : kBoot1) == area;
}

bool Emmc::is_protected(uint64_t) const {
  switch (state.area) {
    case kBoot1:
    case kBoot2: return is_boot_area_protected(state.area);
    case kReplayProtected: return true;  // accepts only signed messages
    default: return false;
  }
}

std::array<uint32_t, 4> Emmc::cid() const {
  std::array<uint32_t, 4> cid{};
  set_bits(cid, 127, 120, 0x74);
  set_bits(cid, 113, 112, 1);  // soldered on
  set_bits(cid, 111, 104, 0x51);
  set_bits(cid, 103, 56, 0x5349'4d45'4d43);  // "SIMEMC"
  set_bits(cid, 55, 48, 0x10);
  set_bits(cid, 47, 16, serial_number_);
  set_bits(cid, 15, 8, 1 << 4 | 13);
  return cid;
}

std::array<uint32_t, 4> Emmc::csd() const {
  std::array<uint32_t, 4> csd{};
  set_bits(csd, 127, 126, 3);
  set_bits(csd, 125, 122, 4);
  set_bits(csd, 119, 112, 0x4f);
  set_bits(csd, 103, 96, 0x32);
  set_bits(csd, 95, 84, 0x8f5);
  // Both fields hold one less than their factor: (31 + 1) * (31 + 1) = 1024 blocks, or 512 KiB,
  // which equals group_size() with the factory settings.
  set_bits(csd, 46, 42, 31);  // erase groups of 1024 blocks
  set_bits(csd, 41, 37, 31);
  if (high_capacity) {
    set_bits(csd, 83, 80, 9);
    set_bits(csd, 25, 22, 9);
    set_bits(csd, 73, 62, 0xfff);  // the number of blocks is a setting
    set_bits(csd, 49, 47, 7);
  } else {
    set_old_capacity(csd, area_size(kUser));
  }
  return csd;
}

MemoryCard::Response Emmc::answer(const CardBus &bus, unsigned index, uint32_t argument) {
  auto set_erase_border = [&](std::optional<uint64_t> &border) -> Response {
    if (state.mode != Mode::kTransfer) return refuse();
    border = high_capacity ? argument * uint64_t(kCardBlock) : argument;
    return status(bus);
  };
  switch (index) {
    case kSendOperatingConditions: return send_operating_conditions(argument);
    case kSetRelativeAddress: {
      if (state.mode != Mode::kIdentification) return refuse();
      // Taken before the mode changes, so that the response shows the state in which the command
      // arrived.
      CardResponse response = status(bus);
      state.rca = uint16_t(argument >> 16);
      state.mode = Mode::kStandby;
      return response;
    }
    case kSwitch: {
      if (state.mode != Mode::kTransfer) return refuse();
      const CardFaults faults = begin(kSwitches);
      if (faults.silent) return {};
      // The response is made before the switch, so a rejected change shows up as kSwitchError in
      // the next status, not in this one.
      CardResponse response = status(bus);
      switch_setting(argument, faults);
      be_busy(bus, kMillisecond);
      return response;
    }
    case kSendSettings: {
      if (state.mode != Mode::kTransfer) return refuse();
      // A copy, so that masking values for the host doesn't change the device. send_register()
      // copies it again, so it may go out of scope.
      Settings visible = settings_;
      visible[kBusWidth] = 0;  // can only be written
      // Two bits for each boot area, 1 meaning protected: with both protected, the host reads 5.
      visible[kBootProtectionStatus] = uint8_t(is_boot_area_protected(kBoot1) | is_boot_area_protected(kBoot2) << 2);
      return send_register(bus, std::as_bytes(std::span(visible)));
    }
    case kEraseStart: return set_erase_border(state.erase_start);
    case kEraseEnd: return set_erase_border(state.erase_end);
    case kErase: {
      constexpr uint32_t kTrim = 1, kDiscard = 3;
      if (state.mode != Mode::kTransfer) return refuse();
      // Trim and discard erase exactly the given blocks; other arguments widen the range to whole
      // erase groups.
      return erase(bus, std::byte(0), argument != kTrim && argument != kDiscard, group_size());
    }
    case kVendorCommand: return resize_boot_areas(bus, argument);
    default: return common_command(bus, index, argument);
  }
}

MemoryCard::Response Emmc::send_operating_conditions(uint32_t argument) {
  constexpr uint32_t kVoltages = 0x00ff8080, kInBlocks = 1u << 30, kPoweredUp = 1u << 31;
  if (state.mode != Mode::kIdle) return refuse();
  uint32_t conditions = kVoltages | (high_capacity ? kInBlocks : 0);
  // Without voltages, the command only queries the operating conditions and doesn't start the card.
  bool suits = argument & kVoltages && (!high_capacity || argument & kInBlocks);
  // The first three suitable polls are answered without the powered-up bit, and the fourth one has
  // it and makes the card ready. Mere queries don't count as rounds.
  if (suits && ++state.power_up_rounds > kPowerUpRounds) {
    conditions |= kPoweredUp;
    state.mode = Mode::kReady;
  }
  return CardResponse{{conditions}, CardResponse::Kind::kShortWithoutCrc};
}

void Emmc::switch_setting(uint32_t argument, const CardFaults &faults) {
  enum Access { kCommandSet, kSetBits, kClearBits, kWriteByte };
  // The argument holds the access mode from bit 24, the index from bit 16 and the value from bit
  // 8. 0x03b30100 writes 1 to setting 179. An index of 8 bits stays within the 512 settings.
  size_t index = argument >> 16 & 0xff;
  uint8_t value = uint8_t(argument >> 8), old = settings_[index];
  switch (argument >> 24 & 3) {
    case kCommandSet: return;
    // Merges with the old value first, so that accept() judges the final value.
    case kSetBits: value |= old; break;
    case kClearBits: value = uint8_t(old & ~value); break;
    case kWriteByte: break;
  }
  const auto *row = find_writable(index);
  // The order matters: accept() needs a row in the table, and it applies some changes at once,
  // which must not happen if a fault makes the switch fail.
  if (!row || faults.reports_errors || !accept(index, value)) {
    state.errors |= kSwitchError;
    return;
  }
  settings_[index] = value;
  if (row->lasting != Lasting::kUntilReset && row->lasting != Lasting::kUntilPowerOff)
    stored_.write(index, std::as_bytes(std::span(&value, 1)));
}

// Returns whether the setting can be changed to this value now. Applies changes that take effect at once.
bool Emmc::accept(size_t index, uint8_t value) {
  uint8_t old = settings_[index];
  switch (find_writable(index)->lasting) {
    // Once it is not zero, only the same value is accepted again.
    case Lasting::kOnce:
      if (old && value != old) return false;
      break;
    case Lasting::kOnceWithPartitioning:
      if (settings_[kPartitioningCompleted] & 1) return false;
      break;
    case Lasting::kUntilPowerOff:
      if (old & 1 && value != old) return false;
      break;
    default: break;
  }
  switch (index) {
    case kPartitionConfig: {
      size_t area = value & 7;
      // Rejects areas that don't exist, such as a general area before partitioning is completed.
      if (!area_size(area)) return false;
      state.area = area;
      return true;
    }
    case kTiming:
      if (value > 1) return false;
      state.high_speed = value;
      // Double data rate depends on high speed, as select_bus() also demands.
      if (!value) state.ddr = false;
      return true;
    case kBusWidth: return select_bus(value);
    default: return true;
  }
}

bool Emmc::select_bus(uint8_t value) {
  constexpr struct {
    uint8_t value;
    unsigned width;
    bool ddr;
  } kWidths[] = {{0, 1, false}, {1, 4, false}, {2, 8, false}, {5, 4, true}, {6, 8, true}};
  const auto *row = std::ranges::find(kWidths, value, [](auto &row) { return row.value; });
  if (row == std::end(kWidths) || (row->ddr && !state.high_speed)) return false;
  state.width = row->width;
  state.ddr = row->ddr;
  return true;
}

// A manufacturer-specific sequence of commands: two keys, then the two new sizes, which apply from the next power-on.
MemoryCard::Response Emmc::resize_boot_areas(const CardBus &bus, uint32_t argument) {
  constexpr uint32_t kKeys[] = {0xefac62ec, 0x00cbaea7};
  // The mode is tested before begin(), so that a command in the wrong state doesn't count as an
  // operation. A wrong key starts the sequence over. The test of the step also keeps the index
  // within the two keys.
  if (state.mode != Mode::kTransfer || begin(kSwitches).silent ||
      (resize_step_ < 2 && argument != kKeys[resize_step_])) {
    resize_step_ = 0;
    return refuse();
  }
  CardResponse response = status(bus);
  be_busy(bus, kMillisecond);
  if (resize_step_ == 2) new_boot_size_ = argument;
  if (++resize_step_ < 4) return response;
  resize_step_ = 0;
  uint8_t boot = uint8_t(new_boot_size_), replay_protected = uint8_t(argument);
  // Goes to stored_ alone: settings_ and the areas stay as they are until lose_power() reloads
  // them. Each size is cut to its low byte.
  stored_.write(kBootSize, std::as_bytes(std::span(&boot, 1)));
  stored_.write(kReplayProtectedSize, std::as_bytes(std::span(&replay_protected, 1)));
  return response;
}

}  // namespace tarn::simboard
