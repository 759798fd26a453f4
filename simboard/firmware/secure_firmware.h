// The secure firmware that stays resident while the loader runs. It consists of services, which are called by SMC or
// HVC; PSCI and the vendor's fuse service are defined here.
#pragma once

#include <any>
#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "simboard/soc/system/bsec.h"

namespace tarn::simboard {

class Bus;

using CallRegisters = std::array<uint64_t, 18>;  // x0-x17

enum class Outcome { kNotMine, kReturn, kReset, kPowerOff };

class SecureService {
 public:
  virtual ~SecureService() = default;
  virtual Outcome call(CallRegisters &x) = 0;
  virtual void reset() {}
  virtual std::any save() const { return {}; }
  virtual void restore(const std::any &) {}
};

enum class PsciVersion {
  kVersion02,  // no feature query, no SYSTEM_RESET2
  kVersion1,   // no SYSTEM_RESET2; the feature query says so with a 32-bit -1
  kVersion1Reset2,
  kReset2Refused,  // has SYSTEM_RESET2, but refuses it at present
  kRefusing,       // has the functions, but denies every reset and power-off
};

class Psci : public SecureService {
 public:
  explicit Psci(PsciVersion version) : version(version) {}
  Outcome call(CallRegisters &x) override;
  std::any save() const override { return last_reset_function; }
  void restore(const std::any &saved) override { last_reset_function = std::any_cast<uint32_t>(saved); }

  PsciVersion version;
  // The function ID with which the last reset was requested; 0 if there was none.
  uint32_t last_reset_function = 0;
};

class FuseService : public SecureService {
 public:
  FuseService(Bsec &bsec, Bus &bus) : bsec_(bsec), bus_(bus) {}
  Outcome call(CallRegisters &x) override;

 private:
  // Burns all fuses from an image in the caller's memory, or stores their image there.
  Outcome exchange_image(CallRegisters &x, bool burn);

  Bsec &bsec_;
  Bus &bus_;
};

class SecureFirmware {
 public:
  void add(std::unique_ptr<SecureService> service) { services_.push_back(std::move(service)); }
  Outcome call(CallRegisters &x);
  void reset();
  std::vector<std::any> save() const;
  void restore(const std::vector<std::any> &saved);

 private:
  std::vector<std::unique_ptr<SecureService>> services_;
};

}  // namespace tarn::simboard
