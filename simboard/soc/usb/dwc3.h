// The dual-role USB controller. As a device it has physical endpoints, two for each number (OUT is even, IN is odd),
// that work through descriptors in memory (TRBs) and report to a ring of events. As a host its registers are those of
// an xHCI controller, which the emulator provides (see machine.h).
#pragma once

#include <array>
#include <deque>
#include <memory>
#include <optional>

#include "simboard/bus.h"
#include "simboard/clock.h"
#include "simboard/media/usb/usb_cable.h"
#include "simboard/peripheral.h"
#include "simboard/soc/register_block.h"
#include "simboard/soc/usb/machine.h"
#include "simboard/soc/usb/transceiver.h"

namespace tarn::simboard {

struct Dwc3Trb {
  uint32_t low, high, size, control;
};

struct Dwc3Endpoint {
  bool enabled = false, has_resource = false, stalled = false;
  std::array<uint32_t, 2> configuration{};  // zero: none
  std::array<uint32_t, 3> parameters{};     // of the next command, in reverse order
  uint32_t command = 0;                     // the last one, with its result
  // The transfer that was started, and its current descriptor. Without a descriptor, it waits for more.
  bool active = false;
  uint64_t trb_address = 0;
  std::optional<Dwc3Trb> trb;
  uint32_t moved = 0;  // bytes of this descriptor that were transferred already
  bool asked = false;  // the firmware was told that the computer waits
};

struct Dwc3State {
  Registers registers;
  Nanoseconds reset_until = 0;
  std::array<Dwc3Endpoint, 32> endpoints;
  unsigned resources = 0;       // given to endpoints since the last new configuration
  std::deque<uint32_t> events;  // waiting for space in memory
  uint32_t event_place = 0, event_count = 0;
  bool attached = false;   // the computer has seen it
  bool bus_reset = false;  // no request has come since the last bus reset
  UsbSpeed speed = UsbSpeed::kHigh;
  unsigned link = 4;
  uint8_t address = 0;
  // The control transfer that is under way.
  std::optional<UsbSetup> waiting_setup;
  bool has_data = false, data_in = false, in_transfer = false;
};

class Dwc3 : public StatefulPeripheral<Dwc3State>, private UsbDeviceEnd {
 public:
  Dwc3(uint64_t base, Clock &clock, Bus &bus, const UsbTransceiver &transceiver, const Syscfg &syscfg, UsbMachine &host)
      : StatefulPeripheral("usb3dr", base, 0x10000),
        clock_(clock),
        bus_(bus),
        transceiver_(transceiver),
        syscfg_(syscfg),
        host_(host) {}

  // Connects a computer, or with null pulls out the cable. Returning to a saved state keeps the computer, but loses
  // transfers on their way.
  void plug_into(std::shared_ptr<UsbComputerEnd> computer);
  Nanoseconds attend();

  uint32_t read(uint32_t offset, unsigned width) override;
  void write(uint32_t offset, unsigned width, uint32_t value) override;
  void reset(Reset kind) override;
  void reset_line() override { reset(Reset::kSystem); }
  const char *left_undone() const override;
  void restore(const std::any &saved) override;

 private:
  bool is_connected() const override;
  UsbSpeed reset_bus(UsbSpeed fastest) override;
  void suspend() override;
  void resume() override;
  Answer setup(uint8_t address, const UsbSetup &packet) override;
  Answer out(uint8_t address, uint8_t endpoint, std::span<const std::byte> packet) override;
  Answer in(uint8_t address, uint8_t endpoint, std::vector<std::byte> &packet) override;
  void unplugged() override;

  // Registers.
  uint32_t reg(uint32_t offset) const;
  bool is_host() const;
  uint32_t read_device(uint32_t offset);
  void write_control(uint32_t value);
  void reset_device();
  bool resetting() const;

  // Events.
  void device_event(unsigned type, unsigned information = 0);
  void endpoint_event(unsigned number, unsigned type, unsigned status, unsigned parameters = 0);
  void deliver_events();

  // Endpoints.
  void command(unsigned number, uint32_t value);
  void configure(Dwc3Endpoint &endpoint, unsigned number);
  void start_transfer(Dwc3Endpoint &endpoint, unsigned number);
  void end_transfer(Dwc3Endpoint &endpoint, unsigned number, uint32_t value);
  void fetch(Dwc3Endpoint &endpoint, unsigned number);
  void check(const Dwc3Endpoint &endpoint, unsigned number);
  void finish_trb(unsigned number, bool short_packet, unsigned status = 0);
  void take_setup();
  void announce_end();
  Answer not_ready(unsigned number, unsigned stage);
  Answer ready(uint8_t address, unsigned number);
  Answer take_packet(unsigned number, std::span<const std::byte> packet);
  Answer give_packet(unsigned number, std::vector<std::byte> &packet);
  Answer status_stage(unsigned number);

  Clock &clock_;
  Bus &bus_;
  const UsbTransceiver &transceiver_;
  const Syscfg &syscfg_;
  UsbMachine &host_;
  std::shared_ptr<UsbComputerEnd> computer_;
};

}  // namespace tarn::simboard
