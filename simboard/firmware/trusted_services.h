// The trusted applications that the loader uses.
#pragma once

#include <functional>

#include "simboard/firmware/scmi_server.h"
#include "simboard/firmware/trusted_application.h"
#include "simboard/soc/system/bsec.h"
#include "simboard/soc/system/coprocessor.h"

namespace tarn::simboard {

// Lists the available services: `plain` ones, and those that need the supplicant, the secure OS's helper in the normal
// world.
class DeviceEnumeration : public TrustedApplication {
 public:
  DeviceEnumeration();
  std::vector<TeeUuid> plain, with_supplicant;
  uint32_t refuse_with = 0;  // the error for requests for the `plain` list; 0: none
  uint32_t invoke(uint32_t command, TeeParameters &parameters) override;
};

// Hands messages on to the server for clocks, resets and supplies.
class ScmiApplication : public TrustedApplication {
 public:
  // `channel` is the shared memory for messages that are not parameters of the call.
  ScmiApplication(ScmiServer &server, std::function<std::span<std::byte>()> channel);
  uint32_t invoke(uint32_t command, TeeParameters &parameters) override;
  void reset() override { ScmiServer::open_channel(channel_()); }

 private:
  ScmiServer &server_;
  std::function<std::span<std::byte>()> channel_;
};

class RandomNumbers : public TrustedApplication {
 public:
  static constexpr TeeUuid kUuid = {0xab, 0x7a, 0x61, 0x7c, 0xb8, 0xe7, 0x4d, 0x8f,
                                    0x83, 0x01, 0xd0, 0x9b, 0x61, 0x03, 0x6b, 0x64};
  RandomNumbers() : TrustedApplication(kUuid, Login::kAnybody) {}
  size_t most_at_once = 4096;  // 0: there are no random numbers
  uint32_t invoke(uint32_t command, TeeParameters &parameters) override;
  void reset() override { sequence_ = 1; }
  std::any save() const override { return sequence_; }
  void restore(const std::any &saved) override { sequence_ = std::any_cast<uint64_t>(saved); }

 private:
  uint64_t sequence_ = 1;
};

class FuseApplication : public TrustedApplication {
 public:
  explicit FuseApplication(Bsec &bsec);
  uint32_t invoke(uint32_t command, TeeParameters &parameters) override;

 private:
  Bsec &bsec_;
};

// All fuses as one image, for host tools.
class FuseImageApplication : public TrustedApplication {
 public:
  explicit FuseImageApplication(Bsec &bsec);
  uint32_t invoke(uint32_t command, TeeParameters &parameters) override;

 private:
  Bsec &bsec_;
};

// Loads firmware into the coprocessor and starts it.
class RemoteProcessor : public TrustedApplication {
 public:
  explicit RemoteProcessor(Coprocessor &coprocessor);
  uint32_t open(TeeParameters &parameters) override;
  uint32_t invoke(uint32_t command, TeeParameters &parameters) override;
  void reset() override {
    table_ = {};
    coprocessor_.reset();
  }
  std::any save() const override { return std::pair{table_, coprocessor_.state}; }
  void restore(const std::any &saved) override;

 private:
  struct Table {
    uint64_t address = 0, size = 0;
  };
  uint32_t load(std::span<const std::byte> image);

  Coprocessor &coprocessor_;
  Table table_;
};

}  // namespace tarn::simboard
