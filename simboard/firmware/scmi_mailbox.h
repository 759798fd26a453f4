// A third way to send messages to the SCMI server, besides `ScmiDoorbell` and `ScmiApplication`: here the server runs
// on a processor of its own, which is notified of each message through the IPCC.
#pragma once

#include "simboard/firmware/scmi_server.h"
#include "simboard/soc/system/ipcc.h"

namespace tarn::simboard {

class ScmiMailbox : public SecureService {
 public:
  static constexpr unsigned kDoorbell = 3;
  static constexpr size_t kChannel = 0x100;  // offset in the shared memory

  ScmiMailbox(ScmiServer &server, Sram &memory, Ipcc &doorbells) : memory_(memory) {
    doorbells.posted = [this, &server, &doorbells](unsigned sender, unsigned doorbell) {
      if (sender != 0 || doorbell != kDoorbell || asleep) return;
      server.serve_channel(channel());
      doorbells.acknowledge(1, doorbell);
    };
  }

  bool asleep = false;

  Outcome call(CallRegisters &) override { return Outcome::kNotMine; }
  void reset() override { ScmiServer::open_channel(channel()); }

 private:
  std::span<std::byte> channel() { return memory_.bytes(kChannel, ScmiDoorbell::kChannelSize); }
  Sram &memory_;
};

}  // namespace tarn::simboard
