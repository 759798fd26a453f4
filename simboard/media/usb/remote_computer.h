// A virtual machine as the computer that the board's USB port is plugged into. Its emulator is connected through a
// socket, and presents the port to the machine by its device "usb-redir". The emulator handles the order of the
// transfers and the machine's view of the bus; this class carries out the transfers on the cable.
#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>

#include "simboard/media/usb/usb_computer.h"

struct usbredirparser;

namespace tarn::simboard {

class RemoteComputer : public UsbComputerEnd {
 public:
  // Connects as soon as the board is a USB device and the emulator listens at `socket`. `monitor` is the emulator's
  // control socket, if it has one: then the virtual machine's clock is stopped while the board works on a control
  // transfer, because these have short timeouts.
  explicit RemoteComputer(std::filesystem::path socket, std::filesystem::path monitor = {});
  ~RemoteComputer() override;

  Nanoseconds attend(UsbDeviceEnd &device, Nanoseconds now) override;
  void restart() override;

 private:
  friend struct RedirectionCallbacks;
  struct Device;  // the descriptors from which the device is announced to the emulator

  void present_device();
  void forget_device();
  void announce(const Device &device);
  void connect();
  void disconnect();
  void exchange();
  void flush();
  void hold_clock(bool held);

  // Starts a control transfer. `finished` isn't called if the bus is reset in the meantime.
  using Finished = std::function<void(UsbComputer::Result, std::vector<std::byte>)>;
  void control(const UsbSetup &setup, std::vector<std::byte> data, Finished finished, uint64_t id = 0);
  void reset();

  const std::filesystem::path socket_, monitor_;
  UsbComputer cable_;
  usbredirparser *parser_ = nullptr;
  int link_ = -1, orders_ = -1;
  bool heard_hello_ = false, clock_held_ = false;
  std::shared_ptr<Device> device_;
  bool announced_ = false;
  unsigned resets_ = 0, controls_ = 0, others_ = 0;  // the latter two count transfers in progress
};

}  // namespace tarn::simboard
