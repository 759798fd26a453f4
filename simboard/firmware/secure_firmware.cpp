// See secure_firmware.h.
#include "simboard/firmware/secure_firmware.h"

#include "simboard/bus.h"

namespace tarn::simboard {

namespace {

// Decides which service handles a firmware call and what the caller finds in its registers
// afterwards. `SecureFirmware::call` offers the registers to its services in the order in which
// they were added, until one returns something other than `kNotMine`. `Psci::call` only requests a
// reset or power-off through its outcome, and `FuseService::call` passes fuse operations on to
// `bsec_`. Saved states are matched to services by position, so `save` and `restore` need the same
// services in the same order.
constexpr uint64_t kNotSupported32 = 0xffffffff;  // -1 as a 32-bit function returns it
constexpr uint64_t kUnknownFunction = ~uint64_t(0);
// This is -3 as a 32-bit function returns it.
constexpr uint64_t kDenied32 = 0xfffffffd;

}  // namespace

Outcome Psci::call(CallRegisters &x) {
  enum : uint32_t {
    kVersion = 0x84000000,
    kSystemOff = 0x84000008,
    kSystemReset = 0x84000009,
    kFeatures = 0x8400000a,
    kSystemReset2 = 0xc4000012,
    kSystemReset2Short = 0x84000012,
  };
  auto answer = [&](uint64_t value) {
    x[0] = value;
    return Outcome::kReturn;
  };
  auto reset = [&](uint32_t function) {
    // The ID is kept here because the outcome says only that there is a reset, not which function
    // asked for it.
    last_reset_function = function;
    return Outcome::kReset;
  };
  bool refusing = version == PsciVersion::kRefusing;
  bool has_reset2 = version == PsciVersion::kVersion1Reset2 || version == PsciVersion::kReset2Refused;
  uint32_t function = uint32_t(x[0]);
  switch (function) {
    // The major version is in the upper 16 bits: 0x00010001 is 1.1, and 0x00000002 is 0.2.
    case kVersion: return answer(version == PsciVersion::kVersion02 ? 0x00000002 : 0x00010001);
    case kSystemOff: return refusing ? answer(kDenied32) : Outcome::kPowerOff;
    case kSystemReset: return refusing ? answer(kDenied32) : reset(function);
    case kSystemReset2:
    case kSystemReset2Short:
      // `kReset2Refused` ends here too, although `kFeatures` reports the function as known for it.
      if (version != PsciVersion::kVersion1Reset2) return answer(kNotSupported32);
      return x[1] == 0 ? reset(function) : answer(0xfffffffe);  // only the architectural warm reset
    case kFeatures: {
      if (version == PsciVersion::kVersion02) return answer(kNotSupported32);
      uint32_t asked = uint32_t(x[1]);
      bool known = asked == kVersion || asked == kSystemOff || asked == kSystemReset || asked == kFeatures ||
                   (has_reset2 && (asked == kSystemReset2 || asked == kSystemReset2Short));
      return answer(known ? 0 : kNotSupported32);
    }
    default: return Outcome::kNotMine;
  }
}

Outcome FuseService::call(CallRegisters &x) {
  if (uint32_t(x[0]) != 0x82001003) return Outcome::kNotMine;
  enum : uint64_t {
    kReadShadow = 1,
    kProgram = 2,
    kWriteShadow = 3,
    kReadFuse = 4,
    kReadAll = 5,
    kProgramAll = 6,
    kLock = 7
  };
  uint64_t operation = x[1], word = x[2];
  // These two are handled apart because their x2 is a memory address instead of a fuse word.
  if (operation == kReadAll || operation == kProgramAll) return exchange_image(x, operation == kProgramAll);
  uint32_t value = uint32_t(x[3]);
  std::optional<uint32_t> read;
  bool done = false;
  switch (operation) {
    case kReadShadow: read = bsec_.read_shadow(word); break;
    case kReadFuse: read = bsec_.read_fuse(word); break;
    case kProgram: done = bsec_.program(word, value); break;
    case kWriteShadow: done = bsec_.write_shadow(word, value); break;
    case kLock: done = bsec_.lock(word); break;
    default: break;
  }
  // `read` is tested for presence, not for its value, so a fuse word that reads as 0 is still a
  // success.
  x[0] = done || read ? 0 : kUnknownFunction;
  x[1] = read.value_or(0);
  return Outcome::kReturn;
}

Outcome FuseService::exchange_image(CallRegisters &x, bool burn) {
  // Needed for burning too, since the size of this image determines how much is read from the
  // caller's memory.
  std::vector<std::byte> image = bsec_.image();
  bool reached = burn ? bus_.read(x[2], image) : bus_.write(x[2], image);
  x[0] = reached ? 0 : kUnknownFunction;
  // x0 tells only whether the memory was reached. If the burning itself fails, x0 is 0 and x1 is
  // 2.
  x[1] = reached && burn && !bsec_.program_image(image) ? 2 : 0;
  return Outcome::kReturn;
}

Outcome SecureFirmware::call(CallRegisters &x) {
  for (auto &service : services_) {
    Outcome outcome = service->call(x);
    if (outcome != Outcome::kNotMine) return outcome;
  }
  x[0] = kUnknownFunction;
  return Outcome::kReturn;
}

void SecureFirmware::reset() {
  for (auto &service : services_) service->reset();
}

std::vector<std::any> SecureFirmware::save() const {
  std::vector<std::any> saved;
  // A service without state adds an empty entry, which keeps the positions aligned.
  for (auto &service : services_) saved.push_back(service->save());
  return saved;
}

void SecureFirmware::restore(const std::vector<std::any> &saved) {
  // `at` throws if there are fewer saved states than services; the services before the gap have
  // been restored by then.
  for (size_t i = 0; i < services_.size(); i++) services_[i]->restore(saved.at(i));
}

}  // namespace tarn::simboard
