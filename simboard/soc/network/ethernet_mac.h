// The Ethernet controller: MAC, queues, and one DMA channel with a descriptor ring for each direction. It controls the
// transceiver through the management bus. The transceiver provides the receive clock, without which a reset of the
// controller never finishes.
#pragma once

#include <deque>
#include <memory>

#include "simboard/bus.h"
#include "simboard/clock.h"
#include "simboard/media/network/ethernet_phy.h"
#include "simboard/media/network/network.h"
#include "simboard/peripheral.h"
#include "simboard/soc/register_block.h"
#include "simboard/soc/system/rcc.h"
#include "simboard/soc/system/syscfg.h"

namespace tarn::simboard {

struct EthernetMacState {
  Registers registers;
  Nanoseconds reset_until = 0;  // of the DMA reset; it never ends without the receive clock
  bool resetting = false;
  // The transfer on the management bus.
  Nanoseconds mdio_busy_until = 0;
  uint16_t mdio_result = 0;
  // The next descriptors in the DMA's rings.
  uint32_t transmit_next = 0, receive_next = 0;
  bool receive_suspended = false;
  std::deque<Frame> fifo;  // received, not yet in memory
  EthernetPhy phy;
};

class EthernetMac : public StatefulPeripheral<EthernetMacState> {
 public:
  // The system controller's setting for the interface to the transceiver, and its value for RGMII.
  static constexpr uint32_t kInterfaceRegister = 0x3000, kInterfaceMask = 0x70, kRgmii = 0x10;

  EthernetMac(std::string name, uint64_t base, Clock &clock, Bus &bus, const Rcc &rcc, Syscfg &syscfg)
      : StatefulPeripheral(std::move(name), base, 0x10000), clock_(clock), bus_(bus), rcc_(rcc), syscfg_(syscfg) {}

  // Connects the port to a network. Saved states include the network, but not the frames on their way.
  void plug_into(std::shared_ptr<Network> network);
  EthernetPhy &phy() { return state.phy; }
  bool listens() const;    // the receiver is on
  bool is_in_use() const;  // the receiver is on, or the firmware uses the transceiver

  uint32_t read(uint32_t offset, unsigned width) override;
  void write(uint32_t offset, unsigned width, uint32_t value) override;
  void reset(Reset kind) override;
  const char *left_undone() const override { return at_work(); }
  const char *at_work() const override;
  std::any save() const override;
  void restore(const std::any &saved) override;

  // Receives the frames that have arrived; returns when to call this again.
  Nanoseconds attend();

 private:
  struct Descriptor;
  uint32_t reg(uint32_t offset) const;
  bool clock_runs(unsigned bit) const;
  bool has_receive_clock() const;
  bool passes_frames() const;
  bool accepts(const Frame &frame) const;
  void mdio(uint32_t command);
  void write_running(uint32_t offset, uint32_t value);
  uint32_t stride() const;
  uint32_t next_descriptor(uint32_t current, uint32_t list, uint32_t length_register) const;
  bool fetch(uint32_t address, Descriptor &descriptor);
  void transmit(uint32_t tail);
  void receive();
  bool store(const Frame &frame);

  Clock &clock_;
  Bus &bus_;
  const Rcc &rcc_;
  Syscfg &syscfg_;
  std::shared_ptr<Network> network_;
};

}  // namespace tarn::simboard
