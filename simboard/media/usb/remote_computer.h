// A computer outside: a virtual machine whose emulator is at the other end of a socket and lends it the board's USB
// port (its device "usb-redir"). The emulator takes care of the transfers' order and of the machine's view of the bus;
// here they are carried out on the cable.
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
  // Connects as soon as the board is a device and somebody listens at the socket. At the second one the emulator takes
  // orders: then the machine's clock stands still while the board works on a request whose time is short.
  explicit RemoteComputer(std::filesystem::path socket, std::filesystem::path monitor = {});
  ~RemoteComputer() override;

  Nanoseconds attend(UsbDeviceEnd &device, Nanoseconds now) override;
  void restart() override;

 private:
  friend struct RedirectionCallbacks;
  struct Device;  // what the emulator wants to know before it believes in it

  void present_device();
  void forget_device();
  void announce(const Device &device);
  void connect();
  void disconnect();
  void exchange();
  void flush();
  void hold_clock(bool held);

  // A control transfer; `finished` isn't called any more after a reset.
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
  unsigned resets_ = 0, controls_ = 0, others_ = 0;  // the latter two: under way
};

}  // namespace tarn::simboard
