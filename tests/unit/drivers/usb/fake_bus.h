// A simulated USB host controller with devices. Every transfer can be made to fail.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "drivers/usb/host/usb_hub.h"
#include "drivers/usb/mass_storage.h"

namespace tarn {

using Bytes = std::vector<u8>;

// A device's response to a transfer. `data` is what it sends to the host.
struct Answer {
  Bytes data;
  bool stall = false;
};

class FakeUsbDevice {
 public:
  explicit FakeUsbDevice(usb_device_speed speed = USB_SPEED_HIGH) : speed{speed} {}
  virtual ~FakeUsbDevice() = default;

  usb_device_speed speed;
  int address = 0;
  bool enabled = false;
  Bytes device_descriptor, configuration;
  std::map<int, std::string> strings;
  int resets = 0;
  int missed_resets = 0;  // after how many resets it misses all requests
  bool hangs = false;     // accepts requests, but never answers
  u16 test_mode = 0;      // as selected by the host
  size_t room = 0;        // how many bytes the host requests in this transfer

  virtual Answer control(const devrequest &setup, const Bytes &data);
  virtual Answer bulk(u8, bool, const Bytes &) { return {.stall = true}; }
  virtual FakeUsbDevice *find(int wanted) {
    return enabled && address == wanted && resets > missed_resets ? this : nullptr;
  }
  void reset() {
    address = 0;
    enabled = true;
    resets++;
  }
};

class FakeUsbHub : public FakeUsbDevice {
 public:
  explicit FakeUsbHub(int ports, u8 protocol = 1);
  std::vector<std::shared_ptr<FakeUsbDevice>> ports;
  std::vector<usb_port_status> states;
  int slow_resets = 0;         // how many resets of a device fail to enable its port
  bool short_circuit = false;  // reports an over-current whenever a port gets power
  int trips = 0;               // how many times this switches a port off
  u64 reconnects_at_us = 0;    // when devices that have left the bus come back
  u8 descriptor_length = 9;

  void plug(int port, std::shared_ptr<FakeUsbDevice> device);
  Answer control(const devrequest &setup, const Bytes &data) override;
  FakeUsbDevice *find(int wanted) override;

 private:
  Answer port_request(const devrequest &setup);
};

class FakeUsbDisk : public FakeUsbDevice {
 public:
  explicit FakeUsbDisk(u32 blocks = 4096, u32 block_size = 512, usb_device_speed speed = USB_SPEED_HIGH);
  u64 last_block;
  u32 block_size;
  Bytes data;
  bool medium = true;
  u64 turns_at_us = 0;        // until then, the first unit is a hard disk that spins up
  u64 others_turn_at_us = 0;  // the same for the other units
  bool stopped = false;       // it only starts on command
  bool removable = true;
  bool cached = false;   // written blocks would be lost without power
  u64 new_until_us = 0;  // until then, it reports a new medium
  int units = 1;
  std::vector<Bytes> more;           // contents of the units after the first; those without an entry are empty
  void exchange(const Bytes &card);  // replaces the card in the first unit
  void speak(u8 protocol);           // becomes a floppy drive that uses this protocol, one of US_PR_...
  u8 ep_in = 1, ep_out = 2;
  bool sends_empty_packets = false;            // also after data that the host has received completely
  bool rejects_long_commands = false;          // those of 16 bytes
  std::vector<std::string> commands;           // such as "28 0+240": opcode, first block, count
  std::function<void(umass_bbb_csw &)> spoil;  // changes the status before it is sent

  Answer control(const devrequest &setup, const Bytes &data) override;
  Answer bulk(u8 endpoint, bool in, const Bytes &data) override;

 private:
  void run(const umass_bbb_cbw &command);
  Bytes &contents(int unit) { return unit ? more[size_t(unit - 1)] : data; }
  void fail(scsi_sense_key key, u8 code, u8 qualifier = 0);
  Bytes answer_;  // still to be sent
  Bytes *write_into_ = nullptr;
  bool exchanged_ = false;
  size_t expected_ = 0;
  u64 write_to_ = 0;
  umass_bbb_csw status_{};
  bool status_due_ = false, empty_packet_due_ = false;
  u8 sense_[18] = {};
};

// What goes wrong in a transfer.
enum class Fault { kNone, kStall, kNoAnswer, kShort, kGarbage, kUnplugged };

// The bus that the driver "fake_bus" works on. Device trees contain it as "test,usb-bus".
struct FakeUsbBus {
  FakeUsbBus();
  ~FakeUsbBus();
  FakeUsbHub root;
  size_t most_bytes = ~size_t{0};  // limit for one transfer
  int transfers = 0;
  int devices = 0;  // known to the controller
  std::function<Fault(int transfer)> fault;
  static FakeUsbBus *current;

  int transfer(usb_device *udev, usb_pipe pipe, void *buffer, int length, const devrequest *setup);
};

}  // namespace tarn
