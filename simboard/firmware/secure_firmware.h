// The secure firmware that stays resident below the loader: PSCI and the vendor's fuse service, reached by SMC or HVC.
// Further services join it by `add`.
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
  kVersion1,   // answers the feature query with "not supported" in 32 bits
  kVersion1Reset2,
  kRefusing,  // knows the functions and denies every request
};

class Psci : public SecureService {
 public:
  explicit Psci(PsciVersion version) : version(version) {}
  Outcome call(CallRegisters &x) override;
  std::any save() const override { return last_reset_function; }
  void restore(const std::any &saved) override { last_reset_function = std::any_cast<uint32_t>(saved); }

  PsciVersion version;
  // What the last reset was asked for with: 0 none, else the function id.
  uint32_t last_reset_function = 0;
};

class FuseService : public SecureService {
 public:
  FuseService(Bsec &bsec, Bus &bus) : bsec_(bsec), bus_(bus) {}
  Outcome call(CallRegisters &x) override;

 private:
  // An image of all words lies in the caller's memory.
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
