// The secure firmware's server for clocks, reset lines and supplies. It answers messages of the system control and
// management interface (SCMI), whichever way they arrive; `ScmiDoorbell` receives them by a firmware call and shared
// memory.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <string_view>
#include <vector>

#include "simboard/firmware/secure_firmware.h"
#include "simboard/soc/memory/sram.h"

namespace tarn::simboard {

// Faults that can be simulated in the next response in a channel.
enum class ScmiFault { kNone, kStaysBusy, kChannelError, kNoStatus, kLengthZero };

struct ScmiState {
  struct Clock {
    std::string_view name;
    uint64_t rate;
    uint64_t source;  // the input rate of its divider; 0: the rate is fixed
    bool on;
    bool needed;          // used by the secure world too, so it never stops
    bool denied = false;  // this processor may read its state, but not change it
  };
  struct ResetDomain {
    std::string_view name;
    bool asserted = false, denied = false;
  };
  struct Supply {
    std::string_view name;
    std::vector<int32_t> levels;  // microvolts, ascending
    int32_t level;
    bool on;
  };
  std::vector<Clock> clocks;
  std::vector<ResetDomain> resets;
  std::vector<Supply> supplies;
  ScmiFault next_fault = ScmiFault::kNone;
};

class ScmiServer : public SecureService {
 public:
  using Message = std::span<const std::byte>;
  using Reply = std::vector<std::byte>;

  ScmiServer() { reset(); }

  // Takes the header and payload of a request, and returns those of the response: nothing if the request has no header.
  Reply answer(Message request);
  // Answers the request in a channel of shared memory; called when the channel's doorbell is rung.
  void serve_channel(std::span<std::byte> channel);
  static void open_channel(std::span<std::byte> channel);

  std::function<void(std::string_view name)> peripheral_reset;  // called when a reset begins

  bool clock_version3 = false;  // speaks version 3 of the clock protocol instead of version 1
  ScmiState state;
  const ScmiState::Clock *clock(std::string_view name) const;  // null: there is none of that name
  uint64_t clock_rate(std::string_view name) const;            // 0 while it is off

  Outcome call(CallRegisters &) override { return Outcome::kNotMine; }
  void reset() override;
  std::any save() const override { return state; }
  void restore(const std::any &saved) override { state = std::any_cast<const ScmiState &>(saved); }
};

class ScmiDoorbell : public SecureService {
 public:
  static constexpr uint32_t kFunction = 0x82002000;
  static constexpr size_t kChannelSize = 0x80;

  ScmiDoorbell(ScmiServer &server, Sram &memory) : server_(server), memory_(memory) {}
  Outcome call(CallRegisters &x) override;
  void reset() override { ScmiServer::open_channel(channel()); }

 private:
  std::span<std::byte> channel() { return memory_.bytes(0, kChannelSize); }

  ScmiServer &server_;
  Sram &memory_;
};

}  // namespace tarn::simboard
