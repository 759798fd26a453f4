// A computer at the board's device port. Tests use it one transfer at a time:
//
//   UsbHost host{session};
//   session.type("ums 0 mmc 0\r");
//   host.enumerate();
//   EXPECT_EQ(host.control(0x80, 6, 0x100, 0, 18).data[0], std::byte(18));
//
// Each call lets the board run until the transfer is over.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "simboard/media/usb/usb_computer.h"
#include "tests/board/session.h"

namespace tarn {

class UsbHost {
 public:
  using Result = simboard::UsbComputer::Result;
  struct Reply {
    Result result = Result::kFailed;
    Bytes data;
    bool done() const { return result == Result::kDone; }
    std::string text() const { return {reinterpret_cast<const char *>(data.data()), data.size()}; }
  };

  explicit UsbHost(Session &session, simboard::UsbSpeed fastest = simboard::UsbSpeed::kHigh);
  ~UsbHost();

  // Waits for a device, gives it an address, and selects its first configuration. Returns false if there is no device.
  bool enumerate(Nanoseconds patience = 10 * kSecond);
  bool has_device() const { return present_; }

  // Receives up to `length` bytes or, if there is `data`, sends it.
  Reply control(uint8_t type, uint8_t request, uint16_t value, uint16_t index, uint16_t length = 0,
                std::string_view data = {});
  // Transfers through the first bulk endpoints of the configuration.
  Reply in(size_t length, Nanoseconds patience = 10 * kSecond);
  Reply out(std::string_view data, Nanoseconds patience = 10 * kSecond);

  // Sends a command or data to fastboot, and returns the answer.
  std::string say(std::string_view line);

  // Suspends the bus for a while, even during a transfer.
  void sleep(Nanoseconds time = kSecond);
  void unplug() { session_.board().usb_port.plug_into(nullptr); }
  void plug_in() { session_.board().usb_port.plug_into(computer_); }
  // For more than one transfer at once.
  simboard::UsbComputer &computer() { return *computer_; }

 private:
  void find_endpoints();
  Reply run(simboard::UsbComputer::Transfer transfer, Nanoseconds patience);

  Session &session_;
  std::shared_ptr<simboard::UsbComputer> computer_;
  bool present_ = false;
  uint8_t in_ = 0, out_ = 0;
};

// Wraps a SCSI command for an exported disk. `length` bytes of data follow, to the host if `in` is set.
std::string command_block(uint32_t tag, uint32_t length, bool in, std::string_view command);

}  // namespace tarn
